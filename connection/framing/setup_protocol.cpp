#include "connection/framing/setup_protocol.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "connection/core/connection_port.h"
#include "connection/framing/addp_protocol.h"

namespace quorvane {

int ConnSetupProtocol::take_input(const void* data, size_t size, const CONN_ADDRESS*) {
    const size_t taken = std::min(size, header_.size() - header_size_);
    memcpy(header_.data() + header_size_, data, taken);
    header_size_ += taken;
    if (header_size_ < header_.size()) return CONN_SUCCESS;

    switch (conn_detect_protocol(header_.data(), static_cast<int>(header_.size()))) {
        case CONN_PROTO_SIMPLE:
        case CONN_PROTO_ADDP:
            return SetupProtocol(static_cast<const uint8_t*>(data) + taken, size - taken);
        case CONN_PROTO_HELLO:
            SayHello();
            return CONN_SUCCESS;  // and again whenever more comes
        case CONN_PROTO_STAT:
            return CONN_SUCCESS;
        case CONN_PROTO_KPL:
            break;
        default:
            conn_dump("wrong protocol", header_.data(), static_cast<int>(header_.size()));
    }
    RaiseException(CONN_ERROR_PROTOCOL, 0, nullptr);
    return CONN_ERROR_PROTOCOL;
}

// ADDP serves both kinds of clients: it keeps silent until one speaks ADDP. This layer is history afterwards.
int ConnSetupProtocol::SetupProtocol(const void* rest, size_t rest_size) {
    auto layer = std::make_unique<ConnADDPProtocol>();
    ConnADDPProtocol& speaks = *layer;
    connection().ChangeProtocol(std::move(layer));
    const int result = speaks.HandleInput(header_.data(), header_.size(), nullptr);
    return result == CONN_SUCCESS && rest_size ? speaks.HandleInput(rest, rest_size, nullptr) : result;
}

void ConnSetupProtocol::SayHello() {
    if (!peer_reads()) return;
    const char* description = connection().record.server_description;
    const std::string hello = std::string(commonlib_get_version_info()) + "\naddp\n-\n" +
                              (description ? description : "?") + "\n\n";
    const _CBUFFER buffer = {hello.data(), hello.size()};
    ConnPort::Send(&buffer, 1, nullptr);
}

}  // namespace quorvane
