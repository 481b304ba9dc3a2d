/*
 * Lets a thread wait, for a limited time, until other threads are out of their callbacks. Each
 * waiter records whom it waits for, and those records form chains that are searched before every
 * wait, so threads waiting on each other do not block; a leaving thread wakes the waiters.
 */
#include "connection/events/callback_waits.h"

#include <algorithm>
#include <utility>

#include "connection/locks.h"

namespace quorvane {

bool CallbackWaits::until_left(const std::function<std::thread::id()>& inside) {
    int64_t patience = 1000;       // milliseconds
    constexpr int64_t step = 100;  // a standstill of the whole machine counts no more
    const std::thread::id self = std::this_thread::get_id();
    int64_t last = g_clock64();
    for (std::thread::id other; (other = inside()) != std::thread::id() && other != self;) {
        // Waiting here would close a circle, so this counts as success although the other thread
        // is still inside.
        if (waits_for(other, self)) return true;
        const int64_t time = g_clock64();
        // One pass costs at most 100, so a 5000 ms stall still leaves 900 of 1000.
        patience -= std::min(time - std::exchange(last, time), step);
        if (patience <= 0) return false;
        waits_for_[self] = other;
        lock_.wait_until(std::chrono::steady_clock::now() + std::chrono::milliseconds(step));
        waits_for_.erase(self);
    }
    return true;
}

bool CallbackWaits::until_all_left() {
    const std::thread::id self = std::this_thread::get_id();
    const auto other = [&] {
        const auto found = std::find_if(inside_.begin(), inside_.end(), [&](std::thread::id each) {
            return each != self && !waits_for(each, self);
        });
        return found == inside_.end() ? std::thread::id() : *found;
    };
    return until_left(other);
}

void CallbackWaits::left() {
    if (!lock_.multi_threaded()) return;
    // The calling thread must be listed, as erasing end() is undefined.
    inside_.erase(std::find(inside_.begin(), inside_.end(), std::this_thread::get_id()));
    if (!waits_for_.empty()) lock_.notify();
}

// Directly or through others.
bool CallbackWaits::waits_for(std::thread::id thread, std::thread::id other) const {
    // Ends because until_left() never records a wait that closes a circle.
    for (auto next = waits_for_.find(thread); next != waits_for_.end(); next = waits_for_.find(next->second))
        if (next->second == other) return true;
    return false;
}

}  // namespace quorvane
