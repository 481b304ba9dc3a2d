/*
 * Lets one thread at a time pass on a connection's input. A Reading enters itself in a list that
 * all threads share; another thread that finds it there marks it, pauses the port and leaves. When
 * the Reading is given up or ends, a marked port is resumed, so that its input is looked at again.
 * A thread that waits within a callback gives up its entries early.
 */
#include "connection/core/readings.h"

#include <algorithm>
#include <utility>

#include "connection/core/engine.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

Reading::Reading(FDPort& port, const OutputPiece& input)
    : readings_(port.lib().readings),
      blocks_(port.lib().output_blocks),
      port_(port),
      input_(input),
      thread_(std::this_thread::get_id()),
      in_place_(port.connection().messages_in_place) {
    readings_.all_.push_back(this);
}

Reading::~Reading() {
    give_up();
    readings_.all_.erase(std::find(readings_.all_.begin(), readings_.all_.end(), this));
    if (input_.block) blocks_.release(input_);
}

// A second call does nothing, so the destructor may follow give_up_mine.
void Reading::give_up() {
    if (!std::exchange(is_given_up_, true) && more_came_ && port_.in_use())
        port_.resume_input(FDPort::READ_ELSEWHERE);
}

bool Readings::is_read_elsewhere(FDPort& port) {
    for (Reading* each : all_) {
        if (&each->port_ != &port || each->is_given_up_ || each->gives_way()) continue;
        each->more_came_ = true;
        port.pause_input(FDPort::READ_ELSEWHERE);
        return true;
    }
    return false;
}

void Readings::give_up_mine() {
    for (Reading* each : all_)
        if (each->gives_way()) each->give_up();
}

void Readings::go_on_inside(const PORT_SCAN_ARGS& scan) {
    // Collected first, so that the second loop doesn't walk all_, which may change under Control.
    std::vector<FDPort*> mine;  // all that the thread is inside of, which keeps them
    for (const Reading* each : all_)
        if (each->gives_way()) mine.push_back(&each->port_);
    for (FDPort* each : mine)
        if (each->in_use() && !each->is_paused(FDPort::UNTOLD) && scan.includes(each->connection().handle))
            each->connection().Control(PORT_GO_ON, nullptr, 0);
}

const OutputPiece* Readings::holder_of(const char* begin, const char* end) const {
    for (const Reading* each : all_) {
        const OutputPiece& input = each->input_;
        if (input.block && begin >= input.data() && end <= input.data() + input.size()) return &input;
    }
    return nullptr;
}

}  // namespace quorvane
