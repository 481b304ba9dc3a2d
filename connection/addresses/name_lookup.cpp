// Names to addresses and back through the system's resolver, which blocks the caller for as long as it takes.
// Slow and failed look-ups are always reported: they explain why a program stood still.
#include <arpa/inet.h>
#include <netdb.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "connection/addresses/address.h"
#include "connection/locks.h"
#include "connection/options.h"
#include "connection/results.h"
#include "connection/trace.h"
#include "foundation/text/timestr.h"

using namespace quorvane;

namespace {

// A look-up of exactly 100 ms is already reported.
constexpr int slow_lookup_msec = 100;

// Frees the whole list at once, on whichever path the caller returns. Pointers to single answers,
// and their names, are good only while the owner lives.
struct FreeAnswers {
    void operator()(addrinfo* answers) const { freeaddrinfo(answers); }
};
using Answers = std::unique_ptr<addrinfo, FreeAnswers>;

// The addresses of the name, the first with the canonical name; nothing when it has none.
Answers look_up(const char* name, int family, int flags) {
    // Taken before the resolver blocks, since the line for a failure shows both when the look-up
    // began and when it ended.
    const std::string start_stamp = time__stamp();
    const int64_t start = g_clock64();
    // The fields that aren't set below must be zero, as getaddrinfo demands of its hints.
    addrinfo wanted = {};
    wanted.ai_family = family;
    wanted.ai_socktype = SOCK_STREAM;  // else every address comes once for each type
    // The canonical name is asked for each time, because give_canonical_name reads it from the
    // first answer.
    wanted.ai_flags = flags | AI_CANONNAME;
    addrinfo* found = nullptr;
    const int error = getaddrinfo(name, nullptr, &wanted, &found);
    if (error != 0) {
        // EAI_SYSTEM only says that the reason is in errno. It is read before the calls below,
        // which might change it.
        const int number = error == EAI_SYSTEM ? errno : error;
        conn_count_error();
        conn_printf("._%s_%s_error: %s:%d cannot resolve name '%s', errno=%d\n", start_stamp.c_str(),
                    time__stamp(), "ConnNS", __LINE__, name, number);
        return nullptr;
    }
    const int took = static_cast<int>(g_clock64() - start);
    if (took >= slow_lookup_msec)
        conn_printf("._%s_DNS resolution took (%d ms). Name=%s\n", time__stamp(), took, name);
    return Answers(found);
}

// A null canonical_name means that the caller doesn't want it, which counts as success. Any
// failure to store the name is passed on as CONN_ERROR_ARG, whatever the call itself gave.
int give_canonical_name(const addrinfo& first, int port, CONN_ADDRESS* canonical_name) {
    if (!canonical_name || ConnInitHostPortAddress(canonical_name, first.ai_canonname, port) == 0) return 0;
    return conn_traced("ConnInitHostPortAddress(fqdn,ent->h_name,port)", CONN_ERROR_ARG);
}

int reverse_look_up(const void* address, int size, int flags, CONN_ADDRESS* name) {
    // sizeof doesn't evaluate its operand, so this holds for a null name too. The array is as
    // large as the field that the host is meant for.
    char host[sizeof name->addr.addr_ex.name];
    if (getnameinfo(static_cast<const sockaddr*>(address), static_cast<socklen_t>(size), host, sizeof host,
                    nullptr, 0, flags) != 0) {
        conn_error_line("cannot resolve ip address to the FQDN\n");
        return CONN_ERROR_RESOLVE;
    }
    conn_trace_line("address resolved to: %s\n", host);
    // Without a name to fill, the call only tells whether the address can be resolved. The port is
    // 0, as only the host was looked up.
    return name ? ConnInitHostPortAddress(name, host, 0) : 0;
}

// The name that belongs to a socket address.
int name_of(const CONN_ADDRESS& address, CONN_ADDRESS* name) {
    const CONN_SOCKADDR& saddr = address.addr.saddr;
    // With IPv6 enabled, an IPv6 address without a name comes back as text. All others take the
    // way that fails unless a real name is found.
    return saddr.sa_family == AF_INET6 && conn_is_ipv6_enable()
               ? conn_ipv6_getnameinfo(&saddr, address.ca_size, name)
               : conn_getnameinfo(reinterpret_cast<const sockaddr_in*>(&saddr), address.ca_size, name);
}

// The forward look-up that the IPv6 switch chooses.
int address_of(const char* host, int port, CONN_ADDRESS* name, CONN_ADDRESS* socket_address,
               ADDR_RESOLUTION_MODE mode) {
    // The mode counts for IPv6 only; the IPv4 look-up takes the first answer.
    return conn_is_ipv6_enable() ? conn_ipv6_getaddrinfo(host, port, name, socket_address, mode)
                                 : conn_getaddrinfo(host, port, name, socket_address);
}

}  // namespace

int conn_getaddrinfo(const char* name, int port, CONN_ADDRESS* canonical_name, CONN_ADDRESS* socket_address) {
    const Answers answers = look_up(name, AF_INET, 0);
    if (!answers) return CONN_ERROR_RESOLVE;
    if (socket_address) {
        sockaddr_in address;
        // The look-up asked for AF_INET alone, so each answer is a sockaddr_in. No service was
        // given to the resolver, so the port is still to be filled in, in network order.
        std::memcpy(&address, answers->ai_addr, sizeof address);
        address.sin_port = htons(static_cast<uint16_t>(port));
        ConnInitSocketAddress(socket_address, &address, sizeof address);
    }
    return give_canonical_name(*answers, port, canonical_name);
}

int conn_ipv6_getaddrinfo(const char* name, int port, CONN_ADDRESS* canonical_name, CONN_ADDRESS* destination,
                          ADDR_RESOLUTION_MODE mode) {
    // With these flags IPv4 addresses come too, mapped as ::ffff:a.b.c.d. So every answer is a
    // sockaddr_in6, which the casts below rely on.
    const Answers answers = look_up(name, AF_INET6, AI_V4MAPPED | AI_ALL);
    if (!answers) return CONN_ERROR_RESOLVE;
    if (destination) {
        const addrinfo* first_mapped = nullptr;
        const addrinfo* first_ipv6 = nullptr;
        for (const addrinfo* answer = answers.get(); answer; answer = answer->ai_next) {
            const in6_addr& ip = reinterpret_cast<const sockaddr_in6*>(answer->ai_addr)->sin6_addr;
            // A link-local address is of use only together with its interface, and just the bare
            // IP is passed on below.
            if (IN6_IS_ADDR_LINKLOCAL(&ip)) continue;
            const addrinfo*& first = IN6_IS_ADDR_V4MAPPED(&ip) ? first_mapped : first_ipv6;
            if (!first) first = answer;
        }
        // The mode is checked only when a destination is wanted, and after the look-up, so a bad
        // one still costs the wait.
        if (mode != RES_IPV4_V6 && mode != RES_IPV6_V4) return CONN_ERROR_ARG;
        const addrinfo* preferred = mode == RES_IPV4_V6 ? first_mapped : first_ipv6;
        // The mode is a preference: with RES_IPV4_V6 and no mapped answer, the first IPv6 one is
        // taken. Nothing is left only if all were link-local.
        if (!preferred) preferred = first_mapped ? first_mapped : first_ipv6;
        if (!preferred) return CONN_ERROR_RESOLVE;
        address_from_ipv6(reinterpret_cast<const sockaddr_in6*>(preferred->ai_addr)->sin6_addr, port,
                          destination);
    }
    // Takes the list's first answer, not the preferred one, because the resolver puts the
    // canonical name there alone.
    return give_canonical_name(*answers, port, canonical_name);
}

int conn_getnameinfo(const sockaddr_in* address, int size, CONN_ADDRESS* name) {
    // NI_NAMEREQD makes an address without a name an error, where the resolver would otherwise
    // give its digits.
    return reverse_look_up(address, size, NI_NAMEREQD, name);
}

int conn_ipv6_getnameinfo(const void* address, int size, CONN_ADDRESS* name) {
    return reverse_look_up(address, size, 0, name);  // the address as text when it has no name
}

int ConnAddressResolve(const CONN_ADDRESS* address, int /*flags*/, CONN_ADDRESS* name,
                       CONN_ADDRESS* socket_address, ADDR_RESOLUTION_MODE mode) {
    if (!address) return conn_null_argument("addr");
    const CONN_ADDR_EX& named = address->addr.addr_ex;
    CONN_ADDRESS found;
    switch (address->ca_family) {
        case CA_HOSTPORT:
            // A literal needs no forward look-up. It goes on like a socket address, and the
            // resolver is asked only if the caller wants a name.
            if (!address_from_literal(named.name, named.port, &found))
                return address_of(named.name, named.port, name, socket_address, mode);
            break;
        case CA_SOCKADDR:
            found = *address;
            break;
        case CA_PORT: {
            // Filled before the host's name is sought, so it is set even if that fails. The
            // look-up below then gets null in its place, and its mode plays no part.
            if (socket_address) any_address(named.port, socket_address);
            char host[256] = "";
            if (gethostname(host, sizeof host - 1) != 0) return CONN_ERROR_RESOLVE;
            return address_of(host, 0, name, nullptr, RES_IPV4_V6);
        }
        default:
            return CONN_ERROR_ARG;
    }
    // Stored before the reverse look-up, so the caller has the address even when no name is found.
    if (socket_address) *socket_address = found;
    return name ? name_of(found, name) : int{CONN_SUCCESS};
}

int ConnGetAddressInfo(const CONN_ADDRESS* address, int flags, CONN_ADDRINFO& out,
                       ADDR_RESOLUTION_MODE mode) {
    constexpr int literals_only = 1;
    if (!address) return conn_null_argument("addr");
    CONN_ADDRESS socket_address = {};
    // With this bit set, names are not passed to ConnAddressResolve, and kinds other than a socket
    // address or a host with port are refused.
    if (flags & literals_only) {
        if (address->ca_family != CA_SOCKADDR && address->ca_family != CA_HOSTPORT) return CONN_ERROR_RESOLVE;
        const int result = ConnAddressGetSockAddrLocal(address, &socket_address);
        if (result != 0) return result;
        // For a socket address, out.fqdn keeps what the caller had in it.
        if (address->ca_family == CA_HOSTPORT) out.fqdn = address->addr.addr_ex;
    } else {
        CONN_ADDRESS name = {};
        const int result = ConnAddressResolve(address, 0, &name, &socket_address, mode);
        // Results below CONN_ERROR_INIT count as success here. Both records were zeroed, so what
        // such a call leaves unset reaches the caller as zeros.
        if (result >= CONN_ERROR_INIT)
            return conn_traced("ConnAddressResolve(addr,0,&fqdn,&saddr, res_mode)", result);
        out.fqdn = name.addr.addr_ex;
    }
    out.sa_size = socket_address.ca_size;
    out.saddr = socket_address.addr.saddr;
    return 0;
}

int ConnResolveAddress(_CONN_INSTANCE* /*instance*/, _CONN_HANDLE* /*handle*/, const CONN_ADDRESS* address,
                       CONN_ADDRESS* out, ADDR_RESOLUTION_MODE mode) {
    // Stricter than ConnAddressResolve: a bare port is refused here. Instance and handle aren't
    // used.
    if (!address || (address->ca_family != CA_HOSTPORT && address->ca_family != CA_SOCKADDR))
        return CONN_ERROR_ARG;
    return ConnAddressGetSockAddrEx(address, out, mode);
}
