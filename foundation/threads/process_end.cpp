/*
 * Keeps the moment when the process was told to end and works out the deadlines from it. Until
 * begin_process_end() has stored one, they count from the present and move along with the clock.
 * The shared state is two atomics, so no lock is needed.
 */
#include "foundation/threads/process_end.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>

namespace quorvane {

using std::chrono::steady_clock;

static std::atomic<steady_clock::rep> begun = 0;  // 0: not yet
static std::atomic<steady_clock::time_point> put_off_to;

void begin_process_end() {
    steady_clock::rep not_yet = 0;
    // Stores the time only while `begun` is 0, so a repeated signal doesn't lengthen the end.
    begun.compare_exchange_strong(not_yet, steady_clock::now().time_since_epoch().count());
}

bool is_process_ending() {
    return begun != 0;
}

void end_at_signal(int signal) {
    if (getpid() != 1) return;
    struct sigaction present {};
    sigaction(signal, nullptr, &present);
    // _exit() may be called in a signal handler, unlike exit(). SIGTERM, 15, gives code 143.
    if (present.sa_handler != SIG_IGN) std::signal(signal, [](int number) { _exit(128 + number); });
}

static steady_clock::time_point begin() {
    const steady_clock::rep start = begun;
    return start ? steady_clock::time_point(steady_clock::duration(start)) : steady_clock::now();
}

steady_clock::time_point end_deadline() {
    return std::max(begin() + time_to_end, put_off_to.load());
}

void put_off_end(steady_clock::time_point to) {
    // At most 2 + 4 = 6 seconds after the beginning, which stays below the 10 of forced_end().
    put_off_to = std::min(to, begin() + time_to_end + extra_time_to_end);
}

steady_clock::time_point forced_end() {
    return begin() + longest_end;
}

}  // namespace quorvane
