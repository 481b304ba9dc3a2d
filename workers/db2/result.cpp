/*
 * Runs a statement or a procedure call through the CLI and hands out its rows one at a time, as
 * text or, for a large object, as raw bytes. Columns are described, given buffers and bound before
 * the first fetch and again for each further result set, because a fetch writes straight into
 * those buffers. The end of the rows, a spent limit or a failure drops statement and columns
 * together, and later requests for a row report the end. Output parameters are read from their own
 * bound buffers once no result set is left.
 */
#include "workers/db2/result.h"

#include <algorithm>

#include "database/protocol/protocol.h"
#include "workers/framework/values.h"

using namespace database_error;

namespace {

constexpr size_t most_name_characters = 64;
constexpr size_t large_size = 10 * 1024 * 1024;  // for a large object
constexpr size_t output_size = 32672;            // the longest text that a procedure can answer

// The number as it lies in memory, because the CLI reads a bound parameter through a plain
// address.
template <class Number>
std::string bytes_of(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

bool is_large(int16_t type) {
    return type == SQL_CLOB || type == SQL_BLOB;
}

}  // namespace

std::unique_ptr<DBResult> DBResult::query(DBConnection& connection, const char* sql, int limit) {
    CliStatement statement = connection.new_statement(DBConnection::escapes);
    // The cursor must have its name before the statement runs; positioned statements can then
    // refer to it as C1.
    if (!statement || !connection.succeeded(SQLSetCursorName(statement.get(), "C1", SQL_NTS), statement) ||
        !connection.executed(SQLExecDirect(statement.get(), sql, SQL_NTS), statement)) {
        return nullptr;
    }
    // From here the result owns the statement, so a failure to describe the columns frees both.
    std::unique_ptr<DBResult> result(new DBResult(connection, std::move(statement), limit));
    return result->describe_columns() ? std::move(result) : nullptr;
}

void DBResult::Release() {
    statement_ = {};
    columns_.clear();
}

// ---- columns ------------------------------------------------------------------------------------

bool DBResult::describe_columns() {
    // Those of an earlier result set are still bound, and there may have been more.
    for (uint16_t number = 1; number <= columns_.size(); ++number) {
        SQLBindCol(statement_.get(), number, SQL_C_CHAR, nullptr, 0, nullptr);
    }
    int16_t count = 0;
    if (!connection_.succeeded(SQLNumResultCols(statement_.get(), &count), statement_)) return false;
    // The old buffers may go only now that nothing is bound to them. The vector gets its full size
    // at once, because binding keeps addresses inside its elements.
    columns_ = std::vector<Column>(size_t(count));
    is_large_ = false;
    uint16_t number = 0;
    for (Column& column : columns_) {
        char name[256] = "";
        int16_t name_length, scale, nullable;
        uint32_t size = 0;
        int32_t length = 0;
        ++number;
        if (!connection_.succeeded(SQLDescribeCol(statement_.get(), number, name, sizeof name, &name_length,
                                                  &column.type, &size, &scale, &nullable),
                                   statement_) ||
            !connection_.succeeded(
                SQLColAttributes(statement_.get(), number, SQL_COLUMN_LENGTH, nullptr, 0, nullptr, &length),
                statement_)) {
            return false;
        }
        column.name = name;
        // The larger of the two announced sizes counts, and a negative length counts as 0: size 20
        // with length -1 gives 20.
        size_t announced = std::max<size_t>(size, size_t(std::max(length, 0)));
        if (announced == 0) announced = large_size;  // XML has no length
        // Limited again after column_room, so that no buffer exceeds 10 MB whatever it adds.
        column.room = std::min(column_room(std::min(announced, large_size)), large_size);
        is_large_ |= is_large(column.type);
    }
    // Known only after all columns are described, which is why binding waits for a second pass.
    // One large column switches the whole result to binary, so it must stand alone.
    if (is_large_ && columns_.size() > 1) {
        return connection_.status().refuse(syntaxError,
                                           "Error, blob selection should contain exactly one column\n");
    }
    number = 0;
    return std::ranges::all_of(columns_, [&](Column& column) { return bind_column(++number, column); });
}

bool DBResult::bind_column(uint16_t number, Column& column) {
    if (is_large_) column.room = large_size;
    // Left uninitialised, which spares clearing up to 10 MB; readers go by column.length.
    column.value = std::make_unique_for_overwrite<char[]>(column.room);
    return connection_.succeeded(SQLBindCol(statement_.get(), number, is_large_ ? SQL_C_BINARY : SQL_C_CHAR,
                                            column.value.get(), CliLength(column.room), &column.length),
                                 statement_);
}

// ---- rows ---------------------------------------------------------------------------------------

IDBRESULT_CODE DBResult::GetNextRow() {
    // Also the answer after an earlier end or error, and for a statement that yields no columns.
    if (!statement_ || columns_.empty()) return end(IDB_NOMORE);
    // With a limit of 2 the counter goes 2, 1, 0 and the third call stops here. A negative limit
    // never reaches 0.
    if (rows_left_ == 0) {
        SQLCancel(statement_.get());
        return end(IDB_NOMORE);
    }
    if (rows_left_ > 0) --rows_left_;
    int16_t answer;
    // A loop, since the next result set may be empty too. next_set has bound the new columns
    // before the fetch is tried again.
    while ((answer = SQLFetch(statement_.get())) == SQL_NO_DATA_FOUND) {
        if (const IDBRESULT_CODE code = next_set(); code != IDB_OK) return end(code);
    }
    return connection_.succeeded(answer, statement_) && is_whole() ? IDB_OK : end(IDB_ERROR);
}

IDBRESULT_CODE DBResult::next_set() {
    const int16_t answer = SQLMoreResults(statement_.get());
    // No set is left, so the output parameters can be read. A value that does not fit turns the
    // end into an error.
    if (answer == SQL_NO_DATA_FOUND) return collect_outputs() ? IDB_NOMORE : IDB_ERROR;
    return connection_.succeeded(answer, statement_) && describe_columns() ? IDB_OK : IDB_ERROR;
}

IDBRESULT_CODE DBResult::end(IDBRESULT_CODE code) {
    // The statement goes before the buffers that are bound to it.
    statement_ = {};
    columns_.clear();  // the outputs stay
    return code;
}

// The CLI reports the full length of a value even when it cut it to fit the buffer, so a length
// beyond the room reveals the cut.
bool DBResult::is_whole() {
    for (const Column& column : columns_) {
        // In a room of 100 a text may have 99 bytes; a large object, which has no NUL, may fill
        // all of it.
        const size_t most = column.room - !is_large_;  // a text has a NUL
        if (column.length != SQL_NULL_DATA && size_t(column.length) > most) {
            return connection_.status().refuse(overSized,
                                               "A value of column '" + column.name + "' is too long");
        }
    }
    return true;
}

// The view points into the bound buffer, so the next fetch overwrites it. The number counts from 0
// and must be below GetColsNumber().
std::string_view DBResult::GetColValue(int number, bool& is_null) {
    const Column& column = columns_[size_t(number)];
    is_null = column.length == SQL_NULL_DATA;
    return is_null ? std::string_view("") : std::string_view(column.value.get(), size_t(column.length));
}

// ---- procedures ---------------------------------------------------------------------------------

std::unique_ptr<DBResult> DBResult::call(DBConnection& connection, const char* text) {
    DBSPParamParser call;
    if (call.Parse(text, most_name_characters, 0, true) < 0) return nullptr;
    std::string sql = "{call " + call.spname + "(";
    // Values are bound by position and never enter the text: two parameters for p give {call
    // p(?,?)}.
    for (size_t i = 0; i < call.params.size(); ++i) sql += i == 0 ? "?" : ",?";
    sql += ")}";

    CliStatement statement = connection.new_statement(DBConnection::escapes);
    if (!statement || !connection.succeeded(SQLPrepare(statement.get(), sql.c_str(), SQL_NTS), statement)) {
        return nullptr;
    }
    std::unique_ptr<DBResult> result(new DBResult(connection, std::move(statement), -1));
    // Parameters must be bound before execution. Without a result set the outputs are collected at
    // once; otherwise next_set does it after the last set.
    const bool done = result->bind_parameters(call.params) &&
                      connection.executed(SQLExecute(result->statement_.get()), result->statement_) &&
                      result->describe_columns() && (!result->columns_.empty() || result->collect_outputs());
    return done ? std::move(result) : nullptr;
}

DBResult::Parameter DBResult::parameter_of(const DBSPParam& given) {
    Parameter parameter;
    parameter.name = given.name;
    parameter.bytes = given.value;
    if (given.type == SPT_OUTPUT) {
        parameter.direction = SQL_PARAM_OUTPUT;
        // Room for the CLI to write into; the zeros also end the text.
        parameter.bytes.assign(output_size, '\0');
    } else if (given.type == SPT_NUMBER) {
        parameter.c_type = SQL_C_DOUBLE;
        parameter.sql_type = SQL_FLOAT;
        // 3000000000 does not survive the cast to 32 bits and goes as DECIMAL in its text form,
        // while 5 goes as a binary INTEGER.
        parameter.bytes = bytes_of(given.number);
    } else if (given.type == SPT_LONG && given.lvalue == int32_t(given.lvalue)) {
        parameter.c_type = SQL_C_SLONG;
        parameter.sql_type = SQL_INTEGER;
        parameter.bytes = bytes_of(int32_t(given.lvalue));
    } else if (given.type == SPT_LONG) {
        parameter.sql_type = SQL_DECIMAL;  // there is no longer integer
    }
    return parameter;
}

bool DBResult::bind_parameters(const std::vector<DBSPParam>& parameters) {
    // All are stored before the first is bound: a growing vector would move the strings and
    // lengths whose addresses the CLI holds until execution.
    for (const DBSPParam& given : parameters) parameters_.push_back(parameter_of(given));
    uint16_t number = 0;
    for (Parameter& parameter : parameters_) {
        const auto size = CliLength(parameter.bytes.size());
        // An output's length stays 0 until the CLI writes it.
        if (parameter.direction == SQL_PARAM_INPUT) parameter.length = size;
        if (!connection_.succeeded(SQLBindParameter(statement_.get(), ++number, parameter.direction,
                                                    parameter.c_type, parameter.sql_type, uint32_t(size), 0,
                                                    parameter.bytes.data(), size, &parameter.length),
                                   statement_)) {
            return false;
        }
    }
    return true;
}

bool DBResult::collect_outputs() {
    for (const Parameter& parameter : parameters_) {
        if (parameter.direction != SQL_PARAM_OUTPUT) continue;
        const bool is_null = parameter.length == SQL_NULL_DATA;
        // The buffer must hold the NUL too: 32671 bytes fit, 32672 do not.
        if (!is_null && size_t(parameter.length) >= parameter.bytes.size()) {
            return connection_.status().refuse(overSized,
                                               "The value of parameter '" + parameter.name + "' is too long");
        }
        add_output(parameter.name, is_null ? nullptr : parameter.bytes.c_str());
    }
    return true;
}
