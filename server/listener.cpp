/*
 * Accepts clients, passes on what they send and drops those that stop reading. Public methods hand
 * their work to loop_ as lambdas, which change the clients and ports there. Connection events come
 * back through eventsHandler: accept makes a client, its messages go through the dispatcher, and
 * each drop of a client ends in unregisterClientConnection. A connection with output left at its
 * close waits in closing_ for its closed event. create has to come before start, and the loop it
 * makes lives until destroy.
 */
#include "server/listener.h"

#include <cerrno>

#include "foundation/threads/process_end.h"
#include "server/events.h"

namespace {

// Of the time to end, what clients leave to others: until then they still get what waits for them.
constexpr auto time_of_others = std::chrono::seconds(1);
// Compared with the size of a send timeout event: at 59,999 the client stays, at 60,000 it is
// dropped.
constexpr int patience = 60'000;  // milliseconds in which a client has to take some of what waits for it

// What clients can't take from each other and from the server, however many there are.
constexpr CONNLIB_LIMITS client_limits = {
    .message = 16 << 20, .unfinished = 256 << 20, .output = 512 << 20, .spare_files = 64};

}  // namespace

CGQVNetListener::CGQVNetListener()
    : ports_(
          [](CONN_EVENT* event) {
              return static_cast<CGQVNetListener*>(event->cookie)->eventsHandler(event);
          },
          this) {}

CGQVNetListener::~CGQVNetListener() {
    destroy();
}

int CGQVNetListener::create(SharedHost host, SharedApplication application, int backlog) {
    if (get_service_status() != G_SERVICE_UNAVAILABLE || !host || !application || backlog < 0) return -1;
    host_ = std::move(host);
    application_ = std::move(application);
    backlog_ = backlog;
    // Exists until destroy, longer than the service runs, so set_mode and send_own_event test
    // loop_ and not the status.
    loop_.emplace("net listener");
    return CGService::create();
}

int CGQVNetListener::start() {
    if (get_service_status() != G_SERVICE_STOPPED) return -1;
    loop_->call([this] {
        CONNLIB_LIMITS limits = client_limits;
        // 16 << 20 is 16,777,216 bytes, the 16 MB that lose names in its text, so the two have to
        // change together.
        ConnControl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits);
        signs_of_life_.emplace(*loop_, _ThreadRegistrationParams_T{"net listener thread", 1, 0});
        ports_.follow(*host_, *application_, backlog_, true);
    });
    return CGService::start();
}

int CGQVNetListener::stop() {
    if (is_running()) loop_->call([this] { close(); });
    return CGService::stop();
}

int CGQVNetListener::destroy() {
    CGService::destroy();
    loop_.reset();
    return 0;
}

void CGQVNetListener::follow(SharedHost host, SharedApplication application) {
    if (!is_running()) return;
    loop_->post([this, host = std::move(host), application = std::move(application)] {
        // Has to come before the assignment. It compares pointers: a new object with equal
        // contents counts as a new host.
        const bool is_host_new = host_ != host;
        host_ = host;
        application_ = application;
        ports_.follow(*host_, *application_, backlog_, is_host_new);
    });
}

bool CGQVNetListener::set_mode(TGWorkMode mode) {
    // Setting and comparing are one step, so when two threads set the same new mode, one of them
    // gets true.
    if (mode_.exchange(mode) == mode) return false;
    if (loop_)
        loop_->post([this] {
            // Read again when the lambda runs: a switch to backup and back before then disconnects
            // nobody.
            if (mode_ == MODE_BACKUP) disconnect_clients();
        });
    return true;
}

void CGQVNetListener::send_own_event(int id, std::string text) {
    if (!loop_) return;
    loop_->post([this, id, text = std::move(text)] {
        const std::string packed = pack_own_event(*application_, id, text);
        CGQVMessageInt message;
        message.packed = packed;
        if (message.read() == CGQVMessageInt::Content::Fine) dispatcher_.dispatch_message(message, true);
    });
}

// Whoever does not read can't hold up the end.
void CGQVNetListener::close() {
    // Comes before the wait because it fills closing_; polling then delivers the closed events
    // that empty it. With the deadline 5 seconds away, the wait takes about 4 at most.
    disconnect_clients();
    ports_.close();
    const auto end = end_deadline() - time_of_others;
    while (!closing_.empty() && std::chrono::steady_clock::now() < end) loop_->poll(10);
    signs_of_life_.reset();
}

// ---- clients --------------------------------------------------------------------------------------------

int CGQVNetListener::eventsHandler(CONN_EVENT* event) {
    switch (event->event) {
        case CONN_EVENT_ACCEPTED:
            return accept(event->handle);
        case CONN_EVENT_MESSAGES:
            if (const auto found = clients_.find(event->handle); found != clients_.end()) {
                const auto client = found->second;  // it may be lost while it is sent what it has asked for
                client->handle_messages(*static_cast<ConnMessages*>(const_cast<void*>(event->data)));
            }
            return 0;
        case CONN_EVENT_SEND_TIMEOUT:
            if (event->size < patience) return 0;  // slow, but it reads
            // Told before the close, since tell_dropped still asks the connection for its unsent
            // output and address.
            tell_dropped(event->handle, "has stopped taking its messages");
            unregisterClientConnection(event->handle, 0);
            return 0;
        case CONN_EVENT_EXCEPTION:
            lose(event);
            return 0;
        case CONN_EVENT_CLOSED:
            closing_.erase(event->handle);
            return 0;
        default:
            return CONN_ERROR_INIT;
    }
}

int CGQVNetListener::accept(CONN_HANDLE* connection) {
    // A switch to backup just after this test is still caught: the lambda that set_mode posts
    // drops the new client.
    if (mode_ == MODE_BACKUP) {
        _traceNormal("QV_NET_LISTENER: Working in BACKUP mode, connection not accepted\n");
        ConnClose(connection, 0);
        return 1004;
    }
    _traceHigh("QV_NET_LISTENER: Connection with client %d was accepted.\n", number_of(connection));
    ConnControl(connection, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0);
    clients_[connection] = std::make_shared<CGQVClientProxy>(connection, dispatcher_);
    return 0;
}

void CGQVNetListener::lose(CONN_EVENT* event) {
    const auto& reason = *static_cast<const PORT_ERROR_INFO*>(event->data);
    if (reason.perr == CONN_ERROR_TOO_SLOW) tell_dropped(event->handle, "takes its messages too slowly");
    if (reason.perr == CONN_ERROR_MEMORY)
        tell_dropped(event->handle,
                     reason.err == EMSGSIZE
                         ? "sends a message of more than 16 MB"
                         : "has long left a message unfinished, and there is no room for more");
    _traceHigh("QV_NET_LISTENER: Connection with client %d was lost.\n", number_of(event->handle));
    unregisterClientConnection(event->handle, 0);
}

void CGQVNetListener::tell_dropped(CONN_HANDLE* connection, const char* fault) {
    int unsent = 0;
    ConnControl(connection, PORT_GET_OUTPUT_SIZE, &unsent, sizeof unsent);
    CONN_ADDRESS remote{};
    ConnGetAddress(connection, nullptr, &remote);
    char address[128];
    events().message(12004, number_of(connection), ConnAddressToStringDebug(&remote, address, sizeof address),
                     fault, unsent);
}

void CGQVNetListener::unregisterClientConnection(CONN_HANDLE* connection, int closeFlags) {
    // Forgotten first and put back only if this close is pending too. Otherwise a connection that
    // fails while closing would stay in the set and hold up close() until its deadline.
    closing_.erase(connection);
    if (ConnClose(connection, closeFlags) == CONN_PENDING) closing_.insert(connection);
    const auto found = clients_.find(connection);
    if (found == clients_.end()) return;
    // Takes a raw pointer, so it has to come before the erase, which may free the client.
    subscriptions_.remove_client(found->second.get());
    clients_.erase(found);
    _traceLow("QV_NET_LISTENER: Client %d has been unregistered.\n", number_of(connection));
}

// Takes begin() anew each time, as unregisterClientConnection erases that entry and an iterator to
// it would be invalid.
void CGQVNetListener::disconnect_clients() {
    while (!clients_.empty()) unregisterClientConnection(clients_.begin()->first, 1);
    _traceLow("QV_NET_LISTENER: All clients have been disconnected\n");
}
