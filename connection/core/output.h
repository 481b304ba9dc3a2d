// What a stream has to send. New output stands in blocks that the whole instance shares, a message to many
// connections just once, and leaves at the start of the next pass. What a peer doesn't take then moves to a
// buffer of the connection's own: so no slow peer keeps a block, and fast ones never cause a copy.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "connection/core/port.h"

struct OutputBlock {
    std::unique_ptr<char[]> bytes;
    size_t size = 0;
    size_t used = 0;
    int pieces = 0;  // of connections, that lie in it
};

// Bytes in a block, one after the other.
struct OutputPiece {
    OutputBlock* block;
    size_t begin;
    size_t end;
    size_t size() const { return end - begin; }
};

class OutputBlocks {
public:
    OutputPiece add(const _CBUFFER* buffers,
                    int count);        // valid until the next add() unless a queue takes it
    void release(OutputBlock& block);  // one piece less
    // The whole block of a piece that is alone in a large one; otherwise nothing happens.
    OutputBlock take_over(const OutputPiece& piece);

private:
    auto find(const OutputBlock& block);
    void retire(OutputBlock& block);

    std::vector<std::unique_ptr<OutputBlock>> blocks_;  // the last one is being filled
    std::vector<std::unique_ptr<OutputBlock>> spare_;
};

class OutputQueue {
public:
    explicit OutputQueue(OutputBlocks& blocks) : blocks_(blocks) {}
    ~OutputQueue() { clear(); }
    OutputQueue(const OutputQueue&) = delete;
    OutputQueue& operator=(const OutputQueue&) = delete;

    void add(const OutputPiece& piece, int64_t now);
    // The bytes to write next, in one piece; `scratch` serves to join small ones.
    std::string_view front(char* scratch, size_t room) const;
    void sent(size_t size);
    void keep_rest(int64_t now);  // the peer is behind: what is left leaves the blocks
    void clear();

    size_t size() const { return size_; }
    bool behind() const { return own_begin_ < own_.used; }
    int64_t oldest() const {
        return marks_.empty() ? INT64_MAX : marks_.front().time;
    }  // when its first byte came

    // In all queues of the process. Whoever adds tells it, once for many queues; the queue tells what leaves.
    static std::atomic<int64_t> total;

private:
    struct Mark {  // when the bytes from here on came, by the second
        uint64_t position;
        int64_t time;
    };
    void mark(int64_t now);
    void add_own(const char* data, size_t size, int64_t now);

    OutputBlocks& blocks_;
    size_t size_ = 0;
    std::vector<OutputPiece> pieces_;  // of this pass; none while the peer is behind
    OutputBlock own_;                  // what the peer did not take in time
    size_t own_begin_ = 0;
    uint64_t own_position_ = 0;  // of the first own byte in the stream of own bytes
    std::vector<Mark> marks_;
};
