// The public calls: each finds the current instance, and the connection that its handle names, and asks it.
#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

#include "connection/core/engine.h"
#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/thrown.h"
#include "connection/transport/fd_port.h"

using namespace quorvane;

namespace {

template <class F>
int with_instance(F ask) {
    ConnLib* lib = ConnLibInstance();
    if (!lib) return CONN_ERROR_INIT;
    const Entered entered(*lib);
    return ask(*lib);
}

template <class F>
int with_connection(CONN_HANDLE* handle, const char* call, F ask) {
    return with_instance([&](ConnLib& lib) -> int {
        if (const Visit port = lib.find(handle); port) return ask(*port);
        if (conn_trace_flags & CONN_TRACE_LOOKUP)
            conn_printf("%s(%d) error: %d\n", call, number_of(handle), CONN_ERROR_HANDLE);
        return CONN_ERROR_HANDLE;
    });
}

int poll(PORT_SCAN_ARGS& scan, int* nRequests) {
    if (has_kept()) scan.timeout = 0;
    const int result = with_instance([&](ConnLib& lib) { return lib.Poll(scan); });
    if (nRequests) *nRequests = scan.nRequests;
    throw_kept();
    return result;
}

}  // namespace

// ---- connections --------------------------------------------------------------------------------

int ConnConnectEx(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote,
                  const CONN_ADDRESS* local, CONN_HANDLE** out) {
    conn_begin_attempt();
    return conn_end_attempt(
        with_instance([&](ConnLib& lib) { return lib.ConnectEx(info, proc, remote, local, out); }));
}

int ConnConnect(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote,
                CONN_HANDLE** out) {
    return ConnConnectEx(info, proc, remote, nullptr, out);
}

int ConnCreateServer(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* local, int backlog,
                     CONN_HANDLE** out) {
    conn_begin_attempt();
    return conn_end_attempt(
        with_instance([&](ConnLib& lib) { return lib.CreateServer(info, proc, local, backlog, out); }));
}

int ConnCreateConnection(const CONN_CREATE* info, CONN_EVENT_PROC proc, int fd, int type, int,
                         CONN_HANDLE** out) {
    return with_instance([&](ConnLib& lib) { return lib.CreateConnection(info, proc, fd, type, out); });
}

int ConnCreateFile(const CONN_CREATE* info, CONN_EVENT_PROC proc, CONN_HANDLE**) {
    if (!info) return conn_null_argument("info");
    if (!info->name) return conn_null_argument("info->name");
    if (!proc) return conn_null_argument("proc");
    return conn_traced("AttachTransport(conn,\"file\",*queue)", CONN_ERROR_INIT);
}

int ConnWrite(CONN_HANDLE* handle, const void* data, unsigned long size, const CONN_ADDRESS* to) {
    if (!data) return conn_null_argument("data");
    return with_connection(handle, "Write", [&](ConnectionPort& port) {
        const _CBUFFER buffer{data, size};
        try {
            port.inform(std::this_thread::get_id());  // its next poll is for the answer
            return port.Send(&buffer, 1, to);
        } catch (const std::bad_alloc&) {
            return int{CONN_ERROR_MEMORY};
        }
    });
}

int ConnWriteAll(CONN_HANDLE* const* handles, int count, const void* data, unsigned long size) {
    if (!handles && count > 0) return conn_null_argument("handles");
    if (!data) return conn_null_argument("data");
    return with_instance([&](ConnLib& lib) { return lib.WriteAll(handles, count, data, size); });
}

int ConnWritePackets(CONN_HANDLE* const* handles, int count, const char* begin, const char* end) {
    if (!handles && count > 0) return conn_null_argument("handles");
    if (!begin) return conn_null_argument("begin");
    return with_instance([&](ConnLib& lib) { return lib.WritePackets(handles, count, begin, end); });
}

int ConnCloseEx(CONN_HANDLE** handle, int flags) {
    if (!handle) return conn_null_argument("handle");
    const int result = with_connection(*handle, "Close", [&](ConnectionPort& port) {
        const int closed = port.Close(flags);
        if (flags == 0 || closed == CONN_SUCCESS) port.owner.wait_for_callback(port);
        return closed;
    });
    if (result == CONN_SUCCESS || (result == CONN_PENDING && flags == 0)) *handle = handle_of(-1);
    return result;
}

int ConnClose(CONN_HANDLE* handle, int flags) {
    return ConnCloseEx(&handle, flags);
}

int ConnIsValidConnection(CONN_HANDLE* handle) {
    return with_connection(handle, "IsValid", [](ConnectionPort&) { return CONN_SUCCESS; });
}

int ConnGetAddress(CONN_HANDLE* handle, CONN_ADDRESS* local, CONN_ADDRESS* remote) {
    return with_connection(handle, "GetAddress", [&](ConnectionPort& port) {
        if (local) *local = port.address[0];
        if (remote) *remote = port.address[1];
        return CONN_SUCCESS;
    });
}

int ConnSetupConnection(CONN_HANDLE* handle, unsigned long id, void* cookie) {
    return with_connection(handle, "SetupConnection", [&](ConnectionPort& port) {
        port.arg = id;
        port.cookie = cookie;
        return CONN_SUCCESS;
    });
}

int ConnQueryConnection(CONN_HANDLE* handle, unsigned long id, void** cookie) {
    if (!cookie) return conn_null_argument("cookie");
    if (id == 0) return conn_bad_argument("id!=0");
    return with_connection(handle, "QueryConnection", [&](ConnectionPort& port) {
        if (port.arg != id) return int{CONN_ERROR_HANDLE};
        *cookie = port.cookie;
        port.owner.lock.lock();  // until ConnReleaseConnection
        ++ConnLib::queries;
        return int{CONN_SUCCESS};
    });
}

// The connection may have been closed in between; the lock of the query is given back all the same.
int ConnReleaseConnection(CONN_HANDLE* handle) {
    return with_instance([&](ConnLib& lib) -> int {
        if (lib.queries == 0) return lib.find(handle) ? CONN_ERROR_STATE : CONN_ERROR_HANDLE;
        --lib.queries;
        lib.lock.unlock();
        return CONN_SUCCESS;
    });
}

int ConnUpgradeSecurity(CONN_HANDLE* handle, xkv_list_tag* params, int flags, const void* data,
                        unsigned long size) {
    if (!handle) return conn_null_argument("handle");
    return with_connection(handle, "UpgradeSecurity", [&](ConnectionPort& port) {
        return port.UpgradeSecurity(params, flags, data, size);
    });
}

// ---- timers -------------------------------------------------------------------------------------

int ConnCreateTimer(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out) {
    return with_instance([&](ConnLib& lib) { return lib.timers.create(info, proc, milliseconds, out); });
}

int ConnCreateConnectionTimer(CONN_HANDLE* handle, int milliseconds, int id, CONN_HTIMER** out) {
    return with_connection(handle, "CreateTimer",
                           [&](ConnectionPort& port) { return port.CreateTimer(milliseconds, id, out); });
}

int ConnDeleteTimer(CONN_HTIMER** timer) {
    return with_instance([&](ConnLib& lib) { return lib.timers.remove(timer); });
}

int pfnTimerCallBackWrapper(CONN_EVENT* event) {
    if (!event || event->event != CONN_EVENT_TIMER || !event->cookie) return CONN_ERROR_ARG;
    auto* record = static_cast<timerCallBack*>(event->cookie);
    record->pfnCallBack(record->pData);
    free(record);
    return CONN_SUCCESS;
}

void* TimerCreate(long seconds, void (*pfnCallBack)(void*), void* data) {
    if (!pfnCallBack) return nullptr;
    constexpr long most_seconds = INT_MAX / 1000;
    const long waits = seconds > 0 ? std::min(seconds, most_seconds) : 2;
    CONN_CREATE info{};
    info.cookie = reinterpret_cast<void*>(pfnCallBack);
    info.arg = reinterpret_cast<uintptr_t>(data);
    CONN_HTIMER* timer = nullptr;
    // No record, which would leak when the timer is deleted before it is due.
    const auto call = [](CONN_EVENT* event) -> int {
        const auto pfnCallBack = reinterpret_cast<void (*)(void*)>(event->cookie);
        pfnCallBack(reinterpret_cast<void*>(static_cast<uintptr_t>(event->arg)));
        return CONN_SUCCESS;
    };
    ConnCreateTimer(&info, call, static_cast<int>(waits * 1000), &timer);
    return timer;
}

int TimerDelete(void* handle) {
    if (!handle) return 0;
    auto* timer = static_cast<CONN_HTIMER*>(handle);
    ConnDeleteTimer(&timer);
    return 1;
}

// ---- polling ------------------------------------------------------------------------------------

int ConnPoll(int mode, int timeout, int* nRequests) {
    PORT_SCAN_ARGS scan;
    scan.mode = mode;
    scan.timeout = timeout;
    return poll(scan, nRequests);
}

int _ConnPoll(CONN_HANDLE* handle, int mode, int timeout, int* nRequests) {
    PORT_SCAN_ARGS scan;
    scan.mode = mode;
    scan.timeout = timeout;
    scan.handle = handle;
    if (scan.looks_at_one())  // which callbacks do that take long
        with_connection(handle, "Poll", [](ConnectionPort& port) {
            if (ConnProtocol* protocol = port.protocol()) protocol->answer_unread_poll();
            return int{CONN_SUCCESS};
        });
    return poll(scan, nRequests);
}

int ConnPollConnection(CONN_HANDLE* handle, int mode, int timeout, int* nRequests) {
    return _ConnPoll(handle, mode, timeout, nRequests);
}

int _ConnPoll(fd_set* set, int mode, int timeout, int* nRequests) {
    fd_set pending{};
    PORT_SCAN_ARGS scan;
    scan.mode = mode;
    scan.timeout = timeout;
    scan.filter = set;
    scan.pending = set ? &pending : nullptr;
    const int result = poll(scan, nRequests);
    if (result != CONN_SUCCESS || !set) return result;
    const fd_set none{};
    if (memcmp(&pending, &none, sizeof none) == 0) return CONN_TIME_PASSED;  // it was a timer
    *set = pending;
    return CONN_SUCCESS;
}

// ---- control ------------------------------------------------------------------------------------

int ConnIoCtl(CONN_HANDLE* handle, int command, void* arg, int size) {
    switch (command) {
        case CONNLIB_INIT_DNS:
            return with_instance([](ConnLib& lib) { return lib.lookups.open(); });
        case CONNLIB_COUNT_ERROR:
            return with_instance([](ConnLib& lib) {
                ++lib.stat.errors;
                return CONN_SUCCESS;
            });
        case CONNLIB_GET_STATISTICS:
            return with_instance([&](ConnLib& lib) {
                if (!holds<CONNLIB_STATISTICS>("CONNLIB_STATISTICS", arg, size)) return CONN_ERROR_ARG;
                *static_cast<CONNLIB_STATISTICS*>(arg) = lib.stat;
                return CONN_SUCCESS;
            });
        case CONNLIB_SET_LIMITS:
            return with_instance([&](ConnLib& lib) {
                if (!holds<CONNLIB_LIMITS>("CONNLIB_LIMITS", arg, size)) return CONN_ERROR_ARG;
                lib.limits = *static_cast<CONNLIB_LIMITS*>(arg);
                return CONN_SUCCESS;
            });
        case CONNLIB_PRINT:
            if (number_of(handle) != -1) break;
            return with_instance([](ConnLib& lib) {
                lib.Print();
                return CONN_SUCCESS;
            });
        default:
            break;
    }
    return with_connection(handle, "IoCtl",
                           [&](ConnectionPort& port) { return port.Control(command, arg, size); });
}

int ConnControl(CONN_HANDLE* handle, int command, void* arg, int size) {
    return ConnIoCtl(handle, command, arg, size);
}

int ConnDispatchEvent(CONN_HANDLE* handle, CONN_EVENT* event) {
    return ConnIoCtl(handle, CONNLIB_DISPATCH_EVENT, event, sizeof *event);
}

int ConnSendEvent(CONN_INSTANCE*, int, void*, int) {
    return CONN_ERROR_INIT;
}
int ConnDefaultEventProc(CONN_EVENT*) {
    return CONN_SUCCESS;
}
int ConnProtoByName(const char* name) {
    return conn_get_proto_by_name(name);
}
void quorvane::conn_count_error() {
    ConnIoCtl(nullptr, CONNLIB_COUNT_ERROR, nullptr, 0);
}

int ConnGetErrorInfo(CONN_EVENT* event, char* msg, int size, int* cerr, int* oerr) {
    if (!msg) return conn_null_argument("msg");
    if (size < CONN_MIN_ERROR_STRING) return conn_null_argument("size >= CONN_MIN_ERROR_STRING");
    if (!event) return conn_null_argument("event");
    if (event->event != CONN_EVENT_EXCEPTION) return conn_bad_argument("event->event==CONN_EVENT_EXCEPTION");
    *msg = '\0';
    if (!event->data) return conn_null_argument("event->data");
    if (event->size != sizeof(PORT_ERROR_INFO))
        return conn_bad_argument("event->size == sizeof( PORT_ERROR_INFO)");
    const auto& info = *static_cast<const PORT_ERROR_INFO*>(event->data);
    if (cerr) *cerr = info.perr;
    if (oerr) *oerr = info.err;
    char address[300] = "";
    if (info.addr) ConnAddressToStringDebug(info.addr, address, sizeof address);
    snprintf(msg, static_cast<size_t>(size), "connlib exception - %s (%d) os err - %s(%d) %s\n",
             ConnGetErrorName(info.perr), info.perr, ConnGetOsErrorName(info.err), info.err, address);
    return CONN_SUCCESS;
}

// The number counts what callers can notice: interface, behaviour, mends.
const char* commonlib_get_version_info() {
    static constexpr char text[] = "~Version: 9.0.0.1 (Quorvane)";
    return text + strlen("~Version: ");
}
