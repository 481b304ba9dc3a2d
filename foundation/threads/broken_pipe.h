// Whoever reads a program's output may end before it.
#pragma once

#include <pthread.h>

#include <cerrno>
#include <csignal>
#include <ctime>

namespace quorvane {

// While it lives, what this thread writes to a pipe that nobody reads fails like any other write. Otherwise
// the signal SIGPIPE would end the whole program, which may want to keep what it does about that signal.
class BrokenPipeIsAnError {
public:
    BrokenPipeIsAnError() {
        sigemptyset(&broken_pipe_);
        sigaddset(&broken_pipe_, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &broken_pipe_, &before_);
    }
    ~BrokenPipeIsAnError() {
        const int error = errno;  // those who print what went wrong look at it afterwards, too
        constexpr timespec at_once{};
        int cancellation;  // when a thread ends in a destructor, the whole program does
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &cancellation);
        if (!sigismember(&before_, SIGPIPE)) sigtimedwait(&broken_pipe_, nullptr, &at_once);
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
        pthread_setcancelstate(cancellation, nullptr);
        errno = error;
    }
    BrokenPipeIsAnError(const BrokenPipeIsAnError&) = delete;
    BrokenPipeIsAnError& operator=(const BrokenPipeIsAnError&) = delete;

private:
    sigset_t broken_pipe_, before_;
};

}  // namespace quorvane
