/*
 * Keeps output in large mapped blocks and, for each connection, a queue of places in them.
 * OutputBlocks copies a message in once and returns a held piece; each queue that adds the piece
 * holds it again, and the block is free when the last hold is released. A queue writes by calling
 * front() for the parts and then sent() with what the system took, which releases those bytes. A
 * queue that is behind copies its few bytes out of shared blocks, so that these can be used again.
 * Sizes and holds are plain numbers, so calls on one instance must not overlap; only the total is
 * atomic.
 */
#include "connection/transport/output.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

namespace quorvane {

namespace {
constexpr size_t spare_blocks = 64;  // for the next burst: a new one costs many times what is done with it
constexpr int most_trimmed = 8;      // at once: the system takes its time
constexpr size_t smallest_own = 16 * 1024;
constexpr size_t worth_a_part = 4096;  // less is cheaper to copy than to pass to the system by itself
constexpr int64_t same_time = 1000;    // milliseconds
}  // namespace

std::atomic<int64_t> OutputQueue::total{0};

// ---- blocks -------------------------------------------------------------------------------------

OutputBlocks::~OutputBlocks() {
    if (current_ && !current_->wanted) unmap(current_);
    for (OutputBlock* each : spare_) unmap(each);
}

OutputBlock* OutputBlocks::make(size_t size, bool shared) {
    if (static_cast<uint32_t>(size) != size) throw std::bad_alloc();  // queues remember places in 32 bits
    OutputBlock* block;
    // Only blocks of the standard size are kept as spares, so any other size is mapped anew.
    // Spares don't count in size_, which is why it grows below in both cases.
    if (size == block_size && !spare_.empty()) {
        block = spare_.back();
        block->shared = shared;
        spare_.pop_back();
    } else {
        // All its pages at once: to ask for each when it is written to takes twice the time.
        constexpr int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_POPULATE;
        void* bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, flags, -1, 0);
        if (bytes == MAP_FAILED) throw std::bad_alloc();
        block = new OutputBlock{static_cast<char*>(bytes), size, shared};
    }
    size_ += size;
    return block;
}

void OutputBlocks::unmap(OutputBlock* block) {
    munmap(block->bytes, block->size);
    delete block;
}

void OutputBlocks::free(OutputBlock& block) {
    block.used = 0;
    // The block being filled stays in place and in size_; it is just filled from its start again.
    if (&block == current_) return;
    size_ -= block.size;
    if (block.size == block_size)
        spare_.push_back(&block);
    else
        unmap(&block);
}

bool OutputBlocks::trim() {
    // With 80 spares the first call unmaps 8 and returns true, as 72 are left; the second leaves
    // 64 and returns false.
    for (int i = 0; i < most_trimmed && spare_.size() > spare_blocks; ++i) {
        unmap(spare_.back());
        spare_.pop_back();
    }
    return spare_.size() > spare_blocks;
}

OutputBlock& OutputBlocks::make_own(size_t size) {
    return *make(size, false);
}

std::span<char> OutputBlocks::room(size_t least) {
    if (!current_ || current_->size - current_->used < least) {
        // current_ is cleared first, as free() would otherwise take the block for the one being
        // filled and merely rewind it. A full block that is still wanted is left to the release()
        // that takes its last bytes.
        OutputBlock* const full = std::exchange(current_, nullptr);
        if (full && !full->wanted) free(*full);
        current_ = make(block_size, true);
    }
    return {current_->bytes + current_->used, current_->size - current_->used};
}

// Needs a room() before it, and no more than the span that it returned: neither is checked here.
OutputPiece OutputBlocks::take(size_t size, int64_t now) {
    const OutputPiece piece{current_, current_->used, current_->used + size, now};
    current_->used = piece.end;
    hold(piece);
    return piece;
}

OutputPiece OutputBlocks::add(const _CBUFFER* buffers, int count, int64_t now) {
    size_t size = 0;
    for (int i = 0; i < count; ++i) size += buffers[i].size;
    OutputPiece piece{};
    // Exactly 262144 bytes still go into the common block; one more gets a mapping of its own.
    // That one is marked as shared too, since many queues may want the message.
    if (size > block_size) {
        piece = {make(size, true), 0, size, now};
        piece.block->used = size;
        hold(piece);
    } else {
        room(size);
        piece = take(size, now);
    }
    char* to = piece.data();
    for (int i = 0; i < count; to += buffers[i++].size)
        if (buffers[i].size) memcpy(to, buffers[i].data, buffers[i].size);
    return piece;
}

// ---- queues -------------------------------------------------------------------------------------

// What needs memory comes first: a write that there is no room for leaves nothing behind.
void OutputQueue::add(const OutputPiece& piece, bool behind) {
    if (!piece.size()) return;
    const Range range{static_cast<uint32_t>(piece.begin), static_cast<uint32_t>(piece.end)};
    const bool new_block = batches_.empty() || batches_.back().block != piece.block;
    if (behind && new_block) leave_blocks(*piece.block);
    // Batches give up exact times to save memory: after one that began at 5000, a piece of 5999
    // joins it and one of 6000 starts the next.
    const bool new_batch = new_block || piece.time >= batches_.back().time + same_time;
    // A piece that begins where the last one ended extends its range: 0 to 100 and 100 to 250
    // become 0 to 250. If another connection's bytes lie between them, a second range is needed.
    const bool new_range = new_batch || ranges_.back().end != range.begin;
    if (new_batch) batches_.push_back({piece.block, piece.time, 0, 0});
    try {
        if (new_range) ranges_.push_back(range);
    } catch (const std::bad_alloc&) {
        // A batch without a range would shift the ranges of all later batches, which are found by
        // counting.
        if (new_batch) batches_.pop_back();
        throw;
    }
    ranges_.back().end = range.end;
    batches_.back().ranges += new_range;
    batches_.back().size += piece.size();
    blocks_.count(static_cast<ptrdiff_t>(new_batch * sizeof(Batch) + new_range * sizeof range));
    OutputBlocks::hold(piece);
    size_ += piece.size();
}

// A peer that wants a hundredth of all messages must not hold the memory of all for itself: its bytes move to
// a block of our own when the others are done with a shared one. While many are behind, each with a tenth,
// the block stays, as copies for all would take more than it does.
void OutputQueue::leave_blocks(const OutputBlock& present) {
    for (; settled_ < batches_.size(); ++settled_) {
        Batch& batch = batches_[settled_];
        const OutputBlock& block = *batch.block;
        // Stops without settling the batch, so that the next call looks at it again. In a block of
        // 262144 bytes, 40 queues with a tenth each want four times its size, and it stays; once a
        // single one is left, its 26214 bytes are below an eighth, 32768, and move.
        if (&block == &present || block.wanted >= block.size) return;
        if (batch.size < block.size / 8) move_to_own(batch);
        settled_ranges_ += batch.ranges;
    }
}

void OutputQueue::move_to_own(Batch& batch) {
    // The batch settled just before may have left room in an own block. If that is too full, the
    // next is twice as large: 16384, then 32768, up to 262144, or more if the batch needs it.
    OutputBlock* own = settled_ ? batches_[settled_ - 1].block : nullptr;
    if (!own || own->shared || own->size - own->used < batch.size) {
        const size_t larger = own && !own->shared ? std::min(2 * own->size, OutputBlocks::block_size) : 0;
        own = &blocks_.make_own(std::max({smallest_own, larger, batch.size}));
    }
    const OutputPiece moved{own, own->used, own->used + batch.size, batch.time};
    own->used = moved.end;
    OutputBlocks::hold(moved);

    const auto first = ranges_.begin() + static_cast<ptrdiff_t>(settled_ranges_);
    const auto last = first + static_cast<ptrdiff_t>(batch.ranges);
    char* to = moved.data();
    for (auto range = first; range != last; ++range)
        to = std::copy_n(batch.block->bytes + range->begin, range->size(), to);
    *first = {static_cast<uint32_t>(moved.begin), static_cast<uint32_t>(moved.end)};
    // The batch is now one run of bytes, so one range replaces all: 12 ranges become 1, and 11
    // leave the count.
    ranges_.erase(first + 1, last);
    blocks_.count(-static_cast<ptrdiff_t>((batch.ranges - 1) * sizeof(Range)));
    // Only after the copy, as this may free or unmap the block that the bytes came from.
    blocks_.release(*batch.block, batch.size);
    batch.block = own;
    batch.ranges = 1;
}

// Walks both lists in step: each batch owns the next batch.ranges entries of ranges_.
template <class Each>
void OutputQueue::for_each(Each each) const {
    auto range = ranges_.begin();
    for (const Batch& batch : batches_)
        for (size_t i = 0; i < batch.ranges; ++i, ++range)
            if (!each(batch.block->bytes + range->begin, range->size())) return;
}

// Neighbours below 4096 bytes are copied into one part, larger ranges are pointed to where they
// stand. Ranges of 100, 200, 5000 and 300 bytes give three parts of 300, 5000 and 300. The parts
// point into the blocks and into `next` itself, so they hold only until sent() or clear() and
// while `next` stays in place.
void OutputQueue::front(Parts& next) const {
    next.count = next.size = 0;
    char* free = next.joined;
    bool joining = false;  // the last part is there, and grows
    for_each([&](char* data, size_t size) {
        const bool small = size < worth_a_part;
        if (small && free + size > std::end(next.joined)) return false;
        if (!small || !joining) {
            if (next.count == std::size(next.parts)) return false;
            next.parts[next.count++] = {small ? free : data, 0};
        }
        if (small) free = std::copy_n(data, size, free);
        next.parts[next.count - 1].iov_len += size;
        next.size += size;
        joining = small;
        return next.size < OutputBlocks::block_size;
    });
}

size_t OutputQueue::take(char* to, size_t most) {
    size_t taken = 0;
    for_each([&](const char* data, size_t size) {
        const size_t part = std::min(size, most - taken);
        memcpy(to + taken, data, part);
        taken += part;
        return taken < most;
    });
    sent(taken);
    return taken;
}

// `size` must not exceed what the queue holds, or the loop would run past its last batch. A range
// that has left in part stays at the front with its begin moved on.
void OutputQueue::sent(size_t size) {
    size_ -= size;
    total.fetch_sub(static_cast<int64_t>(size), std::memory_order_relaxed);
    while (size) {
        Batch& batch = batches_.front();
        Range& range = ranges_.front();
        const size_t part = std::min(range.size(), size);
        blocks_.release(*batch.block, part);
        range.begin += static_cast<uint32_t>(part);
        batch.size -= part;
        size -= part;
        if (range.size()) return;
        ranges_.pop_front();
        // The settled counts are places from the front, so they go down with whatever leaves
        // there.
        if (settled_ranges_) --settled_ranges_;
        blocks_.count(-static_cast<ptrdiff_t>(sizeof range));
        if (--batch.ranges) continue;
        batches_.pop_front();
        if (settled_) --settled_;
        blocks_.count(-static_cast<ptrdiff_t>(sizeof batch));
    }
}

void OutputQueue::clear() {
    for (const Batch& batch : batches_) blocks_.release(*batch.block, batch.size);
    // Counted before the lists are cleared, since their lengths are needed.
    blocks_.count(-static_cast<ptrdiff_t>(batches_.size() * sizeof(Batch) + ranges_.size() * sizeof(Range)));
    total.fetch_sub(static_cast<int64_t>(size_), std::memory_order_relaxed);
    batches_.clear();
    ranges_.clear();
    size_ = settled_ = settled_ranges_ = 0;
}

}  // namespace quorvane
