// Polling as the older interface does it, and its main loop.
#include <sys/time.h>

#include <algorithm>
#include <atomic>
#include <climits>

#include "connection/sockets/status.h"

using namespace quorvane;

namespace {

constexpr int check_socket = 0x20;  // a failed connection ends the scan at once

std::atomic<int> conn_time_to_leave{0};

int messages_waiting(int result, int requests) {
    return result == 0 ? requests : result == CONN_TIME_PASSED ? -2 : -1;
}

int in_milliseconds(long seconds) {
    return static_cast<int>(std::clamp(seconds, 0L, INT_MAX / 1000 - 1L)) * 1000;
}

// Milliseconds until then; 0 when it has passed.
int time_left(const timeval& stop_time) {
    timeval now, left;
    gettimeofday(&now, nullptr);
    timersub(&stop_time, &now, &left);
    return left.tv_sec < 0 ? 0 : in_milliseconds(left.tv_sec) + static_cast<int>(left.tv_usec / 1000);
}

}  // namespace

int conn_multi_scan(fd_set* fd_mask, int timeout_msec, int mode) {
    int requests = 0;
    const int result =
        fd_mask ? _ConnPoll(fd_mask, mode, timeout_msec, &requests) : ConnPoll(mode, timeout_msec, &requests);
    return messages_waiting(result, requests);
}

int conn_multi_scan_stv(fd_set* fd_mask, timeval* stop_time, int mode) {
    return conn_multi_scan(fd_mask, time_left(*stop_time), mode);
}

int conn_scan_socket_msec(int fd, int timeout_msec, int mode) {
    if (fd < 0) return -1;
    int requests = 0;
    if (mode & check_socket) mode &= ~0x700;
    const int result = _ConnPoll(handle_of(fd), mode, timeout_msec, &requests);
    if (mode & check_socket && result != 0 && conn_check_socket_status(fd) != 0) return -1;
    return messages_waiting(result, requests);
}

int conn_scan_socket_stv(int fd, timeval* stop_time, int mode) {
    return conn_scan_socket_msec(fd, time_left(*stop_time), mode);
}

int conn_scan_socket(int fd, int timeout, int mode) {
    return conn_scan_socket_msec(fd, timeout < 0 ? timeout : in_milliseconds(timeout), mode);
}

int conn_scan_input(int fd, int timeout) {
    return conn_scan_socket(fd, timeout, CONN_POLL_CONNECTION);
}

void conn_main_loop() {
    const int longest_wait = conn_param_max_select_tout;
    conn_time_to_leave = 0;
    conn_ignore_signals();
    int result = 0;
    while (conn_time_to_leave == 0 && (result == 0 || result == -2))
        result = conn_multi_scan(nullptr, longest_wait > 0 ? longest_wait : -1, CONN_POLL_ALL);
}

void conn_shutdown() {
    ++conn_time_to_leave;
    ConnShutDown();
}

void conn_do_clearance() {
    --conn_time_to_leave;
}
void conn_ignore_signals() {}
