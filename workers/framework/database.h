// The worker's connection to its database, as requests use it: every operation answers true, or false with
// the current error told by mfErrorCode and mfErrorMsg. The database's own level of transactions is one; what
// is counted here tells when the client's auto-commit mode comes back.
#pragma once

#include <memory>
#include <string>

#include "workers/framework/bindings.h"
#include "workers/framework/interfaces.h"

struct DatabaseOptions {
    bool bind = true;         // handed on with plain statements
    bool batch_mode = false;  // gather statements in transactions, where the vendor can
};

class Database {
public:
    Database(IDBManager& manager, int worker_id, DatabaseOptions options)
        : bindings(worker_id), manager_(manager), options_(options) {}
    ~Database() { mfDbFree(); }

    bool Create_Database(const std::string& user, const std::string& password, const std::string& database,
                         const std::string& server);
    void mfDbFree();
    bool is_open() const { return connection_ != nullptr; }  // also after a failed attempt, until mfDbFree

    bool mfSelect(const char* sql, int rows);
    bool mfProcedure(const char* call);
    IDBResult& result() { return *result_; }  // of the last of these two
    bool mfExec(const char* sql);
    bool is_faster_together() {
        return connection_ && !lost_ && !batches() && connection_->IsFasterTogether();
    }
    // As many of the first as the vendor runs together; `done` hears of each, and answers whether to go on.
    // `wait` is for the vendor, who says what it has to do.
    void mfExecTogether(const std::vector<const char*>& statements,
                        const std::function<bool(bool succeeded)>& done,
                        const std::function<void(int socket)>& wait);
    bool mfExecScript(const char* script, const char* separator);
    bool mfWriteBlob(const char* table, const char* column, const char* where, const char* data, int length,
                     int type);
    bool mfInsertArray(const char* sql, int rows, int variables, const int* lengths,
                       const char* const* values);

    bool mfSetCommit(bool on);
    bool mfBegin();
    bool mfCommit();
    bool mfRollback();

    // Takes in how something went that was done past these operations, and hands it on.
    bool outcome(bool succeeded, const char* action);
    int mfErrorCode() const { return error_; }
    const char* mfErrorMsg() const { return text_.c_str(); }
    bool GetLostDbFlag() const { return lost_; }  // for good

    Bindings bindings;
    IDBConnection* connection() { return connection_.get(); }  // null before an open

private:
    void ErrorProcess(const char* action);
    template <class Operation>
    bool attempt(const char* unopened, const char* failed, Operation operation);
    bool batches() { return options_.batch_mode && connection_->IsBatchSupport(); }
    void end_transaction();

    IDBManager& manager_;
    const DatabaseOptions options_;
    std::unique_ptr<IDBConnection> connection_;
    IDBResult* result_ = nullptr;  // the connection's
    int error_ = 1;
    std::string text_;
    bool lost_ = false;
    bool connect_failed_ = false;  // once: every later failure counts as a lost database
    bool commit_mode_ = true;      // the client's
    int transactions_ = 0;
};
