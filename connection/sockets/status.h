// The older interface reports success as 0 or a number, failure as -1.
#pragma once

#include "connection/handles.h"

namespace quorvane {

// Names the call that failed, "ConnWrite(...)" say, while debug lines are on.
bool succeeded(const char* call, int result);
inline int as_status(const char* call, int result) {
    return succeeded(call, result) ? 0 : -1;
}

// A number in a parameter list, where command lines and property texts leave it as text.
int conn_cfg_get_number(xkv_list_tag* list, const char* key, int absent);

}  // namespace quorvane
