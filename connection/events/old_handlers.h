// Events for applications that gave handlers in place of a callback.
#pragma once

#include "connection/connlib.h"

namespace quorvane {

int OldConnectionEventProc(CONN_EVENT* event);  // its cookie is the connection's record

// To the callback that conn_set_closed_callback installed, if any.
void tell_closed(connection* record);
bool is_closing_told();

}  // namespace quorvane
