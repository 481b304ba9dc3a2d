/*
 * Runs one INSERT once per row, with values that the caller holds as arrays of fixed-size
 * elements, one array for each variable. `parse` replaces the placeholders and notes which are
 * texts; `Rows` cuts a field out of its array, and `bind` hands it to the library by its address.
 * The statement is prepared once, then bound and executed row by row, up to the first failure. The
 * rows before that have been executed, and nothing here takes them back.
 */
#include <cstring>

#include "workers/db2/connection.h"

namespace {

struct ArrayInsert {
    std::string sql;              // its placeholders bare
    std::vector<bool> are_texts;  // for each placeholder
};

// "VALUES(?,'?')" becomes "VALUES(?, ? )" with false and true in `are_texts`. A "?" inside a
// longer literal stays as it is.
ArrayInsert parse(std::string_view text) {
    constexpr std::string_view quoted = "'?'";
    ArrayInsert insert;
    bool in_literal = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (!in_literal && text.substr(i, quoted.size()) == quoted) {
            insert.are_texts.push_back(true);
            insert.sql += " ? ";
            i += quoted.size() - 1;
            continue;
        }
        // A doubled quote inside a literal switches twice, so the literal goes on after it.
        if (text[i] == '\'') in_literal = !in_literal;
        if (text[i] == '?' && !in_literal) insert.are_texts.push_back(false);
        insert.sql += text[i];
    }
    return insert;
}

struct Rows {
    int count, variables;
    const int* lengths;
    const char* const* values;

    // An element may be filled to its end, with no zero: at length 4, the second row of
    // "1.5\0NULL" starts at byte 4 and takes all four.
    std::string_view field(int row, int variable) const {
        const size_t size = size_t(lengths[variable]);
        const char* const field = values[variable] + size_t(row) * size;
        return {field, strnlen(field, size)};
    }

    // - Row #3, data = {'1','abc'}
    std::string describe(int row) const {
        std::string text = "- Row #" + std::to_string(row + 1) + ", data = ";
        for (int variable = 0; variable < variables; ++variable) {
            text.append(variable == 0 ? "{'" : ",'").append(field(row, variable)) += '\'';
        }
        return text + '}';
    }
};

// The field must stay where it is until the execution.
int16_t bind(const CliStatement& statement, int number, bool is_text, std::string_view field,
             CliLength& length) {
    // An empty number is NULL, but an empty text stays an empty text.
    const bool is_null = field == "NULL" || field == "null" || (!is_text && field.empty());
    length = is_null ? CliLength(SQL_NULL_DATA) : CliLength(field.size());
    const size_t point = field.rfind('.');
    // "1.5" has 3 - 1 - 1 = 1 digit after the point.
    const size_t digits = is_text || point == field.npos ? 0 : field.size() - point - 1;
    const size_t size = is_text ? 0 : field.empty() ? 10 : field.size();
    return SQLBindParameter(statement.get(), uint16_t(number), SQL_PARAM_INPUT, SQL_C_CHAR,
                            is_text ? SQL_CHAR : SQL_DECIMAL, uint32_t(size), int16_t(digits),
                            const_cast<char*>(field.data()), CliLength(field.size()), &length);
}

}  // namespace

bool DBConnection::InsertArrayValues(const char* text, int count, int variables, const int* lengths,
                                     const char* const* values, bool) {
    status_.clear();
    const ArrayInsert insert = parse(text);
    if (int(insert.are_texts.size()) != variables || (!strstr(text, "INSERT ") && !strstr(text, "insert "))) {
        return status_.refuse(0,
                              "Davoz : Amount of fields to be inserted differs from the statement semantic");
    }
    const CliStatement statement = new_statement(raw);
    if (!statement || !succeeded(SQLPrepare(statement.get(), insert.sql.c_str(), SQL_NTS), statement))
        return false;

    const Rows rows = {count, variables, lengths, values};
    // The library reads the lengths at execution, so this vector must not grow while they are
    // bound.
    std::vector<CliLength> field_lengths(size_t(variables), 0);
    for (int row = 0; row < count; ++row) {
        for (int i = 0; i < variables; ++i) {
            if (!succeeded(bind(statement, i + 1, insert.are_texts[size_t(i)], rows.field(row, i),
                                field_lengths[size_t(i)]),
                           statement)) {
                return false;
            }
        }
        if (!executed(SQLExecute(statement.get()), statement)) {
            status_.set(status_.GetError(), status_.GetDbErrMess1(), rows.describe(row));
            return false;
        }
    }
    return true;
}
