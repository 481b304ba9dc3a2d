// Who is waited for while there is little room for more output, for how long, and who goes.
//
// The last reader is the one whose output has waited longest: what is kept for him fills the room of all.
// Senders wait for him, for a minute at most, while he takes 2 MB a second, and an eighth of what the fastest
// takes. His best of the last seven seconds counts, so that he may pause for five. Otherwise he goes, at
// once, before the others need the rest of the room. Then the next one is the last, and has what is left of
// the minute.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "connection/core/poller.h"
#include "connection/core/room.h"

namespace quorvane {

struct Reader {
    DescriptorId id;
    uint64_t pace;  // his best, as Pace has it
    int64_t waits;  // his oldest output, for so many milliseconds; 0: he has got everything
};

class SlowReaders {
public:
    // Nothing: nobody, for now. Asks for all readers only now and then, while room is scarce. Milliseconds,
    // by a clock that stands still while nobody polls.
    std::optional<DescriptorId> who_goes(const Room& room, int64_t now,
                                         const std::function<std::vector<Reader>()>& all_readers);
    bool is_one_waited_for() const { return is_one_waited_for_; }

private:
    bool is_worth_waiting_for(const Reader& last, const std::vector<Reader>& all);

    bool is_one_waited_for_ = false;
    int64_t last_look_ = 0, next_look_ = 0;
    // Since room became scarce:
    int64_t waited_ = 0;    // by senders
    uint64_t fastest_ = 0;  // a reader, while he wasn't held up by a slower one
};

}  // namespace quorvane
