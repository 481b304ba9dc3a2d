// Carries values from any thread to the one that owns the mailbox, in the order of posting. Posting never
// waits: what doesn't fit is refused.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

template <class T>
class Mailbox {
public:
    explicit Mailbox(size_t most = SIZE_MAX) : most_(most) {}

    bool post(T value) {
        std::lock_guard guard(lock_);
        if (waiting_.size() >= most_) return false;
        waiting_.push_back(std::move(value));
        any_ = true;
        return true;
    }
    std::vector<T> take_all() {  // oldest first; an empty mailbox costs one look
        if (!any_.load(std::memory_order_relaxed)) return {};
        std::lock_guard guard(lock_);
        any_ = false;
        return std::exchange(waiting_, {});
    }

private:
    const size_t most_;
    std::mutex lock_;
    std::vector<T> waiting_;
    std::atomic<bool> any_ = false;
};
