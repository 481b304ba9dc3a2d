#include "connection/framing/external_protocol.h"

#include <cerrno>
#include <string>
#include <vector>

#include "connection/core/connection_port.h"
#include "connection/core/engine.h"

namespace quorvane {

ConnExternalProtocol::~ConnExternalProtocol() {
    if (initialized_) conn_error_line("Internal error, external protocol is not disposed\n");
}

struct connection* ConnExternalProtocol::record() const {
    return &ConnPort::connection().record;
}

// ---- the life of the application's operations ---------------------------------------------------

int ConnExternalProtocol::Init() {
    if (initialized_ || !table_.proto_init) return CONN_SUCCESS;
    if (table_.proto_init(record()) != 0) return CONN_ERROR_INIT;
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
    return result == CONN_SUCCESS && !(flags & CONN_ASYNC) ? Init() : result;
}

int ConnExternalProtocol::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    const bool inbound = event == CONN_EVENT_ACCEPTED || event == CONN_EVENT_SC_ACCEPTED;
    const bool outbound = event == CONN_EVENT_CONNECTED || event == CONN_EVENT_SC_CONNECTED;
    if ((inbound || outbound) && Init() != CONN_SUCCESS) {
        conn_error_line("ext proto: %d cannot init %s connection\n", GetPortHandle(),
                        inbound ? "inbound" : "outbound");
        ConnPort::connection().Close(0);
        return CONN_ERROR_INIT;
    }
    if (event == CONN_EVENT_CLOSED) Dispose();
    return ConnPort::HandleEvent(event, data, size, address);
}

int ConnExternalProtocol::BeforeReplace() {
    Dispose();
    return CONN_SUCCESS;
}

int ConnExternalProtocol::AfterReplace() {
    if (GetState() == PORT_STATE_CONNECTED || record()->conn_type == CONN_SERVER) Init();
    return CONN_SUCCESS;
}

int ConnExternalProtocol::Configure(xkv_list_tag* params) {
    if (table_.proto_configure) table_.proto_configure(record(), params);
    return CONN_SUCCESS;
}

// ---- packets ------------------------------------------------------------------------------------

// What was refused must not get into the next datagram, which is the only input that still comes.
int ConnExternalProtocol::refuse(int result, int error) {
    drop_input();
    RaiseException(result, error, nullptr);
    return result;
}

int ConnExternalProtocol::take_input(const void* data, size_t size, const CONN_ADDRESS*) {
    if (!table_.proto_packet_length || !table_.proto_process_input) return refuse(CONN_ERROR_PROTOCOL, 0);
    std::string all;  // with what was there before
    if (unread_.empty()) {
        unread_ = {static_cast<const char*>(data), size};
    } else {
        if (kept_.empty())  // the application waits for more while it is told of a packet
            all = unread_;
        else
            all.swap(kept_);
        all.append(static_cast<const char*>(data), size);
        unread_ = all;
    }
    while (!unread_.empty()) {
        // The operations take their bytes as writable, as tables have always declared them.
        auto* at = reinterpret_cast<uint8_t*>(const_cast<char*>(unread_.data()));
        const int length = table_.proto_packet_length(record(), at, static_cast<int>(unread_.size()));
        if (length < 0) return refuse(CONN_ERROR_PROTOCOL, 0);
        const auto packet = static_cast<size_t>(length);
        if ((packet ? packet : unread_.size()) > lib().limits.message)
            return refuse(CONN_ERROR_MEMORY, EMSGSIZE);
        if (packet == 0 || packet > unread_.size()) break;

        unsigned char* message = nullptr;
        int message_size = 0;
        if (table_.proto_process_input(record(), at, length, &message, &message_size) < 0)
            return refuse(CONN_ERROR_PROTOCOL, 0);
        unread_.remove_prefix(packet);
        count_held_input(0);
        const int result = ConnPort::HandleInput(message, static_cast<size_t>(message_size), nullptr);
        if (result >= CONN_ERROR_INIT) return conn_traced("Port::HandleInput(packet,length,0,args)", result);
        if (!in_use()) return CONN_PORT_GONE;
    }
    if (unread_.data() == all.data())
        kept_.swap(all);  // the start of a long packet stays where it is
    else
        kept_ = std::string(unread_);
    unread_ = kept_;
    return CONN_SUCCESS;
}

void ConnExternalProtocol::drop_input() {
    unread_ = {};
    std::string().swap(kept_);
    ConnProtocol::drop_input();
}

int ConnExternalProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    std::vector<uint8_t> copy;
    for (int i = 0; i < count; i++) {
        auto* data = static_cast<uint8_t*>(const_cast<void*>(buffers[i].data));
        const int size = static_cast<int>(buffers[i].size);
        unsigned char* encoded = nullptr;
        int length = 0;
        if (table_.proto_process_output) {
            if (table_.proto_process_output(record(), data, size, &encoded, &length) < 0)
                return CONN_ERROR_PROTOCOL;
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
        const int result = ConnPort::Send(&piece, 1, to);
        if (result >= CONN_ERROR_INIT) return conn_traced("ConnProtocol::Send(&temp,1,0,addr)", result);
        if (!in_use()) return CONN_PORT_GONE;
    }
    return CONN_SUCCESS;
}

}  // namespace quorvane
