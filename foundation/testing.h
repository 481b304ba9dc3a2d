// For tests that wait for another thread or program.
#pragma once

#include <chrono>
#include <functional>
#include <thread>

// False when it doesn't come to pass within half a minute.
inline bool wait_until(const std::function<bool()>& is_so) {
    using namespace std::chrono;
    for (const auto end = steady_clock::now() + 30s; !is_so(); std::this_thread::sleep_for(5ms))
        if (steady_clock::now() > end) return false;
    return true;
}
