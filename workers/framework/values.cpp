#include "workers/framework/values.h"

#include "database/protocol/protocol.h"
#include "foundation/text/transcoder.h"

using namespace database_error;

bool BoundColumn::set(int row, const char* text, bool is_null, DBStatus& status) {
    if (row < 0 || static_cast<size_t>(row) >= values.size()) {
        return status.refuse(invalidPosition, "Column '" + name + "' has no row " + std::to_string(row));
    }
    size_t bytes = 0;
    if (size > 0 && !is_null) UTF8GetSizeByLength(text, static_cast<size_t>(size), bytes);
    if (size > 0 && !is_null && text[bytes] != '\0') {
        return status.refuse(overSized, "The value of column '" + name + "' has more than " +
                                            std::to_string(size) + " characters");
    }
    values[static_cast<size_t>(row)] = is_null ? nullptr : text;
    return true;
}

std::string update_statement(const char* table, const char* column, const char* placeholder,
                             const char* where) {
    std::string sql = std::string("UPDATE ") + table + " SET " + column + "=" + placeholder;
    if (*where) sql.append(" WHERE ").append(where);
    return sql;
}
