// For what may happen without end and should be told now and then: a flood must not fill the log.
#pragma once

#include <chrono>
#include <mutex>
#include <utility>

namespace quorvane {

class Seldom {  // any thread
public:
    explicit Seldom(int most = 1) : most_(most) {}  // times a minute

    // How often it happened since it was last told, this time included; 0: it isn't to be told now. With no
    // `times` it only asks for what was left untold.
    int happened(int times = 1) {
        const std::lock_guard guard(lock_);
        const auto now = std::chrono::steady_clock::now();
        if (now >= minute_end_) {
            minute_end_ = now + std::chrono::minutes(1);
            left_ = most_;
        }
        count_ += times;
        return count_ > 0 && left_ > 0 && left_-- ? std::exchange(count_, 0) : 0;
    }
    // At the end, when there is no later: how often it was left untold.
    int rest() {
        const std::lock_guard guard(lock_);
        return std::exchange(count_, 0);
    }

private:
    const int most_;
    std::mutex lock_;
    std::chrono::steady_clock::time_point minute_end_;
    int left_ = 0, count_ = 0;
};

}  // namespace quorvane
