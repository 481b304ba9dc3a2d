// How large a value may be, for the vendors' results and bindings.
#pragma once

#include <algorithm>
#include <cstddef>

#include "foundation/text/transcoder.h"

// Bytes for any value, as text with its NUL, of a column that the database calls this large: a character may
// take 4 of them, and a number or time more than its own size.
inline size_t column_room(size_t size) {
    return 4 * std::max<size_t>(size, 16) + 1;
}

// Whether the text has at most this many characters.
inline bool fits_column(const char* text, int size) {
    size_t bytes = 0;
    UTF8GetSizeByLength(text, static_cast<size_t>(std::max(size, 1)), bytes);
    return text[bytes] == '\0';
}
