#include "database/server/session.h"

#include <algorithm>

#include "connection/handles.h"
#include "connection/socket_owner.h"
#include "foundation/threads/seldom.h"

namespace quorvane {

namespace {

constexpr char application_name[] = "TarnwickThread_app";
constexpr int room_for_strangers = 1000;  // on the port at once; a worker behind them would wait for seconds

std::string text_or(const Packet& request, DatabaseAttribute attribute, std::string otherwise) {
    const std::string_view text = request.text(attribute);
    return text.empty() ? otherwise : std::string(text);
}

std::string description_of(CONN_HANDLE* stranger) {
    CONN_ADDRESS remote{};
    ConnGetAddress(stranger, nullptr, &remote);
    char address[128];
    const std::optional<uid_t> user = user_at_other_end(stranger);
    return ConnAddressToStringDebug(&remote, address, sizeof address) +
           (user ? " of user " + std::to_string(*user) : "");
}

}  // namespace

Session::Session(DatabaseServer& server, DatabaseAccess access, int workers, Listener listener, Opens opens)
    : server_(server),
      id_(server.new_session()),
      access_(std::move(access)),
      workers_wanted_(workers > 0 ? workers : server.options.tarnwick().dbprocesses_per_client.getIntValue()),
      listener_(std::move(listener)),
      opens_(opens) {
    if (workers <= 0)
        server.trace(3,
                     "Number of Dravel per connection isn't contained in the coonection parameters. Default "
                     "value (%d) is set.\n",
                     workers_wanted_);
    server.trace(3, "Connection ID %d was initialized successfully.\n", id_);
}

Session::~Session() {
    close();
}

// ---- requests of the application ------------------------------------------------------------------------

bool Session::ask(const void* data, size_t size) {
    const Packet request(data, size);
    const int id = request.request();
    if (state_ == State::Over) {
        server_.trace(5,
                      "TarnwickThread: Connection with ID %d wasn't found for request ID %d. Request is "
                      "rejected.\n",
                      id_, id);
        return false;
    }
    server_.trace(5, "Request ID: %d, Connection ID: %d, type: %d was put into queue.\n", id, id_,
                  request.id());
    switch (request.id()) {
        case MSG_REGISTER:
        case MSG_REGAPP:
        case MSG_NOOP:
            break;
        case MSG_OPENDB:
            open(request);
            break;
        case MSG_CLOSEDB:
            answer_error(id, database_error::notSupported,
                         "Database hasn't been closed. Such operation is prohebeted by current mode of "
                         "library. Use DCloseServer() call.");
            break;
        case MSG_STARTCLIENT:
            server_.log(10750, workers_wanted_);
            answer(id, MSG_CLIENTSTARTED, {{IATR_SERVER, id_}});
            break;
        case MSG_ABANDON:
            abandon(request);
            break;
        case MSG_MONITOR: {
            const bool is_valid = request.text(SATR_DATA).data();
            answer(id, is_valid ? MSG_SQLEXECUTED : MSG_ERROR,
                   {{SATR_ERRORMSG, is_valid ? "Monitor not supported" : "Invalid request"}});
            break;
        }
        default:
            if (server_.is_verbose(2))
                server_.log(10741, application_name, id, DGetMessageName(request.id()));
            if (WorkerProgram* worker = waiting_.empty() ? ready_worker() : nullptr)
                forward(*worker, request);
            else
                waiting_.push_back({id, {static_cast<const char*>(data), size}});
    }
    return true;
}

void Session::abandon(const Packet& request) {
    const int unwanted = request.integer(IATR_ABNDREQID);
    server_.trace(5, "Attempting to abandon request with ID %d \n", unwanted);
    const auto found = std::find_if(waiting_.begin(), waiting_.end(),
                                    [&](const Waiting& waiting) { return waiting.request == unwanted; });
    if (found == waiting_.end())
        return answer_error(request.request(), database_error::notFound,
                            "Request can't be abandoned. Reason: request with ID " +
                                std::to_string(unwanted) + " wasn't found in the queue.");
    waiting_.erase(found);
    answer(request.request(), MSG_DONE, {{IATR_SERVER, id_}});
}

// The first worker does it all, so that a transaction stays together; the others are spare.
WorkerProgram* Session::ready_worker() const {
    return !workers_.empty() && workers_[0]->is_ready() ? workers_[0].get() : nullptr;
}

void Session::forward(WorkerProgram& worker, const Packet& request) {
    if (server_.is_verbose(2) && request.id() == MSG_EXECSQL)
        server_.log(10739, std::string(request.text(SATR_SQLCMD)).c_str());
    if (server_.is_verbose(3)) server_.log(10737, request.request(), application_name, worker.name().c_str());
    worker.ask(request.request(), request.id(), request.data(), request.size());
    server_.trace(4, "Request ID %d is sent to Dravel\n", request.request());
}

void Session::forward_waiting() {
    WorkerProgram* worker = ready_worker();
    for (; worker && !waiting_.empty(); waiting_.pop_front())
        forward(*worker, Packet(waiting_.front().data.data(), waiting_.front().data.size()));
}

// ---- answers --------------------------------------------------------------------------------------------

void Session::answer(int request, int message, const Attributes& attributes) {
    GCMessage reply(unsigned(message), nullptr, 0);
    add(reply, attributes);
    if (request != -1) reply.add_int_attrib(IATR_REQUESTID, request);
    if (server_.is_verbose(2)) server_.log(10734, DGetMessageName(message), application_name, request);
    replies_.emplace_back(reply.get_buffer(), reply.get_size());
    if (!reply_timer_.is_running()) reply_timer_ = server_.loop.after(0, [this] { tell_now(); });
}

void Session::answer_error(int request, int code, const std::string& text) {
    answer(request, MSG_ERROR, {{IATR_ERRORCODE, code}, {SATR_ERRORMSG, text.c_str()}});
}

void Session::tell_now() {
    const auto alive = shared_from_this();
    while (!replies_.empty()) {
        const std::string reply = std::move(replies_.front());
        replies_.pop_front();
        hand_over(Packet(reply.data(), reply.size()));
    }
}

bool Session::serve_first_worker(int milliseconds) {
    const auto alive = shared_from_this();
    if (!workers_.empty() && replies_.empty()) {
        const std::shared_ptr<WorkerProgram> first = workers_[0];
        const bool is_expected = first->is_expected();
        if (is_expected) hear_strangers();
        first->serve(is_expected ? 1 : milliseconds);
    }
    if (workers_.empty() && replies_.empty()) return false;
    tell_now();
    return true;
}

void Session::tell(const Packet& reply) {
    const auto alive = shared_from_this();
    if (!replies_.empty()) tell_now();
    hand_over(reply);
}

void Session::hand_over(const Packet& reply) {
    if (is_closed_) return;
    if (server_.traces(3))
        server_.trace(3,
                      "Response message '%s' for request ID %d is forwarded into Client (connection ID %d)\n",
                      DGetMessageName(reply.id()), reply.request(), id_);
    listener_(reply);
}

// ---- opening --------------------------------------------------------------------------------------------

void Session::open(const Packet& request) {
    if (state_ != State::Created) {
        server_.trace(5,
                      "TarnwickThread: ERROR. Database hasn't been opend. TarnwickConnection object isn't "
                      "initialized. State: %d\n",
                      int(state_));
        return answer_error(request.request(), database_error::dbNotOpened,
                            "Database hasn't been opened. Reason: internal error.");
    }
    if (access_.type == DATABASE_CASSANDRA)
        return answer_error(request.request(), database_error::dravelError, "cassandra not enabled.\n");
    state_ = State::Starting;
    open_request_ = opens_ == with_request_id ? request.request() : 1;
    access_.user = text_or(request, SATR_USERNAME, access_.user);
    access_.password = text_or(request, SATR_PASSWORD, access_.password);
    access_.name = text_or(request, SATR_DATABASE, access_.name);
    access_.server = text_or(request, SATR_TARNWICK, access_.server);
    access_.options = complete_options(request.list(TKVATR_DAP));
    start_workers();
}

// The access point's, with what the server's own options say to the workers where it says nothing.
KVListOwner Session::complete_options(KVListOwner options) const {
    if (!options) options.reset(access_.options ? TKVListDup(access_.options.get()) : TKVListCreate());
    const KVListOwner defaults = server_.options.tarnwick().GetDravelOptions(access_.type);
    if (!defaults) return options;
    if (!TKVListGetListValueU(options.get(), "dravel"))
        TKVListInsertList(options.get(), "dravel", TKVListCreate());
    TKVList* given = TKVListGetListValueU(options.get(), "dravel");
    for (const TKVPair* pair = defaults->list; pair; pair = pair->kv_next) {
        if (TKVListGetPairIC(given, pair->key)) continue;
        server_.trace(5, "Add default '%s' option into the DAP.\n", pair->key);
        pair->type == KVTypeInt ? TKVListAddInt(given, pair->key, pair->_value._int_value)
                                : TKVListAddString(given, pair->key, pair->_value._string_value);
    }
    return options;
}

void Session::start_workers() {
    const int port = listen();
    if (!port)
        return refuse_open("Can't wait for database workers at '" +
                           server_.options.tarnwick().host.getValue() +
                           "': the option tarnwick/host has to name an address of this machine");
    for (int copy = 0; copy < workers_wanted_ && state_ == State::Starting; ++copy) {
        const auto worker = std::make_shared<WorkerProgram>(server_, *this, copy);
        workers_.push_back(worker);
        worker->start(port);
    }
    const int limit = server_.options.tarnwick().db_request_timeout.getIntValue();
    if (state_ == State::Starting && limit > 0)
        late_check_ = server_.loop.every(1000, [this, limit] { stop_late_worker(limit); });
}

void Session::stop_late_worker(int limit) {
    const auto late = std::find_if(workers_.begin(), workers_.end(), [limit](const auto& worker) {
        return worker->is_late(std::chrono::seconds(limit));
    });
    if (late == workers_.end()) return;
    const std::shared_ptr<WorkerProgram> worker = *late;
    server_.trace(1, "%s has worked on a request for more than %d seconds\n", worker->name().c_str(), limit);
    lose();
    worker->stop();
}

void Session::refuse_open(const std::string& text) {
    answer_error(open_request_, database_error::cantOpen, text);
    lose();
}

void Session::failed(const WorkerProgram& worker, const std::string& reason, int code) {
    server_.processes.error_start_count++;
    server_.trace(2, "Error start dravel process '%s' type='%d', copy='%d' errno='%s'\n",
                  worker.program().c_str(), access_.type, worker.copy(), reason.c_str());
    server_.log(5020, (worker.program() + ": " + reason).c_str(), code);
    refuse_open("Can't start the database worker " + worker.program() + ": " + reason);
}

// The port, or 0.
int Session::listen() {
    const std::string host = server_.options.tarnwick().host.getValue();
    CONN_ADDRESS at;
    ConnInitHostPortAddress(&at, host.c_str(), 0);
    CONN_CREATE how{};
    how.protoid = CONN_PROTO_SIMPLE;
    how.cookie = static_cast<ConnectionUser*>(this);
    int state = PORT_STATE_UNKNOWN;
    int port = 0;
    // A server for an address that isn't ours would go on trying.
    if (ConnCreateServer(&how, on_connection_event, &at, room_for_strangers, &port_) == CONN_SUCCESS)
        ConnIoCtl(port_, PORT_GET_STATE, &state, sizeof state);
    if (state == PORT_STATE_LISTEN) ConnIoCtl(port_, PORT_GET_SOCKPORT, &port, sizeof port);
    return port;
}

void Session::stop_listening() {
    for (CONN_HANDLE* stranger : strangers_) ConnClose(stranger, 0);
    strangers_.clear();
    if (port_) ConnClose(port_, 0);
    port_ = nullptr;
}

// ---- workers that connect -------------------------------------------------------------------------------

void Session::hear_strangers() {
    const auto alive = shared_from_this();
    if (port_) ConnPollConnection(port_, CONN_POLL_CONNECTION, 0, nullptr);
    for (CONN_HANDLE* stranger : std::set(strangers_))
        ConnPollConnection(stranger, CONN_POLL_CONNECTION, 0, nullptr);
}

void Session::on_event(const CONN_EVENT& event) {
    const auto alive = shared_from_this();
    switch (event.event) {
        case CONN_EVENT_ACCEPTED: {
            strangers_.insert(event.handle);
            // Anybody can close his end. It may be a worker's if one has ended.
            const bool has_one_ended = std::any_of(workers_.begin(), workers_.end(),
                                                   [](const auto& each) { return each->has_ended(); });
            if (is_our_own(event.handle, has_one_ended)) return;
            static Seldom refusals;
            if (const int times = refusals.happened())
                server_.log(12012, description_of(event.handle).c_str(), times);
            break;
        }
        case CONN_EVENT_REQUEST:
            return first_words(event.handle, static_cast<conn_queue*>(const_cast<void*>(event.data)));
        case CONN_EVENT_EXCEPTION:
            if (event.handle == port_) return;
            server_.trace(5, "Unknown client exception\n");
            break;
        default:
            return;
    }
    strangers_.erase(event.handle);
    ConnClose(event.handle, 0);
}

void Session::first_words(CONN_HANDLE* stranger, conn_queue* received) {
    const RequestOwner next = next_request(received);
    if (!next) return;
    const Packet first(next->req_data, size_t(next->req_length));
    const std::shared_ptr<WorkerProgram> worker = expected(stranger, first);
    strangers_.erase(stranger);
    if (!worker) {
        ConnClose(stranger, 0);
        return;
    }
    worker->registered(stranger, first);
    if (std::none_of(workers_.begin(), workers_.end(), [](const auto& each) { return each->is_expected(); }))
        stop_listening();
    worker->take(received);
}

// The worker that registers with this message. Its number counts once only: whoever has it gets the password.
std::shared_ptr<WorkerProgram> Session::expected(CONN_HANDLE* stranger, const Packet& first) {
    if (first.id() != MSG_REGISTER) {
        server_.log(10736, first.id(), application_name);
        server_.trace(4, "Unexpected message '%d' from unregistered client '%d'\n", first.id(),
                      number_of(stranger));
        return nullptr;
    }
    const int number = first.integer(IATR_NCLIENT);
    const auto found = std::find_if(workers_.begin(), workers_.end(), [number](const auto& worker) {
        return worker->number() == number && worker->is_expected();
    });
    if (first.text(SATR_PROTOCOL) == database_protocol_name && found != workers_.end()) return *found;
    server_.log(10727, number_of(stranger));
    server_.trace(4, "Registration request from client '%d' is invalid; client is closed\n",
                  number_of(stranger));
    return nullptr;
}

void Session::open_database(WorkerProgram& worker) {
    state_ = State::Open;
    const int message = worker.copy() ? MSG_RECONNECT : MSG_OPENDB;
    const int request = opens_ == with_request_id ? open_request_ : open_request_++;
    GCMessage open(unsigned(message), nullptr, 0);
    add(open, {{IATR_REQUESTID, request},
               {SATR_USERNAME, access_.user.c_str()},
               {SATR_PASSWORD, access_.password.c_str()},
               {SATR_DATABASE, access_.name.c_str()},
               {SATR_TARNWICK, access_.server.c_str()},
               {IATR_PROTOCOL_VERSION, database_protocol_version},
               {IATR_PROTOCOL_VERSION2, database_protocol_version},
               {TKVATR_DAP, access_.options.get()}});
    if (server_.is_verbose(2)) server_.log(10734, DGetMessageName(message), worker.name().c_str(), request);
    worker.ask(request, message, open.get_buffer(), open.get_size());

    Attributes versions{{IATR_PROTOCOL_VERSION, database_protocol_version}};
    if (worker.version() != -1) versions.emplace_back(IATR_PROTOCOL_VERSION2, worker.version());
    answer(0, MSG_EXTPACKETS, versions);
}

// ---- the end --------------------------------------------------------------------------------------------

void Session::release_workers() {
    state_ = State::Over;
    late_check_.stop();
    stop_listening();
    for (const auto& worker : std::exchange(workers_, {})) worker->release();
    server_.trace(3, "Connection ID %d , closed by application, has being removed from list\n", id_);
}

void Session::lose() {
    if (state_ == State::Over) return;
    std::vector<int> unanswered;
    for (const auto& worker : workers_)
        for (const int request : worker->unanswered()) unanswered.push_back(request);
    for (const Waiting& waiting : waiting_) unanswered.push_back(waiting.request);
    waiting_.clear();
    release_workers();
    server_.log(4524, application_name);
    const Attributes reason{{IATR_ERRORCODE, database_error::notConnected}};
    for (const int request : unanswered) answer(request, MSG_CONNLOST, reason);
    answer(-1, MSG_DISCONNECTED, reason);
}

void Session::close() {
    is_closed_ = true;
    if (state_ == State::Over) return;
    server_.trace(3, "Connection ID %d is set to be closed by Client\n", id_);
    // What was asked before the close is still worked, by a worker that can be told of it.
    if (state_ == State::Open && workers_[0]->is_connected())
        for (const Waiting& waiting : waiting_)
            forward(*workers_[0], Packet(waiting.data.data(), waiting.data.size()));
    else if (!waiting_.empty())
        server_.log_dropped(waiting_.size(), "closed before the database was open");
    waiting_.clear();
    release_workers();
    server_.log(4524, application_name);
}

}  // namespace quorvane
