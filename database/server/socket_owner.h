// Who is at the other end of a connection on this machine.
#pragma once

#include "connection/connlib.h"

// False when the other end is on this machine and belongs to another user, or to nobody any more.
bool is_own_or_remote(CONN_HANDLE* connection);
