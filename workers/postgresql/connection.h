// The PostgreSQL side of the worker.
#pragma once

#include <functional>
#include <map>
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
                         const std::function<bool(bool succeeded)>& done) override;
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
    std::string new_name();  // of a prepared statement
    bool prepare(const std::string& name, const std::string& statement);
    void forget(const std::string& name);
    // Each row has its values in `values`. Inside a transaction they go to the server all at once.
    bool execute(const std::string& name, int columns, int rows, const char* const* values);

private:
    // Sends up to `count` commands, until `send` answers 0, before it reads the first answer; `answered`
    // hears of each until it answers false. How many were sent.
    size_t pipeline(size_t count, const std::function<int(size_t)>& send,
                    const std::function<bool(Postgres<PGresult>)>& answered);
    bool prepare_insert();  // the last one that was read
    void deallocate_forgotten();
    int send(const std::string& name, int columns, const char* const* values);  // 0: failed
    Postgres<PGresult> run(const char* sql);                                    // nothing after a failure
    bool succeeded(const PGresult* result);                                     // else the status tells why

    Postgres<PGconn> connection_;
    DBStatus status_;
    DBResult result_;
    int names_ = 0;
    PlainInsert insert_;                          // the last one that was read
    std::map<std::string, std::string> inserts_;  // prepared in this transaction, by name; "": goes as it is
    std::vector<std::string> forgotten_;          // which a failed transaction doesn't let go yet
};
