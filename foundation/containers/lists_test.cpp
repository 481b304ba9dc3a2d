#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "foundation/containers/GSafeListT.h"
#include "foundation/containers/cfgstd.h"
#include "foundation/containers/g_ptr.h"
#include "foundation/testing.h"

namespace {

using testing::ElementsAre, testing::IsEmpty;

template <class List>
std::vector<int> forward(const List& list) {
    std::vector<int> values;
    for (auto* node = list.get_first_node(); node; node = list.get_next_node(node))
        values.push_back(node->Value);
    EXPECT_EQ(static_cast<size_t>(list.count()), values.size());
    return values;
}
template <class List>
std::vector<int> backward(const List& list) {
    std::vector<int> values;
    for (auto* node = list.get_last_node(); node; node = list.get_prev_node(node))
        values.push_back(node->Value);
    return values;
}

template <class List>
struct PooledList : testing::Test {
    List list{1, 5};
};
using Lists = testing::Types<CGList<int>, CGSafeList<int, 1, 5>, _CGCfgList<int, 1, 5>>;
TYPED_TEST_SUITE(PooledList, Lists);

TYPED_TEST(PooledList, KeepsItsOrderThroughEveryChange) {
    auto& list = this->list;
    EXPECT_EQ(list.clear(), 0);
    EXPECT_EQ(list.erase(list.get_first_node()), -1);
    auto* two = list.push_back(2);
    list.push_back(4);
    list.insert_after(nullptr, 1);
    list.insert_after(two, 3);
    list.insert_after(list.get_last_node(), 2);
    EXPECT_THAT(forward(list), ElementsAre(1, 2, 3, 4, 2));
    EXPECT_THAT(backward(list), ElementsAre(2, 4, 3, 2, 1));

    EXPECT_EQ(list.erase(2), 0);  // the first of the two
    EXPECT_EQ(list.erase(list.find_node(1)), 0);
    EXPECT_EQ(list.erase(list.get_last_node()), 0);
    EXPECT_EQ(list.erase(2), -1);
    EXPECT_THAT(forward(list), ElementsAre(3, 4));
    EXPECT_THAT(backward(list), ElementsAre(4, 3));
    EXPECT_TRUE(list.exist_node(4));

    list.clear();
    EXPECT_THAT(forward(list), IsEmpty());
    list.push_back(5);
    EXPECT_THAT(backward(list), ElementsAre(5));
}

TEST(PooledLists, UseTheNodeThatWasFreeLongest) {
    CGList<int> list(2, 0);
    auto* a = list.push_back(1);
    auto* b = list.push_back(2);
    EXPECT_EQ(list.push_back(3), nullptr);  // may not grow
    list.erase(b);
    list.erase(a);
    EXPECT_EQ(list.add_node(), b);
    EXPECT_EQ(b->Value, 2);  // nobody touched it
    EXPECT_EQ(list.push_back(4), a);
    EXPECT_THAT(forward(list), ElementsAre(2, 4));
}

TEST(PooledLists, GrowFromNothingAndWithoutEnd) {
    CGList<int> empty(0, 5), many(100, 100), stubborn(1, 102400);
    EXPECT_TRUE(empty.push_back(1));
    for (int i = 0; i < 102500; i++) ASSERT_TRUE(many.push_back(i));
    EXPECT_TRUE(stubborn.push_back(1));
    EXPECT_FALSE(stubborn.push_back(2));  // a step so large is refused
}

struct Counted {
    int references = 0;
    void AddRef() { references++; }
    void Release() { references--; }
};

TEST(SmartPointer, CountsAcrossCopiesAssignmentsAndPooledNodes) {
    using Pointer = gservice::smart_ptr<Counted>;
    Counted object, other;
    {
        Pointer first(&object), second(first);
        EXPECT_EQ(object.references, 2);
        second = &object;
        second = first;
        EXPECT_EQ(object.references, 2);
        second = &other;
        EXPECT_EQ(object.references, 1);
        EXPECT_EQ(other.references, 1);
        EXPECT_TRUE(first == &object && first != second && first->references == 1);
        first = nullptr;
        EXPECT_TRUE(first == nullptr && !first);

        CGList<Pointer> list(1, 1);
        list.push_back(second);
        list.erase(second);
        EXPECT_EQ(other.references, 2);  // the free node still holds it
        list.push_back(&object);
        EXPECT_EQ(other.references, 1);
    }
    EXPECT_EQ(object.references, 0);
    EXPECT_EQ(other.references, 0);
}

TEST(SafeList, IsSharedByThreadsAndChangedWhileWalked) {
    CGSafeList<int, 10, 10> list;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&, i] {
            for (int n = 0; n < 500; n++) {
                list.push_back(i);
                list.lock();
                for (auto* node = list.get_first_node(); node;) {
                    auto* next = list.get_next_node(node);
                    if (node->Value == i) list.erase(node);
                    node = next;
                }
                list.unlock();
                EXPECT_FALSE(list.exist_node(i));
                EXPECT_LE(list.count(), 3);
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(list.count(), 0);
}

TEST(SafeList, EndsWhenTheLastWalkerHasLeft) {
    std::atomic<bool> is_walked = false, has_left = false;
    std::thread walker;
    {
        CGSafeList<int, 1, 1> list;
        walker = std::thread([&] {
            list.lock();
            is_walked = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            has_left = true;
            list.unlock();
        });
        EXPECT_TRUE(wait_until([&] { return is_walked.load(); }));
    }
    EXPECT_TRUE(has_left);
    walker.join();
}

}  // namespace
