// A packed list as it comes with a message.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/kvlist_print.h"

static int ignore(void*, const char*, ...) {
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TKVListPrint2Packed(nullptr, ignore, data, static_cast<int>(size));
    free(kv_update_packed_data(data, size / 2, data + size / 2, size - size / 2));
    const KVListOwner list(TKVListUnpack(data, static_cast<int>(size)));
    int length, again;
    char* packed = TKVListPack(list.get(), &length);
    if (!packed) return 0;
    // What was written is read back to the last bit.
    char* repacked = TKVListPack(KVListOwner(TKVListUnpack(packed, length)).get(), &again);
    if (again != length || std::memcmp(packed, repacked, static_cast<size_t>(length)) != 0) abort();
    free(repacked);
    free(packed);
    return 0;
}
