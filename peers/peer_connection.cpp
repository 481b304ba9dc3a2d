/*
 * Carries a client's messages over one connection of the library, whose events on_event() turns
 * into calls of the virtual functions. open() makes the object itself the connection's cookie, and
 * state_ goes from Closed through Connecting to Connected, or to Lost, until close() brings it
 * back. Since those functions may destroy the object, code that goes on after one holds a weak_ptr
 * to life_ and checks it before touching a member.
 */
#include "peers/peer_connection.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "connection/failures.h"
#include "connection/sockets.h"
#include "connection/thrown.h"

namespace quorvane {

namespace {

constexpr int connect_time = 5000;  // milliseconds
constexpr int poll_time = 10;       // short, since output leaves without ending a poll
constexpr int look_time = 1000;     // while messages are worked on: so the peer hears that we live

// The most telling source comes first: the library's account of a security failure, then errno,
// then its own code. strerror() may overwrite its text later, so whoever needs the reason after
// lost() copies it.
const char* reason_of(const CONN_EVENT& event, bool was_connecting) {
    const auto& error = *static_cast<const PORT_ERROR_INFO*>(event.data);
    if (error.perr == CONN_ERROR_SECURITY) return ConnLastFailure().reason.c_str();
    if (error.err) return std::strerror(error.err);
    if (error.perr == CONN_ERROR_RESOLVE) return "unknown host";
    if (error.perr == CONN_ERROR_PROTOCOL) return "another program answers there, or it expects TLS";
    if (error.perr != CONN_ERROR_RECV) return ConnGetErrorName(error.perr);
    return was_connecting ? "closed by the other side during the handshake; perhaps it expects no TLS"
                          : "closed by the other side";
}

}  // namespace

int PeerConnection::open(const CONN_ADDRESS& address, CONN_CREATE how) {
    close();
    how.flags = CONN_ASYNC | (how.flags ? how.flags : conn_connect_timeout(connect_time));
    how.cookie = this;
    const int result = ConnConnect(&how, on_event, &address, &handle_);
    // Results from CONN_ERROR_INIT on are errors. The state stays Closed then, so a later close()
    // does nothing.
    if (result >= CONN_ERROR_INIT) return result;
    conn_set_keep_alive(handle());
    state_ = State::Connecting;
    return 0;
}

void PeerConnection::close() {
    close(0);
}

void PeerConnection::close_when_sent() {
    // Comes first, as the connection may outlive this object until all is sent. Without a cookie
    // on_event() no longer reaches for it.
    silence();
    close(1);
}

void PeerConnection::silence() {
    if (handle_) ConnSetupConnection(handle_, 0, nullptr);
}

void PeerConnection::reset() {
    // Lingering for zero seconds makes the system drop unsent data and reset the connection at its
    // close, so it has to be set before that.
    const linger at_once{1, 0};
    if (handle_) setsockopt(handle(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    close();
}

void PeerConnection::close(int flags) {
    // A lost connection passes this test, since its handle still has to be closed.
    if (state_ == State::Closed) return;
    ConnClose(handle_, flags);
    handle_ = nullptr;
    state_ = State::Closed;
}

bool PeerConnection::send(const void* data, size_t size) {
    return is_connected() && ConnWrite(handle_, data, size, nullptr) < CONN_ERROR_INIT;
}

size_t PeerConnection::unsent() const {
    int size = 0;
    if (is_connected()) ConnIoCtl(handle_, PORT_GET_OUTPUT_SIZE, &size, sizeof size);
    return static_cast<size_t>(size);
}

void PeerConnection::start_timer(int milliseconds) {
    CONN_HTIMER* timer;
    ConnCreateConnectionTimer(handle_, milliseconds, 0, &timer);
}

bool PeerConnection::serve_while(const std::function<bool()>& pending, int milliseconds) {
    const std::weak_ptr<void> life = life_;
    CONN_HANDLE* const handle = handle_;
    const int64_t end = g_clock64() + milliseconds;
    while (!life.expired() && pending()) {
        // With 25 milliseconds and no events, the polls take about 10, 10 and 5, and one of 0 ends
        // the loop. With 0 only that last one runs.
        const int left = static_cast<int>(std::max<int64_t>(end - g_clock64(), 0));
        int result;
        keep_exceptions([&] {
            result = ConnPollConnection(handle, CONN_POLL_CONNECTION, std::min(left, poll_time), nullptr);
        });
        if (result >= CONN_ERROR_INIT || left == 0) break;
    }
    return !life.expired();
}

int PeerConnection::on_event(CONN_EVENT* event) {
    auto* self = static_cast<PeerConnection*>(event->cookie);
    auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));  // of a request
    if (!self) {
        // Nobody takes the messages of a silenced connection, but their queue still has to be
        // freed.
        if (event->event == CONN_EVENT_REQUEST) conn_free_queue(queue);
        return 0;
    }
    switch (event->event) {
        case CONN_EVENT_CONNECTED:
            self->state_ = State::Connected;
            self->connected();
            break;
        case CONN_EVENT_REQUEST: {
            const std::weak_ptr<void> life = self->life_;
            int64_t looked = g_clock64();
            while (const RequestOwner message = life.expired() ? nullptr : next_request(queue)) {
                self->received(message->req_data, static_cast<size_t>(message->req_length));
                // life is checked before self is used again; if the object is gone, the loop's
                // condition ends it.
                if (life.expired() || g_clock64() < looked + look_time) continue;
                keep_exceptions([&] {
                    ConnPollConnection(self->handle_, CONN_POLL_CONNECTION | CONN_POLL_LOOK, 0, nullptr);
                });
                looked = g_clock64();
            }
            break;
        }
        case CONN_EVENT_EXCEPTION: {
            // The state changes before the call, so send() already refuses within lost(). The old
            // state only helps to choose the text.
            const bool was_connecting = std::exchange(self->state_, State::Lost) == State::Connecting;
            self->lost(reason_of(*event, was_connecting));
            break;
        }
        case CONN_EVENT_TIMER:
            self->timed_out();
            break;
        default:
            break;
    }
    return 0;
}

}  // namespace quorvane
