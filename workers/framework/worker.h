// Serves one application of the hub: one request after the other, until the hub ends it. Every request is
// acknowledged with MSG_SETLIMIT, worked, and answered; what it logged follows. The handlers of plain
// requests stand in requests.cpp, of rows in rows.cpp, of bindings in binding_requests.cpp.
#pragma once

#include <algorithm>
#include <deque>
#include <string>

#include "foundation/messages/message.h"
#include "workers/framework/database.h"

struct xkv_list_tag;

// An attribute of a request; -1 when it is absent.
inline int integer(const message* request, gc_id_t id) {
    return static_cast<int>(msg_get_int_attrib_value(request, id));
}

// The hub's command line.
struct WorkerArguments {
    static constexpr int count = 12;  // and one more, which is empty
    explicit WorkerArguments(char** argv);

    int client_number;     // the application's connection
    std::string identity;  // the same, a dot and the number of the copy, from 1
    int port;
    std::string host;
    int verbose, debug;
    bool bind;
    std::string result_table;  // selected after every stored procedure; empty: none
    bool batch_mode;
    int worker_id;
};

class Worker {
public:
    Worker(const WorkerArguments& arguments, IDBManager& manager);
    void serve();

    // Called for its message, which stays the worker's.
    using Handler = void (Worker::*)(const message* request);

private:
    static Handler handler_of(unsigned message_id);
    void work();
    bool work_together();  // false: nothing to gain
    MessageOwner take();
    void acknowledge(size_t count);
    void finish();
    void fnSendLostDB();

    // What every reply carries; an empty text is left out, a statement only when there is none.
    MessageOwner msg_stuff(int id, int code, const char* text = nullptr, const char* statement = nullptr);
    void reply(int id, int code, const char* text = nullptr, const char* statement = nullptr);
    void reply_error(const char* statement = nullptr);  // the database's current one
    void reply_done(bool succeeded, int id, const char* statement = nullptr);
    const char* statement_of(const message* request);               // null: refused
    static bool add_record(message* reply, const TKVList* record);  // false: it is too large
    int negotiated() const { return std::min(server_version_, library_version_); }

    void fnOpenDB(const message* request);
    void fnCloseDB(const message* request);
    void fnExecSQL(const message* request);
    void fnProcedure(const message* request);
    void fnExecBegin(const message* request);
    void fnExecCommit(const message* request);
    void fnExecRollback(const message* request);
    void fnSetCommit(const message* request);
    void fnGetVersion(const message* request);
    void fnGetLocale(const message* request);
    void fnExecScript(const message* request);
    void fnWriteBlob(const message* request);
    void fnBulkInsert(const message* request);
    void fnSetVerbose(const message* request);
    void fnSetExtPackets(const message* request);
    void fnEcho(const message* request);
    void fnProcessDisconnection(const message* request);

    bool select(const char* sql, int limit);
    bool send_batches();
    bool send_single_rows();
    bool end_rows(IDBRESULT_CODE fetched, bool any);
    void send_object(IDBResult& result);
    bool send_procedure_rows();
    void send_parameters();

    void fnCreateBind(const message* request);
    void fnExecBind(const message* request);
    void fnCloseBind(const message* request);
    int fill_from_records(IDBBinding& binding, xkv_list_tag* records, const message* request);
    int fill_from_bytes(IDBBinding& binding, const message* request);
    void execute(IDBBinding& binding, int id, int rows, bool transaction);

    const WorkerArguments arguments_;
    IDBManager& manager_;
    Database database_;
    std::deque<MessageOwner> requests_;
    size_t acknowledged_ = 0;  // of the first requests
    int request_id_ = -1;
    bool ended_ = false;
    int server_version_ = 0, library_version_ = 0;  // of the protocol, from the open
};
