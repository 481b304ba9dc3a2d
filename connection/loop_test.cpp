/*
 * Tests Loop and Timer with real threads, signals and descriptors: order, nesting, exceptions, an
 * instance that another thread ends, and a shortage of descriptors. Polls of an hour stand where
 * something has to end or prevent the wait, so a lost wake-up shows as a test that hangs. Tests
 * that share an instance start it themselves, let a second thread join it, and clean up once the
 * Loop is gone.
 */
#include "connection/loop.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <future>
#include <thread>

#include "connection/connlib.h"
#include "connection/thrown.h"

using namespace quorvane;

namespace {

TEST(LoopTest, DoesWhatOthersPostInOrderAndAllOfItBeforeItEnds) {
    std::vector<int> order;
    {
        Loop loop("worker");
        loop.call([&] { EXPECT_EQ(Loop::current(), &loop); });
        for (int i = 0; i < 1000; i++) loop.post([&order, i] { order.push_back(i); });
        // Posts from the loop's own thread, perhaps while the destructor already waits. close
        // looks again until the list is empty, so 1000 has to come, and last.
        loop.post([&] { loop.post([&order] { order.push_back(1000); }); });
    }
    ASSERT_EQ(order.size(), 1001u);
    for (int i = 0; i <= 1000; i++) EXPECT_EQ(order[i], i);
    // The worker set the pointer of its own thread, not of this one.
    EXPECT_EQ(Loop::current(), nullptr);
}

TEST(LoopTest, RunsNothingPostedInsideACallback) {
    Loop loop;
    bool in_callback = false, done = false;
    Timer timer = loop.after(1, [&] {
        in_callback = true;
        loop.post([&] {
            EXPECT_FALSE(in_callback);
            done = true;
        });
        // Both polls run at depth 2 and so must leave the posted work alone. The outer poll does
        // it after the callback has returned, when in_callback is false again.
        loop.poll(0);
        loop.poll(1);
        in_callback = false;
    });
    while (!done) loop.poll(1000);
}

TEST(LoopTest, PollsOnlyWhereItsOwnThreadDoes) {
    ASSERT_EQ(ConnStartup(0, CONN_MULTI_THREADED, nullptr), CONN_SUCCESS);
    CONN_INSTANCE* instance = nullptr;
    ASSERT_EQ(ConnGetInstance(&instance), CONN_SUCCESS);
    {
        Loop loop;
        // Runs the work in a timer's callback under a bare ConnPoll. depth_ stays 0 there, so
        // is_polling() can only learn of it from Entered::by_this_thread.
        const auto run = [](const std::function<void()>& work) {
            const Timer callback = Loop::after(0, work);
            while (callback.is_running()) ConnPoll(CONN_POLL_ALL, 1000, nullptr);
        };
        // One tells that the other thread is inside its callback, the other lets it out. In
        // between, is_polling() is asked while another thread is surely busy on the same instance.
        std::promise<void> inside, enough;
        std::thread other([&] {
            ConnStartup(0, CONN_JOIN, instance);
            run([&] {
                inside.set_value();
                enough.get_future().wait();
            });
        });
        inside.get_future().wait();
        EXPECT_FALSE(loop.is_polling());
        enough.set_value();
        other.join();
        run([&] { EXPECT_TRUE(loop.is_polling()); });
    }
    ConnCleanup(nullptr);
}

TEST(LoopTest, GoesOnAfterWorkHasThrown) {
    Loop loop;
    std::vector<int> done;
    // The first of three throws, and the other two must still run, as do_posted has already taken
    // all of them off the list.
    for (const int each : {1, 2, 3}) {
        loop.post([&done, each] {
            done.push_back(each);
            if (each == 1) throw each;
        });
    }
    EXPECT_THROW(loop.poll(1000), int);
    const Timer timer = loop.after(1, [] { throw 2; });
    // Loops because a poll may return before the timer is due.
    EXPECT_THROW(while (true) loop.poll(1000), int);
    loop.post([&done] { done.push_back(4); });
    loop.poll(0);
    EXPECT_EQ(done, (std::vector{1, 2, 3, 4}));
    // The exception reaches the caller of call; the worker's thread goes on and is joined by the
    // destructor.
    EXPECT_THROW(Loop("worker").call([] { throw 3; }), int);
}

TEST(LoopTest, NoPollWaitsWithWhatWasThrownBefore) {
    Loop loop;
    // Thrown outside a poll, it is kept, and the next poll has to throw it without waiting its
    // hour. The second half asks the same of a plain ConnPoll.
    call_application([] { throw 1; });
    EXPECT_THROW(loop.poll(3'600'000), int);
    call_application([] { throw 2; });
    EXPECT_THROW(ConnPoll(CONN_POLL_ALL, 3'600'000, nullptr), int);
}

TEST(LoopTest, DoesWhatIsPostedAfterTheEndOfItsInstance) {
    ASSERT_EQ(ConnStartup(0, CONN_MULTI_THREADED, nullptr), CONN_SUCCESS);
    CONN_INSTANCE* instance = nullptr;
    ConnGetInstance(&instance);
    {
        Loop loop;
        // Ends the instance that both threads share. The loop's next ConnPoll fails with
        // CONN_ERROR_INIT and poll drops its handle; from then on it sleeps without asking the
        // library, so one error at most is counted.
        std::thread([&] {
            ConnStartup(0, CONN_JOIN, instance);
            ConnCleanup(nullptr);
        }).join();
        for (int i = 0; i < 3; i++) loop.poll(1);
        CONNLIB_STATISTICS seen{};
        ConnIoCtl(nullptr, CONNLIB_GET_STATISTICS, &seen, sizeof seen);
        EXPECT_LE(seen.errors, 1) << "it asks again and again";
        bool is_done = false;
        // No wake-up can arrive any more; the work is found because poll now sleeps 100
        // milliseconds at most.
        std::thread other([&] { loop.post([&] { is_done = true; }); });
        while (!is_done) loop.poll(3'600'000);
        other.join();
    }
    ConnCleanup(nullptr);
}

TEST(LoopTest, ATimerEndsWithItsObjectAlsoFromItsOwnWork) {
    Loop loop;
    int fired = 0, ended = 0;
    Timer periodic = loop.every(1, [&] {
        // Lets go of the State in the midst of its own work; the shared_ptr taken by the callback
        // keeps this lambda alive until it returns.
        if (++fired == 3) periodic.stop();
    });
    {
        // Gone before any poll, so it must not fire once.
        const Timer short_lived = loop.every(1, [&] { ended++; });
    }
    while (periodic.is_running()) loop.poll(1000);
    bool later = false;
    // 5 milliseconds are several periods of the timers above, time enough for one that wrongly
    // lives on to be counted.
    Timer last = loop.after(5, [&] { later = true; });
    while (!later) loop.poll(1000);
    EXPECT_EQ(fired, 3);
    EXPECT_EQ(ended, 0);
    EXPECT_FALSE(last.is_running());
}

TEST(LoopTest, ASignalHandlerEndsThePoll) {
    // Static, because a signal handler can't capture; it is set before the handler is installed.
    static Loop* woken;
    Loop loop;
    woken = &loop;
    const auto before = std::signal(SIGUSR1, [](int) { woken->wake(); });
    std::atomic<bool> heard = false;
    // More than once, since the thread sanitizer loses a signal that comes just before a wait.
    std::thread sender([&heard, thread = pthread_self()] {
        for (; !heard; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
            pthread_kill(thread, SIGUSR1);
    });
    loop.poll(3'600'000);
    heard = true;
    sender.join();
    std::signal(SIGUSR1, before);
}

TEST(LoopTest, WhatIsPostedWaitsForDescriptors) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer needs a pipe to look at an object";
#endif
    const Loop first;  // the library has adjusted the limit
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // dup takes the lowest free number, so all below it are in use: a limit of `next` leaves no
    // descriptor, and one more leaves a single one.
    const int next = dup(0);
    close(next);
    for (const rlim_t left : {0, 1}) {
        const rlimit tight{static_cast<rlim_t>(next) + left, limit.rlim_max};
        setrlimit(RLIMIT_NOFILE, &tight);
        bool is_done = false;
        {
            // The destructor ends the wait for descriptors, and the posted work has to be done all
            // the same.
            Loop("ends before").post([&] { is_done = true; });
        }
        EXPECT_TRUE(is_done);
        Loop waits("waits");
        // The timer runs only if the thread has an instance, so this shows that the work waited
        // until the loop was open.
        waits.post([&] { is_done = Timer(waits.after(1000, [] {})).is_running(); });
        setrlimit(RLIMIT_NOFILE, &limit);
        // Work is done in order, so when this returns is_done has its new value.
        waits.call([] {});
        EXPECT_TRUE(is_done);
    }
}

}  // namespace
