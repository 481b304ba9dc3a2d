// Reads what a server says of itself. The first byte chooses the protocol.
#include <cstdint>
#include <memory>

#include "configuration/codec/cfgpackschema.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    cfg_old_packer packer(reinterpret_cast<const char*>(data) + 1, size - 1);
    packer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    packer.set_protocol_id(data[0] % 2 ? 380 : 350);
    cfg_server_schema* record = nullptr;
    unpack_server_schema(packer, record);
    const std::unique_ptr<cfg_server_schema> server(record);
    const std::unique_ptr<cfg_locale> locale(record->locale);
    return 0;
}
