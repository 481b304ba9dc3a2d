// A hash table from integer keys to values without a limit, for one thread. A derived table may choose the
// bucket of a key and see the entries that leave.
#pragma once

#include "foundation/containers/hash_table.h"

template <class Key, class Value>
class CGHashEx : public HashTable<CGHashEx<Key, Value>, Key, Value, NoLock> {
    using Table = HashTable<CGHashEx, Key, Value, NoLock>;

public:
    using typename Table::TNode;

    CGHashEx(long _lSize, float _fGrowByFactor, float _fHashLoadFactor) {
        create(_lSize, _fGrowByFactor, _fHashLoadFactor);
    }
    // Tells no hook: a derived table that must see its last entries clears itself in its own destructor.
    virtual ~CGHashEx() = default;

    // Starts with `_lSize` nodes and grows by that many times the factor, but at least by one. The load
    // factor is the number of nodes for each bucket. 0, or -1 when it was created before or can't be.
    int create(long _lSize, float _fGrowByFactor, float _fHashLoadFactor) {
        if (is_created()) return -1;
        const long step = static_cast<long>(_lSize * _fGrowByFactor);
        const bool fits = _fHashLoadFactor > 0 && _fHashLoadFactor < _lSize;
        if (this->start(_lSize, step == 0 ? 1 : step, LONG_MAX, fits ? _fHashLoadFactor : 1)) return 0;
        this->discard();
        return -1;
    }
    void destroy() {
        this->clear();
        this->discard();
    }
    int is_created() const { return this->usable(); }

    // As push_back, but first or last in the walk, and with the value that its node had last.
    TNode* add_node(const Key& _Key, bool _ToHead) { return this->add(_Key, nullptr, _ToHead); }

    virtual int hash_function(Key _lKey, int _lSize) { return Table::hash_function(_lKey, _lSize); }
    virtual void on_free_node(TNode*) {}
};
