// A thread of the library that does the network's work, and what the application's polls do meanwhile.
#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "connection/core/engine.h"

namespace quorvane {

int ConnLib::poll_application(PORT_SCAN_ARGS& scan, int timeout) {
    if (leaving_) return CONN_ERROR_ABORTED;
    if (!poller_) return CONN_ERROR_INIT;
    if (scan.handle && !untold.has(*scan.handle)) {
        const Visit port = find(*scan.handle);
        if (!port) return CONN_ERROR_HANDLE;
        if (port->GetState() == PORT_STATE_ERROR) return CONN_ERROR_STATE;  // and not closed yet
    }
    const uint64_t seen = news_;
    if (scan.looks_at_one())
        scan.is_over = is_ready(scan);
    else
        tell_what_waits(scan);
    run_timers(scan);
    if (!scan.is_over && timeout > 0) wait_for_news(scan, seen, timeout);
    return CONN_SUCCESS;
}

// The hooks may want a lock whose holder calls the library. So they are called without the instance's.
void ConnLib::wait_for_news(const PORT_SCAN_ARGS& scan, uint64_t seen, int timeout) {
    timeout = timers.milliseconds_to_next(timeout, scan.mode & CONN_POLL_TIMERS);
    if (scan.looks_at_one()) timeout = std::min(timeout, 10);  // nobody tells of input that isn't read
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout);
    const Unlocked gap(lock);
    const AroundWait hooks;
    const Locked again(lock);
    if (news_ == seen) lock.wait_until(end);
}

void ConnLib::wake_application() {
    ++news_;
    networked_ ? lock.notify() : wake();
}

void ConnLib::start_network_thread() {
    if (const char* most = getenv("VTRX_CONN_NUM_REQ")) most_calls_ = atoi(most);
    if (const char* limit = getenv("VTRX_CONN_REQ_THROTTLE_LIMIT")) conn_request_throttle_limit = atoi(limit);
    const Locked hold(lock);
    network_thread_ = std::thread([this] {
        ConnBindNetworkThread(this);
        AroundWait::never_on_this_thread();
        const Locked running(lock);
        network_thread_id_ = std::this_thread::get_id();
        while (!stopping_ && !conn_global_exit) {
            PORT_SCAN_ARGS scan;
            scan.mode = CONN_POLL_ALL;
            scan.timeout = 1000;
            if (Poll(scan) >= CONN_ERROR_INIT) return;
        }
    });
}

void ConnLib::stop_network_thread() {
    const Locked hold(lock);
    stopping_ = true;
    wake();
    if (!network_thread_.joinable() || on_network_thread()) return;
    std::thread ending = std::move(network_thread_);  // another thread may clean up at the same time
    const Unlocked gap(lock);                         // also of what ConnQueryConnection has left held
    ending.join();
}

}  // namespace quorvane
