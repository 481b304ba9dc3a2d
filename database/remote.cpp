#include "database/remote.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <optional>

#include "connection/connlib.h"
#include "connection/thrown.h"
#include "foundation/lists/xkvlist.h"
#include "peers/peer_connection.h"

using namespace quorvane;

namespace {

int announced_version = database_protocol_version;
constexpr int longest_poll = 60'000;  // milliseconds

class TarnwickLink : public ServerLink, PeerConnection {
public:
    TarnwickLink(Handle& handle, std::function<int(Handle&)> configure)
        : handle_(handle), configure_(std::move(configure)) {}
    ~TarnwickLink() override {
        if (is_connected()) close_when_sent();
    }

    bool open(XKVList* properties) {
        CONN_ADDRESS address;
        ConnInitHostPortAddress(&address, conn_cfg_get_host(properties), conn_cfg_get_port(properties));
        connect_time_ = std::max(conn_cfg_get_timeout(properties), 0);
        CONN_CREATE how{};
        how.flags = conn_connect_timeout(connect_time_);
        how.protoid = conn_get_proto_by_name(XKVListGetStringValue(properties, "protocol"));
        how.proto_params = properties;
        return how.protoid >= 0 && PeerConnection::open(address, how) == 0;
    }
    bool wait_until_connected() {
        constexpr int usual_time = 10'000;
        return serve_while([this] { return is_connecting(); }, connect_time_ ? connect_time_ : usual_time) &&
               is_connected();
    }

    int number() const override { return PeerConnection::handle(); }
    bool send(const void* data, size_t size) override { return PeerConnection::send(data, size); }
    bool wait(int milliseconds) override {
        return serve_while([this, before = arrived_] { return arrived_ == before; }, milliseconds);
    }

    // What waits for DDispatch and DWaitRequest: replies, and behind them the loss.
    bool has_replies() const { return !replies_.empty(); }
    std::string next_reply() {
        std::string next = std::move(replies_.front());
        replies_.pop_front();
        return next;
    }
    bool is_lost() const { return loss_.has_value(); }
    void tell_loss();  // ends the link, and often the handle
    void pass_on();    // tells all of it, in order

    // While it waits for one request, a handle that gets its replies at once lets them wait, too.
    void keep_replies() { keeps_replies_ = true; }
    void end_keeping() {
        keeps_replies_ = false;
        if (has_replies() || is_lost()) rest_ = Loop::after(0, [this] { tell(); });
    }

private:
    void connected() override {
        const HandleOwner handle = handle_.shared_from_this();
        const Request registration{MSG_REGISTER,
                                   {{SATR_PROTOCOL, database_protocol_name},
                                    {IATR_COMMPROT, 3},
                                    {IATR_PROTOCOL_VERSION, announced_version}}};
        quorvane::send(*handle, registration, new_request_id());
        if (!(handle->mode & remote_asynchronous)) return;
        quorvane::send(*handle, registration);
        dispatch_own_event(handle, MSG_REGISTERED);
        if (handle->is_open) configure_(*handle);
    }

    bool is_told_at_once() const {
        return !keeps_replies_ && (!(handle_.mode & asynchronous) || handle_.flags & DB_DISPATCH_AT_ONCE);
    }

    void received(const void* data, size_t size) override {
        arrived_++;
        if (is_told_at_once() && !has_replies())
            return receive(handle_.shared_from_this(), Packet(data, size));
        replies_.emplace_back(static_cast<const char*>(data), size);
        tell();
    }

    void lost(const char* reason) override {
        arrived_++;
        loss_ = reason;
        has_replies() ? tell() : pass_on();
    }

    // Something waits: it goes on, or the application hears that it can read its socket.
    void tell() {
        if (is_told_at_once()) return pass_on();
        const connection* record = conn_find_no_lock(number());
        if (keeps_replies_ || is_telling_ || !record || !record->conn_input_handler) return;
        const HandleOwner handle = handle_.shared_from_this();
        is_telling_ = true;
        call_application([&] { record->conn_input_handler(number()); });
        if (handle->link.get() == this) is_telling_ = false;  // else the handler has closed us
    }

    Handle& handle_;  // which owns us
    const std::function<int(Handle&)> configure_;
    std::deque<std::string> replies_;
    std::optional<std::string> loss_;  // why, until it is told
    int arrived_ = 0;                  // replies, and the loss
    bool keeps_replies_ = false;
    bool is_telling_ = false;  // the input handler runs
    int connect_time_ = 0;     // milliseconds; 0: as usual
    Timer rest_;
};

TarnwickLink* link_of(const HandleOwner& handle) {
    return handle ? dynamic_cast<TarnwickLink*>(handle->link.get()) : nullptr;
}

void TarnwickLink::pass_on() {
    const HandleOwner handle = handle_.shared_from_this();
    TarnwickLink* link;  // a callback may close the handle
    while ((link = link_of(handle)) && link->has_replies()) {
        const std::string reply = link->next_reply();
        receive(handle, Packet(reply.data(), reply.size()));
    }
    if (link) link->tell_loss();
}

void TarnwickLink::tell_loss() {
    const std::optional<std::string> reason = std::exchange(loss_, {});
    if (!reason) return;
    const HandleOwner handle = handle_.shared_from_this();
    fail(*handle, database_error::DBLSocketException,
         "Client: exception on socket '%d', closing connection... (%s)", number(), reason->c_str());
    if (!(handle->mode & asynchronous)) return handle->link.reset();  // this call tells, or the next one
    dispatch_own_event(handle, MSG_DISCONNECTED);
    end_connection(*handle);
}

// What a reply means for who waits for the end of a request; 0: nothing yet.
int outcome(const Packet& reply, int request) {
    if (reply.id() == MSG_DISCONNECTED) return -96;  // of no request: all have ended
    if (reply.request() > request) return -94;
    if (reply.request() != request || !is_last_reply(MSG_EXECSQL, reply)) return 0;
    const int id = reply.id();
    return id == MSG_ERROR ? -1 : id == MSG_DISCONNECTED || id == MSG_CONNLOST || id == MSG_LOSTDB ? -96 : 1;
}

}  // namespace

bool quorvane::link_to_server(const HandleOwner& handle, const DOPENSERVERPARAM& how,
                              std::function<int(Handle&)> configure) {
    const bool is_synchronous = how.mode == DB_SYNC_REMOTE || how.mode == DB_REMOTE_THEN_ASYNC;
    auto owned = std::make_unique<TarnwickLink>(*handle, std::move(configure));
    TarnwickLink& link = *owned;
    handle->link = std::move(owned);
    if ((is_synchronous || how.mode == DB_ASYNC) && link.open(how.conn_param) &&
        (!is_synchronous || link.wait_until_connected())) {
        if (is_synchronous && how.mode == DB_REMOTE_THEN_ASYNC) handle->mode = DB_ASYNC;
        return true;
    }
    fail(database_error::DBLConnectError, "%s Can't connect to Tarnwick\n",
         is_synchronous ? "(fd >= 0)" : "fd>=0");
    return false;
}

int DDispatch(int socket) {
    const HandleOwner handle = find_handle_of_socket(socket);
    TarnwickLink* link = link_of(handle);
    if (!link || !(handle->mode & remote_asynchronous)) return -1;
    if (link->wait(0) && (link = link_of(handle))) link->pass_on();
    return 0;
}

int DWaitRequest(int number, int request, int seconds) {
    using Clock = std::chrono::steady_clock;
    const HandleOwner handle = find_handle(number, remote_asynchronous);
    const auto time_out = std::chrono::seconds(seconds);
    auto end = Clock::now() + time_out;  // of the wait at hand
    int result = 0;
    while (TarnwickLink* link = result ? nullptr : link_of(handle)) {
        if (link->has_replies()) {
            const std::string reply = link->next_reply();
            const Packet packet(reply.data(), reply.size());
            receive(handle, packet);
            result = packet.is_readable() ? outcome(packet, request) : -1;
            end = Clock::now() + time_out;
        } else if (link->is_lost()) {
            link->tell_loss();
        } else {
            link->keep_replies();
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
            if (!link->wait(int(std::clamp<int64_t>(left.count(), 0, longest_poll)))) continue;
            if (link->has_replies()) {
                if (handle->server_version >= VERSION_BATCHES) quorvane::send(*handle, {MSG_NOOP, {}});
            } else if (!link->is_lost() && Clock::now() >= end) {
                result = -95;
            }
        }
    }
    if (TarnwickLink* link = link_of(handle)) link->end_keeping();
    return result ? result : -1;
}

int DSetProtocolVersion(int version) {
    return std::exchange(announced_version, version);
}
