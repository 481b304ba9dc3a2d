/*
 * Cuts a byte stream into messages with a FrameParser, and sends buffers as packets. Input goes
 * one of two ways: queue_messages turns frames into requests and dispatches them, while
 * show_messages lets the application pull them through a Messages object. Both give control
 * packets to take_control_packet, whose handler may hold the input; what follows then gathers in
 * held_ until release_input feeds it back in. Handlers may also end the use of this layer, so
 * in_use() is asked again after they have run.
 */
#include "connection/framing/simple_protocol.h"

#include <cerrno>

#include "connection/core/engine.h"
#include "connection/events/requests.h"
#include "connection/framing/packets.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

int ConnSimpleProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    if (!buffers) return conn_null_argument("buffer");
    const Packets packets(buffers, count);
    // All in one call, as another message could get between two.
    return packets.count() ? ConnPort::Send(packets.pieces(), packets.count(), to) : int{CONN_ERROR_ARG};
}

void ConnSimpleProtocol::take_input(const void* data, size_t size) {
    // Input after a fault is ignored, so that one fault isn't reported again with each arrival.
    if (parser_.fault() != FrameFault::none) return;
    // New bytes go behind those already held, which keeps the order of the stream.
    if (held_) {
        held_->append(static_cast<const char*>(data), size);
        return;
    }
    parser_.set_longest(lib().limits.message);
    ByteReader input(data, size);
    connection().messages_in_place ? show_messages(input) : queue_messages(input);
    if (!in_use()) return;
    if (parser_.fault() != FrameFault::none) return report_fault();
    // What the parser left unread goes back to the transport, while put_back_ keeps it counted in
    // held_input(). The assignment is needed for 0 as well, since it clears the count of the round
    // before.
    put_back_ = input.left();
    if (put_back_) connection().transport().put_back(input.take(put_back_), put_back_);
}

void ConnSimpleProtocol::take_control_packet(std::span<const uint8_t> packet, ByteReader& rest) {
    HandleControlPacket(packet);
    if (!held_) return;
    // All that stands behind the packet moves into held_. That leaves `rest` empty, so the
    // caller's loop gets no more bytes to parse and take_input has none to put back.
    const size_t left = rest.left();
    held_->assign(reinterpret_cast<const char*>(rest.take(left)), left);
}

void ConnSimpleProtocol::hold_input() {
    // An empty string already counts as holding; the bytes themselves come from
    // take_control_packet and later arrivals.
    held_.emplace();
    connection().transport().pause_input(FDPort::AT_MARK);
}

void ConnSimpleProtocol::release_input() {
    // Only to be called while input is held, as the optional is read unchecked. It is emptied
    // first: with held_ still set, take_input would store these bytes again and not parse them.
    const std::string input = *std::exchange(held_, std::nullopt);
    const Reading here(connection().transport());
    connection().transport().resume_input(FDPort::AT_MARK);
    if (!input.empty()) HandleInput(input.data(), input.size(), nullptr);
}

void ConnSimpleProtocol::queue_messages(ByteReader& input) {
    while (const auto frame = parser_.next(input)) {
        if (!frame->control) {
            count_held_input(0);
            const size_t size = frame->bytes.size();
            const int fd = connection().handle;
            // A block from the parser goes to adopt_request; without one, make_request gets the
            // frame's bytes. The size is read before the block is given away.
            uint8_t* const block = parser_.give_away();
            connection().queue_message(block ? adopt_request(block, size, fd)
                                             : make_request(frame->bytes.data(), size, fd));
            continue;
        }
        take_control_packet(frame->bytes, input);
        if (!in_use()) return;
    }
    connection().dispatch_messages();  // what came before a fault was good
}

// ---- messages where they stand ------------------------------------------------------------------

class ConnSimpleProtocol::Messages final : public ConnMessages {
public:
    Messages(ConnSimpleProtocol& protocol, ByteReader& input)
        : protocol_(protocol), input_(input), from_system_(protocol.connection().is_direct()) {}

    // Whether there is one at all. It stays the next.
    bool begin() { return has_first_ = find(first_); }

    // Goes on to the next one, past control packets.
    bool find(ConnMessage& message) {
        // Asked on each pass, as a control packet or the application may have ended the use since
        // the last message. The message that begin() found is handed out once, before the parser
        // is asked for another.
        while (protocol_.in_use()) {
            if (std::exchange(has_first_, false)) {
                message = first_;
                return true;
            }
            const auto frame = protocol_.parser_.next(input_, from_system_);
            if (!frame) break;
            if (frame->control) {
                protocol_.take_control_packet(frame->bytes, input_);
                continue;
            }
            protocol_.count_held_input(0);
            message = {reinterpret_cast<const char*>(frame->bytes.data()), frame->bytes.size(),
                       reinterpret_cast<const char*>(frame->packet)};
            return true;
        }
        return false;
    }

    // Counts only what the application takes; the loop in show_messages calls find and so counts
    // nothing.
    bool next(ConnMessage& message) override {
        if (!find(message)) return false;
        protocol_.connection().count_received(message.size);
        return true;
    }

private:
    ConnSimpleProtocol& protocol_;
    ByteReader& input_;
    const bool from_system_;  // not from a layer between, which could not put the start of a packet back
    ConnMessage first_{};
    bool has_first_ = false;
};

void ConnSimpleProtocol::show_messages(ByteReader& input) {
    Messages messages(*this, input);
    // No event comes for input that holds just a part of a message or control packets alone.
    if (messages.begin()) HandleEvent(CONN_EVENT_MESSAGES, &messages, 0, nullptr);
    // Reads on past what the handler left, so that control packets further back are still handled.
    // If it took 1 of 3 messages, the other 2 are dropped here.
    for (ConnMessage left_over; messages.find(left_over);) {
    }
}

// ---- what can go wrong --------------------------------------------------------------------------

void ConnSimpleProtocol::drop_input() {
    parser_.drop_input();
    ConnProtocol::drop_input();
}

void ConnSimpleProtocol::report_fault() {
    const auto head = parser_.head();
    switch (parser_.fault()) {
        case FrameFault::control_packet:
            conn_error_line("conn:sp: wrong protocol configured, addp detected\n");
            break;
        case FrameFault::chunks:
            conn_error_line("conn:sp: detected malformed message.  bodySize = %u, bodyPtr = %d, size = %d\n",
                            static_cast<unsigned>(parser_.announced()), static_cast<int>(parser_.collected()),
                            static_cast<int>(ByteReader(head.data(), head.size()).u32()));
            break;
        case FrameFault::too_long:
            conn_error_line("conn:sp: no room for a message of %u bytes\n",
                            static_cast<unsigned>(parser_.announced()));
            // Leaves at once with its own error and errno; the other faults go on to the protocol
            // error at the end.
            return RaiseException(CONN_ERROR_MEMORY, EMSGSIZE, nullptr);
        default:
            conn_error_line("conn:sp: wrong protocol\n");
            if (conn_trace_flags & CONN_TRACE_ERROR)
                conn_dump("header", head.data(), static_cast<int>(head.size()));
    }
    RaiseException(CONN_ERROR_PROTOCOL, 0, nullptr);
}

}  // namespace quorvane
