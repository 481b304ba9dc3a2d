// Events on their way to the application.
//
// The callbacks of one connection never overlap and come in order, whatever threads there
// are. A thread whose event meets another thread inside the connection's callback doesn't
// wait for it, which could end in two threads waiting for each other: it leaves the event
// for the other to call next. With a network thread, every event from there is left for
// the application's own polls. A connection that has left too much input stops reading.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "connection/core/engine.h"
#include "connection/core/fd_port.h"

namespace {

bool brings_input(const CONN_EVENT& event) {
    return event.event == CONN_EVENT_INPUT || event.event == CONN_EVENT_REQUEST;
}

// Meanwhile the application has taken what the event was about.
bool outdated(const CONN_EVENT& event, const ConnectionPort& port) {
    if (event.event == CONN_EVENT_REQUEST) return conn_queue_is_empty(port.input_queue());
    return event.event == CONN_EVENT_INPUT && !event.data && port.transport().GetTransport() == FDPort::FD &&
           _ConnScanSocket(port.transport().fd(), READABLE, 0, nullptr) != CONN_SUCCESS;
}

// What conn_get_errno and conn_get_exception_cause tell afterwards.
void note_exception(const CONN_EVENT& event) {
    const auto* info = static_cast<const PORT_ERROR_INFO*>(event.data);
    if (event.event != CONN_EVENT_EXCEPTION || !info) return;
    conn_thread_data& thread = conn_get_thread_data();
    thread.m_conn_errno = info->err;
    switch (info->perr) {
        case CONN_ERROR_CONNECT:
        case CONN_ERROR_RESOLVE:
            thread.m_exception_cause = 2;
            break;
        case CONN_ERROR_TIMEOUT:
            thread.m_exception_cause = 3;
            break;
        case CONN_ERROR_TOO_SLOW:
            thread.m_exception_cause = 1;
            break;
        default:
            thread.m_exception_cause = 0;
    }
}

}  // namespace

int ConnLib::deliver(ConnectionPort& port, CONN_EVENT& event) {
    if (port.silent()) return CONN_ERROR_INIT;
    if (lock.multi_threaded()) {
        const bool called_elsewhere = port.calls && port.caller != std::this_thread::get_id();
        const bool would_overtake = port.kept_events && !port.calls && event.event != CONN_EVENT_HIGH_WATER;
        if (called_elsewhere || would_overtake || on_network_thread()) {
            keep(event, port);
            return CONN_SUCCESS;
        }
    }
    call(port, event);
    return CONN_SUCCESS;
}

void ConnLib::call(ConnectionPort& port, CONN_EVENT& event) {
    const CONN_EVENT_PROC proc = port.event_proc;
    if (!proc) return;
    if (event.event == CONN_EVENT_REQUEST && port.leaves_messages()) return;
    if (port.calls++ == 0 && lock.multi_threaded()) port.caller = std::this_thread::get_id();
    ++port.heard;
    {
        Unlocked gap(lock);
        note_exception(event);
        proc(&event);
    }
    if (event.event == CONN_EVENT_CLOSED) port.silence();
    while (port.calls == 1 && port.kept_events && !networked_ && call_kept(nullptr, &port)) {
    }
    if (--port.calls > 0) return;
    port.caller = {};
    if (!waits_for_.empty()) lock.notify();
}

// ---- events that wait for their turn ------------------------------------------------------------

KeptEvent::KeptEvent(const CONN_EVENT& given, std::shared_ptr<ConnectionPort> of)
    : event(given), port(std::move(of)) {
    if (given.address) {
        const int count = given.event == CONN_EVENT_ACCEPTED || given.event == CONN_EVENT_CONNECTED ? 2 : 1;
        event.address = std::copy(given.address, given.address + count, addresses_) - count;
    }
    switch (given.event) {
        case CONN_EVENT_REQUEST:  // the connection's queue, which call_kept() names
        case CONN_EVENT_CLOSED:   // a status that stays valid; `size` counts other bytes
            break;
        case CONN_EVENT_SECURITY_UPGRADED:
            event.data = nullptr;
            break;  // it is gone when the call is over
        case CONN_EVENT_EXCEPTION:
            error_ = *static_cast<const PORT_ERROR_INFO*>(given.data);
            if (error_.addr) error_.addr = std::copy(error_.addr, error_.addr + 1, addresses_) - 1;
            event.data = &error_;
            break;
        default:
            if (!given.data || given.size <= 0) break;
            bytes_.assign(static_cast<const char*>(given.data), static_cast<size_t>(given.size));
            event.data = bytes_.data();
    }
}

// How much input of one connection may wait: just one piece once the application is far behind; and just one
// of a wrapped descriptor, which stays readable until the application has read it.
int ConnLib::most_kept_input(const ConnectionPort& port) const {
    const bool far_behind = static_cast<int>(kept_.size()) > conn_request_throttle_limit;
    return far_behind || port.transport().GetTransport() == FDPort::FD ? 1 : 16;
}

void ConnLib::keep(const CONN_EVENT& event, ConnectionPort& port) {
    kept_.emplace_back(event, port.shared_from_this());
    ++port.kept_events;
    if (brings_input(event) && ++port.kept_input >= most_kept_input(port)) port.transport().pause_input();
    lock.notify();
}

void ConnLib::keep(const ConnTimerQueue::Expired& timer) {
    const auto same = [&](const KeptEvent& each) {
        return each.timer && each.timer->event.id == timer.event.id;
    };
    if (timer.periodic && std::any_of(kept_.begin(), kept_.end(), same)) return;
    kept_.emplace_back(timer);
    lock.notify();
}

// Calls the application for the oldest event that it may have now; false when there is none.
bool ConnLib::call_kept(PORT_SCAN_ARGS* scan, const ConnectionPort* only) {
    const auto may_have = [&](const KeptEvent& kept) {
        if (only) return kept.port.get() == only;
        const bool timer = kept.timer || kept.event.event == CONN_EVENT_TIMER;
        if (timer) return (scan->mode & CONN_POLL_TIMERS) != 0;
        if (kept.port->calls && kept.port->caller != std::this_thread::get_id()) return false;
        if (scan->handle) return scan->mode & CONN_POLL_CONNECTION && kept.event.handle == scan->handle;
        return (scan->mode & CONN_POLL_EVENTS) != 0 || scan->filter;
    };
    const auto found = std::find_if(kept_.begin(), kept_.end(), may_have);
    if (found == kept_.end()) return false;
    std::list<KeptEvent> taken;
    taken.splice(taken.begin(), kept_, found);
    KeptEvent& kept = taken.front();
    if (kept.timer) {
        run_timer(*kept.timer);
        return true;
    }
    const Visit port(kept.port);
    --port->kept_events;
    if (scan) scan->worked_on(port->handle);
    if (kept.event.event == CONN_EVENT_REQUEST) kept.event.data = port->input_queue();  // as it is by now
    if (!outdated(kept.event, *port)) {
        PORT_SCAN_ARGS* const outer = std::exchange(port->scan, scan);
        call(*port, kept.event);
        port->scan = outer;
    }
    if (brings_input(kept.event) && --port->kept_input == 0 && !port->closed() && !port->transport().hears())
        port->transport().resume_input();
    return true;
}

// ---- the network thread -------------------------------------------------------------------------

// What an application's poll does when a thread of the library does the network's work.
int ConnLib::poll_kept(PORT_SCAN_ARGS& scan) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(scan.timeout);
    for (;;) {
        if (leaving_) return CONN_ERROR_ABORTED;
        if (!poller_) return CONN_ERROR_INIT;
        if (scan.handle && !find(*scan.handle)) return CONN_ERROR_HANDLE;
        const size_t most = most_calls_ >= 1 ? static_cast<size_t>(most_calls_) : kept_.size();
        size_t called = 0;
        while (called < most && !leaving_ && call_kept(&scan, nullptr)) ++called;
        if (called || (scan.mode & CONN_POLL_TIMERS && run_background_timers())) return CONN_SUCCESS;
        if (!lock.wait_until(end)) return CONN_TIME_PASSED;
    }
}

void ConnLib::start_network_thread() {
    if (const char* most = getenv("VTRX_CONN_NUM_REQ")) most_calls_ = atoi(most);
    if (const char* limit = getenv("VTRX_CONN_REQ_THROTTLE_LIMIT")) conn_request_throttle_limit = atoi(limit);
    Locked hold(lock);
    network_thread_ = std::thread([this] {
        ConnBindNetworkThread(this);
        Locked running(lock);
        while (!stopping_ && !conn_global_exit) {
            PORT_SCAN_ARGS scan;
            scan.mode = CONN_POLL_ALL;
            scan.timeout = 1000;
            if (Poll(scan) >= CONN_ERROR_INIT) return;
        }
    });
}

void ConnLib::stop_network_thread() {
    {
        Locked hold(lock);
        stopping_ = true;
        wake();
    }
    if (network_thread_.joinable() && !on_network_thread()) network_thread_.join();
}
