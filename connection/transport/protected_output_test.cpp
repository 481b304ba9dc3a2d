// Output that is protected only when there is room for it, with a stand-in for TLS that puts a mark before
// each block.
#include "connection/core/engine.h"
#include "connection/testing/application.h"
#include "connection/transport/fd_port.h"

using namespace quorvane;

namespace {

// Plain output stays queued until a pass of the event loop finds nothing left of what was
// protected before. Only then does the transport call back into the fixture, which puts its mark
// before the block and hands both to Send. The tests thus queue first, poll afterwards, and
// compare what the peer reads or how the connection ends. Setting last_block and refuse makes one
// of these callbacks fail or close the connection.
constexpr char mark = '#';

class ProtectedOutput : public testing::Test, protected Application, protected Protector {
protected:
    void SetUp() override {
        ASSERT_EQ(ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
        peer = peer_of_server(CONN_PROTO_SIMPLE);
    }
    void TearDown() override { EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS); }

    FDPort& transport() const { return ConnLibInstance()->find(accepted)->transport(); }
    void write(const std::string& text) {
        EXPECT_EQ(ConnWriteAll(&accepted, 1, text.data(), text.size()), CONN_SUCCESS);
    }
    int protect(const void* bytes, size_t size) override {
        // Counts from 0 and includes the refused call: with last_block 2 the third call is refused
        // and blocks ends at 3.
        if (blocks++ == last_block) return refuse();
        longest = std::max(longest, size);
        const _CBUFFER record[] = {{&mark, 1}, {bytes, size}};
        return transport().Send(record, 2, nullptr);
    }
    // All that the peer gets, without the marks.
    std::string read_to_the_end() const {
        std::string all;
        EXPECT_TRUE(poll_until([&] {
            for (std::string part; !(part = peer->read_text(1'000'000)).empty();) all += part;
            return peer->at_end();
        }));
        // Blocks are cut without regard to messages, so marks can stand anywhere; this works only
        // while no test sends the mark as text.
        std::erase(all, mark);
        return all;
    }

    std::unique_ptr<Peer> peer;
    size_t blocks = 0, longest = 0, last_block = SIZE_MAX;
    // Has to be set before last_block can be reached, since calling an empty function throws.
    std::function<int()> refuse;
};

std::string framed(const std::string& text) {
    const auto size = htonl(static_cast<uint32_t>(text.size()));
    return std::string(reinterpret_cast<const char*>(&size), sizeof size) + text;
}

}  // namespace

TEST_F(ProtectedOutput, LeavesInOrderAndBeforeAClose) {
    const std::string much(300'000, 'x');
    // Queued before there is a protector, so it leaves as it is and ahead of all blocks.
    write("clear");
    transport().protect_with(*this);
    int high = 1'000'000;
    // Passed in the fourth round: 9 + 3 * 300,018 = 900,063 bytes wait before it. Moving bytes
    // from one queue to the other must not tell it again.
    ASSERT_EQ(ConnIoCtl(accepted, PORT_SET_HIGH_WATER, &high, sizeof high), CONN_SUCCESS);
    std::string expected = framed("clear");
    for (int i = 0; i < 100; ++i) {
        const _CBUFFER buffers[] = {{"single ", 7}, {much.data(), much.size()}};
        write("to many");
        EXPECT_EQ(transport().send_plain(buffers, 2), CONN_SUCCESS);
        expected += framed("to many") + "single " + much;
    }
    EXPECT_EQ(blocks, 0u) << "before there is room";
    EXPECT_EQ(transport().output_size(), expected.size());
    poll_until([] { return false; }, 5);
    EXPECT_GT(transport().output_size(), expected.size() / 2) << "the peer reads nothing yet";
    EXPECT_EQ(ConnClose(accepted, 2), CONN_PENDING);
    const _CBUFFER own{&mark, 1};
    // Accepted although the connection is closing, because it has a protector. The mark is erased
    // with the others, so the expected text stays the same.
    EXPECT_EQ(transport().Send(&own, 1, nullptr), CONN_SUCCESS) << "a record of the protector itself";
    EXPECT_TRUE(read_to_the_end() == expected);
    EXPECT_LE(longest, size_t{65536});
    EXPECT_EQ(conn_output_queue_total_length(), 0u);
    const auto& events = heard[accepted].events;
    EXPECT_EQ(std::count(events.begin(), events.end(), CONN_EVENT_HIGH_WATER), 1);
}

TEST_F(ProtectedOutput, ARefusedBlockEndsTheConnection) {
    // An exception for lack of memory has to end like a returned error: both are told as
    // CONN_ERROR_SECURITY.
    const std::function<int()> refusals[] = {[] { return int{CONN_ERROR_SECURITY}; },
                                             []() -> int { throw std::bad_alloc(); }};
    for (const auto& each : refusals) {
        peer = peer_of_server(CONN_PROTO_SIMPLE);
        transport().protect_with(*this);
        blocks = 0;
        last_block = 2;
        refuse = each;
        // 1,000,400 bytes with the sizes need at least 16 blocks of 65,536, so the third is sure
        // to be asked for.
        for (int i = 0; i < 100; ++i) write(std::string(10'000, 'x'));
        ASSERT_TRUE(poll_until([&] { return heard[accepted].failure.perr != 0; }));
        EXPECT_EQ(heard[accepted].failure.perr, CONN_ERROR_SECURITY);
        EXPECT_EQ(blocks, 3u);
        EXPECT_LE(conn_output_queue_total_length(), 2 * 65'537u) << "what was protected before";
        ConnClose(accepted, 0);
        heard.clear();
    }
}

TEST_F(ProtectedOutput, MayBeDroppedWhileItIsProtected) {
    transport().protect_with(*this);
    last_block = 2;
    // Closes from inside the callback, while the transport is still writing; it has to stop there
    // and ask for no fourth block.
    refuse = [this] { return ConnClose(accepted, 0); };
    for (int i = 0; i < 100; ++i) write(std::string(10'000, 'x'));
    EXPECT_TRUE(poll_until([&] { return ConnIsValidConnection(accepted) == CONN_ERROR_HANDLE; }));
    EXPECT_EQ(blocks, 3u);
    EXPECT_EQ(conn_output_queue_total_length(), 0u);
}
