// Helpers for bare sockets, whoever owns them, and for the names of hosts.
#include <fcntl.h>
#include <linux/sockios.h>
#include <linux/tcp.h>
#include <netinet/ip.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "connection/connlib.h"
#include "connection/trace.h"
#include "foundation/text/safe.h"

using namespace quorvane;

int _ConnScanSocket(int fd, int mode, int timeout, int* ready) {
    constexpr int readable = 1, writable = 2;
    pollfd waited = {fd, 0, 0};
    if (mode & readable) waited.events |= POLLIN;
    if (mode & writable) waited.events |= POLLOUT;
    const int result = poll(&waited, 1, timeout);
    if (result == 0 || (result < 0 && errno == EINTR)) return CONN_TIME_PASSED;
    if (result < 0) {
        conn_debug_line("Pool fails %d\n", errno);
        return CONN_ERROR_SCAN;
    }
    if (ready) *ready = (waited.revents & POLLIN ? readable : 0) | (waited.revents & POLLOUT ? writable : 0);
    return 0;
}

int _ConnGetSockPort(int fd, int& port) {
    CONN_ADDRESS address = {};
    socklen_t size = sizeof address.addr.saddr;
    if (getsockname(fd, reinterpret_cast<sockaddr*>(&address.addr.saddr), &size) != 0) return CONN_ERROR_ARG;
    address.ca_family = CA_SOCKADDR;
    return ConnAddressGetPort(&address, &port);
}

int ConnTestSocketIOError(int err) {
    return err == EINTR || err == EAGAIN ? 0 : CONN_ERROR_IO;
}

int conn_set_non_blocking(int sd, int flag) {
    const int flags = fcntl(sd, F_GETFL);
    if (flags == -1) return -1;
    return fcntl(sd, F_SETFL, flag ? flags | O_NONBLOCK : flags & ~O_NONBLOCK) == -1 ? -1 : 0;
}

int conn_set_nodelay(int sd, int flag) {
    return setsockopt(sd, IPPROTO_TCP, TCP_NODELAY, &flag, sizeof flag);
}

int conn_set_keep_alive(int sd) {
    constexpr int longest_pause = 44;  // TCP_RTO_MAX_MS, which only the newest headers have
    constexpr std::pair<int, int> periods[] = {
        {TCP_KEEPIDLE, 30},  // in seconds
        {TCP_KEEPINTVL, 10},
        {TCP_KEEPCNT, 3},
        // In milliseconds, while bytes are on their way, from Linux 6.15 on; it takes a quarter of an hour
        // without. TCP_USER_TIMEOUT would lose those who read slowly, too.
        {longest_pause, 5000},
    };
    for (const auto& [option, value] : periods) setsockopt(sd, IPPROTO_TCP, option, &value, sizeof value);
    const int on = 1;
    return setsockopt(sd, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
}

size_t conn_unacknowledged(int fd) {
    int size = 0;
    return ioctl(fd, SIOCOUTQ, &size) == 0 ? static_cast<size_t>(size) : 0;
}

ConnArrived conn_arrived(int fd) {
    int unread = 0;
    tcp_info info{};
    socklen_t size = sizeof info;
    getsockopt(fd, IPPROTO_TCP, TCP_INFO, &info, &size);
    ioctl(fd, SIOCINQ, &unread);
    return {info.tcpi_bytes_received, unread};
}

int conn_get_tos(int sd) {
    int tos = 0;
    socklen_t size = sizeof tos;
    if (sd < 0 || getsockopt(sd, IPPROTO_IP, IP_TOS, &tos, &size) == 0) return tos;
    conn_trace_line("conn_get_tos(%d) failed\n", sd);
    return 0;
}

int conn_set_tos(int sd, int tos) {
    if (sd < 0 || tos > 0xFF) return 0;
    const int value = tos & 0xFF;
    const int result = setsockopt(sd, IPPROTO_IP, IP_TOS, &value, sizeof value);
    if (conn_trace_flags & CONN_TRACE_CALL) {
        conn_printf("conn_set_tos(%d, 0x%X) %s\n", sd, tos, result == 0 ? "ok" : "failed");
        const int found = conn_get_tos(sd);
        if (found != value) conn_printf("conn_set_tos: warning tos(0x%X) != tos2(0x%X)\n", value, found);
    }
    return result;
}

int conn_gethostbyname(sockaddr_in* sin, const char* hostname, int port) {
    CONN_ADDRESS found;
    if (!hostname || conn_getaddrinfo(hostname, port, nullptr, &found) != 0) return -1;
    std::memcpy(sin, &found.addr.saddr, sizeof *sin);
    return 0;
}

int conn_hostcmp(const char* host1, const char* host2) {
    if (safe_strcmp(host1, host2) == 0) return 0;
    sockaddr_in first, second;
    if (conn_gethostbyname(&first, host1, 0) != 0 || conn_gethostbyname(&second, host2, 0) != 0) return -1;
    const int order = std::memcmp(&first.sin_addr, &second.sin_addr, sizeof first.sin_addr);
    return order < 0 ? -1 : order > 0;
}
