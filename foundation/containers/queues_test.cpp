/*
 * Puts a bounded queue through its size limits, its waits between threads, a signal that comes
 * during a wait and its destruction, with one case for a counter that wraps. That a thread hangs
 * shows in an event that is still unset after a wait of 50; that it goes on shows in an endless
 * wait for the same event. The signal case covers the spooled queue, too.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <csignal>
#include <functional>
#include <thread>
#include <vector>

#include "foundation/containers/GSafeQueueT.h"
#include "foundation/containers/GSafeSequenceT.h"
#include "foundation/containers/GSafeSpooledQueueT.h"
#include "foundation/text/GSString.h"
#include "foundation/threads/threads.h"

namespace {

using testing::ElementsAre;

TEST(SafeQueue, TakesTheSizesThatItCanHold) {
    // 102400 is the largest size taken as it is; one more, like 0 or less, gives 2048.
    const std::pair<int, int> sizes[] = {{100, 100}, {102400, 102400}, {0, 2048}, {-1, 2048}, {102401, 2048}};
    for (auto [asked, given] : sizes) {
        CGSafeQueue<int> queue;
        EXPECT_EQ(queue.create(asked), 0);
        EXPECT_EQ(queue.get_size(), given);
        EXPECT_EQ(queue.create(asked), -1);
    }
}

TEST(SafeQueue, RefusesUntilCreated) {
    CGSafeQueue<int> queue;
    int item;
    EXPECT_EQ(queue.put(1), -1);
    EXPECT_EQ(queue.get(&item), -1);
    queue.create(1);
    // The queue is empty here, so a check for null that came only after the wait for an item would
    // never be reached.
    EXPECT_EQ(queue.get(nullptr), -1);
    queue.destroy();
    EXPECT_EQ(queue.put(1), -1);
}

TEST(SafeQueue, WaitsWhileFullAndWhileEmpty) {
    CGSafeQueue<int> queue;
    queue.create(2);
    GEvent done(false, false);
    std::thread producer([&] {
        for (int i = 1; i <= 3; i++) queue.put(i);
        done.SetEvent();
    });
    EXPECT_EQ(done.WaitEvent(50), -1);
    EXPECT_EQ(queue.get_count(), 2);
    int item;
    EXPECT_EQ(queue.get(&item), 0);
    EXPECT_EQ(item, 1);
    // This wait has to use the signal up: below, the same event must count as unset until the
    // consumer has its item.
    EXPECT_EQ(done.WaitEvent(g_wait_forever), 0);
    producer.join();
    // 2 and 3 go, which leaves the queue empty for the consumer.
    queue.get(&item);
    queue.get(&item);

    std::thread consumer([&] {
        queue.get(&item);
        done.SetEvent();
    });
    EXPECT_EQ(done.WaitEvent(50), -1);
    queue.put(4);
    EXPECT_EQ(done.WaitEvent(g_wait_forever), 0);
    consumer.join();
    EXPECT_EQ(item, 4);
}

// An application whose handler only sets a flag looks at it then.
TEST(SafeQueue, ASignalEndsAWait) {
    CGSafeQueue<int> full, empty;
    full.create(1);
    full.put(1);
    empty.create(1);
    CGSafeSpooledQueue<TGSSQueuePackedData> spooled(1);
    spooled.create(2, (testing::TempDir() + "signalled").c_str(), 0);
    int item;
    TGSSQueuePackedData data;
    CGList<TGSSQueuePackedData> all(1, 1);
    const std::function<int()> waits[] = {[&] { return full.put(2); }, [&] { return empty.get(&item); },
                                          [&] { return spooled.get(&data); },
                                          [&] { return spooled.get_all(&all); }};
    // Without a handler, SIGUSR1 would end the whole process.
    const auto before = std::signal(SIGUSR1, [](int) {});
    for (const auto& wait : waits) {
        std::atomic<bool> ended = false;
        std::thread waiter([&] {
            EXPECT_EQ(wait(), -1);
            ended = true;
        });
        while (!ended) {  // it may not wait yet
            pthread_kill(waiter.native_handle(), SIGUSR1);
            std::this_thread::yield();
        }
        waiter.join();
    }
    std::signal(SIGUSR1, before);
    EXPECT_EQ(full.get_count(), 1);
    empty.put(3);
    EXPECT_EQ(empty.get(&item), 0);
    EXPECT_EQ(item, 3);
    spooled.put({4, nullptr});
    EXPECT_EQ(spooled.get(&data), 0);
    EXPECT_EQ(data.DataLength, 4);
}

TEST(SafeQueue, KeepsEachProducersOrderAndEveryItem) {
    constexpr int producers = 3, each = 20000;
    CGSafeQueue<std::pair<int, int>> queue;
    // Far fewer places than the 60000 items, so that producers can run into a full queue.
    queue.create(7);
    std::vector<std::thread> threads;
    for (int p = 0; p < producers; p++)
        threads.emplace_back([&, p] {
            for (int n = 0; n < each; n++) queue.put({p, n});
        });
    int next[producers] = {};
    for (int i = 0; i < producers * each; i++) {
        std::pair<int, int> item;
        ASSERT_EQ(queue.get(&item), 0);
        // Holds the number due from each producer: an item that is lost, doubled or overtaken by a
        // later one of the same producer breaks the match.
        ASSERT_EQ(item.second, next[item.first]++);
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(queue.get_queue_size(), 0u);
}

TEST(SafeQueue, KeepsNothingOfWhatWasTaken) {
    CGSafeQueue<CGSString> queue;
    queue.create(2);
    queue.put("text");
    CGSString taken;
    queue.get(&taken);
    // A count of 2 would mean that the place in the queue still shares the text.
    EXPECT_EQ(taken.GetData()->nRefs, 1);
}

TEST(SafeQueue, HandsWhatIsLeftToItsOwner) {
    struct Owner : CGSafeQueue<int> {
        // Once this destructor has ended, a virtual call no longer reaches the destroy_data()
        // below, so the items must be handed over here.
        ~Owner() override { destroy(); }
        void destroy_data(int& item) override { left.push_back(item); }
        std::vector<int> left;
    } queue;
    EXPECT_EQ(queue.destroy(), 0);
    queue.create(3);
    int item;
    for (int i = 1; i <= 3; i++) queue.put(i);
    queue.get(&item);
    queue.put(4);
    queue.destroy();
    EXPECT_THAT(queue.left, ElementsAre(2, 3, 4));
}

TEST(SafeSequence, CountsAndWraps) {
    CGSafeSequence<unsigned long> sequence;
    unsigned long drawn[3];
    // The value that was set is the first one drawn; after ULONG_MAX, unsigned arithmetic goes on
    // with 0.
    sequence.set_value(ULONG_MAX - 1);
    for (auto& number : drawn) sequence.get_next_value(&number);
    EXPECT_THAT(drawn, ElementsAre(ULONG_MAX - 1, ULONG_MAX, 0));
}

}  // namespace
