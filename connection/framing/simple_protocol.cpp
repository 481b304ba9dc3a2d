#include "connection/framing/simple_protocol.h"

#include "connection/framing/packets.h"

int ConnSimpleProtocol::Send(const _CBUFFER* buffers, int count, const CONN_ADDRESS* to) {
    if (!buffers) return conn_null_argument("buffer");
    const Packets packets(buffers, count);
    // All in one call, as another message could get between two.
    return packets.count() ? ConnPort::Send(packets.pieces(), packets.count(), to) : int{CONN_ERROR_ARG};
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
