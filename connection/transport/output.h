// What streams have to send, in blocks that the whole instance shares: a message to many connections stands
// there once, however long the slowest of them takes. A block is free when nobody wants any of it.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <deque>
#include <span>
#include <vector>

#include "connection/core/port.h"

namespace quorvane {

struct OutputBlock {
    char* bytes;  // straight from the system, so that it gets them back when a backlog is gone
    size_t size;
    bool shared;        // else it belongs to one queue alone
    size_t used = 0;    // from the start
    size_t wanted = 0;  // bytes; those that several queues want count for each of them. 0: it is free
};

// Bytes in a block, one after the other.
struct OutputPiece {
    OutputBlock* block;
    size_t begin;
    size_t end;
    int64_t time;  // when the first of them came
    size_t size() const { return end - begin; }
    char* data() const { return block->bytes + begin; }
};

class OutputBlocks {
public:
    static constexpr size_t block_size = 256 * 1024;  // a message that is longer has a block of its own

    OutputBlocks() = default;
    ~OutputBlocks();
    OutputBlocks(const OutputBlocks&) = delete;
    OutputBlocks& operator=(const OutputBlocks&) = delete;

    // Each of these two holds the piece, for the caller to release.
    OutputPiece add(const _CBUFFER* buffers, int count, int64_t now);  // copies them
    OutputPiece take(size_t size, int64_t now);                        // of what was written to room()
    std::span<char> room(size_t least);

    OutputBlock& make_own(size_t size);  // for one queue; pieces of it have to be held
    static void hold(const OutputPiece& piece) { piece.block->wanted += piece.size(); }
    void release(const OutputPiece& piece) { release(*piece.block, piece.size()); }
    void release(OutputBlock& block, size_t size) {
        if (size && (block.wanted -= size) == 0) free(block);
    }

    // Gives some of the memory back that a backlog has left. True: there is more, for the next pass.
    bool trim();

    // Memory that can't be used for new output now: the blocks, and what queues remember of them.
    size_t size() const { return size_; }
    void count(ptrdiff_t bytes) { size_ += static_cast<size_t>(bytes); }

private:
    OutputBlock* make(size_t size, bool shared);
    void free(OutputBlock& block);
    void unmap(OutputBlock* block);

    OutputBlock* current_ = nullptr;  // being filled
    std::vector<OutputBlock*> spare_;
    size_t size_ = 0;
};

class OutputQueue {
public:
    explicit OutputQueue(OutputBlocks& blocks) : blocks_(blocks) {}
    ~OutputQueue() { clear(); }
    OutputQueue(const OutputQueue&) = delete;
    OutputQueue& operator=(const OutputQueue&) = delete;

    // `behind`: the peer doesn't take what it gets, so that this may stay for long.
    void add(const OutputPiece& piece, bool behind);

    // What to write next, in one call: a block's worth or a little more. Small pieces are copied together.
    struct Parts {
        iovec parts[16];
        size_t count = 0;
        size_t size = 0;  // of all
        char joined[64 * 1024];
    };
    void front(Parts& next) const;
    void sent(size_t size);
    size_t take(char* to, size_t most);  // the first bytes, instead of sending them
    void clear();

    size_t size() const { return size_; }
    int64_t oldest() const { return batches_.empty() ? INT64_MAX : batches_.front().time; }

    // In all queues of the process. Whoever adds tells it, once for many queues; the queue tells what leaves.
    static std::atomic<int64_t> total;

private:
    // While hundreds of peers read nothing, what is remembered of a message for each takes more than the
    // message. So that is only its place; the rest holds for all that came in a block within a second.
    struct Range {
        uint32_t begin;
        uint32_t end;
        size_t size() const { return end - begin; }
    };
    struct Batch {
        OutputBlock* block;
        int64_t time;  // when the first of it came
        size_t ranges;
        size_t size;
    };

    template <class Each>
    void for_each(Each each) const;  // from the first byte on, until it returns false
    void leave_blocks(const OutputBlock& present);
    void move_to_own(Batch& batch);

    OutputBlocks& blocks_;
    size_t size_ = 0;
    std::deque<Batch> batches_;  // with a million ranges, adding one still costs the same
    std::deque<Range> ranges_;   // of all batches
    size_t settled_ = 0;         // batches at the front that stay where they are
    size_t settled_ranges_ = 0;  // theirs
};

}  // namespace quorvane
