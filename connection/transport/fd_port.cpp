/*
 * Runs a connection's port on a file descriptor, from adopting it to closing it. What happens
 * arrives at notify(), where a table picks the next state and the reaction by the present state;
 * failures get there through fail(). Input is switched off by a set of pauses and output that
 * cannot leave waits under a timer, both expressed as the events the descriptor is watched for. A
 * close may stay pending until the output has left, failed or timed out, and every close ends in
 * finish_close(), which gives up the descriptor last.
 */
#include "connection/transport/fd_port.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <utility>

#include "connection/core/engine.h"
#include "connection/failures.h"
#include "connection/sockets.h"

namespace quorvane {

Descriptor::~Descriptor() {
    if (owned_) ::close(fd_);
}

// Wakes those who still wait on the socket, while its number stays taken until the last holder
// lets go.
void Descriptor::end_waits() const {
    if (owned_) shutdown(fd_, SHUT_RDWR);
}

// Reading SO_ERROR also clears it, so a second call no longer tells the same error. The result is
// -1 if the query itself fails, and 0 for conditions that merely ask for another try.
int conn_get_socket_error(int fd) {
    int error = 0;
    socklen_t size = sizeof error;
    if (getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) < 0) return -1;
    return error == EINTR || error == EAGAIN ? 0 : error;
}

// ---- what becomes of an event, by the state in which it comes -----------------------------------

namespace {

enum class Reaction { PassUp, Accepted, Input, Drained, GivenUp, Ignore };

struct Rule {
    PORT_STATE state;
    int event;
    PORT_STATE next;
    Reaction reaction;
};

// A pair of state and event that is not listed counts as an invalid notification. While closing,
// an exception ends the wait just as empty output does, since nothing more can leave. The error
// state has no row: after a failure nothing further is passed up.
constexpr Rule rules[] = {
    {PORT_STATE_CONNECTED, CONN_EVENT_INPUT, PORT_STATE_CONNECTED, Reaction::Input},
    {PORT_STATE_CONNECTED, CONN_EVENT_OUTPUT_EMPTY, PORT_STATE_CONNECTED, Reaction::PassUp},
    {PORT_STATE_CONNECTED, CONN_EVENT_HIGH_WATER, PORT_STATE_CONNECTED, Reaction::PassUp},
    {PORT_STATE_CONNECTED, CONN_EVENT_SEND_TIMEOUT, PORT_STATE_CONNECTED, Reaction::PassUp},
    {PORT_STATE_CONNECTED, CONN_EVENT_WRITABLE, PORT_STATE_CONNECTED, Reaction::PassUp},
    {PORT_STATE_CONNECTED, CONN_EVENT_EXCEPTION, PORT_STATE_ERROR, Reaction::PassUp},
    {PORT_STATE_ACCEPTING, CONN_EVENT_ACCEPTED, PORT_STATE_CONNECTED, Reaction::Accepted},
    {PORT_STATE_ACCEPTING, CONN_EVENT_EXCEPTION, PORT_STATE_ERROR, Reaction::PassUp},
    {PORT_STATE_CONNECTING, CONN_EVENT_CONNECTED, PORT_STATE_CONNECTED, Reaction::PassUp},
    {PORT_STATE_CONNECTING, CONN_EVENT_EXCEPTION, PORT_STATE_ERROR, Reaction::PassUp},
    {PORT_STATE_CLOSING, CONN_EVENT_INPUT, PORT_STATE_CLOSING, Reaction::Input},
    {PORT_STATE_CLOSING, CONN_EVENT_OUTPUT_EMPTY, PORT_STATE_CLOSING, Reaction::Drained},
    {PORT_STATE_CLOSING, CONN_EVENT_EXCEPTION, PORT_STATE_CLOSING, Reaction::Drained},
    {PORT_STATE_CLOSING, CONN_EVENT_SEND_TIMEOUT, PORT_STATE_CLOSING, Reaction::GivenUp},
    {PORT_STATE_UNKNOWN, CONN_EVENT_EXCEPTION, PORT_STATE_UNKNOWN, Reaction::Ignore},
};

}  // namespace

void FDPort::notify(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    for (const Rule& rule : rules) {
        if (rule.state != state_ || rule.event != event) continue;
        // The state changes before the handler runs, because the handler may look at the port or
        // close it. A port that survives errors stays in its state.
        if (rule.next != PORT_STATE_ERROR || !survives_errors()) state_ = rule.next;
        switch (rule.reaction) {
            case Reaction::PassUp:
                return HandleEvent(event, data, size, address);
            case Reaction::Input:
                return HandleInput(data, size, address);
            case Reaction::Drained:
                return finish_close(true);
            case Reaction::GivenUp:
                // The sum is made before finish_close() drops the output and the descriptor. With
                // 300 bytes here and 200 unacknowledged, the closing event tells of 500.
                return finish_close(true, output_size() + conn_unacknowledged(fd()));
            case Reaction::Ignore:
                return;
            case Reaction::Accepted:
                connection().opened();
                // The event goes up only if the port is still in use after opened().
                if (in_use()) HandleEvent(event, data, size, address);
                return;
        }
    }
    conn_count_error();
    if (traced(CONN_TRACE_TIMER)) conn_printf("Invalid notification %d, port state %d\n", event, state_);
}

void FDPort::fail(int result, int error, const CONN_ADDRESS* address) {
    // A failure is told once; later ones in the same state are dropped. In the closing state it
    // still gets through and completes the close.
    if (state_ == PORT_STATE_ERROR || state_ == PORT_STATE_CLOSED) return;
    if (traced(CONN_TRACE_OPEN))
        conn_printf("raise_exception(%s %d,%d,%s,%d,%s)\n", GetName(), fd(), result, ConnGetErrorName(result),
                    error, ConnGetOsErrorName(error));
    if (result == CONN_ERROR_SECURITY) connection().distrust = ConnLastFailure().reason;
    // A failed descriptor would be reported again and again. But who has said all may still read.
    if (!survives_errors()) stop_waiting_for(is_paused(ENDED) ? READABLE : ~0);
    const PORT_ERROR_INFO info{result, error, address};
    notify(CONN_EVENT_EXCEPTION, &info, sizeof info);
}

// ---- closing ------------------------------------------------------------------------------------

int FDPort::Close(int flags) {
    if (traced(CONN_TRACE_OPEN)) conn_printf("ioport::close(%d,%d,%d)\n", fd(), flags, 0);
    // Relies on the order of the states: closing and closed are the highest, and the error state
    // lies below them, so a failed port can still be closed.
    if (state_ >= PORT_STATE_CLOSING) return conn_traced("VerifyRequest(PORT_CLOSE)", CONN_ERROR_STATE);
    // Who has said all may still read.
    const bool is_patient =
        flags && (state_ == PORT_STATE_CONNECTED || (state_ == PORT_STATE_ERROR && is_paused(ENDED)));
    // Set before anything is written, so that output running empty from here on finishes the close
    // instead of being passed up.
    state_ = PORT_STATE_CLOSING;
    // Flags of 0 drop the output at once. Any other value waits for it, and bit 2 also stops the
    // input meanwhile. After CONN_PENDING the end comes through notify() as CONN_EVENT_CLOSED with
    // a status; an immediate close sends that event without one.
    if (is_patient && holds_output()) {
        if (traced(CONN_TRACE_OPEN))
            conn_printf("ioport::close(%d,%d,%d) - pending \n", fd(), flags, static_cast<int>(output_size()));
        if (flags & 2 || is_paused(AT_MARK)) pause_input(ENDED);
        if (!output_size()) write_next_pass();  // looks again whether all has left
        return CONN_PENDING;
    }
    finish_close(false);
    return CONN_SUCCESS;
}

void FDPort::force_close() {
    // Also cuts short a close that is pending; a second call does nothing.
    if (state_ != PORT_STATE_CLOSED) finish_close(false);
}

void FDPort::finish_close(bool tell, size_t given_up) {
    expiration_.stop();
    // Asked before the output is dropped, for afterwards it would always be true. take_leave() is
    // for a port that left nothing unsent.
    const bool has_said_all = !output_size();
    drop_output();
    // To a peer whose bytes were not read the system sends an error in place of what it still has for it.
    drop_input();
    stop_waiting_for(~0);
    // Closed before the event goes up: a handler that calls Close() again gets CONN_ERROR_STATE
    // rather than a second end.
    state_ = PORT_STATE_CLOSED;
    if (has_said_all) take_leave();
    static constexpr int status = 0;  // the event may have to wait
    HandleEvent(CONN_EVENT_CLOSED, tell ? &status : nullptr, given_up, nullptr);
    // More than one holder means that someone else still uses the descriptor and has to be woken.
    // Without a descriptor the count is 0, and nothing is dereferenced.
    if (descriptor_.use_count() > 1) descriptor_->end_waits();
    descriptor_.reset();  // only now may its number name a new connection
}

// The local address comes first, the peer's second. One that the system cannot tell, such as the
// peer of an unconnected socket, is left zeroed.
void FDPort::address_pair(CONN_ADDRESS (&pair)[2]) const {
    const auto read = [this](auto ask, CONN_ADDRESS& to) {
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        to = {};
        if (ask(fd(), reinterpret_cast<sockaddr*>(&address), &size) == 0)
            ConnInitSocketAddress(&to, &address, static_cast<int>(size));
    };
    read(getsockname, pair[0]);
    read(getpeername, pair[1]);
}

// ---- what the descriptor waits for --------------------------------------------------------------

int FDPort::adopt(int fd) {
    // A program may run without its standard streams. What it prints must not reach a peer.
    if (fd <= STDERR_FILENO) {
        // Lives to the end of the block, so the low number is let go only after the duplicate was
        // made.
        const Descriptor low(fd);
        // Takes the lowest free number from 3 upwards; the flag keeps the duplicate from programs
        // started by exec.
        fd = fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
        if (fd < 0) return CONN_ERROR_HANDLE;
    }
    // Owned before the check, so that a refusal below does not leave the descriptor behind.
    auto descriptor = std::make_shared<Descriptor>(fd);
    if (!lib().serves(fd)) {
        conn_traced("ConnVerifyFileDescriptor(fd)", CONN_ERROR_HANDLE);
        return CONN_ERROR_HANDLE;
    }
    descriptor_ = std::move(descriptor);
    return CONN_SUCCESS;
}

// While another thread still waits for a descriptor that was closed, the system keeps its port taken.
bool FDPort::bind_to(const _CONN_SOCKADDR& local, int size) {
    // Only an address in use is worth another try, and only as long as let_sleepers_notice()
    // agrees. The hundredth failure is final.
    constexpr int most_tries = 100;
    const auto* address = reinterpret_cast<const sockaddr*>(&local);
    for (int tries = 1; bind(fd(), address, static_cast<socklen_t>(size)) < 0; ++tries)
        if (errno != EADDRINUSE || tries == most_tries || !lib().let_sleepers_notice()) return false;
    return true;
}

int FDPort::take_over(int fd) {
    int type;
    socklen_t size = sizeof type;
    // The type itself is not used; the query fails for a descriptor that is no socket.
    if (getsockopt(fd, SOL_SOCKET, SO_TYPE, &type, &size) < 0 || adopt(fd) != CONN_SUCCESS)
        return CONN_ERROR_CONNECT;
    // Asks the descriptor for its number, because adopt() may have replaced the one passed in.
    conn_set_nodelay(descriptor_->fd(), 1);  // where there is a delay
    address_pair(connection().address);
    set_state(PORT_STATE_CONNECTED);
    return CONN_SUCCESS;
}

// Events add up as bits in interest_, which is what the port wants; what the system is really
// asked for is settled in apply_interest().
void FDPort::wait_for(int events) {
    interest_ |= events;
    apply_interest();
}

void FDPort::hear() {
    wait_for(READABLE);
}

void FDPort::stop_waiting_for(int events) {
    interest_ &= ~events;
    apply_interest();
}

void FDPort::apply_interest() {
    if (fd() < 0) return;
    // A pause hides READABLE from the system but leaves it in interest_, so that the end of the
    // pause brings it back without anyone asking anew.
    const bool reads = hears() || heeds_keep_alives_;
    const int error = lib().set_interest(fd(), reads ? interest_ : interest_ & ~READABLE);
    if (error) fail(CONN_ERROR_CONNECT, error, nullptr);  // a connection that nobody watches is none
}

void FDPort::pause_input(Pause why) {
    // Each reason is a bit of its own. Input held back by the brake and also ended stays paused
    // when only one of the two is lifted.
    if (!(pauses_ & why)) set_pauses(pauses_ | why);
}

void FDPort::set_pauses(int pauses) {
    pauses_ = pauses;
    // Keep-alives are read during a pause only if UNTOLD is its sole reason. Any further pause
    // switches this off, and its end switches it on again.
    heeds_keep_alives_ = pauses_ == UNTOLD && GetTransport() == TCP && connection().takes_keep_alives();
    apply_interest();
}

void FDPort::ignore_keep_alives() {
    // Holds until the pauses next change, when set_pauses() decides afresh.
    heeds_keep_alives_ = false;
    apply_interest();
}

void FDPort::ended_unheard() {
    // After ENDED the end of the stream counts as a failure. Otherwise the system is told directly
    // to watch nothing, past interest_, which keeps what to ask for later.
    if (is_paused(ENDED))
        fail(CONN_ERROR_RECV, 0, nullptr);
    else
        lib().set_interest(fd(), 0);  // the system would report it without end; resume_input() asks again
}

void FDPort::resume_input(Pause why) {
    if (pauses_ & why) set_pauses(pauses_ & ~why);
}

// ---- limits of the output -----------------------------------------------------------------------

bool FDPort::crossed_high_water(size_t before) const {
    // True just for the write that reaches the mark, so the event is not repeated with each
    // further one. With a mark of 1000, going from 900 to 1100 counts, from 1100 to 1200 does not.
    // A mark of 0 switches this off.
    const auto mark = static_cast<size_t>(high_water_);
    return mark && before < mark && output_size() >= mark;
}

void FDPort::write_next_pass() {
    // A port already listed is not listed twice, however often it is written to within a pass.
    if (std::exchange(listed_, true)) return;
    lib().has_output(*this);
}

void FDPort::output_left() {
    // Must be looked at before the next line clears the bit.
    if (interest_ & WRITABLE) connection().output_waited = true;
    stop_waiting_for(WRITABLE);
    expiration_.stop();
    // What a failed connection still had to say has left, too; but that has been told.
    if (state_ != PORT_STATE_ERROR) notify(CONN_EVENT_OUTPUT_EMPTY);
}

void FDPort::input_taken(size_t size) {
    // sent_ measures what the peer sent, taken_ what was taken from this side; end_turn() lets the
    // brake judge by the former.
    sent_.add(size, lib().brake.clock());
}

void FDPort::end_turn(bool is_full) {
    Brake& brake = lib().brake;
    // A port already held back is not reported to the brake again.
    if (is_paused(HELD_BACK) || !brake.has_to_wait(sent_, is_full)) return;
    pause_input(HELD_BACK);
    if (brake.hold(lib().id_of(fd()))) lib().wake();
    // Its own polls may stand far behind in what waits.
    if (ConnProtocol* protocol = connection().protocol()) protocol->show_life();
}

void FDPort::output_taken(size_t size) {
    connection().count_sent(size);
    // Nothing taken is no progress, so it must not renew last_taken_, from which the length of a
    // stall is told.
    if (!size) return;
    last_taken_ = lib().now;
    taken_.add(size, lib().brake.clock());
}

void FDPort::output_waits() {
    // The times are set only when waiting begins. Setting them at each call would put off the
    // timeout for as long as the application keeps writing.
    if (!(interest_ & WRITABLE)) last_taken_ = waits_since_ = lib().now;
    wait_for(WRITABLE);
    // The timeout is in seconds, with three more as slack: 10 gives 13,000 ms. The timer comes
    // back as PORT_CHECK_EXPIRATION in Control().
    if (!expiration_.running())
        expiration_.start(*this, "$expiration", PORT_CHECK_EXPIRATION, send_timeout_ * 1000 + 3000);
}

void FDPort::check_expiration() {
    const int64_t now = g_clock64();
    // What was written after a long absence of the application has the time of its last poll.
    if (std::max(oldest_output(), waits_since_) < now - send_timeout_ * int64_t{1000})
        notify(CONN_EVENT_SEND_TIMEOUT, nullptr,
               static_cast<size_t>(std::max<int64_t>(now - last_taken_, 0)));
}

int FDPort::Control(int command, void* arg, int size) {
    const auto store = [&](int value) {
        if (!holds<int>("int", arg, size)) return int{CONN_ERROR_ARG};
        *static_cast<int*>(arg) = value;
        return int{CONN_SUCCESS};
    };
    const auto set_mark = [&](int& mark) {
        if (!holds<int>("int", arg, size)) return int{CONN_ERROR_ARG};
        // Zero is allowed; as the high-water mark it means none.
        if (*static_cast<int*>(arg) < 0) return conn_bad_argument("temp >= 0");
        mark = *static_cast<int*>(arg);
        return int{CONN_SUCCESS};
    };
    switch (command) {
        case PORT_SET_LOW_WATER:
            return set_mark(low_water_);
        case PORT_GET_LOW_WATER:
            return store(low_water_);
        case PORT_SET_HIGH_WATER:
            return set_mark(high_water_);
        case PORT_GET_HIGH_WATER:
            return store(high_water_);
        case PORT_GET_OUTPUT_SIZE:
            // The size may exceed an int: 3,000,000,000 is told as 2,147,483,647.
            return store(static_cast<int>(std::min<size_t>(output_size(), INT_MAX)));
        case PORT_GET_STATE:
            return store(state_);
        case PORT_GET_HELD:
            return store(0);
        case PORT_UNREGISTER:
            // The port keeps its state and its descriptor; it merely stops being watched.
            stop_waiting_for(~0);
            return CONN_SUCCESS;
        case PORT_GET_SOCKPORT: {
            int port;
            if (const int result = _ConnGetSockPort(fd(), port); result != CONN_SUCCESS)
                return conn_traced("_ConnGetSockPort(fd,temp)", result);
            return store(port);
        }
        case PORT_GO_ON:
            return CONN_SUCCESS;
        case CONNLIB_HOLD_SENDER:
            // Without a brake the command succeeds and does nothing.
            if (!lib().limits.brake) return CONN_SUCCESS;
            lib().brake.application_is_behind();
            give_turn();
            return CONN_SUCCESS;
        case PORT_CHECK_EXPIRATION:
            // Comes first, since output_waits() below starts only a timer that is not running. The
            // clock is renewed before the write because output_taken() stamps progress with it.
            expiration_.expired();
            lib().now = g_clock64();  // the network's thread may have been asleep for long
            // The system reports a slow reader only now and then, but always takes what it has room for.
            if (state_ == PORT_STATE_CONNECTED || state_ == PORT_STATE_CLOSING) write_output();
            // Asked again after each step, as the write or the timeout may have ended the port. If
            // output is still held, the timer starts another round.
            if (in_use()) check_expiration();
            if (in_use() && holds_output()) output_waits();
            return CONN_SUCCESS;
        case PROTOCOL_GET_LAYER:
            if (!holds<ConnProtocol*>("class ConnProtocol*", arg, size)) return CONN_ERROR_ARG;
            *static_cast<ConnProtocol**>(arg) = nullptr;
            // Success with a null pointer tells the caller that no protocol layer is found here.
            return CONN_SUCCESS;
        case PROTOCOL_ADDP_CHECK:  // nothing above has a keep-alive
            return CONN_SUCCESS;
        default:
            conn_error_line("Control: wrong control command '%d' port\n", command);
            return CONN_ERROR_IOCTL;
    }
}

}  // namespace quorvane
