// A message as a peer may send it, with the items in its texts. The first byte chooses the protocol. A
// message that can be read must be writable, and must then be read as the same.
#include <cstdint>
#include <cstdlib>

#include "configuration/cfgevent.h"
#include "configuration/codec/cfgpackutil.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!size) return 0;
    aes_crypter = cfg_aes_crypter("000102030405060708090A0B0C0D0E0F");
    const int protocol = data[0] % 2 ? 380 : 350;
    cfg_message message, again;
    if (!cfg_message::decode(data + 1, size - 1, message)) return 0;
    const std::string bytes = message.encode();
    if (!cfg_message::decode(bytes.data(), bytes.size(), again) || again.encode() != bytes) std::abort();

    std::vector<CfgNotice> notices;
    make_notices(message, protocol, notices);
    for (const CfgNotice& notice : notices) ConfGetEventDBID(&notice.event);
    std::vector<Item> items;  // as a service reads those of a client
    unpack_items(message, SATRCFG_OBJECT, protocol, items);
    return 0;
}
