// Inserts of one row that say no more than `insert into table (columns) values (...)`.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct InsertedRow {
    std::string_view table;   // a name without quotes, which may have dots
    std::string_view values;  // with their brackets
};

// Both empty for all else. The values are the next numbers of sequences, and what `take` takes off the front
// of a text.
InsertedRow row_of_insert(std::string_view sql, const std::function<bool(std::string_view& text)>& take);

// One whose literals have become parameters, so that the server understands it once for many rows.
class PlainInsert {
public:
    // False for all else, and where a literal depends on the server's settings.
    bool read(std::string_view sql);

    const std::string& statement() const { return statement_; }  // with "$1", "$2"; empty when there is none
    const std::string& table() const { return table_; }
    const std::vector<const char*>& values() const { return values_; }

private:
    std::string statement_, table_;
    std::string texts_;  // of the values, one after the other
    std::vector<const char*> values_;
};
