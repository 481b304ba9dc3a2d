#include "database/server/socket_owner.h"

#include <unistd.h>

#include <cstring>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

namespace {

// An end of a connection as the system's table shows it: each word of the address as the machine reads it.
std::string as_listed(const CONN_ADDRESS& address, bool as_ipv6) {
    char text[48];
    const void* end = &address.addr.saddr;
    if (address.addr.saddr.sa_family == AF_INET6) {
        const auto& ipv6 = *static_cast<const sockaddr_in6*>(end);
        uint32_t words[4];
        std::memcpy(words, &ipv6.sin6_addr, sizeof words);
        snprintf(text, sizeof text, "%08X%08X%08X%08X:%04X", words[0], words[1], words[2], words[3],
                 ntohs(ipv6.sin6_port));
    } else {
        const auto& ipv4 = *static_cast<const sockaddr_in*>(end);
        snprintf(text, sizeof text, "%s%08X:%04X", as_ipv6 ? "0000000000000000FFFF0000" : "",
                 ipv4.sin_addr.s_addr, ntohs(ipv4.sin_port));
    }
    return text;
}

std::optional<uid_t> owner_in(const char* table, const std::string& ends) {
    std::ifstream in(table);
    for (std::string line; std::getline(in, line);) {
        const size_t found = line.find(ends);
        if (found == std::string::npos) continue;
        std::istringstream rest(line.substr(found + ends.size()));
        std::string state, queues, timer, retransmits;
        uid_t owner;
        if (rest >> state >> queues >> timer >> retransmits >> owner) return owner;
    }
    return {};
}

// Of the socket that leads from `from` to `to`; nothing when this machine has none.
std::optional<uid_t> owner_of(const CONN_ADDRESS& from, const CONN_ADDRESS& to) {
    for (int tries = 0; tries < 3; ++tries)  // a table that changes while it is read may lack a line
        for (const bool as_ipv6 : {false, true})
            if (const auto owner =
                    owner_in(as_ipv6 ? "/proc/net/tcp6" : "/proc/net/tcp",
                             " " + as_listed(from, as_ipv6) + " " + as_listed(to, as_ipv6) + " "))
                return owner;
    return {};
}

std::string host_of(const CONN_ADDRESS& address) {
    char host[300] = "";
    ConnAddressGetHost(&address, host, sizeof host);
    return host;
}

}  // namespace

bool is_own_or_remote(CONN_HANDLE* connection) {
    CONN_ADDRESS here, there;
    if (ConnGetAddress(connection, &here, &there) != CONN_SUCCESS) return false;
    const std::string host = host_of(there);
    const bool is_local = host == host_of(here) || host.starts_with("127.");
    const std::optional<uid_t> owner = owner_of(there, here);
    return owner ? *owner == geteuid() : !is_local;
}
