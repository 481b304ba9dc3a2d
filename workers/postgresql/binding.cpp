#include "workers/postgresql/binding.h"

#include <algorithm>

#include "workers/framework/log.h"
#include "workers/framework/statements.h"
#include "workers/postgresql/connection.h"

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

}  // namespace

DBBinding::DBBinding(DBConnection& connection) : connection_(connection), name_(connection.new_name()) {}

DBBinding::~DBBinding() {
    if (prepared_) connection_.forget(name_);
}

bool DBBinding::Init(int columns, const char* statement, int) {
    columns_ = columns;
    statement_ = statement;
    const std::string numbered = with_numbers(statement_, columns);
    if (numbered.empty()) {
        dberrlog("Binding: stmt='%s' has fewer than %d placeholders\n", statement, columns);
        return false;
    }
    return prepared_ = connection_.prepare(name_, numbered);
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
    return connection_.execute(name_, columns_, rows, values_.data());
}
