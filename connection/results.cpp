/*
 * Turns result codes and system error numbers into the short names that logs show. Result names
 * are generated from CONN_RESULT_TABLE, while socket errors go through a constant table that pairs
 * the system's number with the library's own. A system error is named in two steps: its number is
 * mapped to the library's, which is then looked up by name. The functions share nothing that
 * changes, and the strings they return are literals.
 */
#include "connection/results.h"

#include <cerrno>
#include <iterator>

const char* ConnGetErrorName(int code) {
    switch (code) {
// Each row of the table becomes one case, so two rows with the same code would not compile.
#define CONN_RESULT_NAME(constant, code, name) \
    case code:                                 \
        return name;
        CONN_RESULT_TABLE(CONN_RESULT_NAME)
#undef CONN_RESULT_NAME
        default:
            // Also the answer for constants that the enum defines outside the table, such as 1030
            // and 2001.
            return "unknown";
    }
}

namespace {

struct SocketError {
    int code;          // the library's number
    int err;           // the system's, 0 for none
    const char* name;  // null: "unknown"
};

constexpr SocketError socket_errors[] = {
    {0, 0, "noerror"},
    {1, ENOTSOCK, "enotsock"},
    {2, EDESTADDRREQ, "edestaddrreq"},
    {3, EMSGSIZE, "emsgsize"},
    {4, EPROTOTYPE, "eprototype"},
    {5, ENOPROTOOPT, "enotprotopt"},
    {6, EPROTONOSUPPORT, "eprotonosupport"},
    {7, ESOCKTNOSUPPORT, "esocknosupport"},
    {8, EOPNOTSUPP, "eopnotsupp"},
    {9, EPFNOSUPPORT, "epfnosupport"},
    {10, EAFNOSUPPORT, "eafnosupport"},
    {11, EADDRINUSE, "eaddrinuse"},
    {12, EADDRNOTAVAIL, "eaddrnotavail"},
    {13, ENETDOWN, "enetdown"},
    {14, ENETUNREACH, "enetunreach"},
    {15, ENETRESET, "enetreset"},
    {16, ECONNABORTED, "econnaborted"},
    {17, ECONNRESET, "econnreset"},
    {18, ENOBUFS, "enobufs"},
    {19, EISCONN, "eiscon"},
    {20, ENOTCONN, "enotcon"},
    {21, ESHUTDOWN, "eshutdown"},
    {22, ETOOMANYREFS, "etoomanyrefs"},
    {23, ETIMEDOUT, "etimedout"},
    {24, ECONNREFUSED, "econnrefused"},
    {25, EHOSTDOWN, "ehostdonw"},
    {26, EHOSTUNREACH, "ehostunreach"},
    {27, EAGAIN, "ewouldblock"},
    {28, EALREADY, "ealready"},
    {29, EINPROGRESS, "einprogress"},
    {30, ELOOP, nullptr},
    {31, ENAMETOOLONG, nullptr},
    {32, ENOTEMPTY, nullptr},
    {34, EUSERS, nullptr},
    {35, EDQUOT, nullptr},
    {36, ESTALE, nullptr},
    {37, EREMOTE, nullptr},
    {38, EBADF, "badf"},
    {39, 0, "eportunreach"},
    {40, EACCES, "eacces"},
};

}  // namespace

int ConnMapOsError(int err) {
    // Rows 0 and 39 have 0 as their system number, so a search for 0 would wrongly find "noerror".
    if (err != 0)
        for (const SocketError& each : socket_errors)
            if (each.err == err) return each.code;
    return -1;
}

const char* ConnGetConnErrnoName(int code) {
    for (const SocketError& each : socket_errors)
        if (each.code == code && each.name) return each.name;
    return "unknown";
}

// An unlisted number such as ENOENT maps to -1, which no row has, and so ends as "unknown"; ELOOP
// maps to 30, whose name is null, with the same outcome.
const char* ConnGetOsErrorName(int err) {
    return ConnGetConnErrnoName(ConnMapOsError(err));
}
