// Slows senders down while those who read can't keep up with them, so that a burst reaches everybody.
//
// When output nears its limit, whoever has more to say than others, at once or in many small pieces, is read
// in small turns: his input waits, and his system stops him, until others have taken enough or his next turn
// comes. So those who send little aren't held up, and nobody waits for ever: keep-alive packets get their
// answer, and who reads only once he has sent all gets there. Nobody waits for a reader who is far slower
// than the others.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <vector>

#include "connection/core/poller.h"

namespace quorvane {

class ConnLib;
class FDPort;

// How much a peer has taken or sent lately, in bytes. What passed a moment ago counts half.
class Pace {
public:
    void add(size_t bytes, int64_t now) {
        recent_ = at(now) + static_cast<double>(bytes);
        time_ = now;
    }
    double at(int64_t now) const {
        return now > time_ ? recent_ * std::exp2(static_cast<double>(time_ - now) / moment) : recent_;
    }
    // The same before a pause, which may take some seconds.
    double before_pause(int64_t now) const { return now - time_ < longest_pause ? recent_ : 0; }
    // What a peer has that takes so many bytes a second.
    static constexpr double steady(double bytes) { return bytes * moment / 1000 / 0.693; }

private:
    static constexpr int moment = 1000, longest_pause = 3000;  // milliseconds
    double recent_ = 0;
    int64_t time_ = 0;
};

class Brake {
public:
    explicit Brake(ConnLib& lib) : lib_(lib) {}

    // How many bytes a connection may be read now.
    struct Share {
        size_t most;
        bool is_turn;
    };
    Share share(bool has_turn) const;
    // This one has had its turn, and filled it if it has more to say. It may have to wait for the next. To be
    // called last: it may be closed when this returns.
    void end_turn(FDPort& port, bool is_full);
    // It stores what this one sends, and can't keep up: the next reading is a turn.
    void application_is_behind(FDPort& port);

    int64_t clock() const { return clock_; }  // milliseconds, without those in which nobody polled
    void begin_pass();                        // lets those go on whose turn it is
    // What a pass has to do. It takes no longer when many send much.
    void begin_reading(const std::vector<ReadyDescriptor>& ready);
    int longest_wait(int timeout) const { return held_.empty() || timeout < beat ? timeout : beat; }
    void look();                             // after input: whether output nears its limit
    void someone_left() { next_look_ = 0; }  // for whom much of it waited

private:
    bool is_on() const;

    static constexpr int beat = 10;  // milliseconds between the turns of those who are held

    size_t used() const;
    size_t reserve() const;
    size_t near() const;
    size_t room() const;
    size_t turns() const;  // in this beat

    ConnLib& lib_;
    std::deque<DescriptorId> held_;  // in the order of their turns
    int64_t clock_ = 0, last_pass_ = 0;
    size_t share_ = SIZE_MAX;  // of each connection in this pass
    int64_t next_turns_ = 0;
    int64_t application_behind_until_ = 0;
    bool is_read_ = false;  // the output that has waited longest, about as fast as that of others
    double fastest_ = 0;    // a reader, since much has waited
    int64_t next_look_ = 0;
};

}  // namespace quorvane
