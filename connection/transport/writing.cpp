// Output for many connections at once, the order in which connections are written, and what becomes of those
// that keep too much of the memory of all.
#include <algorithm>
#include <cerrno>

#include "connection/core/engine.h"
#include "connection/framing/frame_parser.h"
#include "connection/framing/packets.h"
#include "connection/handles.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

// `make_packets` gives the piece that those want who speak plain packets, and is called once at most;
// `send_messages` serves all others.
template <class Packets, class Each>
int ConnLib::write_all(CONN_HANDLE* const* handles, int count, Packets make_packets, Each send_messages) {
    OutputPiece piece{};
    int64_t added = 0;
    int result = CONN_SUCCESS;
    const auto note = [&](int sent) {
        if (result == CONN_SUCCESS && sent >= CONN_ERROR_INIT) result = sent;
    };
    std::vector<std::shared_ptr<ConnectionPort>> full;  // beyond their high-water marks
    for (int i = 0; i < count; ++i) {
        const Slot* found = slot(number_of(handles[i]));
        if (!found || !found->port) {
            note(CONN_ERROR_HANDLE);
            continue;
        }
        ConnectionPort& to = *found->port;
        if (!to.protocol() || !to.protocol()->sends_plain_packets()) {
            const Visit port(found->port);
            note(send_messages(*port));
            continue;
        }
        if (!piece.block) piece = make_packets();
        const bool direct = to.is_direct() || to.transport().protects();
        const auto taken = direct ? to.transport().take_piece(piece) : FDPort::Taken::No;
        if (taken == FDPort::Taken::BeyondHighWater) full.push_back(found->port);
        if (taken != FDPort::Taken::No) {
            added += static_cast<int64_t>(piece.size());
            continue;
        }
        const Visit port(found->port);
        const _CBUFFER packets{piece.data(), piece.size()};
        note(port->protocol()->ConnPort::Send(&packets, 1, nullptr));  // to the layer below it
    }
    if (piece.block) output_blocks.release(piece);
    OutputQueue::total.fetch_add(added, std::memory_order_relaxed);
    for (auto& each : full) {
        const Visit port(std::move(each));
        if (!port->closed()) port->transport().tell_high_water();
    }
    return result;
}

int ConnLib::WriteAll(CONN_HANDLE* const* handles, int count, const void* data, size_t size) {
    const _CBUFFER message{data, size};
    const Packets packets(&message, 1);
    if (!packets.count()) return CONN_ERROR_ARG;
    return write_all(
        handles, count, [&] { return output_blocks.add(packets.pieces(), packets.count(), now); },
        [&](ConnectionPort& port) { return port.Send(&message, 1, nullptr); });
}

int ConnLib::WritePackets(CONN_HANDLE* const* handles, int count, const char* begin, const char* end) {
    const auto size = static_cast<size_t>(end - begin);
    const auto make_packets = [&] {
        if (const OutputPiece* input = readings.holder_of(begin, end)) {
            OutputPiece piece = *input;
            piece.begin += static_cast<size_t>(begin - piece.data());
            piece.end = piece.begin + size;
            OutputBlocks::hold(piece);
            return piece;
        }
        const _CBUFFER packets{begin, size};
        return output_blocks.add(&packets, 1, now);
    };
    const auto send_messages = [&](ConnectionPort& port) {
        FrameParser parser(false);
        ByteReader packets(begin, size);
        int result = CONN_SUCCESS;
        while (const auto frame = parser.next(packets)) {
            const _CBUFFER message{frame->bytes.data(), frame->bytes.size()};
            result = std::max(result, port.Send(&message, 1, nullptr));
        }
        return result;
    };
    return write_all(handles, count, make_packets, send_messages);
}

// ---- what is to be written ----------------------------------------------------------------------

void ConnLib::has_output(const FDPort& port) {
    outputs_.push_back(id_of(port.fd()));
    wake();
}

// Whoever gets little doesn't wait for those that get much. What callbacks add waits for the next time.
void ConnLib::write_outputs() {
    constexpr size_t much = 16 * 1024;
    for (size_t left = outputs_.size(); left && !outputs_.empty(); --left) {
        const DescriptorId id = outputs_.front();
        outputs_.pop_front();
        const Visit port = find(id);
        if (port && port->transport().output_size() >= much)
            large_outputs_.push_back(id);
        else if (port)
            port->transport().write_output();
    }
    for (size_t left = large_outputs_.size(); left && !large_outputs_.empty(); --left) {
        const Visit port = find(large_outputs_.front());
        large_outputs_.pop_front();
        if (port) port->transport().write_output();
    }
}

// ---- the memory of all --------------------------------------------------------------------------

// Without a brake, nobody waits for it. Long messages that have arrived in part become output soon.
Room ConnLib::room() const {
    return limits.brake ? Room{limits.output, output_blocks.size() + held_input} : Room{};
}

void ConnLib::resume_senders() {
    for (const DescriptorId each : brake.begin_pass(now, room(), slow_readers.is_one_waited_for())) {
        const Visit port = find(each);
        if (!port) continue;
        if (brake.is_in_turns()) port->transport().give_turn();
        port->transport().resume_input(FDPort::HELD_BACK);
    }
}

// Only the end of those who have waited longest gives memory back: the newer blocks are held by all. When
// there are many of them, the others get their turn in between.
void ConnLib::keep_limits() {
    constexpr int most = 8;
    const auto unsent = [](ConnectionPort& port) {
        return port.transport().output_size() ? port.transport().oldest_output() : INT64_MAX;
    };
    const auto unfinished = [](ConnectionPort& port) {
        return port.protocol() ? port.protocol()->held_since() : INT64_MAX;
    };
    for (int i = 0; i < most; ++i) {
        const auto slow = slow_readers.who_goes(room(), brake.clock(), [this] { return readers(); });
        if (!slow) break;
        fail(*find(*slow), CONN_ERROR_TOO_SLOW, 0);
    }
    for (int i = 0; i < most && output_blocks.size() > limits.output; ++i)
        if (!fail_oldest(unsent, CONN_ERROR_TOO_SLOW, 0)) break;
    for (int i = 0; i < most && held_input > limits.unfinished; ++i)
        if (!fail_oldest(unfinished, CONN_ERROR_MEMORY, ENOBUFS)) break;
}

std::vector<Reader> ConnLib::readers() const {
    std::vector<Reader> all;
    for (const Slot& each : table_) {
        if (!each.port) continue;
        const FDPort& transport = each.port->transport();
        const int64_t waits =
            transport.output_size() ? std::max<int64_t>(now - transport.oldest_output(), 1) : 0;
        const uint64_t pace = transport.taken().best(brake.clock());
        if ((waits || pace) && transport.GetState() != PORT_STATE_ERROR)
            all.push_back({{each.port->handle, each.generation}, pace, waits});
    }
    return all;
}

bool ConnLib::fail_oldest(int64_t (*since)(ConnectionPort&), int result, int error) {
    std::shared_ptr<ConnectionPort> oldest;
    int64_t time = INT64_MAX;
    for (const Slot& each : table_) {
        if (!each.port || each.port->transport().GetState() == PORT_STATE_ERROR) continue;
        if (const int64_t began = since(*each.port); began < time) {
            time = began;
            oldest = each.port;
        }
    }
    if (!oldest) return false;
    fail(*Visit(std::move(oldest)), result, error);
    return true;
}

void ConnLib::fail(ConnectionPort& port, int result, int error) {
    port.RaiseException(result, error, nullptr);
    // At once, also when the application doesn't close it or somebody is inside.
    port.transport().drop_output();
    if (port.protocol()) port.protocol()->drop_input();
}

}  // namespace quorvane
