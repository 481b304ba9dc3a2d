/*
 * Turns a set of TLS wishes into one OpenSSL context and makes the connections of clients and
 * servers from it. The constructor settles protocol and ciphers, then the certificate, then trust,
 * and stops at the first step that fails, whose text stays as the fault. On the way two flags are
 * set, that there is a certificate and that there is somebody to believe. They decide later what a
 * connection checks and whether it may exist at all. Making connections changes none of these
 * members, so one object serves many.
 */
#include "security_module/credentials.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <ctime>

#include "security_module/log.h"

namespace quorvane {

namespace {

bool given(const char* text) {
    return text && *text;
}

bool is_folder(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

// The buffer has the 16 bytes of the longer family, of which an IPv4 address fills 4. A name such
// as 'localhost' parses as neither.
bool is_address(const char* host) {
    in6_addr address;
    return inet_pton(AF_INET, host, &address) == 1 || inet_pton(AF_INET6, host, &address) == 1;
}

}  // namespace

// Null pointers become empty texts, so that wishes compare by content. If 'cipher' is named more
// than once, the last one counts.
TlsWishes::TlsWishes(const CONN_SC_CONFIG& config)
    : policy(config.policy), proto(config.proto), asks_clients(config.nClientAuth != 0) {
    const auto text = [](const char* value) { return value ? value : ""; };
    certificate = text(config.certificate);
    certificate_key = text(config.certificate_key);
    trusted_ca = text(config.trusted_ca);
    crl = text(config.crl);
    for (int i = 0; i < config.nAttrs; i++)
        if (!strcmp(config.attr[i].name, "cipher")) ciphers = config.attr[i].value;
}

Credentials::Credentials(const TlsWishes& wishes)
    : policy_(wishes.policy), asks_clients_(wishes.asks_clients) {
    // The oldest error is the one that gets reported, so what earlier calls in this thread left
    // behind would pass for the reason of a fault here.
    ERR_clear_error();
    context_.reset(SSL_CTX_new(TLS_method()));
    SSL_CTX* const context = context_.get();
    if (!context) {
        refuse("protocol", "TLS");
        return;
    }
    // Protocol and ciphers come first because they may lower the security level, against which
    // OpenSSL measures a certificate as it is loaded.
    if (!choose_protocol(wishes) || !load_certificate(wishes) || !load_trust(wishes)) return;

    // Connections live long: no session is ever taken up again.
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_TICKET);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    // In TLS 1.3 the option against tickets still leaves stateful ones, which a server would send
    // after the handshake. Zero ends those, too.
    SSL_CTX_set_num_tickets(context, 0);
}

// Gives false, so that a step can return it directly.
bool Credentials::refuse(const char* what, const std::string& value) {
    fault_ = std::string(what) + " '" + value + "': " + take_openssl_error();
    return false;
}

bool Credentials::choose_protocol(const TlsWishes& wishes) {
    SSL_CTX* context = context_.get();
    // A highest version of 0 means the newest that OpenSSL has. So the default is 1.2 and above,
    // TLSv12 is 1.2 alone, and TLSv11 pins both ends to 1.1.
    int lowest = TLS1_2_VERSION, highest = 0;
    switch (wishes.proto) {
        case SC_PROTO_DEFAULT:
        case SC_PROTO_SSLv23:
            break;
        case SC_PROTO_TLSv1:
            lowest = highest = TLS1_VERSION;
            break;
        case SC_PROTO_TLSv11:
            lowest = highest = TLS1_1_VERSION;
            break;
        case SC_PROTO_TLSv12:
            highest = TLS1_2_VERSION;
            break;
        default:
            fault_ = "protocol " + std::to_string(wishes.proto) + " is not supported";
            return false;
    }
    // The old versions rest on hashes that OpenSSL allows at this level only.
    if (lowest < TLS1_2_VERSION) SSL_CTX_set_security_level(context, 0);
    if (!SSL_CTX_set_min_proto_version(context, lowest) || !SSL_CTX_set_max_proto_version(context, highest))
        return refuse("protocol version", std::to_string(lowest));
    return wishes.ciphers.empty() || choose_ciphers(wishes.ciphers);
}

// OpenSSL passes over names that it doesn't know as long as it knows others, so each is tried by itself.
bool Credentials::choose_ciphers(const std::string& ciphers) {
    SSL_CTX* context = context_.get();
    // 'HIGH:NONESUCH' gives 'HIGH', which is taken, then 'NONESUCH', which is refused by its name.
    // Pieces that begin with a sign, such as '!MD5', mean something only within the whole list and
    // are passed over. Each trial replaces the list of the context, so the whole one has to be set
    // last.
    for (size_t begin = 0, end; begin < ciphers.size(); begin = end + 1) {
        // After the last separator the search gives npos, which becomes the end of the text.
        end = std::min(ciphers.find_first_of(":, ", begin), ciphers.size());
        const std::string name = ciphers.substr(begin, end - begin);
        if (!name.empty() && isalnum(static_cast<unsigned char>(name[0])) &&
            !SSL_CTX_set_cipher_list(context, name.c_str()))
            return refuse("cipher", name);
    }
    // Without a certificate anybody would pass, whatever is to be checked of it.
    return SSL_CTX_set_cipher_list(context, (ciphers + ":!aNULL").c_str()) || refuse("cipher list", ciphers);
}

bool Credentials::load_certificate(const TlsWishes& wishes) {
    if (wishes.certificate.empty()) return true;
    SSL_CTX* context = context_.get();
    // A key behind a pass phrase fails: nobody is there to be asked.
    SSL_CTX_set_default_passwd_cb(context, [](char*, int, int, void*) { return -1; });
    const std::string& key = wishes.certificate_key.empty() ? wishes.certificate : wishes.certificate_key;
    if (SSL_CTX_use_certificate_chain_file(context, wishes.certificate.c_str()) != 1)
        return refuse("certificate", wishes.certificate);
    // A key of another kind than the certificate's is taken, and then missed by every client.
    if (SSL_CTX_use_PrivateKey_file(context, key.c_str(), SSL_FILETYPE_PEM) != 1 ||
        SSL_CTX_check_private_key(context) != 1)
        return refuse("certificate key", key);
    // Set only once the key has been matched, as server() relies on it.
    return has_certificate_ = true;
}

bool Credentials::load_trust(const TlsWishes& wishes) {
    if (wishes.trusted_ca.empty()) return true;
    SSL_CTX* context = context_.get();
    const char* const trusted = wishes.trusted_ca.c_str();
    if (is_folder(trusted)) {
        if (!SSL_CTX_load_verify_dir(context, trusted)) return refuse("trusted CA", trusted);
    } else {
        if (!SSL_CTX_load_verify_file(context, trusted)) return refuse("trusted CA", trusted);
        // Tells clients whose certificates are welcome. The context takes over the list. With a
        // folder no names are sent.
        SSL_CTX_set_client_CA_list(context, SSL_load_client_CA_file(trusted));
    }
    // From here on client() checks its peer. Without trusted CAs this isn't reached, and a
    // revocation list isn't read.
    verifies_ = true;
    X509_STORE* const store = SSL_CTX_get_cert_store(context);
    if (wishes.crl.empty()) {
        X509_STORE_set_flags(store, X509_V_FLAG_PARTIAL_CHAIN);  // nobody has to sign for whom it names
    } else {  // but a chain that ended there would lack the issuer of a list
        const char* const revoked = wishes.crl.c_str();
        // Just one of the two arguments is set. With the flags below, each issuer in the chain
        // needs a list, not just that of the last certificate.
        if (!X509_STORE_load_locations(store, is_folder(revoked) ? nullptr : revoked,
                                       is_folder(revoked) ? revoked : nullptr))
            return refuse("revocation list", revoked);
        X509_STORE_set_flags(store, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
    }
    return true;
}

std::string Credentials::expired() const {
    const X509* certificate = SSL_CTX_get0_certificate(context_.get());
    tm end = {};
    // The comparison gives -1 for a time that has passed, 1 for one to come and 0 for one that
    // can't be read, so the last two both count as not expired.
    if (!certificate || X509_cmp_current_time(X509_get0_notAfter(certificate)) >= 0 ||
        !ASN1_TIME_to_tm(X509_get0_notAfter(certificate), &end))
        return "";
    char day[20];
    strftime(day, sizeof day, "%Y-%m-%d", &end);
    return day;
}

Owned<SSL> Credentials::client(const char* host) const {
    Owned<SSL> ssl(SSL_new(context_.get()));
    if (!ssl) return nullptr;
    SSL_set_connect_state(ssl.get());
    SSL_set_verify(ssl.get(), verifies_ ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
    // The name tells a server with several certificates which one to show. TLS has no place for an
    // address there.
    if (given(host) && !is_address(host)) SSL_set_tlsext_host_name(ssl.get(), host);

    if (policy_ & SC_POLICY_TARGET_NAME) {
        X509_VERIFY_PARAM* rules = SSL_get0_param(ssl.get());
        // The zero is a length and lets OpenSSL measure the text itself. If it rejects the name,
        // the connection is denied just as without one.
        const bool checked = verifies_ && given(host) &&
                             (is_address(host) ? X509_VERIFY_PARAM_set1_ip_asc(rules, host)
                                               : X509_VERIFY_PARAM_set1_host(rules, host, 0));
        if (!checked) {
            log_failure("Security module: the certificate of '%s' can't be checked without %s\n",
                        host ? host : "", verifies_ ? "the host's name" : "trusted CAs");
            return nullptr;
        }
    }
    return ssl;
}

Owned<SSL> Credentials::server() const {
    const bool requires_certificate = policy_ & SC_POLICY_MUTUAL;
    if (!has_certificate_ || (requires_certificate && !verifies_)) {
        log_failure("Security module: a server needs %s\n",
                    has_certificate_ ? "trusted CAs for mutual TLS" : "a certificate");
        return nullptr;
    }
    Owned<SSL> ssl(SSL_new(context_.get()));
    if (!ssl) return nullptr;
    SSL_set_accept_state(ssl.get());
    // Mutual TLS turns away a client without a certificate. When one is merely asked for, a client
    // may come without, but what it shows has to pass.
    int verify = SSL_VERIFY_NONE;
    if (requires_certificate)
        verify = SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT;
    else if (asks_clients_ && verifies_)
        verify = SSL_VERIFY_PEER;
    SSL_set_verify(ssl.get(), verify, nullptr);
    return ssl;
}

}  // namespace quorvane
