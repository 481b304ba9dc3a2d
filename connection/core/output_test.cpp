/*
 * Checks that blocks shared by two queues still give each peer its own bytes in order, however
 * slowly it reads, and that memory and counts come down again. The fixture's add() puts a text
 * into a block and then a queue; front() and sent() play the part of a peer that reads.
 */
#include "connection/core/output.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <string>

namespace {

class Output : public testing::Test {
protected:
    void add(OutputQueue& queue, const std::string& text) {
        const _CBUFFER buffer{text.data(), text.size()};
        queue.add(blocks.add(&buffer, 1), 0);
        OutputQueue::total += static_cast<int64_t>(text.size());
    }
    // Takes what a peer would read, at most so much at a time.
    std::string drain(OutputQueue& queue, size_t most) {
        std::string all;
        char scratch[64];
        for (;;) {
            const std::string_view next = queue.front(scratch, sizeof scratch).substr(0, most);
            if (next.empty()) return all;
            all += next;
            queue.sent(next.size());
        }
    }

    // Declared before the queues, which hold a reference to it and still use it in their
    // destructors: members go in reverse order.
    OutputBlocks blocks;
    OutputQueue first{blocks}, second{blocks};
    const int64_t total_before = OutputQueue::total;
};

TEST_F(Output, KeepsTheOrderOfEachConnectionWhateverTheOthersDo) {
    std::string expected[2];
    for (int i = 0; i < 3000; ++i) {
        const std::string text = std::to_string(i) + std::string(static_cast<size_t>(i % 300), 'x');
        // Of 3000 texts 2000 go to the first queue and 1000 to the second, each with 0 to 299
        // bytes of filling.
        add(i % 3 ? first : second, text);
        expected[i % 3 ? 0 : 1] += text;
    }
    EXPECT_EQ(first.size() + second.size(), static_cast<size_t>(OutputQueue::total - total_before));
    EXPECT_EQ(drain(first, 7), expected[0]);
    EXPECT_EQ(drain(second, 1000), expected[1]);
    EXPECT_EQ(OutputQueue::total, total_before);
}

TEST_F(Output, LargeMessagesLeaveNoMemoryBehind) {
    const auto allocated = [] {
        const auto now = mallinfo2();
        return now.uordblks + now.hblkhd;
    };
    const size_t before = allocated();
    // Five sizes, each larger than the last, so a block kept from one could not hold the next. The
    // 5,000,000 bytes allowed below are less than any of them.
    for (size_t size = 10'000'000; size < 15'000'000; size += 1'000'000) {
        add(first, "small");
        first.sent(5);
        add(first, std::string(size, 'x'));
        first.sent(size);
    }
    EXPECT_LT(allocated(), before + 5'000'000);
}

TEST_F(Output, WhatASlowPeerLeavesIsKeptAndItsAgeKnown) {
    add(first, "one two ");
    first.sent(4);
    // Four bytes are left, and their age counts from this call, not from the 0 that add() gave.
    first.keep_rest(5000);
    EXPECT_TRUE(first.behind());
    EXPECT_EQ(first.oldest(), 5000);
    const _CBUFFER late{"three", 5};
    first.add(blocks.add(&late, 1), 9000);
    OutputQueue::total += 5;
    EXPECT_EQ(first.oldest(), 5000);
    first.sent(4);
    EXPECT_EQ(first.oldest(), 9000);
    EXPECT_EQ(drain(first, 3), "three");
    EXPECT_FALSE(first.behind());
    EXPECT_EQ(first.oldest(), INT64_MAX);
    EXPECT_EQ(OutputQueue::total, total_before);
}

TEST_F(Output, ALargeMessageStaysWhereItIsWhenThePeerIsSlow) {
    std::string large(1'000'000, 'x');
    // The letter changes every 1000 bytes, so that bytes from a wrong place would show.
    for (size_t i = 0; i < large.size(); i += 1000) large[i] = static_cast<char>('a' + i / 1000 % 26);
    add(first, large);
    char scratch[64];
    const char* const place = first.front(scratch, sizeof scratch).data();
    first.sent(10);
    first.keep_rest(0);
    EXPECT_EQ(first.front(scratch, sizeof scratch).data(), place + 10);
    add(second, "other");
    add(first, "end");
    EXPECT_EQ(drain(first, 100'000), large.substr(10) + "end");
    EXPECT_EQ(drain(second, 64), "other");
    EXPECT_EQ(OutputQueue::total, total_before);
}

}  // namespace
