// The timers of an instance, earliest first. A handle tells slot and generation, so that one kept after its
// timer fired or was deleted names nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "connection/connlib.h"

namespace quorvane {

class ConnTimerQueue {
public:
    struct Expired {
        CONN_EVENT event;
        CONN_EVENT_PROC proc;
        std::string name;
        bool internal;  // runs under the instance's lock
        int periodic;   // CONN_TIMER_FIXED_RATE or CONN_TIMER_FIXED_DELAY, else 0
    };

    int create(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out,
               bool internal = false);
    int remove(CONN_HTIMER* handle);  // 0 or 1019

    // The earliest timer that was due at `now`, unless it was armed after
    // armed() gave this number. A periodic one is armed again, the handle
    // of any other is stale from here on: both before anybody runs it.
    std::optional<Expired> take(int64_t now, uint64_t armed_before);
    uint64_t armed() const { return armed_; }
    std::optional<int64_t> next_due() const;  // on g_clock64

private:
    struct Timer {
        uint32_t generation = 0;
        size_t position = 0;  // in the heap; 0: not armed
        int64_t due = 0;
        uint64_t order = 0;  // among those due in the same millisecond
        int flags = 0;
        int period = 0;
        std::string name;
        CONN_EVENT_PROC proc = nullptr;
        void* cookie = nullptr;
        uint64_t arg = 0;
        void* app_proc = nullptr;
        bool internal = false;
    };

    CONN_HTIMER* handle_of(uint32_t slot) const;
    bool earlier(uint32_t a, uint32_t b) const;
    void arm(uint32_t slot, int64_t due);
    void disarm(uint32_t slot);
    void settle(size_t position);  // moves an element to where it belongs
    void put(size_t position, uint32_t slot);
    void release(uint32_t slot);

    std::vector<Timer> timers_{1};   // by slot; none has slot 0
    std::vector<uint32_t> heap_{0};  // slots; the earliest at 1
    std::vector<uint32_t> free_;     // slots, the one freed first at free_begin_
    size_t free_begin_ = 0;
    uint64_t armed_ = 0;
};

// For the traces of timers: whether these flags are to be traced, and the time as "12:30:01.0042".
bool timer_traced(int flags);
std::string trace_time(int64_t milliseconds_from_now = 0);

}  // namespace quorvane
