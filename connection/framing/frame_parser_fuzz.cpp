// However a stream is cut into reads, the same messages come out of it.
#include "connection/framing/frame_parser.h"

#include <cstdlib>
#include <vector>

namespace {

struct Outcome {
    std::vector<std::vector<uint8_t>> frames;
    FrameFault fault;
    bool operator==(const Outcome&) const = default;
};

Outcome parse(std::span<const uint8_t> stream, size_t piece, bool control_packets) {
    FrameParser parser(control_packets);
    Outcome outcome;
    while (!stream.empty()) {
        const auto next = stream.first(std::min(piece, stream.size()));
        const std::vector<uint8_t> input(next.begin(), next.end());  // reading past it is seen
        ByteReader reader(input.data(), input.size());
        while (const auto frame = parser.next(reader))
            outcome.frames.emplace_back(frame->bytes.begin(), frame->bytes.end());
        stream = stream.subspan(next.size());
    }
    outcome.fault = parser.fault();
    return outcome;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    const std::span stream(data + 2, size - 2);
    const bool control_packets = data[0] & 1;
    if (parse(stream, size, control_packets) != parse(stream, 1 + data[1], control_packets)) abort();
    return 0;
}
