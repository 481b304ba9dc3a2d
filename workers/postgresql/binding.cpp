#include "workers/postgresql/binding.h"

#include <string>
#include <string_view>

#include "workers/framework/log.h"
#include "workers/framework/statements.h"
#include "workers/postgresql/connection.h"
#include "workers/postgresql/plain_insert.h"

namespace {

// With "$1", "$2" in place of the placeholders; empty when there are fewer. Colons inside literals, and the
// pairs of them that name a type, are none.
std::string with_numbers(std::string_view statement, int columns) {
    std::string result;
    int number = 0;
    bool quoted = false;
    for (size_t i = 0; i < statement.size(); i++) {
        if (statement[i] == '\'') quoted = !quoted;
        if (statement.substr(i, 2) == "::" && !quoted) {
            result += "::";
            i++;
        } else if (statement[i] == ':' && !quoted && number < columns) {
            result += '$' + std::to_string(++number);
            while (i + 1 < statement.size() && is_word(statement[i + 1])) i++;
        } else {
            result += statement[i];
        }
    }
    return number == columns ? result : "";
}

constexpr int rows_of_group = 20;  // more are hardly faster, and leave more rows over

// ":name"
bool take_placeholder(std::string_view& text) {
    size_t end = 1;
    while (end < text.size() && is_word(text[end])) end++;
    const bool is_there = end > 1 && text[0] == ':';
    if (is_there) text.remove_prefix(end);
    return is_there;
}

}  // namespace

DBBinding::DBBinding(DBConnection& connection)
    : connection_(connection), name_(connection.new_name()), group_name_(connection.new_name()) {}

DBBinding::~DBBinding() {
    connection_.forget(name_);
    connection_.forget(group_name_);
}

bool DBBinding::Init(int columns, const char* statement, int) {
    columns_ = columns;
    statement_ = statement;
    numbered_ = with_numbers(statement_, columns);
    if (numbered_.empty()) {
        dberrlog("Binding: stmt='%s' has fewer than %d placeholders\n", statement, columns);
        return false;
    }
    if (!connection_.prepare(name_, numbered_)) return false;
    // The server has half the work with many rows in an insert. Where a value might depend on the rows
    // before, there is none, nor inside a transaction, which a refusal would end.
    const InsertedRow row = row_of_insert(statement_, take_placeholder);
    if (row.table.empty() || connection_.IsFasterTogether()) return true;
    std::string group = statement_;
    for (int i = 1; i < rows_of_group; i++) group.append(1, ',').append(row.values);
    group = with_numbers(group, rows_of_group * columns);
    if (!connection_.prepare(group_name_, group) || !connection_.prepare_question()) return true;
    group_ = group;
    table_ = row.table;
    return true;
}

bool DBBinding::SetRows(int rows) {
    values_.assign(static_cast<size_t>(rows) * static_cast<size_t>(columns_), nullptr);
    return true;
}

bool DBBinding::SetValue(int row, int column, const char* text, bool is_null) {
    const size_t at = static_cast<size_t>(row) * static_cast<size_t>(columns_) + static_cast<size_t>(column);
    if (row < 0 || column < 0 || column >= columns_ || at >= values_.size()) {
        dberrlog("Row %d and column %d are not in the binding\n", row, column);
        return false;
    }
    values_[at] = is_null ? nullptr : text;
    return true;
}

bool DBBinding::Execute(int rows) {
    connection_.expect(statement_.c_str());
    const char* const* next = values_.data();
    if (const int groups = rows / rows_of_group;
        groups > 0 && !group_.empty() && connection_.IsFasterTogether() && connection_.is_ordinary(table_)) {
        if (!connection_.prepare(group_name_, group_) ||
            !connection_.execute(group_name_, rows_of_group * columns_, groups, next))
            return false;
        rows -= groups * rows_of_group;
        next += groups * rows_of_group * columns_;
    }
    // A client may have discarded what was prepared.
    return rows == 0 ||
           (connection_.prepare(name_, numbered_) && connection_.execute(name_, columns_, rows, next));
}
