#include "security_module/credentials.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <algorithm>
#include <cctype>
#include <cstring>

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

bool is_address(const char* host) {
    in6_addr address;
    return inet_pton(AF_INET, host, &address) == 1 || inet_pton(AF_INET6, host, &address) == 1;
}

bool refuse(const char* what, const char* value) {
    log_failure("Security module: %s '%s': %s\n", what, value, take_openssl_error().c_str());
    return false;
}

// OpenSSL passes over names that it doesn't know as long as it knows others, so each is tried by itself.
bool choose_ciphers(SSL_CTX* context, const std::string& ciphers) {
    for (size_t begin = 0, end; begin < ciphers.size(); begin = end + 1) {
        end = std::min(ciphers.find_first_of(":, ", begin), ciphers.size());
        const std::string name = ciphers.substr(begin, end - begin);
        if (!name.empty() && isalnum(static_cast<unsigned char>(name[0])) &&
            !SSL_CTX_set_cipher_list(context, name.c_str()))
            return refuse("cipher", name.c_str());
    }
    // Without a certificate anybody would pass, whatever is to be checked of it.
    return SSL_CTX_set_cipher_list(context, (ciphers + ":!aNULL").c_str()) ||
           refuse("cipher list", ciphers.c_str());
}

}  // namespace

std::shared_ptr<const Credentials> Credentials::load(const CONN_SC_CONFIG& config) {
    ERR_clear_error();
    auto loaded = std::make_shared<Credentials>();
    loaded->context_.reset(SSL_CTX_new(TLS_method()));
    loaded->policy_ = config.policy;
    loaded->asks_clients_ = config.nClientAuth != 0;
    if (!loaded->context_ || !loaded->choose_protocol(config) || !loaded->load_certificate(config) ||
        !loaded->load_trust(config))
        return nullptr;

    // Connections live long: no session is ever taken up again.
    SSL_CTX* context = loaded->context_.get();
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_TICKET);
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_num_tickets(context, 0);
    return loaded;
}

bool Credentials::choose_protocol(const CONN_SC_CONFIG& config) {
    SSL_CTX* context = context_.get();
    int lowest = TLS1_2_VERSION, highest = 0;
    switch (config.proto) {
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
            log_failure("Security module: protocol %d is not supported\n", config.proto);
            return false;
    }
    // The old versions rest on hashes that OpenSSL allows at this level only.
    if (lowest < TLS1_2_VERSION) SSL_CTX_set_security_level(context, 0);
    if (!SSL_CTX_set_min_proto_version(context, lowest) || !SSL_CTX_set_max_proto_version(context, highest))
        return refuse("protocol version", std::to_string(lowest).c_str());

    for (int i = 0; i < config.nAttrs; i++) {
        const _CONN_CERT_ATTR& attribute = config.attr[i];
        if (!strcmp(attribute.name, "cipher") && !choose_ciphers(context, attribute.value)) return false;
    }
    return true;
}

bool Credentials::load_certificate(const CONN_SC_CONFIG& config) {
    if (!given(config.certificate)) return true;
    SSL_CTX* context = context_.get();
    // A key behind a pass phrase fails: nobody is there to be asked.
    SSL_CTX_set_default_passwd_cb(context, [](char*, int, int, void*) { return -1; });
    const char* key = given(config.certificate_key) ? config.certificate_key : config.certificate;
    if (SSL_CTX_use_certificate_chain_file(context, config.certificate) != 1)
        return refuse("certificate", config.certificate);
    if (SSL_CTX_use_PrivateKey_file(context, key, SSL_FILETYPE_PEM) != 1)
        return refuse("certificate key", key);
    return has_certificate_ = true;
}

bool Credentials::load_trust(const CONN_SC_CONFIG& config) {
    if (!given(config.trusted_ca)) return true;
    SSL_CTX* context = context_.get();
    if (is_folder(config.trusted_ca)) {
        if (!SSL_CTX_load_verify_dir(context, config.trusted_ca))
            return refuse("trusted CA", config.trusted_ca);
    } else {
        if (!SSL_CTX_load_verify_file(context, config.trusted_ca))
            return refuse("trusted CA", config.trusted_ca);
        SSL_CTX_set_client_CA_list(context, SSL_load_client_CA_file(config.trusted_ca));
    }
    verifies_ = true;

    if (given(config.crl)) {
        X509_STORE* store = SSL_CTX_get_cert_store(context);
        if (!X509_STORE_load_locations(store, is_folder(config.crl) ? nullptr : config.crl,
                                       is_folder(config.crl) ? config.crl : nullptr))
            return refuse("revocation list", config.crl);
        X509_STORE_set_flags(store, X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
    }
    return true;
}

Owned<SSL> Credentials::client(const char* host) const {
    Owned<SSL> ssl(SSL_new(context_.get()));
    if (!ssl) return nullptr;
    SSL_set_connect_state(ssl.get());
    SSL_set_verify(ssl.get(), verifies_ ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
    if (given(host) && !is_address(host)) SSL_set_tlsext_host_name(ssl.get(), host);

    if (policy_ & SC_POLICY_TARGET_NAME) {
        X509_VERIFY_PARAM* rules = SSL_get0_param(ssl.get());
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
    int verify = SSL_VERIFY_NONE;
    if (requires_certificate)
        verify = SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT;
    else if (asks_clients_ && verifies_)
        verify = SSL_VERIFY_PEER;
    SSL_set_verify(ssl.get(), verify, nullptr);
    return ssl;
}

}  // namespace quorvane
