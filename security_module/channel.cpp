/*
 * Runs OpenSSL over memory instead of a socket. HandleInput lists the peer's bytes for the read
 * callback, the write callback collects output in to_peer_, and write_produced passes that to the
 * connection at the end of a step. The state moves from idle through handshake to open, and errors
 * that OpenSSL reports end in fail, which makes it failed. The error queue is cleared before
 * handshakes, reads and writes, because SSL_get_error also looks at it and would take an old entry
 * for a new failure.
 */
#include "security_module/channel.h"

#include <utility>

#include "connection/results.h"
#include "security_module/certificate_info.h"
#include "security_module/log.h"

namespace quorvane {

namespace {
constexpr int record_size = 16384;  // of readable bytes, at most
}

int Channel::Release() {
    // After the delete only this copy may be touched, not the member. The count starts at 1, for
    // whoever made the channel.
    const int left = --references_;
    if (left == 0) delete this;
    return left;
}

int Channel::Listen(int port, const char* host) {
    log_detail("Security module: %d listens as '%s'\n", port, host);
    // An expired certificate is only logged. Listening fails when no server side can be made from
    // the credentials.
    if (const std::string day = credentials_->expired(); !day.empty())
        log_event(8106, "Certificate '%s' expired on %s\n", files_->wishes().certificate.c_str(),
                  day.c_str());
    return credentials_->server() ? CONN_SUCCESS : CONN_ERROR_SECURITY;
}

int Channel::HandleConnect(int port, const char* host) {
    return begin(credentials_->client(host), port, host);
}

int Channel::HandleAccept(int port, const char* host) {
    return begin(credentials_->server(), port, host);
}

int Channel::begin(Owned<SSL> ssl, int port, const char* host) {
    // A channel is used for one connection: once begun or failed, it refuses to begin again.
    if (state_ != idle) return CONN_ERROR_STATE;
    port_ = port;
    BIO* const bio = ssl ? make_bio(*this) : nullptr;
    if (!bio) {
        state_ = failed;
        return CONN_ERROR_SECURITY;
    }
    log_detail("Security module: %d begins the handshake with '%s'\n", port, host);
    ssl_ = std::move(ssl);
    // The SSL object now owns the BIO, for both directions, and frees it with itself.
    SSL_set_bio(ssl_.get(), bio, bio);
    state_ = handshake;
    return shake_hands();
}

int Channel::HandleInput(const void* bytes, int count, void* cookie) {
    // A view, not a copy: the caller's bytes must stay valid until the list is cleared below.
    if (count) from_peer_.emplace_back(static_cast<const char*>(bytes), static_cast<size_t>(count));
    const int result = take_input(cookie);
    from_peer_.clear();  // nobody reads what is left after a farewell or a failure
    return result;
}

int Channel::take_input(void* cookie) {
    // When this completes the handshake, control falls through to deliver, since the same input
    // may already hold data behind the last handshake message.
    if (state_ == handshake)
        if (const int result = shake_hands(); result >= CONN_ERROR_INIT) return result;
    if (state_ == handshake) return CONN_SUCCESS;
    return state_ == open ? deliver(cookie) : int{CONN_ERROR_SECURITY};
}

int Channel::Send(const void* bytes, int count) {
    // Even with the reserve below, 2^30 bytes come to about 1.09 billion, which still fits the int
    // that the connection's Write takes.
    constexpr int longest = 1 << 30;
    if (state_ != open) return CONN_ERROR_STATE;
    if (count > longest) return CONN_ERROR_ARG;
    // No bytes means a farewell: OpenSSL produces its closing alert, which is sent like any other
    // output.
    if (!bytes) {
        SSL_shutdown(ssl_.get());
        ERR_clear_error();
        return write_produced();
    }
    if (count == 0) return CONN_SUCCESS;
    const auto size = static_cast<size_t>(count);
    to_peer_.reserve(to_peer_.size() + size + size / 64 + 100);  // with what TLS adds
    ERR_clear_error();
    const int written = SSL_write(ssl_.get(), bytes, count);
    // The write callback takes everything, so there is no partial write to resume: anything but
    // the full count is a failure.
    return written == count ? write_produced() : fail(SSL_get_error(ssl_.get(), written));
}

int Channel::shake_hands() {
    ERR_clear_error();
    const int done = SSL_do_handshake(ssl_.get());
    const int error = SSL_get_error(ssl_.get(), done);
    // Wanting to read is the normal pause until the peer's next bytes come.
    if (error != SSL_ERROR_NONE && error != SSL_ERROR_WANT_READ) return fail(error);
    if (error == SSL_ERROR_NONE) state_ = open;
    // Sent even when the handshake goes on, as the peer waits for it, and before OnConnected, so
    // that whatever is sent from there follows the last handshake bytes.
    const int result = write_produced();
    if (result >= CONN_ERROR_INIT || error != SSL_ERROR_NONE) return result;

    log_detail("Security module: %d speaks %s with %s\n", port_, SSL_get_version(ssl_.get()),
               SSL_get_cipher_name(ssl_.get()));
    // These two live until OnConnected has returned, and so do the pointers in info.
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
        // SSL_read returns data of one record at most, so three waiting records of 100 bytes go up
        // as one call with 300.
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
        // The buffer was full, and more may be waiting. OpenSSL must be read until it wants input,
        // because HandleInput discards what is left.
        if (error == SSL_ERROR_NONE) continue;
        // The peer's farewell goes up as an empty input, after the data that came before it.
        if (error == SSL_ERROR_ZERO_RETURN) connection_.HandleInput(nullptr, 0, cookie);
        const bool goes_on = error == SSL_ERROR_WANT_READ || error == SSL_ERROR_ZERO_RETURN;
        // Reading can produce output too, such as an answer to a key update.
        return goes_on ? write_produced() : fail(error);
    }
}

// In one piece, which nobody's message can get into. It has left the buffer before it is passed on, so
// whoever sends from inside that call sends after it.
int Channel::write_produced() {
    const std::vector<char> piece = std::exchange(to_peer_, {});  // ten thousand idle channels keep no memory
    return piece.empty() ? int{CONN_SUCCESS}
                         : connection_.Write(piece.data(), static_cast<int>(piece.size()));
}

int Channel::fail(int ssl_error) {
    // Must look before the queue is emptied. The queue tells only that the certificate was
    // refused; the verify result tells why, and goes into err, which is 0 for other failures.
    const bool disbelieved = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
    const long distrust = disbelieved ? SSL_get_verify_result(ssl_.get()) : X509_V_OK;
    const std::string text = disbelieved ? X509_verify_cert_error_string(distrust) : take_openssl_error();
    ERR_clear_error();
    log_failure("Security module: %d failed: %s\n", port_, text.c_str());
    // Set before the alert goes out, so that a Send from inside that call is refused.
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

// ---- OpenSSL's way to the peer ------------------------------------------------------------------

BIO* Channel::make_bio(Channel& channel) {
    // Made once, at the first connection, and shared by all channels. They differ only in the data
    // pointer of their BIO.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "channel");
        BIO_meth_set_read(made, read);
        BIO_meth_set_write(made, write);
        // OpenSSL flushes during the handshake and takes 0 for a failure, so a flush is answered
        // with 1, though there is nothing to do.
        BIO_meth_set_ctrl(made,
                          [](BIO*, int command, long, void*) { return long{command == BIO_CTRL_FLUSH}; });
        return made;
    }();
    BIO* const bio = BIO_new(method);
    if (!bio) return nullptr;
    BIO_set_data(bio, &channel);
    // OpenSSL refuses to read from or write to a BIO that isn't marked as initialized.
    BIO_set_init(bio, 1);
    return bio;
}

int Channel::read(BIO* bio, char* to, int most) {
    auto& input = static_cast<Channel*>(BIO_get_data(bio))->from_peer_;
    BIO_clear_retry_flags(bio);
    if (input.empty()) {
        // Makes SSL_get_error say that more input is wanted. Without the flag, an empty list would
        // look like a broken connection.
        BIO_set_retry_read(bio);
        return -1;
    }
    std::string_view& next = input.front();
    const size_t count = next.copy(to, static_cast<size_t>(most));
    next.remove_prefix(count);
    // No empty view stays in the list, so a read never returns 0, which would mean the end. Of 100
    // bytes, a read of 5 leaves 95 in front.
    if (next.empty()) input.erase(input.begin());
    return static_cast<int>(count);
}

int Channel::write(BIO* bio, const char* bytes, int count) {
    std::vector<char>& output = static_cast<Channel*>(BIO_get_data(bio))->to_peer_;
    output.insert(output.end(), bytes, bytes + count);
    return count;
}

}  // namespace quorvane
