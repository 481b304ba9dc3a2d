// A certificate as the library wants to read it. It points into this object and the certificate.
#pragma once

#include <deque>
#include <vector>

#include "connection/security/security_module.h"
#include "security_module/openssl.h"

namespace quorvane {

class CertificateInfo {
public:
    explicit CertificateInfo(X509* certificate);  // which may be null
    const _CONN_CERT_INFO* get() const { return info_.subject ? &info_ : nullptr; }

private:
    std::string subject_, issuer_;
    std::deque<std::string> extension_ids_;
    std::vector<_CONN_CERT_EXTENSION> extensions_;
    _CONN_CERT_INFO info_ = {};
};

}  // namespace quorvane
