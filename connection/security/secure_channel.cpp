/*
 * Puts TLS between a connection's transport and the layers above it, with the cryptography left to
 * a channel of the security module. Connecting, accepting or upgrading starts a handshake;
 * incoming bytes go to the module, which answers through callbacks with plain bytes, output for
 * the peer, success or failure. Success and plain bytes are set aside during such a callback and
 * passed up by tell() once the module has returned. Sending is possible only after the handshake
 * is done. A listening channel's clones share its settings and refer to it as their parent.
 */
#include "connection/security/secure_channel.h"

#include <poll.h>
#include <strings.h>
#include <sys/socket.h>

#include <climits>
#include <cstring>

#include "connection/core/connection_port.h"
#include "connection/core/layers.h"
#include "connection/failures.h"
#include "connection/security/module_loader.h"
#include "connection/settings/transport_parameters.h"
#include "connection/transport/fd_port.h"
#include "foundation/text/names.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/seldom.h"

namespace quorvane {

// A look without waiting. Besides the peer's end of sending, poll() reports errors and hang-ups
// unasked, and these count as having left, too; a failed poll() doesn't.
static bool has_left(int peer) {
    pollfd look = {peer, POLLRDHUP, 0};
    return poll(&look, 1, 0) > 0;
}

std::unique_ptr<ConnPort> make_secure_channel(xkv_list_tag* properties) {
    return std::make_unique<ConnSecureChannel>(std::make_shared<SecuritySettings>(properties));
}

// The cast is unchecked, so the port must be a ConnSecureChannel. Flags other than 0 choose the
// server's role.
int start_secure_channel(ConnPort& channel, int flags, const void* data, size_t size) {
    return static_cast<ConnSecureChannel&>(channel).HandleUpgrade(flags != 0, data, size);
}

// ---- settings -----------------------------------------------------------------------------------

SecuritySettings::SecuritySettings(xkv_list_tag* properties) {
    const auto option = [&](TransportParameter name) {
        return conn_cfg_get_transport_option(properties, name, "");
    };
    certificate = option("certificate");
    certificate_key = option("certificate-key");
    trusted_ca = option("trusted-ca");
    crl = option("crl");
    ciphers = option("cipher-list");
    // A revocation list alone changes nothing in the checks, so the user is told instead of being
    // left to rely on it.
    if (!crl.empty() && trusted_ca.empty())
        tell_without_effect("Option 'crl' has no effect without 'trusted-ca'; any certificate will do");
    if (tls_mutual.is_on(properties)) policy |= SC_POLICY_MUTUAL;
    // "host" is the one value that turns the check on; any other non-empty value is reported and
    // leaves it off.
    if (const std::string check = option("tls-target-name-check"); check == "host")
        policy |= SC_POLICY_TARGET_NAME;
    else if (!check.empty())
        tell_wrong_value("tls-target-name-check", check, "host", "no name is checked");
    asks_clients = client_auth.is_on(properties);

    constexpr struct {
        const char* name;
        int proto;
    } versions[] = {{"TLSv1", SC_PROTO_TLSv1},
                    {"TLSv11", SC_PROTO_TLSv11},
                    {"TLSv12", SC_PROTO_TLSv12},
                    {"SSLv23", SC_PROTO_SSLv23},
                    {"SSLv3", SC_PROTO_SSLv3}};
    const std::string wanted = option("sec-protocol");
    for (const auto& version : versions)
        if (same_name(wanted, version.name)) proto = version.proto;
    // A name that matched no row has left the default in place, and this is how it is noticed; an
    // empty option is no mistake.
    if (!wanted.empty() && proto == SC_PROTO_DEFAULT)
        tell_wrong_value("sec-protocol", wanted, "TLSv12, TLSv11 or TLSv1", "TLS 1.2 and later are spoken");
}

// The result borrows its strings from this object, so it must not outlive it. Options that are
// empty become null pointers.
CONN_SC_CONFIG SecuritySettings::for_module(ISChannel* parent) const {
    const auto text = [](const std::string& value) { return value.empty() ? nullptr : value.c_str(); };
    CONN_SC_CONFIG config = {};
    config.certificate = text(certificate);
    config.certificate_key = text(certificate_key);
    config.trusted_ca = text(trusted_ca);
    config.crl = text(crl);
    config.policy = policy;
    config.proto = proto;
    config.parent = parent;
    config.nClientAuth = asks_clients;
    // The index is used before it is raised: the cipher list goes to attr[0] and nAttrs becomes 1.
    if (!ciphers.empty()) config.attr[config.nAttrs++] = {"cipher", ciphers.c_str()};
    return config;
}

// ---- how a handshake begins ---------------------------------------------------------------------

int ConnSecureChannel::Init() {
    // Several paths lead here, so a second call must keep the channel that the first one made.
    if (channel_) return CONN_SUCCESS;
    const CONN_SC_CONFIG config = settings_->for_module(parent_.get());
    ISChannel* created = nullptr;
    const int result = ISChannel_Create(this, &config, &created);
    if (result >= CONN_ERROR_INIT) {
        conn_error_line("ISChannel_Create(this, &config, &schannel)= %d\n", result);
        return result;
    }
    channel_.reset(created);
    return CONN_SUCCESS;
}

int ConnSecureChannel::begin(Handshake role) {
    int result = Init();
    if (result != CONN_SUCCESS) return result;
    const std::string host = peer_host();
    // The role is set before the module is called, because a report that comes during the call is
    // handled according to handshake().
    begin_handshake(role);
    result = role == Handshake::as_server ? channel_->HandleAccept(GetPortHandle(), host.c_str())
                                          : channel_->HandleConnect(GetPortHandle(), host.c_str());
    if (result >= CONN_ERROR_INIT) end_handshake(false);
    return result;
}

// What the certificate of a server is checked against: the host that the application asked for. Only an
// application that asked for an address gets an address checked.
std::string ConnSecureChannel::peer_host() const {
    // Without a host name the text of the peer's address takes its place.
    if (!connection().host.empty()) return connection().host;
    char text[256] = "";
    ConnAddressGetHost(&connection().address[1], text, sizeof text);
    return text;
}

int ConnSecureChannel::Listen(const CONN_ADDRESS& address, int backlog, int flags) {
    int result = Init();
    if (result != CONN_SUCCESS) return result;
    char host[256] = "";
    ConnAddressGetHost(&address, host, sizeof host);
    conn_debug_line("listen(%s) - prepare credentials for %s\n", GetName(), host);
    // The credentials come first, so that a wrong certificate shows up before the port accepts
    // anybody.
    result = channel_->Listen(GetPortHandle(), host);
    if (result >= CONN_ERROR_INIT)
        return conn_traced("schannel->Listen(GetPortHandleDebug(),target_host)", result);
    return ConnPort::Listen(address, backlog, flags);
}

// Without a module or with a wrong certificate nobody is called at all.
int ConnSecureChannel::Connect(const CONN_ADDRINFO& remote, int flags) {
    int result = Init();
    if (result == CONN_SUCCESS) result = ConnPort::Connect(remote, flags);
    // In asynchronous mode the handshake starts later, when HandleEvent() gets
    // CONN_EVENT_CONNECTED.
    if (result >= CONN_ERROR_INIT || flags & CONN_ASYNC) return result;
    // Keeps tell_established() from raising an event, as the caller learns the outcome from the
    // returned value.
    blocking_ = true;
    result = begin(Handshake::as_client);
    if (result == CONN_SUCCESS) result = wait_for_handshake();
    const std::string& distrust = connection().distrust;  // another thread may have read the certificate
    if (!distrust.empty()) conn_tell_failure(CONN_ERROR_SECURITY, distrust);
    return result;
}

int ConnSecureChannel::HandleUpgrade(bool as_server, const void* data, size_t size) {
    conn_debug_line("upgrade: %s,%s,%s\n", settings_->certificate.c_str(), settings_->certificate_key.c_str(),
                    settings_->trusted_ca.c_str());
    // Set before the handshake begins, because it decides which event reports success and keeps
    // HandleEvent() from silently closing a connection that the application already knows.
    upgrade_ = true;
    const auto* bytes = static_cast<const uint8_t*>(data);
    // The client's first data is copied, since it has to wait until tell_established() can send it
    // encrypted.
    if (!as_server && bytes) first_data_.assign(bytes, bytes + size);
    return begin(as_server ? Handshake::as_server : Handshake::as_client);
}

void ConnSecureChannel::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    switch (event) {
        case CONN_EVENT_CONNECTED:
            // The layers above hear that the handshake is starting; CONN_EVENT_SC_CONNECTED
            // follows when it has succeeded.
            ConnPort::HandleEvent(CONN_EVENT_SC_CONNECTING, data, size, address);
            if (begin(Handshake::as_client) >= CONN_ERROR_INIT)
                RaiseException(CONN_ERROR_SECURITY, CONN_ERROR_CONNECT, nullptr);
            return;
        case CONN_EVENT_ACCEPTED:
            ConnPort::HandleEvent(CONN_EVENT_SC_ACCEPTING, data, size, address);
            // A failed start on the server's side closes the connection without an exception.
            if (begin(Handshake::as_server) >= CONN_ERROR_INIT) connection().Close(0);
            return;
        case CONN_EVENT_EXCEPTION:
            if (handshake() != Handshake::as_server || upgrade_) break;
            // The application has not heard of this connection yet, and need not.
            end_handshake(false);
            connection().Close(0);
            return;
    }
    HandshakePort::HandleEvent(event, data, size, address);
}

// The copy gets no channel of its own yet: Init() creates one later and names this one as its
// parent.
std::unique_ptr<ConnPort> ConnSecureChannel::Clone() const {
    auto copy = std::make_unique<ConnSecureChannel>(settings_);
    if (channel_) {
        // Both objects own the channel from now on, so the copy needs a reference of its own to
        // give back.
        channel_->AddRef();
        copy->parent_.reset(channel_.get());
    }
    return copy;
}

// ---- what the module reports --------------------------------------------------------------------

// What it says of its input is told once it has returned: a callback may poll for more, and a module need not
// take input while it still works on some.
void ConnSecureChannel::tell() {
    // Taking the report out first means that a nested call can't tell it twice. The second look at
    // in_use() is needed because the callback may have closed the connection.
    if (const auto info = std::exchange(established_, nullptr); info && in_use())
        tell_established(info->get());
    if (in_use()) pass_on();
}

// Logged at once, while handshake() still gives the role, but told later by tell(). Without info
// an empty record is stored all the same, because a non-null established_ is what marks the
// success.
int ConnSecureChannel::OnConnected(const _CONN_SECURE_CONNECTION_INFO* info) {
    if (info) LogCertInfo(*info);
    established_ = std::make_unique<CertificateCopies>(info ? *info : _CONN_SECURE_CONNECTION_INFO{});
    return CONN_SUCCESS;
}

void ConnSecureChannel::tell_established(const _CONN_SECURE_CONNECTION_INFO* info) {
    // Read before end_handshake(), which replaces the role with the outcome.
    const bool as_server = handshake() == Handshake::as_server;
    end_handshake(true);
    connection().transport().protect_with(*this);
    // Goes out before the event, and so ahead of whatever the application sends when it hears of
    // the success. Send() would refuse it before end_handshake(true).
    if (!first_data_.empty()) {
        const _CBUFFER buffer = {first_data_.data(), first_data_.size()};
        connection().Send(&buffer, 1, nullptr);
        first_data_ = {};
    }
    if (blocking_) return;
    const int event = upgrade_    ? CONN_EVENT_SECURITY_UPGRADED
                      : as_server ? CONN_EVENT_SC_ACCEPTED
                                  : CONN_EVENT_SC_CONNECTED;
    ConnPort::HandleEvent(event, info, sizeof info, nullptr);
}

int ConnSecureChannel::OnException(const SCHANNEL_ERROR_INFO* info) {
    // Success and data that came before the failure are passed up before it. This may also move
    // the handshake to done, which the lines below depend on.
    tell();
    const char* reason = info && info->errstr ? info->errstr : "unknown reason";
    conn_tell_failure(CONN_ERROR_SECURITY, reason);
    static Seldom failures;  // of clients; who connects itself hears of it
    // Failures are counted for the server's role alone, and a count of 0 means that this one isn't
    // printed.
    if (const int count = handshake() == Handshake::as_server ? failures.happened() : 0)
        comlib_printf(8104, "TLS connection with '%s' failed: %s (%d times)\n", peer_host().c_str(), reason,
                      count);
    if (handshake() == Handshake::done) end_handshake(false);  // what waits can't be protected any more
    // The peer gets its alert now: whoever hears of the failure closes the connection at once.
    if (in_use() && connection().transport().output_size()) connection().transport().write_output();
    RaiseException(CONN_ERROR_SECURITY, CONN_ERROR_IO, nullptr);
    return CONN_SUCCESS;
}

void ConnSecureChannel::LogCertInfo(const _CONN_SECURE_CONNECTION_INFO& info) const {
    // Either end may have no certificate, or one without these texts, and printf must not get a
    // null pointer for %s.
    const auto issuer = [](const _CONN_CERT_INFO* certificate) {
        return certificate && certificate->issuer ? certificate->issuer : "unknown issuer";
    };
    const auto subject = [](const _CONN_CERT_INFO* certificate) {
        return certificate && certificate->subject ? certificate->subject : "unknown subject";
    };
    char address[300];
    ConnAddressToStringDebug(&connection().address[1], address, sizeof address);
    comlib_printf(8103, "Secure connection is established. type '%s', info '%s', issuer '%s', subject '%s'\n",
                  handshake() == Handshake::as_server ? "server" : "client",
                  (std::to_string(GetPortHandle()) + '-' + address).c_str(), issuer(info.rCertInfo),
                  subject(info.rCertInfo));
    if (traced(0))
        conn_printf("Local certificate issuer '%s', subject '%s'\n", issuer(info.lCertInfo),
                    subject(info.lCertInfo));
}

// ---- bytes --------------------------------------------------------------------------------------

int ConnSecureChannel::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS*) {
    FDPort& transport = connection().transport();
    // Nothing may pass as plain text before the handshake is done, so the caller gets an error
    // instead of a queue.
    if (handshake() != Handshake::done || transport.GetState() != PORT_STATE_CONNECTED)
        return CONN_ERROR_STATE;
    conn_debug_line("CSC(%d): send(%d)\n", GetPortHandle(), count);
    if (transport.protects()) return transport.send_plain(buffers, count);

    size_t total = 0;
    for (int i = 0; i < count; i++) total += buffers[i].size;
    // The module takes the length as an int, and protect() casts to it.
    if (total > INT_MAX) return CONN_ERROR_ARG;

    // One piece for the module, so that it becomes one record if it can.
    char small[16384];
    std::vector<char> large;
    const char* block = small;
    // A single buffer is handed over where it lies, without a copy.
    if (count == 1) {
        block = static_cast<const char*>(buffers[0].data);
    } else {
        char* to = small;
        // Two buffers of 6000 bytes fit the array on the stack; three make 18000, more than 16384,
        // and go to the heap.
        if (total > sizeof small) {
            large.resize(total);
            block = to = large.data();
        }
        for (int i = 0; i < count; i++) {
            // An empty buffer may have a null pointer, which memcpy doesn't allow even for 0
            // bytes.
            if (buffers[i].size) memcpy(to, buffers[i].data, buffers[i].size);
            to += buffers[i].size;
        }
    }
    return protect(block, total);
}

int ConnSecureChannel::protect(const void* bytes, size_t size) {
    if (handshake() != Handshake::done) return CONN_ERROR_STATE;
    const int result = channel_->Send(bytes, static_cast<int>(size));
    if (result >= CONN_ERROR_INIT) conn_error_line("scres= %d\n", result);
    return result;
}

void ConnSecureChannel::HandleInput(const void* data, size_t size, const CONN_ADDRESS*) {
    if (!channel_) return;
    // Who has given up while it waited for its turn would only make the others give up, too.
    if (handshake() == Handshake::as_server && !std::exchange(is_heard_, true) && has_left(GetPortHandle()))
        return RaiseException(CONN_ERROR_RECV, 0, nullptr);
    take_input();  // the rest of what a callback waits in the middle of
    // This is a view of the caller's bytes, not a copy, so take_input() has to use it up or drop
    // it before this method returns.
    input_ = {static_cast<const char*>(data), size};
    take_input();
}

// In pieces of which each has gone up before it leaves the processor's cache.
void ConnSecureChannel::take_input() {
    constexpr size_t piece = 32 * 1024;
    int result = CONN_SUCCESS;
    while (!input_.empty() && in_use() && result < CONN_ERROR_INIT) {
        const std::string_view next = input_.substr(0, piece);
        // Removed before the module sees it: a callback in tell() may poll and enter this method
        // again, and then goes on with the rest instead of repeating this piece. 80 KiB are taken
        // as 32, 32 and 16, and the outer loop stops when an inner call has used them up.
        input_.remove_prefix(next.size());
        result = channel_->HandleInput(next.data(), static_cast<int>(next.size()), nullptr);
        tell();
    }
    // After a failure or a close the rest is dropped, since the bytes it points to belong to the
    // caller.
    input_ = {};
}

int ConnSecureChannel::Control(int command, void* arg, int size) {
    const int result = HandshakePort::Control(command, arg, size);
    // The base class goes first and may end the connection, hence the second condition. What
    // remains is input that a callback interrupted.
    if (command == PORT_GO_ON && in_use()) take_input();
    return result;
}

// Takes the module's finished output for the peer. It calls the base class's Send(), because this
// class's own would encrypt the bytes once more.
int ConnSecureChannel::Write(const void* bytes, int count) {
    const FDPort& transport = connection().transport();
    if (transport.GetState() == PORT_STATE_CLOSED) {  // the last words: they leave at once, or not at all
        // MSG_NOSIGNAL prevents a SIGPIPE if the peer is gone, and MSG_DONTWAIT keeps a full
        // socket from blocking; the outcome is ignored.
        send(transport.fd(), bytes, static_cast<size_t>(count), MSG_DONTWAIT | MSG_NOSIGNAL);
        return CONN_SUCCESS;
    }
    const _CBUFFER buffer = {bytes, static_cast<size_t>(count)};
    return ConnPort::Send(&buffer, 1, nullptr);
}

// Takes decrypted bytes from the module and keeps them until tell() passes them on. A null pointer
// means that the peer has ended its TLS session; closing the reading side makes the next read
// return an end of file, so the usual path for a closed peer takes over.
int ConnSecureChannel::HandleInput(const void* bytes, int count, void*) {
    if (bytes)
        keep(bytes, static_cast<size_t>(count));
    else  // who has taken leave may wait until this side closes: now the transport finds an end
        shutdown(connection().transport().fd(), SHUT_RD);
    return CONN_SUCCESS;
}

}  // namespace quorvane
