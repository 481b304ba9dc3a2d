/*
 * Picks the reader that has to go when room for output is scarce, or decides that senders wait for
 * him. Each look finds the reader whose output is oldest and weighs his pace against a fixed least
 * and against the fastest one. The time waited adds up over looks and is forgotten only when half
 * of the room is free again.
 */
#include "connection/core/slow_readers.h"

#include <algorithm>
#include <utility>

#include "connection/core/pace.h"

namespace quorvane {

namespace {
constexpr int64_t slowest = 2000;  // bytes a millisecond
constexpr uint64_t far_slower = 8;
constexpr int64_t longest_wait = 60'000;
constexpr int64_t just_now = 1000;  // what came since then is on its way
constexpr int64_t between_looks = 100;
}  // namespace

std::optional<DescriptorId> SlowReaders::who_goes(const Room& room, int64_t now,
                                                  const std::function<std::vector<Reader>()>& all_readers) {
    if (!room.is_scarce()) {
        is_one_waited_for_ = false;
        next_look_ = 0;
        if (room.left() >= room.limit / 2) waited_ = 0, fastest_ = 0;
        return {};
    }
    if (now < next_look_) return {};
    const int64_t waited = std::min(now - last_look_, just_now);  // room comes and goes meanwhile
    last_look_ = now;
    next_look_ = now + between_looks;

    const std::vector<Reader> all = all_readers();
    // Of an empty list this is end(), which must not be read.
    const auto last = std::max_element(all.begin(), all.end(),
                                       [](const Reader& a, const Reader& b) { return a.waits < b.waits; });
    const bool does_one_wait = last != all.end() && last->waits;
    is_one_waited_for_ = does_one_wait && waited_ < longest_wait && is_worth_waiting_for(*last, all);
    if (is_one_waited_for_) waited_ += waited;
    if (!does_one_wait || is_one_waited_for_) return {};
    // Lets the caller ask again at once, with the same time, whether the next one must go, too.
    next_look_ = now;
    return last->id;
}

bool SlowReaders::is_worth_waiting_for(const Reader& last, const std::vector<Reader>& all) {
    uint64_t fastest = 0;
    bool have_others_all = false;
    for (const Reader& each : all) {
        fastest = std::max(fastest, each.pace);
        have_others_all |= &each != &last && each.waits < just_now && each.pace >= last.pace / 2;
    }
    // They get no more than he takes, so what counts is how fast they were before.
    if (have_others_all) fastest = std::max(fastest, fastest_);
    fastest_ = fastest;
    // Output that has waited 3000 ms asks for a pace of 6,000,000, if Pace::span is no shorter.
    const auto least = static_cast<uint64_t>(slowest * std::min(last.waits, Pace::span));
    return last.pace >= least && last.pace >= fastest / far_slower;
}

}  // namespace quorvane
