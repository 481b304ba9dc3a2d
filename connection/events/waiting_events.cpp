/*
 * Keeps connection events, with copies of what they point to, until a thread may tell them to the
 * application. An add opens a new event or joins messages to the connection's newest one, and
 * pauses the transport's input when too much piles up. A take moves one event out of the list into
 * the caller's hands, and told() has to follow so that paused input can resume. The counters in
 * each port's untold mirror the list: an event that left without lowering them would keep the
 * input paused.
 */
#include "connection/events/waiting_events.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "connection/core/engine.h"
#include "connection/events/requests.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

// ---- one event ----------------------------------------------------------------------------------

WaitingEvent::WaitingEvent(const CONN_EVENT& given, std::shared_ptr<ConnectionPort> of, bool of_application)
    : event(given),
      port(std::move(of)),
      descriptor(port->transport().descriptor()),
      is_end(!of_application && event.event == CONN_EVENT_INPUT && !event.data &&
             port->transport().GetTransport() == FDPort::TCP),
      follows_callback(of_application && port->calls) {
    // std::copy returns the end of what it wrote, so subtracting count gives the start of
    // addresses_. Events 1 and 2 bring two addresses, others one.
    if (given.address) {
        const int count = !of_application && asks_how_to_go_on() ? 2 : 1;
        event.address = std::copy(given.address, given.address + count, addresses_) - count;
    }
    // Here event.data keeps the pointer as given, null or the application's own. Past this line it
    // may only point into this object or to something that stays valid.
    if (!given.data || (of_application && given.size <= 0)) return;  // a pointer that only it understands
    event.data = nullptr;
    // The application's events take the default branch whatever their number, since their payload
    // is plain bytes of the given size.
    switch (of_application ? -1 : given.event) {
        case CONN_EVENT_CLOSED:  // a status that stays valid; `size` counts other bytes
            event.data = given.data;
            break;
        case CONN_EVENT_ACCEPTED:
        case CONN_EVENT_CONNECTED:
        case CONN_EVENT_SECURITY_UPGRADED:
            certificates_.emplace(*static_cast<const _CONN_SECURE_CONNECTION_INFO*>(given.data));
            event.data = certificates_->get();
            break;
        case CONN_EVENT_EXCEPTION:
            error_ = *static_cast<const PORT_ERROR_INFO*>(given.data);
            if (error_.addr) error_.addr = std::copy(error_.addr, error_.addr + 1, addresses_) - 1;
            event.data = &error_;
            break;
        default:
            // Input of size 0 still gets a pointer that isn't null, because null data in an input
            // event stands for the end of a stream.
            if (given.size <= 0 && given.event != CONN_EVENT_INPUT) break;
            bytes_.assign(static_cast<const char*>(given.data), static_cast<size_t>(given.size));
            event.data = bytes_.data();
    }
}

bool WaitingEvent::is_asked_for(const PORT_SCAN_ARGS& scan) const {
    // Such a connection is new to the application, which can only have asked for the server's
    // handle.
    const bool announces = event.event == CONN_EVENT_OPENED || event.event == CONN_EVENT_ACCEPTED;
    return scan.includes(port->handle) || (announces && scan.includes(port->record.parent_socket));
}

// Messages that were not moved to the application's queue are still owned here.
WaitingEvent::~WaitingEvent() {
    conn_free_queue(&messages);
}

// ---- all of them --------------------------------------------------------------------------------

namespace {

constexpr size_t plenty = 1 << 20;  // bytes

size_t memory_of(const conn_queue& messages) {
    size_t size = 0;
    for (const request* each = messages.q_head; each; each = each->req_next)
        size += sizeof(request_ex) + static_cast<size_t>(each->req_length);
    return size;
}

}  // namespace

// Of one connection: less once the application is far behind with all, and just one piece of a wrapped
// descriptor, which stays readable until the application has read it.
size_t WaitingEvents::most_input(const ConnectionPort& port) const {
    // With a limit of 0, the first byte that is counted pauses the input.
    if (port.transport().GetTransport() == FDPort::FD) return 0;
    // Past the throttle limit, a connection may keep 1048576 / 64 = 16384 bytes untold.
    const bool far_behind = static_cast<int>(events_.size()) > conn_request_throttle_limit;
    return far_behind ? plenty / 64 : plenty;
}

bool WaitingEvents::add(ConnectionPort& port, const CONN_EVENT& event, conn_queue& messages,
                        bool of_application) {
    WaitingEvent* last = port.untold.last;
    // These two kinds carry no payload of their own, so one event can stand for several.
    const bool repeats =
        !of_application && (event.event == CONN_EVENT_REQUEST || event.event == CONN_EVENT_OUTPUT_EMPTY);
    // Only the newest event is joined, which keeps the order: request, request, output empty,
    // request makes three events, the first with the messages of two.
    const bool is_new = !repeats || !last || last->event.event != event.event;
    // Measured before the append below takes the messages away.
    size_t memory = memory_of(messages);
    if (is_new) {
        last = &events_.emplace_back(event, port.shared_from_this(), of_application);
        // An event of the application's is never joined, and null also keeps later messages from
        // joining one that is older than it.
        port.untold.last = of_application ? nullptr : last;
        ++port.untold.events;
        port.untold.follow_callback += last->follows_callback;
        // The event's own size makes the memory more than 0 even without payload, so may_go_on()
        // refuses while such an event waits.
        if (last->holds_up_input()) memory += sizeof *last + static_cast<size_t>(std::max(event.size, 0));
    }
    conn_append_queue(&last->messages, &messages);
    // Kept for each event too, so that leaves() subtracts exactly what was added here.
    last->memory += memory;
    port.untold.memory += memory;
    if (!port.closed() && (last->asks_how_to_go_on() || port.untold.memory > most_input(port)))
        port.transport().pause_input(FDPort::UNTOLD);
    return is_new;
}

template <class Condition>
std::list<WaitingEvent> WaitingEvents::take_first(Condition condition) {
    std::list<WaitingEvent> taken;
    const auto found = std::find_if(events_.begin(), events_.end(), condition);
    if (found == events_.end()) return taken;
    // The counters drop before the event is told, so messages that arrive during the callback open
    // a new event instead of joining this one.
    leaves(*found);
    // Splicing moves the list node itself, so the pointer in being_told_ stays valid for as long
    // as the caller keeps the returned list. It must call told() before it lets go of that.
    taken.splice(taken.begin(), events_, found);
    being_told_.push_back(&taken.front());
    return taken;
}

void WaitingEvents::leaves(const WaitingEvent& event) {
    auto& untold = event.port->untold;
    --untold.events;
    untold.follow_callback -= event.follows_callback;
    untold.memory -= event.memory;
    if (untold.last == &event) untold.last = nullptr;
}

std::list<WaitingEvent> WaitingEvents::take(const ConnectionPort& of, bool only_what_follows_callback) {
    return take_first([&](const WaitingEvent& each) {
        return each.port.get() == &of && (each.follows_callback || !only_what_follows_callback);
    });
}

std::list<WaitingEvent> WaitingEvents::take(const PORT_SCAN_ARGS& scan) {
    return take_first([&](const WaitingEvent& each) {
        const ConnectionPort& port = *each.port;
        // An event whose connection is busy in another thread is passed over, and a later one of
        // another connection may be told first.
        if (port.called_elsewhere()) return false;
        if (each.event.event == CONN_EVENT_TIMER && !(scan.mode & CONN_POLL_TIMERS)) return false;
        // A poll for certain connections gets their events whether or not CONN_POLL_EVENTS is set.
        if (scan.is_for_some()) return each.is_asked_for(scan);
        return each.event.event == CONN_EVENT_TIMER || (scan.mode & CONN_POLL_EVENTS) != 0;
    });
}

void WaitingEvents::told(const WaitingEvent& event) {
    std::erase(being_told_, &event);
    // The event left the counters when it was taken, so no memory means that nothing else holds
    // the input up.
    if (event.holds_up_input() && may_go_on(*event.port)) go_on(*event.port);
}

// As where nothing waits: a client is read from event 2 on, and who was accepted when his callback polls him
// alone.
void WaitingEvents::go_on_inside(const PORT_SCAN_ARGS& scan) {
    // Other threads may change being_told_ meanwhile, which would invalidate an iterator but not
    // an index. For the same reason, nothing uses the event after go_on().
    for (size_t i = 0; i < being_told_.size(); ++i) {  // a blocking connection's answer may give the lock up
        const WaitingEvent& each = *being_told_[i];
        ConnectionPort& port = *each.port;
        if (each.holds_up_input() && port.caller == std::this_thread::get_id() && may_go_on(port) &&
            (each.event.event != CONN_EVENT_ACCEPTED || scan.handle == port.GetConnHandle()))
            go_on(port);
    }
}

bool WaitingEvents::may_go_on(const ConnectionPort& port) {
    // Input paused above the limit resumes at 0 bytes, not just below the limit, so it doesn't
    // switch back and forth with each event.
    return !port.closed() && port.transport().is_paused(FDPort::UNTOLD) && !port.untold.memory;
}

// What layers have kept is told in its turn, so that nobody is called here.
void WaitingEvents::go_on(ConnectionPort& port) {
    // Resumed first, so that may_go_on() is false from here on and a nested call doesn't start
    // this again.
    port.transport().resume_input(FDPort::UNTOLD);
    port.untold.goes_on = true;
    port.Control(PORT_GO_ON, nullptr, 0);
    port.untold.goes_on = false;
}

void WaitingEvents::forget(ConnectionPort& port) {
    // Stops as soon as the connection's count reaches 0, without walking the rest of the list.
    for (auto each = events_.begin(); port.untold.events && each != events_.end();) {
        if (each->port.get() != &port) {
            ++each;
            continue;
        }
        // Has to come before the erase, which destroys the event and its reference to the port.
        // The caller needs a reference of its own, as the port is used after the loop.
        leaves(*each);
        each = events_.erase(each);
    }
    // The peer may read what has yet to leave only once it has said all.
    if (port.GetState() == PORT_STATE_CLOSING && may_go_on(port)) go_on(port);
}

bool WaitingEvents::forget_timer(int id) {
    const auto found = std::find_if(events_.begin(), events_.end(), [id](const WaitingEvent& each) {
        return each.event.event == CONN_EVENT_TIMER && each.event.id == id;
    });
    if (found == events_.end()) return false;
    leaves(*found);
    events_.erase(found);
    return true;
}

void WaitingEvents::clear() {
    for (WaitingEvent& each : events_) each.port->untold = {};
    // The member is empty before the first event is destroyed, so a connection that ends here and
    // calls back finds a valid list.
    std::exchange(events_, {}).clear();  // connections may end here
}

bool WaitingEvents::has(CONN_HANDLE* handle) const {
    return std::any_of(events_.begin(), events_.end(),
                       [&](const WaitingEvent& each) { return each.port->GetConnHandle() == handle; });
}

// Unlike take(), this doesn't look at whether another thread is inside the callback, so it can be
// true while take() returns nothing.
bool WaitingEvents::has_input(const PORT_SCAN_ARGS& scan) const {
    return std::any_of(events_.begin(), events_.end(), [&](const WaitingEvent& each) {
        const int event = each.event.event;
        return each.is_asked_for(scan) && (each.brings_input() || event == CONN_EVENT_ACCEPTED ||
                                           event == CONN_EVENT_EXCEPTION || event == CONN_EVENT_CLOSED);
    });
}

bool WaitingEvents::has_messages(const ConnectionPort& of) const {
    // The count spares connections without events the search.
    return of.untold.events && std::any_of(events_.begin(), events_.end(), [&](const WaitingEvent& each) {
               return each.port.get() == &of && each.messages.q_head;
           });
}

// Events being told have left events_, but their payload lives until the caller drops them, so
// both lists are searched.
bool WaitingEvents::has_data(const void* data) const {
    const auto holds = [data](const WaitingEvent& each) { return each.event.data == data; };
    return std::any_of(events_.begin(), events_.end(), holds) ||
           std::any_of(being_told_.begin(), being_told_.end(),
                       [&](const WaitingEvent* each) { return holds(*each); });
}

// An event 0 that still waits shows that the application hasn't heard of the connection. The
// shared pointers keep the connections alive even if their events are forgotten while the caller
// goes through them.
std::vector<std::shared_ptr<ConnectionPort>> WaitingEvents::unheard_of(const ConnectionPort& server) const {
    std::vector<std::shared_ptr<ConnectionPort>> all;
    for (const WaitingEvent& each : events_)
        if (each.event.event == CONN_EVENT_OPENED && each.port->accepted_by(server)) all.push_back(each.port);
    return all;
}

}  // namespace quorvane
