// The timers of the older interface, which call a plain function with a number.
#include <algorithm>
#include <climits>

#include "connection/core/engine.h"
#include "connection/sockets/status.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/timestr.h"

using namespace quorvane;

namespace {

// The caller's info comes by value, so the callback and its argument can be put into it here. A
// null callback and a failed creation both give 0, which no caller can take for a timer.
unsigned long add_timer(CONN_CREATE info, unsigned long msec, conn_timer_handler_t callback,
                        unsigned long arg) {
    if (!callback) return 0;
    // The callback travels as the cookie because these timers share one procedure,
    // OLD_CONN_TIMER_PROC, which casts it back.
    info.cookie = reinterpret_cast<void*>(callback);
    info.arg = arg;
    CONN_HTIMER* timer = nullptr;
    // The interval has to fit an int: 3,000,000,000 becomes INT_MAX instead of a negative number.
    const int result = ConnCreateTimer(&info, OLD_CONN_TIMER_PROC,
                                       static_cast<int>(std::min<unsigned long>(msec, INT_MAX)), &timer);
    // The id is the handle's bits, which conn_delete_timer turns back into a handle.
    return result < CONN_ERROR_INIT ? static_cast<unsigned long>(reinterpret_cast<uintptr_t>(timer)) : 0;
}

}  // namespace

int OLD_CONN_TIMER_PROC(CONN_EVENT* event) {
    reinterpret_cast<conn_timer_handler_t>(event->cookie)(static_cast<unsigned long>(event->arg));
    return ConnDefaultEventProc(event);
}

unsigned long conn_add_timer(unsigned long msec, conn_timer_handler_t callback, unsigned long arg) {
    return add_timer({}, msec, callback, arg);
}

unsigned long conn_add_mt_timer(int /*fd*/, unsigned long msecs, conn_timer_handler_t callback,
                                unsigned long arg) {
    return conn_add_timer(msecs, callback, arg);
}

unsigned long conn_add_bkgnd_timer(conn_timer_handler_t callback, unsigned long arg) {
    CONN_CREATE info = {};
    info.name = "$bkgnd";
    info.flags = CONN_TIMER_BACKGROUND;
    // An id of 0 means failure, and then the debug line stays out.
    const unsigned long id = add_timer(info, 0, callback, arg);
    if (conn_debug_timers && id) conn_printf("._%s_AddBgTimer(id=%lx)\n", time__stamp(), id);
    return id;
}

void conn_delete_timer(unsigned long id) {
    auto* timer = reinterpret_cast<CONN_HTIMER*>(static_cast<uintptr_t>(id));
    if (ConnDeleteTimer(&timer) != 0)
        comlib_printf(0, "ERROR: conn_delete_timer(%lx), timer not found\n", id);
}

void conn_delete_bkgnd_timer(unsigned long /*id*/) {}  // it runs once and can't be withdrawn

long conn_process_timers(void* /*reserved*/) {
    constexpr long without_timers = 50;
    ConnLib* lib = ConnLibInstance();
    if (!lib) return without_timers;
    const Entered entered(*lib);
    // Due timers run first, so the wait returned below already counts what their procedures have
    // armed.
    entered->timers.run();
    const int next = entered->timers.milliseconds_to_next(INT_MAX);
    // INT_MAX is what milliseconds_to_next was given, so getting it back means that no timer
    // lowered it.
    return next == INT_MAX ? without_timers : next;
}
