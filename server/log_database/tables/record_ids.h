// The ids that rows get.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <deque>
#include <optional>

// Our own, for schema 7.0: eight digits of the clock's second, four of a counter, and the last four of our
// DBID. They never run ahead of the clock, so that a restart doesn't repeat them; only when it is set back by
// more than a minute, nobody waits for it.
class ClockIds {
public:
    ClockIds(unsigned long dbid, time_t now) : dbid_(dbid % 10000), second_(now) {}

    std::optional<uint64_t> next(time_t now) {  // nothing: wait for the next second
        if (used_ == numbers) {
            if (now <= second_ && second_ - now <= longest_wait) return std::nullopt;
            second_ = now;
            used_ = first_ = 0;
        }
        const uint64_t number = ++used_ % numbers;
        return (static_cast<uint64_t>(second_ % 100'000'000) * numbers + number) * 10'000 + dbid_;
    }
    // For rows that were taken back: the ids since begin() come again.
    void begin() { first_ = used_; }
    void begin_again() { used_ = first_; }
    // Its ids may be taken: the clock was set back, or the eight digits have begun anew, after three years.
    void leave_second() { used_ = numbers; }

private:
    static constexpr unsigned numbers = 10'000;
    static constexpr time_t longest_wait = 60;  // seconds
    const unsigned long dbid_;
    time_t second_;
    unsigned used_ = numbers;  // begins with the next second
    unsigned first_ = numbers;
};

// How large the next range is to be when the last one was too small.
inline int grown_range(int size, int percent) {
    constexpr int largest = 10'000;
    return std::min(size + std::max(size * percent / 100, percent > 0 ? 1 : 0), largest);
}

// Those of schema 8.0, which the database hands out in ranges.
class RangeIds {
public:
    void add(uint64_t first, uint64_t last) { ranges_.push_back({first, last}); }
    size_t ranges() const { return ranges_.size(); }
    uint64_t left() const {
        uint64_t count = 0;
        for (const Range& range : ranges_) count += range.last - range.next + 1;
        return count;
    }
    uint64_t next() {  // only while some are left
        const uint64_t id = ranges_.front().next++;
        if (id == ranges_.front().last) ranges_.pop_front();
        return id;
    }

private:
    struct Range {
        uint64_t next, last;
    };
    std::deque<Range> ranges_;
};
