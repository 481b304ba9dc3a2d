/*
 * Cuts a byte stream into messages and control packets, copying as little as it can. A packet that
 * lies whole in the input is returned from there; what arrives in parts goes through collect_head
 * and begin_packet and gathers in message_. A header packet makes begin_extended_message note the
 * announced length, and the chunks after it are joined until that many bytes are there. A fault
 * ends the loop for good, since its condition tests fault_ before more input is taken.
 */
#include "connection/framing/frame_parser.h"

#include <algorithm>
#include <cstring>

namespace quorvane {

std::optional<Frame> FrameParser::next(ByteReader& input, bool leave_start) {
    if (handed_out_) {  // written only then, as the reads of its neighbours would wait for it
        handed_out_ = false;
        message_.clear();
    }
    while (fault_ == FrameFault::none && input.left()) {
        if (!holds_input()) {  // nearly every message is one packet, and lies whole in the input
            ByteReader ahead = input;
            const size_t length = ahead.u32();
            // A length above the limit doesn't count as cut, as waiting can't mend it. Control
            // packets look like such lengths too, so these go on to the byte-wise path even with
            // leave_start.
            const bool cut = ahead.failed() || (length <= received_packet_limit && length > ahead.left());
            if (cut && leave_start) break;
            // Empty packets and those of 28 bytes, which may be extension headers, take the longer
            // path below.
            if (!cut && length && length <= received_packet_limit && length != extension_mark.size() + 4) {
                const uint8_t* packet = input.take(4 + length);
                return Frame{false, {packet + 4, length}, packet};
            }
        }
        if (!packet_left_) {
            if (!collect_head(input, 4)) break;
            if (control_packets_ && head_[0] == 'p' && head_[1] == '2') {
                if (!collect_head(input, control_packet_size)) break;
                head_size_ = 0;
                return Frame{true, head_, nullptr};
            }
            begin_packet();
            continue;
        }

        const size_t size = std::min<size_t>(packet_left_, input.left());
        std::span<const uint8_t> bytes(input.take(size), size);
        packet_left_ -= size;
        // A packet whose head came earlier but whose body is whole here skips the copy, and its
        // bytes stay in the input.
        if (packet_left_ || announced_ || message_.size()) {
            if (!message_.append(bytes)) {
                fault_ = FrameFault::too_long;
                break;
            }
            if (packet_left_ || message_.size() < announced_) continue;
            bytes = message_;
            handed_out_ = true;
        }

        const bool extended = std::exchange(announced_, 0);
        // Only a packet of its own can be a header: an extended message that happens to hold the
        // same 28 bytes is handed out as a message.
        if (!extended && bytes.size() == extension_mark.size() + 4 &&
            std::equal(extension_mark.begin(), extension_mark.end(), bytes.begin())) {
            begin_extended_message(bytes);
            continue;
        }
        return Frame{false, bytes, nullptr};
    }
    return {};
}

// A head may arrive byte by byte. False: the input has ended within it.
bool FrameParser::collect_head(ByteReader& input, size_t size) {
    while (head_size_ < size) {
        if (!input.left()) return false;
        head_[head_size_++] = input.u8();
    }
    return true;
}

void FrameParser::begin_packet() {
    const uint32_t length = ByteReader(head_.data(), 4).u32();
    if (length > received_packet_limit) {
        fault_ = head_[0] == 'p' && head_[1] == '2' ? FrameFault::control_packet : FrameFault::length;
    } else if (announced_ && length > announced_ - message_.size()) {
        // With 3 bytes announced and none collected, a chunk of 4 would run over.
        fault_ = FrameFault::chunks;
    } else {
        head_size_ = 0;
        packet_left_ = length;
    }
}

void FrameParser::begin_extended_message(std::span<const uint8_t> header_packet) {
    ByteReader header(header_packet.data(), header_packet.size());
    header.take(extension_mark.size());
    announced_ = header.u32();
    if (announced_ == 0) fault_ = FrameFault::chunks;
    if (announced_ > longest_) fault_ = FrameFault::too_long;
    // Only now, as the header packet just read may itself lie in message_.
    message_.clear();
    handed_out_ = false;
}

// Room grows with what has arrived, never with what was announced.
bool HeapBytes::append(std::span<const uint8_t> bytes) {
    if (size_ + bytes.size() > capacity_) {
        // Doubling keeps the reallocations few: 16000 bytes that get 4000 more move to room for
        // 32000, not 20000.
        const size_t room = std::max(size_ + bytes.size(), 2 * capacity_);
        void* grown = realloc(data_, room);
        if (!grown) return false;
        data_ = static_cast<uint8_t*>(grown);
        capacity_ = room;
    }
    // If realloc failed, the old block and its sizes still stand.
    memcpy(data_ + size_, bytes.data(), bytes.size());
    size_ += bytes.size();
    return true;
}

}  // namespace quorvane
