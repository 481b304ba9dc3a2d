#include "foundation/threads/process_end.h"

#include <atomic>

using std::chrono::steady_clock;

static std::atomic<steady_clock::rep> begun = 0;  // 0: not yet

void begin_process_end() {
    steady_clock::rep not_yet = 0;
    begun.compare_exchange_strong(not_yet, steady_clock::now().time_since_epoch().count());
}

bool is_process_ending() {
    return begun != 0;
}

steady_clock::time_point end_deadline() {
    const steady_clock::rep start = begun;
    return (start ? steady_clock::time_point(steady_clock::duration(start)) : steady_clock::now()) +
           time_to_end;
}
