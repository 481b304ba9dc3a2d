#include "foundation/files/clock.h"

#include <sys/time.h>

g_ltime_t g_ltime(g_ltime_t* t) {
    timeval now;
    gettimeofday(&now, nullptr);
    const g_ltime_t milliseconds = g_ltime_t{now.tv_sec} * 1000 + now.tv_usec / 1000;
    if (t) *t = milliseconds;
    return milliseconds;
}

tm* g_localtime(const time_t* t, tm* tm_r) {
    return t && tm_r ? localtime_r(t, tm_r) : nullptr;
}
tm* g_gmtime(const time_t* t, tm* tm_r) {
    return t && tm_r ? gmtime_r(t, tm_r) : nullptr;
}
