// A client's connection to one peer, over which whole messages travel. A peer that vanished without a word is
// lost after a minute. It works in the connection library of the thread that opens it, belongs to that
// thread, and has to go before the thread's ConnCleanup.
#pragma once

#include <cstddef>
#include <functional>
#include <memory>

#include "connection/handles.h"

namespace quorvane {

class PeerConnection {
public:
    PeerConnection() = default;
    virtual ~PeerConnection() { close(); }
    PeerConnection(const PeerConnection&) = delete;
    PeerConnection& operator=(const PeerConnection&) = delete;

    // Begins to connect, with the framing and the properties that `how` names, for 5 seconds or as long as
    // its conn_connect_timeout() says. 0: connected() or lost() follows from a later poll. Else the library's
    // result, and nothing follows; ConnLastFailure() tells why.
    int open(const CONN_ADDRESS& address, CONN_CREATE how);
    void close();            // drops what was not sent
    void close_when_sent();  // the thread goes on polling for that
    void reset();            // also takes back what the peer's system has no room for

    bool is_connecting() const { return state_ == State::Connecting; }
    bool is_connected() const { return state_ == State::Connected; }
    int handle() const { return number_of(handle_); }

    bool send(const void* data, size_t size);  // false unless connected
    size_t unsent() const;                     // bytes that wait for the network

    // Polls this one connection for as long as `pending` says, at most so many milliseconds; with 0, once.
    // False when the object was destroyed meanwhile.
    bool serve_while(const std::function<bool()>& pending, int milliseconds);

protected:
    void silence();  // its events concern nobody from now on
    void start_timer(int milliseconds);  // timed_out() follows, unless the connection is closed before

    // The object may be destroyed in any of these. A lost connection keeps its handle until it is closed.
    virtual void connected() = 0;
    virtual void received(const void* data, size_t size) = 0;
    virtual void lost(const char* reason) = 0;
    virtual void timed_out() {}

private:
    enum class State { Closed, Connecting, Connected, Lost };
    static int on_event(CONN_EVENT* event);
    void close(int flags);

    CONN_HANDLE* handle_ = nullptr;
    State state_ = State::Closed;
    std::shared_ptr<void> life_ = std::make_shared<char>();  // ends with the object
};

}  // namespace quorvane
