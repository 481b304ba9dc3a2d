// Events on their way to the application.
//
// The callbacks of one connection never overlap and come in order, whatever threads there are. A thread whose
// event meets another thread inside the connection's callback doesn't wait for it, which could end in two
// threads waiting for each other: it leaves the event for the other to tell next (waiting_events.h). With a
// network thread, every event from there is left for the application's own polls.
#include <sys/socket.h>

#include <algorithm>
#include <utility>

#include "connection/core/engine.h"
#include "connection/events/old_handlers.h"
#include "connection/events/requests.h"
#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/thrown.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

// What conn_get_errno, conn_get_exception_cause and ConnLastFailure tell afterwards.
void note_exception(const CONN_EVENT& event, const ConnectionPort& port) {
    const auto* info = static_cast<const PORT_ERROR_INFO*>(event.data);
    if (event.event != CONN_EVENT_EXCEPTION || !info) return;
    if (info->perr == CONN_ERROR_SECURITY) conn_tell_failure(info->perr, port.distrust);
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

// Meanwhile the peer has taken all, or the application, on another thread, has written more, or read what a
// wrapped descriptor had.
bool outdated(const CONN_EVENT& event, const ConnectionPort& port) {
    if (event.event == CONN_EVENT_SEND_TIMEOUT) return port.transport().output_size() == 0;
    if (event.event == CONN_EVENT_OUTPUT_EMPTY) return port.transport().output_size() > 0;
    return event.event == CONN_EVENT_INPUT && !event.data && port.transport().GetTransport() == FDPort::FD &&
           _ConnScanSocket(port.transport().fd(), READABLE, 0, nullptr) != CONN_SUCCESS;
}

}  // namespace

int ConnLib::deliver(ConnectionPort& port, CONN_EVENT event, bool of_application) {
    if (port.silent() && event.event != CONN_EVENT_CLOSED) return CONN_ERROR_INIT;
    conn_queue messages{};
    if (event.event == CONN_EVENT_REQUEST && !of_application) messages = port.take_arrived();
    if (has_to_wait(port, event, of_application)) {
        if (untold.add(port, event, messages, of_application)) wake_application();
    } else if (of_application || !outdated(event, port)) {
        call(port, event, messages);
    }
    return CONN_SUCCESS;
}

// The calling thread's innermost one. Null: it doesn't poll.
PORT_SCAN_ARGS* ConnLib::present_poll() const {
    const auto found = std::find_if(polls.rbegin(), polls.rend(), [](const PORT_SCAN_ARGS* each) {
        return each->thread == std::this_thread::get_id();
    });
    return found == polls.rend() ? nullptr : *found;
}

bool ConnLib::has_to_wait(const ConnectionPort& port, const CONN_EVENT& event, bool of_application) const {
    const PORT_SCAN_ARGS* const mine = present_poll();
    if (mine && mine->calls_no_others && !mine->hears_of(port.handle)) return true;
    if (!lock.multi_threaded()) return false;
    if (on_network_thread() || port.untold.goes_on) return true;
    if (event.event == CONN_EVENT_CLOSED && !event.data) return false;  // the caller closes it
    if (port.called_elsewhere()) return true;
    // What the application does itself doesn't wait for what it hasn't asked for yet, but for event 0.
    const bool by_itself = of_application || event.event == CONN_EVENT_HIGH_WATER;
    return port.untold.events && !(by_itself && port.is_announced());
}

void ConnLib::tell_of_messages(ConnectionPort& port) {
    CONN_EVENT event{};
    event.event = CONN_EVENT_REQUEST;
    event.timeStamp = g_ctime64(nullptr);
    conn_queue none{};
    if (untold.add(port, event, none, false)) wake_application();
}

// The callback has thrown at one message, and goes on with the next. Not if it has taken none, or put one
// back for later. Who else adds to the queue tells of it himself.
void ConnLib::tell_of_rest(ConnectionPort& port, const conn_queue& told) {
    const conn_queue rest = ends_of(port.input_queue());
    if (rest.q_head != told.q_head && rest.q_tail == told.q_tail &&
        conn_queue_holds(port.input_queue(), port.handle))
        tell_of_messages(port);
}

// Takes the messages over, as far as anybody wants them.
void ConnLib::call(ConnectionPort& port, CONN_EVENT& event, conn_queue& messages) {
    if (event.event == CONN_EVENT_OPENED) port.take_settings();
    if (event.event == CONN_EVENT_CLOSED && is_closing_told()) {
        const Unlocked gap(lock);
        call_application([&] { tell_closed(&port.record); });
    }
    if (event.event == CONN_EVENT_CLOSED && !event.data) port.silence();
    const CONN_EVENT_PROC proc = port.event_proc;
    if (!proc) return;
    conn_queue told{};
    if (event.event == CONN_EVENT_REQUEST && !event.data) {
        conn_append_queue(port.input_queue(), &messages);
        told = ends_of(port.input_queue());
        if (!told.q_head) return;
        if (leaves_messages(port)) return;
        event.data = port.input_queue();
    }
    event.handle = port.GetConnHandle();
    event.cookie = port.old_style() ? &port.record : port.cookie;
    event.arg = port.arg;
    event.conn_port = &port;
    const Visit server(event.event == CONN_EVENT_ACCEPTED ? find(handle_of(port.record.parent_socket))
                                                          : Visit());
    if (port.calls++ == 0) {
        if (lock.multi_threaded()) port.caller = std::this_thread::get_id();
        callback_waits.entered();
    }
    PORT_SCAN_ARGS* const poll = present_poll();
    // The callback may close and open others, which hear of that at once.
    const bool called_no_others = poll && std::exchange(poll->calls_no_others, false);
    bool has_returned;
    {
        const Unlocked gap(lock);
        note_exception(event, port);
        has_returned = call_application([&] { proc(&event); });
    }
    if (poll) poll->calls_no_others = called_no_others;
    if (!has_returned && told.q_head) tell_of_rest(port, told);
    if (event.event != CONN_EVENT_HIGH_WATER) end_polls(&port, event.event);
    if (server) end_polls(&*server);
    if (event.event == CONN_EVENT_CLOSED) port.silence();
    const int& next = networked_ ? port.untold.follow_callback : port.untold.events;
    while (port.calls == 1 && next && tell(untold.take(port, networked_))) {
    }
    if (--port.calls > 0) return;
    port.caller = {};
    port.number.reset();
    callback_waits.left();
    if (networked_ && port.untold.events) wake_application();  // other threads may tell them now
}

void ConnLib::end_polls(ConnectionPort* of, int event) {
    const int fd = of ? of->handle : -1;
    const bool had_to_wait = event == CONN_EVENT_OUTPUT_EMPTY && std::exchange(of->output_waited, false);
    // Who polls for an answer doesn't want to hear that his question has left at once.
    const auto is_news = [&](const PORT_SCAN_ARGS& to) {
        return event != CONN_EVENT_OUTPUT_EMPTY ||
               (had_to_wait && (to.mode & CONN_POLL_EVENTS || !of->old_style()));
    };
    const bool answers_connect = event == CONN_EVENT_CONNECTED && of->record.conn_type == CONN_ASYNC_CLIENT;
    if (answers_connect || event == CONN_EVENT_INPUT || event == CONN_EVENT_REQUEST || had_to_wait)
        of->informed.assign(1, std::this_thread::get_id());
    bool others_wait = false;
    for (PORT_SCAN_ARGS* each : polls) {
        if (!each->hears_of(fd) || !is_news(*each)) continue;
        each->end_with(fd);
        if (of && each->is_for_some()) of->inform(each->thread);
        others_wait |= each->thread != std::this_thread::get_id();
    }
    if (others_wait) wake_application();
}

// Old-style connections only: the application takes their messages from the queue itself, as it polls for
// them alone, or has no handler.
bool ConnLib::leaves_messages(ConnectionPort& port) {
    if (!port.old_style()) return false;
    bool past_handlers = !port.record.conn_input_handler && !port.record.conn_request_handler;
    PORT_SCAN_ARGS* taker = nullptr;  // the last to poll for them, or else for all
    for (PORT_SCAN_ARGS* each : polls) {
        if (!each->hears_of(port.handle)) continue;
        past_handlers |= each->is_for_some() && !(each->mode & CONN_POLL_EVENTS);
        if (!taker || each->is_for_some() || !taker->is_for_some()) taker = each;
    }
    if (!past_handlers) return false;
    port.has_left_messages = !taker || !taker->is_for_some();
    // From a queue of the connection's own nobody takes them who hasn't asked for them.
    if (taker && (taker->is_for_some() || !port.has_own_queue())) ++taker->nRequests;
    end_polls(&port);
    return true;
}

// False: there was none.
bool ConnLib::tell(std::list<WaitingEvent> taken) {
    if (taken.empty()) return false;
    WaitingEvent& next = taken.front();
    const Visit port(next.port);
    if (!port->closed()) next.descriptor.reset();  // which the application may close now
    if (next.is_end) {
        port->transport().resume_input(FDPort::UNTOLD);
        // Who leaves once the answer has left doesn't want to hear of the end.
        if (port->transport().hears()) handle(*port, READABLE | BROKEN);
    } else if (next.follows_callback || !outdated(next.event, *port)) {
        call(*port, next.event, next.messages);
    }
    untold.told(next);
    if (next.follows_callback) lock.notify();  // who made it may wait, and this callback go on for long
    return true;
}

// What has come by now. After a turn, timers that are due come first, and messages that are left for the
// caller at once: what follows may end their connection.
void ConnLib::tell_what_waits(PORT_SCAN_ARGS& scan) {
    untold.go_on_inside(scan);
    readings.go_on_inside(scan);
    size_t most = untold.size();
    if (networked_ && most_calls_ >= 1) most = std::min(most, static_cast<size_t>(most_calls_));
    const int64_t end = g_clock64() + turn;
    const auto has_time = [&] { return g_clock64() <= end || timers.milliseconds_to_next(1) > 0; };
    while (most-- && !leaving_ && !scan.nRequests && has_time() && tell(untold.take(scan))) {
        scan.did_something();
        ++news_;  // there may be more
    }
}

// The application closes the connection at once.
void ConnLib::forget(ConnectionPort& port) {
    untold.forget(port);
    if (port.record.conn_type != CONN_SERVER) return;
    // Whom the application hasn't heard of it hasn't accepted: the system would refuse him.
    for (const auto& each : untold.unheard_of(port)) {
        const Visit client(each);
        const linger refuse{1, 0};
        setsockopt(client->handle, SOL_SOCKET, SO_LINGER, &refuse, sizeof refuse);
        client->Close(0);
    }
}

void ConnLib::wait_for_callback(const ConnectionPort& port) {
    if (!callback_waits.until_left([&] { return port.caller; }))
        conn_error_line("ConnClose(%d): its callback still runs on another thread\n", port.handle);
}

void ConnLib::wait_for_callbacks() {
    if (!callback_waits.until_all_left())
        conn_error_line("ConnCleanup: a callback still runs on another thread\n");
}

}  // namespace quorvane
