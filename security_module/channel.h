// The TLS of one connection, between two buffers in memory: what comes from the peer is put into one, and
// what TLS has for the peer is taken from the other after each step.
#pragma once

#include <atomic>

#include "connection/security/security_module.h"
#include "security_module/credentials.h"

namespace quorvane {

class Channel final : public ISChannel {
public:
    Channel(ISecuredConnection& connection, std::shared_ptr<const Credentials> credentials)
        : connection_(connection), credentials_(std::move(credentials)) {}

    int AddRef() override { return ++references_; }
    int Release() override;
    int HandleConnect(int port, const char* host) override;
    int HandleAccept(int port, const char* host) override;
    int Send(const void* bytes, int count) override;
    int HandleInput(const void* bytes, int count, void* cookie) override;
    int Reserved6() override { return 0; }
    int Reserved7() override { return 0; }
    int Listen(int port, const char* host) override;

    const std::shared_ptr<const Credentials>& credentials() const { return credentials_; }

private:
    int begin(Owned<SSL> ssl, int port, const char* host);
    int shake_hands();
    int deliver(void* cookie);
    int write_produced();
    int fail(int ssl_error);

    ISecuredConnection& connection_;
    const std::shared_ptr<const Credentials> credentials_;
    std::atomic<int> references_ = 1;
    Owned<SSL> ssl_;
    BIO* from_peer_ = nullptr;  // both belong to ssl_
    BIO* to_peer_ = nullptr;
    int port_ = -1;  // for log lines
    enum { idle, handshake, open, failed } state_ = idle;
};

}  // namespace quorvane
