/*
 * Makes a deep copy of the certificate details of both ends, so that they can be read after the
 * module's own structures are gone. The strings and extension values go into a deque, whose
 * elements stay in place as it grows, and the copied records point there. The object can't be
 * copied, because its pointers lead into itself.
 */
#include "connection/security/certificate_copies.h"

using namespace quorvane;

CertificateCopies::CertificateCopies(const _CONN_SECURE_CONNECTION_INFO& of)
    : info_{copy(of.rCertInfo, remote_), copy(of.lCertInfo, local_)} {}

const char* CertificateCopies::keep(const char* text) {
    return text ? bytes_.emplace_back(text).c_str() : nullptr;
}

const _CONN_CERT_INFO* CertificateCopies::copy(const _CONN_CERT_INFO* certificate, Copy& to) {
    if (!certificate) return nullptr;
    to.info = *certificate;
    to.info.subject = keep(certificate->subject);
    to.info.issuer = keep(certificate->issuer);
    // Until the loop below replaces them, the copied entries still point to the module's memory.
    if (certificate->extensions)
        to.extensions.assign(certificate->extensions, certificate->extensions + certificate->nExtensions);
    for (_CONN_CERT_EXTENSION& each : to.extensions) {
        each.id = keep(each.id);
        if (!each.value) continue;
        // Values are copied by their size rather than up to a zero byte, since they may contain
        // zeros.
        const auto* value = reinterpret_cast<const char*>(each.value);
        each.value = reinterpret_cast<const unsigned char*>(
            bytes_.emplace_back(value, static_cast<size_t>(each.size)).data());
    }
    to.info.extensions = to.extensions.data();
    return &to.info;
}
