/*
 * Stores rows through one prepared statement with named placeholders. `Init` has `parse` turn the
 * names into "?" and prepares the result; `InitColumn` then describes a column, `SetRows` makes
 * room for the values, `SetValue` fills them in, and `Execute` binds and runs row after row. The
 * calls have to come in this order, since later ones rely on what earlier ones left in `columns_`.
 * `SetRows` also empties the values for the next batch, while the prepared statement stays.
 */
#include "workers/db2/binding.h"

#include <algorithm>
#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"
#include "workers/framework/statements.h"

using namespace database_error;

// "values(:a, :b_2)" becomes "values(?, ?)". The names are dropped, so columns belong to
// placeholders by their order alone, and both counts have to agree.
bool ODBCBinding::parse(int columns) {
    int placeholder = 0;
    for (auto at = text_.cbegin(); at != text_.cend();) {
        if (*at != ':') {
            prepared_text_ += *at++;
            continue;
        }
        const auto end = std::find_if_not(++at, text_.cend(), is_word);
        if (++placeholder; end == at) {
            dberrlog("Binding: stmt='%s' empty placeholder '%d'\n", text_.c_str(), placeholder);
            return false;
        }
        if (placeholder > columns) {
            dberrlog("Binding: stmt='%s' invalid placeholder, number %d, max %d\n", text_.c_str(),
                     placeholder, columns);
            return false;
        }
        prepared_text_ += '?';
        at = end;
    }
    if (placeholder < columns) {
        dberrlog("Binding: stmt='%s' has %d placeholders for %d columns\n", text_.c_str(), placeholder,
                 columns);
        return false;
    }
    dblog("odbcstmt: %s\n", prepared_text_.c_str());
    return true;
}

bool ODBCBinding::Init(int columns, const char* statement, int) {
    connection_.status().clear();
    text_ = statement;
    if (!parse(columns)) return false;
    columns_.resize(static_cast<size_t>(columns));
    statement_ = connection_.new_statement(DBConnection::raw);
    if (!statement_) return false;
    const int16_t answer = SQLPrepare(statement_.get(), prepared_text_.c_str(), SQL_NTS);
    if (connection_.succeeded(answer, statement_)) return true;
    dblog("SQLPrepare( hStmt, odbcstmt, SQL_NTS )=%d,111\n", answer);
    return false;
}

bool ODBCBinding::InitColumn(int number, const char* name, int type, int size) {
    if (type == 0) return connection_.status().refuse(typeConversion, "Incorrect column type\n");
    Column& column = columns_[static_cast<size_t>(number)];
    column.name = name ? name : "";
    column.size = std::max(size, 0);
    // Types outside this range, such as 14, become SQL_UNKNOWN_TYPE, which fails at the trial
    // binding in `SetRows`.
    column.type = type >= 1 && type <= 11 ? SQL_CHAR
                  : type == 12            ? SQL_LONGVARCHAR
                  : type == 13            ? SQL_LONGVARBINARY
                                          : SQL_UNKNOWN_TYPE;
    return true;
}

bool ODBCBinding::bind(uint16_t number, Column& column, int16_t c_type, int16_t type, const char* value) {
    // The library reads this length at execution, so it lives in the column and not on the stack.
    column.length = value ? SQL_NTS : SQL_NULL_DATA;
    // Room for the longer of value and column, and a zero: 20 bytes in a column of 10 give 21,
    // NULL gives 11.
    const size_t size = std::max(value ? strlen(value) : 0, static_cast<size_t>(column.size)) + 1;
    return connection_.succeeded(
        SQLBindParameter(statement_.get(), number, SQL_PARAM_INPUT, c_type, type, uint32_t(size), 0,
                         const_cast<char*>(value ? value : ""), 0, &column.length),
        statement_);
}

bool ODBCBinding::SetRows(int rows) {
    connection_.status().clear();
    rows_ = rows;
    uint16_t number = 0;
    for (Column& column : columns_) {
        // No values yet means that this column hasn't been tried; later batches skip the trial.
        const bool first_time = column.values.empty();
        // What `SetValue` leaves out is sent as NULL.
        column.values.assign(static_cast<size_t>(rows), nullptr);
        // To hear whether the vendor takes a column of this type.
        const int16_t c_type = column.type == SQL_LONGVARBINARY ? SQL_C_BINARY : SQL_C_CHAR;
        if (++number; first_time && !bind(number, column, c_type, column.type, nullptr)) return false;
    }
    return true;
}

bool ODBCBinding::SetValue(int row, int column, const char* text, bool is_null) {
    if (column < 0 || column >= GetCols()) return false;
    BoundColumn& bound = columns_[static_cast<size_t>(column)];
    if (bound.set(row, text, is_null, connection_.status())) return true;
    dblog("col: %d, datasize: %zu, reserved: %d, data: %s\n", column, strlen(text), bound.size + 1, text);
    return false;
}

bool ODBCBinding::Execute(int rows) {
    connection_.status().clear();
    if (rows > rows_) return connection_.status().refuse(invalidPosition, "There are no such rows");
    // One row per execution, since `bind` gives a single value for each placeholder.
    if (!connection_.succeeded(
            SQLSetStmtAttr(statement_.get(), SQL_ATTR_PARAMSET_SIZE, reinterpret_cast<void*>(1), 0),
            statement_)) {
        return false;
    }
    for (size_t row = 0; row < static_cast<size_t>(rows); ++row) {
        uint16_t number = 0;
        for (Column& column : columns_) {
            // All go as text here, whatever `column.type` says; that serves just for the trial in
            // `SetRows`.
            if (!bind(++number, column, SQL_C_CHAR, SQL_CHAR, column.values[row])) return false;
        }
        const int16_t answer = SQLExecute(statement_.get());
        if (!connection_.executed(answer, statement_)) {
            dblog("SQLExecute( hStmt )=%d,320\n", answer);
            return false;
        }
    }
    return true;
}
