// One poll of the application: what it asks for, and what it gets to know.
#pragma once

#include <optional>
#include <thread>
#include <vector>

#include "connection/connlib.h"
#include "connection/core/poller.h"
#include "connection/handles.h"

namespace quorvane {

struct PORT_SCAN_ARGS {
    int mode = 0;
    int timeout = 0;                     // milliseconds
    int nRequests = 0;                   // old-style connections whose messages are left for the caller
    fd_set* filter = nullptr;            // only these descriptors
    fd_set* pending = nullptr;           // receives those that the application has heard of
    std::optional<CONN_HANDLE*> handle;  // only this connection
    bool is_over = false;                // the application has heard of something that it asks for
    bool calls_no_others = false;        // while only layers' timers run, which are for all connections
    const std::thread::id thread = std::this_thread::get_id();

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
    // Of the connections that it is for it hears through whichever thread, of all else through its own.
    bool hears_of(int fd) const {
        if (looks_at_one()) return false;
        return fd >= 0 && is_for_some() ? includes(fd) : thread == std::this_thread::get_id();
    }
    // Something that the application need not hear of: a poll for all is over, too.
    void did_something() { is_over |= !is_for_some(); }
    void end_with(int fd) {
        is_over = true;
        if (pending && fd >= 0 && fd < FD_SETSIZE) FD_SET(fd, pending);
    }
};

// For its own lifetime: a poll in progress, which whoever calls the application finds among all.
class Polling {
public:
    Polling(std::vector<PORT_SCAN_ARGS*>& all, PORT_SCAN_ARGS& scan) : all_(all), scan_(scan) {
        all_.push_back(&scan);
    }
    ~Polling() { std::erase(all_, &scan_); }
    Polling(const Polling&) = delete;
    Polling& operator=(const Polling&) = delete;

private:
    std::vector<PORT_SCAN_ARGS*>& all_;
    PORT_SCAN_ARGS& scan_;
};

}  // namespace quorvane
