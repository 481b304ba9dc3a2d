// Handles that are clients of a Tarnwick elsewhere.
#pragma once

#include <functional>

#include "database/library.h"

namespace quorvane {

// False, and an error, when it can't be reached. In the asynchronous mode it is reached later, and
// `configure` is called then.
bool link_to_server(const HandleOwner& handle, const DOPENSERVERPARAM& how,
                    std::function<int(Handle&)> configure);

}  // namespace quorvane
