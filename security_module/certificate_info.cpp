/*
 * Lays out a certificate's names, validity and extensions as the plain structure of pointers that
 * the connection library reads. The strings and the list are complete before info_ takes their
 * addresses, and must not change afterwards. Without a certificate the subject stays null, which
 * is how get() knows to return null.
 */
#include "security_module/certificate_info.h"

#include <algorithm>
#include <climits>
#include <ctime>

namespace quorvane {

namespace {

std::string text(const X509_NAME* name) {
    // Without a buffer, OpenSSL allocates the line, so it must be freed here.
    char* line = X509_NAME_oneline(name, nullptr, 0);
    const std::string copy = line ? line : "";
    OPENSSL_free(line);
    return copy;
}

// The last second that a long holds stands for all later ones.
long seconds(const ASN1_TIME* time) {
    tm parts = {};
    return ASN1_TIME_to_tm(time, &parts) ? static_cast<long>(std::min<time_t>(timegm(&parts), LONG_MAX)) : 0;
}

}  // namespace

CertificateInfo::CertificateInfo(X509* certificate) {
    if (!certificate) return;
    subject_ = text(X509_get_subject_name(certificate));
    issuer_ = text(X509_get_issuer_name(certificate));
    for (int i = 0; i < X509_get_ext_count(certificate); i++) {
        X509_EXTENSION* extension = X509_get_ext(certificate, i);
        char id[80] = "";
        OBJ_obj2txt(id, sizeof id, X509_EXTENSION_get_object(extension), 0);
        const ASN1_OCTET_STRING* value = X509_EXTENSION_get_data(extension);
        // A deque leaves its strings in place as it grows. In a vector, short ones would move and
        // leave earlier c_str() pointers dangling.
        extensions_.push_back({extension_ids_.emplace_back(id).c_str(), ASN1_STRING_length(value),
                               ASN1_STRING_get0_data(value)});
    }
    info_ = {subject_.c_str(),
             issuer_.c_str(),
             seconds(X509_get0_notBefore(certificate)),
             seconds(X509_get0_notAfter(certificate)),
             static_cast<int>(extensions_.size()),
             extensions_.data()};
}

}  // namespace quorvane
