// Slows senders down while readers are waited for, so that a burst reaches everybody. Who these are is up to
// slow_readers.h.
//
// Whoever then has more to say than others, at once or in many small pieces, is read in small turns: his
// input waits, and his system stops him, until there is room again or his next turn comes. So those who send
// little aren't held up, and nobody waits for ever: keep-alive packets get their answer, and who reads only
// once he has sent all gets there.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "connection/core/pace.h"
#include "connection/core/poller.h"
#include "connection/core/room.h"

namespace quorvane {

class Brake {
public:
    // Who goes on: with is_in_turns(), each of them for one turn.
    std::vector<DescriptorId> begin_pass(int64_t now, const Room& room, bool is_one_waited_for);
    bool is_in_turns() const { return is_on_ || clock_ < application_behind_until_; }
    int64_t clock() const { return clock_; }  // milliseconds, without those in which nobody polled
    int longest_wait(int timeout) const { return held_.empty() || timeout < beat ? timeout : beat; }
    // What a pass has to do. It takes no longer when many send much.
    void begin_reading(const std::vector<ReadyDescriptor>& ready);

    // How many bytes a connection may be read now.
    struct Share {
        size_t most;
        bool is_turn;
    };
    Share share(bool has_turn) const;
    // After a turn: whether he has to wait for the next. `is_full`: he has more to say than it took.
    bool has_to_wait(const Pace& sent, bool is_full) const;
    bool hold(DescriptorId sender);  // true: he is the first of them, and whoever polls has to look for turns
    // It stores what senders with a turn say, and can't keep up.
    void application_is_behind() { application_behind_until_ = clock_ + 2 * beat; }

private:
    static constexpr int beat = 10;  // milliseconds between the turns of those who are held
    size_t turns() const;            // in this beat

    Room room_;
    bool is_on_ = false;
    std::deque<DescriptorId> held_;  // in the order of their turns
    int64_t clock_ = 0, last_pass_ = 0;
    size_t share_ = SIZE_MAX;  // of each connection in this pass
    int64_t next_turns_ = 0;
    int64_t application_behind_until_ = 0;
};

}  // namespace quorvane
