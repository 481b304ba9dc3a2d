// The TLS layer: carries bytes between the connection and its channel in the security module, which does the
// TLS.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "connection/security/certificate_copies.h"
#include "connection/security/security_module.h"
#include "connection/transport/fd_port.h"
#include "connection/transport/handshake_port.h"

namespace quorvane {

// What the section "transport" of a connection's properties says about TLS.
struct SecuritySettings {
    explicit SecuritySettings(xkv_list_tag* properties);
    CONN_SC_CONFIG for_module(ISChannel* parent) const;  // points into this object

    std::string certificate, certificate_key, trusted_ca, crl, ciphers;
    int policy = 0;
    int proto = SC_PROTO_DEFAULT;
    bool asks_clients = true;
};

class ConnSecureChannel final : public HandshakePort, private ISecuredConnection, private Protector {
public:
    explicit ConnSecureChannel(std::shared_ptr<const SecuritySettings> settings)
        : settings_(std::move(settings)) {}

    const char* GetName() const override { return "SChannel"; }
    int Listen(const CONN_ADDRESS& address, int backlog, int flags) override;
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int Control(int command, void* arg, int size) override;
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;
    void HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) override;  // protected bytes
    std::unique_ptr<ConnPort> Clone() const override;

    // On an open connection. As a client, `data` is the first that goes out protected.
    int HandleUpgrade(bool as_server, const void* data, size_t size);

private:
    struct Release {
        void operator()(ISChannel* channel) const { channel->Release(); }
    };
    using Channel = std::unique_ptr<ISChannel, Release>;

    int Write(const void* bytes, int count) override;
    int HandleInput(const void* bytes, int count, void* cookie) override;  // readable bytes
    int OnConnected(const _CONN_SECURE_CONNECTION_INFO* info) override;
    int OnException(const SCHANNEL_ERROR_INFO* info) override;

    int protect(const void* bytes, size_t size) override;
    void take_leave() override { channel_->Send(nullptr, 0); }
    int Init();
    int begin(Handshake role);
    std::string peer_host() const;
    void take_input();
    void tell();
    void tell_established(const _CONN_SECURE_CONNECTION_INFO* info);
    void LogCertInfo(const _CONN_SECURE_CONNECTION_INFO& info) const;

    std::shared_ptr<const SecuritySettings> settings_;
    Channel channel_;  // null until the connection needs it
    Channel parent_;   // of an accepted connection: the server's
    bool upgrade_ = false;
    bool is_heard_ = false;  // something has come from the peer
    std::unique_ptr<CertificateCopies> established_;  // has yet to be told, before the input
    std::vector<uint8_t> first_data_;
    std::string_view input_;  // protected, as far as the module hasn't had it
};

}  // namespace quorvane
