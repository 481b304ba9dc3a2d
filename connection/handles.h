// A connection is known by its handle, and to the older interface and in logs by a number: its descriptor's.
#pragma once

#include "connection/connlib.h"

namespace quorvane {

inline CONN_HANDLE* handle_of(int number) {
    return reinterpret_cast<CONN_HANDLE*>(static_cast<intptr_t>(number));
}
inline int number_of(CONN_HANDLE* handle) {
    return static_cast<int>(reinterpret_cast<intptr_t>(handle));
}

}  // namespace quorvane
