// The top of every connection's stack, and the one layer that talks to the
// application: it turns events into callbacks, or into calls of the old-style
// handlers, answers the connection's control commands, and owns the layers below it.
#pragma once

#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "connection/core/port.h"

namespace quorvane {

class Descriptor;
class FDPort;
struct PORT_SCAN_ARGS;
struct WaitingEvent;

// The answer to a look-up that a connect waits for; the argument of CONNLIB_RESOLVED.
struct ConnResolved {
    int result;  // 0, or why there is no address
    int request;
    CONN_ADDRINFO address;
};

class ConnectionPort final : public ConnPort, public std::enable_shared_from_this<ConnectionPort> {
public:
    ConnectionPort(ConnLib& lib, const CONN_CREATE& info, CONN_EVENT_PROC proc, enum conn_type type);
    explicit ConnectionPort(ConnectionPort* server);  // for a connection that `server` accepted
    ~ConnectionPort() override;

    const char* GetName() const override { return "conn"; }

    // ---- the stack ----
    void append(std::unique_ptr<ConnPort> layer);  // at the bottom; the transport comes last
    void append_transport(std::unique_ptr<FDPort> transport);
    FDPort& transport() const { return *transport_; }
    ConnProtocol* protocol() const { return protocol_; }
    // Puts a protocol in the place of the present one, or of none; without one, takes the present one away.
    void ChangeProtocol(std::unique_ptr<ConnProtocol> layer);
    int SetProtocol(::protocol* table);  // the one that the table stands for, on an open connection
    // A copy of this stack, above the transport of a new connection.
    std::shared_ptr<ConnectionPort> accept(std::unique_ptr<FDPort> transport);

    // ---- down ----
    int Listen(const CONN_ADDRESS& address, int backlog, int flags) override;
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Control(int command, void* arg, int size) override;
    int Close(int flags);
    void silence();  // the application hears nothing more, not even of what waits
    int UpgradeSecurity(xkv_list_tag* params, int flags, const void* data, size_t size);
    int CreateTimer(int milliseconds, int id, CONN_HTIMER** out);
    void start_connect_timeout(int flags);

    // ---- up ----
    void opened();  // takes the descriptor for a handle, enters the table, raises event 0
    void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) override;
    void HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) override;
    void queue_message(request* message, const CONN_ADDRESS* from = nullptr);
    void dispatch_messages();  // one event 4 for all of them
    conn_queue take_arrived() { return std::exchange(arrived_, {}); }
    void count_received(size_t size);  // of messages
    void count_sent(size_t size);
    uint64_t bytes_received() const { return bytes_received_; }
    uint64_t bytes_sent() const { return bytes_sent_; }

    // For a layer that connects in blocking mode: runs this connection alone until `done` says so. 0, 1023
    // after so many milliseconds, or what went wrong.
    int poll_until(const std::function<bool()>& done, int milliseconds);

    bool closed() const { return closed_; }
    bool silent() const { return !event_proc; }
    bool old_style() const { return old_style_; }
    conn_queue* input_queue() const { return record.conn_input_queue; }
    bool has_own_queue() const { return record.conn_input_queue == &own_queue_; }
    // Whether the protocol takes a keep-alive next, if one comes.
    bool takes_keep_alives() const;
    // Whether no layer stands between the protocol and the transport.
    bool is_direct() const { return protocol_ && layers_.size() == 1; }
    void print(int number);

    ConnLib& owner;
    int handle = -1;              // -1 until event 0
    const int64_t generation;     // tells apart two connections that had the same handle
    struct connection record {};  // for the old-style handlers
    void* cookie = nullptr;
    uint64_t arg = 0;
    CONN_EVENT_PROC event_proc = nullptr;  // null: nobody wants to hear any more
    void* app_proc = nullptr;
    CONN_ADDRESS address[2]{};  // local, remote
    std::string host;           // as the application named it
    std::string distrust;       // why TLS failed, for the thread that hears of it
    int dns_request = -1;       // the look-up that a connect waits for
    int connect_flags = 0;
    int64_t connect_end = INT64_MAX;  // when a blocking connect gives up, on g_clock64
    bool secured = false;
    ADDR_RESOLUTION_MODE resolution = RES_IPV4_V6;
    bool messages_in_place = false;  // see CONNLIB_MESSAGES_IN_PLACE

    // ---- for callbacks.cpp ----
    void take_settings();  // of the server that accepted it, as they are by now
    bool accepted_by(const ConnectionPort& server) const { return server_.lock().get() == &server; }
    bool is_announced() const { return server_.expired(); }
    void show_counts();      // in the record
    std::thread::id caller;  // the thread inside this connection's callback
    bool called_elsewhere() const {
        return caller != std::thread::id() && caller != std::this_thread::get_id();
    }
    std::shared_ptr<Descriptor> number;  // closed, but not given away while that callback may still use it
    int calls = 0;                       // how deep
    bool output_waited = false;          // before it left, which no poll has heard of yet
    bool has_left_messages = false;      // in the queue, which no poll for this connection has heard of yet
    // Threads that know of the last answer from the peer, or have asked again since. None before the first.
    std::vector<std::thread::id> informed;
    bool inform(std::thread::id thread);  // false: it knew
    struct {                              // see waiting_events.h
        int events = 0;
        int follow_callback = 0;       // of these
        size_t memory = 0;             // of those that hold up input, in bytes
        bool goes_on = false;          // layers pass on what they have kept
        WaitingEvent* last = nullptr;  // if it still waits, and the library made it
    } untold;

private:
    friend class Visit;
    void link();  // the layers to their neighbours
    void retire(ConnPort& layer);
    int try_listen();
    void continue_connect(const ConnResolved& resolved);
    int set_tos(const void* arg, int size);

    std::vector<std::unique_ptr<ConnPort>> layers_;  // between this port and the transport, from the top
    std::unique_ptr<FDPort> transport_;
    ConnProtocol* protocol_ = nullptr;  // among the layers
    int protocol_version_ = 0;          // counts the application's changes; a server's when it accepted this
    std::vector<std::unique_ptr<ConnPort>> retired_;  // replaced layers, for as long as someone may be inside
    int visitors_ = 0;                                // calls that are inside this connection
    conn_queue arrived_{};                            // messages of the present input
    uint64_t bytes_received_ = 0;
    uint64_t bytes_sent_ = 0;
    std::weak_ptr<ConnectionPort> server_;  // that accepted it, until event 0 is told
    conn_queue own_queue_{};
    PortTimer timer_;  // of a connect, or of a server's next try for its port
    int backlog_ = 20;
    bool old_style_ = false;  // handlers in place of a callback
    bool closed_ = false;
    std::vector<std::shared_ptr<ConnectionPort>> holds_;  // for callers of CONNLIB_FIND_AND_LOCK
};

// Someone is inside the connection: keeps it, and the layers that were replaced meanwhile, until he has left.
class Visit {
public:
    explicit Visit(std::shared_ptr<ConnectionPort> port = nullptr);
    ~Visit();
    Visit(Visit&&) = default;
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    explicit operator bool() const { return port_ != nullptr; }
    ConnectionPort& operator*() const { return *port_; }
    ConnectionPort* operator->() const { return port_.get(); }

private:
    std::shared_ptr<ConnectionPort> port_;
};

// Names a state as the connection table prints it.
const char* ConnPortStateToStr(PORT_STATE state);

}  // namespace quorvane
