// A login to an Oracle database, and what results, procedures and bindings need of it.
#pragma once

#include "foundation/version.h"
#include "workers/framework/interfaces.h"
#include "workers/framework/status.h"
#include "workers/oracle/oci.h"

template <OciType type>
struct FreeOciHandle {
    template <class Handle>
    void operator()(Handle* handle) const {
        g_OCIHandleFree(handle, type);
    }
};
template <class Handle, OciType type>
using OciHandle = std::unique_ptr<Handle, FreeOciHandle<type>>;
using OciStatement = OciHandle<OCIStmt, OCI_HTYPE_STMT>;

class DBResult;
class DBSPResult;

class DBManager final : public IDBManager {
public:
    std::unique_ptr<IDBConnection> CreateConnection() override;
    const char* GetVendorName() const override { return "Oracle"; }
    const char* GetVendorVersion() const override { return "\"11.2.0\""; }
    const char* GetVersion() const override { return system_version; }

    static int ErrConvert(int vendor_error);  // a code of database_error
};

class DBConnection final : public IDBConnection {
public:
    DBConnection();
    ~DBConnection() override;
    const IDBStatus& GetStatus() const override { return status_; }

    // The server is the vendor's connect string; the database's name has no use here.
    bool Connect(const char* server, const char* database, const char* user, const char* password,
                 const char* application) override;
    void Disconnect() override;

    IDBResult* ExecuteSelect(const char* sql, int rows) override;
    IDBResult* ExecuteSP(const char* call) override;
    bool ExecuteSQL(const char* sql, int bind) override;

    // With auto-commit on, each execution commits itself, and nothing of a failed one stays.
    bool SetAutoCommit(bool on) override;
    bool BeginTran() override;  // commits what is pending
    bool CommitTran() override;
    bool RollbackTran() override;

    bool SetBlobValue(const char* table, const char* column, const char* where, const char* data, int length,
                      int type) override;
    bool InsertArrayValues(const char* statement, int rows, int variables, const int* lengths,
                           const char* const* values, bool in_batch) override;  // refused
    std::unique_ptr<IDBBinding> CreateBinding(const char* statement) override;

    // For the layer's other classes. What fails is in the status.
    OciStatement prepare(const char* sql);  // null after a failure
    bool execute(OCIStmt* statement, int rows);
    bool succeeded(int answer);  // of a call on error()
    bool is_logged_in() const { return logged_in_; }
    DBStatus& status() { return status_; }

    OCIEnv* environment() const { return environment_.get(); }
    OCIError* error() const { return error_.get(); }
    OCISvcCtx* service() const { return service_.get(); }

private:
    template <class Handle, OciType type>
    bool allocate(OciHandle<Handle, type>& handle, const char* name);
    bool log_in(const char* user, const char* password);
    void release_results();

    DBStatus status_;
    OciHandle<OCIEnv, OCI_HTYPE_ENV> environment_;  // the last to go
    OciHandle<OCISession, OCI_HTYPE_SESSION> session_;
    OciHandle<OCIError, OCI_HTYPE_ERROR> error_;
    OciHandle<OCISvcCtx, OCI_HTYPE_SVCCTX> service_;
    OciHandle<OCIServer, OCI_HTYPE_SERVER> server_;
    std::unique_ptr<DBResult> rows_;                // of the last query
    std::unique_ptr<DBSPResult> procedure_result_;  // of the last procedure

    bool attached_ = false;
    bool logged_in_ = false;
    bool auto_commit_ = false;
    bool pending_ = false;  // changes that no commit has taken
};
