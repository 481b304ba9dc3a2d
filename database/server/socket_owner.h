// Who is at the other end of a connection on this machine.
#pragma once

#include "connection/connlib.h"

// True when the other end is on this machine, at whichever of its addresses, and belongs to our own user.
bool is_our_own(CONN_HANDLE* connection);
