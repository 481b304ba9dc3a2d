/*
 * Keeps armed timers in a binary heap ordered by due time, so that the next one is at position 1
 * and arming, removing and taking cost logarithmic time. Timers live in slots of a vector; the
 * heap holds slot numbers, and each armed timer knows its position, which lets a handle reach its
 * place without a search. create() fills a slot and arms it; take() copies out a timer that is
 * due, then arms it again if periodic or releases its slot. Released slots wait in a queue for
 * reuse, and each reuse gives the slot a new generation, which makes older handles stale.
 */
#include "connection/timers/timer_queue.h"

#include <algorithm>

#include "connection/handles.h"
#include "connection/trace.h"
#include "foundation/text/print_hook.h"

namespace quorvane {

namespace {

constexpr int slot_bits = 20;
// A slot takes the low 20 bits of a handle. Slot 0 names no timer, so at most 1,048,575 timers
// exist at once.
constexpr uint32_t most_slots = 1u << slot_bits;
// Ten bits above the slot: a handle stays below 2^30 and fits a positive int, as take() needs for
// the event's id. After 1024 uses of one slot its handles repeat.
constexpr uint32_t most_generations = 1024;
constexpr int periodic = CONN_TIMER_FIXED_RATE | CONN_TIMER_FIXED_DELAY;

}  // namespace

bool timer_traced(int flags) {
    // At level 1 timers flagged as quiet stay out of the trace; from level 2 on they appear, too.
    return conn_debug_timers > (flags & CONN_TIMER_QUIET ? 1 : 0);
}

std::string trace_time(int64_t milliseconds_from_now) {
    // The sum is in milliseconds and is split for the stamp: 61,042 becomes 61 and 42,000.
    const int64_t time = g_ctime64(nullptr) + milliseconds_from_now;
    return ConnTimeStamp().getTimeStamp(static_cast<long>(time / 1000), static_cast<int>(time % 1000) * 1000,
                                        'S');
}

// Slot 5 in generation 3 gives 3 * 1,048,576 + 5 = 0x300005. Since no timer has slot 0, a handle
// is never null, even in generation 0.
CONN_HTIMER* ConnTimerQueue::handle_of(uint32_t slot) const {
    return reinterpret_cast<CONN_HTIMER*>(
        static_cast<uintptr_t>(timers_[slot].generation << slot_bits | slot));
}

int ConnTimerQueue::create(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out,
                           bool internal) {
    if (!proc) return conn_null_argument("proc");
    if (!out) return conn_null_argument("result");
    if (milliseconds < 0) return conn_bad_argument("timeout >= 0");
    // Such a timer would be due again the moment it was armed.
    if (info && info->flags & periodic && milliseconds == 0) return CONN_ERROR_ARG;

    uint32_t slot;
    if (free_begin_ < free_.size()) {
        slot = free_[free_begin_++];
    } else {
        if (timers_.size() == most_slots) return CONN_ERROR_MEMORY;
        slot = static_cast<uint32_t>(timers_.size());
        timers_.emplace_back();
    }
    // Taken only after emplace_back(), which may move all the timers. arm() changes the heap
    // alone, so the reference holds to the end.
    Timer& timer = timers_[slot];
    timer.generation = (timer.generation + 1) % most_generations;
    timer.period = milliseconds;
    timer.proc = proc;
    timer.internal = internal;
    if (info) {
        timer.flags = info->flags;
        timer.cookie = info->cookie;
        timer.arg = info->arg;
        timer.app_proc = info->app_proc;
        if (info->name) timer.name = info->name;
    }
    arm(slot, g_clock64() + milliseconds);
    *out = handle_of(slot);
    if (timer_traced(timer.flags))
        comlib_printf(0, "._%s_AddTimer(%d,id=%x,%s)->%s\n", trace_time().c_str(), milliseconds,
                      static_cast<unsigned>(reinterpret_cast<uintptr_t>(*out)), timer.name.c_str(),
                      trace_time(milliseconds).c_str());
    return CONN_SUCCESS;
}

int ConnTimerQueue::remove(CONN_HTIMER* handle) {
    const uint32_t slot = reinterpret_cast<uintptr_t>(handle) & (most_slots - 1);
    // Null gives slot 0. A released slot has position 0, and one in use again differs in its
    // generation. The bound is checked before the slot is read.
    if (slot == 0 || slot >= timers_.size() || !timers_[slot].position || handle_of(slot) != handle)
        return CONN_ERROR_TIMERID;
    const Timer& timer = timers_[slot];
    if (timer_traced(timer.flags))
        comlib_printf(0, "._%s_DeleteTimer(%d,%x,%s)\n", trace_time().c_str(), timer.period,
                      static_cast<unsigned>(reinterpret_cast<uintptr_t>(handle)), timer.name.c_str());
    // disarm() needs the position that release() wipes, so the order matters.
    disarm(slot);
    release(slot);
    return CONN_SUCCESS;
}

std::optional<ConnTimerQueue::Expired> ConnTimerQueue::take(int64_t now, uint64_t armed_before) {
    // Element 0 of the heap is a filler, so size 1 means empty. The order keeps a caller who took
    // armed() before his loop from running timers that were armed during it.
    if (heap_.size() == 1 || timers_[heap_[1]].due > now || timers_[heap_[1]].order > armed_before) return {};
    const uint32_t slot = heap_[1];
    const Timer& timer = timers_[slot];
    // The name and the procedure are copied because release() clears the slot before the caller
    // uses them.
    Expired expired{{}, timer.proc, timer.name, timer.internal, timer.flags & periodic};
    expired.event.event = CONN_EVENT_TIMER;
    expired.event.handle = quorvane::handle_of(-1);
    expired.event.id = static_cast<int>(reinterpret_cast<uintptr_t>(handle_of(slot)));
    expired.event.cookie = timer.cookie;
    expired.event.arg = timer.arg;
    expired.event.app_proc = timer.app_proc;
    if (timer_traced(timer.flags))
        comlib_printf(0, "._%s_timer(%d,%lx,%s,%d)\n", trace_time().c_str(), timer.period,
                      static_cast<long>(expired.event.id), timer.name.c_str(),
                      static_cast<int>(now - timer.due));

    // Only the position is cleared here; due, flags and period are still read below. A fixed rate
    // counts from the time that was due: period 20, due at 100 and taken at 165, it is next due at
    // 120 and so catches up beat by beat. A fixed delay counts from the clock now.
    disarm(slot);
    if (timer.flags & periodic)
        arm(slot, (timer.flags & CONN_TIMER_FIXED_RATE ? timer.due : g_clock64()) + timer.period);
    else
        release(slot);
    return expired;
}

std::optional<int64_t> ConnTimerQueue::next_due() const {
    if (heap_.size() == 1) return {};
    return timers_[heap_[1]].due;
}

// The slot freed first is taken first: that keeps its generation far from any handle still held.
void ConnTimerQueue::release(uint32_t slot) {
    // The generation must outlive the reset, or the next user of the slot would get handles equal
    // to old ones.
    const uint32_t generation = timers_[slot].generation;
    timers_[slot] = {};
    timers_[slot].generation = generation;
    // The used front is cut off only when it is more than half of the vector, so the cost of
    // moving the rest is spread over many releases. With 1025 taken of 2000, 975 move.
    if (free_begin_ > 1024 && free_begin_ * 2 > free_.size()) {
        free_.erase(free_.begin(), free_.begin() + static_cast<std::ptrdiff_t>(free_begin_));
        free_begin_ = 0;
    }
    free_.push_back(slot);
}

// ---- the heap: each element is due no later than those at twice its position --------------------

bool ConnTimerQueue::earlier(uint32_t a, uint32_t b) const {
    const Timer &first = timers_[a], &second = timers_[b];
    return first.due != second.due ? first.due < second.due : first.order < second.order;
}

void ConnTimerQueue::put(size_t position, uint32_t slot) {
    // Heap and position change together here; remove() relies on their agreement.
    heap_[position] = slot;
    timers_[slot].position = position;
}

void ConnTimerQueue::arm(uint32_t slot, int64_t due) {
    timers_[slot].due = due;
    // Numbers start at 1 and grow with each arming, also that of a periodic timer, so ties in due
    // time go to the one armed first.
    timers_[slot].order = ++armed_;
    heap_.push_back(slot);
    settle(heap_.size() - 1);
}

void ConnTimerQueue::disarm(uint32_t slot) {
    const size_t position = timers_[slot].position;
    timers_[slot].position = 0;
    const uint32_t last = heap_.back();
    heap_.pop_back();
    // The timer itself was the last element; its position now lies beyond the end.
    if (last == slot) return;
    heap_[position] = last;
    // The last element may come from another branch and be earlier than the parent of the gap, so
    // it may have to rise as well as sink.
    settle(position);
}

void ConnTimerQueue::settle(size_t position) {
    const uint32_t slot = heap_[position];
    // Others are moved into the gap, and the slot itself is written once at the end. If it rose,
    // the second loop stops at once, as everything below is later.
    for (; position > 1 && earlier(slot, heap_[position / 2]); position /= 2)
        put(position, heap_[position / 2]);
    for (size_t child; (child = 2 * position) < heap_.size(); position = child) {
        // The earlier child must move up, or it would end below a later one.
        if (child + 1 < heap_.size() && earlier(heap_[child + 1], heap_[child])) ++child;
        if (!earlier(heap_[child], slot)) break;
        put(position, heap_[child]);
    }
    put(position, slot);
}

}  // namespace quorvane
