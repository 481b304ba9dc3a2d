// A login to a DB2 database, and what results, procedures and bindings need of it.
#pragma once

#include <utility>

#include "foundation/version.h"
#include "workers/db2/cli.h"
#include "workers/framework/interfaces.h"
#include "workers/framework/status.h"

template <CliHandleType type>
class CliObject {
public:
    CliObject() = default;
    explicit CliObject(CliHandle handle) : handle_(handle) {}
    CliObject(CliObject&& other) noexcept : handle_(std::exchange(other.handle_, 0)) {}
    CliObject& operator=(CliObject&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~CliObject() {
        if (handle_) SQLFreeHandle(type, handle_);
    }

    CliHandle get() const { return handle_; }
    explicit operator bool() const { return handle_ != 0; }

private:
    CliHandle handle_ = 0;
};
using CliStatement = CliObject<SQL_HANDLE_STMT>;

class DBResult;

class DBManager final : public IDBManager {
public:
    DBManager();
    std::unique_ptr<IDBConnection> CreateConnection() override;
    const char* GetVendorName() const override { return "DB2"; }
    const char* GetVendorVersion() const override { return "9.7"; }
    const char* GetVersion() const override { return system_version; }
    std::vector<DbLocale> GetLocale() override;

    static int ErrConvert(std::string_view state);  // a code of database_error

private:
    CliObject<SQL_HANDLE_ENV> environment_;
};

class DBConnection final : public IDBConnection {
public:
    explicit DBConnection(CliHandle environment);
    ~DBConnection() override;
    const IDBStatus& GetStatus() const override { return status_; }

    // The server is the name of the data source; the database's name has no use here.
    bool Connect(const char* server, const char* database, const char* user, const char* password,
                 const char* application) override;
    void Disconnect() override;

    IDBResult* ExecuteSelect(const char* sql, int rows) override;
    IDBResult* ExecuteSP(const char* call) override;
    bool ExecuteSQL(const char* sql, int bind) override;

    bool SetAutoCommit(bool on) override;
    bool BeginTran() override;  // nothing to do: a transaction begins with its first statement
    void StartAnew() override;
    bool CommitTran() override;
    bool RollbackTran() override;

    bool SetBlobValue(const char* table, const char* column, const char* where, const char* data, int length,
                      int type) override;
    // A quoted placeholder, '?', is a text, any other a number. A field may end before its element does, and
    // NULL is one of its own.
    bool InsertArrayValues(const char* statement, int rows, int variables, const int* lengths,
                           const char* const* values, bool in_batch) override;
    std::unique_ptr<IDBBinding> CreateBindingEx(const char* statement, int flags) override;

    // For the layer's other classes. What fails is in the status.
    enum Scan { raw, escapes };             // whether "{call ...}" and the like mean something in the text
    CliStatement new_statement(Scan scan);  // none after a failure
    bool succeeded(int16_t answer, const CliStatement& statement);  // 0 and 1
    bool executed(int16_t answer, const CliStatement& statement);   // also when it found nothing to change
    DBStatus& status() { return status_; }

private:
    bool record_error(CliHandle statement);
    bool check(int16_t answer);  // of a call on the connection itself

    DBStatus status_;
    const CliHandle environment_;
    CliObject<SQL_HANDLE_DBC> connection_;
    std::unique_ptr<DBResult> result_;  // of the last query or procedure
    bool connected_ = false;
    bool auto_commit_ = true;
    // What the server has made of the transaction: a deadlock or a lost connection ends it as a whole, and
    // what succeeds after that may still be meant for it.
    enum { whole, rolled_back, torn } transaction_ = whole;
};
