// Any text, read as a list of either kind.
#include <cstdint>
#include <cstdlib>

#include "foundation/lists/testing.h"
#include "foundation/lists/xkvlist.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    const auto reread = [](const std::string& text) {
        return taken(TKVListToString(KVListOwner(TKVListFromString(text.c_str())).get()));
    };
    // Only the first writing may change something: a number too large for an integer comes out negative.
    const std::string written = reread(reread(text));
    if (reread(written) != written) abort();

    const XKVListOwner list(XKVListFromString(text.c_str()));
    if (taken(XKVListToString(list.get())) == "**Corrupted**") abort();
    return 0;
}
