// A connection is a stack of layers. From the top: the ConnectionPort, which talks to the application; a
// framing protocol; TLS; a SOCKS proxy; the transport, which talks to the system. All but the first and the
// last are optional. Requests travel down, events and input travel up; a layer overrides what it changes, and
// what it doesn't override passes it by.
//
// What a layer may rely on:
// - Everything runs under the instance's lock, constructors, destructors and expired timers included.
// - A call upwards (HandleEvent, HandleInput, RaiseException) may call the application.
//   The lock is given up meanwhile. So may Send, whose data can cross the high-water mark. Afterwards the
//   connection may be closed, or this layer replaced: ask in_use() before touching anything, and if it says
//   no, return. The layer itself is kept until the last call has left the connection.
// - Input comes to one thread at a time and in order.
// - Nothing blocks. The blocking connect of a layer polls its own connection, see ConnectionPort::poll_until.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "connection/connlib.h"
#include "connection/trace.h"

namespace quorvane {

class ConnectionPort;
class ConnLib;

struct _CBUFFER {
    const void* data;
    size_t size;
};

class ConnPort {
public:
    ConnPort() = default;
    virtual ~ConnPort() = default;
    ConnPort(const ConnPort&) = delete;
    ConnPort& operator=(const ConnPort&) = delete;

    virtual const char* GetName() const = 0;

    // ---- down ----
    virtual int Listen(const CONN_ADDRESS& address, int backlog, int flags);
    // CONN_ASYNC in `flags`: returns at once, and event 2 or
    // 8 follows. Otherwise returns when connected or not.
    virtual int Connect(const CONN_ADDRINFO& remote, int flags);
    // Sends all or nothing: 0, 1015 when not connected. The bytes are copied.
    virtual int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to);
    virtual int Control(int command, void* arg, int size);  // pass on what you don't know
    virtual PORT_STATE GetState() const;

    // ---- up ----
    virtual void HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address);
    virtual void HandleInput(const void* data, size_t size, const CONN_ADDRESS* from);

    // The same layer for a connection that the present one, a server, has accepted: configured, without a
    // past. The two ends of the stack are made anew, and need none.
    virtual std::unique_ptr<ConnPort> Clone() const { return nullptr; }

    // Reports a failure as event 8: a result code, an error
    // number, the address concerned. A second one is ignored.
    void RaiseException(int result, int error, const CONN_ADDRESS* address);

    bool in_use() const;  // part of a connection that isn't closed
    ConnectionPort& connection() const { return *top_; }
    ConnLib& lib() const;
    CONN_HANDLE* GetConnHandle() const;
    int GetPortHandle() const;                // the descriptor, for traces and control packets
    bool traced(unsigned line_class) const {  // CONN_TRACE_OPEN and the like
        return conn_trace_flags & (line_class | CONN_TRACE_PORTS);
    }

private:
    friend class ConnectionPort;
    ConnectionPort* top_ = nullptr;
    ConnPort* prev_ = nullptr;  // above
    ConnPort* next_ = nullptr;  // below
};

// A framing protocol: tells messages apart in the input and marks them in the output.
class ConnProtocol : public ConnPort {
public:
    ~ConnProtocol() override { count_held_input(0); }

    virtual void Configure(xkv_list_tag* /*params*/) {}
    virtual void BeforeReplace() {}  // by another protocol, on an open connection
    virtual void AfterReplace() {}   // of another protocol

    // True: a message goes out in the packets of framing/packets.h. ConnWriteAll then builds them once for
    // all connections and hands them to the layer below this one.
    virtual bool sends_plain_packets() const { return false; }

    // Takes in what has arrived, and hands on the messages that are whole.
    virtual void take_input(const void* data, size_t size) = 0;
    // How many bytes of input wait here, as the start of a message does for its rest. They count towards the
    // limits of the instance. A connection with any can't be upgraded to TLS, since what came in the clear
    // must not pass for protected.
    virtual size_t held_input() const = 0;
    virtual void drop_input() { count_held_input(0); }  // forgets them

    // True: keep-alives may stand between its messages, each a whole control packet of
    // framing/frame_parser.h.
    virtual bool speaks_control_packets() const { return false; }

    int64_t held_since() const { return held_ ? held_since_ : INT64_MAX; }  // INT64_MAX: none wait

    // To a peer whose own polls stand behind other input that has to wait. The connection may be closed when
    // it returns.
    virtual void show_life() {}
    // Likewise, for whoever works long on what he has read, but only if such a poll has come.
    virtual void answer_unread_poll() {}

    void HandleInput(const void* data, size_t size, const CONN_ADDRESS* from) final;
    int Control(int command, void* arg, int size) override;  // 2001: Configure, 2005: this layer

    // False: so much waits for the peer that an answer to what it sends would only add to it.
    bool peer_reads() const;

protected:
    // Called after each input; by a layer itself only with 0, for each message that is whole. When memory is
    // short, the connection goes first whose present message began first.
    void count_held_input(size_t size) {
        if (size != held_) recount(size);
    }

private:
    void recount(size_t size);

    size_t held_ = 0;
    int64_t held_since_ = 0;
    ConnLib* counted_in_ = nullptr;
};

// A timer of a layer. When it expires, `command` goes to the connection with ConnPort::Control and finds the
// layer that answers it, if the connection still lives.
class PortTimer {
public:
    PortTimer() = default;
    ~PortTimer() { stop(); }
    PortTimer(const PortTimer&) = delete;
    PortTimer& operator=(const PortTimer&) = delete;

    int start(ConnPort& port, const char* name, int command, int milliseconds);  // once; stops a running one
    void stop();
    void expired() { timer_ = nullptr; }  // to be said by whoever answers the command
    bool running() const { return timer_; }
    bool overdue() const;  // as it may be while the application polls without timers

private:
    ConnLib* lib_ = nullptr;
    CONN_HTIMER* timer_ = nullptr;
    int64_t due_ = 0;  // on g_clock64
};

// For Control: whether `arg` can hold a T; prints the check that failed.
template <class T>
bool holds(const char* type, void* arg, int size) {
    if (arg && size >= static_cast<int>(sizeof(T))) return true;
    if (conn_trace_flags & CONN_TRACE_CALL)
        conn_printf("_CHECK_IOCTL(%s,arg,size)= %d\n", type, CONN_ERROR_ARG);
    return false;
}

}  // namespace quorvane
