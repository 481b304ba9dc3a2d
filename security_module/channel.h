// The TLS of one connection, between two places in memory: where the bytes of the peer lie, and where those
// for the peer are collected until the present step is done.
#pragma once

#include <atomic>
#include <string_view>
#include <vector>

#include "connection/security/security_module.h"
#include "security_module/credential_files.h"

namespace quorvane {

class Channel final : public ISChannel {
public:
    Channel(ISecuredConnection& connection, std::shared_ptr<CredentialFiles> files,
            std::shared_ptr<const Credentials> credentials)
        : connection_(connection), files_(std::move(files)), credentials_(std::move(credentials)) {}

    int AddRef() override { return ++references_; }
    int Release() override;
    int HandleConnect(int port, const char* host) override;
    int HandleAccept(int port, const char* host) override;
    int Send(const void* bytes, int count) override;
    int HandleInput(const void* bytes, int count, void* cookie) override;
    int Reserved6() override { return 0; }
    int Reserved7() override { return 0; }
    int Listen(int port, const char* host) override;

    // Of a server: what the connections that it accepts are given.
    const std::shared_ptr<CredentialFiles>& files() const { return files_; }

private:
    int begin(Owned<SSL> ssl, int port, const char* host);
    int take_input(void* cookie);
    int shake_hands();
    int deliver(void* cookie);
    int write_produced();
    int fail(int ssl_error);

    // What OpenSSL reads from and writes to.
    static BIO* make_bio(Channel& channel);
    static int read(BIO* bio, char* to, int most);
    static int write(BIO* bio, const char* bytes, int count);

    ISecuredConnection& connection_;
    const std::shared_ptr<CredentialFiles> files_;
    const std::shared_ptr<const Credentials> credentials_;
    std::atomic<int> references_ = 1;
    Owned<SSL> ssl_;
    // What OpenSSL has not read yet: of the present input, and of more that came from within its delivery, as
    // from programs with an older connection library.
    std::vector<std::string_view> from_peer_;
    std::vector<char> to_peer_;
    int port_ = -1;  // for log lines
    enum { idle, handshake, open, failed } state_ = idle;
};

}  // namespace quorvane
