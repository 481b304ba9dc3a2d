// For tests that let the connection library work in the meantime.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>

#include "connection/connlib.h"

// A time limit for a loop. Of each round, no more counts than a poll waits for: the rest is due to a machine
// that is busy, or stands still for a minute, as virtual ones do.
class Patience {
public:
    explicit Patience(int milliseconds) : left_(milliseconds) {}
    bool is_over() {
        const int64_t now = g_clock64();
        left_ -= std::min<int64_t>(now - std::exchange(last_, now), 10);
        return left_ <= 0;
    }

private:
    int64_t left_;
    int64_t last_ = g_clock64();
};

inline bool poll_until(const std::function<bool()>& done, int milliseconds = 30'000) {
    for (Patience patience(milliseconds); !done();)
        if (patience.is_over() || ConnPoll(CONN_POLL_ALL, 5, nullptr) >= CONN_ERROR_INIT) return false;
    return true;
}
