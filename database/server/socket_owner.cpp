#include "database/server/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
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
std::optional<uid_t> owner_in_tables(const CONN_ADDRESS& from, const CONN_ADDRESS& to) {
    for (int tries = 0; tries < 3; ++tries)  // a table that changes while it is read may lack a line
        for (const bool as_ipv6 : {false, true})
            if (const auto owner =
                    owner_in(as_ipv6 ? "/proc/net/tcp6" : "/proc/net/tcp",
                             " " + as_listed(from, as_ipv6) + " " + as_listed(to, as_ipv6) + " "))
                return owner;
    return {};
}

// The same from the system's network diagnosis, which looks for the one socket only: the tables take long
// where there are many connections, and every stranger on the port costs a look. Nothing, too, where it is
// missing.
std::optional<uid_t> owner_from_diagnosis(const CONN_ADDRESS& from, const CONN_ADDRESS& to) {
    struct {
        nlmsghdr head;
        inet_diag_req_v2 wanted;
    } question{};
    question.head.nlmsg_len = sizeof question;
    question.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.head.nlmsg_flags = NLM_F_REQUEST;
    question.wanted.sdiag_family = uint8_t(from.addr.saddr.sa_family);
    question.wanted.sdiag_protocol = IPPROTO_TCP;
    inet_diag_sockid& id = question.wanted.id;
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    const auto describe = [](const CONN_ADDRESS& end, uint16_t& port, uint32_t(&address)[4]) {
        const void* at = &end.addr.saddr;
        const auto& ipv4 = *static_cast<const sockaddr_in*>(at);
        const auto& ipv6 = *static_cast<const sockaddr_in6*>(at);
        const bool is_ipv6 = end.addr.saddr.sa_family == AF_INET6;
        port = is_ipv6 ? ipv6.sin6_port : ipv4.sin_port;
        if (is_ipv6)
            std::memcpy(address, &ipv6.sin6_addr, sizeof address);
        else
            address[0] = ipv4.sin_addr.s_addr;
    };
    describe(from, id.idiag_sport, id.idiag_src);
    describe(to, id.idiag_dport, id.idiag_dst);

    struct {
        nlmsghdr head;
        inet_diag_msg socket;
        char more[1000];
    } answer{};
    const int fd = socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    const bool is_answered = send(fd, &question, sizeof question, 0) == ssize_t(sizeof question) &&
                             recv(fd, &answer, sizeof answer, MSG_DONTWAIT) > 0;
    if (fd >= 0) close(fd);
    // Without such a connection it may tell of a port where somebody listens.
    const bool is_found = is_answered && answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY &&
                          answer.socket.id.idiag_dport == id.idiag_dport;
    return is_found ? std::optional<uid_t>(answer.socket.idiag_uid) : std::nullopt;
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
    static bool has_diagnosis = false;  // it has told of our own end once
    has_diagnosis = has_diagnosis || owner_from_diagnosis(here, there);
    const std::optional<uid_t> owner =
        has_diagnosis ? owner_from_diagnosis(there, here) : owner_in_tables(there, here);
    return owner ? *owner == geteuid() : !is_local;
}
