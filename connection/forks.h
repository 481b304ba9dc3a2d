// How many forks lead to this process. What was made, or last polled, at another number is a parent's.
#pragma once

#include <atomic>

namespace quorvane {

inline std::atomic<int> forks = 0;

}  // namespace quorvane
