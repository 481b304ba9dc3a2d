// Puts the UUIDs of a process in order: each gets a time of its own, also when many are made at once or the
// clock is set back.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>

namespace quorvane {

struct UuidTime {
    uint32_t seconds;
    uint32_t ticks;  // of 100 nanoseconds; may run a little past the second's 10 million
    auto operator<=>(const UuidTime&) const = default;
};

class UuidTimes {
public:
    explicit UuidTimes(uint16_t random) : clock_sequence_(random % sequences) {}

    // Gives the next time for this reading of the clock, later than all others of the same clock sequence.
    // False: too many were made just now, read the clock again.
    bool next(UuidTime reading, UuidTime& time) {
        if (reading < last_reading_) {
            clock_sequence_ = std::max(1, (clock_sequence_ + 1) % sequences);
            last_time_ = {};
        }
        last_reading_ = reading;
        time = last_time_ < reading ? reading : UuidTime{last_time_.seconds, last_time_.ticks + 1};
        if (time.ticks - reading.ticks > most_ahead) return false;
        last_time_ = time;
        return true;
    }
    uint16_t clock_sequence() const { return clock_sequence_; }

private:
    static constexpr int sequences = 1 << 14;
    static constexpr uint32_t most_ahead = 0x7FFF;  // ticks that a time may be ahead of the clock

    uint16_t clock_sequence_;
    UuidTime last_reading_ = {};
    UuidTime last_time_ = {};
};

}  // namespace quorvane
