// A hash table from integer keys to values without a limit, for one thread. A derived table may choose the
// bucket of a key and see the entries that leave.
#pragma once

#include "foundation/containers/hash_table.h"

template <class Key, class Value>
class CGHashEx : public quorvane::HashTable<CGHashEx<Key, Value>, Key, Value, quorvane::NoLock> {
    using Table = quorvane::HashTable<CGHashEx, Key, Value, quorvane::NoLock>;

public:
    using typename Table::TNode;

    CGHashEx(long nodes, float grow_factor, float load_factor) { create(nodes, grow_factor, load_factor); }
    // Tells no hook: a derived table that must see its last entries clears itself in its own destructor.
    virtual ~CGHashEx() = default;

    // Starts with `nodes` nodes and grows by that many times the factor, but at least by one. The load
    // factor is the number of nodes for each bucket. 0, or -1 when it was created before or can't be.
    int create(long nodes, float grow_factor, float load_factor) {
        if (is_created()) return -1;
        const long step = static_cast<long>(nodes * grow_factor);
        const bool fits = load_factor > 0 && load_factor < nodes;
        if (this->start(nodes, step == 0 ? 1 : step, LONG_MAX, fits ? load_factor : 1)) return 0;
        this->discard();
        return -1;
    }
    void destroy() {
        this->clear();
        this->discard();
    }
    int is_created() const { return this->usable(); }

    // As push_back, but first or last in the walk, and with the value that its node had last.
    TNode* add_node(const Key& key, bool in_front) { return this->add(key, nullptr, in_front); }

    virtual int hash_function(Key key, int buckets) { return Table::hash_function(key, buckets); }
    virtual void on_free_node(TNode*) {}  // clear() first tells of all, then removes them
};
