// The older interface names a connection by an int and reports success as 0 or a number, failure as -1.
#pragma once

#include "connection/connlib.h"

inline CONN_HANDLE* handle_of(int fd) {
    return reinterpret_cast<CONN_HANDLE*>(static_cast<intptr_t>(fd));
}
inline int number_of(CONN_HANDLE* handle) {
    return static_cast<int>(reinterpret_cast<intptr_t>(handle));
}

// Names the call that failed, "ConnWrite(...)" say, while debug lines are on.
bool succeeded(const char* call, int result);
inline int as_status(const char* call, int result) {
    return succeeded(call, result) ? 0 : -1;
}

// A number in a parameter list, where command lines and property texts leave it as text.
int conn_cfg_get_number(xkv_list_tag* list, const char* key, int absent);
