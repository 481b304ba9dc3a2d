// However a stream is cut into reads, the same messages come out of it.
#include "connection/framing/frame_parser.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

using namespace quorvane;

namespace {

// Whether a frame was a control packet isn't kept; its bytes and the final fault are compared.
struct Outcome {
    std::vector<std::vector<uint8_t>> frames;
    FrameFault fault;
    bool operator==(const Outcome&) const = default;
};

// Feeds the stream in reads of `piece` bytes, which must not be 0 or the loop would not advance.
Outcome parse(std::span<const uint8_t> stream, size_t piece, bool control_packets, bool leave_start) {
    FrameParser parser(control_packets);
    Outcome outcome;
    std::vector<uint8_t> kept;
    while (!stream.empty()) {
        const auto next = stream.first(std::min(piece, stream.size()));
        std::vector<uint8_t> input;  // reading past it is seen
        input.reserve(kept.size() + next.size());
        input.insert(input.end(), kept.begin(), kept.end());
        input.insert(input.end(), next.begin(), next.end());
        ByteReader reader(input.data(), input.size());
        while (const auto frame = parser.next(reader, leave_start))
            outcome.frames.emplace_back(frame->bytes.begin(), frame->bytes.end());
        // What the parser left unread goes in front of the next read, as leave_start demands of
        // its caller.
        kept.assign(input.end() - static_cast<ptrdiff_t>(reader.left()), input.end());
        stream = stream.subspan(next.size());
    }
    outcome.fault = parser.fault();
    return outcome;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    const std::span stream(data + 2, size - 2);
    // Two bytes steer the run: 3 and 4 mean control packets, starts left in the input, and pieces
    // of 5 bytes.
    const bool control_packets = data[0] & 1, leave_start = data[0] & 2;
    // The reference is one read: `size` is 2 more than the stream has, so the first piece holds it
    // whole.
    if (parse(stream, size, control_packets, false) !=
        parse(stream, 1 + data[1], control_packets, leave_start))
        abort();
    return 0;
}
