// The PostgreSQL side of the worker.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "foundation/version.h"
#include "workers/framework/status.h"
#include "workers/postgresql/plain_insert.h"
#include "workers/postgresql/result.h"

class DBManager : public IDBManager {
public:
    std::unique_ptr<IDBConnection> CreateConnection() override;
    const char* GetVendorName() const override { return "PostgreSQL"; }
    const char* GetVendorVersion() const override { return "9.0"; }
    const char* GetVersion() const override { return system_version; }
};

class DBConnection : public IDBConnection {
public:
    const IDBStatus& GetStatus() const override { return status_; }
    // The port and all else are libpq's defaults, so that its environment counts.
    bool Connect(const char* server, const char* database, const char* user, const char* password,
                 const char* application) override;
    void Disconnect() override { connection_.reset(); }

    IDBResult* ExecuteSelect(const char* sql, int rows) override;
    IDBResult* ExecuteSP(const char* call) override;
    bool ExecuteSQL(const char* sql, int bind) override;
    bool IsFasterTogether() override;
    void ExecuteTogether(const std::vector<const char*>& statements,
                         const std::function<bool(bool succeeded)>& done,
                         const std::function<void(int socket)>& wait) override;
    bool ExecuteScript(const char* script, const char* separator) override;

    bool SetAutoCommit(bool) override { return true; }  // the server commits what stands outside of BEGIN
    bool BeginTran() override { return ExecuteSQL("BEGIN", 0); }
    bool CommitTran() override { return ExecuteSQL("COMMIT", 0); }
    bool RollbackTran() override { return ExecuteSQL("ROLLBACK", 0); }

    bool SetBlobValue(const char* table, const char* column, const char* where, const char* data, int length,
                      int type) override;
    bool InsertArrayValues(const char* statement, int rows, int variables, const int* lengths,
                           const char* const* values, bool in_batch) override;
    std::unique_ptr<IDBBinding> CreateBinding(const char* statement) override;

    // ---- for bindings ----
    std::string new_name();                                               // of a prepared statement
    bool prepare(const std::string& name, const std::string& statement);  // unless the server has it
    void forget(const std::string& name);
    // To be told before anything runs: what else than changes of rows may change what a table is.
    void expect(const char* sql);
    bool is_ordinary(
        const std::string& table);  // only inside a transaction, in which the server is asked once
    bool prepare_question();        // for this, before it is asked often
    // Each row has its values in `values`. Inside a transaction they go to the server all at once.
    bool execute(const std::string& name, int columns, int rows, const char* const* values);

private:
    struct Answer {
        Postgres<PGresult> last;  // nothing after a failure
        int count = 0;            // one for each statement in the text
    };
    Answer run(const char* sql);
    void set_up();                           // the session
    void tidy_up();                          // what had to wait for the end of a transaction
    bool succeeded(const PGresult* result);  // else the status tells why
    bool plain_literals_have_escapes() const;

    Postgres<PGconn> connection_;
    DBStatus status_;
    DBResult result_;
    int names_ = 0;
    std::set<std::string> prepared_;      // what the server has, by name
    std::vector<std::string> forgotten_;  // of these, until the transaction ends
    bool are_renamed_ = false;            // by a pooler: the server knows them by other names
    bool is_set_up_ = false;              // the session has what the worker wants there

    // What is known in this transaction.
    PlainInsert insert_;                          // the last one that was read
    std::map<std::string, std::string> inserts_;  // their names as prepared statements; "": goes as it is
    std::map<std::string, bool> tables_;          // whether they are ordinary

    std::set<std::string> once_ordinary_;  // tables, when they were last asked for in any transaction
    bool is_quick_ = false;                // the server has lately answered in no time
};
