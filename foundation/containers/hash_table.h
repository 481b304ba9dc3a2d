// The table behind CGHash, CGSafeHash and CGHashEx: unique integer keys, walked in the order of their
// insertion.
#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <iterator>
#include <memory>
#include <mutex>
#include <new>
#include <type_traits>

#include "foundation/containers/node_pool.h"

namespace quorvane {

// How many buckets a table may have: at each step about a quarter more, so that growing by a few nodes at a
// time seldom means hashing all of them again.
inline constexpr int iPrimes[] = {
    3,       5,       7,       11,      17,      23,      29,      37,       41,      53,      67,
    83,      103,     131,     163,     211,     257,     331,     409,      521,     647,     821,
    1031,    1291,    1627,    2053,    2591,    3251,    4099,    5167,     6521,    8209,    10331,
    13007,   16411,   20663,   26017,   32771,   41299,   52021,   65537,    82571,   104033,  131101,
    165161,  208067,  262147,  330287,  416147,  524309,  660563,  832291,   1048583, 1321139, 1664543,
    2097169, 2642257, 3329023, 4194319, 5284493, 6658049, 8388617, 10568993, 13316089};

// `Self`, the table made of this, may say otherwise by functions of the same names what the bucket of a key
// is and what happens to an entry that leaves. `Lock` is held within every change and look-up, but not for
// counting and walking. Nodes stay where they are; a removed entry's value stays in its node until that is
// used again.
template <class Self, class K, class V, class Lock>
class HashTable {
public:
    struct TNode {
        K Key;
        TNode* pHashNext;
        TNode* pListNext;
        TNode* pListPrev;
        V Value;
    };

    long count() const { return nodes_.count(); }
    int clear() {
        std::lock_guard guard(lock_);
        for (TNode* node = nodes_.first(); node; node = node->pListNext) self().on_free_node(node);
        nodes_.clear();
        std::fill_n(buckets_.get(), bucket_count_, nullptr);
        return 0;
    }

    // The new entry, last in the walk; nothing when the key is there already or the table can't grow.
    TNode* push_back(const K& key, const V& value) { return add(key, &value); }

    TNode* find_node(const K& key) {
        std::lock_guard guard(lock_);
        return find(key);
    }
    TNode* operator[](const K& key) { return find_node(key); }
    int exist_node(const K& key) { return find_node(key) != nullptr; }

    int erase(const K& key) {  // 0, or -1 when it isn't there
        std::lock_guard guard(lock_);
        return remove(find(key));
    }
    int erase(TNode* node) {  // an entry of this table
        std::lock_guard guard(lock_);
        return remove(node);
    }

    // For walking, oldest first. A walk that erases fetches the next node first.
    TNode* get_first_node() const { return nodes_.first(); }
    TNode* get_next_node(TNode* node) const { return node ? node->pListNext : nullptr; }
    TNode* get_prev_node(TNode* node) const { return node ? node->pListPrev : nullptr; }

protected:
    int hash_function(K key, int buckets) {
        return static_cast<int>(static_cast<std::make_unsigned_t<K>>(key) % static_cast<unsigned>(buckets));
    }
    void on_free_node(TNode*) {}

    // Makes the first nodes and their buckets; true when the table can be used.
    bool start(long nodes, long step, long most, float load_factor = 1) {
        load_factor_ = load_factor;
        return nodes_.start(nodes, step, most) && fit_buckets();
    }
    void discard() {
        nodes_.discard();
        buckets_.reset();
        bucket_count_ = 0;
    }
    bool usable() const { return bucket_count_ > 0; }

    // A new entry at either end of the walk. Without a value it has the one that its node had last.
    TNode* add(const K& key, const V* value, bool in_front = false) {
        std::lock_guard guard(lock_);
        TNode* node = insert(key, in_front);
        if constexpr (std::is_copy_assignable_v<V>)
            if (node && value) node->Value = *value;
        return node;
    }

    [[no_unique_address]] Lock lock_;

private:
    TNode* insert(const K& key, bool in_front) {
        if (!usable() || find(key)) return nullptr;
        const long made = nodes_.made();
        if (!nodes_.reserve()) return nullptr;
        if (nodes_.made() > made) fit_buckets();
        TNode* node = nodes_.insert_after(in_front ? nullptr : nodes_.last());
        node->Key = key;
        enter(node);
        return node;
    }

    Self& self() { return static_cast<Self&>(*this); }

    TNode*& bucket(const K& key) {
        const auto hash = static_cast<unsigned>(self().hash_function(key, bucket_count_));
        return buckets_[hash < static_cast<unsigned>(bucket_count_) ? hash : hash % bucket_count_];
    }
    void enter(TNode* node) {
        TNode*& first = bucket(node->Key);
        node->pHashNext = first;
        first = node;
    }
    TNode* find(const K& key) {
        TNode* node = usable() ? bucket(key) : nullptr;
        while (node && !(node->Key == key)) node = node->pHashNext;
        return node;
    }
    int remove(TNode* node) {
        if (!node) return -1;
        TNode** link = &bucket(node->Key);
        while (*link && *link != node) link = &(*link)->pHashNext;
        if (!*link) return -1;  // erased before
        *link = node->pHashNext;
        self().on_free_node(node);
        nodes_.remove(node);
        return 0;
    }

    // As many buckets as the nodes need. When there's no memory for more, the present ones serve on.
    bool fit_buckets() {
        const float needed = std::min<float>(nodes_.made() / load_factor_, *std::rbegin(iPrimes));
        const int buckets =
            *std::lower_bound(std::begin(iPrimes), std::end(iPrimes), static_cast<int>(needed));
        if (buckets == bucket_count_) return true;
        std::unique_ptr<TNode*[]> fresh(new (std::nothrow) TNode*[buckets]());
        if (!fresh) return false;
        buckets_ = std::move(fresh);
        bucket_count_ = buckets;
        for (TNode* node = nodes_.first(); node; node = node->pListNext) enter(node);
        return true;
    }

    NodePool<TNode> nodes_;
    std::unique_ptr<TNode*[]> buckets_;
    int bucket_count_ = 0;
    float load_factor_ = 1;  // nodes for each bucket
};

// The initial size of the tables with a limit.
constexpr long most_hash_nodes = 102400;
constexpr long hash_size(long asked, long otherwise) {
    return asked > 0 ? std::min(asked, most_hash_nodes) : otherwise;
}

}  // namespace quorvane
