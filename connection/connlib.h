// The connection library: event-driven connections, servers and timers.
//
// A thread starts an instance with ConnStartupEx, opens connections with a callback
// each, and calls ConnPoll in a loop; everything that happens reaches the callbacks
// from there. Nothing here throws or blocks, but for the calls that say so.
//
//     ConnStartup(0, 0, nullptr);
//     CONN_CREATE info{};
//     info.protoid = CONN_PROTO_SIMPLE;
//     CONN_ADDRESS port;
//     ConnInitPortAddress(&port, 7000);
//     CONN_HANDLE* server;
//     ConnCreateServer(&info, on_event, &port, 0, &server);
//     while (ConnPoll(CONN_POLL_ALL, 1000, nullptr) < 1000) {}
//     ConnCleanup(nullptr);
//
// The other public headers, all included here: addresses, framing protocols, properties, options, the older
// socket-style calls, and the asynchronous name resolver.
#pragma once

#include <sys/select.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "connection/addresses.h"
#include "connection/locks.h"
#include "connection/options.h"
#include "connection/properties.h"
#include "connection/protocols.h"
#include "connection/resolver.h"
#include "connection/results.h"
#include "connection/sockets.h"

class KVListFilter;
struct kv_list;
struct xkv_list_tag;

// ---- handles ------------------------------------------------------------------------------------

// A handle is a number carried in a pointer: never dereference it. A connection's is its descriptor, so one
// that is kept beyond its connection's end may come to name a newer one. A timer's tells generations apart.
struct _CONN_HANDLE {
    int dummy;
};
struct _CONN_HTIMER {
    int dummy;
};
struct _CONN_INSTANCE {
    int dummy;
};
using CONN_HANDLE = _CONN_HANDLE;
using CONN_HTIMER = _CONN_HTIMER;
using CONN_INSTANCE = _CONN_INSTANCE;

// ---- events -------------------------------------------------------------------------------------

// In the order in which a connection lives: 0 always comes first, inside the call that
// creates the connection, before that call returns the handle; a server's new
// connections come with 0 and 1, each on a handle of its own. A failed connection (8)
// stays until the application closes it, and takes no more output: a peer that has only closed its half
// (1009, 0) gets what was written before. One of datagrams goes on: it may hear 8 when nobody listens at the
// port to which it has sent some. After a ConnClose that gives 0, or ConnCleanup, nothing more comes.
// Over TLS, 1, 2 and 17 bring both certificates: their `data` is a _CONN_SECURE_CONNECTION_INFO, which stands
// in connection/security/security_module.h.
enum : int {
    CONN_EVENT_OPENED = 0,
    CONN_EVENT_ACCEPTED = 1,   // address: the local and the remote one
    CONN_EVENT_CONNECTED = 2,  // address: the local and the remote one
    CONN_EVENT_INPUT = 3,      // data, size: raw bytes, a CONN_PROTO_EXT message, or a datagram of `address`
                               // (16384 bytes of it at most)
    CONN_EVENT_REQUEST = 4,    // data: the conn_queue with the messages that have arrived. Take all: the rest
                               // is told of with the next one only. Who works long on each looks at the
                               // connection in between (CONN_POLL_LOOK), or an ADDP peer takes him for dead
    CONN_EVENT_OUTPUT_EMPTY = 5,   // all that was written has left. Not raised for blocking clients
    CONN_EVENT_HIGH_WATER = 7,     // size: bytes that wait; comes inside the write that crosses the mark
    CONN_EVENT_EXCEPTION = 8,      // data: PORT_ERROR_INFO; the application closes the connection
    CONN_EVENT_SEND_DONE = 9,      // not raised: a write copies its bytes
    CONN_EVENT_CLOSED = 10,        // a ConnClose that gave 2 is complete
                                   // size: bytes that were given up, as the peer took too long
    CONN_EVENT_TIMER = 12,         // id: the timer's handle
    CONN_EVENT_TIME_CHANGED = 13,  // not raised: timers don't follow the wall clock
    CONN_EVENT_SEND_TIMEOUT = 16,  // the oldest output has waited for longer than the send time-out
                                   // size: milliseconds since the system last took some of it
    CONN_EVENT_SECURITY_UPGRADED = 17,
    CONN_EVENT_WRITABLE = 18,  // a wrapped descriptor can be written
    CONN_EVENT_MESSAGES = 19,  // data: the ConnMessages that have arrived; see CONNLIB_MESSAGES_IN_PLACE

    // Between the layers of a connection; 102 and 103 reach the application as 1 and 2.
    CONN_EVENT_SC_ACCEPTING = 100,
    CONN_EVENT_SC_CONNECTING = 101,
    CONN_EVENT_SC_ACCEPTED = 102,
    CONN_EVENT_SC_CONNECTED = 103,

    CONN_EVENT_APP_DELAYED = 104,  // not raised
};

// What a callback receives, valid during the call only. Fields that an event doesn't use are zero.
struct _CONN_EVENT {
    int event;
    CONN_HANDLE* handle;  // -1 for timers, 0 for events of the instance
    int id;               // of a timer
    int64_t timeStamp;    // milliseconds since 1970
    void* cookie;         // from the creation record or ConnSetupConnection
    uint64_t arg;         // likewise
    const CONN_ADDRESS* address;
    const void* data;
    int size;
    void* app_proc;
    void* conn_port;
    int timer_expired;
};
using CONN_EVENT = _CONN_EVENT;
using CONN_EVENT_PROC = int (*)(CONN_EVENT*);

struct PORT_ERROR_INFO {
    int perr;                  // result code
    int err;                   // the system's error number, or a second result code
    const CONN_ADDRESS* addr;  // whom it concerns, if known
};

// ---- creation -----------------------------------------------------------------------------------

// How to start the library, or to make a connection, a server or a timer. Clear it before filling it.
struct _CONN_CREATE {
    const char* name;        // of a timer in traces, of a file, of a server in its hello reply
    int flags;               // threading mode | CONN_ASYNC and connect time-out | CONN_TIMER_...
    int protoid;             // start: CONN_PROVIDER_...; connections: CONN_PROTO_...
    void* cookie;            // given back with each event
    uint64_t arg;            // likewise
    void* init_ex;           // start: the instance to join; socket-style connections: their _CONN_HANDLERS
    void* proto;             // the application's own protocol table, with CONN_PROTO_EXT
    void* proto_params;      // start: a _CONN_ARGS; connections: an XKVList of properties
    void* app_proc;          // the library's own
    int conn_threaded_mode;  // the library's own
    void* reserved;
};
using CONN_CREATE = _CONN_CREATE;

// The command line of the program, where the start looks for -conn-provider and -conn-use-proxy.
struct _CONN_ARGS {
    int argc;
    char** argv;
};

enum ConnStartMode : int {
    CONN_SINGLE_THREADED = 0,  // one thread uses the instance, and no lock costs it anything
    CONN_MULTI_THREADED = 1,   // any thread that joins it may use it
    CONN_JOIN = 2,             // the calling thread joins the multi-threaded instance in init_ex
    CONN_NETWORK_THREAD = 4,   // as 1; a thread of the library does the network's work, but no callbacks
};

enum ConnProvider : int {
    CONN_PROVIDER_DEFAULT = 0,
    CONN_PROVIDER_SELECT = 1,
    CONN_PROVIDER_POLL = 2,
    CONN_PROVIDER_EPOLL = 7,

    CP_DEFAULT = CONN_PROVIDER_DEFAULT,  // as applications name them
    CP_SELECT = CONN_PROVIDER_SELECT,
    CP_POLL = CONN_PROVIDER_POLL,
    CP_EPOLL = CONN_PROVIDER_EPOLL,
};

// Connect without blocking; event 2 or 8 tells how it went. Looking up a name still blocks, unless the option
// enable-async-dns is on and the program began with conn_startup_ex.
constexpr int CONN_ASYNC = 1;
constexpr int conn_connect_timeout(int milliseconds) {
    return (milliseconds & 0x1FFFFF) << 10;
}

constexpr int CONN_TIMER_FIXED_RATE = 1;   // periodic: due a period after it was due
constexpr int CONN_TIMER_FIXED_DELAY = 2;  // periodic: due a period after its last run began
constexpr int CONN_TIMER_BACKGROUND = 4;   // runs once, when a poll finds nothing else to do
constexpr int CONN_TIMER_QUIET = 0x10;     // traced at the higher level only

extern "C" {

// ---- start and end ------------------------------------------------------------------------------

// Starts an instance for the calling thread. `info` may be null, and `proc` hears nothing at present.
int ConnStartupEx(const CONN_CREATE* info, CONN_EVENT_PROC proc, CONN_INSTANCE** result);
int ConnStartup(int provider, int mode, CONN_INSTANCE* base);
int ConnCleanup(const void* reserved);     // ends it for all threads; one that has joined needs no such call
int ConnShutDown();                        // every poll answers 1025 from now on
void ConnDLLCleanup();                     // the process is ending: network threads stop
int ConnGetInstance(CONN_INSTANCE** out);  // the thread's, else the process's
// Called around every wait of a poll, but not while a blocking connect or write waits.
void ConnSetLockHook(void (*pre)(), void (*post)());

// ---- connections --------------------------------------------------------------------------------

// Each returns 0 and the handle, or a result from 1000 on and leaves `out` alone. `proc` gets all events.
// Of a name's addresses, the first is tried.
int ConnConnectEx(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote,
                  const CONN_ADDRESS* local, CONN_HANDLE** out);
int ConnConnect(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote, CONN_HANDLE** out);
// A busy port is no failure: the server tries again every rebind delay, and PORT_GET_SOCKPORT tells 0.
// `backlog`: how many clients may wait to be accepted; 0: 5. One beyond that connects a second late, or more.
int ConnCreateServer(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* local, int backlog,
                     CONN_HANDLE** out);
// Watches a descriptor (type 1) that the application reads and closes. With protocol 1 or 2, the library
// does, and conn_set_protocol in event 0 gives it a framing. A pipe whose writers have left says so with
// event 8, once all has been read; with the select provider, with event 3 and nothing to read.
int ConnCreateConnection(const CONN_CREATE* info, CONN_EVENT_PROC proc, int fd, int type, int flags,
                         CONN_HANDLE** out);

// Takes a copy of the bytes and sends them, framed by the connection's protocol, with the next poll. A client
// that was connected without CONN_ASYNC waits until they have left, as long as the send time-out. `to`: where
// a datagram goes; blocks while the name of a host is looked up.
int ConnWrite(CONN_HANDLE* handle, const void* data, unsigned long size, const CONN_ADDRESS* to);
// Writes one message to many connections, and frames it once for all. A connection that refuses it keeps none
// of the others from getting it; the result is the first refusal, or 0.
int ConnWriteAll(CONN_HANDLE* const* handles, int count, const void* data, unsigned long size);

// For who forwards what he receives: the messages of one read, where they stand.
struct ConnMessage {
    const char* data;  // until the next call, and until the end of the event if `packet` is known
    size_t size;
    const char* packet;  // begins here and ends with the message; null: it didn't come as one packet
};
class ConnMessages {
public:
    virtual bool next(ConnMessage& message) = 0;  // false: there are no more. Those left over are gone

protected:
    ~ConnMessages() = default;
};
// Writes packets as they came, without a copy while the event lasts: from the begin of one to the end of the
// same or of a later one, with nothing else between them. Otherwise as ConnWriteAll.
int ConnWritePackets(CONN_HANDLE* const* handles, int count, const char* begin, const char* end);

// Flags 0: at once. Unsent output is dropped, and so is what the system still holds if the peer goes on
// talking. Before it gives 0, it waits until no other thread is in the callback, a second at most, so
// that what the callback uses may be freed next. A callback that takes longer, or wants a lock that the
// caller holds, may still run then. Others: once the output has left; 2 also stops reading. A client that was
// connected without CONN_ASYNC waits for that, five seconds at most, and hears nothing more. What is left
// then goes on its way as with flags 0. What has arrived is gone, also for a process with the same socket.
int ConnClose(CONN_HANDLE* handle, int flags);
int ConnCloseEx(CONN_HANDLE** handle, int flags);  // also sets the handle to -1 when nothing more will come

int ConnIsValidConnection(CONN_HANDLE* handle);  // 0, or 1024
// As they were given: a server on port 0 tells its port with PORT_GET_SOCKPORT.
int ConnGetAddress(CONN_HANDLE* handle, CONN_ADDRESS* local, CONN_ADDRESS* remote);
// Changes arg and cookie of the connection's later events.
int ConnSetupConnection(CONN_HANDLE* handle, unsigned long id, void* cookie);
// When `id` is the connection's arg: its cookie, and nobody else touches the connection until it is released,
// nor anything else of the instance.
int ConnQueryConnection(CONN_HANDLE* handle, unsigned long id, void** cookie);
int ConnReleaseConnection(CONN_HANDLE* handle);
// Starts TLS on an open connection; `flags` not 0: as its server. `params` has a section "transport", as
// those of a new connection. `data` goes out first, in the clear from a server, protected from a client.
// Other writes fail until event 17.
int ConnUpgradeSecurity(CONN_HANDLE* handle, xkv_list_tag* params, int flags, const void* data,
                        unsigned long size);

// ---- timers -------------------------------------------------------------------------------------

int ConnCreateTimer(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out);
// Its events come through the connection, with the connection's handle and cookie, and end with it.
int ConnCreateConnectionTimer(CONN_HANDLE* handle, int milliseconds, int id, CONN_HTIMER** out);
// Sets the handle to null. While another thread runs the timer's procedure, waits for its end, so that what
// the procedure uses may be freed next; a second at most, as ConnClose does.
int ConnDeleteTimer(CONN_HTIMER** timer);

void* TimerCreate(long seconds, void (*pfnCallBack)(void*), void* data);  // once; from 0 down: 2 seconds
int TimerDelete(void* timer);

// The event procedure for a timer whose cookie is such a record, from malloc: calls, and frees the record.
struct timerCallBack {
    void (*pfnCallBack)(void*);
    void* pData;
};
int pfnTimerCallBackWrapper(CONN_EVENT* event);

// ---- control and events -------------------------------------------------------------------------

int ConnControl(CONN_HANDLE* handle, int command, void* arg, int size);  // as ConnIoCtl
// Calls the connection's callback on this thread. While another thread is inside that, it gets a copy of the
// bytes that `data` points to. A pointer with size 0 comes as it is, and this waits until the callback has
// had it, a second at most.
int ConnDispatchEvent(CONN_HANDLE* handle, CONN_EVENT* event);
int ConnSendEvent(CONN_INSTANCE* instance, int event, void* data, int size);  // not supported: 1000
int ConnDefaultEventProc(CONN_EVENT* event);                                  // does nothing
// Event 8 as a line of text, for which `msg` holds at least so many bytes, and as its two numbers.
constexpr int CONN_MIN_ERROR_STRING = 400;
int ConnGetErrorInfo(CONN_EVENT* event, char* msg, int size, int* cerr, int* oerr);

int ConnSetTKVListPrintFilter(kv_list* options, kv_list* data);  // of the process; null lists: none

int64_t ConnGetGeneration();  // another number with each call
int ConnProviderByName(const char* name);
int ConnProtoByName(const char* name);
const char* commonlib_get_version_info();
const char* commonlib_get_ossiran_version_info();  // of the security module; null while none is loaded
}

std::shared_ptr<const KVListFilter> ConnGetTKVListPrintFilter();  // to be held while printing with it
int ConnCreateFile(const CONN_CREATE* info, CONN_EVENT_PROC proc, CONN_HANDLE** out);  // not supported: fails
const char* ConnGetOption(const CONN_CREATE* info, const char* name, const char* dflt);

// ---- polling ------------------------------------------------------------------------------------

enum ConnPollMode : int {
    CONN_POLL_CONNECTION = 0x1,  // events of the connections asked for
    CONN_POLL_WRITABLE = 0x2,    // with CONN_POLL_LOOK
    CONN_POLL_EVENTS = 0x10,     // events of all connections
    CONN_POLL_LOOK = 0x20,    // only whether one connection has something to read or can write, which stays
    CONN_POLL_TIMERS = 0x80,  // the application's timers, too
    CONN_POLL_ALL = 0x790,    // what programs pass
};

// Does what is due, waits for more up to `timeout` milliseconds (100 if negative), and calls the callbacks;
// one that polls may be called within itself. Their first exception comes out at the end; the log names all.
// Of several threads that poll, any hears of an event: who waits for an answer polls its connection.
// A signal ends the wait, too, but not with a network thread.
// 0: something was done; 5: the time ran out; from 1000 on: don't go on, 1025 after ConnShutDown.
extern "C" int ConnPoll(int mode, int timeout, int* nRequests);
// For this connection alone, until the application has heard of it, or of a timer. Without a network thread,
// a server over TLS accepts nobody so: the handshake is input of the new connection.
int ConnPollConnection(CONN_HANDLE* handle, int mode, int timeout, int* nRequests);
int _ConnPoll(CONN_HANDLE* handle, int mode, int timeout, int* nRequests);  // the same
// For these descriptors alone, with the select provider only.
int _ConnPoll(fd_set* set, int mode, int timeout, int* nRequests);

// ---- control commands ---------------------------------------------------------------------------

int ConnIoCtl(CONN_HANDLE* handle, int command, void* arg, int size);

// Commands travel from the top layer of a connection down until one answers; 1022: none does.
enum ConnCommand : int {
    PORT_SET_LOW_WATER = 4,     // int
    PORT_GET_LOW_WATER = 5,     // int
    PORT_SET_HIGH_WATER = 6,    // int: bytes of waiting output that raise event 7; 0: never
    PORT_GET_HIGH_WATER = 7,    // int
    PORT_GET_OUTPUT_SIZE = 10,  // int: bytes of waiting output
    PORT_GET_STATE = 11,        // int: a PORT_STATE
    PORT_GET_HELD = 12,         // int: always 0
    PORT_GET_ERROR = 13,        // int: the socket's pending error
    PORT_UNREGISTER = 14,       // lets go of a wrapped descriptor
    PORT_RESOLVED = 15,
    PORT_GET_SOCKPORT = 20,  // int: the local port
    PORT_CHECK_EXPIRATION = 21,
    PORT_WITHDRAW = 23,

    PROTOCOL_CONFIGURE = 2001,  // XKVList*
    PROTOCOL_ADDP_TIMER = 2002,
    PROTOCOL_ADDP_XOFF = 2003,  // int: seconds
    PROTOCOL_ADDP_XON = 2004,
    PROTOCOL_GET_LAYER = 2005,
    PROTOCOL_ADDP_CHECK = 2006,
    PROTOCOL_ADDP_MARK = 2007,
    PROTOCOL_ADDP_UNREAD = 2008,        // int: see addp_unread()
    PROTOCOL_ADDP_READ_TO_MARK = 2009,  // int: see addp_read_to_mark()

    CONNLIB_GET_PARENT = 3001,       // int: the handle of the server that accepted the connection, or -1
    CONNLIB_SET_PROTOCOL = 3002,     // protocol*
    CONNLIB_SET_INPUT_QUEUE = 3003,  // conn_queue*
    CONNLIB_SET_REQUEST_HANDLER = 3004,
    CONNLIB_SET_INPUT_HANDLER = 3005,
    CONNLIB_SET_EXCEPTION_HANDLER = 3006,
    GET_NREAD = 3008,  // int: whether messages wait
    CONNLIB_SET_NEW_HANDLER = 3009,
    CONNLIB_CONNECT_TIMEOUT = 3010,
    CONNLIB_FIND_NO_LOCK = 3011,   // connection*
    CONNLIB_FIND_AND_LOCK = 3012,  // connection*
    CONNLIB_UNLOCK = 3013,
    CONNLIB_DISPATCH_EVENT = 3014,  // CONN_EVENT
    CONNLIB_LOCAL_TIMER = 3015,
    CONNLIB_IS_VALID = 3017,
    CONNLIB_PRINT = 3018,     // with handle -1: every connection and the counters
    CONNLIB_INIT_DNS = 3019,  // any handle: opens the asynchronous resolver
    CONNLIB_RESOLVED = 3020,
    CONNLIB_COUNT_ERROR = 3021,
    CONNLIB_GET_STATISTICS = 3022,  // CONNLIB_STATISTICS, any handle
    CONNLIB_REBIND = 3023,
    CONNLIB_SET_TOS = 3024,            // int
    CONNLIB_SET_LIMITS = 3030,         // CONNLIB_LIMITS, any handle
    CONNLIB_MESSAGES_IN_PLACE = 3031,  // event 19 in place of 4; neither with threads nor a later upgrade
    // The application can't keep up with what this one sends. More is read when it is its turn, if the limits
    // have a brake.
    CONNLIB_HOLD_SENDER = 3032,
};

enum PORT_STATE : int {
    PORT_STATE_UNKNOWN = 0,
    PORT_STATE_LISTEN,
    PORT_STATE_ACCEPTING,
    PORT_STATE_CONNECTING,
    PORT_STATE_HANDSHAKE,
    PORT_STATE_CONNECTED,
    PORT_STATE_ERROR,
    PORT_STATE_CLOSING,
    PORT_STATE_CLOSE_PENDING,
    PORT_STATE_CLOSED,
};

struct CONNLIB_STATISTICS {
    int64_t app_delayed;  // 0, as time_changed
    int64_t time_changed;
    int64_t timers_created;
    int64_t timers_deleted;
    int64_t invalid_timers;  // deletions of timers that were gone
    int64_t created;         // connections made and destroyed, whatever became of them
    int64_t deleted;
    int64_t accepted;
    int64_t connected;
    int64_t exceptions;
    int64_t closed;
    int64_t errors;  // error lines
};

// What the connections of an instance may take. Whoever takes too many bytes fails with event 8.
struct CONNLIB_LIMITS {
    size_t message = 256 << 20;    // each that is received; the sender of a longer one: 1001, EMSGSIZE
    size_t unfinished = SIZE_MAX;  // all that have begun to arrive; the sender of the oldest: 1001, ENOBUFS
    size_t output = SIZE_MAX;      // all output that waits; who has waited longest: 1028
    // Near that limit, those who send most wait for those who read, and who isn't worth it fails: see
    // core/slow_readers.h.
    bool brake = false;
    size_t spare_files = 0;  // descriptors left to the rest of the process: who comes then is refused
    // Before that, the oldest client without a message fails: 1001, EMFILE. Those like it share a part of the
    // time.
    bool silent_give_way = false;
};

extern int conn_global_exit;                 // set by ConnDLLCleanup
extern int conn_threaded_fast_poll_enabled;  // has no effect: a network thread wakes at once in any case
