/*
 * Pins down what callers may rely on from events, tasks, mutexes, semaphores and interlocked
 * counters. Events are mostly probed with a wait of zero, which returns 0 when it finds the signal
 * and -1 when it does not, so the state shows without blocking. Where a test starts threads of its
 * own, it joins them before the locals that their lambdas capture by reference go away.
 */
#include "foundation/threads/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace {

TEST(Event, AutoResetReleasesOneWaiterForEachSet) {
    // The first argument is the starting state and the second asks for manual reset. This event
    // starts signalled, so the first wait takes the signal and the second finds none.
    GEvent event(true, false);
    EXPECT_EQ(event.WaitEvent(0), 0);
    EXPECT_EQ(event.WaitEvent(0), -1);
    event.SetEvent();
    event.SetEvent();  // with nobody waiting, one signal stays, not two
    EXPECT_EQ(event.WaitEvent(0), 0);
    EXPECT_EQ(event.WaitEvent(0), -1);

    std::atomic<int> released = 0;
    std::vector<std::thread> waiters;
    for (int i = 0; i < 2; i++)
        waiters.emplace_back([&] {
            event.WaitEvent(g_wait_forever);
            released++;
        });
    // The next signal must wait until the last one has been taken. Two sets in a row could merge
    // into one, as above, and the second waiter would then block its join for ever.
    for (int set = 1; set <= 2; set++) {
        event.SetEvent();
        while (released < set) std::this_thread::yield();
        EXPECT_EQ(released, set);
    }
    for (auto& waiter : waiters) waiter.join();
}

TEST(Event, ManualResetReleasesAllUntilReset) {
    GEvent event(false, true);
    std::vector<std::thread> waiters;
    // A waiter may arrive before or after the set, and both get 0 because the signal stays. The
    // limit of a minute turns a lost wake-up into a failure instead of a hang.
    for (int i = 0; i < 3; i++) waiters.emplace_back([&] { EXPECT_EQ(event.WaitEvent(60'000), 0); });
    event.SetEvent();
    for (auto& waiter : waiters) waiter.join();
    EXPECT_EQ(event.WaitEvent(0), 0);
    event.ResetEvent();
    EXPECT_EQ(event.WaitEvent(0), -1);
}

TEST(Event, TimedWaitLastsAsLongAsAsked) {
    GEvent event(false, false);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(event.WaitEvent(120), -1);
    // The bound is 1 ms below the 120 asked for, which leaves room for rounding.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(119));
}

// Its work reports that it has begun and then blocks on an event that nobody sets meanwhile, so
// only deactivate() can end it.
struct Waiting : CGTask {
    int svc() override {
        started.SetEvent();
        return never.WaitEvent(g_wait_forever);
    }
    GEvent started{false, false}, never{false, false};
};

TEST(Task, RunsItsWorkUntilDeactivated) {
    Waiting task;
    // Before activate() there is no running work to wait for or to end, and both calls say so with
    // -1.
    EXPECT_EQ(task.wait(), -1);
    EXPECT_EQ(task.deactivate(), -1);
    ASSERT_EQ(task.activate(5, 5), 0);
    // Without this wait, deactivate() could come before svc() has even begun.
    EXPECT_EQ(task.started.WaitEvent(g_wait_forever), 0);
    EXPECT_EQ(task.deactivate(), 0);
    task.never.SetEvent();  // the cancelled wait has left the event's lock free
    EXPECT_EQ(task.never.WaitEvent(0), 0);
}

TEST(Task, ExitValueIsWhatTheWorkReturns) {
    struct Seven : CGTask {
        int svc() override { return 7; }
    } seven;
    // Called directly, on this thread: the int that svc() returns comes back as the pointer value,
    // 7 here.
    EXPECT_EQ(CGTask::svc_run(&seven), reinterpret_cast<void*>(7));
    EXPECT_EQ(CGTask::svc_run(nullptr), reinterpret_cast<void*>(-1));
    EXPECT_EQ(CGThread(nullptr, 0, nullptr, 0).start(), -1);
}

TEST(Locks, KindsAndNulls) {
    TGMutex plain;
    ASSERT_EQ(g_mutex_init(&plain, nullptr), 0);
    EXPECT_EQ(g_mutex_lock(&plain), 0);
    // The same thread asks again and is turned away, so a plain mutex does not count its holder's
    // locks.
    EXPECT_EQ(g_mutex_trylock(&plain), EBUSY);
    EXPECT_EQ(g_mutex_destroy(&plain), 0);  // although held

    TGRecursiveMutex recursive;
    ASSERT_EQ(g_recursive_mutex_init(&recursive), 0);
    EXPECT_EQ(g_recursive_mutex_lock(&recursive), 0);
    EXPECT_EQ(g_recursive_mutex_trylock(&recursive), 0);
    EXPECT_EQ(g_recursive_mutex_unlock(&recursive), 0);
    // Two locks were taken, so two unlocks are due before the mutex is destroyed.
    EXPECT_EQ(g_recursive_mutex_unlock(&recursive), 0);
    EXPECT_EQ(g_recursive_mutex_destroy(&recursive), 0);

    // The list deduces one function type, so g_mutex_init with its second parameter would not fit
    // in it.
    for (auto operation :
         {g_mutex_lock, g_mutex_unlock, g_mutex_trylock, g_mutex_destroy, g_recursive_mutex_init,
          g_recursive_mutex_lock, g_recursive_mutex_unlock, g_recursive_mutex_destroy})
        EXPECT_EQ(operation(nullptr), -1);
}

TEST(Semaphore, CountsUnits) {
    TGSemaphore units;
    ASSERT_EQ(g_sem_init(&units, "ignored", 1, 0), 0);
    EXPECT_EQ(g_sem_post(&units, 3), 0);
    EXPECT_EQ(g_sem_post(&units, 0), 0);
    // One unit at the start, 3 posted and then 0 posted make 4. A fifth g_sem_wait would block,
    // hence the try below.
    for (int i = 0; i < 4; i++) EXPECT_EQ(g_sem_wait(&units), 0);
    EXPECT_EQ(sem_trywait(&units), -1);
    g_sem_destroy(&units);
}

TEST(Interlocked, CountsExactlyUnderManyThreads) {
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] {
            // Each round adds 2 and takes 1, so 4 threads of 1000 rounds leave 4000, and the last
            // increment returns the new value, 4001.
            for (int n = 0; n < 1000; n++) {
                GInterlockedIncrement(&count);
                GInterlockedIncrement(&count);
                GInterlockedDecrement(&count);
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(GInterlockedIncrement(&count), 4001);
}

}  // namespace
