// The room that all output shares.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace quorvane {

struct Room {
    size_t limit = SIZE_MAX;
    size_t used = 0;
    size_t left() const { return limit - std::min(used, limit); }
    // The last part: for what still comes while senders wait.
    size_t reserve() const { return limit / 8; }
    size_t left_before_reserve() const { return left() - std::min(left(), reserve()); }
    bool is_scarce() const { return !left_before_reserve(); }
};

}  // namespace quorvane
