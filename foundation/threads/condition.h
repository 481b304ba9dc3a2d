// A condition variable whose wait also ends when the thread has handled a signal, unlike the standard
// library's.
#pragma once

#include <semaphore.h>

#include <ctime>
#include <limits>
#include <mutex>

namespace quorvane {

class Condition {
public:
    Condition() { sem_init(&wakes_, 0, 0); }
    ~Condition() { sem_destroy(&wakes_); }
    Condition(const Condition&) = delete;
    Condition& operator=(const Condition&) = delete;

    bool wait(std::unique_lock<std::mutex>& lock) {  // false after a signal
        // sem_wait() would go on after the handlers that signal() installs.
        constexpr timespec never{std::numeric_limits<time_t>::max(), 0};
        ++waiting_;
        lock.unlock();
        const bool is_woken = sem_timedwait(&wakes_, &never) == 0;
        lock.lock();
        if (is_woken) return true;
        if (waiting_ > 0) return --waiting_, false;
        while (sem_wait(&wakes_) != 0) continue;  // somebody wakes us, too
        return true;
    }
    void wake_one() {  // under the lock
        if (waiting_ == 0) return;
        --waiting_;
        sem_post(&wakes_);
    }

private:
    sem_t wakes_;
    int waiting_ = 0;  // whom nobody has woken yet
};

}  // namespace quorvane
