// How much a peer has taken or sent lately, in bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace quorvane {

// All amounts are those of two seconds, one after the other, so that it doesn't matter where a second ends.
class Pace {
public:
    static constexpr int64_t span = 2000;  // milliseconds, as all times

    void add(size_t bytes, int64_t now) {
        const int64_t second = now / 1000;
        for (int64_t next = std::max(newest_, second - kept) + 1; next <= second; ++next) at(next) = 0;
        newest_ = std::max(newest_, second);
        at(second) += bytes;
    }
    uint64_t lately(int64_t now) const { return until(now / 1000); }
    // The most in the last seconds: a pause doesn't count, nor the little that a system takes meanwhile.
    uint64_t best(int64_t now) const {
        uint64_t most = 0;
        for (int64_t ago = 0; ago < kept - 1; ++ago) most = std::max(most, until(now / 1000 - ago));
        return most;
    }

private:
    // A system without room gets its packets again at doubling intervals: 5 s of pause may look like 6.4.
    static constexpr int64_t kept = 9;
    uint64_t& at(int64_t second) { return bytes_[second % kept]; }
    uint64_t in(int64_t second) const {
        return second < 0 || second > newest_ || second <= newest_ - kept ? 0 : bytes_[second % kept];
    }
    uint64_t until(int64_t second) const { return in(second) + in(second - 1); }

    uint64_t bytes_[kept] = {};  // in each second
    int64_t newest_ = 0;
};

}  // namespace quorvane
