/*
 * Checks that the tick thread counts without giving the instance any events, stops for good, and
 * doesn't start once disabled.
 */
#include "connection/timer_thread.h"

#include <gtest/gtest.h>

#include "connection/connlib.h"

TEST(TimerThread, CountsBesideAnInstanceUntilItIsStopped) {
    ASSERT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), 0);
    ConnTimerThread ticking, disabled;
    EXPECT_EQ(ticking.Start(), 0);
    while (ticking.ticks() < 3) ConnSleep(1);
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 0, nullptr), 5) << "nothing reaches the instance";
    TIMER_MSG tick{};
    ticking.ReturnMessage(&tick);
    EXPECT_EQ(ticking.returned(), 1);
    ticking.Stop();
    const int64_t ticks = ticking.ticks();

    // Holds for the whole process, so it comes after the start that has to work.
    ConnDisableTimerThread();
    EXPECT_EQ(disabled.Start(), 0);
    // Time for about three ticks, if either thread ran.
    ConnSleep(30);
    EXPECT_EQ(disabled.ticks(), 0);
    EXPECT_EQ(ticking.ticks(), ticks);
    ConnCleanup(nullptr);
}
