#include "connection/core/output.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr size_t block_size = 256 * 1024;
constexpr size_t spare_blocks = 16;
constexpr size_t largest_kept = 4 << 20;  // a larger block goes back to the system with its message
}  // namespace

std::atomic<int64_t> OutputQueue::total{0};

OutputPiece OutputBlocks::add(const _CBUFFER* buffers, int count) {
    size_t size = 0;
    for (int i = 0; i < count; ++i) size += buffers[i].size;

    if (!blocks_.empty() && blocks_.back()->pieces == 0) {
        blocks_.back()->used = 0;
        if (blocks_.back()->size < size) retire(*blocks_.back());
    }
    if (blocks_.empty() || blocks_.back()->size - blocks_.back()->used < size) {
        if (size <= block_size && !spare_.empty()) {
            blocks_.push_back(std::move(spare_.back()));
            spare_.pop_back();
        } else {
            auto block = std::make_unique<OutputBlock>();
            block->size = std::max(size, block_size);
            block->bytes = std::make_unique_for_overwrite<char[]>(block->size);
            blocks_.push_back(std::move(block));
        }
    }
    OutputBlock& block = *blocks_.back();
    const size_t begin = block.used;
    for (int i = 0; i < count; ++i) {
        if (buffers[i].size) memcpy(block.bytes.get() + block.used, buffers[i].data, buffers[i].size);
        block.used += buffers[i].size;
    }
    return {&block, begin, block.used};
}

void OutputBlocks::release(OutputBlock& block) {
    const bool being_filled = &block == blocks_.back().get() && block.size <= largest_kept;
    if (--block.pieces == 0 && !being_filled) retire(block);
}

auto OutputBlocks::find(const OutputBlock& block) {
    return std::find_if(blocks_.begin(), blocks_.end(), [&](auto& each) { return each.get() == &block; });
}

OutputBlock OutputBlocks::take_over(const OutputPiece& piece) {
    if (piece.block->pieces > 1 || piece.block->size <= block_size) return {};
    const auto found = find(*piece.block);
    OutputBlock taken = std::move(**found);
    blocks_.erase(found);
    return taken;
}

void OutputBlocks::retire(OutputBlock& block) {
    const auto found = find(block);
    block.used = 0;
    if (block.size == block_size && spare_.size() < spare_blocks) spare_.push_back(std::move(*found));
    blocks_.erase(found);
}

void OutputQueue::add(const OutputPiece& piece, int64_t now) {
    size_ += piece.size();
    if (behind()) {
        add_own(piece.block->bytes.get() + piece.begin, piece.size(), now);
    } else if (!pieces_.empty() && pieces_.back().block == piece.block && pieces_.back().end == piece.begin) {
        pieces_.back().end = piece.end;
    } else if (piece.size()) {
        ++piece.block->pieces;
        pieces_.push_back(piece);
    }
}

std::string_view OutputQueue::front(char* scratch, size_t room) const {
    if (behind()) return {own_.bytes.get() + own_begin_, own_.used - own_begin_};
    if (pieces_.empty()) return {};
    const OutputPiece& first = pieces_.front();
    if (pieces_.size() == 1 || first.size() >= room / 2)
        return {first.block->bytes.get() + first.begin, first.size()};
    size_t joined = 0;
    for (const OutputPiece& piece : pieces_) {
        const size_t part = std::min(piece.size(), room - joined);
        memcpy(scratch + joined, piece.block->bytes.get() + piece.begin, part);
        joined += part;
        if (joined == room) break;
    }
    return {scratch, joined};
}

void OutputQueue::sent(size_t size) {
    size_ -= size;
    total.fetch_sub(static_cast<int64_t>(size), std::memory_order_relaxed);
    if (behind()) {
        own_begin_ += size;
        own_position_ += size;
        while (marks_.size() > 1 && marks_[1].position <= own_position_) marks_.erase(marks_.begin());
        if (!behind()) {
            own_ = {};
            own_begin_ = 0;
            marks_.clear();
        }
        return;
    }
    size_t done = 0;
    for (OutputPiece& piece : pieces_) {
        const size_t part = std::min(piece.size(), size);
        piece.begin += part;
        size -= part;
        if (piece.size()) break;
        blocks_.release(*piece.block);
        ++done;
    }
    pieces_.erase(pieces_.begin(), pieces_.begin() + static_cast<std::ptrdiff_t>(done));
}

void OutputQueue::keep_rest(int64_t now) {
    for (const OutputPiece& piece : pieces_) {
        OutputBlock whole = behind() ? OutputBlock{} : blocks_.take_over(piece);
        if (whole.bytes) {
            mark(now);
            own_ = std::move(whole);
            own_begin_ = piece.begin;
            own_.used = piece.end;
            continue;
        }
        add_own(piece.block->bytes.get() + piece.begin, piece.size(), now);
        blocks_.release(*piece.block);
    }
    pieces_.clear();
}

// What is added next has come now.
void OutputQueue::mark(int64_t now) {
    if (marks_.empty() || now >= marks_.back().time + 1000)
        marks_.push_back({own_position_ + own_.used - own_begin_, now});
}

void OutputQueue::add_own(const char* data, size_t size, int64_t now) {
    if (own_.size - own_.used < size) {
        const size_t kept = own_.used - own_begin_;
        OutputBlock larger;
        larger.size = std::max(kept + size, 2 * kept);
        larger.bytes = std::make_unique_for_overwrite<char[]>(larger.size);
        if (kept) memcpy(larger.bytes.get(), own_.bytes.get() + own_begin_, kept);
        larger.used = kept;
        own_ = std::move(larger);
        own_begin_ = 0;
    }
    mark(now);
    memcpy(own_.bytes.get() + own_.used, data, size);
    own_.used += size;
}

void OutputQueue::clear() {
    for (const OutputPiece& piece : pieces_) blocks_.release(*piece.block);
    total.fetch_sub(static_cast<int64_t>(size_), std::memory_order_relaxed);
    pieces_.clear();
    own_ = {};
    own_begin_ = size_ = 0;
    marks_.clear();
}
