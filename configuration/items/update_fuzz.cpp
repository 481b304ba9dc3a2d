// Any delta of Kestrin, applied to an object as the hub does it: what comes out can be sent and read again.
// The first byte chooses the type, the second the protocol.
#include <cstdint>
#include <cstdlib>

#include "configuration/codec/cfgpack.h"
#include "configuration/items/cfgupdate.h"
#include "configuration/items/testing.h"

using namespace quorvane;

static void* read(Type type, unsigned long protocol, const std::string& text) {
    cfg_old_packer packer(text.data(), text.size());
    packer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    packer.set_protocol_id(protocol);
    void* item = nullptr;
    if (unpack_item(packer, type, item)) return item;
    free_item(type, item);
    return nullptr;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3) return 0;
    const int id = data[0] % 45 + 1;
    const Record *record = find_record(Family::object, id), *delta_record = find_record(Family::delta, id);
    if (!record || !delta_record) return 0;
    const Type type{Kind::record, record}, delta_type{Kind::record, delta_record};
    const Item delta(
        read(delta_type, data[1] % 2 ? 380 : 350, {reinterpret_cast<const char*>(data) + 2, size - 2}),
        {delta_type});
    if (!delta) return 0;
    const Item object = filled_item(*record, 1, 1);
    ConfUpdateObject(id, object.get(), delta.get());

    cfg_old_packer writer(0);
    writer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    writer.set_protocol_id(380);
    if (!pack_item(writer, nullptr, 1, type, object.get())) return 0;
    writer.terminate();
    const Item again(read(type, 380, writer.str()), {type});
    if (!again) abort();
    return 0;
}
