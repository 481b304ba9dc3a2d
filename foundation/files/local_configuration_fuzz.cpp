// Any text is read without harm, and what has been written once comes back the same.
#include <cstdint>
#include <cstdlib>

#include "foundation/files/configuration_text.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ConfigurationText any, written, again;
    read_configuration({reinterpret_cast<const char*>(data), size}, any);
    if (any.sections.empty()) return 0;
    if (read_configuration(write_configuration(any), written) != 0) abort();
    const std::string text = write_configuration(written);
    if (read_configuration(text, again) != 0 || write_configuration(again) != text) abort();
    return 0;
}
