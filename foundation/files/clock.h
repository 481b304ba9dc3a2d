// The wall clock in milliseconds, and broken-down time for many threads at once.
#pragma once

#include <cstdint>
#include <ctime>

using g_ltime_t = int64_t;  // milliseconds since 1970-01-01 00:00 UTC

g_ltime_t g_ltime(g_ltime_t* t);             // now; also stored in `t` when given
tm* g_localtime(const time_t* t, tm* tm_r);  // `tm_r`, or nothing when the time can't be told
tm* g_gmtime(const time_t* t, tm* tm_r);
