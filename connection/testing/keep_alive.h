// For tests: whether the system watches a connection, and ends it once the peer has vanished without a word.
#pragma once

#include <sys/socket.h>

inline bool has_keep_alive(int fd) {
    int is_on = 0;
    socklen_t size = sizeof is_on;
    return getsockopt(fd, SOL_SOCKET, SO_KEEPALIVE, &is_on, &size) == 0 && is_on;
}
