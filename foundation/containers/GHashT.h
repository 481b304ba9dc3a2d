// A hash table from integer keys to values for one thread, or under its owner's lock.
#pragma once

#include "foundation/containers/hash_table.h"

template <class K, class V, long size, long growBy>
class CGHash : public HashTable<CGHash<K, V, size, growBy>, K, V, NoLock> {
public:
    // Starts with `_lSize` nodes, grows by `_l_GrowBy` and holds at most 102400 entries.
    explicit CGHash(long _lSize = size, long _l_GrowBy = growBy) {
        this->start(hash_size(_lSize, 100), _l_GrowBy, most_hash_nodes);
    }
    int is_initialized() const { return this->usable(); }

    // As push_back, but the entry has the value that its node had last.
    auto* add_node(const K& _Key) { return this->add(_Key, nullptr); }
};
