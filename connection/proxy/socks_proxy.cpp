#include "connection/proxy/socks_proxy.h"

#include <algorithm>
#include <cstring>

#include "connection/addresses/address.h"
#include "connection/core/connection_port.h"
#include "connection/core/engine.h"
#include "connection/core/layers.h"

namespace quorvane {

std::unique_ptr<ConnPort> make_socks_proxy(const CONN_ADDRESS& proxy) {
    return std::make_unique<ConnSocksProxy>(proxy);
}

int ConnSocksProxy::Connect(const CONN_ADDRINFO& target, int flags) {
    target_ = ipv4_of(target.saddr);
    if (!target_.sin_family) return CONN_ERROR_INTERNAL;  // the request has room for nothing else
    blocking_ = !(flags & CONN_ASYNC);

    CONN_ADDRINFO proxy = {};
    int result;
    {
        Unlocked look_up(lib().lock);
        result = _ConnAddressGetSockAddrEx(&proxy_, proxy.saddr, proxy.sa_size, RES_IPV4_V6);
    }
    if (result >= CONN_ERROR_INIT)
        return conn_traced("_ConnAddressGetSockAddrEx(&proxy,saddr,size,RES_IPV4_V6)", result);
    if (!in_use()) return CONN_ERROR_ABORTED;
    result = ConnPort::Connect(proxy, flags);
    if (result >= CONN_ERROR_INIT) return conn_traced("Port::Connect2(addrInfo,flags)", result);
    if (!blocking_) return result;
    result = request_method();
    return result < CONN_ERROR_INIT ? wait_for_handshake() : result;
}

int ConnSocksProxy::request_method() {
    begin_handshake(Handshake::as_client);
    constexpr uint8_t without_authentication[] = {5, 1, 0};
    const _CBUFFER request = {without_authentication, sizeof without_authentication};
    return ConnPort::Send(&request, 1, nullptr);
}

int ConnSocksProxy::request_connect() {
    uint8_t request[10] = {5, 1, 0, 1};
    memcpy(request + 4, &target_.sin_addr, 4);
    memcpy(request + 8, &target_.sin_port, 2);
    const _CBUFFER buffer = {request, sizeof request};
    return ConnPort::Send(&buffer, 1, nullptr);
}

void ConnSocksProxy::refused() {
    if (traced(0))
        conn_printf("SOCKS(%d,%d): Incorrect %s response\n", GetPortHandle(), static_cast<int>(handshake()),
                    method_agreed_ ? "connect" : "handshake");
    RaiseException(CONN_ERROR_PROXY, CONN_ERROR_IO, nullptr);
}

int ConnSocksProxy::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    return handshake() == Handshake::done ? ConnPort::Send(buffers, count, to) : int{CONN_ERROR_STATE};
}

void ConnSocksProxy::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    if (event == CONN_EVENT_CONNECTED) {
        // The application hears of it once the proxy has reached the target.
        if (address) std::copy(address, address + 2, addresses_);
        request_method();
    } else {
        HandshakePort::HandleEvent(event, data, size, address);
    }
}

void ConnSocksProxy::HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) {
    if (handshake() == Handshake::done) {
        // TLS, if there is any, stands between this and the protocol.
        if (connection().secured) return ConnPort::HandleInput(data, size, from);
        keep(data, size);
        return pass_on();
    }
    if (handshake() != Handshake::as_client) return;

    ByteReader input(data, size);
    SocksReply::Answer answer = reply_.read(input);
    if (answer == SocksReply::Answer::granted && !method_agreed_) {
        method_agreed_ = true;
        reply_ = SocksReply(SocksReply::Kind::connect);
        if (const int result = request_connect(); result >= CONN_ERROR_INIT) {
            conn_traced("SendConnectRequest()", result);
            return;
        }
        answer = reply_.read(input);
    }
    if (answer == SocksReply::Answer::incomplete) return;
    if (answer == SocksReply::Answer::refused) return refused();

    end_handshake(true);
    if (traced(0)) conn_printf("SOCKS(%d,%d): connected\n", GetPortHandle(), static_cast<int>(handshake()));
    const size_t left = input.left();  // the target may have spoken at once
    keep(input.take(left), left);
    if (!blocking_) ConnPort::HandleEvent(CONN_EVENT_CONNECTED, nullptr, 0, addresses_);
    pass_on();
}

}  // namespace quorvane
