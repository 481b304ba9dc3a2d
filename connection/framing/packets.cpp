/*
 * Lays a message out as a list of buffers for sending, without copying its bytes. Up to 16380
 * bytes need one length in front of the caller's buffers. A longer message gets a header packet
 * with the total, then chunks that each have their own length. If the message can't be laid out,
 * both lists stay empty and count() gives 0.
 */
#include "connection/framing/packets.h"

#include <algorithm>

#include "connection/framing/frame_parser.h"

namespace quorvane {

static std::array<uint8_t, 4> on_the_wire(size_t length) {
    std::array<uint8_t, 4> bytes;
    ByteWriter(bytes.data(), bytes.size()).u32(static_cast<uint32_t>(length));
    return bytes;
}

Packets::Packets(const _CBUFFER* buffers, int count) {
    size_t total = 0;
    for (int i = 0; i < count; i++) total += buffers[i].size;
    if (total > UINT32_MAX || count > most_buffers) return;
    if (total <= sent_packet_limit) {
        length_ = on_the_wire(total);
        few_[0] = {length_.data(), length_.size()};
        std::copy_n(buffers, count, &few_[1]);
        few_count_ = 1 + count;
        return;
    }

    // Growing would move the lengths. One buffer of 16381 bytes reserves 1 + 1 + 2 = 4 and uses
    // them: 28, the total, 16380 and 1.
    lengths_.reserve(total / sent_packet_limit + static_cast<size_t>(count) + 2);  // the pieces point into it
    many_.reserve(2 * lengths_.capacity() + 1);
    const auto add_length = [this](size_t length) {
        const Length& added = lengths_.emplace_back(on_the_wire(length));
        many_.push_back({added.data(), added.size()});
    };
    add_length(extension_mark.size() + sizeof(Length));
    many_.push_back({extension_mark.data(), extension_mark.size()});
    add_length(total);
    for (int i = 0; i < count; i++) {
        const auto* data = static_cast<const uint8_t*>(buffers[i].data);
        // A chunk doesn't reach across buffers, and an empty buffer gives none.
        for (size_t left = buffers[i].size, size; left; left -= size, data += size) {
            size = std::min(left, sent_packet_limit);
            add_length(size);
            many_.push_back({data, size});
        }
    }
}

}  // namespace quorvane
