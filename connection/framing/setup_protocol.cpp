/*
 * Collects a client's first 4 bytes, has conn_detect_protocol judge them, and then hands over to a
 * ConnADDPProtocol, greets the client, waits or raises a protocol error. What has come so far
 * stays in input_, so the layer that takes over can be given the stream from its first byte.
 */
#include "connection/framing/setup_protocol.h"

#include <algorithm>
#include <string>

#include "connection/core/connection_port.h"
#include "connection/framing/addp_protocol.h"

namespace quorvane {

void ConnSetupProtocol::take_input(const void* data, size_t size) {
    const auto* bytes = static_cast<const char*>(data);
    // Until the reader is known only the header is kept: with 3 bytes held and 10 arriving, 1 is
    // taken. Once 4 are held, 0 are taken and the same header is judged again.
    const size_t taken = std::min(size, header_size - input_.size());
    input_.append(bytes, taken);
    if (input_.size() < header_size) return;

    switch (conn_detect_protocol(input_.data(), header_size)) {
        case CONN_PROTO_SIMPLE:
        case CONN_PROTO_ADDP:
            input_.append(bytes + taken, size - taken);
            return SetupProtocol();
        case CONN_PROTO_HELLO:
            return SayHello();  // and again whenever more comes
        case CONN_PROTO_STAT:
            return;
        case CONN_PROTO_KPL:
            break;
        default:
            conn_dump("wrong protocol", input_.data(), header_size);
    }
    RaiseException(CONN_ERROR_PROTOCOL, 0, nullptr);
}

// ADDP serves both kinds of clients: it keeps silent until one speaks ADDP. This layer is history afterwards.
void ConnSetupProtocol::SetupProtocol() {
    auto layer = std::make_unique<ConnADDPProtocol>();
    ConnADDPProtocol& speaks = *layer;
    connection().ChangeProtocol(std::move(layer));
    // The pointer was moved away above, so only the reference still reaches the new layer.
    speaks.HandleInput(input_.data(), input_.size(), nullptr);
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
