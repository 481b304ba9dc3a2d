// Addresses as text, for traces, logs and people; and IPv6 text back to an address.
#include <arpa/inet.h>
#include <unistd.h>

#include <cstddef>
#include <cstdio>
#include <cstring>
#include <string>

#include "connection/addresses.h"
#include "connection/options.h"
#include "connection/results.h"
#include "connection/trace.h"

using namespace quorvane;

namespace {

// A caller's buffer must be longer than this before it gets a text of the kind, however short the text is.
enum TextRoom : size_t {
    // give_text refuses a size equal to the room, so even the port "80" needs a buffer of at least
    // 12 bytes.
    port_room = 11,
    ipv4_room = 16,
    ipv4_and_port_room = 22,
    ipv6_room = 40,
    // The longest such text has 39 characters of address, two brackets, a colon and five digits:
    // 47, or 48 with its null. The buffer must have 49.
    ipv6_and_port_room = 48,
    host_and_port_room = 13,  // besides the host's name
};

// The negative test comes first, since the cast would turn -1 into a huge size that passes the
// other two. The last test matters for texts longer than their room, above all where callers pass
// room 0. A refused buffer stays as it was.
int give_text(const std::string& text, size_t room, char* buffer, int size) {
    if (size < 0 || static_cast<size_t>(size) <= room || static_cast<size_t>(size) <= text.size())
        return CONN_ERROR_ARG;
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return 0;
}

// Kind, family and stored size must all agree. Callers check this before ip_text, which takes
// every family but AF_INET for IPv6.
bool holds(const CONN_ADDRESS& address, int family) {
    return address.ca_family == CA_SOCKADDR && address.addr.saddr.sa_family == family &&
           address.ca_size == conn_get_sockaddr_size(&address.addr.saddr);
}

// The family must be AF_INET or AF_INET6: for others inet_ntop gives null, from which no string
// can be made.
std::string ip_text(const CONN_SOCKADDR& saddr) {
    const size_t place =
        saddr.sa_family == AF_INET ? offsetof(sockaddr_in, sin_addr) : offsetof(sockaddr_in6, sin6_addr);
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(saddr.sa_family, reinterpret_cast<const char*>(&saddr) + place, text, sizeof text);
}

std::string ip_and_port_text(const CONN_SOCKADDR& saddr) {
    in_port_t port;  // in the same place for both families
    // Copied because sa_data is plain bytes. The port stays in network order until ntohs: the
    // bytes 0x1F 0x90 give 8080.
    std::memcpy(&port, saddr.sa_data, sizeof port);
    const std::string ip = ip_text(saddr);
    return (saddr.sa_family == AF_INET ? ip : "[" + ip + "]") + ":" + std::to_string(ntohs(port));
}

// A text for traces, as much of it as fits: whoever prints the buffer afterwards finds it there.
const char* instead(const char* text, char* buffer, int size) {
    // With no place to write, the given text is dropped and this constant comes back, so the
    // result can still be printed.
    if (!buffer || size <= 0) return "(InvalidArg)";
    // Cuts what doesn't fit and still ends with a null: "(InvalidAddr)" in 5 bytes becomes "(Inv".
    std::snprintf(buffer, static_cast<size_t>(size), "%s", text);
    return buffer;
}

int unknown_family(const char* format, int family) {
    if (conn_trace_flags & CONN_TRACE_DEBUG) conn_printf(format, family);
    return CONN_ERROR_ARG;
}

}  // namespace

int ConnAddressGetHost(const CONN_ADDRESS* address, char* buffer, int size) {
    if (!address) return conn_null_argument("addr");
    if (!buffer) return conn_null_argument("str");
    const CONN_SOCKADDR& saddr = address->addr.saddr;
    // An IPv6 address passes only while IPv6 is enabled; otherwise it falls through to the error
    // at the end. ConnAddressToString doesn't look at that switch.
    if (holds(*address, AF_INET)) return give_text(ip_text(saddr), ipv4_room, buffer, size);
    if (holds(*address, AF_INET6) && conn_is_ipv6_enable())
        return give_text(ip_text(saddr), ipv6_room, buffer, size);
    if (address->ca_family == CA_PIPE || address->ca_family == CA_HOSTPORT)
        return give_text(address->addr.addr_ex.name, 0, buffer, size);
    // An address of kind CA_PORT names no host, so this machine's name stands in. The zeroed array
    // and the size less one keep a null at the end even if the name is cut.
    char host[256] = "";
    if (address->ca_family == CA_PORT && gethostname(host, sizeof host - 1) == 0)
        return give_text(host, 0, buffer, size);
    return CONN_ERROR_ARG;
}

int ConnAddressToString(const CONN_ADDRESS* address, char* buffer, int size) {
    if (!address) return conn_null_argument("addr");
    if (!buffer) return conn_null_argument("str");
    const CONN_SOCKADDR& saddr = address->addr.saddr;
    const CONN_ADDR_EX& named = address->addr.addr_ex;
    switch (address->ca_family) {
        case CA_SOCKADDR:
            if (holds(*address, AF_INET))
                return give_text(ip_and_port_text(saddr), ipv4_and_port_room, buffer, size);
            if (holds(*address, AF_INET6))
                return give_text(ip_and_port_text(saddr), ipv6_and_port_room, buffer, size);
            // Also reached when the family is known but ca_size doesn't fit it, so the number in
            // the trace may be a valid family.
            return unknown_family("Invalid addr family %d\n", saddr.sa_family);
        case CA_PIPE:
            return give_text(named.name, 0, buffer, size);
        case CA_PORT:
            return give_text(std::to_string(named.port), port_room, buffer, size);
        case CA_HOSTPORT:
            // The room grows with the name: "db[7000]" has 8 characters, but needs a size above 2
            // + 13, so at least 16.
            return give_text(std::string(named.name) + "[" + std::to_string(named.port) + "]",
                             std::strlen(named.name) + host_and_port_room, buffer, size);
        default:
            return unknown_family("Invalid caddr family %d\n", address->ca_family);
    }
}

const char* ConnAddressToStringDebug(const CONN_ADDRESS* address, char* buffer, int size) {
    // A buffer that is too short ends as "(InvalidAddr)" too, cut to fit, though the address may
    // be fine.
    return ConnAddressToString(address, buffer, size) == 0 ? buffer : instead("(InvalidAddr)", buffer, size);
}

const char* ConnSockAddrToStringDebug(const CONN_SOCKADDR* address, char* buffer, int size) {
    // The cast keeps the comparison signed, so that a negative size is refused here.
    if (!buffer || size <= static_cast<int>(ipv4_room)) return instead("(InvalidArg)", buffer, size);
    if (!address) return instead("(InvalidAddr)", buffer, size);
    // IPv4 goes through instead, not give_text, so a buffer of 17 to 21 bytes gets a long text cut
    // within the port. IPv6 is given whole or not at all.
    if (address->sa_family == AF_INET) return instead(ip_and_port_text(*address).c_str(), buffer, size);
    if (address->sa_family != AF_INET6) return instead("(InvalidAF)", buffer, size);
    const int result = give_text(ip_and_port_text(*address), ipv6_and_port_room, buffer, size);
    return result == 0 ? buffer : instead("(InvalidArg)", buffer, size);
}

// IPv4 comes as the bare address, IPv6 in brackets with its port. The length is set on success
// only, and doesn't count the null.
int ConnPrintIPAddress(const CONN_ADDRESS* address, char* buffer, int size, int* length) {
    if (!address) return conn_null_argument("addr");
    if (!buffer) return conn_null_argument("str");
    if (!length) return conn_null_argument("len");
    int result = CONN_ERROR_ARG;
    if (holds(*address, AF_INET)) result = give_text(ip_text(address->addr.saddr), ipv4_room, buffer, size);
    if (holds(*address, AF_INET6))
        result = give_text(ip_and_port_text(address->addr.saddr), ipv6_and_port_room, buffer, size);
    if (result == 0) *length = static_cast<int>(std::strlen(buffer));
    return result;
}

int ConnAddressPrint(const CONN_ADDRESS* address, const char* format, char* buffer, int size) {
    if (!address) return conn_null_argument("addr");
    if (!format) return conn_null_argument("fmt");
    if (!buffer) return conn_null_argument("str");
    // The text is put together here first, so a bad format or address leaves the caller's buffer
    // untouched.
    std::string text;
    for (const char* at = format; *at; at++) {
        if (*at != '%') {
            text += *at;
            continue;
        }
        // A '%' at the very end steps onto the closing null, which isn't 'a', so the loop returns
        // before it could run past the format. "%%" is refused as well.
        if (*++at != 'a') return CONN_ERROR_ARG;
        // Must stay above ipv6_and_port_room, or each IPv6 address would be refused.
        char ip[64];
        int length = 0;
        const int result = ConnPrintIPAddress(address, ip, sizeof ip, &length);
        if (result != 0) return conn_traced("ConnPrintIPAddress(addr, str, size, &len)", result);
        text += ip;
    }
    return give_text(text, 0, buffer, size);
}

char* conn_ipv6_ntop(const sockaddr_in6* address, char* buffer, int size) {
    char text[INET6_ADDRSTRLEN];
    // A null address ends the test before inet_ntop; text is read only when this is true.
    const bool valid = address && inet_ntop(AF_INET6, &address->sin6_addr, text, sizeof text);
    if (buffer && size > 0) {
        if (valid)
            std::snprintf(buffer, static_cast<size_t>(size), "[%s]:%u", text, ntohs(address->sin6_port));
        else
            std::snprintf(buffer, static_cast<size_t>(size), "invalid");
    }
    return buffer;
}

bool conn_ipv6_aton(const char* text, in6_addr* address) {
    if (!text || !address) return false;
    std::string ip = text;
    constexpr size_t longest_in_brackets = 49;
    in_addr ipv4;
    if (inet_pton(AF_INET, text, &ipv4) == 1)
        ip = "::ffff:" + ip;
    else if (ip.size() > 2 && ip.size() <= longest_in_brackets && ip.front() == '[' && ip.back() == ']')
        ip = ip.substr(1, ip.size() - 2);
    return inet_pton(AF_INET6, ip.c_str(), address) == 1;
}
