// Reaches the target of a client connection through a SOCKS 5 proxy, without authentication, and then stands
// aside.
#pragma once

#include "connection/proxy/socks_reply.h"
#include "connection/transport/handshake_port.h"

namespace quorvane {

class ConnSocksProxy final : public HandshakePort {
public:
    explicit ConnSocksProxy(const CONN_ADDRESS& proxy) : proxy_(proxy) {}

    const char* GetName() const override { return "SockProxy"; }
    int Connect(const CONN_ADDRINFO& target, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;
    void HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) override;
    std::unique_ptr<ConnPort> Clone() const override { return std::make_unique<ConnSocksProxy>(proxy_); }

private:
    int request_method();
    int request_connect();
    void refused();

    const CONN_ADDRESS proxy_;
    CONN_ADDRESS addresses_[2] = {};  // local, and the proxy's
    sockaddr_in target_ = {};
    SocksReply reply_{SocksReply::Kind::method};  // the one that is awaited
    bool method_agreed_ = false;
};

}  // namespace quorvane
