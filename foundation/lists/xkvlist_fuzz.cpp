// A packed extended list in either layout.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/xkvlist.h"

// Reads arbitrary bytes as each packed form, converts the list to both layouts, and aborts when a
// copy that must exist is missing, outgrows its predicted size or differs in its number of pairs.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    for (const int form : {XKVFormatXKVList, XKVFormatKVList}) {
        const XKVListOwner list(XKVListFromBuffer(data, static_cast<int>(size), form));
        char* text = XKVListToString(list.get());  // unpacks every level that can be read
        const bool readable = std::strcmp(text, "**Corrupted**") != 0;
        free(text);
        for (const int other : {XKVFormatKVList, XKVFormatXKVList}) {
            const int room = XKVListPackedSize(list.get(), other);
            const XKVListOwner copy(XKVListDupEx(list.get(), other));
            // The own layout has a place for every value type, so a readable list must convert to
            // it; that of TKVList may refuse one.
            if (readable && other == XKVFormatXKVList && !copy) abort();
            if (copy && XKVListPackedSize(copy.get(), other) > room) abort();
            if (readable && copy && XKVListGetNumOfPairs(copy.get()) != XKVListGetNumOfPairs(list.get()))
                abort();
        }
    }
    return 0;
}
