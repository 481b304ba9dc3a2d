// The timers of an instance. Those of the application and its background tasks run in the application's
// polls, in every thread mode. Those of the connections' layers run where the network's work is done, under
// the lock.
#pragma once

#include <deque>
#include <list>
#include <thread>

#include "connection/timers/timer_queue.h"

namespace quorvane {

class ConnLib;

class InstanceTimers {
public:
    explicit InstanceTimers(ConnLib& lib) : lib_(lib) {}
    InstanceTimers(const InstanceTimers&) = delete;
    InstanceTimers& operator=(const InstanceTimers&) = delete;

    // ---- of the application ----
    // `internal`: the procedure is the library's own, and runs under the lock.
    int create(const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out,
               bool internal = false);
    // Afterwards nobody is inside the procedure, or the caller is, or someone who waits for him, or someone
    // who takes more than a second.
    int remove(CONN_HTIMER** timer);

    // ---- of layers ----
    int create_for_layer(const CONN_CREATE& info, CONN_EVENT_PROC proc, int milliseconds, CONN_HTIMER** out);
    void remove_for_layer(CONN_HTIMER*& timer);

    // ---- those that the calling thread runs; without `of_application`, the layers' alone ----
    bool run(bool of_application = true);  // that are due; false: none was
    int milliseconds_to_next(int most, bool of_application = true) const;
    void run_background();  // at least one, then as many as the time allows
    bool has_background() const;

private:
    struct Running {
        int id;
        std::thread::id thread;
        bool waited_for;  // by who deletes it
        int missed = 0;   // beats that were due meanwhile
    };

    int arm(ConnTimerQueue& queue, const CONN_CREATE* info, CONN_EVENT_PROC proc, int milliseconds,
            CONN_HTIMER** out, bool internal);
    bool runs_layers() const;  // the calling thread
    int run_due(ConnTimerQueue& queue);
    void count_removal(int result);
    void run(ConnTimerQueue::Expired& timer);
    Running* runs_elsewhere(int id);  // on another thread
    bool took_too_long(int64_t milliseconds) const;

    ConnLib& lib_;
    ConnTimerQueue timers_, of_layers_;
    std::deque<ConnTimerQueue::Expired> background_;
    std::list<Running> running_;
};

}  // namespace quorvane
