// Values on their way between the framework and a vendor's library.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "workers/framework/status.h"

constexpr int largest_message = 255 << 20;  // the hub takes longer ones for a broken connection

// Bytes for any value, as text with its NUL, of a column that the database calls this large: a character may
// take 4 of them, and a number or time more than its own size.
inline size_t column_room(size_t size) {
    return 4 * std::max<size_t>(size, 16) + 1;
}

// A placeholder of a binding, with its values for the rows of an execution.
struct BoundColumn {
    std::string name;
    int size = 0;                     // in characters, or 0 for any
    std::vector<const char*> values;  // the caller's; null for NULL

    // Refuses what is too long, or no row.
    bool set(int row, const char* text, bool is_null, DBStatus& status);
};

// UPDATE table SET column=placeholder WHERE where
std::string update_statement(const char* table, const char* column, const char* placeholder,
                             const char* where);
