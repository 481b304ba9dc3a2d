// What a configuration says about TLS, loaded once: certificate and key, whom to believe, versions and
// ciphers. All its connections share it.
#pragma once

#include <compare>
#include <string>

#include "connection/security/security_module.h"
#include "security_module/openssl.h"

namespace quorvane {

// A copy of what the library wants. An empty text: nothing is wanted.
struct TlsWishes {
    explicit TlsWishes(const CONN_SC_CONFIG& config);
    auto operator<=>(const TlsWishes&) const = default;

    std::string certificate, certificate_key;  // in one file, if that is all that is named
    std::string trusted_ca, crl;               // files or folders
    std::string ciphers;
    int policy;
    int proto;
    bool asks_clients;  // for a certificate
};

class Credentials {
public:
    explicit Credentials(const TlsWishes& wishes);

    // Why they can't be used: a file can't be read or a wish can't be met. Empty: they can.
    const std::string& fault() const { return fault_; }

    // A new connection in the role of a client of `host`, or of a server. Nothing when their wishes rule that
    // out; the log says why.
    Owned<SSL> client(const char* host) const;
    Owned<SSL> server() const;

    std::string expired() const;  // the day on which the certificate did, else empty

private:
    bool choose_protocol(const TlsWishes& wishes);
    bool choose_ciphers(const std::string& ciphers);
    bool load_certificate(const TlsWishes& wishes);
    bool load_trust(const TlsWishes& wishes);
    bool refuse(const char* what, const std::string& value);

    Owned<SSL_CTX> context_;
    std::string fault_;
    const int policy_;
    const bool asks_clients_;
    bool has_certificate_ = false;
    bool verifies_ = false;  // knows whom to believe
};

}  // namespace quorvane
