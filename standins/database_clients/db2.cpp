// libdb2.so.1: the functions that the DB2 worker calls. A constant that the worker has no use for is refused.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <optional>
#include <utility>

#include "standins/database_clients/session.h"

#pragma GCC visibility push(default)
#include "workers/db2/cli.h"
#pragma GCC visibility pop

namespace {

struct Parameter {
    int16_t direction, c_type, sql_type;
    uint32_t size;
    int16_t digits;
    char* value;
    CliLength value_size;
    CliLength* length;
    std::string sent;  // at execution
};

struct Column {
    int16_t c_type;
    char* value;
    CliLength value_size;
    CliLength* length;
};

struct Object {
    int16_t type = 0;
    CliHandle parent = 0;
    std::optional<Failure> failure;
    // a connection
    std::unique_ptr<Session> session;
    bool automatic_commit = true;
    // a statement
    std::string text;
    std::map<int, Parameter> parameters;
    std::map<int, Column> columns;
    std::deque<std::unique_ptr<Statement>> results;  // the first one is being read
    bool scans = true;                               // for {call ...}
    int sent_later = 0;                              // the number of the parameter that is sent in pieces
    enum { no_data, wanted, asked_for, given } data = no_data;
};

std::map<CliHandle, Object> objects;

Object* find(CliHandle handle, int16_t type) {
    const auto object = objects.find(handle);
    return object != objects.end() && object->second.type == type ? &object->second : nullptr;
}

void expect(bool as_described, const char* function) {
    if (!as_described) throw Failure{-99999, "HY024", std::string(function) + ": bad value for an argument"};
}

template <class Work>
int16_t with(CliHandle handle, int16_t type, Work work) {
    Object* const object = find(handle, type);
    if (!object) return SQL_INVALID_HANDLE;
    try {
        object->failure.reset();
        return work(*object);
    } catch (const Failure& failure) {
        object->failure = failure;
        return SQL_ERROR;
    }
}

Object& connection_of(const Object& statement) {
    Object& connection = objects.at(statement.parent);
    if (!connection.session) throw Failure{-99999, "08003", "the connection isn't open"};
    return connection;
}

std::string text_of(const char* text, int32_t length) {
    return length == SQL_NTS ? std::string(text) : std::string(text, size_t(length));
}

Value read(const Parameter& parameter) {
    if (parameter.direction == SQL_PARAM_OUTPUT) return {};
    const CliLength length = parameter.length ? *parameter.length : SQL_NTS;
    if (length == SQL_NULL_DATA) return {};
    const auto kind = parameter.c_type == SQL_C_BINARY ? Value::binary : Value::text;
    if (length == SQL_DATA_AT_EXEC) return {kind, parameter.sent};
    if (parameter.c_type == SQL_C_SLONG)
        return {kind, std::to_string(*reinterpret_cast<int32_t*>(parameter.value))};
    if (parameter.c_type == SQL_C_DOUBLE) return number(*reinterpret_cast<double*>(parameter.value));
    std::string text = text_of(parameter.value, length);
    if (parameter.sql_type == SQL_DECIMAL && !text.empty()) {
        const size_t point = text.find('.');
        expect(parameter.digits == (point == text.npos ? 0 : int(text.size() - point - 1)) &&
                   text.size() <= parameter.size,
               "SQLBindParameter");
    }
    if (parameter.size > 0 && text.size() > parameter.size)
        throw Failure{-99999, "22001", "string data right truncation"};
    return {kind, text};
}

// Where the name begins in "{call PROCEDURE(?,?...)}", or in a call as the server knows it; 0: it is no call.
size_t start_of_call(const Object& statement) {
    for (const char* call : {"{call ", "call "})
        if ((*call != '{' || statement.scans) && strncasecmp(statement.text.c_str(), call, strlen(call)) == 0)
            return strlen(call);
    return 0;
}

void run_call(Object& statement, Session& session, size_t start) {
    std::map<std::string, Value> placeholders;
    for (const auto& [number, parameter] : statement.parameters) {
        placeholders["?" + std::to_string(number)] = read(parameter);
    }
    for (auto& result : call(session, statement.text.substr(start), placeholders)) {
        statement.results.push_back(std::move(result));
    }
    for (const auto& [number, parameter] : statement.parameters) {
        if (parameter.direction != SQL_PARAM_OUTPUT) continue;
        const Value& value = placeholders["?" + std::to_string(number)];
        *parameter.length = value.kind == Value::null ? SQL_NULL_DATA : CliLength(value.bytes.size());
        if (value.kind == Value::null) continue;
        snprintf(parameter.value, size_t(parameter.value_size), "%s", value.bytes.c_str());
    }
}

// The library renews a lost connection by itself.
bool renews_connections() {
    const char* const retries = getenv("DB2_MAX_CLIENT_CONNRETRIES");
    return !retries || atoi(retries) > 0;
}

[[noreturn]] void lose(Object& connection, const char* state) {
    connection.session.reset();
    throw Failure{30081, state, "a communication error has been detected"};
}

void commit(Object& connection) {
    connection.session->commit();
    if (!connection.session->takes_loss()) return;
    if (!renews_connections()) lose(connection, "08007");
    throw Failure{30108, "08506", "a connection failed, the transaction was rolled back"};
}

int16_t run_statement(Object& statement, Session& session) {
    statement.results.clear();
    if (const size_t start = start_of_call(statement))
        return run_call(statement, session, start), SQL_SUCCESS;
    auto runs = std::make_unique<Statement>(session, statement.text);
    if (int(statement.parameters.size()) < runs->placeholders()) {
        throw Failure{-99999, "07001", "unbound parameters"};
    }
    for (const auto& [number, parameter] : statement.parameters) runs->bind(number, read(parameter));
    if (runs->columns() > 0) return statement.results.push_back(std::move(runs)), SQL_SUCCESS;
    runs->run();
    return runs->found_nothing() ? SQL_NO_DATA_FOUND : SQL_SUCCESS;
}

int16_t run_once(Object& statement, const Object& connection) {
    Session& session = *connection.session;
    try {
        const int16_t answer = run_statement(statement, session);
        if (connection.automatic_commit) session.commit();
        return session.take_warning() ? int16_t(SQL_SUCCESS_WITH_INFO) : answer;
    } catch (const Failure& failure) {
        const bool ends_transaction = failure.state == "40001" || failure.state == "08506";
        if (connection.automatic_commit || ends_transaction) session.rollback();
        throw;
    }
}

int16_t run(Object& statement) {
    Object& connection = connection_of(statement);
    const int16_t answer = run_once(statement, connection);
    if (!connection.automatic_commit || !connection.session->takes_loss()) return answer;
    if (!renews_connections()) lose(connection, "40003");
    const int16_t repeated = run_once(statement, connection);
    connection.session->takes_loss();  // which was the same one
    return repeated;
}

int16_t run_or_ask(Object& statement) {
    for (auto& [number, parameter] : statement.parameters) {
        parameter.sent.clear();
        if (parameter.length && *parameter.length == SQL_DATA_AT_EXEC) {
            statement.sent_later = number;
            statement.data = Object::wanted;
            return SQL_NEED_DATA;
        }
    }
    return run(statement);
}

struct {
    const char* declared;
    int16_t type;
    uint32_t size;  // 0: as declared
} constexpr column_types[] = {{"VARCHAR", 12, 0},           {"CHAR", SQL_CHAR, 0},
                              {"INTEGER", SQL_INTEGER, 10}, {"DECIMAL", SQL_DECIMAL, 0},
                              {"TIMESTAMP", 93, 26},        {"CLOB", SQL_CLOB, 1 << 30},
                              {"BLOB", SQL_BLOB, 1 << 30}};

Statement& result_of(Object& statement) {
    if (statement.results.empty()) throw Failure{-99999, "24000", "invalid cursor state"};
    return *statement.results.front();
}

}  // namespace

int16_t SQLAllocHandle(int16_t type, CliHandle parent, CliHandle* handle) {
    const bool fits = type == SQL_HANDLE_ENV    ? parent == 0
                      : type == SQL_HANDLE_DBC  ? find(parent, SQL_HANDLE_ENV) != nullptr
                      : type == SQL_HANDLE_STMT ? find(parent, SQL_HANDLE_DBC) != nullptr
                                                : false;
    if (!fits) return SQL_INVALID_HANDLE;
    static CliHandle last = 0;
    *handle = ++last;
    objects[*handle].type = type;
    objects[*handle].parent = parent;
    return SQL_SUCCESS;
}

int16_t SQLFreeHandle(int16_t type, CliHandle handle) {
    if (!find(handle, type)) return SQL_INVALID_HANDLE;
    objects.erase(handle);
    return SQL_SUCCESS;
}

int16_t SQLConnect(CliHandle handle, const char* source, int16_t source_length, const char*, int16_t,
                   const char* password, int16_t password_length) {
    return with(handle, SQL_HANDLE_DBC, [&](Object& connection) {
        connection.session =
            std::make_unique<Session>(text_of(source, source_length), text_of(password, password_length));
        return SQL_SUCCESS;
    });
}

int16_t SQLDisconnect(CliHandle handle) {
    return with(handle, SQL_HANDLE_DBC, [](Object& connection) {
        if (!connection.session) throw Failure{-99999, "08003", "the connection isn't open"};
        if (connection.session->in_transaction()) throw Failure{-99999, "25000", "a transaction is open"};
        connection.session.reset();
        return SQL_SUCCESS;
    });
}

int16_t SQLSetConnectOption(CliHandle handle, uint16_t option, uint32_t value) {
    return with(handle, SQL_HANDLE_DBC, [&](Object& connection) {
        expect(option == SQL_AUTOCOMMIT && value <= 1, "SQLSetConnectOption");
        if (value && connection.session) commit(connection);
        connection.automatic_commit = value;
        return SQL_SUCCESS;
    });
}

int16_t SQLSetStmtOption(CliHandle handle, uint16_t option, uint32_t value) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        if (option == SQL_NOSCAN) statement.scans = false;
        expect(option == SQL_NOSCAN
                   ? value == 1
                   : (option == SQL_QUERY_TIMEOUT || option == SQL_ASYNC_ENABLE) && value == 0,
               "SQLSetStmtOption");
        return SQL_SUCCESS;
    });
}

int16_t SQLSetStmtAttr(CliHandle handle, int32_t attribute, void* value, int32_t) {
    return with(handle, SQL_HANDLE_STMT, [&](Object&) {
        expect(attribute == SQL_ATTR_PARAMSET_SIZE && reinterpret_cast<uintptr_t>(value) == 1,
               "SQLSetStmtAttr");
        return SQL_SUCCESS;
    });
}

int16_t SQLSetCursorName(CliHandle handle, const char*, int16_t length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object&) {
        expect(length == SQL_NTS, "SQLSetCursorName");
        return SQL_SUCCESS;
    });
}

int16_t SQLExecDirect(CliHandle handle, const char* text, int32_t length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        statement.text = text_of(text, length);
        return run(statement);
    });
}

int16_t SQLPrepare(CliHandle handle, const char* text, int32_t length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        connection_of(statement);
        statement.text = text_of(text, length);
        return SQL_SUCCESS;
    });
}

int16_t SQLBindParameter(CliHandle handle, uint16_t number, int16_t direction, int16_t c_type,
                         int16_t sql_type, uint32_t size, int16_t digits, void* value, CliLength value_size,
                         CliLength* length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        constexpr std::pair<int16_t, int16_t> types[] = {
            {SQL_C_CHAR, SQL_CHAR},     {SQL_C_CHAR, SQL_DECIMAL},         {SQL_C_CHAR, SQL_LONGVARCHAR},
            {SQL_C_CHAR, SQL_CLOB},     {SQL_C_BINARY, SQL_LONGVARBINARY}, {SQL_C_BINARY, SQL_BLOB},
            {SQL_C_SLONG, SQL_INTEGER}, {SQL_C_DOUBLE, SQL_FLOAT}};
        expect(std::count(std::begin(types), std::end(types), std::pair(c_type, sql_type)) == 1 &&
                   (direction == SQL_PARAM_INPUT || direction == SQL_PARAM_OUTPUT),
               "SQLBindParameter");
        statement.parameters[number] = {direction,  c_type, sql_type, size, digits, static_cast<char*>(value),
                                        value_size, length, {}};
        return SQL_SUCCESS;
    });
}

int16_t SQLExecute(CliHandle handle) {
    return with(handle, SQL_HANDLE_STMT, run_or_ask);
}

// Asks for the value of the parameter at hand, then runs the statement.
int16_t SQLParamData(CliHandle handle, void** parameter) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) -> int16_t {
        if (statement.data == Object::no_data) throw Failure{-99999, "HY010", "function sequence error"};
        if (statement.data == Object::given) {
            statement.data = Object::no_data;
            return run(statement);
        }
        statement.data = Object::asked_for;
        *parameter = statement.parameters[statement.sent_later].value;
        return SQL_NEED_DATA;
    });
}

int16_t SQLPutData(CliHandle handle, const void* data, CliLength length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        if (statement.data != Object::asked_for) throw Failure{-99999, "HY010", "function sequence error"};
        statement.parameters[statement.sent_later].sent.assign(static_cast<const char*>(data),
                                                               size_t(length));
        statement.data = Object::given;
        return SQL_SUCCESS;
    });
}

int16_t SQLNumResultCols(CliHandle handle, int16_t* columns) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        *columns = statement.results.empty() ? int16_t(0) : int16_t(result_of(statement).columns());
        return SQL_SUCCESS;
    });
}

int16_t SQLColAttributes(CliHandle handle, uint16_t column, uint16_t attribute, void*, int16_t, int16_t*,
                         int32_t* number) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        expect(attribute == SQL_COLUMN_LENGTH, "SQLColAttributes");
        *number = result_of(statement).type(column - 1).size;
        return SQL_SUCCESS;
    });
}

int16_t SQLDescribeCol(CliHandle handle, uint16_t column, char* name, int16_t name_size, int16_t* name_length,
                       int16_t* type, uint32_t* size, int16_t* scale, int16_t* nullable) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        const Statement& result = result_of(statement);
        const auto [declared, declared_size] = result.type(column - 1);
        const auto* known = std::find_if(
            std::begin(column_types), std::end(column_types),
            [declared = declared](const auto& candidate) { return declared == candidate.declared; });
        if (known == std::end(column_types)) known = column_types;
        *name_length = int16_t(snprintf(name, size_t(name_size), "%s", result.name(column - 1).c_str()));
        *type = known->type;
        *size = known->size ? known->size : uint32_t(declared_size);
        *scale = 0;
        *nullable = 1;
        return SQL_SUCCESS;
    });
}

int16_t SQLBindCol(CliHandle handle, uint16_t column, int16_t c_type, void* value, CliLength value_size,
                   CliLength* length) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        expect(c_type == SQL_C_CHAR || c_type == SQL_C_BINARY, "SQLBindCol");
        if (!value) return statement.columns.erase(column), SQL_SUCCESS;
        statement.columns[column] = {c_type, static_cast<char*>(value), value_size, length};
        return SQL_SUCCESS;
    });
}

int16_t SQLFetch(CliHandle handle) {
    return with(handle, SQL_HANDLE_STMT, [&](Object& statement) {
        Statement& result = result_of(statement);
        if (!result.step()) return SQL_NO_DATA_FOUND;
        if (!statement.columns.empty() && statement.columns.rbegin()->first > result.columns()) {
            throw Failure{-99999, "07009", "invalid descriptor index"};
        }
        CliResult answer = SQL_SUCCESS;
        for (const auto& [number, column] : statement.columns) {
            const Value value = result.value(number - 1);
            *column.length = value.kind == Value::null ? SQL_NULL_DATA : CliLength(value.bytes.size());
            if (value.kind == Value::null) continue;
            const bool is_text = column.c_type == SQL_C_CHAR;
            const size_t room = size_t(column.value_size) - is_text;
            const size_t length = std::min(value.bytes.size(), room);
            memcpy(column.value, value.bytes.data(), length);
            if (is_text) column.value[length] = '\0';
            if (length < value.bytes.size()) answer = SQL_SUCCESS_WITH_INFO;
        }
        return answer;
    });
}

int16_t SQLMoreResults(CliHandle handle) {
    return with(handle, SQL_HANDLE_STMT, [](Object& statement) {
        if (!statement.results.empty()) statement.results.pop_front();
        return statement.results.empty() ? SQL_NO_DATA_FOUND : SQL_SUCCESS;
    });
}

int16_t SQLCancel(CliHandle handle) {
    return with(handle, SQL_HANDLE_STMT, [](Object& statement) {
        statement.results.clear();
        return SQL_SUCCESS;
    });
}

int16_t SQLTransact(CliHandle environment, CliHandle handle, uint16_t type) {
    if (!find(environment, SQL_HANDLE_ENV)) return SQL_INVALID_HANDLE;
    return with(handle, SQL_HANDLE_DBC, [&](Object& connection) {
        expect(type == SQL_COMMIT || type == SQL_ROLLBACK, "SQLTransact");
        if (!connection.session) throw Failure{-99999, "08003", "the connection isn't open"};
        type == SQL_COMMIT ? commit(connection) : connection.session->rollback();
        return SQL_SUCCESS;
    });
}

// What the last call on the innermost of the handles left; it is told once.
int16_t SQLError(CliHandle environment, CliHandle connection, CliHandle statement, char* state,
                 int32_t* native, char* text, int16_t text_size, int16_t* text_length) {
    const auto object = objects.find(statement ? statement : connection ? connection : environment);
    if (object == objects.end()) return SQL_INVALID_HANDLE;
    if (!object->second.failure) return SQL_NO_DATA_FOUND;
    const Failure failure = *std::exchange(object->second.failure, std::nullopt);
    state[failure.state.copy(state, 5)] = '\0';
    *native = -failure.number;
    *text_length = int16_t(
        snprintf(text, size_t(text_size), "[SQLSTATE %s] %s", failure.state.c_str(), failure.text.c_str()));
    return SQL_SUCCESS;
}
