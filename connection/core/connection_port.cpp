/*
 * Joins the application's side of a connection to its stack of layers. Requests go down through
 * the protocol and, where there is one, a secure channel to the transport; what arrives comes up
 * to HandleEvent() and HandleInput(), which hand it to the owner for delivery. A server's port
 * makes accepted ones by cloning its layers, and they fetch its remaining settings in
 * take_settings(). Timers come back as commands to Control(). silence() cuts the application off,
 * possibly before the transport has closed, so later steps must expect an empty record and no
 * callback.
 */
#include "connection/core/connection_port.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <utility>

#include "connection/core/engine.h"
#include "connection/core/layers.h"
#include "connection/events/old_handlers.h"
#include "connection/events/requests.h"
#include "connection/settings/transport_parameters.h"
#include "connection/transport/fd_port.h"
#include "foundation/memory/allocator.h"
#include "foundation/threads/process_end.h"

using namespace quorvane;

// Handles are descriptor numbers, which the system gives out again after a close. This number
// isn't repeated, so it tells a connection from a later one with the same handle. It is atomic
// because threads may create ports at once.
int64_t ConnGetGeneration() {
    static std::atomic<int64_t> next{0};
    return next++;
}

const char* quorvane::ConnPortStateToStr(PORT_STATE state) {
    // The order is that of PORT_STATE, with "closed" at index 9. A new state needs its name at the
    // same place, or all after it are named wrongly.
    constexpr const char* names[] = {"null",      "listen", "accepting", "connecting", "handshake",
                                     "connected", "error",  "closing",   "pending",    "closed"};
    return state >= 0 && state <= PORT_STATE_CLOSED ? names[state] : "unknown";
}

ConnectionPort::ConnectionPort(ConnLib& lib, const CONN_CREATE& info, CONN_EVENT_PROC proc,
                               enum conn_type type)
    : owner(lib), generation(ConnGetGeneration()) {
    ++lib.stat.created;
    top_ = this;
    record.conn_type = type;
    record.conn_socket = record.parent_socket = -1;
    record.conn_flags = info.flags;
    // The default until `init_ex` or a later command names another queue, which the connection
    // then uses without owning it.
    record.conn_input_queue = &own_queue_;
    if (info.name) record.server_description = tstrdup(info.name);
    if (const auto* handlers = static_cast<const _CONN_HANDLERS*>(info.init_ex)) {
        if (handlers->conn_input_queue) record.conn_input_queue = handlers->conn_input_queue;
        record.conn_new_handler = handlers->conn_new_handler;
        record.conn_exception_handler = handlers->conn_exception_handler;
    }
    old_style_ = !proc;
    event_proc = proc ? proc : OldConnectionEventProc;
    // An old-style connection, one without a callback of its own, goes through
    // OldConnectionEventProc, whose cookie is the record. So the record has to stay at its address
    // as long as the port lives.
    cookie = proc ? info.cookie : &record;
    arg = info.arg;
    app_proc = info.app_proc;
}

// Copies only what is needed from the start. Handlers, cookie and `arg` follow in take_settings(),
// so that changes which the application makes at the server until then still count.
ConnectionPort::ConnectionPort(ConnectionPort* accepted_by)
    : owner(accepted_by->owner), generation(ConnGetGeneration()) {
    ++owner.stat.created;
    top_ = this;
    ConnectionPort& server = *accepted_by;
    const struct connection& from = server.record;
    record.conn_type = CONN_SERVER_CLIENT;
    record.conn_socket = -1;
    record.parent_socket = from.conn_socket;
    record.conn_input_queue = &own_queue_;
    if (from.server_description) record.server_description = tstrdup(from.server_description);
    old_style_ = server.old_style_;
    event_proc = server.event_proc;
    app_proc = server.app_proc;
    // Remembered for take_settings(), which compares it to see whether the server's protocol has
    // changed since the layers were cloned.
    protocol_version_ = server.protocol_version_;
    // A weak reference: accepted connections neither keep their server alive nor need it to be
    // there.
    server_ = server.weak_from_this();
    resolution = server.resolution;
    secured = server.secured;
}

ConnectionPort::~ConnectionPort() {
    closed_ = true;
    timer_.stop();
    // Only the port's own queues are freed. `record.conn_input_queue` may point to one of the
    // application, which others may share.
    conn_free_queue(&own_queue_);
    conn_free_queue(&arrived_);
    free(record.server_description);
    ++owner.stat.deleted;
}

Visit::Visit(std::shared_ptr<ConnectionPort> port) : port_(std::move(port)) {
    // Visits can be nested, when a callback calls back into the same port, so they are counted.
    if (port_) ++port_->visitors_;
}

Visit::~Visit() {
    // A layer may be replaced by a call that it made itself and then still be on the stack. It is
    // destroyed only here, when the outermost visit ends.
    if (port_ && --port_->visitors_ == 0) port_->retired_.clear();
}

// ---- the stack ----------------------------------------------------------------------------------

void ConnectionPort::link() {
    // Joins everything anew from the top, so it has to be called after each change of `layers_` or
    // `transport_`. With a protocol and a secure channel the order is port, protocol, channel,
    // transport.
    ConnPort* above = this;
    const auto join = [&](ConnPort& below) {
        above->next_ = &below;
        below.prev_ = above;
        below.top_ = this;
        above = &below;
    };
    for (auto& layer : layers_) join(*layer);
    // Absent while accept() is still appending the layers.
    if (transport_) join(*transport_);
}

void ConnectionPort::append(std::unique_ptr<ConnPort> layer) {
    // `protocol_` only points into `layers_`, which owns the layer; both have to change together.
    if (auto* protocol = dynamic_cast<ConnProtocol*>(layer.get())) protocol_ = protocol;
    layers_.push_back(std::move(layer));
    link();
}

void ConnectionPort::append_transport(std::unique_ptr<FDPort> transport) {
    transport_ = std::move(transport);
    link();
}

// The layer must be one of `layers_`. Its neighbours still point to it afterwards, until the
// caller runs link().
void ConnectionPort::retire(ConnPort& layer) {
    const auto found =
        std::find_if(layers_.begin(), layers_.end(), [&](auto& each) { return each.get() == &layer; });
    layer.top_ = nullptr;
    layer.prev_ = layer.next_ = nullptr;
    retired_.push_back(std::move(*found));
    layers_.erase(found);
}

// The old protocol hears of the change while it is still in the stack, the new one only once it is
// linked and can reach its neighbours. A null `layer` just removes the protocol.
void ConnectionPort::ChangeProtocol(std::unique_ptr<ConnProtocol> layer) {
    if (protocol_) {
        protocol_->BeforeReplace();
        retire(*protocol_);
    }
    protocol_ = layer.get();
    // In front, and thus above a secure channel, which must go on seeing the protocol's bytes from
    // the transport's side.
    if (layer) layers_.insert(layers_.begin(), std::move(layer));
    link();
    if (protocol_) protocol_->AfterReplace();
}

int ConnectionPort::SetProtocol(::protocol* table) {
    const int id = conn_get_proto_by_ref(table);
    if (id == CONN_PROTO_KPL) return CONN_ERROR_ARG;
    // Made before anything is touched, so that a failure leaves the present protocol at work.
    auto layer = make_protocol(id, table, ProtocolUse::open_connection);
    if (!layer) return CONN_ERROR_INIT;
    // Tells accepted connections that haven't taken their settings yet that their clone is out of
    // date.
    ++protocol_version_;
    ChangeProtocol(std::move(*layer));
    return CONN_SUCCESS;
}

std::shared_ptr<ConnectionPort> ConnectionPort::accept(std::unique_ptr<FDPort> transport) {
    auto accepted = std::make_shared<ConnectionPort>(this);
    for (const auto& layer : layers_) accepted->append(layer->Clone());
    // Comes last, since the transport is the bottom of the stack that link() builds.
    accepted->append_transport(std::move(transport));
    return accepted;
}

bool ConnectionPort::takes_keep_alives() const {
    // Held input may be the beginning of a message, and a control packet isn't looked for in the
    // middle of one.
    return protocol_ && protocol_->speaks_control_packets() && !protocol_->held_input();
}

void ConnectionPort::take_settings() {
    // The exchange makes this work once only. A server that is gone gives null, and a silent one
    // has lost its settings already; in both cases the connection keeps what it has.
    const auto server = std::exchange(server_, {}).lock();
    if (!server || server->silent()) return;
    const struct connection& from = server->record;
    // The server's own queue isn't passed on, because it goes with the server. One that the
    // application supplied is shared.
    if (from.conn_input_queue != &server->own_queue_) record.conn_input_queue = from.conn_input_queue;
    record.conn_new_handler = from.conn_new_handler;
    record.conn_exception_handler = from.conn_exception_handler;
    record.conn_request_handler = from.conn_request_handler;
    record.conn_input_handler = from.conn_input_handler;
    // An old-style callback expects the record of its own connection, so the server's cookie would
    // lead it to the wrong one.
    cookie = old_style_ ? &record : server->cookie;
    arg = server->arg;
    // Equal versions mean that the clone from accept() is current. If it was accepted at version 0
    // and SetProtocol() has made the server's 1, the protocol is cloned again here.
    if (std::exchange(protocol_version_, server->protocol_version_) == server->protocol_version_) return;
    auto copy = server->protocol_ ? server->protocol_->Clone() : nullptr;
    ChangeProtocol(std::unique_ptr<ConnProtocol>(dynamic_cast<ConnProtocol*>(copy.release())));
}

// ---- requests of the application ----------------------------------------------------------------

int ConnectionPort::Listen(const CONN_ADDRESS& local, int backlog, int flags) {
    // Kept in the port because try_listen() may run again from a timer, long after the caller's
    // arguments are gone.
    address[0] = local;
    record.conn_type = CONN_SERVER;
    connect_flags = flags;
    backlog_ = backlog;
    return try_listen();
}

// A port that is still taken is asked for again and again.
int ConnectionPort::try_listen() {
    const int result = ConnPort::Listen(address[0], backlog_, connect_flags);
    // Only a taken TCP port is worth another attempt. Other failures, and other transports, are
    // reported at once.
    if (result != CONN_ERROR_BIND || transport().GetTransport() != FDPort::TCP) return result;
    const int delay = ConnGetRebindDelay();
    if (delay == 0) {
        if (traced(CONN_TRACE_OPEN)) conn_printf("[CONNLIB]: rebind of port is disabled, return error\n");
        return result;
    }
    char text[300];
    conn_printf("WARNING: Unable to bind server to %s, rebind scheduled in %d seconds\n",
                ConnAddressToStringDebug(&address[0], text, sizeof text), delay);
    // The caller gets the result of starting the timer and not the bind error. The timer returns
    // as CONNLIB_REBIND, which calls try_listen() again.
    return timer_.start(*this, "$listen", CONNLIB_REBIND, delay * 1000);
}

int ConnectionPort::Connect(const CONN_ADDRINFO& remote, int flags) {
    connect_flags = flags;
    // The flags carry the limit in milliseconds in 21 bits above the lowest ten: 5000 ms is 5000
    // << 10, and the most is 2'097'151, about 35 minutes. Zero sets no end.
    if (const int limit = flags >> 10 & 0x1FFFFF) connect_end = g_clock64() + limit;
    record.conn_type = flags & CONN_ASYNC ? CONN_ASYNC_CLIENT : CONN_SYNC_CLIENT;
    ConnInitSocketAddress(&address[1], &remote.saddr, remote.sa_size);
    return ConnPort::Connect(remote, flags);
}

void ConnectionPort::start_connect_timeout(int flags) {
    const int milliseconds = flags >> 10 & 0x1FFFFF;
    if (flags & CONN_ASYNC && milliseconds)
        timer_.start(*this, "$connect", CONNLIB_CONNECT_TIMEOUT, milliseconds);
}

void ConnectionPort::continue_connect(const ConnResolved& resolved) {
    // Answers are matched by their number, and the number is then cleared, so neither a late nor a
    // repeated answer starts a second connect.
    if (resolved.request != dns_request) return;  // of an earlier connect
    dns_request = -1;
    if (resolved.result != CONN_SUCCESS) {
        if (traced(CONN_TRACE_OPEN)) conn_printf("cannot-resolve(%d)\n", handle);
        return RaiseException(CONN_ERROR_RESOLVE, 0, nullptr);
    }
    char text[300];
    if (traced(CONN_TRACE_OPEN))
        conn_printf("resolved(%d,%s:%u,%s)\n", handle, resolved.address.fqdn.name,
                    static_cast<unsigned>(resolved.address.fqdn.port),
                    ConnSockAddrToStringDebug(&resolved.address.saddr, text, sizeof text));
    const int result = Connect(resolved.address, connect_flags);
    // Connect() may have led to a close already; then there is nobody left to tell.
    if (result >= CONN_ERROR_INIT && in_use()) RaiseException(result, transport().last_error(), nullptr);
}

int ConnectionPort::Close(int flags) {
    if (traced(CONN_TRACE_OPEN)) conn_printf("connection::close(%d,%d,%d)\n", handle, flags, 0);
    // A layer may give the connection up on the network thread. The application hears of what was before.
    if (flags == 0 && !owner.on_network_thread()) silence();
    const int result = transport().Close(flags);
    // Others get CONN_PENDING, and their close is completed by later polls. Only a synchronous
    // client waits for it here.
    if (result != CONN_PENDING || record.conn_type != CONN_SYNC_CLIENT) return result;
    // Nobody may poll for it afterwards, and who is told that it is closed may free what the callback uses.
    silence();
    constexpr int patience = 5000;  // the peer may hang, and the system goes on alone
    // Whether the peer answers in time or the transport is forced, the caller gets success: for
    // him the connection is gone either way.
    if (poll_until([this] { return closed_; }, patience) != CONN_SUCCESS) transport().force_close();
    return CONN_SUCCESS;
}

// May run twice for one port, as in Close(). The emptied record makes that possible: the second
// time there is no queue and free() gets a null pointer.
void ConnectionPort::silence() {
    event_proc = nullptr;
    owner.forget(*this);
    timer_.stop();
    // The queue may be shared, so only messages with this handle go, and none once the handle has
    // been reused, as they could be those of the newer connection.
    if (record.conn_input_queue && !owner.reused(*this)) conn_clear_queue(record.conn_input_queue, handle);
    free(record.server_description);
    // Type and descriptor survive, as Close() still asks for the type after silencing. The record
    // is emptied in place because the application may hold a pointer to it.
    struct connection empty {};
    empty.conn_type = record.conn_type;
    empty.conn_socket = record.conn_socket;
    record = empty;
}

// Works once, on a connected port without unread input. `data` with `flags` is sent in clear
// first, and only then does the channel go into the stack.
int ConnectionPort::UpgradeSecurity(xkv_list_tag* params, int flags, const void* data, size_t size) {
    if (secured) return CONN_ERROR_INIT;
    if (GetState() != PORT_STATE_CONNECTED) return CONN_ERROR_STATE;
    // Whoever can write to a clear connection could have these bytes taken for protected ones.
    if ((protocol_ && protocol_->held_input()) || messages_in_place) return CONN_ERROR_STATE;
    // The same goes for messages that have been read but that the application hasn't had yet.
    if (untold.memory || conn_queue_holds(record.conn_input_queue, handle)) return CONN_ERROR_STATE;

    if (flags && data) {
        const _CBUFFER buffer{data, size};
        if (const int result = Send(&buffer, 1, nullptr); result >= CONN_ERROR_INIT)
            return conn_traced("Send(&buf,1,0,0)", result);
        // Sending may have closed the connection, and the steps below need one in use.
        if (!in_use()) return CONN_ERROR_STATE;
    }
    tell_unread_parameters(params);
    auto channel = make_secure_channel(params);
    // Taken before the move below empties the pointer.
    ConnPort& placed = *channel;
    // Below the protocol, at index 1, or on top when there is none: the protocol works on clear
    // bytes and the transport sees protected ones.
    layers_.insert(layers_.begin() + (protocol_ ? 1 : 0), std::move(channel));
    link();
    secured = true;
    return start_secure_channel(placed, flags, data, size);
}

namespace {

// An application's timer on a connection has expired: it concerns the connection that it was made for only.
int connection_timer_expired(CONN_EVENT* event) {
    // Finds nothing when the connection has been closed meanwhile; the timer then ends without
    // effect. The visit keeps the port alive during the call.
    Visit port = ConnLibInstance()->find(static_cast<CONN_HANDLE*>(event->cookie));
    return port ? port->Control(CONNLIB_LOCAL_TIMER, event, sizeof *event) : int{CONN_SUCCESS};
}

}  // namespace

int ConnectionPort::CreateTimer(int milliseconds, int id, CONN_HTIMER** out) {
    CONN_CREATE info{};
    info.name = "$local";
    info.protoid = id;
    info.cookie = GetConnHandle();
    // Goes with the timer and is compared when it expires. If connection 7 closes and a new one
    // gets 7 as well, the handle finds the new one, but the generation differs and the timer is
    // ignored.
    info.arg = static_cast<uint64_t>(generation);
    return owner.timers.create(&info, connection_timer_expired, milliseconds, out, true);
}

int ConnectionPort::set_tos(const void* arg, int size) {
    if (transport().GetTransport() == FDPort::FD || !arg) return CONN_ERROR_IOCTL;
    int tos = 0;
    // Copies no more than an int holds, and nothing for a negative size. Bytes that a shorter
    // argument lacks stay zero.
    memcpy(&tos, arg, static_cast<size_t>(std::clamp<int>(size, 0, sizeof tos)));
    return conn_set_tos(handle, tos) < 0 ? CONN_ERROR_IOCTL : CONN_SUCCESS;
}

// Handles what concerns the port itself and leaves other commands to the layers below. Arguments
// are checked for type and size before they are touched.
int ConnectionPort::Control(int command, void* arg, int size) {
    // Reads or writes what `arg` points to, when that can hold it.
    const auto take = [&]<class T>(const char* type, T& to) {
        if (!holds<T>(type, arg, size)) return int{CONN_ERROR_ARG};
        to = *static_cast<T*>(arg);
        return int{CONN_SUCCESS};
    };
    const auto give = [&]<class T>(const char* type, T value) {
        if (!holds<T>(type, arg, size)) return int{CONN_ERROR_ARG};
        *static_cast<T*>(arg) = value;
        return int{CONN_SUCCESS};
    };
    switch (command) {
        case PORT_UNREGISTER:
            // Only for wrapped descriptors, and the layers below have to agree before anything is
            // undone here. The application gets no CONN_EVENT_CLOSED for it.
            if (record.conn_type != CONN_EXTERNAL || ConnPort::Control(command, arg, size) != CONN_SUCCESS)
                return CONN_ERROR_COMMAND;
            closed_ = true;
            owner.remove(*this);
            silence();
            return CONN_SUCCESS;
        case CONNLIB_GET_PARENT:
            return give("SOCKET_TYPE", int{record.parent_socket});
        case CONNLIB_SET_PROTOCOL: {
            ::protocol* table;
            const int result = take("protocol*", table);
            return result == CONN_SUCCESS ? SetProtocol(table) : result;
        }
        case CONNLIB_SET_INPUT_QUEUE: {
            conn_queue* queue;
            if (const int result = take("conn_queue*", queue); result != CONN_SUCCESS) return result;
            // What has already arrived moves along, before the old queue is forgotten, so the
            // application finds it in the new one.
            conn_move_queue(queue, record.conn_input_queue, handle);
            record.conn_input_queue = queue;
            return CONN_SUCCESS;
        }
        case CONNLIB_SET_REQUEST_HANDLER: {
            const int result = take("conn_request_handler_t", record.conn_request_handler);
            // Another thread may have read what came before it. The handler hears of that in the next poll.
            if (record.conn_request_handler && conn_queue_holds(record.conn_input_queue, handle))
                owner.tell_of_messages(*this);
            return result;
        }
        case CONNLIB_SET_INPUT_HANDLER:
            return take("conn_ioctl_handler_t", record.conn_input_handler);
        case CONNLIB_SET_EXCEPTION_HANDLER:
            return take("conn_ioctl_handler_t", record.conn_exception_handler);
        case CONNLIB_SET_NEW_HANDLER:
            return take("new_handler_t", record.conn_new_handler);
        case 3007:
            return CONN_ERROR_INTERNAL;
        case GET_NREAD:
            switch (GetState()) {
                case PORT_STATE_CONNECTED:
                    // Gives 1 or 0, not a number of messages or bytes.
                    return give("int", int{!conn_queue_is_empty(record.conn_input_queue) ||
                                           owner.untold.has_messages(*this)});
                case PORT_STATE_CONNECTING:
                    return give("int", 0);
                default:
                    conn_debug_line("GET_NREAD: Error port state %d\n", int{GetState()});
                    return CONN_ERROR_RECV;
            }
        case CONNLIB_CONNECT_TIMEOUT:
            timer_.expired();
            // The timer may expire when the connect has just ended, and an established connection
            // must not fail because of it.
            if (GetState() == PORT_STATE_CONNECTING) RaiseException(CONN_ERROR_TIMEOUT, 0, nullptr);
            return CONN_SUCCESS;
        case PROTOCOL_CONFIGURE:
            // Counted even though the protocol stays the same: an accepted connection then clones
            // it again, with its new configuration.
            ++protocol_version_;
            return ConnPort::Control(command, arg, size);
        case CONNLIB_FIND_NO_LOCK:
            // Bytes counted on the network thread aren't in the record yet, so they are brought
            // over before it is given out.
            show_counts();
            return give("connection*", &record);
        case CONNLIB_FIND_AND_LOCK: {
            show_counts();
            const int result = give("connection*", &record);
            // The port holds itself, so the record outlives even a close until CONNLIB_UNLOCK.
            // Each successful call needs an unlock of its own.
            if (result == CONN_SUCCESS) holds_.push_back(shared_from_this());
            return result;
        }
        case CONNLIB_UNLOCK:
            if (!holds_.empty()) holds_.pop_back();
            return CONN_SUCCESS;
        case CONNLIB_DISPATCH_EVENT: {
            if (!holds<CONN_EVENT>("CONN_EVENT", arg, size)) return CONN_ERROR_ARG;
            const auto& event = *static_cast<CONN_EVENT*>(arg);
            const int result = owner.deliver(*this, event, true);
            // What only the application understands may lead to the caller's stack.
            if (event.data && event.size <= 0)
                owner.callback_waits.until_left(
                    [&] { return owner.untold.has_data(event.data) ? caller : std::thread::id(); });
            return result;
        }
        case CONNLIB_LOCAL_TIMER: {
            if (!holds<CONN_EVENT>("CONN_EVENT", arg, size)) return CONN_ERROR_ARG;
            const auto& event = *static_cast<CONN_EVENT*>(arg);
            // A timer of an earlier connection with this handle is dropped, and the caller still
            // gets success.
            return event.arg == static_cast<uint64_t>(generation) ? owner.deliver(*this, event, true)
                                                                  : int{CONN_SUCCESS};
        }
        case CONNLIB_IS_VALID:
            return CONN_SUCCESS;
        case CONNLIB_RESOLVED:
            if (!holds<ConnResolved>("CONN_ADDRINFO_EX", arg, size)) return CONN_ERROR_ARG;
            continue_connect(*static_cast<ConnResolved*>(arg));
            return CONN_SUCCESS;
        case CONNLIB_REBIND:
            timer_.expired();
            // If the port is still taken, this starts the next timer, so the result isn't needed
            // here.
            try_listen();
            return CONN_SUCCESS;
        case CONNLIB_MESSAGES_IN_PLACE:
            // Old-style connections are refused because their messages go through the request
            // queue.
            if (owner.lock.multi_threaded() || old_style_) return CONN_ERROR_STATE;
            messages_in_place = true;
            return CONN_SUCCESS;
        case CONNLIB_SET_TOS:
            return set_tos(arg, size);
        default:
            return ConnPort::Control(command, arg, size);
    }
}

// ---- what comes from below ----------------------------------------------------------------------

void ConnectionPort::opened() {
    // The handle comes first, as the owner files the port under it, and the event last, so that
    // the application can already use the handle in its callback.
    handle = record.conn_socket = transport().fd();
    owner.add(shared_from_this());
    HandleEvent(CONN_EVENT_OPENED, nullptr, 0, nullptr);
}

// Counts and traces an event, brings its variants to the one the application knows, and delivers
// it. Some are only noted or dropped here.
void ConnectionPort::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* given) {
    const auto note = [&](const char* what, bool with_parent) {
        // `given` points to two addresses, the local and the remote one. They are stored whether
        // or not anything is traced.
        if (given) std::copy(given, given + 2, address);
        if (!traced(CONN_TRACE_OPEN)) return;
        char local[300], remote[300];
        ConnAddressToStringDebug(&address[0], local, sizeof local);
        ConnAddressToStringDebug(&address[1], remote, sizeof remote);
        if (with_parent)
            conn_printf("%s(%d,%d,%d,l=%s,r=%s)\n", what, record.parent_socket, handle, GetPortHandle(),
                        local, remote);
        else
            conn_printf("%s(%d,%d,l=%s,r=%s)\n", what, handle, GetPortHandle(), local, remote);
    };
    switch (event) {
        case CONN_EVENT_SC_ACCEPTING:
            note("scaccepting", true);
            return;
        case CONN_EVENT_SC_CONNECTING:
            note("scconnecting", true);
            return;
        case CONN_EVENT_SC_ACCEPTED:
        case CONN_EVENT_ACCEPTED:
            ++owner.stat.accepted;
            note("accepted", true);
            event = CONN_EVENT_ACCEPTED;
            // The port's own copy, which also serves when the layer below gave no addresses.
            given = address;
            break;
        case CONN_EVENT_SC_CONNECTED:
        case CONN_EVENT_CONNECTED:
            ++owner.stat.connected;
            // Before the application hears of it, so that the time limit can't strike an
            // established connection.
            timer_.stop();
            note("connected", false);
            event = CONN_EVENT_CONNECTED;
            given = address;
            break;
        case CONN_EVENT_EXCEPTION:
            ++owner.stat.exceptions;
            break;
        case CONN_EVENT_OUTPUT_EMPTY:
        case CONN_EVENT_HIGH_WATER:
            // It has no handler for them, but may poll until what had to wait has left.
            if (old_style_ && !output_waited) return;
            break;
        case CONN_EVENT_CLOSED:
            ++owner.stat.closed;
            // Set before the delivery: poll_until() and the wait in Close() go by it, even when no
            // callback is left to be told.
            closed_ = true;
            // One of datagrams would keep its port taken, also from who opens it again.
            if (called_elsewhere() && transport().GetTransport() == FDPort::TCP)
                number = transport().descriptor();
            if (traced(CONN_TRACE_OPEN)) conn_printf("closed(%d,%d)\n", handle, GetPortHandle());
            owner.remove(*this);
            break;
        default:
            // Numbers from CONN_EVENT_APP_DELAYED up to 399 aren't passed on to the application.
            if (event >= CONN_EVENT_APP_DELAYED && event < 400) return;
    }
    CONN_EVENT told{};
    told.event = event;
    told.timeStamp = g_ctime64(nullptr);
    told.address = given;
    told.data = data;
    told.size = static_cast<int>(size);
    told.app_proc = app_proc;
    owner.deliver(*this, told);
}

void ConnectionPort::HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) {
    // Without data there is nothing to make a request of, so such input goes out as an event even
    // in the old style.
    if (!old_style_ || !record.conn_input_queue || !data)
        return HandleEvent(CONN_EVENT_INPUT, data, size, from);
    queue_message(make_request(data, size, handle), from);
    dispatch_messages();
}

// Takes the message over: it is queued, or freed when nobody is left to read it. It must have been
// made as a request_ex, whose time and address are filled in here.
void ConnectionPort::queue_message(request* message, const CONN_ADDRESS* from) {
    if (silent() || !record.conn_input_queue) {
        conn_free_request(message);
        return;
    }
    auto* full = static_cast<request_ex*>(message);
    full->req_timestamp = static_cast<unsigned long>(time(nullptr));
    if (from && from->ca_family == CA_SOCKADDR) {
        full->addr = from->addr.saddr;
        full->addrsize = from->ca_size;
    }
    count_received(static_cast<size_t>(message->req_length));
    // Nobody is told yet. Several messages can be queued before one dispatch_messages() announces
    // them together.
    quorvane::append(arrived_, message);
}

void ConnectionPort::dispatch_messages() {
    if (arrived_.q_head || !conn_queue_is_empty(record.conn_input_queue))
        HandleEvent(CONN_EVENT_REQUEST, nullptr, 0, nullptr);
}

void ConnectionPort::count_received(size_t size) {
    bytes_received_ += size;
    // On the network thread only the port's totals grow, because the application may be reading
    // the record. show_counts() brings it up to date on another thread.
    if (!owner.on_network_thread()) show_counts();
}

void ConnectionPort::count_sent(size_t size) {
    bytes_sent_ += size;
    if (!owner.on_network_thread()) show_counts();
}

void ConnectionPort::show_counts() {
    record.conn_bytes_received = bytes_received_;
    record.conn_bytes_sent = bytes_sent_;
}

// True once for each further thread, and then it is on the list. An empty list means that nobody
// has been informed at all, and then it stays empty.
bool ConnectionPort::inform(std::thread::id thread) {
    if (informed.empty() || std::find(informed.begin(), informed.end(), thread) != informed.end())
        return false;
    informed.push_back(thread);
    return true;
}

int ConnectionPort::poll_until(const std::function<bool()>& done, int milliseconds) {
    const int64_t end = g_clock64() + milliseconds;
    // Asked before the port is looked at, so a close that `done` waits for counts as success and
    // not as aborted. Even with no time left, a condition already met succeeds.
    while (!done()) {
        if (closed() || is_process_ending()) return CONN_ERROR_ABORTED;
        // The wait is cut into short passes, so `done` is asked again at least about every 100 ms,
        // or 10 with several threads: of 5000 ms left, one pass takes 10 or 100.
        const int64_t left = end - g_clock64();
        if (left <= 0) return CONN_ERROR_TIMEOUT;
        PORT_SCAN_ARGS of;
        of.mode = CONN_POLL_CONNECTION;
        // Another thread may be the one that gets it done.
        const int most = static_cast<int>(std::min<int64_t>(left, owner.lock.multi_threaded() ? 10 : 100));
        of.handle = GetConnHandle();
        const Polling here(owner.polls, of);
        // A connection that has failed can't be polled, but that may be what is waited for.
        const int result = owner.pass(of, most);
        has_left_messages |= of.nRequests > 0;  // for the application's own poll
        if (result >= CONN_ERROR_INIT && !done()) return result;
    }
    return CONN_SUCCESS;
}

void ConnectionPort::print(int number) {
    char local[300], remote[300];
    ConnAddressToStringDebug(&address[0], local, sizeof local);
    ConnAddressToStringDebug(&address[1], remote, sizeof remote);
    const char* state = ConnPortStateToStr(GetState());
    char line[1024];
    int length = snprintf(line, sizeof line, "%d) fd=%d ", number, record.conn_socket);
    const auto add = [&]<class... A>(const char* format, A... values) {
        // snprintf() returns the length it would have needed, which can exceed the line. Cut to
        // 1023, it leaves the next call one byte, just enough for the terminator.
        length += snprintf(line + length, sizeof line - static_cast<size_t>(length), format, values...);
        length = std::min<int>(length, sizeof line - 1);
    };
    const auto add_stream = [&](const char* kind) {
        add("%s: l=%s, r=%s, RX=%lu, TX=%lu, %s ", kind, local, remote,
            static_cast<unsigned long>(bytes_received_), static_cast<unsigned long>(bytes_sent_), state);
    };
    switch (record.conn_type) {
        case CONN_SERVER: {
            const char* description = record.server_description ? record.server_description : "";
            // One line of the description at most: it ends at the first line break or after 63
            // characters.
            add("SERVER: %s %s %.*s", local, state,
                static_cast<int>(std::min<size_t>(strcspn(description, "\n"), 63)), description);
            break;
        }
        case CONN_SERVER_CLIENT:
            add_stream("A IN");
            break;
        case CONN_ASYNC_CLIENT:
            add_stream("A OUT");
            break;
        case CONN_SYNC_CLIENT:
            add_stream("S OUT");
            break;
        case CONN_EXTERNAL:
            add("%s", "EXT ");
            break;
    }
    // Shown only when the flags differ from the usual 1, with the lowest bit turned round: 3
    // prints as ~2 and 0 as ~1.
    if (record.conn_flags != 1) add(" ~%x", record.conn_flags ^ 1);
    const conn_queue* queue = record.conn_input_queue;
    // One place for each setting, with a dash where it is missing. A capital Q means that messages
    // wait in the queue.
    const char marks[] = {queue ? (conn_queue_is_empty(record.conn_input_queue) ? 'q' : 'Q') : '-',
                          record.conn_input_handler ? 'i' : '-',
                          record.conn_new_handler ? 'n' : '-',
                          record.conn_exception_handler ? 'x' : '-',
                          record.conn_connect_handler ? 'c' : '-',
                          record.conn_request_handler ? 'r' : '-',
                          '\0'};
    add("%s", marks);
    conn_printf("%s\n", line);
}
