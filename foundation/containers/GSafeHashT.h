// A hash table from integer keys to values that threads share: every change and every look-up locks inside.
#pragma once

#include "foundation/containers/hash_table.h"
#include "foundation/threads/threads.h"

// Whoever walks the table, or keeps a node, while other threads erase holds lock() meanwhile. The lock is not
// recursive: within it, no operation but counting and walking.
template <class K, class V, long size, long growBy>
class CGSafeHash : public quorvane::HashTable<CGSafeHash<K, V, size, growBy>, K, V, CGMutex> {
public:
    // Starts with `nodes` nodes, grows by `step` and holds at most 102400 entries.
    explicit CGSafeHash(long nodes = size, long step = growBy) {
        this->start(quorvane::hash_size(nodes, 1000), step, quorvane::most_hash_nodes);
    }
    int is_initialized() const { return this->usable(); }

    // As push_back; without a value the entry has the one that its node had last. So do tables in tables:
    // their user clears them before erasing the entry.
    auto* add_node(const K& key, const V* value) { return this->add(key, value); }

    int lock() { return this->lock_.lock(); }
    int unlock() { return this->lock_.unlock(); }
};
