// The transport of streams: connects, listens and accepts, reads up to 256 KB a pass, writes once a pass.
#include <fcntl.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstring>
#include <new>
#include <span>
#include <utility>

#include "connection/core/engine.h"
#include "connection/failures.h"
#include "connection/framing/frame_parser.h"
#include "connection/transport/fd_port.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/process_end.h"
#include "foundation/threads/seldom.h"

namespace quorvane {

namespace {

constexpr size_t least_read = 64 * 1024;  // a block with less room is full

// What a connection may write in a pass, and have unsent in the system while its peer has no room.
struct Share {
    size_t written;
    int unsent;
};
// While few are behind, each may write more than is read in a pass, or its backlog would stay for good, and
// has enough in the system not to run dry until the next one. Many would fill the memory that the system has.
constexpr Share share_of_few{1 << 20, 2 << 20}, share_of_many{256 * 1024, 512 * 1024};
constexpr int few = 3;

constexpr int accept_pause = 100;  // milliseconds without accepting, when there are no descriptors left
constexpr int default_backlog = 5;

const sockaddr* system_address(const _CONN_SOCKADDR& address) {
    return reinterpret_cast<const sockaddr*>(&address);
}

// Why a port can't be opened, for whoever runs the program.
const char* why_not_bound(int error) {
    switch (error) {
        case EADDRINUSE:
            return "another program has it";
        case EACCES:
            return "this user has no right to open it";
        case EADDRNOTAVAIL:
            return "this machine doesn't have its address";
        default:
            return strerror(error);
    }
}

using Clock = std::chrono::steady_clock;

class FDTCPPort final : public FDPort {
public:
    explicit FDTCPPort(OutputBlocks& blocks) : output_(blocks), plain_(blocks) {}

    const char* GetName() const override { return "tcp"; }
    Transport GetTransport() const override { return TCP; }

    int open(const _CONN_SOCKADDR& local, int size, bool bind_now) override;
    int Listen(const CONN_ADDRESS& address, int backlog, int flags) override;
    int Connect(const CONN_ADDRINFO& remote, int flags) override;
    int Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) override;
    int Control(int command, void* arg, int size) override;
    void handle_ready(int events) override;
    void write_output() override;
    size_t output_size() const override { return output_.size() + plain_.size(); }
    int64_t oldest_output() const override {
        return std::min({output_.oldest(), plain_.oldest(), handed_over_});
    }
    void drop_output() override {
        output_.clear();
        plain_.clear();
        set_behind(false);
    }
    void take_leave() override {
        if (protector_ && writes_done_ == writes_begun_) protector_->take_leave();
    }
    void drop_input() override {
        char input[16384];  // to which the system writes nothing
        for (int most = 1000; most && recv(fd(), input, sizeof input, MSG_DONTWAIT | MSG_TRUNC) > 0; --most) {
        }
    }
    bool holds_output() const override;
    Taken take_piece(const OutputPiece& piece) override;
    void protect_with(Protector& protector) override;
    bool protects() const override { return protector_ && !blocking_; }
    int send_plain(const _CBUFFER* buffers, int count) override;

private:
    const char* why_full(int accepted) const;
    bool accept_one();
    void wait_for_system();
    const Share& share() const { return lib().behind > few ? share_of_many : share_of_few; }
    void set_behind(bool behind);
    void limit_unsent(int most);
    void read(int events);
    void answer_keep_alives();
    int connect_blocking(int timeout);
    int wait_until_writable(Clock::time_point end);
    int send_blocking(const _CBUFFER* buffers, int count);
    void add_copy(OutputQueue& queue, const _CBUFFER* buffers, int count);
    Taken add(OutputQueue& queue, const OutputPiece& piece);
    bool protect_next(std::span<char> space);

    OutputQueue output_;  // as it travels
    OutputQueue plain_;   // follows, once it is protected
    Protector* protector_ = nullptr;
    int64_t protecting_ = 0;           // what came then; 0: nothing now
    bool behind_ = false;              // the peer didn't take all: goes on when it reads
    int most_unsent_ = 0;              // 0: as much as the system takes
    int64_t handed_over_ = INT64_MAX;  // when a close began to wait for the system alone
    bool blocking_ = false;            // connected so: a write returns when its bytes have left
    int64_t writes_begun_ = 0;         // such calls so far
    int64_t writes_done_ = 0;
    int write_error_ = 0;   // told once the input has been read to its end
    int read_error_ = 0;    // found while the input waited; the system tells it only once
    bool starved_ = false;  // can't accept; told once
    PortTimer accept_timer_;
};

// ---- connecting ---------------------------------------------------------------------------------

int FDTCPPort::open(const _CONN_SOCKADDR& local, int size, bool bind_now) {
    const int created = socket(local.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (created < 0) {
        conn_tell_failure(CONN_ERROR_INIT, strerror(errno));
        conn_traced("socket(tcp)", errno);
        return CONN_ERROR_INIT;
    }
    if (adopt(created) != CONN_SUCCESS) return CONN_ERROR_INIT;
    conn_set_nodelay(fd(), 1);
    const int late = 1;  // a client's port is chosen when the peer is known, as each peer has all of them
    setsockopt(fd(), IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, &late, sizeof late);
    return !bind_now || bind(fd(), system_address(local), static_cast<socklen_t>(size)) == 0
               ? CONN_SUCCESS
               : CONN_ERROR_BIND;
}

int FDTCPPort::Connect(const CONN_ADDRINFO& remote, int flags) {
    if (!descriptor_) return CONN_ERROR_INIT;
    set_state(PORT_STATE_CONNECTING);
    char text[300];
    ConnSockAddrToStringDebug(&remote.saddr, text, sizeof text);
    if (::connect(fd(), system_address(remote.saddr), static_cast<socklen_t>(remote.sa_size)) < 0 &&
        errno != EINPROGRESS && errno != EINTR) {
        last_error_ = errno;
        conn_tell_failure(CONN_ERROR_CONNECT, strerror(last_error_));
        if (traced(CONN_TRACE_OPEN)) conn_printf("connect(%d,%s)=%d\n", fd(), text, last_error_);
        return CONN_ERROR_CONNECT;
    }
    if (!(flags & CONN_ASYNC)) return connect_blocking(flags >> 10 & 0x1FFFFF);
    if (traced(CONN_TRACE_OPEN)) conn_printf("connecting(%d,%s)\n", fd(), text);
    wait_for(READABLE | WRITABLE);
    return CONN_SUCCESS;
}

int FDTCPPort::connect_blocking(int timeout) {
    const int result = wait_until_writable(timeout ? Clock::now() + std::chrono::milliseconds(timeout)
                                                   : Clock::time_point::max());
    if (!in_use()) return CONN_ERROR_ABORTED;
    if (result == CONN_TIME_PASSED) return CONN_ERROR_TIMEOUT;
    last_error_ = conn_get_socket_error(fd());
    if (last_error_ != 0) conn_tell_failure(CONN_ERROR_CONNECT, strerror(last_error_));
    if (result != CONN_SUCCESS || last_error_ != 0) return CONN_ERROR_CONNECT;
    blocking_ = true;
    set_state(PORT_STATE_CONNECTED);
    address_pair(connection().address);
    wait_for(READABLE);
    return CONN_SUCCESS;
}

// Without the lock. 0, or 5 when the time has come.
int FDTCPPort::wait_until_writable(Clock::time_point end) {
    const auto held = descriptor_;
    const bool connects = GetState() == PORT_STATE_CONNECTING;
    Unlocked gap(lib().lock);
    for (;;) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        if (left <= 0) return CONN_TIME_PASSED;
        if (connects && is_process_ending()) return CONN_ERROR_ABORTED;
        const int most = static_cast<int>(std::min<int64_t>(left, 100));
        // A signal ends the wait, too.
        if (const int result = _ConnScanSocket(held->fd(), WRITABLE, most, nullptr);
            result != CONN_TIME_PASSED)
            return result;
    }
}

// ---- accepting ----------------------------------------------------------------------------------

int FDTCPPort::Listen(const CONN_ADDRESS& address, int backlog, int) {
    CONN_ADDRESS local;
    if (const int result = ConnAddressGetSockAddrLocal(&address, &local); result >= CONN_ERROR_INIT)
        return conn_traced("ConnAddressGetSockAddrLocal(&addr,&local)", result);
    if (!descriptor_) return CONN_ERROR_LISTEN;
    char text[300];
    ConnAddressToStringDebug(&address, text, sizeof text);
    const int reuse = conn_get_reuse_addr();
    setsockopt(fd(), SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    int bound = 0;  // port of an earlier attempt, at which another program began to listen first
    _ConnGetSockPort(fd(), bound);
    if (!bound && !bind_to(local.addr.saddr, local.ca_size)) {
        conn_tell_failure(CONN_ERROR_BIND, why_not_bound(errno));
        conn_debug_line("cannot bind socket %d to the address %s, error - %s (%d)\n", fd(), text,
                        ConnGetOsErrorName(errno), errno);
        return CONN_ERROR_BIND;
    }
    if (listen(fd(), backlog ? backlog : default_backlog) < 0) {
        conn_tell_failure(CONN_ERROR_LISTEN, why_not_bound(errno));
        conn_debug_line("listen fails, socket %d, address %s, error - %s (%d)\n", fd(), text,
                        ConnGetOsErrorName(errno), errno);
        return errno == EADDRINUSE ? CONN_ERROR_BIND : CONN_ERROR_LISTEN;
    }
    if (traced(CONN_TRACE_OPEN)) conn_printf("listen(%s,%d)=%d\n", text, backlog, fd());
    set_state(PORT_STATE_LISTEN);
    wait_for(READABLE);
    return CONN_SUCCESS;
}

// Why a connection can't have this descriptor: those after it are left to others. Null when it can.
const char* FDTCPPort::why_full(int accepted) const {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    const size_t last = static_cast<size_t>(accepted) + lib().limits.spare_files;
    if (accepted < 0 || last >= limit.rlim_cur) return strerror(EMFILE);
    return lib().serves(static_cast<int>(last))
               ? nullptr
               : "as many files are open as -conn-max-files or VTRX_CONN_PROVIDER=select allows";
}

// False: no more for now.
bool FDTCPPort::accept_one() {
    sockaddr_storage peer{};
    socklen_t peer_size = sizeof peer;
    int accepted =
        accept4(fd(), reinterpret_cast<sockaddr*>(&peer), &peer_size, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (accepted < 0) {
        if (errno == EAGAIN) return false;
        if (traced(CONN_TRACE_OPEN)) conn_printf("could not accept connection %d,%d\n", fd(), errno);
        if (errno == ECONNABORTED || errno == EINTR) return true;
        // Out of descriptors or memory: the connection goes on waiting, and would be reported without end.
        static Seldom waits;
        if (const int count = std::exchange(starved_, true) ? 0 : waits.happened())
            comlib_printf(2107, "Connections have to wait: %s (%d times)\n", strerror(errno), count);
        stop_waiting_for(READABLE);
        accept_timer_.start(*this, "$accept", PORT_RESUME_ACCEPTING, accept_pause);
        return false;
    }
    starved_ = false;
    if (why_full(accepted) && lib().strangers.fail_oldest()) {
        const Descriptor beyond(accepted);
        accepted = fcntl(accepted, F_DUPFD_CLOEXEC, 0);  // to the place that is free now
    }
    if (!in_use()) {
        close(accepted);
        return false;
    }
    if (const char* full = why_full(accepted)) {  // at once, so that the peer can try another server
        close(accepted);
        static Seldom refusals;
        if (const int count = refusals.happened())
            comlib_printf(2108, "Connections are refused: %s (%d times)\n", full, count);
        return true;
    }
    auto transport = std::make_unique<FDTCPPort>(lib().output_blocks);
    FDTCPPort& port = *transport;
    const Visit created(connection().accept(std::move(transport)));
    if (port.adopt(accepted) != CONN_SUCCESS) return true;
    conn_set_nodelay(port.fd(), 1);
    // A peer that vanished without a word must not hold its descriptor forever, and firewalls forget a quiet
    // connection after some minutes. But it outlives an hour without a network: a quiet peer would hear of no
    // end, and wait for ever.
    const int on = 1, period = 60, probes = 120;
    setsockopt(port.fd(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(port.fd(), IPPROTO_TCP, TCP_KEEPIDLE, &period, sizeof period);
    setsockopt(port.fd(), IPPROTO_TCP, TCP_KEEPINTVL, &period, sizeof period);
    setsockopt(port.fd(), IPPROTO_TCP, TCP_KEEPCNT, &probes, sizeof probes);
    port.limit_unsent(share_of_many.unsent);
    port.set_state(PORT_STATE_ACCEPTING);
    CONN_ADDRESS pair[2];
    port.address_pair(pair);
    ConnInitSocketAddress(&pair[1], &peer, static_cast<int>(peer_size));  // also of one who has left by now
    port.notify(CONN_EVENT_ACCEPTED, nullptr, 0, pair);
    if (port.in_use() && port.GetState() == PORT_STATE_CONNECTED) port.wait_for(READABLE);
    if (port.in_use()) port.lib().strangers.accepted(port.fd());
    return true;
}

// ---- events -------------------------------------------------------------------------------------

void FDTCPPort::handle_ready(int events) {
    switch (GetState()) {
        case PORT_STATE_LISTEN:
            for (int i = 0; i < lib().strangers.most_accepts() && in_use() && accept_one(); ++i) {
            }
            return;
        case PORT_STATE_CONNECTING: {
            if (const int error = conn_get_socket_error(fd())) {
                RaiseException(CONN_ERROR_CONNECT, error, nullptr);
                return;
            }
            stop_waiting_for(WRITABLE);
            CONN_ADDRESS pair[2];
            address_pair(pair);
            const Reading here(*this);
            notify(CONN_EVENT_CONNECTED, nullptr, 0, pair);
            return;
        }
        case PORT_STATE_CONNECTED:
        case PORT_STATE_CLOSING:
            if (events & (READABLE | BROKEN)) read(events);
            if (events & WRITABLE && in_use() && (behind_ || closing())) {
                write_output();
                if (in_use()) check_expiration();
            }
            return;
        case PORT_STATE_ERROR:  // the peer has said all, and reads on
            write_output();
            return;
        default:
            return;
    }
}

// Into the block that is being filled with output, since what is received is mostly what others are sent.
void FDTCPPort::read(int events) {
    if (!hears()) {
        if (heeds_keep_alives()) answer_keep_alives();
        if (events & BROKEN && in_use() && !hears()) ended_unheard();
        return;
    }
    if (lib().readings.is_read_elsewhere(*this)) return;
    OutputBlocks& blocks = lib().output_blocks;
    const size_t begun = put_back_.size();
    const auto [share, is_turn] = lib().brake.share(takes_turn());
    const std::span<char> room = blocks.room(begun + std::min(least_read, share));
    const size_t most = std::min(room.size() - begun, share);
    const ssize_t size = recv(fd(), room.data() + begun, most, MSG_DONTWAIT);
    if (size > 0) {
        put_back_.copy(room.data(), begun);
        input_taken(static_cast<size_t>(size));
        std::string().swap(put_back_);  // ten thousand idle clients would keep its memory
        {
            const Reading here(*this, blocks.take(begun + static_cast<size_t>(size), lib().now));
            notify(CONN_EVENT_INPUT, room.data(), begun + static_cast<size_t>(size));
        }
        if (is_turn && in_use()) end_turn(static_cast<size_t>(size) == most);
        return;
    }
    const int error = size < 0 ? errno : std::exchange(read_error_, 0);
    if (error == EINTR || (error == EAGAIN && !(events & BROKEN))) return;
    CONN_EVENT end{};
    end.event = CONN_EVENT_INPUT;
    if (GetState() == PORT_STATE_CONNECTED && lib().has_to_wait(connection(), end)) {
        if (error != EAGAIN) read_error_ = error;
        pause_input(UNTOLD);
        connection().HandleEvent(CONN_EVENT_INPUT, nullptr, 0, nullptr);
        return;
    }
    if (error == 0) pause_input(ENDED);  // the peer may still read
    if (error == 0 && closing() && holds_output()) return;
    // The answers to what came before leave first: who hears of the end may close the connection at once.
    if (error == 0 && listed_) write_output();
    if (!in_use()) return;
    if (traced(CONN_TRACE_WRITE))
        conn_printf("recv() returned %d, fd=%d, error %d\n", static_cast<int>(size), fd(), error);
    if (write_error_)
        RaiseException(CONN_ERROR_SEND, write_error_, nullptr);
    else if (error == 0)
        RaiseException(CONN_ERROR_RECV, 0, nullptr);
    else if (const int pending = error == EAGAIN ? conn_get_socket_error(fd()) : error)
        RaiseException(CONN_ERROR_CONNECT, pending, nullptr);
}

// Of input that waits, takes whole keep-alives from the head. All else stays where it is: who may still
// choose the protocol or TLS needs every byte of it. Only a layer between can tell what it is made of, and
// keeps the rest.
void FDTCPPort::answer_keep_alives() {
    char input[1000];
    while (connection().takes_keep_alives()) {
        const bool is_clear = connection().is_direct();
        const ssize_t size = recv(fd(), input, is_clear ? control_packet_size : sizeof input,
                                  is_clear ? MSG_DONTWAIT | MSG_PEEK : MSG_DONTWAIT);
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) return;
        if (size < 0) read_error_ = errno;
        if (size <= 0) break;
        if (is_clear) {
            if (!begins_control_packet({input, static_cast<size_t>(size)})) break;
            recv(fd(), input, control_packet_size, MSG_DONTWAIT);
        }
        notify(CONN_EVENT_INPUT, input, static_cast<size_t>(size));
        if (!in_use() || !heeds_keep_alives()) return;
    }
    ignore_keep_alives();
}

// ---- sending ------------------------------------------------------------------------------------

// Also while it closes, and when the peer has said all, what protects the output: the peer couldn't read the
// rest if a part were missing.
int FDTCPPort::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS*) {
    if (GetState() != PORT_STATE_CONNECTED && !protecting_ && !(protector_ && closing()))
        return CONN_ERROR_STATE;
    if (write_error_) return CONN_ERROR_SEND;
    if (blocking_) return send_blocking(buffers, count);
    add_copy(output_, buffers, count);
    return CONN_SUCCESS;
}

int FDTCPPort::send_plain(const _CBUFFER* buffers, int count) {
    if (GetState() != PORT_STATE_CONNECTED) return CONN_ERROR_STATE;
    if (write_error_) return CONN_ERROR_SEND;
    add_copy(plain_, buffers, count);
    return CONN_SUCCESS;
}

FDPort::Taken FDTCPPort::take_piece(const OutputPiece& piece) {
    if (GetState() != PORT_STATE_CONNECTED || blocking_ || write_error_) return Taken::No;
    return add(protector_ ? plain_ : output_, piece);
}

void FDTCPPort::add_copy(OutputQueue& queue, const _CBUFFER* buffers, int count) {
    OutputBlocks& blocks = lib().output_blocks;
    const OutputPiece piece = blocks.add(buffers, count, protecting_ ? protecting_ : lib().now);
    Taken taken;
    try {
        taken = add(queue, piece);
    } catch (const std::bad_alloc&) {
        blocks.release(piece);
        throw;
    }
    OutputQueue::total.fetch_add(static_cast<int64_t>(piece.size()), std::memory_order_relaxed);
    blocks.release(piece);
    if (taken == Taken::BeyondHighWater) tell_high_water();
}

FDPort::Taken FDTCPPort::add(OutputQueue& queue, const OutputPiece& piece) {
    const size_t before = output_size();
    queue.add(piece, behind_);
    if (protecting_) return Taken::Yes;  // it has been counted, and is being written
    if (!behind_) write_next_pass();
    return crossed_high_water(before) ? Taken::BeyondHighWater : Taken::Yes;
}

void FDTCPPort::protect_with(Protector& protector) {
    protector_ = &protector;
}

// As much as the space has room for, so that a long message is cut. False: the connection is gone, since no
// caller is left who could be told of a refusal.
bool FDTCPPort::protect_next(std::span<char> space) {
    const size_t before = output_size();
    protecting_ = plain_.oldest();
    const size_t size = plain_.take(space.data(), space.size());
    int result = CONN_ERROR_MEMORY;
    try {
        result = protector_->protect(space.data(), size);
    } catch (const std::bad_alloc&) {  // the peer couldn't read what follows
    }
    protecting_ = 0;
    if (result >= CONN_ERROR_INIT) {
        plain_.clear();
        RaiseException(CONN_ERROR_SECURITY, CONN_ERROR_IO, nullptr);
        return false;
    }
    if (crossed_high_water(before)) tell_high_water();
    return in_use();
}

void FDTCPPort::write_output() {
    listed_ = false;
    OutputQueue::Parts next;
    for (size_t written = 0;;) {
        while (!output_.size() && plain_.size())
            if (!protect_next(next.joined)) return;
        output_.front(next);
        if (!next.size) {
            set_behind(false);
            if (closing() && holds_output())
                wait_for_system();
            else
                output_left();
            return;
        }
        msghdr message{};
        message.msg_iov = next.parts;
        message.msg_iovlen = next.count;
        const ssize_t sent = sendmsg(fd(), &message, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent < 0 && errno != EAGAIN && errno != EINTR) {
            if (traced(CONN_TRACE_WRITE))
                conn_printf("Send: %d,%d,%d\n", fd(), errno, static_cast<int>(next.size));
            write_error_ = errno;
            drop_output();
            stop_waiting_for(WRITABLE);
            // What the peer sent before it left is still to be read; its end then tells of the failure.
            if (closing()) output_left();
            return;
        }
        const auto taken = static_cast<size_t>(std::max<ssize_t>(sent, 0));
        output_.sent(taken);
        output_taken(taken);
        written += taken;
        if (taken < next.size) {
            set_behind(true);
            output_waits();
            return;
        }
        if (written >= share().written && output_size()) {
            if (!behind_) write_next_pass();  // else the system reports it again
            return;
        }
    }
}

void FDTCPPort::set_behind(bool behind) {
    if (std::exchange(behind_, behind) == behind) return;
    lib().behind += behind ? 1 : -1;
    if (behind && most_unsent_) limit_unsent(share().unsent);
}

void FDTCPPort::limit_unsent(int most) {
    if (std::exchange(most_unsent_, most) != most)
        setsockopt(fd(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most, sizeof most);
}

// A close also waits for bytes that the system has and the peer had no room for yet.
bool FDTCPPort::holds_output() const {
    if (output_size()) return true;
    if (!closing()) return false;
    // Those for a peer that is gone never leave. select() finds such a connection writable, and no more.
    if (send(fd(), "", 0, MSG_DONTWAIT | MSG_NOSIGNAL) < 0) return false;
    int unsent = 0;
    // An emulated system may know only what the peer has not confirmed yet.
    return (ioctl(fd(), SIOCOUTQNSD, &unsent) == 0 || ioctl(fd(), SIOCOUTQ, &unsent) == 0) && unsent > 0;
}

void FDTCPPort::wait_for_system() {
    limit_unsent(1);  // a single one keeps the descriptor from being writable
    if (handed_over_ == INT64_MAX) handed_over_ = lib().now;
    output_waits();
}

// Writes of several threads leave in the order of their calls: no message ends up inside another, and what
// TLS has protected can't be read in any other. Each has the whole time limit, so that a slow peer gets them
// all.
int FDTCPPort::send_blocking(const _CBUFFER* buffers, int count) {
    const auto time_limit = std::chrono::seconds(conn_get_max_timeout());
    const int64_t before = writes_begun_++;
    while (writes_done_ < before && in_use() && !write_error_)
        lib().lock.wait_until(Clock::now() + time_limit);
    if (!in_use() || write_error_) return CONN_ERROR_STATE;

    const auto end = Clock::now() + time_limit;
    const auto held = descriptor_;
    int error = 0;
    for (int i = 0; i < count && !error; ++i) {
        const auto* at = static_cast<const char*>(buffers[i].data);
        for (size_t left = buffers[i].size; left && !error;) {
            const int more = i + 1 < count ? MSG_MORE : 0;
            const ssize_t sent = send(held->fd(), at, left, MSG_DONTWAIT | MSG_NOSIGNAL | more);
            if (sent >= 0) {
                if (in_use()) output_taken(static_cast<size_t>(sent));
                at += sent;
                left -= static_cast<size_t>(sent);
            } else if (errno == EAGAIN) {
                if (wait_until_writable(end) != CONN_SUCCESS) error = ETIMEDOUT;
            } else if (errno != EINTR) {
                error = errno;
            }
            if (!in_use()) error = ECONNABORTED;
        }
    }
    ++writes_done_;
    write_error_ = error;
    lib().lock.notify();
    if (!error) return CONN_SUCCESS;
    RaiseException(CONN_ERROR_SEND, error, nullptr);
    return CONN_ERROR_SEND;
}

int FDTCPPort::Control(int command, void* arg, int size) {
    switch (command) {
        case PORT_RESUME_ACCEPTING:
            accept_timer_.expired();
            if (GetState() == PORT_STATE_LISTEN) wait_for(READABLE);
            return CONN_SUCCESS;
        case PORT_GET_ERROR:
            if (!holds<int>("int", arg, size)) return CONN_ERROR_ARG;
            *static_cast<int*>(arg) = conn_get_socket_error(fd());
            return CONN_SUCCESS;
        default:
            return FDPort::Control(command, arg, size);
    }
}

}  // namespace

std::unique_ptr<FDPort> make_tcp_port(ConnLib& lib) {
    return std::make_unique<FDTCPPort>(lib.output_blocks);
}

}  // namespace quorvane
