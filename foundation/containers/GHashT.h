// A hash table from integer keys to values for one thread, or under its owner's lock.
#pragma once

#include "foundation/containers/hash_table.h"

template <class K, class V, long size, long growBy>
class CGHash : public quorvane::HashTable<CGHash<K, V, size, growBy>, K, V, quorvane::NoLock> {
public:
    // Starts with `nodes` nodes, grows by `step` and holds at most 102400 entries.
    explicit CGHash(long nodes = size, long step = growBy) {
        this->start(quorvane::hash_size(nodes, 100), step, quorvane::most_hash_nodes);
    }
    int is_initialized() const { return this->usable(); }

    // As push_back, but the entry has the value that its node had last.
    auto* add_node(const K& key) { return this->add(key, nullptr); }
};
