// Time stamps and date texts, in local time or UTC by one switch for the whole process. Each function keeps
// its text for each thread; it is valid until that thread's next call of the same function.
#pragma once

#include <sys/time.h>

#include <cstdint>

struct _time_value {
    int32_t tv_sec;
    int32_t tv_usec;
};
using time_val_t = _time_value;

int time__stamp_UTC(int utc);  // 0: local time, above: UTC, below: only asks; the previous setting
int _conn_is_utc_time();

timeval usectime();                          // now
timeval usectime_ex(unsigned milliseconds);  // so much later than now
void get_usec_time(_time_value* now);

// MM/DD/YY HH:MM:SS.ffff; without the date while the hour and the tens of minutes stay those of this
// thread's last stamp.
const char* time__stamp();
const char* time__stamp_from_timeval(const timeval& time);
const char* time__str();                        // HH:MM:SS.ffff
const char* time_stamp_str();                   // MM/DD/YY@HH:MM:SS
const char* date__str();                        // MM/DD/YY
const char* date__str_fmt(const char* format);  // by strftime; empty when longer than 24 characters

int month_to_int(const char* month);  // 1 for "JAN" in any letter case, -1 for no month
int compare_date_val(int year1, int month1, int day1, int year2, int month2, int day2);  // -1, 0 or 1
int compare_date_str(const char* date1, const char* date2);  // as in 15-Dec-2026; 0 when one is unreadable
