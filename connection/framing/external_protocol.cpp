/*
 * Lets a table of application callbacks frame and translate the traffic of a port. Input collects
 * in input_ until proto_packet_length names a complete packet, which proto_process_input turns
 * into the message that is passed up; output is encoded buffer by buffer on its way down. Init()
 * has to succeed before the event of a new connection is passed up, and Dispose() undoes it when
 * the port closes. The port may go out of use while data is handed on, so in_use() is asked
 * afterwards in both directions.
 */
#include "connection/framing/external_protocol.h"

#include <cerrno>
#include <string>
#include <vector>

#include "connection/core/connection_port.h"
#include "connection/core/engine.h"
#include "connection/thrown.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

// Of one of the application's operations, which has failed when it throws.
template <class Operation>
static int result_of(const Operation& operation) {
    // Stays -1 when the operation throws before the assignment: Init() takes anything but 0 as a
    // failure, the packet functions anything below 0.
    int result = -1;
    call_application([&] { result = operation(); });
    return result;
}

ConnExternalProtocol::~ConnExternalProtocol() {
    if (initialized_) conn_error_line("Internal error, external protocol is not disposed\n");
}

struct connection* ConnExternalProtocol::record() const {
    return &ConnPort::connection().record;
}

// ---- the life of the application's operations ---------------------------------------------------

int ConnExternalProtocol::Init() {
    // Several paths lead here, so once it has succeeded it does nothing more. Without proto_init
    // the flag stays false, and proto_dispose isn't called either.
    if (initialized_ || !table_.proto_init) return CONN_SUCCESS;
    if (result_of([&] { return table_.proto_init(record()); }) != 0) return CONN_ERROR_INIT;
    initialized_ = true;
    return CONN_SUCCESS;
}

void ConnExternalProtocol::Dispose() {
    if (initialized_ && table_.proto_dispose) table_.proto_dispose(record());
    initialized_ = false;
}

int ConnExternalProtocol::Listen(const CONN_ADDRESS& address, int backlog, int flags) {
    const int result = ConnPort::Listen(address, backlog, flags);
    return result == CONN_SUCCESS ? Init() : result;
}

int ConnExternalProtocol::Connect(const CONN_ADDRINFO& remote, int flags) {
    const int result = ConnPort::Connect(remote, flags);
    // An asynchronous connect may not be established yet; HandleEvent() calls Init() when the
    // connected event comes.
    return result == CONN_SUCCESS && !(flags & CONN_ASYNC) ? Init() : result;
}

void ConnExternalProtocol::HandleEvent(int event, const void* data, size_t size,
                                       const CONN_ADDRESS* address) {
    const bool inbound = event == CONN_EVENT_ACCEPTED || event == CONN_EVENT_SC_ACCEPTED;
    const bool outbound = event == CONN_EVENT_CONNECTED || event == CONN_EVENT_SC_CONNECTED;
    if ((inbound || outbound) && Init() != CONN_SUCCESS) {
        conn_error_line("ext proto: %d cannot init %s connection\n", GetPortHandle(),
                        inbound ? "inbound" : "outbound");
        // The event ends here, so that the layers above aren't told of a connection whose protocol
        // could not start.
        ConnPort::connection().Close(0);
        return;
    }
    if (event == CONN_EVENT_CLOSED) Dispose();
    ConnPort::HandleEvent(event, data, size, address);
}

void ConnExternalProtocol::AfterReplace() {
    if (GetState() == PORT_STATE_CONNECTED || record()->conn_type == CONN_SERVER) Init();
}

void ConnExternalProtocol::Configure(xkv_list_tag* params) {
    if (table_.proto_configure) table_.proto_configure(record(), params);
}

// ---- packets ------------------------------------------------------------------------------------

// What was refused must not get into the next datagram, which is the only input that still comes.
void ConnExternalProtocol::refuse(int result, int error) {
    drop_input();
    RaiseException(result, error, nullptr);
}

void ConnExternalProtocol::take_input(const void* data, size_t size) {
    if (!table_.proto_packet_length || !table_.proto_process_input) return refuse(CONN_ERROR_PROTOCOL, 0);
    input_.append(static_cast<const char*>(data), size);
    // With 10 bytes held and a length of 4, one packet goes up and cut_ becomes 4; if the next
    // length is 8, the 6 bytes left wait for more input.
    while (held_input()) {
        if (connection().silent()) return drop_input();  // the last output leaves, and nobody hears any more
        auto* next = reinterpret_cast<uint8_t*>(input_.data() + cut_);
        const int length = result_of(
            [&] { return table_.proto_packet_length(record(), next, static_cast<int>(held_input())); });
        if (length < 0) return refuse(CONN_ERROR_PROTOCOL, 0);
        const auto packet_size = static_cast<size_t>(length);
        // Comes before the test for completeness, so that a packet too large is refused by its
        // announced length, not after it has been collected. A length of 0 means that it isn't
        // known yet; then the bytes held are measured, which keeps undecided input from growing
        // without end.
        if ((packet_size ? packet_size : held_input()) > lib().limits.message)
            return refuse(CONN_ERROR_MEMORY, EMSGSIZE);
        if (packet_size == 0 || packet_size > held_input()) break;

        // The application may wait for more while it is told of this one.
        std::string packet(input_, cut_, packet_size);
        // Moved on before the callback runs, since input taken meanwhile goes through the same
        // buffer and must start behind this packet.
        cut_ += packet_size;
        unsigned char* message = nullptr;
        int message_size = 0;
        const int processed = result_of([&] {
            return table_.proto_process_input(record(), reinterpret_cast<uint8_t*>(packet.data()), length,
                                              &message, &message_size);
        });
        if (processed < 0) return refuse(CONN_ERROR_PROTOCOL, 0);
        count_held_input(0);
        ConnPort::HandleInput(message, static_cast<size_t>(message_size), nullptr);
        if (!in_use()) return;
    }
    if (cut_) std::string(input_, cut_).swap(input_);  // gives their memory back
    cut_ = 0;
}

int ConnExternalProtocol::Control(int command, void* arg, int size) {
    if (command == PORT_GO_ON && held_input()) {
        HandleInput("", 0, nullptr);
        if (!in_use()) return CONN_PORT_GONE;
    }
    return ConnProtocol::Control(command, arg, size);
}

void ConnExternalProtocol::drop_input() {
    // The swap gives the memory back, too. cut_ is an offset into this buffer and has to return to
    // 0 with it.
    std::string().swap(input_);
    cut_ = 0;
    ConnProtocol::drop_input();
}

int ConnExternalProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    // Declared out here because encoded may point into it until the piece is sent.
    std::vector<uint8_t> copy;
    for (int i = 0; i < count; i++) {
        auto* data = static_cast<uint8_t*>(const_cast<void*>(buffers[i].data));
        const int size = static_cast<int>(buffers[i].size);
        unsigned char* encoded = nullptr;
        int length = 0;
        if (table_.proto_process_output) {
            const int processed = result_of(
                [&] { return table_.proto_process_output(record(), data, size, &encoded, &length); });
            if (processed < 0) return CONN_ERROR_PROTOCOL;
        } else if (table_.proto_output_length && table_.proto_output_copy) {
            length = table_.proto_output_length(record(), data, size);
            if (length < 0) return CONN_ERROR_PROTOCOL;
            copy.resize(static_cast<size_t>(length));
            encoded = copy.data();
            table_.proto_output_copy(record(), data, size, encoded, 0, length);
        } else {
            continue;
        }
        const _CBUFFER piece = {encoded, static_cast<size_t>(length)};
        // Pieces go down one by one: when the third of three buffers fails, the first two have
        // already been handed on.
        const int result = ConnPort::Send(&piece, 1, to);
        if (result >= CONN_ERROR_INIT) return conn_traced("ConnProtocol::Send(&temp,1,0,addr)", result);
        if (!in_use()) return CONN_PORT_GONE;
    }
    return CONN_SUCCESS;
}

}  // namespace quorvane
