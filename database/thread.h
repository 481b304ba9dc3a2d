// The server of database workers in our own thread, as handles see it.
#pragma once

#include "database/library.h"

namespace quorvane {

void link_to_session(const HandleOwner& handle, int workers);

}  // namespace quorvane
