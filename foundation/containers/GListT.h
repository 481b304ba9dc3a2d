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
template <class T, class Lock = NoLock>
class CGList {
public:
    struct TNode {
        TNode* pListNext;
        TNode* pListPrev;
        T Value;
    };

    CGList(long _lSize, long _lGrowBy) {
        constexpr long most = 102400;
        const long size = std::min(_lSize, most);
        m_Nodes.start(size, _lGrowBy <= most - size ? _lGrowBy : 0, LONG_MAX);
    }

    long count() const { return m_Nodes.count(); }
    int clear() {
        std::lock_guard guard(m_OpLock);
        m_Nodes.clear();
        return 0;
    }

    // The new node, or nothing when the list can't grow. add_node leaves in it the value that it had last.
    TNode* push_back(const T& _Value) {
        std::lock_guard guard(m_OpLock);
        return insert_after(m_Nodes.last(), _Value);
    }
    TNode* add_node() {
        std::lock_guard guard(m_OpLock);
        return m_Nodes.insert_after(m_Nodes.last());
    }
    TNode* insert_after(TNode* _pNode, const T& _Value) {  // no node: in front
        std::lock_guard guard(m_OpLock);
        TNode* node = m_Nodes.insert_after(_pNode);
        if (node) node->Value = _Value;
        return node;
    }

    TNode* find_node(const T& _Value) {  // the first that is equal
        std::lock_guard guard(m_OpLock);
        TNode* node = m_Nodes.first();
        while (node && !(node->Value == _Value)) node = node->pListNext;
        return node;
    }
    int exist_node(const T& _Value) { return find_node(_Value) != nullptr; }

    int erase(const T& _Value) {  // 0, or -1 when there's none
        std::lock_guard guard(m_OpLock);
        return delete_node(find_node(_Value));
    }
    int erase(TNode* _pNode) {
        std::lock_guard guard(m_OpLock);
        return delete_node(_pNode);
    }

    // For walking, in either direction. A walk that erases fetches the next node first.
    TNode* get_first_node() const { return m_Nodes.first(); }
    TNode* get_last_node() const { return m_Nodes.last(); }
    TNode* get_next_node(TNode* _pNode) const { return _pNode ? _pNode->pListNext : nullptr; }
    TNode* get_prev_node(TNode* _pNode) const { return _pNode ? _pNode->pListPrev : nullptr; }

protected:
    int delete_node(TNode* _pNode) {
        if (!_pNode) return -1;
        m_Nodes.remove(_pNode);
        return 0;
    }

    [[no_unique_address]] Lock m_OpLock;

private:
    NodePool<TNode> m_Nodes;
};
