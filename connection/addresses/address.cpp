// Addresses as values: building, copying, taking apart, and turning them into socket addresses.
#include "connection/addresses/address.h"

#include <arpa/inet.h>

#include <cstdint>
#include <cstring>
#include <new>

#include "connection/options.h"
#include "connection/results.h"
#include "connection/trace.h"

using namespace quorvane;

namespace {

constexpr int max_port = 65535;

}  // namespace

void quorvane::address_from_ipv4(in_addr ip, int port, CONN_ADDRESS* to) {
    if (conn_is_ipv6_enable()) {
        in6_addr mapped = {};
        mapped.s6_addr[10] = mapped.s6_addr[11] = 0xFF;
        std::memcpy(&mapped.s6_addr[12], &ip, sizeof ip);
        address_from_ipv6(mapped, port, to);
        return;
    }
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr = ip;
    ConnInitSocketAddress(to, &address, sizeof address);
}

void quorvane::address_from_ipv6(const in6_addr& ip, int port, CONN_ADDRESS* to) {
    sockaddr_in6 address = {};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(static_cast<uint16_t>(port));
    address.sin6_addr = ip;
    ConnInitSocketAddress(to, &address, sizeof address);
}

sockaddr_in quorvane::ipv4_of(const _CONN_SOCKADDR& address) {
    sockaddr_in ipv4 = {};
    sockaddr_in6 mapped;
    std::memcpy(&mapped, &address, sizeof mapped);
    if (address.sa_family == AF_INET) {
        std::memcpy(&ipv4, &address, sizeof ipv4);
    } else if (address.sa_family == AF_INET6 && IN6_IS_ADDR_V4MAPPED(&mapped.sin6_addr)) {
        ipv4.sin_family = AF_INET;
        ipv4.sin_port = mapped.sin6_port;
        std::memcpy(&ipv4.sin_addr, &mapped.sin6_addr.s6_addr[12], sizeof ipv4.sin_addr);
    }
    return ipv4;
}

bool quorvane::address_from_literal(const char* text, int port, CONN_ADDRESS* to) {
    if (conn_is_ipv6_enable()) {
        in6_addr ip;
        if (!conn_ipv6_aton(text, &ip)) return false;
        address_from_ipv6(ip, port, to);
        return true;
    }
    const in_addr ip = {inet_addr(text)};
    if (ip.s_addr == INADDR_NONE) return false;
    address_from_ipv4(ip, port, to);
    return true;
}

void quorvane::any_address(int port, CONN_ADDRESS* to) {
    if (conn_is_ipv6_enable())
        address_from_ipv6(in6addr_any, port, to);
    else
        address_from_ipv4({INADDR_ANY}, port, to);
}

int ConnInitAddress(CONN_ADDRESS* address, int family, int size, const void* data, int port) {
    if (!address) return conn_null_argument("conn_addr");
    *address = {};
    const bool is_socket = family == CA_SOCKADDR;
    const bool has_name = family == CA_PIPE || family == CA_HOSTPORT;
    const bool has_port = family == CA_PORT || family == CA_HOSTPORT;
    if (!is_socket && !has_name && !has_port) return CONN_ERROR_ARG;
    if ((is_socket || has_name) && !data) return conn_null_argument("addr");
    if (has_port && ConnIsValidListenerPort(port) != 0) return CONN_ERROR_ARG;

    CONN_ADDR_EX& named = address->addr.addr_ex;
    if (is_socket) {
        if (size < 1 || size > static_cast<int>(sizeof address->addr)) return CONN_ERROR_ARG;
        std::memcpy(&address->addr, data, static_cast<size_t>(size));
    } else if (has_name) {
        const size_t length = std::strlen(static_cast<const char*>(data));
        if (length >= sizeof named.name) return CONN_ERROR_ARG;
        std::memcpy(named.name, data, length);
    }
    if (has_port) named.port = port;
    address->ca_family = family;
    address->ca_size = size;
    return 0;
}

int ConnInitHostPortAddress(CONN_ADDRESS* address, const char* host, int port) {
    return ConnInitAddress(address, CA_HOSTPORT, 0, host, port);
}

int ConnInitPipeAddress(CONN_ADDRESS* address, const char* name, int /*id*/) {
    return ConnInitAddress(address, CA_PIPE, 0, name, 0);
}

int ConnInitPortAddress(CONN_ADDRESS* address, int port) {
    return ConnInitAddress(address, CA_PORT, 0, nullptr, port);
}

int ConnInitSocketAddress(CONN_ADDRESS* address, const void* socket_address, int size) {
    if (address) *address = {};
    if (!socket_address) return conn_null_argument("saddr");
    if (size < static_cast<int>(sizeof(sockaddr_in))) return CONN_ERROR_ARG;
    const int used = conn_get_sockaddr_size(socket_address);
    if (used == 0 || used > size) return CONN_ERROR_ARG;
    return ConnInitAddress(address, CA_SOCKADDR, used, socket_address, 0);
}

int ConnAddressCopy(const CONN_ADDRESS* source, CONN_ADDRESS* destination) {
    if (!destination) return conn_null_argument("dest");
    if (!source) return conn_null_argument("src");
    *destination = *source;
    return 0;
}

int ConnAddressResolve(const CONN_ADDRESS* source, CONN_ADDRESS* destination) {
    return ConnAddressCopy(source, destination);
}

int ConnAddressAlloc(const CONN_ADDRESS* source, CONN_ADDRESS** out) {
    if (!out) return conn_null_argument("dest");
    auto* address = new (std::nothrow) CONN_ADDRESS{};
    if (!address) return CONN_ERROR_MEMORY;
    if (source) *address = *source;
    *out = address;
    return 0;
}

int ConnAddressFree(CONN_ADDRESS* address) {
    if (!address) return conn_null_argument("addr");
    delete address;
    return 0;
}

int ConnAddressGetPort(const CONN_ADDRESS* address, int* port) {
    if (!address) return conn_null_argument("addr");
    if (!port) return conn_null_argument("port");
    if (address->ca_family == CA_PORT || address->ca_family == CA_HOSTPORT) {
        *port = address->addr.addr_ex.port;
        return 0;
    }
    if (address->ca_family != CA_SOCKADDR || !conn_get_sockaddr_size(&address->addr.saddr))
        return CONN_ERROR_ARG;
    sockaddr_in with_port;  // IPv6 socket addresses have the port in the same place
    std::memcpy(&with_port, &address->addr.saddr, sizeof with_port);
    *port = ntohs(with_port.sin_port);
    return 0;
}

int ConnGetSockAddrFamily(const CONN_ADDRESS* remote, const CONN_ADDRESS* local, int* family) {
    *family = AF_INET;
    if (remote && remote->ca_family == CA_SOCKADDR) *family = remote->addr.saddr.sa_family;
    if (local && local->ca_family == CA_SOCKADDR) *family = local->addr.saddr.sa_family;
    return 0;
}

int ConnIsValidDestinationPort(int port) {
    return port > 0 && port <= max_port ? 0 : CONN_ERROR_ARG;
}
int ConnIsValidListenerPort(int port) {
    return port >= 0 && port <= max_port ? 0 : CONN_ERROR_ARG;
}

int conn_get_sockaddr_size(const void* address) {
    sa_family_t family;
    std::memcpy(&family, address, sizeof family);
    return family == AF_INET ? sizeof(sockaddr_in) : family == AF_INET6 ? sizeof(sockaddr_in6) : 0;
}

int ConnAddressGetSockAddrLocal(const CONN_ADDRESS* address, CONN_ADDRESS* destination) {
    if (!destination) return conn_null_argument("dest");
    const CONN_ADDRESS from = address ? *address : CONN_ADDRESS{};  // which may be the destination's record
    const CONN_ADDR_EX& named = from.addr.addr_ex;
    *destination = {};
    switch (from.ca_family) {
        case CA_NONE:
            any_address(0, destination);
            return 0;
        case CA_PORT:
            any_address(named.port, destination);
            return 0;
        case CA_HOSTPORT:
            return address_from_literal(named.name, named.port, destination) ? 0 : CONN_ERROR_RESOLVE;
        case CA_SOCKADDR:
            *destination = from;
            return 0;
        default:
            return CONN_ERROR_ARG;
    }
}

int ConnAddressGetSockAddrEx(const CONN_ADDRESS* address, CONN_ADDRESS* destination,
                             ADDR_RESOLUTION_MODE mode) {
    const CONN_ADDRESS from = address ? *address : CONN_ADDRESS{};
    const int result = ConnAddressGetSockAddrLocal(&from, destination);
    if (result != CONN_ERROR_RESOLVE) return result;
    const CONN_ADDR_EX& named = from.addr.addr_ex;
    return conn_is_ipv6_enable() ? conn_ipv6_getaddrinfo(named.name, named.port, nullptr, destination, mode)
                                 : conn_getaddrinfo(named.name, named.port, nullptr, destination);
}

int ConnAddressGetSockAddr(const CONN_ADDRESS* address, CONN_ADDRESS* destination) {
    return ConnAddressGetSockAddrEx(address, destination, RES_IPV4_V6);
}

int _ConnAddressGetSockAddrEx(const CONN_ADDRESS* address, CONN_SOCKADDR& destination, int& size,
                              ADDR_RESOLUTION_MODE mode) {
    CONN_ADDRESS converted;
    const int result = ConnAddressGetSockAddrEx(address, &converted, mode);
    if (result >= CONN_ERROR_INIT)
        return conn_traced("ConnAddressGetSockAddrEx(addr, &temp, res_mode)", result);
    destination = converted.addr.saddr;
    size = converted.ca_size;
    return 0;
}

int _ConnAddressGetSockAddrLocal(const CONN_ADDRESS* address, CONN_SOCKADDR& destination, int& size) {
    CONN_ADDRESS converted;
    const int result = ConnAddressGetSockAddrLocal(address, &converted);
    if (result >= CONN_ERROR_INIT) return conn_traced("ConnAddressGetSockAddrLocal(addr, &temp)", result);
    destination = converted.addr.saddr;
    size = converted.ca_size;
    return 0;
}
