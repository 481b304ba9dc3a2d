#include "security_module/channel.h"

#include <algorithm>
#include <vector>

#include "connection/results.h"
#include "security_module/certificate_info.h"
#include "security_module/log.h"

namespace quorvane {

namespace {
constexpr int record_size = 16384;  // of readable bytes, at most
}

int Channel::Release() {
    const int left = --references_;
    if (left == 0) delete this;
    return left;
}

int Channel::Listen(int port, const char* host) {
    log_detail("Security module: %d listens as '%s'\n", port, host);
    return credentials_->server() ? CONN_SUCCESS : CONN_ERROR_SECURITY;
}

int Channel::HandleConnect(int port, const char* host) {
    return begin(credentials_->client(host), port, host);
}

int Channel::HandleAccept(int port, const char* host) {
    return begin(credentials_->server(), port, host);
}

int Channel::begin(Owned<SSL> ssl, int port, const char* host) {
    if (state_ != idle) return CONN_ERROR_STATE;
    port_ = port;
    from_peer_ = BIO_new(BIO_s_mem());
    to_peer_ = BIO_new(BIO_s_mem());
    if (!ssl || !from_peer_ || !to_peer_) {
        BIO_free(from_peer_);
        BIO_free(to_peer_);
        state_ = failed;
        return CONN_ERROR_SECURITY;
    }
    log_detail("Security module: %d begins the handshake with '%s'\n", port, host);
    ssl_ = std::move(ssl);
    SSL_set_bio(ssl_.get(), from_peer_, to_peer_);
    state_ = handshake;
    return shake_hands();
}

int Channel::HandleInput(const void* bytes, int count, void* cookie) {
    if (state_ != handshake && state_ != open) return CONN_ERROR_SECURITY;
    if (BIO_write(from_peer_, bytes, count) != count) return fail(SSL_ERROR_SYSCALL);
    if (state_ == handshake) {
        const int result = shake_hands();
        if (result >= CONN_ERROR_INIT) return result;
    }
    return state_ == open ? deliver(cookie) : CONN_SUCCESS;
}

int Channel::Send(const void* bytes, int count) {
    constexpr int longest = 1 << 30;
    if (state_ != open) return CONN_ERROR_STATE;
    if (count > longest) return CONN_ERROR_ARG;
    // A long message leaves OpenSSL's buffer record by record, as that is slow to grow; but it is passed on
    // in one piece, which nobody's message can get into.
    std::vector<char> collected;
    if (count > record_size) collected.reserve(static_cast<size_t>(count) + static_cast<size_t>(count) / 64);
    for (int done = 0, part; done < count; done += part) {
        part = std::min(count - done, record_size);
        ERR_clear_error();
        const int written = SSL_write(ssl_.get(), static_cast<const char*>(bytes) + done, part);
        if (written != part) return fail(SSL_get_error(ssl_.get(), written));
        if (count <= record_size) break;
        const size_t before = collected.size();
        collected.resize(before + BIO_pending(to_peer_));
        BIO_read(to_peer_, collected.data() + before, static_cast<int>(collected.size() - before));
    }
    return collected.empty() ? write_produced()
                             : connection_.Write(collected.data(), static_cast<int>(collected.size()));
}

int Channel::shake_hands() {
    ERR_clear_error();
    const int done = SSL_do_handshake(ssl_.get());
    const int error = SSL_get_error(ssl_.get(), done);
    if (error != SSL_ERROR_NONE && error != SSL_ERROR_WANT_READ) return fail(error);
    if (error == SSL_ERROR_NONE) state_ = open;
    const int result = write_produced();
    if (result >= CONN_ERROR_INIT || error != SSL_ERROR_NONE) return result;

    log_detail("Security module: %d speaks %s with %s\n", port_, SSL_get_version(ssl_.get()),
               SSL_get_cipher_name(ssl_.get()));
    const CertificateInfo remote(SSL_get0_peer_certificate(ssl_.get()));
    const CertificateInfo local(SSL_get_certificate(ssl_.get()));
    const _CONN_SECURE_CONNECTION_INFO info = {remote.get(), local.get()};
    return connection_.OnConnected(&info);
}

// Collects small records, so that the layers above see them together.
int Channel::deliver(void* cookie) {
    char buffer[record_size];
    for (;;) {
        int filled = 0, error = SSL_ERROR_NONE;
        while (filled < static_cast<int>(sizeof buffer) && error == SSL_ERROR_NONE) {
            ERR_clear_error();
            const int count = SSL_read(ssl_.get(), buffer + filled, static_cast<int>(sizeof buffer) - filled);
            error = SSL_get_error(ssl_.get(), count);
            if (count > 0) filled += count;
        }
        if (filled) {
            const int result = connection_.HandleInput(buffer, filled, cookie);
            if (result >= CONN_ERROR_INIT) return result;
        }
        if (error == SSL_ERROR_NONE) continue;
        // After a peer's farewell its transport closes, which is reported there.
        const bool goes_on = error == SSL_ERROR_WANT_READ || error == SSL_ERROR_ZERO_RETURN;
        return goes_on ? write_produced() : fail(error);
    }
}

// Each piece has left the buffer before it is passed on, so whoever sends from inside that call sends after
// it.
int Channel::write_produced() {
    char buffer[17 * 1024];  // a whole record
    for (int count; (count = BIO_read(to_peer_, buffer, sizeof buffer)) > 0;) {
        const int result = connection_.Write(buffer, count);
        if (result >= CONN_ERROR_INIT) return result;
    }
    return CONN_SUCCESS;
}

int Channel::fail(int ssl_error) {
    const bool disbelieved = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
    const long distrust = disbelieved ? SSL_get_verify_result(ssl_.get()) : X509_V_OK;
    const std::string text = disbelieved ? X509_verify_cert_error_string(distrust) : take_openssl_error();
    ERR_clear_error();
    log_failure("Security module: %d failed: %s\n", port_, text.c_str());
    state_ = failed;
    write_produced();  // the alert

    const CertificateInfo remote(SSL_get0_peer_certificate(ssl_.get()));
    SCHANNEL_ERROR_INFO info = {};
    info.err = static_cast<int>(distrust);
    info.err2 = ssl_error;
    info.errstr = text.c_str();
    if (remote.get()) {
        info.subject = remote.get()->subject;
        info.issuer = remote.get()->issuer;
    }
    connection_.OnException(&info);
    return CONN_ERROR_SECURITY;
}

}  // namespace quorvane
