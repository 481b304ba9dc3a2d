/*
 * Makes a recursive lock of a plain mutex, an owner and a count of levels, which give_up() hands
 * to the caller for take_back() and wait_until() sets aside while it waits.
 */
#include "connection/core/instance_lock.h"

namespace quorvane {

void InstanceLock::lock() {
    if (!real_) return;
    const std::thread::id self = std::this_thread::get_id();
    // Relaxed order is enough: a thread finds its own id here only if it stored it while holding
    // the mutex.
    if (owner_.load(std::memory_order_relaxed) != self) {
        mutex_.lock();
        owner_.store(self, std::memory_order_relaxed);
    }
    ++levels_;
}

void InstanceLock::unlock() {
    if (!real_ || --levels_ > 0) return;
    owner_.store({}, std::memory_order_relaxed);
    mutex_.unlock();
}

int InstanceLock::give_up() {
    if (!real_) return 0;
    const int levels = levels_;
    levels_ = 0;
    owner_.store({}, std::memory_order_relaxed);
    mutex_.unlock();
    return levels;
}

void InstanceLock::take_back(int levels) {
    if (!real_) return;
    mutex_.lock();
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    levels_ = levels;
}

bool InstanceLock::wait_until(std::chrono::steady_clock::time_point end) {
    if (!real_) return false;
    const int levels = levels_;
    levels_ = 0;
    owner_.store({}, std::memory_order_relaxed);
    // Adopts the mutex already held; release() below keeps it locked on return.
    std::unique_lock held(mutex_, std::adopt_lock);
    const bool notified = changed_.wait_until(held, end) == std::cv_status::no_timeout;
    held.release();
    owner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    levels_ = levels;
    return notified;
}

}  // namespace quorvane
