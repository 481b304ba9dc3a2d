// Whatever the text, a list of readable pairs comes out of it.
#include "connection/properties.h"

#include <cstdlib>
#include <cstring>
#include <string>

#include "foundation/lists/xkvlist.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    XKVList* list = XKVListCreate();
    conn_cfg_parse_properties(text.c_str(), list);
    XKVListInitScanLoop(list);
    while (const XKVPair* pair = XKVListNextPair(list)) {
        const size_t key = strlen(XKVListKey(pair)), value = strlen(XKVListStringValue(pair));
        if (key == 0 || key > 254 || value > 254) abort();
    }
    XKVListFree(list);
    return 0;
}
