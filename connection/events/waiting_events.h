// What waits for the application to hear of it.
//
// An event waits when another thread is inside its connection's callback, and always when it comes on the
// network thread, which never calls the application. Meanwhile the application goes on: it sets the
// connection up, writes, closes. It hears the same in every thread mode, because
// - an event holds only what doesn't change any more: its connection, kind, time, addresses and payload.
//   Cookie, argument and queue are filled in when it is told (callbacks.cpp);
// - it holds the descriptor, so that the handle names no other connection before the closing has been told;
// - messages enter the application's queue when they are told. Those that nobody has heard of share an event;
// - a connection's input is held up by events 1 and 2, which may choose a protocol or TLS, and by much untold
//   input, only by much, so that keep-alives behind it get their answers. It goes on once the callback has
//   ended, or polls for more. Until then, whole keep-alives at its head are taken out, and answered;
// - the end of a connection's input is read in the application's poll, when it has heard of the rest;
// - an accepted connection takes its server's settings over when its event 0 is told. Until then it ends with
//   the server;
// - what waits ends with its connection when the application closes that at once, and is told otherwise;
// - the application's timers and background tasks are not here: its polls run them (instance_timers.h).
#pragma once

#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "connection/connlib.h"
#include "connection/security/certificate_copies.h"

namespace quorvane {

class ConnectionPort;
class Descriptor;
struct PORT_SCAN_ARGS;

struct WaitingEvent {
    // `of_application`: made by it, which alone knows what it points to.
    WaitingEvent(const CONN_EVENT& event, std::shared_ptr<ConnectionPort> port, bool of_application);
    ~WaitingEvent();
    WaitingEvent(const WaitingEvent&) = delete;
    WaitingEvent& operator=(const WaitingEvent&) = delete;

    bool brings_input() const { return event.event == CONN_EVENT_INPUT || event.event == CONN_EVENT_REQUEST; }
    // The application may choose now how the connection goes on.
    bool asks_how_to_go_on() const {
        return event.event == CONN_EVENT_ACCEPTED || event.event == CONN_EVENT_CONNECTED;
    }
    // By a poll for some connections: a server's brings who has come to it.
    bool is_asked_for(const PORT_SCAN_ARGS& scan) const;
    // What arrives may have to wait for it.
    bool holds_up_input() const { return brings_input() || asks_how_to_go_on(); }

    CONN_EVENT event;
    const std::shared_ptr<ConnectionPort> port;
    std::shared_ptr<Descriptor> descriptor;
    conn_queue messages{};
    size_t memory = 0;  // in bytes, if it holds up input
    // The end of a stream, which was left where it is: the application may answer what came before until it
    // gets there.
    const bool is_end;
    // The application made it while another thread was inside the callback, which tells it next.
    const bool follows_callback;

private:
    CONN_ADDRESS addresses_[2];
    PORT_ERROR_INFO error_;
    std::string bytes_;
    std::optional<CertificateCopies> certificates_;
};

class WaitingEvents {
public:
    // With the messages, if any, which it takes over. False: an event that waits already tells of them, too.
    bool add(ConnectionPort& port, const CONN_EVENT& event, conn_queue& messages, bool of_application);

    // The oldest one that the calling thread may tell now: of what a poll asks for, or of one connection; or
    // nothing. To be given to told() afterwards.
    std::list<WaitingEvent> take(const PORT_SCAN_ARGS& scan);
    std::list<WaitingEvent> take(const ConnectionPort& of, bool only_what_follows_callback);
    void told(const WaitingEvent& event);
    // The calling thread polls, maybe from within a callback that holds up input: that goes on now.
    void go_on_inside(const PORT_SCAN_ARGS& scan);

    void forget(ConnectionPort& port);
    bool forget_timer(int id);  // an expired one; false: there is none
    void clear();

    bool has(CONN_HANDLE* handle) const;               // an event of this connection, which may have ended
    bool has_input(const PORT_SCAN_ARGS& scan) const;  // or the end of it, or who has come to a server
    bool has_messages(const ConnectionPort& of) const;
    bool has_data(const void* data) const;  // waits to be told, or is being told
    size_t size() const { return events_.size(); }
    // Accepted by this server, without a word to the application.
    std::vector<std::shared_ptr<ConnectionPort>> unheard_of(const ConnectionPort& server) const;

private:
    template <class Condition>
    std::list<WaitingEvent> take_first(Condition condition);
    static void leaves(const WaitingEvent& event);  // the list
    size_t most_input(const ConnectionPort& port) const;
    static bool may_go_on(const ConnectionPort& port);
    static void go_on(ConnectionPort& port);

    std::list<WaitingEvent> events_;               // oldest first
    std::vector<const WaitingEvent*> being_told_;  // taken by then
};

}  // namespace quorvane
