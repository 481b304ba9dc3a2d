/*
 * Creates, runs and removes the timers of one library instance. Those of the application and those
 * of layers have separate queues, because with a network thread the layers' timers run there and
 * the application's don't; background timers wait in a list and run once. Both queues are worked
 * off in run_due, and each expired timer goes through run(), which gives up the instance's lock
 * around procedures that aren't internal. Meanwhile running_ records who is inside, so that remove
 * can wait and periodic timers don't overlap.
 */
#include "connection/timers/instance_timers.h"

#include <algorithm>
#include <utility>

#include "connection/core/engine.h"
#include "connection/handles.h"
#include "connection/thrown.h"

namespace quorvane {

namespace {

constexpr int longest_catching_up = 500;  // milliseconds; a procedure may take longer than its period
constexpr int background_id = 0x100000;   // of every one: no timer of the queue has it

}  // namespace

void InstanceTimers::count_removal(int result) {
    ++(result == CONN_SUCCESS ? lib_.stat.timers_deleted : lib_.stat.invalid_timers);
}

// ---- of the application -------------------------------------------------------------------------

int InstanceTimers::create(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out,
                           bool internal) {
    // A background timer has no due time, so `milliseconds` goes unused. They all get the same id,
    // which therefore can't tell one from another.
    if (info && info->flags & CONN_TIMER_BACKGROUND) {
        if (!proc) return conn_null_argument("proc");
        CONN_EVENT event{};
        event.event = CONN_EVENT_TIMER;
        event.handle = handle_of(-1);
        event.id = background_id;
        event.cookie = info->cookie;
        event.arg = info->arg;
        event.app_proc = info->app_proc;
        background_.push_back({event, proc, {}, false, 0});
        if (out) *out = reinterpret_cast<CONN_HTIMER*>(intptr_t{background_id});
        lib_.wake_application();
        return CONN_SUCCESS;
    }
    return arm(timers_, info, proc, milliseconds, out, internal);
}

int InstanceTimers::arm(ConnTimerQueue& queue, const CONN_CREATE* info, CONN_EVENT_PROC proc,
                        int milliseconds, CONN_HTIMER** out, bool internal) {
    // Noted before the new timer goes in, to see below whether it changes how long a wait may
    // last.
    const auto earliest = queue.next_due();
    const int result = queue.create(info, proc, milliseconds, out, internal);
    if (result != CONN_SUCCESS) return result;
    ++lib_.stat.timers_created;
    // Wakes a waiting thread only for an earlier time: if the next timer is due in 500 ms, a new
    // one of 200 ms wakes it and one of 800 ms doesn't.
    if (!earliest || queue.next_due() < earliest) &queue == &timers_ ? lib_.wake_application() : lib_.wake();
    return result;
}

int InstanceTimers::remove(CONN_HTIMER** timer) {
    if (!timer) return conn_null_argument("id");
    // Read first, since the caller's handle is cleared before the id is used.
    const int id = static_cast<int>(reinterpret_cast<intptr_t>(*timer));
    int result = timers_.remove(*timer);
    *timer = nullptr;
    if (id && lib_.untold.forget_timer(id)) result = CONN_SUCCESS;
    count_removal(result);
    // Ends the catching up in run(): its loop goes on only while missed is above 0.
    for (Running& each : running_)
        if (each.id == id) each.missed = 0;
    // The caller frees next what the procedure uses.
    const auto inside = [&] {
        // Looked up anew each time, because running_ changes while the lock is given up. A
        // procedure that deletes its own timer finds no other thread here, or it would wait for
        // itself.
        const Running* other = runs_elsewhere(id);
        return other && other->waited_for ? other->thread : std::thread::id();
    };
    if (!lib_.callback_waits.until_left(inside))
        conn_error_line("ConnDeleteTimer(%d): its procedure still runs on another thread\n", id);
    return result;
}

InstanceTimers::Running* InstanceTimers::runs_elsewhere(int id) {
    const std::thread::id self = std::this_thread::get_id();
    const auto found = std::find_if(running_.begin(), running_.end(), [&](const Running& each) {
        return each.id == id && each.thread != self;
    });
    return found == running_.end() ? nullptr : &*found;
}

// Works in rounds, each of which takes only what was due and armed when it began. So a procedure
// that arms a timer of 0 ms can't keep the inner loop going forever. It ends when a round finds
// nothing or the turn is used up.
int InstanceTimers::run_due(ConnTimerQueue& queue) {
    const int64_t begin = g_clock64();
    int64_t end = 0;
    int ran = 0, before;
    do {
        before = ran;
        const int64_t due = g_clock64();
        const uint64_t armed = queue.armed();  // what a procedure arms waits for the next round
        while (auto timer = queue.take(due, armed)) {
            run(*timer);
            ++ran;
            if (lib_.is_ending() ||
                (extended_timers_processing_enabled && took_too_long(g_clock64() - begin)))
                return ran;
        }
        // What has fallen due meanwhile gets a turn, too, however long the first ones took.
        if (!end) end = g_clock64() + ConnLib::turn;
    } while (ran != before && g_clock64() <= end && !lib_.is_ending());
    return ran;
}

// Logs each excess, but stops the loop only if break_timers_processing_loop is set.
bool InstanceTimers::took_too_long(int64_t milliseconds) const {
    if (milliseconds <= maximum_timers_processing_timeout_msec) return false;
    conn_printf("._%s_timers WARNING: timers processing exceeded maximum timeout %d ms and took %d ms\n",
                trace_time().c_str(), maximum_timers_processing_timeout_msec.load(),
                static_cast<int>(milliseconds));
    return break_timers_processing_loop;
}

void InstanceTimers::run(ConnTimerQueue::Expired& timer) {
    // A procedure never runs twice at once. At a fixed rate, the thread that is inside catches up.
    if (Running* other = timer.periodic ? runs_elsewhere(timer.event.id) : nullptr) {
        // If a procedure takes 35 ms and another thread finds its 10 ms timer due three times
        // meanwhile, missed becomes 3 and the first thread calls it three times more. Without a
        // fixed rate those turns are dropped.
        if (timer.periodic & CONN_TIMER_FIXED_RATE) ++other->missed;
        return;
    }
    const int64_t begin = extended_timers_processing_enabled ? g_clock64() : 0;
    if (timer.internal) {
        // Internal procedures run with the lock held, so they mustn't wait for another thread that
        // needs it.
        timer.proc(&timer.event);
    } else {
        const bool of_application = !timer.name.starts_with('$');
        // Background timers are left out because they share an id: a deletion would wait for the
        // wrong one.
        const bool waited_for = of_application && timer.event.id != background_id;
        // Entered before the lock is given up, so that other threads see it. `mine` has to stay
        // valid while they add and erase entries of their own.
        const auto mine =
            running_.insert(running_.end(), {timer.event.id, std::this_thread::get_id(), waited_for});
        lib_.callback_waits.entered();
        int64_t end = 0;
        do {
            // A fresh copy for every call, since the procedure may change what it gets.
            CONN_EVENT event = timer.event;
            // Taken back at the end of each pass, before missed is read, as other threads change
            // it under the lock.
            const Unlocked gap(lib_.lock);
            call_application([&] { timer.proc(&event); });
            // Counted from the end of the first call, so a slow one still leaves time to catch up.
            if (!end) end = g_clock64() + longest_catching_up;
        } while (mine->missed-- > 0 && g_clock64() < end && !lib_.is_ending());
        running_.erase(mine);
        lib_.callback_waits.left();
        if (of_application) lib_.end_polls();
    }
    if (!extended_timers_processing_enabled) return;
    if (const int64_t took = g_clock64() - begin; took > warning_timers_processing_timeout_msec)
        conn_printf("._%s_timer(id=%lx,name='%s') WARNING: long timer procedure %d ms\n",
                    trace_time().c_str(), static_cast<long>(timer.event.id), timer.name.c_str(),
                    static_cast<int>(took));
}

bool InstanceTimers::has_background() const {
    return !background_.empty() && !lib_.on_network_thread();
}

void InstanceTimers::run_background() {
    if (!has_background()) return;
    // Tested after each timer, so at least one runs even if the limit is 0.
    const int64_t end = g_clock64() + conn_get_max_bgtimer_timeout();
    do {
        // Taken off the list before it runs: run() gives up the lock, and another thread could
        // otherwise start the same one.
        ConnTimerQueue::Expired timer = std::move(background_.front());
        background_.pop_front();
        timer.event.timeStamp = g_clock64();
        run(timer);
    } while (!lib_.is_ending() && !background_.empty() && g_clock64() < end);
}

// ---- of layers ----------------------------------------------------------------------------------

int InstanceTimers::create_for_layer(const CONN_CREATE& info, CONN_EVENT_PROC proc, int milliseconds,
                                     CONN_HTIMER** out) {
    // `true` marks it as internal, so run() calls it under the lock and makes no entry in
    // running_.
    return arm(of_layers_, &info, proc, milliseconds, out, true);
}

void InstanceTimers::remove_for_layer(CONN_HTIMER*& timer) {
    // No wait as in remove(): these procedures run under the lock, so none is halfway through on
    // another thread while the caller holds it.
    count_removal(of_layers_.remove(timer));
    timer = nullptr;
}

// ---- both ---------------------------------------------------------------------------------------

bool InstanceTimers::runs_layers() const {
    // Without a network thread, whoever polls runs the layers' timers as well.
    return !lib_.has_network_thread() || lib_.on_network_thread();
}

bool InstanceTimers::run(bool of_application) {
    int ran = 0;
    if (runs_layers()) ran += run_due(of_layers_);
    if (of_application && !lib_.on_network_thread()) ran += run_due(timers_);
    return ran > 0;
}

int InstanceTimers::milliseconds_to_next(int most, bool of_application) const {
    // Each queue can only lower `most`. From 1000, a layer's timer due in 300 ms makes it 300, and
    // one of the application due in 450 leaves it there; an overdue one gives 0.
    const auto wait_for = [&](const ConnTimerQueue& queue) {
        if (const auto due = queue.next_due())
            most = static_cast<int>(std::clamp<int64_t>(*due - g_clock64(), 0, most));
    };
    if (runs_layers()) wait_for(of_layers_);
    if (of_application && !lib_.on_network_thread()) wait_for(timers_);
    return most;
}

}  // namespace quorvane
