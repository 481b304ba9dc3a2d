// The library's results: below 1000 a call did what it could, from 1000 on it failed.
#pragma once

// Constant, code, and the name that ConnGetErrorName gives.
#define CONN_RESULT_TABLE(ROW)                                                                         \
    ROW(CONN_SUCCESS, 0, "success")                                                                    \
    ROW(CONN_QUEUE_EMPTY, 1, "queue_empty") /* nothing more to do */                                   \
    ROW(CONN_PENDING, 2, "pending")         /* goes on by itself */                                    \
    ROW(CONN_ERROR_INIT, 1000, "init")      /* not started, or a failure without a code of its own */  \
    ROW(CONN_ERROR_MEMORY, 1001, "out of memory")                                                      \
    ROW(CONN_ERROR_PROTOCOL, 1002, "protocol") /* the peer speaks another one */                       \
    ROW(CONN_ERROR_LISTEN, 1003, "listen")                                                             \
    ROW(CONN_ERROR_ACCEPT, 1004, "accept")                                                             \
    ROW(CONN_ERROR_BIND, 1005, "bind")                                                                 \
    ROW(CONN_ERROR_CONNECT, 1006, "connect")                                                           \
    ROW(CONN_ERROR_RESOLVE, 1007, "resolve") /* a name has no address */                               \
    ROW(CONN_ERROR_SEND, 1008, "send")                                                                 \
    ROW(CONN_ERROR_RECV, 1009, "recv") /* with error number 0: the peer has closed */                  \
    ROW(CONN_ERROR_IO, 1010, "IO")                                                                     \
    ROW(CONN_ERROR_CLOSE, 1011, "close")                                                               \
    ROW(CONN_ERROR_INTERNAL, 1012, "internal")                                                         \
    ROW(CONN_ERROR_QUEUE, 1013, "queue")                                                               \
    ROW(CONN_ERROR_ARG, 1014, "arg")                                                                   \
    ROW(CONN_ERROR_STATE, 1015, "state") /* not now: not connected yet, or closing */                  \
    ROW(CONN_ERROR_COMMAND, 1016, "command")                                                           \
    ROW(CONN_ERROR_SCAN, 1017, "scan")                                                                 \
    ROW(CONN_ERROR_DESTROY, 1018, "destroy")                                                           \
    ROW(CONN_ERROR_TIMERID, 1019, "timerid") /* the timer has fired or was deleted */                  \
    ROW(CONN_ERROR_NOTIMERS, 1020, "notimers")                                                         \
    ROW(CONN_ERROR_IOCTL, 1022, "ioctl") /* no layer knows the command */                              \
    ROW(CONN_ERROR_TIMEOUT, 1023, "timeout")                                                           \
    ROW(CONN_ERROR_HANDLE, 1024, "handle")   /* no such connection */                                  \
    ROW(CONN_ERROR_ABORTED, 1025, "aborted") /* the library is shutting down, or output was dropped */ \
    ROW(CONN_ERROR_SECURITY, 1026, "security")                                                         \
    ROW(CONN_ERROR_PROXY, 1027, "proxy")                                                               \
    ROW(CONN_ERROR_TOO_SLOW, 1028, "too slow")

enum ConnResult : int {
#define CONN_RESULT_CONSTANT(constant, code, name) constant = code,
    CONN_RESULT_TABLE(CONN_RESULT_CONSTANT)
#undef CONN_RESULT_CONSTANT

    // Without names.
    CONN_PORT_GONE = 4,    // the connection was closed and is gone
    CONN_TIME_PASSED = 5,  // nothing happened within the time-out
    CONN_NOT_CONFIGURED = 6,
    CONN_ERROR_FILTER = 1030,  // only the select provider polls a descriptor set
    CONN_ERROR_NO_SECURITY_MODULE = 2001,
    CONN_ERROR_SECURITY_PROVIDER = 2018,
};

extern "C" const char* ConnGetErrorName(int code);

// Socket errors have numbers and names of the library's own.
int ConnMapOsError(int err);  // -1 when it has none
const char* ConnGetConnErrnoName(int code);
const char* ConnGetOsErrorName(int err);
