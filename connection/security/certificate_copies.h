// What a TLS connection knows of its two ends, for a callback that comes later than the module's call.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "connection/security/security_module.h"

namespace quorvane {

class CertificateCopies {
public:
    explicit CertificateCopies(const _CONN_SECURE_CONNECTION_INFO& of);
    CertificateCopies(const CertificateCopies&) = delete;
    CertificateCopies& operator=(const CertificateCopies&) = delete;
    const _CONN_SECURE_CONNECTION_INFO* get() const { return &info_; }

private:
    struct Copy {
        _CONN_CERT_INFO info;
        std::vector<_CONN_CERT_EXTENSION> extensions;
    };
    const _CONN_CERT_INFO* copy(const _CONN_CERT_INFO* certificate, Copy& to);
    const char* keep(const char* text);  // null stays null

    std::deque<std::string> bytes_;  // what the records point to
    Copy remote_{}, local_{};
    _CONN_SECURE_CONNECTION_INFO info_;
};

}  // namespace quorvane
