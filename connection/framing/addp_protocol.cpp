#include "connection/framing/addp_protocol.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "connection/core/engine.h"
#include "connection/handles.h"
#include "connection/transport/fd_port.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/lists/xkvlist_record.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/names.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/timestr.h"
#include "foundation/threads/seldom.h"

using namespace quorvane;

namespace {

constexpr unsigned trace_request = 1 << 23;  // in the argument of 'I' and 'R', beside a period
// In the number of a poll that is a mark: no keep-alive counts as far.
constexpr unsigned mark_bit = 1 << 23;
constexpr int mark_period = 100;         // milliseconds between two of them
constexpr size_t much_unmarked = 32768;  // bytes; then one comes sooner
constexpr unsigned protocol_version = 512;
constexpr int longest_period = 3600;  // seconds; of a suspension, too
constexpr int least_asked = 1000;     // milliseconds: a peer can't make this end work without pause
constexpr int search_period = 100;    // milliseconds: much may wait, and the application look at each message

// "p2", the command, and 24 bits of argument.
char command_of(const uint8_t* packet) {
    return static_cast<char>(packet[2]);
}
unsigned argument_of(const uint8_t* packet) {
    return static_cast<unsigned>(packet[3] << 16 | packet[4] << 8 | packet[5]);
}
bool carries_period(char command) {
    return command == 'I' || command == 'R';
}

// The mode behind the word that a value is or begins; -1: there is none.
int read_trace_mode(const char* value) {
    static constexpr char modes[] = "`false`no`off`1=0; `true`yes`on`local`2=1; `remote`3=2; `both`full`4=3;";
    const char* found = strstr(modes + 1, value);
    return found && found[-1] == '`' ? atoi(strchr(found, '=') + 1) : -1;
}

// Seconds in the list, milliseconds here. A value that can't be used is reported and leaves `period` as it
// is.
bool read_period(XKVList* params, const char* key, int& period) {
    const XKVPair* pair = XKVListGetPair(params, key);
    if (!pair) {
        conn_debug_line("addp key %s is not specified\n", key);
        return false;
    }
    const char* text = XKVListType(pair) == XKVTypeString ? XKVListStringValue(pair) : nullptr;
    float seconds = static_cast<float>(XKVListIntValue(pair));
    if (text && strchr(text, '.')) {
        const char* end;
        seconds = static_cast<float>(read_float(text, &end));
        if (end == text) {
            conn_error_line("addp: incorrect timeout %s:%s\n", key, text);
            return false;
        }
    }
    if (!(seconds <= longest_period)) {
        conn_error_line("addp: incorrect timeout %s:%s,%d\n", key, text ? text : "empty",
                        static_cast<int>(std::min(seconds, 2e6f) * 1000));
        return false;
    }
    if (seconds < 0) return false;
    period = static_cast<int>(seconds * 1000);
    return true;
}

// Whether the peer's system has left several sendings in a row without an answer. That of a slow reader
// answers.
bool has_vanished(int fd) {
    constexpr int several = 3;
    tcp_info info{};
    socklen_t size = sizeof info;
    return getsockopt(fd, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 && info.tcpi_retransmits >= several;
}

}  // namespace

std::unique_ptr<ConnPort> ConnADDPProtocol::Clone() const {
    auto copy = std::make_unique<ConnADDPProtocol>();
    copy->speaks_first_ = speaks_first_;
    copy->period_ = period_;
    return copy;
}

void ConnADDPProtocol::Configure(XKVList* params) {
    const char* name = params ? XKVListGetStringValue(params, "protocol") : nullptr;
    if (!name) {
        if (traced_here())
            conn_printf(params ? "addp_xconfig: protocol name is not specified\n"
                               : "addp_xconfig: NULL proto params\n");
        return;
    }
    if (same_name(name, "default") || same_name(name, "simple")) {
        restart(0);
        speaks_first_ = false;
        return;
    }
    if (!same_name(name, "addp")) {
        if (traced_here()) conn_printf("addp_xconfig: unknown protocol name %s\n", name);
        return;
    }

    speaks_first_ = true;
    read_period(params, "addp-timeout", period_);
    if (!read_period(params, "addp-remote-timeout", peer_info_)) peer_info_ = period_;
    const bool was_traced = traced_here();
    const char* mode = XKVListGetStringValue(params, "addp-trace");
    comlib_printf(0, "addp-trace %s\n", mode ? mode : "(null)");
    if (mode) trace_mode_ = std::max(read_trace_mode(mode), 0);

    if (GetState() != PORT_STATE_CONNECTED) {
        print_configuration("addp_xconfig");
        return;
    }
    if (was_traced || traced_here()) print_configuration("addp_reconfig");
    restart(period_);
    announce('R');
}

// ---- down ---------------------------------------------------------------------------------------

int ConnADDPProtocol::Connect(const CONN_ADDRINFO& remote, int flags) {
    const int result = ConnPort::Connect(remote, flags);
    if (result == CONN_SUCCESS && !(flags & CONN_ASYNC)) begin();
    return result;
}

int ConnADDPProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    const int result = ConnSimpleProtocol::Send(buffers, count, to);
    if (!marks_ || result != CONN_SUCCESS || !in_use()) return result;
    size_t size = 0;
    for (int i = 0; i < count; ++i) size += buffers[i].size;
    marks_->sent(size);
    if (!mark_timer_.running() || marks_->unmarked() >= much_unmarked) mark();
    return result;
}

int ConnADDPProtocol::Control(int command, void* arg, int size) {
    switch (command) {
        case PROTOCOL_ADDP_CHECK:
            if (!timer_.overdue()) return CONN_SUCCESS;
            timer_.stop();
            [[fallthrough]];
        case PROTOCOL_ADDP_TIMER:
            timer_expired();
            answer_unread_poll();
            return CONN_SUCCESS;
        case PROTOCOL_ADDP_XOFF:
            return holds<int>("int", arg, size) ? XOff(*static_cast<int*>(arg)) : int{CONN_ERROR_ARG};
        case PROTOCOL_ADDP_XON:
            return XOn();
        case PROTOCOL_ADDP_MARK:
            mark_timer_.expired();
            if (marks_ && marks_->unread()) mark();
            return CONN_SUCCESS;
        case PROTOCOL_ADDP_UNREAD: {
            if (!holds<int>("int", arg, size)) return CONN_ERROR_ARG;
            if (!marks_) marks_.emplace();
            int& value = *static_cast<int*>(arg);
            if (value && marks_->unmarked()) mark();
            value = static_cast<int>(marks_->unread());
            return CONN_SUCCESS;
        }
        case PROTOCOL_ADDP_READ_TO_MARK: {
            if (!holds<int>("int", arg, size)) return CONN_ERROR_ARG;
            int& value = *static_cast<int*>(arg);
            stops_at_mark_ = value;
            if (!stops_at_mark_ && holds_input()) {
                release_input();
                return CONN_SUCCESS;
            }
            value = holds_input();
            // It is little that still comes, and in a burst thousands would wait long for their turns.
            if (stops_at_mark_ && mark_answered_) connection().transport().resume_input(FDPort::HELD_BACK);
            return CONN_SUCCESS;
        }
        default:
            return ConnProtocol::Control(command, arg, size);
    }
}

void ConnADDPProtocol::begin() {
    if (!speaks_first_) return;
    if (traced_here()) conn_printf("(addp-init) client side ADDP timeout=%d\n", period_);
    restart(period_);
    announce('I');
}

void ConnADDPProtocol::announce(char command) {
    peer_speaks_ = true;  // else it gives the connection up at this
    send(command, static_cast<unsigned>(peer_info_) | (trace_mode_ & 2 ? trace_request : 0));
}

// To be called last: the connection may be closed when it returns.
void ConnADDPProtocol::send(char command, unsigned argument) {
    const uint8_t packet[control_packet_size] = {'p',
                                                 '2',
                                                 static_cast<uint8_t>(command),
                                                 static_cast<uint8_t>(argument >> 16),
                                                 static_cast<uint8_t>(argument >> 8),
                                                 static_cast<uint8_t>(argument)};
    if (traced_here()) trace(packet, '>');
    const _CBUFFER buffer = {packet, sizeof packet};
    ConnPort::Send(&buffer, 1, nullptr);
}

void ConnADDPProtocol::answer(char command, unsigned argument) {
    if (peer_reads()) send(command, argument);
}

void ConnADDPProtocol::mark() {
    mark_timer_.start(*this, "$mark", PROTOCOL_ADDP_MARK, mark_period);
    mark_ = mark_bit | (mark_ + 1) % mark_bit;
    marks_->marked(mark_);
    send('P', mark_);
}

// Any input will do, so that a poll does. But only when the peer has heard nothing for long: one that has
// left meanwhile answers with a reset, which destroys what its system still holds.
void ConnADDPProtocol::show_life() {
    constexpr int usual = 5000;  // milliseconds, when it has named no period
    const int64_t last = connection().transport().last_taken();
    if (peer_speaks_ && last && lib().now >= last + (period_ ? period_ : usual)) answer('P', ++poll_);
}

// Only a poll, since a peer that has left would answer with a reset. It gets another answer when it is read.
// The network's thread can't tell whether the application lives.
void ConnADDPProtocol::answer_unread_poll() {
    if (!peer_reads() || connection().messages_in_place || lib().on_network_thread()) return;
    const int64_t now = g_clock64();
    if (now < connection().transport().last_taken() + least_asked || now < searched_ + search_period) return;
    searched_ = now;
    if (const unsigned poll = unread_poll(); poll > answered_) send('p', answered_ = poll);
}

int ConnADDPProtocol::XOff(int seconds) {
    if (seconds <= 0) return CONN_ERROR_ARG;
    seconds = std::min(seconds, longest_period);
    restart(seconds * 1000);
    send('X', static_cast<unsigned>(seconds));
    return CONN_SUCCESS;
}

int ConnADDPProtocol::XOn() {
    restart(period_);
    send('X', 0);
    return CONN_SUCCESS;
}

// ---- up -----------------------------------------------------------------------------------------

void ConnADDPProtocol::HandleEvent(int event, const void* data, size_t size, const CONN_ADDRESS* address) {
    if (event == CONN_EVENT_CONNECTED || event == CONN_EVENT_SC_CONNECTED) begin();
    ConnPort::HandleEvent(event, data, size, address);
}

void ConnADDPProtocol::take_input(const void* data, size_t size) {
    polled_ = false;
    if (!suspended_) last_heard_ = g_clock64();  // which counts when the timer expires
    ConnSimpleProtocol::take_input(data, size);
}

void ConnADDPProtocol::HandleControlPacket(std::span<const uint8_t> packet) {
    peer_speaks_ = true;
    const char command = command_of(packet.data());
    unsigned argument = argument_of(packet.data());
    if (carries_period(command)) {
        trace_mode_ = (trace_mode_ & ~1) | (argument & trace_request ? 1 : 0);
        argument &= ~trace_request;
    }
    if (traced_here()) trace(packet.data(), '<');

    const int number = static_cast<int>(argument);
    switch (command) {
        case 'I':
        case 'R': {
            const int before = std::exchange(period_, number ? std::max(number, least_asked) : 0);
            restart(period_);
            if (command == 'I')
                answer('i', static_cast<unsigned>(GetPortHandle()));
            else
                answer('r', static_cast<unsigned>(before));
            break;
        }
        case 'P':
            if (argument & mark_bit)
                mark_came(argument);
            else
                answer('p', answered_ = argument);
            break;
        case 'p':
            if (marks_) marks_->answered(argument);
            break;
        case 'V':
            answer('v', protocol_version);
            break;
        case 'X':
            if (number)
                start_timer(std::min(number, longest_period) * 1000);
            else
                restart(period_);
            suspended_ = number;
            break;
        case 'i':
            peer_info_ = number;
            break;
        default:
            break;  // input like any other
    }
}

// Whoever closes reads no more, whatever still comes. Who reads late is answered less often, but not never:
// after a loss he would send all again.
void ConnADDPProtocol::mark_came(unsigned number) {
    if (GetState() != PORT_STATE_CONNECTED) return;
    if (stops_at_mark_)
        hold_input();
    else if (!peer_reads() && mark_answered_ && lib().now < mark_answered_ + mark_period)
        return;
    mark_answered_ = lib().now;
    send('p', number);
}

// ---- the keep-alive -----------------------------------------------------------------------------

void ConnADDPProtocol::restart(int milliseconds) {
    polled_ = suspended_ = false;
    last_heard_ = 0;
    milliseconds ? start_timer(milliseconds) : timer_.stop();
}

void ConnADDPProtocol::start_timer(int milliseconds) {
    timer_.start(*this, "$addp", PROTOCOL_ADDP_TIMER, milliseconds);
}

void ConnADDPProtocol::timer_expired() {
    timer_.expired();
    if (std::exchange(suspended_, false)) {
        if (traced_here()) conn_printf("(addp-timer) ADDP resumed for %d\n", GetPortHandle());
        if (!period_) return;
    }
    int64_t left = last_heard_ ? period_ - (g_clock64() - last_heard_) : 0;
    if (left <= 0 && (input_waits() || (polled_ && is_behind()))) left = period_;
    if (left > 0) {
        // A poll that waits has to be found before the peer gives up.
        const int64_t soon = (period_ + 1) / 2;
        start_timer(static_cast<int>(std::min(left, soon)));
    } else if (polled_ && may_expect_answer()) {
        static Seldom losses(100);  // strangers can cause them without end
        if (losses.happened())
            comlib_printf(7041, "ADDP: closing %d - timed out (%d msec), remote socket [%d]\n",
                          GetPortHandle(), period_, peer_info_);
        RaiseException(CONN_ERROR_TIMEOUT, 0, nullptr);
    } else {
        if (period_) start_timer(period_);  // XOff() has run the timer without one, too
        poll();
    }
}

void ConnADDPProtocol::poll() {
    polled_ = true;
    before_poll_ = connection().bytes_sent() + connection().transport().output_size();
    confirmed_ = bytes_confirmed();
    confirmed_at_ = confirmed_ < before_poll_ ? g_clock64() : 0;
    send('P', ++poll_);
}

// A peer that has left answers a poll with a reset, which destroys what it had sent before.
bool ConnADDPProtocol::input_waits() const {
    return _ConnScanSocket(GetPortHandle(), READABLE, 0, nullptr) == CONN_SUCCESS;
}

unsigned ConnADDPProtocol::unread_poll() const {
    const int fd = GetPortHandle();
    std::string input(static_cast<size_t>(conn_arrived(fd).unread), '\0');
    const ssize_t size = recv(fd, input.data(), input.size(), MSG_PEEK | MSG_DONTWAIT);
    input.resize(static_cast<size_t>(std::max<ssize_t>(size, 0)));
    if (!connection().is_direct()) {  // over TLS, hardly anything else makes so short a record
        if (!peer_speaks_) return 0;
        const auto comes = [&](char length) {
            return input.find({'\x17', 3, 3, 0, length}) != std::string::npos;
        };
        for (const char protection : {17, 24, 16})  // of TLS 1.3, of 1.2, and there with ChaCha20
            if (comes(control_packet_size + protection)) return answered_ + 1;
        return 0;
    }
    unsigned last = 0;
    FrameParser ahead = parser();
    ByteReader bytes(input.data(), input.size());
    while (const auto frame = ahead.next(bytes)) {
        const uint8_t* const packet = frame->bytes.data();
        if (frame->control && command_of(packet) == 'P' && !(argument_of(packet) & mark_bit))
            last = argument_of(packet);
    }
    return last;
}

// Not when nobody reads it, or when the poll could not be sent. A close has its own time limit.
bool ConnADDPProtocol::may_expect_answer() const {
    return connection().transport().hears() && GetState() != PORT_STATE_CLOSING;
}

uint64_t ConnADDPProtocol::bytes_confirmed() const {
    const uint64_t sent = connection().bytes_sent();
    return sent - std::min<uint64_t>(sent, conn_unacknowledged(GetPortHandle()));
}

// The peer has to read what was sent before the poll first. Its own system may hold much of that, so that it
// has the whole time-out again after the last of it went there.
bool ConnADDPProtocol::is_behind() {
    if (!confirmed_at_ || has_vanished(GetPortHandle())) return false;
    if (const uint64_t now = std::min(bytes_confirmed(), before_poll_); now > confirmed_) {
        confirmed_ = now;
        confirmed_at_ = g_clock64();
    }
    return g_clock64() - confirmed_at_ < conn_get_max_timeout() * int64_t{1000};
}

// ---- traces -------------------------------------------------------------------------------------

void ConnADDPProtocol::trace(const uint8_t* packet, char direction) const {
    const char letter[] = {command_of(packet), 0};
    const unsigned argument = argument_of(packet);
    const bool period = carries_period(letter[0]) || letter[0] == 'r';
    const char* command = letter[0] != 'X' ? letter : argument ? "Xoff" : "Xon";
    const char* unit = period && argument & trace_request ? ",trace"
                       : letter[0] == 'X' && argument     ? " sec"
                                                          : "";
    conn_printf("-A%s[%s%d%s]-%c-%d @%s\n", command, period ? "t/o:" : "",
                static_cast<int>(argument & ~trace_request), unit, direction, GetPortHandle(), time__str());
}

void ConnADDPProtocol::print_configuration(const char* title) const {
    constexpr const char* modes[] = {"off", "local", "remote", "both"};
    const auto text = [](int period) { return period ? std::to_string(period) + " msec" : "OFF"; };
    comlib_printf(0, "(%s) local %s, remote %s, trace %s\n", title, text(period_).c_str(),
                  text(peer_info_).c_str(), modes[trace_mode_]);
}

int addp_xon(int fd) {
    const int result = ConnIoCtl(handle_of(fd), PROTOCOL_ADDP_XON, nullptr, 0);
    if (result < CONN_ERROR_INIT) return 0;
    conn_debug_line("ConnIoCtl((CONN_HANDLE)fd,PROTOCOL_ADDP_XON,0,0)=%d\n", result);
    return -1;
}

int addp_xoff(int fd, int seconds) {
    const int result = ConnIoCtl(handle_of(fd), PROTOCOL_ADDP_XOFF, &seconds, sizeof seconds);
    if (result < CONN_ERROR_INIT) return 0;
    conn_debug_line("ConnIoCtl((CONN_HANDLE)fd,PROTOCOL_ADDP_XOFF,&tout,sizeof(tout))=%d\n", result);
    return -1;
}

void addp_check(int fd) {
    ConnIoCtl(handle_of(fd), PROTOCOL_ADDP_CHECK, nullptr, 0);
}

static int exchange_int(int fd, int command, int value) {
    return ConnIoCtl(handle_of(fd), command, &value, sizeof value) < CONN_ERROR_INIT ? value : 0;
}

int addp_unread(int fd, bool ask) {
    return exchange_int(fd, PROTOCOL_ADDP_UNREAD, ask);
}

bool addp_read_to_mark(int fd, bool stop) {
    return exchange_int(fd, PROTOCOL_ADDP_READ_TO_MARK, stop);
}
