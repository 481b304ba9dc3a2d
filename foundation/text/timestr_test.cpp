#include "foundation/text/timestr.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>

#include "foundation/files/clock.h"

namespace {

class TimeStamps : public testing::Test {
protected:
    TimeStamps() { time__stamp_UTC(1); }
    ~TimeStamps() override { time__stamp_UTC(0); }
};

TEST_F(TimeStamps, ShowTheDateOnlyWhenTheTenMinutesChange) {
    constexpr time_t noon = 1766750400;  // 12/26/25 12:00:00
    const struct {
        timeval time;
        const char* text;
    } known[] = {
        {{noon, 999999}, "12/26/25 12:00:00.9999"}, {{noon, 50}, "12:00:00.0000"},
        {{noon + 599, 12345}, "12:09:59.0123"},     {{noon + 600, 0}, "12/26/25 12:10:00.0000"},
        {{noon + 86400 + 600, 0}, "12:10:00.0000"}, {{noon, 0}, "12/26/25 12:00:00.0000"},
    };
    std::thread([&known] {  // a new thread's first stamp has the date
        for (const auto& [time, text] : known) EXPECT_STREQ(time__stamp_from_timeval(time), text);
    })
        .join();
}

TEST_F(TimeStamps, FollowTheSwitch) {
    setenv("TZ", "XYZ-5", 1);
    tzset();
    EXPECT_EQ(time__stamp_UTC(-1), 1);
    const std::string utc = date__str_fmt("%H");
    EXPECT_EQ(time__stamp_UTC(0), 1);
    EXPECT_EQ(_conn_is_utc_time(), 0);
    const std::string local = date__str_fmt("%H");
    EXPECT_EQ((std::stoi(local) - std::stoi(utc) + 24) % 24, 5);
    unsetenv("TZ");
    tzset();
}

TEST(Times, TextsOfNow) {
    EXPECT_EQ(strlen(time__str()), strlen("HH:MM:SS.ffff"));
    EXPECT_EQ(strlen(time_stamp_str()), strlen("MM/DD/YY@HH:MM:SS"));
    EXPECT_EQ(strlen(date__str()), strlen("MM/DD/YY"));
    EXPECT_STREQ(date__str_fmt("far more than twenty-four characters"), "");
}

TEST(Times, ADeadlineLiesSoMuchLater) {
    const auto milliseconds = [](const timeval& time) {
        return time.tv_sec * int64_t{1000} + time.tv_usec / 1000;
    };
    const timeval deadline = usectime_ex(1999);
    EXPECT_LT(deadline.tv_usec, 1000000);
    EXPECT_NEAR(milliseconds(deadline), g_ltime(nullptr) + 1999, 100);
}

TEST(Dates, Compare) {
    const struct {
        const char *a, *b;
        int order;
    } known[] = {
        {"01-Jan-2020", "31-Dec-2019", 1},  {"15-Mar-2021", "15-mar-2021", 0},
        {"15-Mar-2021", "16-mar-2021", -1}, {"nonsense", "01-Jan-2020", 0},
        {"01-Xyz-2020", "01-Jan-2020", -1}, {nullptr, "01-Jan-2020", 0},
    };
    for (const auto& [a, b, order] : known) EXPECT_EQ(compare_date_str(a, b), order) << b;
    EXPECT_EQ(month_to_int("Sept"), -1);
}

}  // namespace
