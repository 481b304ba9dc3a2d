#include "foundation/text/timestr.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <tuple>

#include "foundation/files/clock.h"
#include "foundation/text/safe.h"

namespace {

std::atomic<int> time_stamp_in_UTC{0};

constexpr size_t text_size = 26;

const char* format_time(char (&text)[text_size], const char* format, time_t second) {
    tm broken_down = {};
    if (time_stamp_in_UTC)
        g_gmtime(&second, &broken_down);
    else
        g_localtime(&second, &broken_down);
    if (!format || strftime(text, text_size - 1, format, &broken_down) == 0) text[0] = '\0';
    return text;
}

// A text of which only the fraction of the second is written anew on every call.
class StampText {
public:
    explicit StampText(const char* format) : format_(format) {}

    char* at(const timeval& time) {
        const int utc = time_stamp_in_UTC;
        if (length_ == 0 || time.tv_sec != second_ || utc != utc_) {
            length_ = strlen(format_time(text_, format_, time.tv_sec));
            second_ = time.tv_sec;
            utc_ = utc;
        }
        snprintf(text_ + length_, text_size - length_, ".%04u",
                 static_cast<unsigned>(time.tv_usec / 100) % 10000);
        return text_;
    }

private:
    const char* format_;
    size_t length_ = 0;
    time_t second_ = 0;
    int utc_ = 0;
    char text_[text_size] = "";
};

}  // namespace

int time__stamp_UTC(int utc) {
    return utc < 0 ? time_stamp_in_UTC.load() : time_stamp_in_UTC.exchange(utc);
}
int _conn_is_utc_time() {
    return time_stamp_in_UTC;
}

timeval usectime() {
    timeval now;
    gettimeofday(&now, nullptr);
    return now;
}

timeval usectime_ex(unsigned milliseconds) {
    timeval later = usectime();
    later.tv_sec += milliseconds / 1000;
    later.tv_usec += milliseconds % 1000 * 1000;
    if (later.tv_usec >= 1000000) {
        later.tv_sec++;
        later.tv_usec -= 1000000;
    }
    return later;
}

void get_usec_time(_time_value* now) {
    if (!now) return;
    const timeval time = usectime();
    *now = {static_cast<int32_t>(time.tv_sec), static_cast<int32_t>(time.tv_usec)};
}

const char* time__stamp() {
    return time__stamp_from_timeval(usectime());
}

const char* time__stamp_from_timeval(const timeval& time) {
    constexpr size_t time_of_day = 9, hour_and_tens = 4;
    thread_local StampText stamp("%m/%d/%y %H:%M:%S");
    thread_local char time_prev[hour_and_tens] = {};

    char* text = stamp.at(time);
    if (memcmp(time_prev, text + time_of_day, hour_and_tens) == 0) return text + time_of_day;
    memcpy(time_prev, text + time_of_day, hour_and_tens);
    return text;
}

const char* time__str() {
    thread_local StampText stamp("%H:%M:%S");
    return stamp.at(usectime());
}

const char* time_stamp_str() {
    thread_local char text[text_size];
    return format_time(text, "%m/%d/%y@%H:%M:%S", time(nullptr));
}

const char* date__str() {
    thread_local char text[text_size];
    return format_time(text, "%m/%d/%y", time(nullptr));
}

const char* date__str_fmt(const char* format) {
    thread_local char text[text_size];
    return format_time(text, format, time(nullptr));
}

int month_to_int(const char* month) {
    constexpr const char* months[] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                      "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
    for (size_t i = 0; i < std::size(months); i++)
        if (safe_stricmp(month, months[i]) == 0) return static_cast<int>(i) + 1;
    return -1;
}

int compare_date_val(int year1, int month1, int day1, int year2, int month2, int day2) {
    const auto order = std::tie(year1, month1, day1) <=> std::tie(year2, month2, day2);
    return order < 0 ? -1 : order > 0;
}

int compare_date_str(const char* date1, const char* date2) {
    struct Date {
        int year, month, day;
        bool read(const char* text) {
            char name[4];
            if (!text || sscanf(text, "%d-%3s-%d", &day, name, &year) != 3) return false;
            month = month_to_int(name);
            return true;
        }
    } a, b;
    if (!a.read(date1) || !b.read(date2)) return 0;
    return compare_date_val(a.year, a.month, a.day, b.year, b.month, b.day);
}
