#include "server/listener.h"

#include "configuration/cfgobject.h"
#include "configuration/items/cfgcomp.h"
#include "foundation/files/clock.h"
#include "foundation/lists/xkvlist.h"
#include "peers/agent_client.h"
#include "server/events.h"

namespace {

constexpr int poll_time = 100;       // milliseconds; a stop and a change of the mode are seen as often
constexpr int farewell_time = 1000;  // in which clients still get what waits for them
constexpr int heartbeat_period = 1000;
constexpr int most_unsent = 64 << 20;  // bytes that may wait for one client

bool is_same(const Item& port, const Item& other) {
    return compare_items(type_of<CfgPortInfo>, port.get(), other.get(), Compare::keys) == 0 &&
           compare_items(type_of<CfgPortInfo>, port.get(), other.get(), Compare::content) == 0;
}

int on_heartbeat(CONN_EVENT*) {
    if (SVKLayer_ThreadMonitoring_Alive() < 0) _traceHigh("QV_NET_LISTENER: Failed to provide heartbeat\n");
    return 0;
}

}  // namespace

CGQVNetListener::~CGQVNetListener() {
    destroy();
}

int CGQVNetListener::create(const CfgHost* host, const CfgApplication* application, int backlog) {
    if (get_service_status() != G_SERVICE_UNAVAILABLE || !host || !application || backlog < 0) return -1;
    host_ = copy_of(host);
    application_ = copy_of(application);
    backlog_ = backlog;
    changes_.take_all();  // they are in the copies
    return CGService::create();
}

int CGQVNetListener::start() {
    if (get_service_status() != G_SERVICE_STOPPED || thread_.joinable()) return -1;
    is_started_ = true;
    std::promise<bool> opened;
    std::future<bool> result = opened.get_future();
    thread_ = std::thread(&CGQVNetListener::svc, this, std::move(opened));
    if (result.get()) return CGService::start();
    thread_.join();
    return -1;
}

int CGQVNetListener::stop() {
    is_started_ = false;
    if (thread_.joinable()) thread_.join();
    return CGService::stop();
}

void CGQVNetListener::svc(std::promise<bool> opened) {
    if (ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr) != CONN_SUCCESS) {
        events().message(2001, "\"ConnLib\"");
        return opened.set_value(false);
    }
    CONN_HTIMER* heartbeat = nullptr;
    const bool is_open = open(heartbeat);
    opened.set_value(is_open);
    if (is_open) serve();
    close(heartbeat);
}

bool CGQVNetListener::open(CONN_HTIMER*& heartbeat) {
    if (adjust_ports(true) == 0) {
        _traceHigh("QV_NET_LISTENER: Unable to open any listening port.\n");
        events().message(4526, 0, "the application has no port");
        return false;
    }
    const _ThreadRegistrationParams_T monitored = {"net listener thread", 1, 0};
    if (SVKLayer_ThreadMonitoring_Register(&monitored) < 0) {
        _traceHigh("QV_NET_LISTENER: Unable to register NetListener thread for monitoring!\n");
        return true;
    }
    CONN_CREATE timer{};
    timer.name = "netlisten-htbt";
    timer.flags = CONN_TIMER_FIXED_DELAY;
    if (ConnCreateTimer(&timer, on_heartbeat, heartbeat_period, &heartbeat) != CONN_SUCCESS)
        _traceHigh("QV_NET_LISTENER: Unable to create NetListener heartbeat timer!\n");
    return true;
}

void CGQVNetListener::serve() {
    TGWorkMode mode = mode_;
    while (is_started_) {
        const int result = ConnPoll(CONN_POLL_ALL, poll_time, nullptr);
        if (result >= CONN_ERROR_INIT)
            _traceLow("QV_NET_LISTENER: Activities scanning completed with %s error\n",
                      ConnGetErrorName(result));
        drop_overdue_clients();
        forward_own_events();
        apply_changes();
        if (mode != mode_) {
            mode = mode_;
            if (mode == MODE_BACKUP) disconnect_clients();
        }
    }
}

// Clients that read get all that was meant for them; whoever does not can't hold up the end.
void CGQVNetListener::close(CONN_HTIMER*& heartbeat) {
    disconnect_clients();
    for (const Port& port : ports_) close_port(port);
    ports_.clear();
    for (const int64_t end = g_clock64() + farewell_time; !closing_.empty() && g_clock64() < end;)
        ConnPoll(CONN_POLL_ALL, 10, nullptr);
    if (heartbeat) ConnDeleteTimer(&heartbeat);
    SVKLayer_ThreadMonitoring_UnRegister();
    const int error = ConnCleanup(nullptr);
    if (error == CONN_SUCCESS)
        _traceHigh("QV_NET_LISTENER: Cleanup of Connection layer has been accomplished successfully\n");
    else
        _traceLow("QV_NET_LISTENER: Cleanup of Connection layer has been accomplished with %s error\n",
                  ConnGetErrorName(error));
}

// ---- clients --------------------------------------------------------------------------------------------

int CGQVNetListener::eventsHandler(CONN_EVENT* event) {
    switch (event->event) {
        case CONN_EVENT_ACCEPTED:
            return accept(event->handle);
        case CONN_EVENT_REQUEST:
            take_requests(event);
            return 0;
        case CONN_EVENT_HIGH_WATER:
            drop_later(event->handle, "takes its messages too slowly");
            return 0;
        case CONN_EVENT_SEND_TIMEOUT:
            drop_later(event->handle, "has stopped taking its messages");
            return 0;
        case CONN_EVENT_EXCEPTION:
            _traceHigh("QV_NET_LISTENER: Connection with client %d was lost.\n",
                       handle_number(event->handle));
            unregisterClientConnection(event->handle, 0);
            return 0;
        case CONN_EVENT_CLOSED:
            closing_.erase(event->handle);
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
    _traceHigh("QV_NET_LISTENER: Connection with client %d was accepted.\n", handle_number(connection));
    int mark = most_unsent;
    ConnControl(connection, PORT_SET_HIGH_WATER, &mark, sizeof mark);
    clients_[connection] = std::make_unique<CGQVClientProxy>(connection, dispatcher_);
    return 0;
}

void CGQVNetListener::take_requests(CONN_EVENT* event) {
    auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
    const auto found = clients_.find(event->handle);
    while (request* request = conn_get_request_from_queue(queue)) {
        if (found != clients_.end() &&
            found->second->handle_data(request->req_data, static_cast<unsigned long>(request->req_length)) !=
                0)
            _traceLow("QV_NET_LISTENER: Message from client %d was processed with error.\n",
                      handle_number(event->handle));
        conn_free_request(request);
    }
}

// Its connection may be in the middle of a write that goes to others too.
void CGQVNetListener::drop_later(CONN_HANDLE* connection, const char* fault) {
    const auto found = clients_.find(connection);
    if (found == clients_.end() || found->second->fault) return;
    found->second->fault = fault;
    overdue_.push_back(connection);
}

void CGQVNetListener::drop_overdue_clients() {
    for (CONN_HANDLE* connection : std::exchange(overdue_, {})) {
        const auto found = clients_.find(connection);
        if (found == clients_.end() || !found->second->fault)
            continue;  // gone, or already another one's number
        int unsent = 0;
        ConnControl(connection, PORT_GET_OUTPUT_SIZE, &unsent, sizeof unsent);
        CONN_ADDRESS remote{};
        ConnGetAddress(connection, nullptr, &remote);
        char address[128];
        events().message(12004, handle_number(connection),
                         ConnAddressToStringDebug(&remote, address, sizeof address), found->second->fault,
                         unsent);
        unregisterClientConnection(connection, 0);
    }
}

void CGQVNetListener::unregisterClientConnection(CONN_HANDLE* connection, int closeFlags) {
    closing_.erase(connection);
    if (ConnClose(connection, closeFlags) == CONN_PENDING) closing_.insert(connection);
    const auto found = clients_.find(connection);
    if (found == clients_.end()) return;
    subscriptions_.remove_client(found->second.get());
    clients_.erase(found);
    _traceLow("QV_NET_LISTENER: Client %d has been unregistered.\n", handle_number(connection));
}

void CGQVNetListener::disconnect_clients() {
    while (!clients_.empty()) unregisterClientConnection(clients_.begin()->first, 1);
    _traceLow("QV_NET_LISTENER: All clients have been disconnected\n");
}

void CGQVNetListener::forward_own_events() {
    for (const std::string& packed : events().take_own_events()) {
        CGQVMessageInt message;
        message.packed = packed;
        if (message.read() == CGQVMessageInt::Content::Fine) dispatcher_.dispatch_message(message, true);
    }
}

// ---- ports ----------------------------------------------------------------------------------------------

// Makes the open ports those that the application object tells: its changes and the host's come here. Returns
// how many there are to be, open or not.
int CGQVNetListener::adjust_ports(bool all_anew) {
    std::list<Port> wanted;
    void* iterator = nullptr;
    for (CfgPortInfo* port = ConfGetFirstServerPortInfo(application_.get(), &iterator); port;
         port = ConfGetNextServerPortInfo(application_.get(), &iterator))
        wanted.push_back({Item(port, {type_of<CfgPortInfo>}), nullptr});

    for (Port& old : std::exchange(ports_, {})) {
        Port* same = nullptr;
        for (Port& port : wanted)
            if (!all_anew && is_same(port.description, old.description)) same = &port;
        if (same && !same->handle)
            same->handle = old.handle;
        else
            close_port(old);
    }
    const int count = static_cast<int>(wanted.size());
    for (Port& port : wanted)
        if (!port.handle)
            port.handle = registerListeningPort(static_cast<CfgPortInfo*>(port.description.get()));
    wanted.remove_if([](const Port& port) { return !port.handle; });
    ports_ = std::move(wanted);
    return count;
}

CONN_HANDLE* CGQVNetListener::registerListeningPort(CfgPortInfo* port) {
    const int number = port_number(port->port);
    const auto fail = [number](const char* trace, const char* reason) -> CONN_HANDLE* {
        _traceHigh("QV_NET_LISTENER: Unable to %s listening port\n", trace);
        events().message(4526, number, reason);
        return nullptr;
    };
    const XKVListOwner parameters(XKVListCreate());
    if (ConfPrepareServer(application_.get(), host_.get(), port, backlog_, 0, nullptr, parameters.get()) != 0)
        return fail("prepare XKVList for initialization of", "its parameters are wrong");
    CONN_ADDRESS address{};
    if (ConnInitPortAddress(&address, number) != CONN_SUCCESS)
        return fail("prepare address structure for", "there is no such port");
    CONN_CREATE create{};
    create.name = application_->name;
    create.protoid = CONN_PROTO_ADDP;
    create.cookie = this;
    create.proto_params = parameters.get();
    const auto on_event = [](CONN_EVENT* event) {
        return static_cast<CGQVNetListener*>(event->cookie)->eventsHandler(event);
    };
    CONN_HANDLE* handle = nullptr;
    const int error = ConnCreateServer(&create, on_event, &address, backlog_, &handle);
    if (error != CONN_SUCCESS) return fail("create", ConnGetErrorName(error));
    int state = PORT_STATE_UNKNOWN;
    ConnControl(handle, PORT_GET_STATE, &state, sizeof state);
    if (state != PORT_STATE_LISTEN)
        events().message(4526, number, "another program has it; trying again until it is free");
    _traceHigh("QV_NET_LISTENER: Listening port %d has been opened with handle %d\n", number,
               handle_number(handle));
    return handle;
}

// At once, so that the same number can be opened anew.
void CGQVNetListener::close_port(const Port& port) {
    _traceHigh("Closing port with id = %s and handle = %d\n",
               static_cast<CfgPortInfo*>(port.description.get())->id, handle_number(port.handle));
    const int error = ConnClose(port.handle, 0);
    if (error != CONN_SUCCESS)
        _traceLow("QV_NET_LISTENER: Listening port has been closed with \"%s\" error.\n",
                  ConnGetErrorName(error));
}

void CGQVNetListener::apply_changes() {
    bool any = false, host_changed = false;
    for (Change& change : changes_.take_all()) {
        any = true;
        if (auto* delta = std::get_if<ApplicationDelta>(&change)) {
            _traceHigh("QV_NET_LISTENER: Update of configuration object APPLICATION has been recieved.\n");
            ConfUpdateObject(CFGApplication, application_.get(), delta->get());
        } else {
            _traceHigh("QV_NET_LISTENER: Update of configuration object HOST has been recieved.\n");
            ConfUpdateObject(CFGHost, host_.get(), std::get<HostDelta>(change).get());
            host_changed = true;
        }
    }
    if (any) adjust_ports(host_changed);
}
