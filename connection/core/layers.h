// The layers between the connection port and the transport, as the assembly of a connection asks for them.
// Each function stands beside its layer.
#pragma once

#include <memory>
#include <optional>

#include "connection/core/port.h"

namespace quorvane {

// framing/: the layer that tells messages apart; null: bytes are taken as they come. Nothing: connections of
// this kind can't have that protocol.
enum class ProtocolUse {
    new_connection = 1,
    open_connection = 2,  // in the place of another protocol
    descriptor = 4,       // of the application; never has a layer
};
std::optional<std::unique_ptr<ConnProtocol>> make_protocol(int protoid, protocol* table, ProtocolUse use);

// security/: the TLS layer, configured from the section "transport" of a connection's properties, which may
// be gone afterwards. Whoever asks has seen to it that "tls" is "1".
std::unique_ptr<ConnPort> make_secure_channel(xkv_list_tag* properties);
// Puts a TLS layer, which is already in its place, to work
// on an open connection; `flags` not 0: as its server.
int start_secure_channel(ConnPort& channel, int flags, const void* data, size_t size);

// proxy/: connects through a SOCKS 5 proxy at this address.
std::unique_ptr<ConnPort> make_socks_proxy(const CONN_ADDRESS& proxy);

}  // namespace quorvane
