/*
 * Puts a time limit on a layer's handshake, shows its state to the layers above, and holds input
 * back until they may have it. begin_handshake() starts a timer that returns through Control(),
 * which raises a timeout; an exception event that reaches HandleEvent() while the handshake runs
 * marks it as failed. What a derived layer gave to keep() goes up through pass_on(), as far as the
 * transport's pauses allow.
 */
#include "connection/transport/handshake_port.h"

#include <algorithm>
#include <utility>

#include "connection/core/connection_port.h"
#include "connection/framing/frame_parser.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

constexpr int handshake_limit = 30000;      // milliseconds
constexpr int PORT_HANDSHAKE_TIMEOUT = 91;  // from the timer to its layer

}  // namespace

void HandshakePort::begin_handshake(Handshake role) {
    handshake_ = role;
    limit_.start(*this, "$handshake", PORT_HANDSHAKE_TIMEOUT, handshake_limit);
}

void HandshakePort::end_handshake(bool agreed) {
    handshake_ = agreed ? Handshake::done : Handshake::failed;
    limit_.stop();
}

int HandshakePort::wait_for_handshake() {
    limit_.stop();  // the caller gets the result, not an event
    // The nearer end counts: with 12000 ms left to connect_end the wait is 12000, with 45000 it is
    // cut to 30000.
    const int64_t left = std::min<int64_t>(connection().connect_end - g_clock64(), handshake_limit);
    const int result = connection().poll_until([this] { return !running(); }, static_cast<int>(left));
    if (result != CONN_SUCCESS) return conn_traced("WaitSyncConnect", result);
    return handshake_ == Handshake::done ? CONN_SUCCESS : CONN_ERROR_CONNECT;
}

void HandshakePort::pass_on() {
    FDPort& transport = connection().transport();
    while (in_use() && !kept_.empty()) {
        size_t size = kept_.size();
        if (!transport.is_paused(FDPort::UNTOLD)) {
            transport.resume_input(FDPort::KEPT);
        } else if (begins_control_packet(kept_) && connection().takes_keep_alives()) {
            size = control_packet_size;
        } else {
            transport.pause_input(FDPort::KEPT);
            return;
        }
        // kept_ is cut before the input goes up, so that a call which comes back here doesn't pass
        // the same bytes twice. `input` gets the old string whole, but only its first `size` bytes
        // are passed.
        const std::string input = std::exchange(kept_, kept_.substr(size));
        ConnPort::HandleInput(input.data(), size, nullptr);
    }
}

int HandshakePort::Control(int command, void* arg, int size) {
    if (command == PORT_GO_ON) {
        pass_on();
        if (!in_use()) return CONN_PORT_GONE;
    }
    if (command != PORT_HANDSHAKE_TIMEOUT || !limit_.running()) return ConnPort::Control(command, arg, size);
    limit_.expired();
    RaiseException(CONN_ERROR_TIMEOUT, 0, nullptr);
    return CONN_SUCCESS;
}

PORT_STATE HandshakePort::GetState() const {
    const PORT_STATE state = ConnPort::GetState();
    // Only a client's handshake shows as connecting; a server's shows the state from below.
    return state == PORT_STATE_CONNECTED && handshake_ == Handshake::as_client ? PORT_STATE_CONNECTING
                                                                               : state;
}

void HandshakePort::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    if (running()) {
        // That the handshake's own output has left is nobody's business above.
        if (event == CONN_EVENT_OUTPUT_EMPTY || event == CONN_EVENT_HIGH_WATER) return;
        if (event == CONN_EVENT_EXCEPTION) {
            // The state changes first: it is what ends the wait of a blocking connect.
            end_handshake(false);
            if (blocking_) return;
        }
    }
    ConnPort::HandleEvent(event, data, size, address);
}

}  // namespace quorvane
