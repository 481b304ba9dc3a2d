// The one lock of a library instance. It guards all that belongs to the instance:
// connections with their layers, timers, the table of descriptors, the resolver's
// state. It is given up, all levels of it, around each callback of the application and
// whatever else may block; whoever gave it up looks at the state again when it is back.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace quorvane {

// Recursive. In a single-threaded instance every operation is one test.
class InstanceLock {
public:
    explicit InstanceLock(bool multi_threaded) : real_(multi_threaded) {}

    void lock();
    void unlock();

    int give_up();  // all levels of the calling thread; returns how many
    void take_back(int levels);

    // Gives the lock up until someone calls notify() or the time has come; false: the time has come.
    bool wait_until(std::chrono::steady_clock::time_point end);
    void notify() {
        if (real_) changed_.notify_all();
    }

    bool multi_threaded() const { return real_; }

private:
    const bool real_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::atomic<std::thread::id> owner_{};
    int levels_ = 0;
};

using Locked = std::lock_guard<InstanceLock>;

// Without the lock for its own lifetime.
class Unlocked {
public:
    explicit Unlocked(InstanceLock& lock) : lock_(lock), levels_(lock.give_up()) {}
    ~Unlocked() { lock_.take_back(levels_); }
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

private:
    InstanceLock& lock_;
    const int levels_;
};

}  // namespace quorvane
