// Packed records, as any client of a hub may send them.
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "logging/log_lines.h"

using namespace quorvane;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    TLogMessage record, again;
    if (logUnPackLogMessage(&record, data, size) != 0) {
        // A caller who is refused has nothing to free, so data that is still attached here would
        // leak.
        if (record.data) abort();
        return 0;
    }
    std::string lines;
    append_log_lines(lines, record, {});
    if (!lines.ends_with('\n')) abort();
    long length = 0;
    unsigned char* packed = log_pack_on_heap(record, &length);
    // What has been unpacked must pack again, also where unpacking has cut a text.
    if (!packed || logUnPackLogMessage(&again, packed, static_cast<size_t>(length)) != 0) abort();
    // The second reading must find the same text and as much data as the first.
    if (record.datalen != again.datalen || strcmp(record.text, again.text) != 0) abort();
    logNetFreeMessageData(&record);
    logNetFreeMessageData(&again);
    free(packed);
    return 0;
}
