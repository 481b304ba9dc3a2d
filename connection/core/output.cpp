/*
 * Keeps bytes that wait to be sent in mapped blocks, so that one message can stand in many queues
 * without a copy for each. OutputBlocks writes it once, by room() and take() or by add(), and
 * returns a piece, a range of a block, held for the caller; each queue holds it again for itself.
 * front() lays out the next bytes for the system without removing them, and sent() then takes off
 * as many as went out.
 */
#include "connection/core/output.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

namespace {
constexpr size_t spare_blocks = 16;
constexpr int most_trimmed = 8;  // at once: the system takes its time
constexpr size_t smallest_own = 16 * 1024;
constexpr size_t worth_a_part = 4096;  // less is cheaper to copy than to pass to the system by itself
constexpr int64_t same_time = 1000;    // milliseconds

// A piece from 0 to 100 at time 5000 grows by one that begins at 100 until time 5999; the joined
// piece keeps the earlier time.
bool continues(const OutputPiece& piece, const OutputPiece& next) {
    return piece.block == next.block && piece.end == next.begin && next.time < piece.time + same_time;
}
}  // namespace

std::atomic<int64_t> OutputQueue::total{0};

// ---- blocks -------------------------------------------------------------------------------------

OutputBlocks::~OutputBlocks() {
    if (current_ && !current_->wanted) unmap(current_);
    for (OutputBlock* each : spare_) unmap(each);
}

OutputBlock* OutputBlocks::make(size_t size, bool shared) {
    OutputBlock* block;
    if (size == block_size && !spare_.empty()) {
        block = spare_.back();
        // A spare may have served as the other kind before.
        block->shared = shared;
        spare_.pop_back();
    } else {
        void* bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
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
    // The current block stays in use and is filled again from its start, so it still counts in
    // size_.
    if (&block == current_) return;
    size_ -= block.size;
    if (block.size == block_size)
        spare_.push_back(&block);
    else
        unmap(&block);
}

bool OutputBlocks::trim() {
    // With 30 spares the first call leaves 22 and returns true, as there is more to do; the second
    // leaves 16 and returns false.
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
        // current_ is cleared first, since free() would only empty the current block and keep it.
        // One still wanted is left to its holders.
        OutputBlock* const full = std::exchange(current_, nullptr);
        if (full && !full->wanted) free(*full);
        current_ = make(block_size, true);
    }
    return {current_->bytes + current_->used, current_->size - current_->used};
}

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
    // room() can't offer more than block_size, so a larger message gets a block of its exact size,
    // marked as full.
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

void OutputQueue::add(const OutputPiece& piece, bool behind) {
    if (!piece.size()) return;
    // Must be known before the piece is appended, while back() is still the previous one.
    const bool new_block = !pieces_.empty() && pieces_.back().block != piece.block;
    OutputBlocks::hold(piece);
    size_ += piece.size();
    if (!pieces_.empty() && continues(pieces_.back(), piece)) {
        pieces_.back().end = piece.end;
    } else {
        pieces_.push_back(piece);
        blocks_.count(sizeof piece);
    }
    if (behind && new_block) leave_blocks();
}

// A peer that wants a hundredth of all messages must not hold the memory of all for itself: its bytes move to
// a block of our own when the others are done with a shared one. While many are behind, each with a tenth,
// the block stays, as copies for all would take more than it does.
void OutputQueue::leave_blocks() {
    while (settled_ < pieces_.size()) {
        const OutputBlock& block = *pieces_[settled_].block;
        if (&block == pieces_.back().block || block.wanted >= block.size) return;
        // The scan below stops by itself, because the last piece was just found to lie in another
        // block.
        size_t end = settled_, wanted = 0;
        for (; pieces_[end].block == &block; ++end) wanted += pieces_[end].size();
        // Of a block of 80,000 bytes, less than 10,000 are moved; more stay, and settled_ passes
        // over them.
        if (wanted < block.size / 8)
            move_to_own(settled_, end, wanted);
        else
            settled_ = end;
    }
}

void OutputQueue::move_to_own(size_t first, size_t last, size_t size) {
    // The block made by an earlier move is filled further if there is room; otherwise a new one
    // has twice its size, up to block_size, or more if the bytes need it.
    OutputBlock* own = first && !pieces_[first - 1].block->shared ? pieces_[first - 1].block : nullptr;
    if (!own || own->size - own->used < size) {
        const size_t larger = own ? std::min(2 * own->size, OutputBlocks::block_size) : smallest_own;
        own = &blocks_.make_own(std::max(larger, size));
    }
    settled_ = first;
    for (size_t i = first; i < last; ++i) {
        // A copy, as this slot may be written below. settled_ never passes i, since each round
        // adds one slot at most.
        const OutputPiece from = pieces_[i];
        const OutputPiece moved{own, own->used, own->used + from.size(), from.time};
        memcpy(moved.data(), from.data(), from.size());
        own->used = moved.end;
        OutputBlocks::hold(moved);
        blocks_.release(from);
        if (settled_ && continues(pieces_[settled_ - 1], moved))
            pieces_[settled_ - 1].end = moved.end;
        else
            pieces_[settled_++] = moved;
    }
    const auto begin = pieces_.begin();
    pieces_.erase(begin + static_cast<ptrdiff_t>(settled_), begin + static_cast<ptrdiff_t>(last));
    blocks_.count(-static_cast<ptrdiff_t>((last - settled_) * sizeof(OutputPiece)));
}

void OutputQueue::front(Parts& next) const {
    next.count = next.size = 0;
    char* free = next.joined;
    bool joining = false;  // the last part is there, and grows
    for (const OutputPiece& piece : pieces_) {
        if (next.size >= OutputBlocks::block_size) return;
        const size_t size = piece.size();
        // Pieces of 100, 200, 10,000 and 50 bytes give three parts: 300 joined, 10,000 in place,
        // and 50 joined.
        const bool small = size < worth_a_part;
        if (small && free + size > std::end(next.joined)) return;
        if (!small || !joining) {
            if (next.count == std::size(next.parts)) return;
            next.parts[next.count++] = {small ? free : piece.data(), 0};
        }
        if (small) free = std::copy_n(piece.data(), size, free);
        next.parts[next.count - 1].iov_len += size;
        next.size += size;
        joining = small;
    }
}

void OutputQueue::sent(size_t size) {
    size_ -= size;
    total.fetch_sub(static_cast<int64_t>(size), std::memory_order_relaxed);
    while (size) {
        OutputPiece& piece = pieces_.front();
        // With pieces of 300 and 200 bytes, sending 400 removes the first and leaves the last 100
        // bytes of the second.
        const size_t part = std::min(piece.size(), size);
        blocks_.release(*piece.block, part);
        piece.begin += part;
        size -= part;
        if (piece.size()) return;
        pieces_.pop_front();
        // settled_ is an index, so it moves down with the pieces.
        if (settled_) --settled_;
        blocks_.count(-static_cast<ptrdiff_t>(sizeof piece));
    }
}

void OutputQueue::clear() {
    for (const OutputPiece& piece : pieces_) blocks_.release(piece);
    blocks_.count(-static_cast<ptrdiff_t>(pieces_.size() * sizeof(OutputPiece)));
    total.fetch_sub(static_cast<int64_t>(size_), std::memory_order_relaxed);
    pieces_.clear();
    size_ = settled_ = 0;
}
