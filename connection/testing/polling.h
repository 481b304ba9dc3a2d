// For tests that let the connection library work in the meantime.
#pragma once

#include <functional>

#include "connection/connlib.h"

inline bool poll_until(const std::function<bool()>& done, int milliseconds = 30'000) {
    for (const int64_t end = g_clock64() + milliseconds; !done();)
        if (g_clock64() > end || ConnPoll(CONN_POLL_ALL, 5, nullptr) >= CONN_ERROR_INIT) return false;
    return true;
}
