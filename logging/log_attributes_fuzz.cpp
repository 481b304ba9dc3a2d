// The attribute blocks of received records.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "logging/log_record.h"

// Checks that an attribute block whose secrets were taken out still parses, with as many
// attributes and the same names in the same order. Input that does not parse is passed over, and
// an empty result is accepted.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TLogAttributes *attributes, *shown;
    if (logParseAttributes(data, static_cast<int>(size), &attributes) != 0) return 0;
    const std::string block = log_attributes_without_secrets(data, static_cast<int>(size));
    if (!block.empty()) {
        if (logParseAttributes(block.data(), static_cast<int>(block.size()), &shown) != 0) abort();
        if (shown->count != attributes->count) abort();
        for (int i = 0; i < shown->count; i++)
            if (strcmp(shown->attributes[i].name, attributes->attributes[i].name) != 0) abort();
        logDeleteAttributes2(shown);
    }
    logDeleteAttributes2(attributes);
    return 0;
}
