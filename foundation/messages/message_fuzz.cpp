// Received bytes, as every reader of messages sees them.
#include <cstdlib>

#include "foundation/messages/GCMessage.h"
#include "foundation/text/print_hook.h"

namespace {

void must(bool condition) {
    // abort makes the fuzzer keep the input, and unlike assert it stays in builds with NDEBUG.
    if (!condition) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    comlib_set_print_func(nullptr, nullptr);
    msg_delete(msg_unpack(data, size));
    GCIMessage reader(data, size, GCIMessage::quiet);
    const MessageOwner message(msg_unpack0(data, size));
    if (!message) {
        // Both readers must agree: bytes that msg_unpack0 refuses have to be an error for
        // GCIMessage as well.
        must(reader.is_error());
        return 0;
    }
    msg_iter_t at;
    msg_iter_init(message.get(), &at);
    while (const attrib* attribute = msg_iter_next_attrib(&at)) {
        TKVListFree(msg_get_kvlist_value(attribute));
        TKVListFree(reader.dup_kvlist(attribute->attr_id));
        char text[20];
        reader.get_string(attribute->attr_id, text, sizeof text);
        free(reader.dup_binary(attribute->attr_id));
    }
    const MessageOwner copy(msg_copy(message.get()));
    const int length = msg_get_packed_size(copy.get());
    char* packed = static_cast<char*>(malloc(static_cast<size_t>(length)));
    // The buffer has exactly the computed size, so this fails if attribute_size and
    // write_attribute ever differ, or if a copied value does not survive.
    must(msg_pack(copy.get(), packed, length) == length);
    free(packed);
    return 0;
}
