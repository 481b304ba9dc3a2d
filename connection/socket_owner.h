// Who is at the other end of a connection on this machine.
#pragma once

#include <sys/types.h>

#include <optional>

#include "connection/connlib.h"

namespace quorvane {

// The user whose process has the other end, at whichever address of this machine. Nothing when it is on
// another machine, or when no process has it: the system makes connections before somebody accepts them, and
// keeps them for a while after a close.
std::optional<uid_t> user_at_other_end(CONN_HANDLE* connection);

// True when the other end is on this machine and belongs to our own user. Once it has been closed nobody
// knows whose it was: then `closed_counts` says.
bool is_our_own(CONN_HANDLE* connection, bool closed_counts);

}  // namespace quorvane
