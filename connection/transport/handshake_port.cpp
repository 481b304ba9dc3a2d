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
    const int64_t left = std::min<int64_t>(connection().connect_end - g_clock64(), handshake_limit);
    const int result = connection().poll_until([this] { return !running(); }, static_cast<int>(left));
    if (result != CONN_SUCCESS) return conn_traced("WaitSyncConnect", result);
    return handshake_ == Handshake::done ? CONN_SUCCESS : CONN_ERROR_CONNECT;
}

int HandshakePort::hand_up(const void* data, size_t size) {
    std::string_view input(static_cast<const char*>(data), size);
    FDPort& transport = connection().transport();
    for (; !input.empty() && transport.is_paused(FDPort::UNTOLD); input.remove_prefix(control_packet_size)) {
        if (!kept_.empty() || !begins_control_packet(input) || !connection().takes_keep_alives()) {
            kept_.append(input);
            transport.pause_input(FDPort::KEPT);
            return CONN_SUCCESS;
        }
        const int result = ConnPort::HandleInput(input.data(), control_packet_size, nullptr);
        if (result >= CONN_ERROR_INIT) return result;
        if (!in_use()) return CONN_PORT_GONE;
    }
    return input.empty() ? int{CONN_SUCCESS} : ConnPort::HandleInput(input.data(), input.size(), nullptr);
}

int HandshakePort::Control(int command, void* arg, int size) {
    if (command == PORT_GO_ON && !kept_.empty()) {
        const std::string kept = std::exchange(kept_, {});
        connection().transport().resume_input(FDPort::KEPT);
        ConnPort::HandleInput(kept.data(), kept.size(), nullptr);
        if (!in_use()) return CONN_PORT_GONE;
    }
    if (command != PORT_HANDSHAKE_TIMEOUT || !limit_.running()) return ConnPort::Control(command, arg, size);
    limit_.expired();
    return RaiseException(CONN_ERROR_TIMEOUT, 0, nullptr);
}

PORT_STATE HandshakePort::GetState() const {
    const PORT_STATE state = ConnPort::GetState();
    return state == PORT_STATE_CONNECTED && handshake_ == Handshake::as_client ? PORT_STATE_CONNECTING
                                                                               : state;
}

// That the handshake's own output has left is nobody's business above.
int HandshakePort::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    const bool own = running() && (event == CONN_EVENT_OUTPUT_EMPTY || event == CONN_EVENT_HIGH_WATER);
    return own ? int{CONN_SUCCESS} : ConnPort::HandleEvent(event, data, size, address);
}

}  // namespace quorvane
