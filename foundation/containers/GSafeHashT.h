// A hash table from integer keys to values that threads share: every change and every look-up locks inside.
#pragma once

#include "foundation/containers/hash_table.h"
#include "foundation/threads/threads.h"

// Whoever walks the table, or keeps a node, while other threads erase holds lock() meanwhile. The lock is not
// recursive: within it, no operation but counting and walking.
template <class K, class V, long size, long growBy>
class CGSafeHash : public HashTable<CGSafeHash<K, V, size, growBy>, K, V, CGMutex> {
public:
    // Starts with `_lSize` nodes, grows by `_lGrowBy` and holds at most 102400 entries.
    explicit CGSafeHash(long _lSize = size, long _lGrowBy = growBy) {
        this->start(hash_size(_lSize, 1000), _lGrowBy, most_hash_nodes);
    }
    int is_initialized() const { return this->usable(); }

    // As push_back; without a value the entry has the one that its node had last. So do tables in tables:
    // their user clears them before erasing the entry.
    auto* add_node(const K& _Key, const V* Value) { return this->add(_Key, Value); }

    int lock() { return this->m_OpLock.lock(); }
    int unlock() { return this->m_OpLock.unlock(); }
};
