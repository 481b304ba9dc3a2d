// What a database offers to the worker programs. The framework knows nothing else of a vendor; a vendor's
// layer implements these five classes and knows nothing of the hub.
//
// Operations answer true for success. After a failure the connection's status tells why, and code 8
// (notConnected) says that the database is lost, which nothing mends but a new worker.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// The error of the last operation: a code of database_error, 0 when there is none, and up to three texts.
class IDBStatus {
public:
    virtual ~IDBStatus() = default;
    virtual int GetError() const = 0;
    virtual const char* GetDbErrMess1() const = 0;  // "" when empty
    virtual const char* GetDbErrMess2() const = 0;
    virtual const char* GetOsErrMess() const = 0;
};

enum IDBRESULT_CODE : int {
    IDB_ERROR = -1,
    IDB_NOMORE = 0,
    IDB_OK = 1,
};

// Rows, and a procedure's output parameters, which are read after its rows. It belongs to its connection and
// ends with Release() or with the next query or procedure there.
class IDBResult {
public:
    virtual void Release() {}
    virtual IDBRESULT_CODE GetNextRow() { return IDB_NOMORE; }

    virtual int GetColsNumber() { return 0; }
    virtual std::string GetColName(int /*column*/) { return {}; }
    // Whole, whatever its size; valid until the next row. A NULL is empty.
    virtual std::string_view GetColValue(int /*column*/, bool& is_null) { return is_null = true, ""; }
    virtual bool IsBlob() { return false; }  // the rows carry a large object

    virtual int GetParsNumber() { return 0; }
    virtual std::string GetParName(int /*parameter*/) { return {}; }
    virtual std::string_view GetParValue(int /*parameter*/, bool& is_null) { return is_null = true, ""; }

protected:
    ~IDBResult() = default;
};

// A statement with placeholders, prepared once and executed with many rows.
class IDBBinding {
public:
    virtual ~IDBBinding() = default;
    virtual bool Init(int columns, const char* statement, int type) = 0;
    virtual bool ReInit() = 0;  // after the connection has failed over
    // In order, from 0. The type codes 1, 2 and 9 are texts, 3 to 8 numbers, 10 and 11 dates.
    virtual bool InitColumn(int column, const char* name, int type, int size) = 0;
    virtual bool SetRows(int rows) = 0;  // makes room, and begins anew
    virtual bool StartRow(int /*row*/) { return true; }
    // The text stays where it is until Execute has returned.
    virtual bool SetValue(int row, int column, const char* text, bool is_null) = 0;
    virtual bool EndRow(int /*row*/) { return true; }
    virtual int GetCols() const = 0;
    virtual bool Execute(int rows) = 0;
    virtual const char* GetStmt() const = 0;
};

class IDBConnection {
public:
    virtual ~IDBConnection() = default;
    virtual const IDBStatus& GetStatus() const = 0;

    virtual bool Connect(const char* server, const char* database, const char* user, const char* password,
                         const char* application) = 0;
    virtual void Disconnect() = 0;

    virtual IDBResult* ExecuteSelect(const char* sql, int rows) = 0;  // at most this many rows; below 0: all
    virtual IDBResult* ExecuteSP(const char* call) = 0;
    virtual bool ExecuteSQL(const char* sql, int bind) = 0;  // one statement, whose rows nobody wants
    // Statements that wait together, for vendors that are at present faster with many at once. As many of the
    // first as they like run, each as ExecuteSQL; `done` hears of each in turn, while the status is its own,
    // and nothing follows its false. Where the next answer isn't there yet, `wait` gets the database's
    // socket, and comes back when it can be read or after a moment.
    virtual bool IsFasterTogether() { return false; }
    virtual void ExecuteTogether(const std::vector<const char*>& /*statements*/,
                                 const std::function<bool(bool succeeded)>& /*done*/,
                                 const std::function<void(int socket)>& /*wait*/) {}
    // Runs what stands between the separators until one fails.
    virtual bool ExecuteScript(const char* script, const char* separator);

    // Statements gathered inside a transaction and run together; none of today's databases does.
    virtual bool IsBatchSupport() { return false; }
    virtual bool AddSQLBatch(const char* /*sql*/) { return false; }
    virtual bool ExecuteSQLBatch() { return false; }

    virtual bool SetAutoCommit(bool on) = 0;
    // The client is about to begin, or to commit each statement alone, and has no transaction open: one that
    // the database has ended by itself concerns him no longer.
    virtual void StartAnew() {}
    virtual bool BeginTran() = 0;
    virtual bool CommitTran() = 0;
    virtual bool RollbackTran() = 0;

    // Type 12 is text, 13 binary. Without a condition in `where` all rows get it.
    virtual bool SetBlobValue(const char* table, const char* column, const char* where, const char* data,
                              int length, int type) = 0;
    // A column of `values` holds `rows` elements of its length.
    virtual bool InsertArrayValues(const char* statement, int rows, int variables, const int* lengths,
                                   const char* const* values, bool in_batch) = 0;

    // A binding that runs one text for each row, for databases without their own.
    virtual std::unique_ptr<IDBBinding> CreateBinding(const char* statement);
    virtual std::unique_ptr<IDBBinding> CreateBindingEx(const char* statement, int flags);  // 1: with dates
};

struct DbLocale {
    std::string name, value;
};

class IDBManager {
public:
    virtual ~IDBManager() = default;
    virtual std::unique_ptr<IDBConnection> CreateConnection() = 0;
    virtual const char* GetVendorName() const = 0;
    virtual const char* GetVendorVersion() const = 0;  // of the databases that the layer can serve
    virtual const char* GetVersion() const = 0;        // the layer's own
    virtual std::vector<DbLocale> GetLocale() { return {}; }
};
