/*
 * Tests the order, the handles, the periods and the refusals of ConnTimerQueue, with a fresh queue
 * for each test. Most tests move time by giving take() a later moment instead of sleeping; only
 * the periodic test waits, because a fixed delay is armed by the real clock.
 */
#include "connection/timers/timer_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

using namespace quorvane;

namespace {

int nothing(CONN_EVENT*) {
    return 0;
}

class Timers : public testing::Test {
protected:
    CONN_HTIMER* create(uint64_t arg, int milliseconds, int flags = 0) {
        CONN_CREATE info{};
        info.arg = arg;
        info.flags = flags;
        CONN_HTIMER* handle = nullptr;
        EXPECT_EQ(queue.create(&info, nothing, milliseconds, &handle), CONN_SUCCESS);
        return handle;
    }
    std::vector<uint64_t> due_within(int milliseconds) {
        std::vector<uint64_t> args;
        // Read once before the loop, so that nothing armed meanwhile is taken.
        const uint64_t armed = queue.armed();
        while (const auto timer = queue.take(g_clock64() + milliseconds, armed))
            args.push_back(timer->event.arg);
        return args;
    }

    ConnTimerQueue queue;
};

TEST_F(Timers, ComeInTheOrderOfTheirTimesThenOfTheirCreation) {
    std::vector<uint64_t> expected;
    // 7919 and 500 share no factor, so each delay from 0 to 499 seconds occurs once: 0, 419, 338
    // and so on. Steps of a whole second outweigh the milliseconds that creation takes.
    for (uint64_t i = 0; i < 500; ++i) create(i, static_cast<int>(i * 7919 % 500) * 1000);
    for (uint64_t time = 0; time < 500; ++time)
        for (uint64_t i = 0; i < 500; ++i)
            if (i * 7919 % 500 == time) expected.push_back(i);
    // Equal delays: if both fall in the same millisecond, the order of arming decides.
    create(1000, 600'000);
    create(1001, 600'000);
    expected.insert(expected.end(), {1000, 1001});
    EXPECT_EQ(due_within(700'000), expected);
    EXPECT_FALSE(queue.next_due());
}

TEST_F(Timers, AHandleNamesItsTimerWhileThatIsArmed) {
    CONN_HTIMER* once = create(1, 0);
    CONN_HTIMER* deleted = create(2, 0);
    EXPECT_EQ(queue.remove(deleted), CONN_SUCCESS);
    EXPECT_EQ(due_within(0), std::vector<uint64_t>{1});
    // The slots were freed in the order 2, 1, so this timer gets slot 2 and the next slot 1, both
    // in generation 2. The old handles carry generation 1 and must not hit them.
    create(3, 0);  // in one of their places
    create(4, 0);
    for (CONN_HTIMER* stale : {once, deleted, static_cast<CONN_HTIMER*>(nullptr)})
        EXPECT_EQ(queue.remove(stale), CONN_ERROR_TIMERID);
    EXPECT_EQ(due_within(0), (std::vector<uint64_t>{3, 4}));
}

TEST_F(Timers, PeriodicOnesCatchUpOrStartAfresh) {
    create(1, 20, CONN_TIMER_FIXED_RATE);
    CONN_HTIMER* delay = create(2, 20, CONN_TIMER_FIXED_DELAY);
    std::this_thread::sleep_for(std::chrono::milliseconds(65));
    std::vector<uint64_t> ran;
    // The moment is fixed while armed() is asked anew each time. So the fixed rate runs for 20, 40
    // and 60 ms, whereas the fixed delay, armed from the current clock, lies beyond this moment. A
    // longer sleep only adds beats to the first.
    const int64_t now = g_clock64();
    while (const auto timer = queue.take(now, queue.armed())) ran.push_back(timer->event.arg);
    EXPECT_GE(std::count(ran.begin(), ran.end(), 1), 3);
    EXPECT_EQ(std::count(ran.begin(), ran.end(), 2), 1);
    // A periodic timer keeps its handle after it has fired.
    EXPECT_EQ(queue.remove(delay), CONN_SUCCESS);
}

TEST_F(Timers, RefusesWhatCanNeverBeRight) {
    CONN_HTIMER* handle = nullptr;
    CONN_CREATE periodic{};
    periodic.flags = CONN_TIMER_FIXED_RATE;
    EXPECT_EQ(queue.create(nullptr, nullptr, 1, &handle), CONN_ERROR_ARG);
    EXPECT_EQ(queue.create(nullptr, nothing, 1, nullptr), CONN_ERROR_ARG);
    EXPECT_EQ(queue.create(nullptr, nothing, -1, &handle), CONN_ERROR_ARG);
    EXPECT_EQ(queue.create(&periodic, nothing, 0, &handle), CONN_ERROR_ARG);
    // A refused call must leave nothing armed.
    EXPECT_FALSE(queue.next_due());
}

}  // namespace
