// A doubly linked list whose nodes come from a pool of its own: once that has grown to the list's peak,
// adding and removing allocate nothing. Erasing leaves the value in its node: whoever keeps owning pointers
// clears the value first, or it lives until the node is used again.
#pragma once

#include <algorithm>
#include <climits>
#include <mutex>

#include "foundation/containers/node_pool.h"

// Nodes stay where they are, and callers read and change `Value` in place. A node that is passed in must be
// one of this list's entries. A lock must be recursive.
template <class T, class Lock = quorvane::NoLock>
class CGList {
public:
    struct TNode {
        TNode* pListNext;
        TNode* pListPrev;
        T Value;
    };

    CGList(long nodes, long step) {
        constexpr long most = 102400;
        const long size = std::min(nodes, most);
        nodes_.start(size, step <= most - size ? step : 0, LONG_MAX);
    }

    long count() const { return nodes_.count(); }
    int clear() {
        std::lock_guard guard(lock_);
        nodes_.clear();
        return 0;
    }

    // The new node, or nothing when the list can't grow. add_node leaves in it the value that it had last.
    TNode* push_back(const T& value) {
        std::lock_guard guard(lock_);
        return insert_after(nodes_.last(), value);
    }
    TNode* add_node() {
        std::lock_guard guard(lock_);
        return nodes_.insert_after(nodes_.last());
    }
    TNode* insert_after(TNode* place, const T& value) {  // no place: in front
        std::lock_guard guard(lock_);
        TNode* node = nodes_.insert_after(place);
        if (node) node->Value = value;
        return node;
    }

    TNode* find_node(const T& value) {  // the first that is equal
        std::lock_guard guard(lock_);
        TNode* node = nodes_.first();
        while (node && !(node->Value == value)) node = node->pListNext;
        return node;
    }
    int exist_node(const T& value) { return find_node(value) != nullptr; }

    int erase(const T& value) {  // 0, or -1 when there's none
        std::lock_guard guard(lock_);
        return delete_node(find_node(value));
    }
    int erase(TNode* node) {
        std::lock_guard guard(lock_);
        return delete_node(node);
    }

    // For walking, in either direction. A walk that erases fetches the next node first.
    TNode* get_first_node() const { return nodes_.first(); }
    TNode* get_last_node() const { return nodes_.last(); }
    TNode* get_next_node(TNode* node) const { return node ? node->pListNext : nullptr; }
    TNode* get_prev_node(TNode* node) const { return node ? node->pListPrev : nullptr; }

protected:
    int delete_node(TNode* node) {
        if (!node) return -1;
        nodes_.remove(node);
        return 0;
    }

    [[no_unique_address]] Lock lock_;

private:
    quorvane::NodePool<TNode> nodes_;
};
