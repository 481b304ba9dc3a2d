/*
 * Builds streams from small helpers, feeds them to the parser in pieces of many sizes and compares
 * what comes out. The helper parse plays the reading side: it puts what the parser left unread
 * before the next piece and notes each frame and the final fault. One test expects the same
 * messages however the stream is cut, the other that a fault lets nothing after it through.
 */
#include "connection/framing/frame_parser.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace quorvane;

using namespace std::string_literals;
using std::string;
using testing::ElementsAre;

namespace {

string number(uint32_t value) {
    string bytes(4, 0);
    ByteWriter(bytes.data(), 4).u32(value);
    return bytes;
}
string packet(const string& body) {
    return number(body.size()) + body;
}
// The header packet: a body of 28 bytes, the 24 of the mark and the 4 of the total.
string extension(uint32_t total) {
    return packet(string(extension_mark) + number(total));
}

// What the parser makes of a stream that arrives in pieces of a given size; control packets begin with '!'.
// `leave_start`: the start of a packet is kept for it, and messages that come as one packet are seen as such.
struct Outcome {
    std::vector<string> frames;
    FrameFault fault;
};
Outcome parse(const string& stream, size_t piece, bool control_packets = true, bool leave_start = false) {
    FrameParser parser(control_packets);
    Outcome outcome;
    string kept;
    for (size_t at = 0; at < stream.size(); at += piece) {
        const string input = kept + stream.substr(at, piece);  // a buffer of its own: reading past it is seen
        ByteReader reader(input.data(), input.size());
        while (auto frame = parser.next(reader, leave_start)) {
            const string bytes(frame->bytes.begin(), frame->bytes.end());
            outcome.frames.push_back((frame->control ? "!" : "") + bytes);
            if (frame->packet) {
                // The pointer must reach back to the packet's length, so that length and message
                // can be passed on as one block.
                EXPECT_EQ(string(frame->packet, &*frame->bytes.end()), packet(bytes));
            }
        }
        kept = input.substr(input.size() - reader.left());
        // Without leave_start the parser has to take everything in, unless a fault has stopped it.
        EXPECT_TRUE(leave_start || kept.empty() || parser.fault() != FrameFault::none);
    }
    outcome.fault = parser.fault();
    return outcome;
}

}  // namespace

TEST(FrameParser, FindsMessagesAndControlPacketsHoweverTheInputIsCut) {
    const string large(received_packet_limit, 'L');
    // The empty packet at the start gives no message, and the one among the chunks adds nothing: 2
    // + 0 + 5 bytes make the 7 announced. A control packet between chunks comes out before the
    // message it interrupts.
    const string stream = packet("one") + packet("") + "p2P\0\0\1"s + packet(large) + extension(7) +
                          packet("ex") + "p2p\0\0\1"s + packet("") + packet("tende") + packet("end");
    // Pieces of 1 cut every head and 28 is the length of a header's body, while 1 << 20 holds the
    // stream in one read.
    for (size_t piece : {1, 2, 3, 5, 28, 4096, 1 << 20})
        for (const bool leave_start : {false, true}) {
            const Outcome outcome = parse(stream, piece, true, leave_start);
            EXPECT_THAT(outcome.frames,
                        ElementsAre("one", "!p2P\0\0\1"s, large, "!p2p\0\0\1"s, "extende", "end"))
                << "in pieces of " << piece;
            EXPECT_EQ(outcome.fault, FrameFault::none);
        }
}

TEST(FrameParser, RefusesForGoodWhatIsNoFraming) {
    const struct {
        string stream;
        FrameFault fault;
    } cases[] = {
        {number(received_packet_limit + 1), FrameFault::length},
        {number(0xffffffff), FrameFault::length},
        {"p2P\0\0\1"s, FrameFault::control_packet},
        {extension(0), FrameFault::chunks},
        {extension(3) + packet("four"), FrameFault::chunks},
        {extension(received_message_limit + 1), FrameFault::too_long},
    };
    for (const auto& c : cases) {
        // The good packet behind the fault must not appear, though it is well formed.
        const Outcome outcome = parse(packet("before") + c.stream + packet("after"), 1, false);
        EXPECT_THAT(outcome.frames, ElementsAre("before"));
        EXPECT_EQ(outcome.fault, c.fault);
    }
}
