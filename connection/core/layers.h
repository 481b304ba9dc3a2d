// The layers between the connection port and the transport, as the assembly of a connection asks for them.
// Each function stands beside its layer.
#pragma once

#include <memory>

#include "connection/core/port.h"

namespace quorvane {

// framing/: the layer for CONN_PROTO_DEFAULT, SIMPLE, ADDP,
// SETUP, or EXT with its table. Nothing for the others.
std::unique_ptr<ConnProtocol> make_protocol(int protoid, protocol* table);

// security/: the TLS layer, configured from the section "transport" of a connection's properties, which may
// be gone afterwards. Whoever asks has seen to it that "tls" is "1".
std::unique_ptr<ConnPort> make_secure_channel(xkv_list_tag* properties);
// Puts a TLS layer, which is already in its place, to work
// on an open connection; `flags` not 0: as its server.
int start_secure_channel(ConnPort& channel, int flags, const void* data, size_t size);

// proxy/: connects through a SOCKS 5 proxy at this address.
std::unique_ptr<ConnPort> make_socks_proxy(const CONN_ADDRESS& proxy);

}  // namespace quorvane
