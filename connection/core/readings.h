// Which threads have a connection's input in hand. So long as one has, of which it may have more to pass on,
// the others leave the connection alone, unless that thread waits for more from within a callback. What the
// application reads in place it finishes first, even then.
#pragma once

#include <thread>
#include <vector>

#include "connection/transport/output.h"

namespace quorvane {

class FDPort;
class Reading;
struct PORT_SCAN_ARGS;

class Readings {
public:
    bool is_read_elsewhere(FDPort& port);  // then its reader looks again
    void give_up_mine();                   // the calling thread waits
    // It polls from within callbacks: what layers still have of the input in hand comes before any other.
    void go_on_inside(const PORT_SCAN_ARGS& scan);
    // The input in which these bytes stand, or null.
    const OutputPiece* holder_of(const char* begin, const char* end) const;

private:
    friend class Reading;
    std::vector<Reading*> all_;
};

// The calling thread reads, for its own lifetime.
class Reading {
public:
    Reading(FDPort& port, const OutputPiece& input);       // takes over its hold on the block
    explicit Reading(FDPort& port) : Reading(port, {}) {}  // the application decides first how to go on
    ~Reading();
    Reading(const Reading&) = delete;
    Reading& operator=(const Reading&) = delete;

private:
    friend class Readings;
    void give_up();
    bool gives_way() const { return thread_ == std::this_thread::get_id() && !in_place_; }

    Readings& readings_;
    OutputBlocks& blocks_;
    FDPort& port_;
    bool is_given_up_ = false;
    const OutputPiece input_;
    const std::thread::id thread_;
    const bool in_place_;
    bool more_came_ = false;  // as another thread has noticed
};

}  // namespace quorvane
