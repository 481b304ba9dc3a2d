// The bottom of every stack: one descriptor, what it waits for, what it has to send, and how it closes.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "connection/core/pace.h"
#include "connection/core/poller.h"
#include "connection/core/port.h"
#include "connection/transport/output.h"

namespace quorvane {

// Closes the descriptor with its last holder. Whoever uses one without the lock holds it, so that its number
// can't come to mean another connection meanwhile.
class Descriptor {
public:
    explicit Descriptor(int fd, bool owned = true) : fd_(fd), owned_(owned) {}
    ~Descriptor();
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    int fd() const { return fd_; }
    void end_waits() const;  // of other threads on this descriptor, whose connection is closed

private:
    const int fd_;
    const bool owned_;
};

// Makes of plain bytes what travels, and sends that down to the transport.
class Protector {
public:
    virtual int protect(const void* bytes, size_t size) = 0;
    virtual void take_leave() {}  // all has been said: only so does the peer know that nothing was cut off

protected:
    ~Protector() = default;
};

class FDPort : public ConnPort {
public:
    int Control(int command, void* arg, int size) override;
    PORT_STATE GetState() const override { return state_; }

    enum Transport : int { FD = 0, UDP = 3, TCP = 4 };
    virtual Transport GetTransport() const = 0;

    // A socket for addresses of this kind; `bind_now`: bound to this one. 0, 1000 or 1005.
    virtual int open(const _CONN_SOCKADDR& local, int size, bool bind_now) = 0;
    virtual int take_over(int fd);  // a connected socket, which is this port's own from now on. 0 or 1006
    virtual void handle_ready(int events) = 0;  // a set of READABLE, WRITABLE, BROKEN
    virtual void write_output() = 0;            // of the last pass
    // Bytes that wait here; over TLS mostly as they were before they are protected, which adds a little. What
    // has left is counted as it travels, in conn_bytes_sent.
    virtual size_t output_size() const = 0;
    virtual void drop_output() = 0;
    virtual int64_t oldest_output() const = 0;  // when it came; INT64_MAX: there is none
    // Bytes that stand in a block, for many connections at once. No: send them as any others.
    enum class Taken { No, Yes, BeyondHighWater };
    virtual Taken take_piece(const OutputPiece& /*piece*/) { return Taken::No; }
    // From now on what take_piece() and send_plain() get is protected, but only when there is room for it: so
    // a message to many stands in memory once, also over TLS. Send() still takes what goes out as it is.
    virtual void protect_with(Protector& /*protector*/) {}
    virtual bool protects() const { return false; }  // nor later, where no output waits
    virtual int send_plain(const _CBUFFER* /*buffers*/, int /*count*/) { return CONN_ERROR_STATE; }
    virtual void address_pair(CONN_ADDRESS (&pair)[2]) const;  // local, remote

    // Flags 0: now. Others: 2 when output waits, and goes on once it has left; 2 also stops reading.
    int Close(int flags);
    void force_close();  // whatever the state
    // Why nobody reads; a close has ENDED it for good. While input waits to be told, keep-alives at its head
    // still get their answers, until a layer has KEPT some that is none. Whoever closes soon stops AT_MARK.
    enum Pause : int { UNTOLD = 1, READ_ELSEWHERE = 2, HELD_BACK = 4, ENDED = 8, KEPT = 16, AT_MARK = 32 };
    void pause_input(Pause why);
    void resume_input(Pause why);
    bool is_paused(Pause why) const { return pauses_ & why; }
    void give_turn() { has_turn_ = true; }        // see brake.h
    const Pace& taken() const { return taken_; }  // by the peer
    int64_t last_taken() const { return last_taken_; }
    // The end of the present input, which is the start of something: it comes again, before its rest.
    void put_back(const void* data, size_t size) { put_back_.assign(static_cast<const char*>(data), size); }
    void hear();                                              // from now on, what arrives
    void await_address() { state_ = PORT_STATE_CONNECTING; }  // of the host to connect to

    int fd() const { return descriptor_ ? descriptor_->fd() : -1; }
    const std::shared_ptr<Descriptor>& descriptor() const { return descriptor_; }
    // An accepted connection is read once event 1 has been told, unless the callback for that polls it.
    int interest() const { return state_ == PORT_STATE_CONNECTED ? interest_ | READABLE : interest_; }
    bool hears() const { return !pauses_; }
    int last_error() const { return last_error_; }  // of the system, when a connect failed
    void tell_high_water() { notify(CONN_EVENT_HIGH_WATER, nullptr, output_size()); }

protected:
    // What happened to the descriptor; decides by the state what becomes of it.
    void notify(int event, const void* data = nullptr, size_t size = 0,
                const CONN_ADDRESS* address = nullptr);
    int adopt(int fd);  // 1024 when the library can't serve it, which closes it
    bool bind_to(const _CONN_SOCKADDR& local, int size);  // false: errno tells why not
    void set_state(PORT_STATE state) { state_ = state; }
    void wait_for(int events);  // in addition
    void stop_waiting_for(int events);
    bool closing() const { return state_ == PORT_STATE_CLOSING; }
    void ended_unheard();  // the peer has left, and nobody reads

    virtual bool survives_errors() const { return false; }  // a datagram port does
    virtual void take_leave() {}
    virtual void drop_input() {}                                     // what has arrived and was not read
    virtual bool holds_output() const { return output_size() > 0; }  // for which a close waits

    bool crossed_high_water(size_t before) const;  // the output, since it had this size
    void write_next_pass();
    bool heeds_keep_alives() const { return heeds_keep_alives_; }
    void ignore_keep_alives();       // until the input goes on
    void input_taken(size_t size);   // from the system
    void output_taken(size_t size);  // by the system, which has room while the peer reads
    void output_waits();             // the peer is behind: goes on when it reads, or raises event 16
    void output_left();              // all of it: raises event 5
    void check_expiration();
    bool takes_turn() { return std::exchange(has_turn_, false); }
    // It may have to wait for the next. To be called last: it may be closed when this returns.
    void end_turn(bool is_full);

    std::shared_ptr<Descriptor> descriptor_;
    std::string put_back_;
    int last_error_ = 0;
    bool listed_ = false;  // to be written at the start of the next pass

private:
    friend class ConnPort;  // RaiseException
    void fail(int result, int error, const CONN_ADDRESS* address);
    void finish_close(bool tell, size_t given_up = 0);
    void set_pauses(int pauses);
    void apply_interest();

    PORT_STATE state_ = PORT_STATE_UNKNOWN;
    int interest_ = 0;  // what the port waits for
    int pauses_ = 0;    // but not for input: a set of Pause
    bool heeds_keep_alives_ = false;
    bool has_turn_ = false;
    int high_water_ = 0;
    int low_water_ = 0;
    int64_t waits_since_ = 0;  // output, for the peer
    int64_t last_taken_ = 0;   // when output last left, or began to wait if that was later
    Pace taken_, sent_;        // by the peer
    const int send_timeout_ = conn_get_max_timeout();  // seconds
    PortTimer expiration_;
};

std::unique_ptr<FDPort> make_tcp_port(ConnLib& lib);
std::unique_ptr<FDPort> make_udp_port();
std::unique_ptr<FDPort> make_wrapped_port(int fd);  // a descriptor of the application, which only watches it

// The port's own commands to itself.
enum : int {
    PORT_RESUME_ACCEPTING = 90,
    PORT_GO_ON = 92,  // layers pass on what they have of the input, as the application waits for it
};

int conn_get_socket_error(int fd);  // the pending error; 0: none, -1: can't be read

}  // namespace quorvane
