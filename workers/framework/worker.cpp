#include "workers/framework/worker.h"

#include <poll.h>

#include <chrono>
#include <cstdlib>

#include "database/protocol/protocol.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/statements.h"

using namespace database_error;

namespace {

std::string unless_zero(const char* text) {
    return *text == '0' ? "" : text;
}

}  // namespace

WorkerArguments::WorkerArguments(char** argv)
    : client_number(std::atoi(argv[1])),
      identity(argv[1]),
      port(std::atoi(argv[3])),
      host(argv[4]),
      verbose(std::atoi(argv[5]) & 0xFF),
      debug(std::atoi(argv[5]) >> 8 & 0xFF),
      bind(std::string(argv[7]) != "off"),
      result_table(unless_zero(argv[8])),
      batch_mode(std::atoi(argv[11]) != 0),
      worker_id(std::atoi(argv[12])) {}

Worker::Worker(const WorkerArguments& arguments, IDBManager& manager)
    : arguments_(arguments),
      manager_(manager),
      database_(manager, arguments.worker_id, {arguments.bind, arguments.batch_mode}) {}

Worker::Handler Worker::handler_of(unsigned message_id) {
    static constexpr struct {
        unsigned message_id;
        Handler handler;
    } handlers[] = {
        {MSG_OPENDB, &Worker::fnOpenDB},
        {MSG_RECONNECT, &Worker::fnOpenDB},
        {MSG_CLOSEDB, &Worker::fnCloseDB},
        {MSG_CONNCLOSE, &Worker::fnCloseDB},
        {MSG_EXECSQL, &Worker::fnExecSQL},
        {MSG_EXEPROC, &Worker::fnProcedure},
        {MSG_EXECSCRIPT, &Worker::fnExecScript},
        {MSG_BEGIN, &Worker::fnExecBegin},
        {MSG_COMMIT, &Worker::fnExecCommit},
        {MSG_ROLLBACK, &Worker::fnExecRollback},
        {MSG_SETCOMMIT, &Worker::fnSetCommit},
        {MSG_CREATEBIND, &Worker::fnCreateBind},
        {MSG_EXECUTEBIND, &Worker::fnExecBind},
        {MSG_CLOSEBIND, &Worker::fnCloseBind},
        {MSG_WRITEBLOB, &Worker::fnWriteBlob},
        {MSG_BULKINSERT, &Worker::fnBulkInsert},
        {MSG_GETVERSION, &Worker::fnGetVersion},
        {MSG_GETLOCALE, &Worker::fnGetLocale},
        {MSG_MAX, &Worker::fnSetVerbose},
        {MSG_EXTPACKETS, &Worker::fnSetExtPackets},
        {MSG_ECHO, &Worker::fnEcho},
        {MSG_DISCONNECTED, &Worker::fnProcessDisconnection},
    };
    for (const auto& row : handlers)
        if (row.message_id == message_id) return row.handler;
    return nullptr;
}

void Worker::serve() {
    MessageOwner registration(msg_create(MSG_REGISTER));
    msg_add_string_attrib(registration.get(), SATR_PROTOCOL, database_protocol_name);
    msg_add_int_attrib(registration.get(), IATR_PROTOCOL_VERSION, database_protocol_version);
    msg_add_int_attrib(registration.get(), IATR_NCLIENT, arguments_.worker_id);
    fnSendToClient(std::move(registration));
    request_id_ = 0;
    reply(MSG_STARTDB, arguments_.client_number);
    request_id_ = -1;

    while (!ended_ && receive(requests_)) {
        StartProfileTimer();
        if (!work_together()) work();
    }
}

void Worker::work() {
    acknowledge(1);
    const MessageOwner request = take();
    if (!request) return;
    if (const Handler handler = handler_of(request->msg_id)) (this->*handler)(request.get());
    finish();
}

bool Worker::work_together() {
    if (requests_.size() < 2 || !database_.is_faster_together()) return false;
    constexpr size_t enough = 1000;
    std::vector<const char*> statements;
    for (const MessageOwner& request : requests_) {
        const char* sql = request && request->msg_id == MSG_EXECSQL
                              ? msg_get_string_attrib_value(request.get(), SATR_SQLCMD)
                              : nullptr;
        if (!sql || keyword_of(sql) != Keyword::none || statements.size() == enough) break;
        statements.push_back(sql);
    }
    if (statements.size() < 2) return false;

    acknowledge(statements.size());
    bool any = false;
    const auto done = [&](bool succeeded) {
        any = true;
        const MessageOwner request = take();
        dblogstmt("SQL:", msg_get_string_attrib_value(request.get(), SATR_SQLCMD));
        reply_done(succeeded, MSG_SQLEXECUTED);
        flushlog();
        StartProfileTimer();  // of the next one
        return !database_.GetLostDbFlag();
    };
    // The hub gives up a connection that is silent for long. So what is ready leaves while others still run.
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds longest_silence{100};
    auto next_sending = Clock::now() + longest_silence;
    const auto wait = [&](int database) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(next_sending - Clock::now()).count();
        pollfd answer = {database, POLLIN, 0};
        if (left > 0 && poll(&answer, 1, static_cast<int>(left)) != 0) return;
        send_at_once();
        next_sending = Clock::now() + longest_silence;
    };
    database_.mfExecTogether(statements, done, wait);
    if (any) finish();
    return any;
}

// The first of the requests. Its number stands in all replies and log lines from now on.
MessageOwner Worker::take() {
    MessageOwner request = std::move(requests_.front());
    requests_.pop_front();
    acknowledged_--;
    if (!request) return request;
    request_id_ = integer(request.get(), IATR_REQUESTID);
    log_request(request_id_);
    return request;
}

// The hub hears at once that they are in work.
void Worker::acknowledge(size_t count) {
    if (acknowledged_ >= count) return;
    for (; acknowledged_ < count; acknowledged_++) fnSendToClient(MessageOwner(msg_create(MSG_SETLIMIT)));
    send_at_once();
}

void Worker::finish() {
    flushlog();
    if (database_.GetLostDbFlag() && !ended_) fnSendLostDB();
}

// What still waits is lost with the database, but for the word to leave. The hub then gives this worker up.
void Worker::fnSendLostDB() {
    flushlog();
    collect(requests_);
    request_id_ = -1;
    for (; !requests_.empty(); requests_.pop_front()) {
        if (!requests_.front()) continue;
        if (requests_.front()->msg_id == MSG_DISCONNECTED) break;
        request_id_ = integer(requests_.front().get(), IATR_REQUESTID);
        if (request_id_ > 0) reply(MSG_CONNLOST, DBM_LOSTDB, "Dravel losted connection from SQLServer");
    }
    acknowledged_ = 0;
    reply(MSG_LOSTDB, vendorLib, database_.mfErrorMsg());
}

// ---- replies ------------------------------------------------------------------------------------

namespace {

bool is_traced(int id, int code) {
    if (Verbose > 2 || Verbose <= 0) return Verbose > 0;
    return id == MSG_ERROR || id == MSG_SQLEXECUTED || id == MSG_DONE ||
           (id == MSG_RETRIEVED && (code == DBM_NOMORE || code == DBM_EMPTY));
}

void trace_message(int id, int code, const char* text, const char* statement) {
    if (!is_traced(id, code)) return;
    const bool is_status = code == DBM_SUCCESS || code < 0;
    std::string line = DGetMessageName(id);
    line.append(" status='").append(is_status ? DGetStatusName(code) : DGetErrorName(code)) += '\'';
    if (text && *text) line.append(" msg='").append(text) += '\'';
    if (Verbose > 2 && statement && *statement) line.append(" text='").append(statement) += '\'';
    dblog("%s\n", line.c_str());
    if (id == MSG_ERROR) flushlog();  // the hub knows the story before it hears of the failure
}

}  // namespace

MessageOwner Worker::msg_stuff(int id, int code, const char* text, const char* statement) {
    MessageOwner reply(msg_create(static_cast<unsigned>(id)));
    msg_add_int_attrib(reply.get(), IATR_PROFILE_TIME, GetProfileTimer());
    msg_add_int_attrib(reply.get(), IATR_NCLIENT, arguments_.worker_id);
    msg_add_int_attrib(reply.get(), IATR_ERRORCODE, code);
    if (text && *text) msg_add_string_attrib(reply.get(), SATR_ERRORMSG, text);
    msg_add_int_attrib(reply.get(), IATR_REQUESTID, request_id_);
    if (statement) msg_add_string_attrib(reply.get(), SATR_SQLCMD, statement);
    trace_message(id, code, text, statement);
    return reply;
}

void Worker::reply(int id, int code, const char* text, const char* statement) {
    fnSendToClient(msg_stuff(id, code, text, statement));
}

void Worker::reply_error(const char* statement) {
    reply(MSG_ERROR, database_.mfErrorCode(), database_.mfErrorMsg(), statement);
}

void Worker::reply_done(bool succeeded, int id, const char* statement) {
    if (succeeded)
        reply(id, DBM_SUCCESS, nullptr, statement);
    else
        reply_error(statement);
}
