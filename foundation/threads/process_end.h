// Once the process has been told to end, everything that still waits for something shares one deadline.
#pragma once

#include <chrono>

namespace quorvane {

constexpr auto time_to_end = std::chrono::seconds(2);
constexpr auto longest_end = std::chrono::seconds(10);       // then the hub is killed, wherever it stands
constexpr auto extra_time_to_end = std::chrono::seconds(4);  // while others still take what is meant for them

void begin_process_end();  // signal handlers may call it, too; the first call counts
bool is_process_ending();  // whoever waits for another process at the user's cost gives up then

// Signals without a handler end any process but a container's first, which ignores them. With this, the
// signal ends that, too. One that is ignored on purpose stays so.
void end_at_signal(int signal);

// Two seconds after that, unless it was put off; while nobody has asked for the end, two seconds from now.
std::chrono::steady_clock::time_point end_deadline();
void put_off_end(std::chrono::steady_clock::time_point to);  // by the extra time at most
std::chrono::steady_clock::time_point forced_end();          // the longest after that

}  // namespace quorvane
