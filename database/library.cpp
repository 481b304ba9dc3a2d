// Handles: opening, closing, and the error stack.
#include "database/library.h"

#include <unistd.h>

#include <array>
#include <cstdarg>
#include <cstdlib>
#include <deque>

#include "database/remote.h"
#include "database/thread.h"
#include "foundation/lists/kvlist_print.h"
#include "foundation/text/safe.h"
#include "foundation/threads/broken_pipe.h"

using namespace quorvane;

namespace {

constexpr size_t most_errors = 12;
constexpr int all_flags = 0x3F;

struct LibraryError {
    int code;
    std::string text;
};
int verbose = 1;

// Never destroyed: while the process ends, nobody serves handles any more, and other threads' calls may fail.
auto& handles = *new std::array<HandleOwner, 1024>;
auto& errors = *new std::deque<LibraryError>;

int place(int code, const char* format, va_list values) {
    char text[256];
    vsnprintf(text, sizeof text, format, values);
    if (errors.size() == most_errors) errors.pop_front();
    errors.push_back({code, text});
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    if (verbose) fprintf(stderr, "%s\n", text);
    return -1;
}

}  // namespace

// ---- errors ---------------------------------------------------------------------------------------------

int quorvane::fail(int code, const char* format, ...) {
    va_list values;
    va_start(values, format);
    place(code, format, values);
    va_end(values);
    return -1;
}

int quorvane::fail(Handle& handle, int code, const char* format, ...) {
    handle.last_error = code;
    va_list values;
    va_start(values, format);
    place(code, format, values);
    va_end(values);
    return -1;
}

const char* DPopErrorMessage(int* code, DBLibErrorClass* error_class, int* level) {
    static auto& text = *new std::string;  // valid until the next call
    if (errors.empty()) return nullptr;
    if (code) *code = errors.front().code;
    if (error_class) *error_class = DBLError;
    if (level) *level = 0;
    text = std::move(errors.front().text);
    errors.pop_front();
    return text.c_str();
}

void DSetVerbose(int level) {
    verbose = level;
}

void DPrintDEvent(const DEvent* event) {
    if (!event) return;
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    if (verbose)
        fprintf(stderr,
                "nMsgID = %s; nServer = %d; nStatus = %d; nRequestID = %d; nProfileTime %d szSQLCmd = '%s'; "
                "pRecord = 0x%lx\n",
                DGetMessageName(event->nMsgID), event->nServer, event->nStatus, event->nRequestID,
                event->nProfileTime, event->szSQLCmd ? event->szSQLCmd : "", (unsigned long)event->pRecord);
    if (event->pRecord) TKVListPrint(stderr, event->pRecord, nullptr);
}

int DGetLastError(int number) {
    const HandleOwner handle = find_handle(number, any_mode);
    return handle ? handle->last_error : int(database_error::DBLInvalidHandle);
}

const char* dblib_get_version_info() {
    return "8.5.100.25";
}

// ---- handles --------------------------------------------------------------------------------------------

HandleOwner quorvane::find_handle(int number, int modes, int least_version) {
    const HandleOwner handle =
        number >= 0 && size_t(number) < handles.size() ? handles[size_t(number)] : nullptr;
    if (!handle) {
        fail(database_error::DBLInvalidHandle, "Invalid connection id '%d'", number);
    } else if (!(handle->mode & modes)) {
        fail(*handle, database_error::DBLInvalidConnectionType,
             "Invalid connection type - '%x' for connection %d, expected -'%x'\n", unsigned(handle->mode),
             number, unsigned(modes));
    } else if (least_version && handle->version() < least_version) {
        fail(*handle, database_error::DBLIncompatibleVersion,
             "Incompatible server(%.8x) or client(%.8x) protocol versions, expected %.8x or above\n%s",
             unsigned(handle->worker_version), unsigned(handle->server_version), unsigned(least_version),
             handle->version() ? "" : "They are known from MSG_DBOPENED on");
    } else {
        return handle;
    }
    return nullptr;
}

HandleOwner quorvane::find_handle_of_socket(int socket) {
    for (const HandleOwner& handle : handles)
        if (handle && handle->is_remote() && handle->link && handle->link->number() == socket) return handle;
    return nullptr;
}

std::vector<HandleOwner> quorvane::open_handles() {
    std::vector<HandleOwner> open;
    std::copy_if(handles.begin(), handles.end(), std::back_inserter(open),
                 [](const HandleOwner& handle) { return handle != nullptr; });
    return open;
}

void quorvane::close_handle(Handle& handle) {
    if (!handle.is_open) return;
    handle.is_open = false;
    handle.link.reset();
    handles[size_t(handle.number)].reset();  // the last, for it may end the handle
}

void quorvane::end_connection(Handle& handle) {
    if (!handle.is_open) return;
    handle.rows.clear();
    if (handle.closes_itself())
        close_handle(handle);
    else
        handle.link.reset();
}

int DCloseServer(int number) {
    const HandleOwner handle = find_handle(number, any_mode);
    if (!handle) return -1;
    close_handle(*handle);
    return 1;
}

int DGetSocket(int number) {
    if (number < 0 || size_t(number) >= handles.size() || !handles[size_t(number)]) return -1;
    const HandleOwner& handle = handles[size_t(number)];
    return handle->link ? handle->link->number() : -2;
}

int DSetDispatchFunction(int number, DDispatchFunction callback) {
    const HandleOwner handle = find_handle(number, asynchronous);
    if (!handle) return -1;
    handle->callback = callback;
    return 1;
}

int DGetProtocolVersion(int number) {
    const HandleOwner handle = find_handle(number, any_mode);
    return handle ? handle->version() : -1;
}

int DRegisterApp(int number, const char* name, const char* host, int port) {
    const HandleOwner handle = find_handle(number, any_mode);
    if (!handle || handle->server_version < VERSION_BATCHES) return -1;
    return send(*handle, {MSG_REGAPP, {{IATR_PORT, port}, {SATR_HOST, host}, {SATR_NAME, name}}});
}

int DGetDBTypeByName(const char* engine) {
    for (const DatabaseEngine& each : database_engines)
        if (!safe_stricmp(each.name, engine) || (each.other_name && !safe_stricmp(each.other_name, engine)))
            return each.type;
    return DATABASE_NONE;
}

// ---- opening --------------------------------------------------------------------------------------------

namespace {

const char* objection_to(const DOPENSERVERPARAM* how) {
    constexpr int modes[] = {DB_SYNC_REMOTE, DB_ASYNC, DB_REMOTE_THEN_ASYNC, DB_SYNC_THREAD, DB_ASYNC_THREAD};
    if (!how) return "oparam Invalid argument";
    if (how->size != sizeof *how) return "oparam->size==sizeof(DOPENSERVERPARAM) Invalid argument";
    if (!how->conn_param && !own_server())
        return "oparam->conn_param Connection paramenters doesn't specified";
    if (!how->application) return "oparam->application Application descriptor doesn't specified";
    if (std::find(std::begin(modes), std::end(modes), how->mode) == std::end(modes))
        return "CHECK_MODE(oparam->mode) Connection mode is invalid";
    if (how->flags < 0 || how->flags > all_flags) return "DBCHECK_FLAGS(oparam->flags) Invalid open flags";
    return nullptr;
}

HandleOwner new_handle() {
    const auto free = std::find(handles.begin(), handles.end(), nullptr);
    if (free == handles.end()) {
        fail(database_error::DBLConnectionsOverlimited, "Client: number of connections exceeds %zu",
             handles.size());
        return nullptr;
    }
    *free = std::make_shared<Handle>();
    (*free)->number = int(free - handles.begin());
    return *free;
}

void take_access_point(Handle& handle, const CfgApplication& access_point) {
    const TKVList* section = TKVListGetListValueU(access_point.userProperties, "default");
    const auto text = [section](const char* key) -> std::string {
        const char* value = TKVListGetStringValueU(section, key);
        return value ? value : "";
    };
    handle.access.type = DGetDBTypeByName(text("dbengine").c_str());
    handle.access.server = text("tarnwick");
    handle.access.name = text("dbname");
    handle.access.user = text("username");
    handle.access.password = text("password");
    handle.access.options.reset(TKVListDup(access_point.userProperties), KVListDeleter());
    const std::string name_case = text("dbcase");
    if (!safe_stricmp(name_case.c_str(), "lower")) handle.name_case = Handle::Lower;
    if (!safe_stricmp(name_case.c_str(), "upper")) handle.name_case = Handle::Upper;
}

void take_application(Handle& handle, const CfgApplication& application) {
    if (!application.name) return;
    handle.application = application.name;
    if (application.serverInfo && application.serverInfo->port)
        handle.port = std::atoi(application.serverInfo->port);
    char host[256] = "";
    gethostname(host, sizeof host - 1);
    handle.host = host;
}

// Opens the database with the access point's values; -1 when that has failed already.
int configure(const Handle& handle, int workers) {
    const DatabaseAccess& to = handle.access;
    const Request open = open_database(to.user.c_str(), to.password.c_str(), to.name.c_str(),
                                       to.server.c_str(), to.options.get());
    if (handle.mode & asynchronous) {
        if (handle.is_remote() && DStartClient(handle.number, to.type, workers) == -1) return -1;
        return ask(handle.number, open);
    }
    SyncQueryResult result{};
    int outcome = handle.is_remote() ? DSyncStartClient(handle.number, &result, 0, to.type, workers) : 1;
    if (outcome == 1) {
        DSyncRelease(&result);
        outcome = ask_and_wait(handle.number, &result, open);
    }
    if (result.errMsg || outcome == DBM_LOSTDB)
        fail(result.status, "Can't open the database: %s",
             result.errMsg ? result.errMsg : "the worker is lost");
    DSyncRelease(&result);
    return outcome == 1 ? 1 : -1;
}

}  // namespace

int DOpenServerX(const DOPENSERVERPARAM* how) {
    if (const char* objection = objection_to(how))
        return fail(database_error::DBLInvalidParam, "%s", objection);
    const HandleOwner handle = new_handle();
    if (!handle) return -1;
    const bool is_local = own_server();
    handle->mode = !is_local ? how->mode : how->mode & asynchronous ? DB_ASYNC_THREAD : DB_SYNC_THREAD;
    handle->flags = how->flags;
    handle->callback = how->fnDispatch;
    handle->app_data = how->app_data;
    take_application(*handle, *how->application);
    if (how->db_access_point) take_access_point(*handle, *how->db_access_point);
    if (how->flags & DB_CASE_AS_DELIVERED)
        handle->name_case = decltype(handle->name_case)((how->flags & DB_CASE_AS_DELIVERED) >> 4);

    const int workers = how->nclients;
    const auto configure_now = [workers](Handle& opened) {
        return opened.flags & DB_CONFIGURE ? configure(opened, workers) : 1;
    };
    bool is_linked = true;
    if (is_local) {
        handle->workers = workers;
        link_to_session(handle, workers);
    } else {
        is_linked = link_to_server(handle, *how, configure_now);
    }
    // A connection under way configures itself when it is there.
    const bool is_ready = is_local || how->mode != DB_ASYNC;
    if (is_linked && (!is_ready || configure_now(*handle) != -1)) return handle->number;
    close_handle(*handle);
    return -1;
}
