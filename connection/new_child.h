// A process that was forked and has not polled since: what it has of the library is still its parent's.
#pragma once

namespace quorvane {

inline constinit thread_local bool is_new_child = false;

}  // namespace quorvane
