/*
 * Runs a worker's database operations over one connection and turns every result into a bool with
 * a stored error code and text. Most operations pass a lambda to attempt, which runs it if a
 * connection exists and hands the result to outcome; a failure goes on to ErrorProcess, which
 * fills the error state. Begin, commit and rollback share a count of open transactions that
 * decides when the client's auto-commit mode returns.
 */
#include "workers/framework/database.h"

#include <utility>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"

using namespace database_error;

namespace {
constexpr size_t text_size = 1023;
}

template <class Operation>
bool Database::attempt(const char* unopened, const char* failed, Operation operation) {
    take_log_error();  // of something that didn't matter
    // Without a connection the operation is skipped and counts as failed, and the text for the
    // unopened case is chosen.
    return outcome(connection_ && operation(*connection_), connection_ ? failed : unopened);
}

bool Database::outcome(bool succeeded, const char* action) {
    if (succeeded)
        error_ = success;
    else
        ErrorProcess(action);
    return succeeded;
}

void Database::ErrorProcess(const char* action) {
    // Taken first, because the log text tells whether the worker itself refused the operation; in
    // the unopened case it gives way to the message written below.
    std::string own = take_log_error();
    if (!connection_) {
        dberrlog("%s error - data base is not opened", action);
        text_ = take_log_error();
        lost_ = true;
        error_ = notConnected;
        return;
    }

    // What was refused outside of the database left its status as it was.
    const IDBStatus& status = connection_->GetStatus();
    // With a log text of our own the status may still describe an earlier operation, so its code
    // isn't used.
    const int code = own.empty() ? status.GetError() : syntaxError;
    std::string text = std::move(own);
    // Joins the texts that aren't empty, each followed by a space: "a", "" and "b" give "a b ".
    if (text.empty())
        for (const char* part : {status.GetDbErrMess1(), status.GetDbErrMess2(), status.GetOsErrMess()})
            if (*part) text.append(part) += ' ';
    if (!text.empty()) text_ = cut_text(std::move(text), text_size);
    // Statements prepared before the failover have to be initialized again on the new session.
    if (code == dbFailover) bindings.reinit();

    // error_ still holds the previous operation's code here, so a failure right after notConnected
    // counts as lost too.
    const bool is_lost = error_ == notConnected || code == notConnected || connect_failed_;
    lost_ |= is_lost;
    // A failed operation mustn't report success: a status of 0 or success becomes syntaxError.
    error_ = is_lost ? notConnected : code == 0 || code == success ? syntaxError : code;
}

bool Database::Create_Database(const std::string& user, const std::string& password,
                               const std::string& database, const std::string& server) {
    connection_ = manager_.CreateConnection();
    // A new connection has no open transactions, whatever the previous one had.
    transactions_ = 0;
    if (Verbose > 2)
        dblog("Open DB: username = '%s', database = '%s', tarnwick = '%s'\n", user.c_str(), database.c_str(),
              server.c_str());
    take_log_error();
    const bool connected =
        connection_->Connect(server.c_str(), database.c_str(), user.c_str(), password.c_str(), "Tarnwick");
    // Set before outcome, since ErrorProcess reads it to report a failed open as notConnected.
    connect_failed_ |= !connected;
    if (!outcome(connected, "OpenDB")) return false;
    if (connection_->SetAutoCommit(true)) commit_mode_ = true;
    return true;
}

void Database::mfDbFree() {
    if (Verbose > 2) dblog("Cleaning BINDING handles.\n");
    // Bindings and the result depend on the connection, so they go before it. A second call, such
    // as the destructor's, ends at the null check.
    bindings.clear();
    result_ = nullptr;
    if (!connection_) return;
    if (Verbose > 2) dblog("Disconnecting from DBMS.\n");
    connection_->Disconnect();
    connection_.reset();
}

// ---- statements ---------------------------------------------------------------------------------

bool Database::mfSelect(const char* sql, int rows) {
    // The pointer doubles as the answer: null means failure, so result() may be used only after
    // success.
    return attempt("Select", "Select",
                   [&](IDBConnection& connection) { return result_ = connection.ExecuteSelect(sql, rows); });
}

bool Database::mfProcedure(const char* call) {
    return attempt("Execute", "Execute SP",
                   [&](IDBConnection& connection) { return result_ = connection.ExecuteSP(call); });
}

bool Database::mfExec(const char* sql) {
    // The connection is checked first because batches() dereferences it. Outside a transaction
    // statements run at once.
    const bool batch = connection_ && transactions_ > 0 && batches();
    return attempt("Execute sql", batch ? "Execute batch SQL" : "Execute SQL",
                   [&](IDBConnection& connection) {
                       return batch ? connection.AddSQLBatch(sql) : connection.ExecuteSQL(sql, options_.bind);
                   });
}

void Database::mfExecTogether(const std::vector<const char*>& statements,
                              const std::function<bool(bool succeeded)>& done,
                              const std::function<void(int socket)>& wait) {
    // Needs an open connection, which is_faster_together checks. Each result passes through
    // outcome before `done`, so the error state is that statement's own.
    connection_->ExecuteTogether(
        statements, [&](bool succeeded) { return done(outcome(succeeded, "Execute SQL")); }, wait);
}

bool Database::mfExecScript(const char* script, const char* separator) {
    return attempt("Execute sql script", "Execute Script",
                   [&](IDBConnection& connection) { return connection.ExecuteScript(script, separator); });
}

bool Database::mfWriteBlob(const char* table, const char* column, const char* where, const char* data,
                           int length, int type) {
    return attempt("Write blob", "Write blob", [&](IDBConnection& connection) {
        return connection.SetBlobValue(table, column, where, data, length, type);
    });
}

bool Database::mfInsertArray(const char* sql, int rows, int variables, const int* lengths,
                             const char* const* values) {
    return attempt("Bulk insert", "Bulk insert", [&](IDBConnection& connection) {
        return connection.InsertArrayValues(sql, rows, variables, lengths, values,
                                            options_.batch_mode && transactions_ > 0);
    });
}

// ---- transactions -------------------------------------------------------------------------------

bool Database::mfSetCommit(bool on) {
    if (!attempt("SetCommit", "Set Commit", [this, on](IDBConnection& connection) {
            // Inside a transaction the vendor isn't told to start anew, as that would disregard
            // the open one.
            if (on && transactions_ == 0) connection.StartAnew();
            return connection.SetAutoCommit(on);
        }))
        return false;
    // Remembered after success alone, because end_transaction restores this mode.
    commit_mode_ = on;
    return true;
}

bool Database::mfBegin() {
    if (!attempt("Begin", "Begin transaction", [this](IDBConnection& connection) {
            if (transactions_ == 0) connection.StartAnew();
            return connection.BeginTran();
        }))
        return false;
    transactions_++;
    // The transaction has begun by now, so a failure here is recorded but the answer stays true.
    if (!connection_->SetAutoCommit(false)) ErrorProcess("Set Commit transparent");
    return true;
}

bool Database::mfCommit() {
    const bool committed = attempt("Commit", "Commit transaction", [this](IDBConnection& connection) {
        // Gathered statements must run before the commit; if they fail, the commit is skipped and
        // the rollback below follows.
        return (!batches() || connection.ExecuteSQLBatch()) && connection.CommitTran();
    });
    if (!connection_) return false;
    if (!committed) connection_->RollbackTran();
    end_transaction();
    return committed;
}

bool Database::mfRollback() {
    const bool rolled_back = attempt("Rollback", "Rollback transaction",
                                     [](IDBConnection& connection) { return connection.RollbackTran(); });
    if (connection_) end_transaction();
    return rolled_back;
}

// The client's auto-commit mode comes back with the end of the outermost transaction.
void Database::end_transaction() {
    // With two open, the first end leaves one and returns; the second reaches zero and restores
    // the mode.
    if (transactions_ > 0 && --transactions_ > 0) return;
    // An error of the commit or rollback is kept rather than replaced by this one.
    if (!connection_->SetAutoCommit(commit_mode_) && error_ == success) ErrorProcess("Set Commit");
}
