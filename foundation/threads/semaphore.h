// A counter that is waited for. Unlike the standard library's, a wait also ends when the thread has handled a
// signal.
#pragma once

#include <semaphore.h>

#include <ctime>
#include <limits>

namespace quorvane {

class Semaphore {
public:
    explicit Semaphore(unsigned count = 0) { sem_init(&semaphore_, 0, count); }
    ~Semaphore() { sem_destroy(&semaphore_); }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    void post() { sem_post(&semaphore_); }
    bool wait() {  // false after a signal
        // sem_wait() would go on after the handlers that signal() installs.
        constexpr timespec never{std::numeric_limits<time_t>::max(), 0};
        return sem_timedwait(&semaphore_, &never) == 0;
    }

private:
    sem_t semaphore_;
};

}  // namespace quorvane
