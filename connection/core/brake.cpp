#include "connection/core/brake.h"

#include <algorithm>
#include <utility>

#include "connection/transport/output.h"

namespace quorvane {

namespace {
constexpr size_t turn = 4096, most_turns = 16;  // of a beat
constexpr size_t first_turn = 8 * turn;         // an alarm, with all that led to it
constexpr size_t part_of_room = 64;             // which one may send in a moment, and not wait
constexpr size_t bytes_of_a_pass = 1 << 20;     // some milliseconds
constexpr int64_t longest_pass = 50;            // milliseconds
}  // namespace

std::vector<DescriptorId> Brake::begin_pass(int64_t now, const Room& room, bool is_one_waited_for) {
    room_ = room;
    is_on_ = is_one_waited_for && room.is_scarce();
    clock_ += std::min(now - std::exchange(last_pass_, now), longest_pass);
    if (held_.empty() || (is_in_turns() && clock_ < next_turns_)) return {};
    next_turns_ = clock_ + beat;
    const size_t most = is_in_turns() ? turns() : 1 + room.left_before_reserve() / OutputBlocks::block_size;
    const auto last = held_.begin() + static_cast<ptrdiff_t>(std::min(most, held_.size()));
    const std::vector<DescriptorId> next(held_.begin(), last);
    held_.erase(held_.begin(), last);
    return next;
}

// The fewer, the less room there is: the slowest reader takes less than all of them could bring.
size_t Brake::turns() const {
    return std::min(most_turns, 1 + room_.left() / (room_.reserve() / most_turns + 1));
}

void Brake::begin_reading(const std::vector<ReadyDescriptor>& ready) {
    share_ = SIZE_MAX;
    if (room_.limit == SIZE_MAX) return;
    const auto senders = std::count_if(ready.begin(), ready.end(),
                                       [](const ReadyDescriptor& each) { return each.events & READABLE; });
    // It begins without a brake, perhaps, and the next ones still have to get by with the reserve.
    const size_t most = std::min(bytes_of_a_pass, room_.reserve() / 8);
    if (senders) share_ = std::max(turn, most / static_cast<size_t>(senders));
}

Brake::Share Brake::share(bool has_turn) const {
    if (has_turn) return {turn, true};
    return is_on_ ? Share{std::min(share_, first_turn), true} : Share{share_, false};
}

// Thousands who send little each can fill the room, too: then less is much.
bool Brake::has_to_wait(const Pace& sent, bool is_full) const {
    return is_full || sent.lately(clock_) > room_.left() / part_of_room * turns() / most_turns;
}

bool Brake::hold(DescriptorId sender) {
    held_.push_back(sender);
    return held_.size() == 1;
}

}  // namespace quorvane
