#include "connection/core/brake.h"

#include <algorithm>
#include <utility>

#include "connection/core/engine.h"
#include "connection/handles.h"
#include "connection/transport/fd_port.h"

namespace quorvane {

namespace {

// Who has waited longest for his output is waited for while he takes so much a second, and not far less than
// the fastest.
constexpr double slowest = 2'000'000, far_slower = 8;
constexpr size_t turn = 4096, most_turns = 16;  // of a beat
constexpr size_t first_turn = 8 * turn;         // an alarm, with all that led to it
constexpr size_t part_of_room = 64;             // which one may send in a moment, and not wait
constexpr size_t bytes_of_a_pass = 1 << 20;     // some milliseconds
constexpr int64_t longest_pass = 50;            // milliseconds

}  // namespace

// Long messages that have arrived in part become output soon.
size_t Brake::used() const {
    return lib_.output_blocks.size() + lib_.held_input;
}

size_t Brake::reserve() const {
    return lib_.limits.output / 8;
}

size_t Brake::near() const {
    return lib_.limits.brake ? lib_.limits.output - reserve() : SIZE_MAX;
}

bool Brake::is_on() const {
    return is_read_ && used() > near();
}

size_t Brake::room() const {
    return lib_.limits.output - std::min(used(), lib_.limits.output);
}

Brake::Share Brake::share(bool has_turn) const {
    if (has_turn) return {turn, true};
    return is_on() ? Share{std::min(share_, first_turn), true} : Share{share_, false};
}

void Brake::begin_reading(const std::vector<ReadyDescriptor>& ready) {
    share_ = SIZE_MAX;
    if (!lib_.limits.brake) return;
    const auto senders = std::count_if(ready.begin(), ready.end(),
                                       [](const ReadyDescriptor& each) { return each.events & READABLE; });
    if (senders) share_ = std::max(turn, bytes_of_a_pass / static_cast<size_t>(senders));
}

void Brake::end_turn(FDPort& port, bool is_full) {
    const bool sends_much = is_full || port.sent().at(clock_) > static_cast<double>(room() / part_of_room);
    if (!sends_much || port.is_paused(FDPort::HELD_BACK)) return;
    port.pause_input(FDPort::HELD_BACK);
    held_.push_back(lib_.id_of(port.fd()));
    if (held_.size() == 1) lib_.wake();  // who waits has to look for its turn
    // Its own polls may stand far behind in what waits.
    if (ConnProtocol* protocol = port.connection().protocol()) protocol->show_life();
}

// While it is behind, somebody who gets a turn says so in each beat.
void Brake::application_is_behind(FDPort& port) {
    if (!lib_.limits.brake) return;
    application_behind_until_ = clock_ + 2 * beat;
    port.give_turn();
}

// The fewer, the less room there is: the slowest reader takes less than all of them could bring.
size_t Brake::turns() const {
    return std::min(most_turns, 1 + room() / (reserve() / most_turns + 1));
}

void Brake::begin_pass() {
    clock_ += std::min(lib_.now - std::exchange(last_pass_, lib_.now), longest_pass);
    if (held_.empty()) return;
    const bool in_turns = is_on() || clock_ < application_behind_until_;
    if (in_turns && clock_ < next_turns_) return;
    size_t count = held_.size();
    if (in_turns) {
        next_turns_ = clock_ + beat;
        count = turns();
    } else if (used() <= near()) {
        count = 1 + (near() - used()) / OutputBlocks::block_size;
    }
    for (; count && !held_.empty(); --count) {
        const Visit port = lib_.find(held_.front());
        held_.pop_front();
        if (!port) continue;
        if (in_turns) port->transport().give_turn();
        port->transport().resume_input(FDPort::HELD_BACK);
    }
}

// Whoever has waited longest is the next to be dropped. Is that one worth waiting for? While senders wait,
// others take no more than he does, so what counts is how fast they were before.
void Brake::look() {
    if (used() <= near()) {
        next_look_ = 0;
        if (used() <= near() / 2) fastest_ = 0;
        return;
    }
    if (clock_ < next_look_) return;
    next_look_ = clock_ + beat;
    int64_t since = INT64_MAX;
    double pace = 0;
    for (int fd = 0; static_cast<size_t>(fd) < lib_.table_size(); ++fd) {
        const Visit port = lib_.find(handle_of(fd));
        if (!port) continue;
        const FDPort& transport = port->transport();
        const double its_pace = transport.taken().before_pause(clock_);
        fastest_ = std::max(fastest_, its_pace);
        if (!transport.output_size() || transport.oldest_output() >= since) continue;
        since = transport.oldest_output();
        pace = its_pace;
    }
    is_read_ = pace >= Pace::steady(slowest) && pace * far_slower >= fastest_;
}

}  // namespace quorvane
