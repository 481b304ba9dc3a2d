// One poll of the application: what it asks for, and what it gets to know.
#pragma once

#include <optional>

#include "connection/connlib.h"
#include "connection/core/poller.h"
#include "connection/handles.h"

namespace quorvane {

struct PORT_SCAN_ARGS {
    int mode = 0;
    int timeout = 0;                     // milliseconds
    int nRequests = 0;                   // old-style connections whose messages are left for the caller
    fd_set* filter = nullptr;            // only these descriptors
    fd_set* pending = nullptr;           // receives those that there was work for
    std::optional<CONN_HANDLE*> handle;  // only this connection
    bool is_over = false;                // another thread has told of it

    bool is_for_some() const { return handle || filter; }
    bool looks_at_one() const { return handle && mode & CONN_POLL_LOOK; }
    int looks_for(int interest) const {  // of what the connection waits for
        return (mode & CONN_POLL_CONNECTION ? READABLE : 0) |
               (mode & CONN_POLL_WRITABLE ? interest & WRITABLE : 0);
    }
    bool includes(int fd) const {
        if (handle) return *handle == handle_of(fd);
        return !filter || (fd < FD_SETSIZE && FD_ISSET(fd, filter));
    }
    void worked_on(int fd) {
        if (pending && fd >= 0 && fd < FD_SETSIZE) FD_SET(fd, pending);
    }
};

}  // namespace quorvane
