// The transport of datagrams. Errors don't end it: the next datagram may well get through.
#include <sys/socket.h>

#include <cerrno>
#include <deque>
#include <string>

#include "connection/addresses/address.h"
#include "connection/core/engine.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

constexpr size_t largest_datagram = 16384;  // what is longer is cut
constexpr int most_datagrams = 64;          // a pass

struct Datagram {
    std::string bytes;
    CONN_ADDRESS to;  // family 0: the peer that the port is connected to
    // The library's time when the datagram was queued. New ones go to the back, so the front of
    // waiting_ has the oldest.
    int64_t came;
};

// Sends datagrams along one of two paths, chosen by CONN_ASYNC when Listen or Connect starts the
// port. Without the flag, Send hands each buffer to the socket at once; with it, Send copies them
// into waiting_ and write_output empties that queue in order. Receiving is handle_ready's work,
// which tells the application of each datagram together with its sender. Callbacks may close the
// port, so in_use() is asked again after them before going on.
class FDUDPPort final : public FDPort {
public:
    const char* GetName() const override { return "udp"; }
    Transport GetTransport() const override { return UDP; }

    int open(const _CONN_SOCKADDR& local, int size, bool bind_now) override;
    int Listen(const CONN_ADDRESS& address, int backlog, int flags) override;
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int Control(int command, void* arg, int size) override;
    void handle_ready(int events) override;
    void write_output() override;
    size_t output_size() const override { return waiting_size_; }
    // INT64_MAX for an empty queue keeps ConnLib::fail_oldest from choosing this port, as it looks
    // for a time below that.
    int64_t oldest_output() const override { return waiting_.empty() ? INT64_MAX : waiting_.front().came; }
    void drop_output() override;

private:
    bool survives_errors() const override { return true; }
    void start(int flags);
    int find_address(const CONN_ADDRESS& of, CONN_ADDRESS& out);          // other threads go on meanwhile
    int send_now(const void* data, size_t size, const CONN_ADDRESS& to);  // 0 or the error number

    bool queued_ = false;  // datagrams leave with the next pass; otherwise at once
    std::deque<Datagram> waiting_;
    // The bytes of all datagrams in waiting_. Whatever changes it must change OutputQueue::total
    // by the same amount, or the count shared with other ports drifts.
    size_t waiting_size_ = 0;
};

int FDUDPPort::open(const _CONN_SOCKADDR& local, int size, bool bind_now) {
    const int created = socket(local.sa_family, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (created < 0) return conn_traced("socket(udp)", CONN_ERROR_INIT);
    if (adopt(created) != CONN_SUCCESS) return CONN_ERROR_INIT;
    const int only_ipv6 = 0;  // whatever the system's default is
    // This has to come before bind_to: the system refuses the change once the socket is bound.
    if (local.sa_family == AF_INET6)
        setsockopt(fd(), IPPROTO_IPV6, IPV6_V6ONLY, &only_ipv6, sizeof only_ipv6);
    if (bind_now && !bind_to(local, size)) return conn_traced("bind(udp)", CONN_ERROR_BIND);
    return CONN_SUCCESS;
}

void FDUDPPort::start(int flags) {
    // Fixed here for both Listen and Connect. Send relies on it to choose between the queue and
    // the socket.
    queued_ = flags & CONN_ASYNC;
    set_state(PORT_STATE_CONNECTED);
}

// Datagrams know no listening in the system, so the address and backlog are ignored and the port
// is simply ready. The socket must have been made by open before.
int FDUDPPort::Listen(const CONN_ADDRESS&, int, int flags) {
    if (!descriptor_) return CONN_ERROR_LISTEN;
    start(flags);
    return CONN_SUCCESS;
}

int FDUDPPort::Connect(const CONN_ADDRINFO& remote, int flags) {
    if (!descriptor_) return CONN_ERROR_INIT;
    // Connecting a datagram socket sends nothing: it sets the peer for sends without an address.
    // Success doesn't show that anybody is there; a refusal turns up in a later send or receive.
    if (::connect(fd(), reinterpret_cast<const sockaddr*>(&remote.saddr),
                  static_cast<socklen_t>(remote.sa_size)) < 0) {
        last_error_ = errno;
        return CONN_ERROR_CONNECT;
    }
    start(flags);
    return CONN_SUCCESS;
}

int FDUDPPort::send_now(const void* data, size_t size, const CONN_ADDRESS& to) {
    // Family 0 gives a null address, and sendto then uses the peer set by Connect.
    const auto* address = to.ca_family ? reinterpret_cast<const sockaddr*>(&to.addr.saddr) : nullptr;
    // A refusal belongs to an earlier datagram: this one has not been tried yet.
    for (int attempt = 0; attempt < 2; ++attempt) {
        if (sendto(fd(), data, size, MSG_DONTWAIT | MSG_NOSIGNAL, address,
                   static_cast<socklen_t>(to.ca_size)) >= 0) {
            output_taken(size);
            return 0;
        }
        // Full buffers (EAGAIN) end the loop at once, and write_output keeps the datagram for
        // later. After a refusal or an interruption there is one more try; if that fails too, its
        // error is returned.
        if (errno != ECONNREFUSED && errno != EINTR) break;
    }
    return errno;
}

int FDUDPPort::find_address(const CONN_ADDRESS& of, CONN_ADDRESS& out) {
    int result = ConnAddressGetSockAddrLocal(&of, &out);  // knows all but names
    // Numeric addresses are settled without giving up the lock. The full lookup may take long, so
    // the lock is released for it, and callers must check again what they knew of the port.
    if (result == CONN_ERROR_RESOLVE) {
        Unlocked gap(lib().lock);
        result = ConnAddressGetSockAddrEx(&of, &out, connection().resolution);
    }
    // A socket from before IPv6 was switched on takes no mapped address; one of IPv6 takes both.
    if (const sockaddr_in ipv4 = ipv4_of(out.addr.saddr); ipv4.sin_family)
        ConnInitSocketAddress(&out, &ipv4, sizeof ipv4);
    return result;
}

// Each buffer is a datagram.
int FDUDPPort::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    if (GetState() != PORT_STATE_CONNECTED) return CONN_ERROR_STATE;
    // Stays zeroed without `to`, and family 0 then stands for the connected peer.
    CONN_ADDRESS address{};
    if (to) {
        const int result = find_address(*to, address);
        // Codes below CONN_ERROR_INIT don't count as failures.
        if (result >= CONN_ERROR_INIT)
            return conn_traced("ConnAddressGetSockAddrEx(addr,&address,mode)", result);
        if (GetState() != PORT_STATE_CONNECTED) return CONN_ERROR_STATE;  // by now
    }
    const size_t before = waiting_size_;
    for (int i = 0; i < count; ++i) {
        if (!queued_) {
            if (const int error = send_now(buffers[i].data, buffers[i].size, address)) {
                if (traced(CONN_TRACE_WRITE)) conn_printf("sendto(%d)=%d\n", fd(), error);
                // Ends the call at the first failure: of three buffers whose second fails, the
                // first has left and the third isn't tried.
                return CONN_ERROR_SEND;
            }
            continue;
        }
        // The bytes are copied, because the caller's buffers need not outlive this call while the
        // datagram waits.
        waiting_.push_back(
            {{static_cast<const char*>(buffers[i].data), buffers[i].size}, address, lib().now});
        waiting_size_ += buffers[i].size;
        OutputQueue::total += static_cast<int64_t>(buffers[i].size);
    }
    if (queued_) write_next_pass();
    if (crossed_high_water(before)) tell_high_water();
    return CONN_SUCCESS;
}

void FDUDPPort::write_output() {
    listed_ = false;
    while (!waiting_.empty()) {
        const int error =
            send_now(waiting_.front().bytes.data(), waiting_.front().bytes.size(), waiting_.front().to);
        // The datagram stays at the front, so the order is kept when handle_ready calls again on
        // WRITABLE.
        if (error == EAGAIN) {
            output_waits();
            return;
        }
        // Taken out of the queue and the counts before the exception is raised: a callback may
        // send more or drop the output, and mustn't find this datagram still counted. The local
        // copy also keeps the address valid for the callback.
        const Datagram done = std::move(waiting_.front());
        waiting_.pop_front();
        waiting_size_ -= done.bytes.size();
        OutputQueue::total -= static_cast<int64_t>(done.bytes.size());
        // A failure costs just this datagram. With three of 100 bytes and the second failing,
        // waiting_size_ goes 300, 200, 100, 0 and one exception is raised.
        if (error) {
            RaiseException(CONN_ERROR_SEND, error, done.to.ca_family ? &done.to : nullptr);
            if (!in_use()) return;
        }
    }
    output_left();
}

void FDUDPPort::drop_output() {
    // Must come before waiting_size_ is cleared, as that is the amount to give back.
    OutputQueue::total -= static_cast<int64_t>(waiting_size_);
    waiting_.clear();
    waiting_size_ = 0;
}

void FDUDPPort::handle_ready(int events) {
    char buffer[largest_datagram];
    if (events & (READABLE | BROKEN) && !hears()) {
        if (events & BROKEN) ended_unheard();
        return;
    }
    // The bound keeps a port under a flood of datagrams from holding up the others. An interrupted
    // call uses up one of the turns as well.
    for (int i = 0; i < most_datagrams && events & (READABLE | BROKEN); ++i) {
        sockaddr_storage sender{};
        socklen_t sender_size = sizeof sender;
        const ssize_t size = recvfrom(fd(), buffer, sizeof buffer, MSG_DONTWAIT,
                                      reinterpret_cast<sockaddr*>(&sender), &sender_size);
        // Zero is an empty datagram, which is valid and is told like others; it is no end of the
        // stream as with TCP.
        if (size >= 0) {
            CONN_ADDRESS from{};
            ConnInitSocketAddress(&from, &sender, static_cast<int>(sender_size));
            notify(CONN_EVENT_INPUT, buffer, static_cast<size_t>(size), &from);
        } else if (errno == EINTR) {
            continue;
        } else {
            // The refusal of a datagram that was sent is told once, by whichever call comes first.
            const int error = errno == EAGAIN ? (events & BROKEN ? conn_get_socket_error(fd()) : 0) : errno;
            if (error > 0) RaiseException(CONN_ERROR_RECV, error, nullptr);
            break;
        }
        // The callback may have closed the port or stopped its input, so the next datagram must
        // not be read before this is known.
        if (!in_use() || !hears()) return;
    }
    if (events & WRITABLE && in_use()) {
        write_output();
        // Asked again, since write_output may have raised exceptions whose callbacks closed the
        // port.
        if (in_use()) check_expiration();
    }
}

int FDUDPPort::Control(int command, void* arg, int size) {
    constexpr int output_handlers_first = 17, output_handlers_last = 19;  // of the socket-style calls
    if (command >= output_handlers_first && command <= output_handlers_last) return CONN_ERROR_INTERNAL;
    return FDPort::Control(command, arg, size);
}

}  // namespace

// The new port has no socket yet: open must succeed before Listen or Connect can.
std::unique_ptr<FDPort> make_udp_port() {
    return std::make_unique<FDUDPPort>();
}

}  // namespace quorvane
