#include "connection/framing/simple_protocol.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int most_buffers = 8;

using Length = std::array<uint8_t, 4>;
Length on_the_wire(size_t length) {
    Length bytes;
    ByteWriter(bytes.data(), bytes.size()).u32(static_cast<uint32_t>(length));
    return bytes;
}

}  // namespace

int ConnSimpleProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    if (!buffers) return conn_null_argument("buffer");
    if (count > most_buffers) return CONN_ERROR_ARG;
    size_t total = 0;
    for (int i = 0; i < count; i++) total += buffers[i].size;
    if (total > sent_packet_limit) return send_extended(buffers, count, total, to);

    const Length length = on_the_wire(total);
    _CBUFFER pieces[1 + most_buffers] = {{length.data(), length.size()}};
    std::copy_n(buffers, count, pieces + 1);
    return ConnPort::Send(pieces, 1 + count, to);
}

// All in one call, as another message could get between two.
int ConnSimpleProtocol::send_extended(const _CBUFFER* buffers, int count, size_t total,
                                      const CONN_ADDRESS* to) {
    if (total > UINT32_MAX) return CONN_ERROR_ARG;
    std::vector<Length> lengths;
    lengths.reserve(total / sent_packet_limit + static_cast<size_t>(count) + 2);  // the pieces point into it
    std::vector<_CBUFFER> pieces;
    pieces.reserve(2 * lengths.capacity() + 1);
    const auto add_length = [&](size_t length) {
        const Length& added = lengths.emplace_back(on_the_wire(length));
        pieces.push_back({added.data(), added.size()});
    };

    add_length(extension_mark.size() + sizeof(Length));
    pieces.push_back({extension_mark.data(), extension_mark.size()});
    add_length(total);
    for (int i = 0; i < count; i++) {
        const auto* data = static_cast<const uint8_t*>(buffers[i].data);
        for (size_t left = buffers[i].size, size; left; left -= size, data += size) {
            size = std::min(left, sent_packet_limit);
            add_length(size);
            pieces.push_back({data, size});
        }
    }
    return ConnPort::Send(pieces.data(), static_cast<int>(pieces.size()), to);
}

int ConnSimpleProtocol::HandleInput(const void* data, size_t size, const CONN_ADDRESS*) {
    if (parser_.fault() != FrameFault::none) return CONN_ERROR_PROTOCOL;
    ByteReader input(data, size);
    while (const auto frame = parser_.next(input)) {
        if (!frame->control) {
            if (uint8_t* block = parser_.give_away())
                AddRequest(block, frame->bytes.size());
            else
                AddMessage(frame->bytes.data(), frame->bytes.size());
            continue;
        }
        HandleControlPacket(frame->bytes);
        if (!in_use()) return CONN_PORT_GONE;
    }
    // What came before the fault was good.
    const int result = DispatchRequests();
    return parser_.fault() == FrameFault::none ? result : report_fault();
}

int ConnSimpleProtocol::report_fault() {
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
            RaiseException(CONN_ERROR_MEMORY, 0, nullptr);
            return CONN_ERROR_MEMORY;
        default:
            conn_error_line("conn:sp: wrong protocol\n");
            if (conn_trace_flags & CONN_TRACE_ERROR)
                conn_dump("header", head.data(), static_cast<int>(head.size()));
    }
    RaiseException(CONN_ERROR_PROTOCOL, 0, nullptr);
    return CONN_ERROR_PROTOCOL;
}
