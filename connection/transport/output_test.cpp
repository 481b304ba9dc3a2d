/*
 * Checks that queues which share blocks keep each connection's bytes in order, hold little memory
 * for slow peers, and give it back. The fixture plays both sides: add() does what a sender does,
 * with its hold, release and total, and drain() reads as a peer would, through front() and sent().
 * The operators new and delete are replaced so that a test can let allocations fail on its own
 * thread.
 */
#include "connection/transport/output.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <new>
#include <string>

using namespace quorvane;

static thread_local bool is_memory_full = false;

// In place of the library's.
[[gnu::noinline]] void* operator new(size_t size) {
    // Only what comes from new can be refused this way; the bytes of blocks are mapped and don't
    // pass here.
    void* const block = is_memory_full ? nullptr : malloc(size);
    return block ? block : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
    free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
    operator delete(block);
}

namespace {

class Output : public testing::Test {
protected:
    // The piece comes back held: each caller has to release it, or its block never gets free.
    OutputPiece block_of(const std::string& text, int64_t now = 0) {
        const _CBUFFER buffer{text.data(), text.size()};
        return blocks.add(&buffer, 1, now);
    }
    void add(OutputQueue& queue, const std::string& text, int64_t now = 0) {
        const OutputPiece piece = block_of(text, now);
        queue.add(piece, false);
        // The queue has its own hold by now, so the bytes stay.
        blocks.release(piece);
        OutputQueue::total += static_cast<int64_t>(text.size());
    }
    // Takes what a peer would read, at most so much at a time.
    std::string drain(OutputQueue& queue, size_t most) {
        std::string all;
        OutputQueue::Parts next;
        for (;;) {
            queue.front(next);
            if (!next.size) return all;
            // A write may end anywhere, also within a part: with `most` at 7, a part of 300 bytes
            // takes many rounds.
            size_t left = std::min(most, next.size);
            const size_t before = all.size();
            for (const iovec& part : std::span(next.parts, next.count)) {
                const size_t taken = std::min(left, part.iov_len);
                all.append(static_cast<const char*>(part.iov_base), taken);
                left -= taken;
            }
            queue.sent(all.size() - before);
        }
    }

    // Declared before the queues, so that it is destroyed after them: their destructors still
    // release into it.
    OutputBlocks blocks;
    OutputQueue first{blocks}, second{blocks};
    // The total belongs to the process, so tests compare with its value at their start.
    const int64_t total_before = OutputQueue::total;
};

TEST_F(Output, KeepsTheOrderOfEachConnectionWhateverTheOthersDo) {
    std::string expected[2];
    for (int i = 0; i < 3000; ++i) {
        const std::string text = std::to_string(i) + std::string(static_cast<size_t>(i % 300), 'x');
        add(i % 3 ? first : second, text);
        expected[i % 3 ? 0 : 1] += text;
    }
    EXPECT_EQ(first.size() + second.size(), static_cast<size_t>(OutputQueue::total - total_before));
    EXPECT_EQ(drain(first, 7), expected[0]);
    EXPECT_EQ(drain(second, 1000), expected[1]);
    EXPECT_EQ(OutputQueue::total, total_before);
}

// About 6.1 MB pass through, of which the queue wants every hundredth message, some 61 KB. Its
// share of a block is far below an eighth, so it moves out and the shared blocks are used again.
TEST_F(Output, WhatASlowPeerWantsOfAllIsAllThatItKeeps) {
    std::string expected;
    for (int i = 0; i < 20'000; ++i) {
        const std::string text = std::to_string(i) + std::string(300, 'x');
        const OutputPiece piece = block_of(text);
        if (i % 100 == 0) {
            first.add(piece, true);
            OutputQueue::total += static_cast<int64_t>(text.size());
            expected += text;
        }
        blocks.release(piece);
    }
    EXPECT_LT(blocks.size(), 4 * OutputBlocks::block_size);  // of 24
    EXPECT_EQ(first.oldest(), 0);
    EXPECT_EQ(drain(first, 1000), expected);
    EXPECT_EQ(OutputQueue::total, total_before);
    // Only the block being filled still counts.
    EXPECT_EQ(blocks.size(), OutputBlocks::block_size);
}

TEST_F(Output, SlowPeersShareWhatTheyWantUntilOneIsLeft) {
    // A queue can be neither copied nor moved; a deque builds each in place and leaves the others
    // where they are.
    std::deque<OutputQueue> slow;
    for (int i = 0; i < 40; ++i) slow.emplace_back(blocks);
    std::vector<std::string> expected(slow.size());
    size_t all = 0;
    const auto add_to_a_tenth = [&](size_t count) {
        for (size_t i = 0; i < count; ++i) {
            const std::string text = std::to_string(i) + std::string(300, 'x');
            const OutputPiece piece = block_of(text);
            // Message 3 goes to queues 3, 13, 23 and 33: each message has four takers, and each
            // queue gets a tenth.
            for (size_t k = i % 10; k < slow.size(); k += 10) {
                slow[k].add(piece, true);
                OutputQueue::total += static_cast<int64_t>(text.size());
                expected[k] += text;
            }
            blocks.release(piece);
            all += text.size();
        }
    };
    add_to_a_tenth(20'000);
    EXPECT_LT(blocks.size(), all * 3 / 2) << "copies would be four times as much";
    for (size_t k = 1; k < slow.size(); ++k) EXPECT_EQ(drain(slow[k], 100'000), expected[k]);
    while (slow.size() > 1) slow.pop_back();
    // The remaining queue is now the only one that wants the old blocks. The first new block that
    // it gets a piece of makes it move its backlog out of them.
    add_to_a_tenth(2000);
    EXPECT_LT(blocks.size(), all / 5);
    EXPECT_EQ(drain(slow[0], 100'000), expected[0]);
    EXPECT_EQ(OutputQueue::total, total_before);
    EXPECT_EQ(blocks.size(), OutputBlocks::block_size);
}

TEST_F(Output, WhatTheMemoryHasNoRoomForLeavesNothingInTheQueue) {
    std::string expected;
    int refused = 0;
    for (int i = 0; i < 1000; ++i) {
        const std::string text = std::to_string(i);
        const OutputPiece piece = block_of(text, i * 500);
        // These bytes lie between the queue's pieces, so no piece extends the range before it and
        // each needs a new one.
        blocks.release(block_of(std::string(2000, 'x')));  // for others
        const int before = refused;
        // Two of three adds run without memory. Some succeed all the same, as a deque allocates
        // only when its present chunk is full.
        is_memory_full = i % 3;
        try {
            first.add(piece, true);
        } catch (const std::bad_alloc&) {
            ++refused;
        }
        is_memory_full = false;
        if (refused == before) expected += text;
        blocks.release(piece);
    }
    EXPECT_GT(refused, 0);
    EXPECT_EQ(first.size(), expected.size());
    // Told once for all that was accepted, because the loop adds to the queue directly; drain()
    // takes it off again.
    OutputQueue::total += static_cast<int64_t>(expected.size());
    EXPECT_EQ(drain(first, 7), expected);
}

TEST_F(Output, AllMemoryIsFreeAgainWhenNobodyWaits) {
    const std::string message(10'000, 'x'), long_message(1'000'000, 'y');
    // The 30 long messages fall on even numbers, so all go to `second`: 30 MB and 14.7 MB of short
    // ones, beside 15 MB in `first`.
    for (int i = 0; i < 3000; ++i) add(i % 2 ? first : second, i % 100 ? message : long_message);
    EXPECT_GT(blocks.size(), size_t{57'000'000});
    first.clear();
    EXPECT_GT(drain(second, 1'000'000).size(), size_t{42'000'000});
    EXPECT_LE(blocks.size(), OutputBlocks::block_size);
    // The short messages filled about 115 blocks, 26 to each, so well over 64 are spare and one
    // call can't unmap the surplus.
    EXPECT_TRUE(blocks.trim()) << "some at a time";
    while (blocks.trim()) {
    }
    const OutputPiece piece = block_of(long_message);
    char* const page = piece.block->bytes;
    blocks.release(piece);
    // msync() fails for an address that isn't mapped, which shows that the long block was unmapped
    // and not kept as a spare.
    EXPECT_EQ(msync(page, 1, MS_ASYNC), -1) << "the system has it back";
}

TEST_F(Output, KnowsWhenTheOldestCame) {
    add(first, "one", 5000);
    add(first, "two", 5999);
    add(first, "three", 9000);
    EXPECT_EQ(first.oldest(), 5000);
    // "one" and "two" came within a second and share a batch with the time 5000; their 6 bytes
    // leave together, and the batch of 9000 is next.
    first.sent(6);
    EXPECT_EQ(first.oldest(), 9000);
    first.sent(5);
    EXPECT_EQ(first.oldest(), INT64_MAX);
}

}  // namespace
