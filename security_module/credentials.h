// What a configuration says about TLS, loaded once: certificate and key, whom to believe, versions and
// ciphers. A server's connections share it.
#pragma once

#include <string>

#include "connection/security/security_module.h"
#include "security_module/openssl.h"

namespace quorvane {

class Credentials {
public:
    // Nothing when a file can't be read or a wish can't be met; the log says which.
    static std::shared_ptr<const Credentials> load(const CONN_SC_CONFIG& config);

    // A new connection in the role of a client of `host`, or of a server; nothing as above.
    Owned<SSL> client(const char* host) const;
    Owned<SSL> server() const;

private:
    bool load_certificate(const CONN_SC_CONFIG& config);
    bool load_trust(const CONN_SC_CONFIG& config);
    bool choose_protocol(const CONN_SC_CONFIG& config);

    Owned<SSL_CTX> context_;
    int policy_ = 0;
    bool has_certificate_ = false;
    bool verifies_ = false;      // knows whom to believe
    bool asks_clients_ = false;  // for a certificate
};

}  // namespace quorvane
