/*
 * Gives layers their default behaviour: a request goes to the layer below, an event or input to
 * the one above. ConnProtocol also keeps the instance's count of input that waits for its rest up
 * to date. PortTimer lets a layer ask for a command later, which reaches it through Control() like
 * any other, provided the connection is still the same.
 */
#include "connection/core/port.h"

#include "connection/core/engine.h"
#include "connection/handles.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

int broken_stack(const char* operation, const ConnPort& port, int result) {
    conn_error_line("%s: Protocol stack built inproperly, break in '%s' port\n", operation, port.GetName());
    return result;
}

}  // namespace

int ConnPort::Listen(const CONN_ADDRESS& address, int backlog, int flags) {
    return next_ ? next_->Listen(address, backlog, flags) : broken_stack("Listen", *this, CONN_ERROR_INIT);
}

int ConnPort::Connect(const CONN_ADDRINFO& remote, int flags) {
    return next_ ? next_->Connect(remote, flags) : broken_stack("Connect2", *this, CONN_ERROR_INIT);
}

int ConnPort::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    return next_ ? next_->Send(buffers, count, to) : broken_stack("Send", *this, CONN_ERROR_SEND);
}

int ConnPort::Control(int command, void* arg, int size) {
    return next_ ? next_->Control(command, arg, size) : int{CONN_ERROR_IOCTL};
}

PORT_STATE ConnPort::GetState() const {
    return next_ ? next_->GetState() : PORT_STATE_UNKNOWN;
}

void ConnPort::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    if (prev_) prev_->HandleEvent(event, data, size, address);
}

void ConnPort::HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) {
    if (prev_)
        prev_->HandleInput(data, size, from);
    else  // the application has replaced this layer while it worked on the input
        broken_stack("HandleInput", *this, CONN_ERROR_RECV);
}

void ConnPort::RaiseException(int result, int error, const CONN_ADDRESS* address) {
    // Goes straight to the transport, not layer by layer; once the connection is closed, the
    // failure is dropped.
    if (in_use()) top_->transport().fail(result, error, address);
}

bool ConnPort::in_use() const {
    return top_ && !top_->closed();
}
// Needs a layer that belongs to a connection, whereas the two methods below fall back on -1
// without one.
ConnLib& ConnPort::lib() const {
    return top_->owner;
}
CONN_HANDLE* ConnPort::GetConnHandle() const {
    return handle_of(top_ ? top_->handle : -1);
}
int ConnPort::GetPortHandle() const {
    return top_ ? top_->transport().fd() : -1;
}

// ---- protocols ----------------------------------------------------------------------------------

void ConnProtocol::HandleInput(const void* data, size_t size, const CONN_ADDRESS*) {
    // This may end up in the application, which can close the connection or replace this layer, so
    // held_input() is asked only if the layer is still in use.
    take_input(data, size);
    if (in_use()) count_held_input(held_input());
}

void ConnProtocol::recount(size_t size) {
    if (!held_) {
        // Set when the count leaves 0 and kept until it is back there: growing from 10 to 30 bytes
        // adds 20 but keeps the age. The remembered instance lets the destructor take its bytes
        // back without asking the connection.
        counted_in_ = &lib();
        held_since_ = counted_in_->now;
    }
    counted_in_->held_input += size - held_;
    held_ = size;
}

int ConnProtocol::Control(int command, void* arg, int size) {
    switch (command) {
        case PROTOCOL_CONFIGURE:
            if (!holds<xkv_list_tag*>("XKVList*", arg, size)) return CONN_ERROR_ARG;
            Configure(*static_cast<xkv_list_tag**>(arg));
            return CONN_SUCCESS;
        case PROTOCOL_GET_LAYER:
            if (!holds<ConnProtocol*>("ConnProtocol*", arg, size)) return CONN_ERROR_ARG;
            *static_cast<ConnProtocol**>(arg) = this;
            return CONN_SUCCESS;
        default:
            return ConnPort::Control(command, arg, size);
    }
}

bool ConnProtocol::peer_reads() const {
    constexpr size_t plenty = 1 << 20;
    return in_use() && connection().transport().output_size() < plenty;
}

// ---- timers -------------------------------------------------------------------------------------

namespace {

// What an expired timer has to find its connection again: the number of the connection and the command.
constexpr int command_bits = 16;

int port_timer_expired(CONN_EVENT* event) {
    // The handle may stand for another connection by now, so the generation must match too.
    // Generation 5 with command 2001 travels as 5 * 65536 + 2001 = 329681.
    Visit port = ConnLibInstance()->find(static_cast<CONN_HANDLE*>(event->cookie));
    if (port && port->generation == static_cast<int64_t>(event->arg >> command_bits))
        port->Control(static_cast<int>(event->arg & ((1 << command_bits) - 1)), nullptr, 0);
    return 0;
}

}  // namespace

int PortTimer::start(ConnPort& port, const char* name, int command, int milliseconds) {
    // The old timer goes before lib_ and timer_ are overwritten, or it could no longer be removed.
    // The port must be part of a connection, since lib() and the generation come from there.
    stop();
    lib_ = &port.lib();
    due_ = g_clock64() + milliseconds;
    CONN_CREATE info{};
    info.name = name;
    info.cookie = port.GetConnHandle();
    // A command has to stay below 65536, or it would run into the generation.
    info.arg =
        static_cast<uint64_t>(port.connection().generation) << command_bits | static_cast<unsigned>(command);
    return lib_->timers.create_for_layer(info, port_timer_expired, milliseconds, &timer_);
}

void PortTimer::stop() {
    if (timer_) lib_->timers.remove_for_layer(timer_);
}

bool PortTimer::overdue() const {
    return timer_ && g_clock64() >= due_;
}

}  // namespace quorvane
