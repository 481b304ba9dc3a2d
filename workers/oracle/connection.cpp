#include "workers/oracle/connection.h"

#include <cstring>

#include "database/protocol/protocol.h"
#include "workers/framework/log.h"
#include "workers/framework/values.h"
#include "workers/oracle/binding.h"
#include "workers/oracle/procedure.h"
#include "workers/oracle/result.h"

using namespace database_error;

std::unique_ptr<IDBConnection> DBManager::CreateConnection() {
    return std::make_unique<DBConnection>();
}

DBConnection::DBConnection() = default;
DBConnection::~DBConnection() = default;

template <class Handle, OciType type>
bool DBConnection::allocate(OciHandle<Handle, type>& handle, const char* name) {
    void* allocated = nullptr;
    if (!oci_succeeded(g_OCIHandleAlloc(environment(), &allocated, type, 0, nullptr))) {
        return status_.refuse(noMem, std::string("OCI allocation failure for ") + name + " handle!");
    }
    handle.reset(static_cast<Handle*>(allocated));
    return true;
}

// ---- what went wrong ----------------------------------------------------------------------------

bool DBConnection::succeeded(int answer) {
    if (oci_succeeded(answer)) return true;
    int32_t number = 0;
    char buffer[3072] = "";
    g_OCIErrorGet(error(), 1, nullptr, &number, buffer, sizeof buffer, OCI_HTYPE_ERROR);
    std::string text = buffer;
    text.erase(text.find_last_not_of("\n") + 1);
    status_.set(DBManager::ErrConvert(number), text);
    dblog("dbstatus: %d ocierror(%d): %s\n", status_.GetError(), number, text.c_str());
    return false;
}

// ---- the connection -----------------------------------------------------------------------------

bool DBConnection::Connect(const char* server, const char*, const char* user, const char* password,
                           const char*) {
    status_.clear();
    g_OCIInitialize(OCI_DEFAULT, nullptr, nullptr, nullptr, nullptr);
    OCIEnv* environment = nullptr;
    if (!oci_succeeded(g_OCIEnvInit(&environment, OCI_DEFAULT, 0, nullptr))) {
        return status_.refuse(vendorLib,
                              "Cannot initialize OCI." + (missing_oci().empty() ? "" : ' ' + missing_oci()));
    }
    environment_.reset(environment);
    if (!allocate(error_, "error") || !allocate(server_, "server") ||
        !allocate(service_, "service context")) {
        return false;
    }

    attached_ =
        succeeded(g_OCIServerAttach(server_.get(), error(), server, int32_t(strlen(server)), OCI_DEFAULT));
    return attached_ &&
           succeeded(g_OCIAttrSet(service(), OCI_HTYPE_SVCCTX, server_.get(), 0, OCI_ATTR_SERVER, error())) &&
           log_in(user, password);
}

bool DBConnection::log_in(const char* user, const char* password) {
    if (!allocate(session_, "session")) return false;
    const auto set = [this](const char* text, OciAttribute attribute) {
        return succeeded(g_OCIAttrSet(session_.get(), OCI_HTYPE_SESSION, const_cast<char*>(text),
                                      uint32_t(strlen(text)), attribute, error()));
    };
    logged_in_ =
        set(user, OCI_ATTR_USERNAME) && set(password, OCI_ATTR_PASSWORD) &&
        succeeded(g_OCISessionBegin(service(), error(), session_.get(), OCI_CRED_RDBMS, OCI_DEFAULT));
    return logged_in_ &&
           succeeded(g_OCIAttrSet(service(), OCI_HTYPE_SVCCTX, session_.get(), 0, OCI_ATTR_SESSION, error()));
}

void DBConnection::Disconnect() {
    release_results();
    if (std::exchange(logged_in_, false)) {
        succeeded(g_OCITransRollback(service(), error(), OCI_DEFAULT));
        succeeded(g_OCISessionEnd(service(), error(), session_.get(), OCI_DEFAULT));
    }
    if (std::exchange(attached_, false)) succeeded(g_OCIServerDetach(server_.get(), error(), OCI_DEFAULT));
}

// ---- statements ---------------------------------------------------------------------------------

OciStatement DBConnection::prepare(const char* sql) {
    OciStatement statement;
    if (!allocate(statement, "statement") ||
        !succeeded(g_OCIStmtPrepare(statement.get(), error(), sql, uint32_t(strlen(sql)), OCI_NTV_SYNTAX,
                                    OCI_DEFAULT))) {
        return nullptr;
    }
    return statement;
}

bool DBConnection::execute(OCIStmt* statement, int rows) {
    const uint32_t mode = auto_commit_ ? OCI_COMMIT_ON_SUCCESS : OCI_DEFAULT;
    const int answer =
        g_OCIStmtExecute(service(), statement, error(), uint32_t(rows), 0, nullptr, nullptr, mode);
    const bool done = succeeded(answer);
    if (!auto_commit_) {
        pending_ = true;
    } else if (!done) {
        // The first rows of an array would be committed with the next statement.
        g_OCITransRollback(service(), error(), OCI_DEFAULT);
    } else if (answer == OCI_SUCCESS_WITH_INFO) {
        return CommitTran();  // a warning may have kept the vendor from it
    }
    return done;
}

bool DBConnection::ExecuteSQL(const char* sql, int) {
    status_.clear();
    const OciStatement statement = prepare(sql);
    return statement && execute(statement.get(), 1);
}

void DBConnection::release_results() {
    rows_.reset();
    procedure_result_.reset();
}

IDBResult* DBConnection::ExecuteSelect(const char* sql, int rows) {
    status_.clear();
    release_results();
    rows_ = DBResult::query(*this, sql, rows);
    return rows_.get();
}

IDBResult* DBConnection::ExecuteSP(const char* call) {
    status_.clear();
    release_results();
    procedure_result_ = call_procedure(*this, call);
    return procedure_result_.get();
}

bool DBConnection::SetBlobValue(const char* table, const char* column, const char* where, const char* data,
                                int length, int type) {
    status_.clear();
    const bool is_text = type == 12 || type == 14;
    if (!is_text && type != 13 && type != 15) {
        return status_.refuse(typeConversion,
                              "ERROR: unknown data type of large object (" + std::to_string(type) + ")");
    }
    const std::string sql = update_statement(table, column, ":blob", where);

    const OciStatement statement = prepare(sql.c_str());
    OCIBind* bind = nullptr;
    int16_t indicator = length > 0 ? 0 : -1;  // there is no empty one
    return statement &&
           succeeded(g_OCIBindByName(statement.get(), &bind, error(), ":blob", -1, const_cast<char*>(data),
                                     length, is_text ? SQLT_LNG : SQLT_LBI, &indicator, nullptr, nullptr, 0,
                                     nullptr, OCI_DEFAULT)) &&
           execute(statement.get(), 1);
}

bool DBConnection::InsertArrayValues(const char*, int, int, const int*, const char* const*, bool) {
    return status_.refuse(notSupported, "Array inserts are not supported");
}

std::unique_ptr<IDBBinding> DBConnection::CreateBinding(const char*) {
    return std::make_unique<DBBinding>(*this);
}

// ---- transactions -------------------------------------------------------------------------------

bool DBConnection::SetAutoCommit(bool on) {
    if (on && pending_ && !CommitTran()) return false;
    auto_commit_ = on;
    return true;
}

bool DBConnection::BeginTran() {
    return CommitTran();
}

bool DBConnection::CommitTran() {
    status_.clear();
    pending_ = false;
    return succeeded(g_OCITransCommit(service(), error(), OCI_DEFAULT));
}

bool DBConnection::RollbackTran() {
    status_.clear();
    pending_ = false;
    return succeeded(g_OCITransRollback(service(), error(), OCI_DEFAULT));
}
