#include "server/clients/listener.h"

#include <algorithm>
#include <cerrno>

#include "connection/protocols.h"
#include "connection/sockets.h"
#include "foundation/memory/available_memory.h"
#include "foundation/threads/process_end.h"
#include "foundation/threads/seldom.h"
#include "server/events.h"

using namespace quorvane;

namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto time_of_others = 1s;  // of the time to end: what clients leave to them
constexpr int patience = 60'000;  // milliseconds in which a client has to take some of what waits for it, if
                                  // send-timeout isn't longer
constexpr auto patience_at_end = 1s;  // likewise
constexpr auto time_for_the_rest = 500ms;
constexpr auto time_to_take_in = 4s;  // what clients had sent before this server became the backup

// What clients can't take from each other and from the server, however many there are.
void set_limits() {
    constexpr uint64_t most_output = 512 << 20;
    static const auto output = static_cast<size_t>(std::min(most_output, available_memory() / 2));
    CONNLIB_LIMITS limits = {.message = 16 << 20,
                             .unfinished = output / 2,
                             .output = output,
                             .brake = true,
                             .spare_files = 64,
                             .silent_give_way = true};
    ConnControl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits);
}

// Bytes that a client has still to get, as far as its system tells.
size_t waiting_for(CONN_HANDLE* client) {
    int unsent = 0;
    ConnControl(client, PORT_GET_OUTPUT_SIZE, &unsent, sizeof unsent);
    return static_cast<size_t>(unsent) + conn_unacknowledged(number_of(client));
}

// Any program that finds the port can cause some faults at will, and must not fill the disk.
std::string told_seldom(Seldom& times, const char* fault) {
    const int count = times.happened();
    if (!count) return {};
    return fault +
           (count > 1 ? "; " + std::to_string(count - 1) + " others before it are not named" : std::string());
}

// Why a connection is given up; empty when the client has left, or when that isn't to be told again.
std::string fault_of_client(const PORT_ERROR_INFO& failure) {
    static Seldom silent(100), strangers(10);
    switch (failure.perr) {
        case CONN_ERROR_TOO_SLOW:
            return "takes its messages too slowly";
        case CONN_ERROR_TIMEOUT:
            return told_seldom(silent, "gives no sign of life");
        case CONN_ERROR_MEMORY:
            if (failure.err == EMFILE) return {};
            return told_seldom(strangers, failure.err == EMSGSIZE ? "sends a message of more than 16 MB"
                                                                  : "has long left a message unfinished, and "
                                                                    "there is no room for more");
        case CONN_ERROR_PROTOCOL:
            return told_seldom(strangers, "sends what is no message");
        case CONN_ERROR_SECURITY:
            return told_seldom(strangers, "fails at TLS");
        default:
            return {};
    }
}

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
    loop_.emplace("net listener");
    return CGService::create();
}

int CGQVNetListener::start() {
    if (get_service_status() != G_SERVICE_STOPPED) return -1;
    loop_->call([this] {
        set_limits();
        signs_of_life_.emplace(*loop_, _ThreadRegistrationParams_T{"net listener thread", 1, 0});
        ports_.follow(*host_, *application_, backlog_);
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
        host_ = host;
        application_ = application;
        ports_.follow(*host_, *application_, backlog_);
    });
}

bool CGQVNetListener::set_mode(TGWorkMode mode) {
    if (mode_.exchange(mode) == mode) return false;
    if (loop_ && mode == MODE_BACKUP)
        loop_->post([this] {
            hear_clients_out(steady_clock::now() + time_to_take_in, [this] { return mode_ == MODE_PRIMARY; });
            if (mode_ == MODE_BACKUP)
                disconnect_clients();
            else
                keep_clients();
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

void CGQVNetListener::close() {
    const auto latest = end_deadline() + extra_time_to_end - time_of_others;
    ports_.close();
    hear_clients_out(latest - patience_at_end, [] { return false; });
    disconnect_clients();

    size_t left = 0;  // of the clients: those who stand still, or are too slow
    for (auto next_look = steady_clock::now() + patience_at_end; !closing_.empty(); loop_->poll(10)) {
        const auto now = steady_clock::now();
        if (now < std::min(next_look, latest)) continue;
        next_look = now + patience_at_end;
        for (auto each = closing_.begin(); each != closing_.end();) {
            auto& [client, leaving] = *each;
            const size_t before = std::exchange(leaving.waiting, waiting_for(client));
            const bool is_given_up = now >= latest || leaving.waiting >= before;
            each = is_given_up ? closing_.erase(each) : std::next(each);
            left += is_given_up;
        }
    }
    if (left) events().message(12006, static_cast<int>(left));
    put_off_end(steady_clock::now() + time_of_others);
    tidying_.stop();
    signs_of_life_.reset();
}

// What clients had sent before they are disconnected still goes to others. Whoever marks what he sends is
// read to his next mark, and sends the rest to another hub. What others have sent comes until they pause,
// since their systems hold some of it. Those would send that faster than a trickle.
void CGQVNetListener::hear_clients_out(steady_clock::time_point latest, const std::function<bool()>& stay) {
    constexpr auto moment = 250ms;  // in which a lost packet has come again
    constexpr uint64_t trickle = 16 << 10;
    std::unordered_map<CONN_HANDLE*, uint64_t> arrived;
    const auto somebody_speaks = [&] {
        bool found = false;
        for (const auto& [client, proxy] : clients_) {
            const ConnArrived now = conn_arrived(number_of(client));
            const auto [before, is_first_look] = arrived.try_emplace(client);
            const uint64_t news = now.bytes - std::exchange(before->second, now.bytes);
            const bool speaks = is_first_look || now.unread || news >= trickle;
            if (!addp_read_to_mark(number_of(client), true) && speaks) found = true;
        }
        return found;
    };
    while (!stay() && somebody_speaks() && steady_clock::now() < latest)
        for (const auto look = steady_clock::now() + moment; steady_clock::now() < look;)
            ConnPoll(CONN_POLL_ALL, moment / 10ms, nullptr);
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
                tidy_subscriptions();
            }
            return 0;
        case CONN_EVENT_SEND_TIMEOUT:
            if (event->size < patience) return 0;  // slow, but it reads
            tell_dropped(event->handle, "has stopped taking its messages");
            unregisterClientConnection(event->handle, 0);
            return 0;
        case CONN_EVENT_EXCEPTION:
            lose(event);
            return 0;
        case CONN_EVENT_CLOSED:
            if (const auto leaving = closing_.extract(event->handle); leaving && event->size)
                events().message(12004, number_of(event->handle), leaving.mapped().address.c_str(),
                                 "has not taken what waited for it when this server became the backup",
                                 event->size);
            return 0;
        default:
            return CONN_ERROR_INIT;
    }
}

int CGQVNetListener::accept(CONN_HANDLE* connection) {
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
    const std::string fault = fault_of_client(*static_cast<const PORT_ERROR_INFO*>(event->data));
    if (!fault.empty()) tell_dropped(event->handle, fault.c_str());
    _traceHigh("QV_NET_LISTENER: Connection with client %d was lost.\n", number_of(event->handle));
    unregisterClientConnection(event->handle, 0);
}

void CGQVNetListener::tell_dropped(CONN_HANDLE* connection, const char* fault) {
    int unsent = 0;
    ConnControl(connection, PORT_GET_OUTPUT_SIZE, &unsent, sizeof unsent);
    events().message(12004, number_of(connection), address_of(connection).c_str(), fault, unsent);
}

void CGQVNetListener::unregisterClientConnection(CONN_HANDLE* connection, int closeFlags) {
    closing_.erase(connection);
    std::string address = closeFlags ? address_of(connection) : "";
    if (ConnClose(connection, closeFlags) == CONN_PENDING)
        closing_[connection] = {waiting_for(connection), std::move(address)};
    const auto found = clients_.find(connection);
    if (found == clients_.end()) return;
    subscriptions_.remove_client(found->second.get());
    tidy_subscriptions();
    clients_.erase(found);
    _traceLow("QV_NET_LISTENER: Client %d has been unregistered.\n", number_of(connection));
}

// Who were to leave, and needn't now.
void CGQVNetListener::keep_clients() {
    std::vector<CONN_HANDLE*> clients;
    for (const auto& [client, proxy] : clients_) clients.push_back(client);
    for (CONN_HANDLE* client : clients)  // what they have sent may cost some of them their connection
        if (clients_.contains(client)) addp_read_to_mark(number_of(client), false);
}

// Subscribers get what this server still reads, and are at the next one before the rest comes there.
void CGQVNetListener::disconnect_clients() {
    const auto is_at_mark = [](CONN_HANDLE* client) { return addp_read_to_mark(number_of(client), true); };
    std::vector<CONN_HANDLE*> still_read, subscribers, at_their_marks;
    for (const auto& [client, proxy] : clients_) {
        const bool subscribes = !proxy->subscriber->interests.empty();
        (subscribes ? subscribers : is_at_mark(client) ? at_their_marks : still_read).push_back(client);
    }

    const auto latest = steady_clock::now() + time_for_the_rest;
    for (const auto* group : {&still_read, &subscribers, &at_their_marks})
        for (CONN_HANDLE* const client : *group) {
            const auto has_more = [&] {
                return clients_.contains(client) && conn_arrived(number_of(client)).unread &&
                       !is_at_mark(client);
            };
            while (has_more() && steady_clock::now() < latest)
                if (ConnPollConnection(client, CONN_POLL_CONNECTION, 0, nullptr) >= CONN_ERROR_INIT) break;
            if (clients_.contains(client)) unregisterClientConnection(client, 2);
        }
    _traceLow("QV_NET_LISTENER: All clients have been disconnected\n");
}

void CGQVNetListener::tidy_subscriptions() {
    if (subscriptions_.is_tidy() || tidying_.is_running()) return;
    tidying_ = Loop::after(1, [this] {
        subscriptions_.tidy();
        tidy_subscriptions();
    });
}
