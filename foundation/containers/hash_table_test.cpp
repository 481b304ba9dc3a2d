#include "foundation/containers/hash_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <list>
#include <random>
#include <thread>
#include <vector>

#include "foundation/containers/GHashExT.h"
#include "foundation/containers/GHashT.h"
#include "foundation/containers/GSafeHashT.h"

namespace {

using testing::ElementsAre;

struct SmallEx : CGHashEx<long, int> {
    SmallEx() : CGHashEx(5, 0.5, 1.0) {}
};

template <class Table>
struct HashTables : testing::Test {
    Table table;
};
using Tables = testing::Types<CGHash<int, int, 4, 4>, CGHash<unsigned long, int, 1, 50>,
                              CGSafeHash<long long, int, 1, 5>, SmallEx>;
TYPED_TEST_SUITE(HashTables, Tables);

// Against a plain list of pairs: what is there, in which order, and what every operation answers.
TYPED_TEST(HashTables, AgreeWithAListOfPairsOverRandomChanges) {
    auto& table = this->table;
    std::list<std::pair<int, int>> model;
    std::mt19937 random(7);
    for (int step = 0; step < 20000; step++) {
        const int key = static_cast<int>(random() % 400) - 200;
        auto known =
            std::find_if(model.begin(), model.end(), [=](auto& entry) { return entry.first == key; });
        const bool there = known != model.end();
        ASSERT_EQ(table.exist_node(key), there);
        if (there) {
            ASSERT_EQ(table[key]->Value, known->second);
        }
        if (random() % 2) {
            ASSERT_EQ(table.push_back(key, step) != nullptr, !there);
            if (!there) model.emplace_back(key, step);
        } else {
            ASSERT_EQ(step % 2 ? table.erase(key) : table.erase(table.find_node(key)), there ? 0 : -1);
            if (there) model.erase(known);
        }
        if (step == 10000) {
            table.clear();
            model.clear();
        }
        ASSERT_EQ(static_cast<size_t>(table.count()), model.size());
    }
    auto* node = table.get_first_node();
    for (auto& [key, value] : model) {
        ASSERT_TRUE(node);
        EXPECT_EQ(static_cast<int>(node->Key), key);
        EXPECT_EQ(node->Value, value);
        node = table.get_next_node(node);
    }
    EXPECT_FALSE(node);
}

template <class Table>
long entries_until_refused(Table&& table) {
    long entries = 0;
    while (table.push_back(static_cast<int>(entries), 0)) entries++;
    EXPECT_EQ(table.count(), entries);
    EXPECT_EQ(table.erase(0), 0);
    EXPECT_TRUE(table.push_back(0, 0));  // room again
    return entries;
}

TEST(HashLimits, FollowFromSizeAndStep) {
    EXPECT_EQ(entries_until_refused(CGHash<int, int, 100, 100>()), 102400);
    EXPECT_EQ(entries_until_refused(CGHash<int, int, 1, 50>()), 102351);
    EXPECT_EQ(entries_until_refused(CGSafeHash<int, int, 1, 5>()), 102396);
    EXPECT_EQ(entries_until_refused(CGHash<int, int, 0, 0>()), 100);
    EXPECT_EQ(entries_until_refused(CGSafeHash<int, int, -1, 0>()), 1000);
    EXPECT_EQ(entries_until_refused(CGHash<int, int, 200000, -1>()), 102400);
    EXPECT_EQ(entries_until_refused(CGHashEx<int, int>(7, -1, 1)), 7);

    CGHashEx<int, int> unlimited(4096, 0.5, 1);
    for (int i = 0; i < 200000; i++) ASSERT_TRUE(unlimited.push_back(i, i));
    EXPECT_EQ(unlimited[199999]->Value, 199999);
}

TEST(Hash, FreeNodesKeepTheirValuesAndComeBackInOrder) {
    CGHash<int, int, 2, 1> table;
    auto* one = table.push_back(1, 10);
    auto* two = table.push_back(2, 20);
    table.erase(2);
    EXPECT_EQ(table.erase(two), -1);  // no longer an entry
    table.erase(1);
    EXPECT_EQ(table.add_node(3), two);
    EXPECT_EQ(two->Value, 20);
    EXPECT_EQ(table.add_node(4), one);
}

// Keeps a log of what leaves, and all keys in one bucket.
struct Watched : CGHashEx<int, int> {
    using CGHashEx::CGHashEx;
    int hash_function(int, int size) override { return size + 1; }
    void on_free_node(TNode* node) override { left.push_back(node->Key); }
    std::vector<int> left;
};

TEST(HashEx, LetsADerivedTableChooseBucketsAndSeeWhatLeaves) {
    Watched table(5, 0.5, 1.0);
    for (int key = 1; key <= 8; key++) EXPECT_TRUE(table.push_back(key, 0));
    EXPECT_TRUE(table.add_node(0, true));
    EXPECT_EQ(table.get_first_node()->Key, 0);
    table.erase(4);
    table.erase(4);
    table.erase(8);
    EXPECT_THAT(table.left, ElementsAre(4, 8));
    table.clear();
    EXPECT_THAT(table.left, ElementsAre(4, 8, 0, 1, 2, 3, 5, 6, 7));
}

TEST(HashEx, IsCreatedAndDestroyedAgain) {
    CGHashEx<int, int> table(0, 0.5, 1.0);
    EXPECT_FALSE(table.is_created());
    EXPECT_EQ(table.push_back(1, 1), nullptr);
    EXPECT_EQ(table.erase(1), -1);
    EXPECT_EQ(table.clear(), 0);

    EXPECT_EQ(table.create(1, 0, 5), 0);
    EXPECT_EQ(table.create(1, 0, 5), -1);
    for (int i = 0; i < 10; i++) EXPECT_TRUE(table.push_back(i, i));  // by one at a time
    table.destroy();
    EXPECT_FALSE(table.is_created());
    EXPECT_EQ(table.count(), 0);
    EXPECT_EQ(table.find_node(1), nullptr);
    EXPECT_EQ(table.create(5, 0.5, 2), 0);
    EXPECT_TRUE(table.push_back(1, 1));
}

TEST(SafeHash, HoldsTablesInTables) {
    CGSafeHash<int, CGSafeHash<long, long, 1, 5>, 1, 5> clients_by_type;
    for (int type = 0; type < 20; type++) {
        auto* clients = clients_by_type.add_node(type, nullptr);
        ASSERT_TRUE(clients);
        for (long client = 0; client < type; client++) clients->Value.push_back(client, client);
    }
    EXPECT_EQ(clients_by_type[19]->Value.count(), 19);
    EXPECT_TRUE(clients_by_type[19]->Value.exist_node(18));
}

TEST(SafeHash, IsSharedByThreads) {
    CGSafeHash<int, int, 1, 5> table;
    std::atomic<int> added = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&, i] {
            for (int key = 0; key < 2000; key++) {
                added += table.push_back(key, i) != nullptr;  // one thread wins each key
                EXPECT_TRUE(table.exist_node(key));
                const int own = 10000 * (i + 1) + key;
                table.push_back(own, i);
                EXPECT_EQ(table.erase(own), 0);
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(added, 2000);
    EXPECT_EQ(table.count(), 2000);
}

}  // namespace
