// Cuts the bytes of a stream into messages, without any I/O.
//
// A packet is a 4-byte length and that many bytes. What doesn't fit one packet follows a header packet, which
// announces the whole length, in chunks of a packet each. Where control packets are spoken, they stand
// between any two packets: 6 bytes that begin with "p2" in the place of a length.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "foundation/bytes.h"

namespace quorvane {

constexpr size_t sent_packet_limit = 16380;
constexpr size_t received_packet_limit = 16383;
constexpr size_t received_message_limit = 256 << 20;
constexpr size_t control_packet_size = 6;
constexpr bool begins_control_packet(std::string_view input) {  // and has it whole
    return input.size() >= control_packet_size && input.starts_with("p2");
}
constexpr std::string_view extension_mark = "$PACKET EXTENSION V1.00$";  // then the message's length, 4 bytes

struct Frame {
    bool control;                    // a control packet, else a message
    std::span<const uint8_t> bytes;  // in the input if they lay there in one piece, else in the parser
    const uint8_t* packet;  // begins here and ends with the message; null unless that is all in the input
};

enum class FrameFault {
    none,
    length,          // a packet of impossible length: the peer speaks something else
    control_packet,  // a control packet, and none are spoken here
    chunks,          // an extended message of length 0, or more chunks than it announced
    too_long,        // an extended message that is longer than we take, or than there is memory for
};

// Bytes in a block from malloc, which can be given away. Large blocks grow without being copied.
class HeapBytes {
public:
    HeapBytes() = default;
    ~HeapBytes() { clear(); }
    HeapBytes(const HeapBytes&) = delete;
    HeapBytes& operator=(const HeapBytes&) = delete;

    bool append(std::span<const uint8_t> bytes);  // false: there is no memory, and nothing has changed
    void clear() { free(give_away()); }
    uint8_t* give_away() {  // for the caller to free
        size_ = capacity_ = 0;
        return std::exchange(data_, nullptr);
    }
    size_t size() const { return size_; }
    operator std::span<const uint8_t>() const { return {data_, size_}; }

private:
    uint8_t* data_ = nullptr;
    size_t size_ = 0;
    size_t capacity_ = 0;
};

class FrameParser {
public:
    explicit FrameParser(bool control_packets) : control_packets_(control_packets) {}
    // Goes on from the same byte, for a look at input that isn't to be taken yet. A message that has begun
    // counts from there.
    FrameParser(const FrameParser& other)
        : control_packets_(other.control_packets_),
          head_(other.head_),
          head_size_(other.head_size_),
          packet_left_(other.packet_left_) {}

    // The next whole message or control packet; its bytes hold until the next call. Nothing: all input was
    // taken in and more is needed, or it is at fault, and from then on no input is taken. `leave_start`: a
    // packet of which only the start is there is left in the input, to be given again with its rest.
    std::optional<Frame> next(ByteReader& input, bool leave_start = false);

    void set_longest(size_t message) { longest_ = message; }  // longer ones are a fault
    void drop_input() {                                       // of a connection that has failed
        if (!handed_out_) message_.clear();                   // else the caller still reads it
    }

    // The block that holds the last message, for the caller to free; null when it lies in the input.
    uint8_t* give_away() { return std::exchange(handed_out_, false) ? message_.give_away() : nullptr; }

    // What has arrived of a message or control packet that waits for its rest, in bytes; 0: there is none.
    size_t held_input() const { return holds_input() ? 4 + message_.size() : 0; }

    // For the report of a fault: the length of the message and how much of it has arrived, and the packet's
    // head.
    FrameFault fault() const { return fault_; }
    size_t announced() const { return announced_; }
    size_t collected() const { return message_.size(); }
    std::span<const uint8_t, 4> head() const { return std::span(head_).first<4>(); }

private:
    bool holds_input() const { return head_size_ || packet_left_ || announced_; }
    bool collect_head(ByteReader& input, size_t size);
    void begin_packet();
    void begin_extended_message(std::span<const uint8_t> header_packet);

    const bool control_packets_;
    size_t longest_ = received_message_limit;
    FrameFault fault_ = FrameFault::none;
    std::array<uint8_t, control_packet_size> head_;  // length or control packet, as far as it has arrived
    uint8_t head_size_ = 0;
    bool handed_out_ = false;   // `message_` went to the caller with the last frame
    uint32_t packet_left_ = 0;  // bytes of the present packet that are still to come
    uint32_t announced_ = 0;    // length of the present extended message, else 0
    HeapBytes message_;         // what has arrived of a message that didn't come in one piece
};

}  // namespace quorvane
