#include "connection/socket_owner.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

namespace quorvane {

namespace {

struct Owner {
    uid_t user;    // root while no process has the socket
    bool is_held;  // by a process
};

struct End {
    int family;
    uint32_t address[4];  // IPv4 has the first word only; each as the machine reads its bytes
    uint16_t port;
};

// Where IPv6 sees a mapped address, the socket at the other end may be one of IPv4.
End end_of(const CONN_ADDRESS& address) {
    const void* at = &address.addr.saddr;
    if (address.addr.saddr.sa_family == AF_INET) {
        const auto& ipv4 = *static_cast<const sockaddr_in*>(at);
        return {AF_INET, {ipv4.sin_addr.s_addr}, ipv4.sin_port};
    }
    const auto& ipv6 = *static_cast<const sockaddr_in6*>(at);
    End end{AF_INET6, {}, ipv6.sin6_port};
    std::memcpy(end.address, &ipv6.sin6_addr, sizeof end.address);
    return IN6_IS_ADDR_V4MAPPED(&ipv6.sin6_addr) ? End{AF_INET, {end.address[3]}, end.port} : end;
}

// As the system's table shows it.
std::string as_listed(const End& end, bool as_ipv6) {
    char text[48];
    const uint32_t* words = end.address;
    if (end.family == AF_INET6)
        snprintf(text, sizeof text, "%08X%08X%08X%08X:%04X", words[0], words[1], words[2], words[3],
                 ntohs(end.port));
    else
        snprintf(text, sizeof text, "%s%08X:%04X", as_ipv6 ? "0000000000000000FFFF0000" : "", words[0],
                 ntohs(end.port));
    return text;
}

std::optional<Owner> owner_in(const char* table, const std::string& ends) {
    std::ifstream in(table);
    for (std::string line; std::getline(in, line);) {
        const size_t found = line.find(ends);
        if (found == std::string::npos) continue;
        std::istringstream rest(line.substr(found + ends.size()));
        std::string state, queues, timer, retransmits, timeout;
        uid_t owner;
        uint64_t inode;
        if (rest >> state >> queues >> timer >> retransmits >> owner >> timeout >> inode)
            return Owner{owner, inode != 0};
    }
    return {};
}

// Of the socket that leads from `from` to `to`; nothing when this machine has none.
std::optional<Owner> owner_in_tables(const End& from, const End& to) {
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
std::optional<Owner> owner_from_diagnosis(const End& from, const End& to) {
    struct {
        nlmsghdr head;
        inet_diag_req_v2 wanted;
    } question{};
    question.head.nlmsg_len = sizeof question;
    question.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.head.nlmsg_flags = NLM_F_REQUEST;
    question.wanted.sdiag_family = uint8_t(from.family);
    question.wanted.sdiag_protocol = IPPROTO_TCP;
    inet_diag_sockid& id = question.wanted.id;
    id.idiag_cookie[0] = id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    id.idiag_sport = from.port;
    id.idiag_dport = to.port;
    std::memcpy(id.idiag_src, from.address, sizeof id.idiag_src);
    std::memcpy(id.idiag_dst, to.address, sizeof id.idiag_dst);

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
    if (!is_found) return {};
    return Owner{answer.socket.idiag_uid, answer.socket.idiag_inode != 0};
}

std::optional<Owner> owner_of_other_end(CONN_HANDLE* connection) {
    CONN_ADDRESS local, remote;
    if (ConnGetAddress(connection, &local, &remote) != CONN_SUCCESS) return {};
    const End here = end_of(local), there = end_of(remote);
    static std::atomic<bool> has_diagnosis = false;  // it has told of our own end once
    if (!has_diagnosis) has_diagnosis = owner_from_diagnosis(here, there).has_value();
    return has_diagnosis ? owner_from_diagnosis(there, here) : owner_in_tables(there, here);
}

}  // namespace

std::optional<uid_t> user_at_other_end(CONN_HANDLE* connection) {
    const std::optional<Owner> owner = owner_of_other_end(connection);
    return owner && owner->is_held ? std::optional(owner->user) : std::nullopt;
}

bool is_our_own(CONN_HANDLE* connection, bool closed_counts) {
    const std::optional<Owner> owner = owner_of_other_end(connection);
    return owner && (owner->is_held ? owner->user == geteuid() : closed_counts);
}

}  // namespace quorvane
