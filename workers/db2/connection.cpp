/*
 * Logs in to the database, runs statements and keeps track of what became of the transaction.
 * Answers of the library pass through `succeeded` or, when a statement has run, through
 * `executed`; a failure reaches `record_error`, which fills `status_` and returns false. An error
 * that ends the transaction moves `transaction_` to rolled_back, and a later success moves it on
 * to torn. `CommitTran` accepts just a whole one, and `RollbackTran` makes it whole again.
 */
#include "workers/db2/connection.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/db2/binding.h"
#include "workers/db2/result.h"
#include "workers/framework/log.h"
#include "workers/framework/statements.h"
#include "workers/framework/values.h"

using namespace database_error;

// ---- the manager --------------------------------------------------------------------------------

DBManager::DBManager() {
    CliHandle handle = 0;
    const int16_t answer = SQLAllocHandle(SQL_HANDLE_ENV, 0, &handle);
    if (answer != SQL_SUCCESS && answer != SQL_SUCCESS_WITH_INFO) {
        fputs("can not alloc env\n", stderr);
        return;
    }
    environment_ = CliObject<SQL_HANDLE_ENV>(handle);
}

// The connection keeps the bare handle of the environment, so the manager has to outlive it.
std::unique_ptr<IDBConnection> DBManager::CreateConnection() {
    return std::make_unique<DBConnection>(environment_.get());
}

std::vector<DbLocale> DBManager::GetLocale() {
    return {
        {"bindign", "0"},  {"multistmt", "0"}, {"mstmtsprtr", ""},   {"datetimefmt", "'%Y-%m-%d-%H.%M.%S'"},
        {"scripting", ""}, {"sstmtsprtr", ""}, {"btimephfmt", "%s"}, {"btimefmt", "'%Y-%m-%d-%H.%M.%S'"},
    };
}

int DBManager::ErrConvert(std::string_view state) {
    static constexpr struct {
        std::string_view state;
        int code;
    } codes[] = {
        {"01002", notConnected}, {"08001", notConnected}, {"08003", notConnected},
        {"08004", notConnected}, {"08007", notConnected}, {"08506", notConnected},
        {"08S01", notConnected}, {"40003", notConnected}, {"40001", deadLock},
    };
    // Compares all five characters; a state outside the table, also an empty one, is a
    // serverError.
    const auto* const row = std::ranges::find(codes, state, [](const auto& known) { return known.state; });
    return row == std::end(codes) ? serverError : row->code;
}

// ---- what went wrong ----------------------------------------------------------------------------

bool DBConnection::record_error(CliHandle statement) {
    char state[6] = "", text[1256] = "";
    int32_t native = 0;
    int16_t length = 0;
    SQLError(environment_, connection_.get(), statement, state, &native, text, sizeof text, &length);
    dblog("odbc_error: %s\n", text);
    status_.set(DBManager::ErrConvert(state), text);
    // The vendor has renewed a lost connection by itself when it tells 08506, and goes on.
    const bool ends_transaction = !strncmp(state, "40", 2) || !strcmp(state, "08506");
    // With auto-commit each statement stands alone, so there is no transaction to lose.
    if (!auto_commit_ && ends_transaction) transaction_ = rolled_back;
    return false;
}

bool DBConnection::succeeded(int16_t answer, const CliStatement& statement) {
    return answer == SQL_SUCCESS || answer == SQL_SUCCESS_WITH_INFO || record_error(statement.get());
}

// SQL_NO_DATA_FOUND counts as run: an update or delete has found no row. A success after the
// server's rollback is work that a commit would store without what came before it.
bool DBConnection::executed(int16_t answer, const CliStatement& statement) {
    if (answer != SQL_NO_DATA_FOUND && !succeeded(answer, statement)) return false;
    if (transaction_ == rolled_back) transaction_ = torn;
    return true;
}

bool DBConnection::check(int16_t answer) {
    return succeeded(answer, CliStatement());
}

// ---- the connection -----------------------------------------------------------------------------

DBConnection::DBConnection(CliHandle environment) : environment_(environment) {
    CliHandle handle = 0;
    const int16_t answer = SQLAllocHandle(SQL_HANDLE_DBC, environment, &handle);
    if (check(answer)) connection_ = CliObject<SQL_HANDLE_DBC>(handle);
    dblog("hDbc=%d ret=%d hEnv=%d\n", handle, answer, environment);
}

// Stands here and not in the header, where DBResult is incomplete and `result_` couldn't be
// destroyed. Members go in reverse order: the result before the connection.
DBConnection::~DBConnection() = default;

bool DBConnection::Connect(const char* server, const char*, const char* user, const char* password,
                           const char*) {
    status_.clear();
    connected_ = check(SQLConnect(connection_.get(), server, SQL_NTS, user, SQL_NTS, password, SQL_NTS));
    if (!connected_) dblog("SQLConnect(%d,'%s','%s','*****') fail\n", connection_.get(), server, user);
    return connected_;
}

// The vendor refuses to disconnect while a transaction is open.
void DBConnection::Disconnect() {
    result_.reset();
    if (!std::exchange(connected_, false)) return;
    RollbackTran();
    check(SQLDisconnect(connection_.get()));
}

bool DBConnection::SetAutoCommit(bool on) {
    // `CommitTran` refuses a torn transaction, so auto-commit stays off until a rollback.
    if (on && transaction_ == torn) return CommitTran();  // since switching it on commits
    if (!check(SQLSetConnectOption(connection_.get(), SQL_AUTOCOMMIT, on))) return false;
    // Remembered only once the library has agreed, since `record_error` relies on it.
    auto_commit_ = on;
    return true;
}

// Forgets a rollback only while nothing has succeeded since. A torn transaction is left to
// `RollbackTran`.
void DBConnection::StartAnew() {
    if (transaction_ == rolled_back) transaction_ = whole;
}

bool DBConnection::BeginTran() {
    status_.clear();
    return true;
}

// What came after its end would be stored alone.
bool DBConnection::CommitTran() {
    status_.clear();
    if (transaction_ != whole) {
        return status_.refuse(noCommit,
                              "The transaction was rolled back, since a statement in it had failed");
    }
    return check(SQLTransact(environment_, connection_.get(), SQL_COMMIT));
}

bool DBConnection::RollbackTran() {
    status_.clear();
    // Before the call, since its own failure may set rolled_back again.
    transaction_ = whole;
    return check(SQLTransact(environment_, connection_.get(), SQL_ROLLBACK));
}

// ---- statements ---------------------------------------------------------------------------------

CliStatement DBConnection::new_statement(Scan scan) {
    CliHandle handle = 0;
    const int16_t answer = SQLAllocHandle(SQL_HANDLE_STMT, connection_.get(), &handle);
    if (!check(answer)) {
        dblog("AllocStmt res %d,hDbc=%d\n", answer, connection_.get());
        return {};
    }
    // Owns the handle from here on, so that it is freed also when an option fails.
    CliStatement statement(handle);
    const auto set = [&](CliOption option, uint32_t value) {
        return succeeded(SQLSetStmtOption(handle, option, value), statement);
    };
    // No time limit, and no calls that return before they are done; "{call ...}" is left alone
    // unless `escapes` is given.
    const bool ready =
        (scan == escapes || set(SQL_NOSCAN, 1)) && set(SQL_QUERY_TIMEOUT, 0) && set(SQL_ASYNC_ENABLE, 0);
    return ready ? std::move(statement) : CliStatement();
}

// The count of columns is asked for after the execution, so a statement that answers rows has
// already run when it is refused, unless `may_change` lets it pass.
bool DBConnection::ExecuteSQL(const char* sql, int) {
    status_.clear();
    const CliStatement statement = new_statement(raw);
    int16_t columns = 0;
    return statement && executed(SQLExecDirect(statement.get(), sql, SQL_NTS), statement) &&
           succeeded(SQLNumResultCols(statement.get(), &columns), statement) &&
           (columns == 0 || may_change(sql) || status_.refuse(serverError, unwanted_rows));
}

// The result belongs to the connection and lasts until the next ExecuteSelect, ExecuteSP or
// Disconnect.
IDBResult* DBConnection::ExecuteSelect(const char* sql, int rows) {
    status_.clear();
    result_.reset();
    result_ = DBResult::query(*this, sql, rows);
    return result_.get();
}

IDBResult* DBConnection::ExecuteSP(const char* call) {
    status_.clear();
    result_.reset();
    result_ = DBResult::call(*this, call);
    return result_.get();
}

// Type 12 is text, 13 is bytes. The value is announced with SQL_DATA_AT_EXEC instead of a pointer,
// so `SQLExecute` asks for it with SQL_NEED_DATA; `SQLParamData` opens the parameter, `SQLPutData`
// sends all `length` bytes, and the second `SQLParamData` completes the statement. Its answer is
// that of the whole execution, hence `executed`.
bool DBConnection::SetBlobValue(const char* table, const char* column, const char* where, const char* data,
                                int length, int type) {
    status_.clear();
    if (type != 12 && type != 13) {
        return status_.refuse(typeConversion,
                              "ERROR: unknown data type of large object (" + std::to_string(type) + ")");
    }
    const std::string sql = update_statement(table, column, "?", where);

    const CliStatement statement = new_statement(raw);
    CliLength sent_later = SQL_DATA_AT_EXEC;
    if (!statement || !succeeded(SQLPrepare(statement.get(), sql.c_str(), SQL_NTS), statement) ||
        !succeeded(SQLBindParameter(statement.get(), 1, SQL_PARAM_INPUT,
                                    type == 12 ? SQL_C_CHAR : SQL_C_BINARY, type == 12 ? SQL_CLOB : SQL_BLOB,
                                    uint32_t(length), 0, nullptr, length, &sent_later),
                   statement)) {
        return false;
    }
    const int16_t answer = SQLExecute(statement.get());
    if (answer != SQL_NEED_DATA) return executed(answer, statement);
    void* parameter = nullptr;
    if (SQLParamData(statement.get(), &parameter) != SQL_NEED_DATA) return record_error(statement.get());
    return succeeded(SQLPutData(statement.get(), data, length), statement) &&
           executed(SQLParamData(statement.get(), &parameter), statement);
}

std::unique_ptr<IDBBinding> DBConnection::CreateBindingEx(const char* statement, int flags) {
    // The vendor can't tell the type of a placeholder there.
    if (flags != 0 || strstr(statement, "TIMESTAMP")) return CreateBinding(statement);
    // Holds a reference to this connection and must not outlive it.
    return std::make_unique<ODBCBinding>(*this);
}
