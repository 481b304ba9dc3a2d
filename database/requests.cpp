// The requests of applications: what each call sends, and what its server has to know. Asynchronous and
// synchronous calls differ only in how they wait.
#include "database/library.h"
#include "foundation/text/text.h"

using namespace quorvane;

namespace {

Request execute(const char* statement, int rows = -2) {  // -2: all
    return {MSG_EXECSQL, {{SATR_SQLCMD, statement}, {IATR_ROWS, rows}}};
}
Request call_procedure(const char* call) {
    return {MSG_EXEPROC, {{SATR_SQLCMD, call}}};
}
// The last member is the least version: ask_as hands it to find_handle, and if that finds no
// handle, nothing is sent and the caller gets -1.
Request run_script(const char* script, const char* separator) {
    return {MSG_EXECSCRIPT, {{SATR_SQLCMD, script}, {SATR_STMTSPRTR, separator}}, VERSION_BINARY_DATA};
}
Request set_commit(int mode) {
    return {MSG_SETCOMMIT, {{IATR_COMMIT, mode}}};
}
Request get_locale(const char* reserved) {
    return {MSG_GETLOCALE, {{SATR_SQLCMD, text(reserved)}}, VERSION_BINARY_DATA};
}
const Request begin{MSG_BEGIN, {}};
const Request commit{MSG_COMMIT, {}};
const Request rollback{MSG_ROLLBACK, {}};
const Request get_version{MSG_GETVERSION, {}};

// Nothing for another database.
std::optional<Request> execute_cassandra(int number, int modes, const char* statement, int form) {
    // The handle is looked up here just for its database type, and again when the request is sent.
    // Form 2, say, or a number without a handle yields an empty optional, which ask turns into -1.
    const HandleOwner handle = find_handle(number, modes);
    if (!handle || handle->access.type != DATABASE_CASSANDRA || (form != 1 && form != 3)) return {};
    return Request{MSG_EXECSQL, {{SATR_SQLCMD, statement}, {IATR_ROWS, -2}, {CASSANDRA_FORM, form}}};
}
// How many workers serve a handle decides whether it may use bindings.
std::optional<Request> start_client(int number, int modes, int database_type, int workers) {
    const HandleOwner handle = find_handle(number, modes);
    if (!handle) return {};
    // Added while the request is built, before it is sent. The counts of several calls add up: 2
    // and then 3 workers raise it by 5.
    handle->workers += workers;
    return Request{MSG_STARTCLIENT, {{IATR_PROCESS, database_type}, {IATR_LIMIT, workers}}};
}

}  // namespace

int quorvane::new_request_id() {
    static int last = 0;
    return last = id_after(last);
}

Request quorvane::open_database(const char* user, const char* password, const char* database,
                                const char* server, const TKVList* access_point) {
    return {MSG_OPENDB,
            {{SATR_USERNAME, text(user)},
             {SATR_PASSWORD, text(password)},
             {SATR_DATABASE, text(database)},
             {SATR_TARNWICK, text(server)},
             {TKVATR_DAP, access_point}}};
}

// ---- sending --------------------------------------------------------------------------------------------

namespace {

// Counts texts and byte strings, whose number is their length. Integers and lists are left out, so
// this is a lower bound of the packed size: a text of 40 and a row count come to 40.
size_t size_of_values(const Request& request) {
    size_t size = 0;
    for (const Attribute& value : request.attributes)
        if (value.kind == Attribute::Text || value.kind == Attribute::Bytes) size += size_t(value.number);
    return size;
}

}  // namespace

// Packs one request and gives it to the link: 1 once the link has taken it, -1 without a link or
// for a request that is too long. The buffer is one for the whole program, so no other send may
// begin between the packing and the end of link->send.
int quorvane::send(Handle& handle, const Request& request, int id) {
    static char buffer[database_packet_size];
    if (!handle.link) return -1;
    // The other side would end the connection, and every request on it.
    const auto is_too_long = [&handle](size_t size) {
        const size_t longest = CONNLIB_LIMITS{}.message;
        // A size equal to the limit still passes; one byte more does not.
        if (size <= longest) return false;
        fail(handle, database_error::DBLPackError, "A request of %zu bytes is too long: %zu are the most",
             size, longest);
        return true;
    };
    if (is_too_long(size_of_values(request))) return -1;  // before it is copied
    GCMessage message(unsigned(request.message), buffer, sizeof buffer);
    // -1 means no id, and then the attribute is left out.
    if (id != -1) message.add_int_attrib(IATR_REQUESTID, id);
    if (!add(message, request.attributes))
        return fail(handle, database_error::DBLPackError, "Can't pack message for transmitting");
    // Checked once more, as integers, lists and the message's own framing count only now.
    if (is_too_long(message.get_size())) return -1;
    if (handle.link->send(message.get_buffer(), message.get_size())) return 1;
    if (handle.mode & synchronous) handle.link.reset();  // it was there, and nothing will tell of its end
    return fail(handle, database_error::DBLWriteSocketError, "Can't write message into socket");
}

// The id goes out with the request and is also the result, so the caller can match it with
// nRequestID of the events. It is -1 if no asynchronous handle of that number and version is
// found, or if send gives -1.
int quorvane::ask_as(int number, int id, const Request& request) {
    const HandleOwner handle = find_handle(number, asynchronous, request.least_version);
    return handle && send(*handle, request, id) != -1 ? id : -1;
}

// The id is taken before the handle is looked up, so a failed call uses one up, too.
int quorvane::ask(int number, const Request& request) {
    return ask_as(number, new_request_id(), request);
}

// An empty optional ends here, before an id is taken.
int quorvane::ask(int number, const std::optional<Request>& request) {
    return request ? ask(number, *request) : -1;
}

// ---- asynchronous calls ---------------------------------------------------------------------------------

int DExecSQL(int handle, const char* statement) {
    return ask(handle, execute(statement));
}
int DExecSelectQuery(int handle, const char* statement, int row_limit) {
    return ask(handle, execute(statement, row_limit));
}
int DExecProc(int handle, const char* call) {
    return ask(handle, call_procedure(call));
}
// The caller chooses the id. It must not be -1, which send takes for none and which would look
// like a failure.
int D3ExecSQL(int handle, int request, const char* statement) {
    // The result is dropped, but the counter moves on as for DExecSQL. If the caller passes 50,
    // this request has 50, and the next DExecSQL gets the id after the one dropped.
    new_request_id();
    return ask_as(handle, request, execute(statement));
}
int D3ExecProc(int handle, int request, const char* call) {
    new_request_id();
    return ask_as(handle, request, call_procedure(call));
}
int DExecScript(int handle, const char* script, const char* separator) {
    return ask(handle, run_script(script, separator));
}
int DExecCQL(int handle, const char* statement) {
    return ask(handle, execute_cassandra(handle, asynchronous, statement, 1));
}
int DBeginTransaction(int handle) {
    return ask(handle, begin);
}
int DCommitTransaction(int handle) {
    return ask(handle, commit);
}
int DRollbackTransaction(int handle) {
    return ask(handle, rollback);
}
int DSetCommitMode(int handle, int mode) {
    return ask(handle, set_commit(mode));
}
int DGetVersion(int handle) {
    return ask(handle, get_version);
}
int DGetLocale(int handle, const char* reserved) {
    return ask(handle, get_locale(reserved));
}
int DStartClient(int handle, int database_type, int workers) {
    return ask(handle, start_client(handle, asynchronous, database_type, workers));
}
int DOpenDatabaseEx(int handle, const char* user, const char* password, const char* database,
                    const char* server, const TKVList* access_point) {
    return ask(handle, open_database(user, password, database, server, access_point));
}
// Abandoning is a request with an id of its own, and that id is returned, while the one to be
// abandoned travels as an attribute.
int DAbandonRequest(int handle, int request) {
    return ask(handle, {MSG_ABANDON, {{IATR_ABNDREQID, request}}});
}

// ---- synchronous calls ----------------------------------------------------------------------------------

int DSyncExecSQL(int handle, SyncQueryResult* result, int, const char* statement) {
    return ask_and_wait(handle, result, execute(statement));
}
int DSyncExecProc(int handle, SyncQueryResult* result, int, const char* call) {
    return ask_and_wait(handle, result, call_procedure(call));
}
int DSyncExecScript(int handle, SyncQueryResult* result, int, const char* script, const char* separator) {
    return ask_and_wait(handle, result, run_script(script, separator));
}
// The form comes from the caller, where DExecCQL has 1 fixed; anything but 1 or 3 makes an empty
// optional.
int DSyncExecCQL(int handle, SyncQueryResult* result, int, const char* statement, int form) {
    return ask_and_wait(handle, result, execute_cassandra(handle, synchronous, statement, form));
}
int DSyncBeginTransaction(int handle, SyncQueryResult* result, int) {
    return ask_and_wait(handle, result, begin);
}
int DSyncCommitTransaction(int handle, SyncQueryResult* result, int) {
    return ask_and_wait(handle, result, commit);
}
int DSyncRollbackTransaction(int handle, SyncQueryResult* result, int) {
    return ask_and_wait(handle, result, rollback);
}
int DSyncSetCommitMode(int handle, int mode, SyncQueryResult* result, int) {
    return ask_and_wait(handle, result, set_commit(mode));
}
int DSyncGetVersion(int handle, SyncQueryResult* result, int) {
    return ask_and_wait(handle, result, get_version);
}
int DSyncGetLocale(int handle, SyncQueryResult* result, int, const char* reserved) {
    return ask_and_wait(handle, result, get_locale(reserved));
}
// Both the lookup and the waiting name remote_synchronous, where the other synchronous calls leave
// the mode to the default of ask_and_wait. The two must agree, or workers would be counted on a
// handle that the waiting does not accept.
int DSyncStartClient(int handle, SyncQueryResult* result, int, int database_type, int workers) {
    return ask_and_wait(handle, result, start_client(handle, remote_synchronous, database_type, workers),
                        remote_synchronous);
}
int DSyncOpenDatabaseEx(int handle, SyncQueryResult* result, int, const char* user, const char* password,
                        const char* database, const char* server, const TKVList* access_point) {
    return ask_and_wait(handle, result, open_database(user, password, database, server, access_point));
}
