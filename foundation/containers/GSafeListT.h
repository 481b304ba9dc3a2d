// A pooled list that threads share. Its operations lock inside; whoever walks it holds lock() for the walk
// and may change it meanwhile.
#pragma once

#include "foundation/containers/GListT.h"
#include "foundation/threads/threads.h"

template <class T, long size, long growBy>
class CGSafeList : public CGList<T, CGRecursiveMutex> {
public:
    explicit CGSafeList(long nodes = size, long step = growBy) : CGList<T, CGRecursiveMutex>(nodes, step) {}
    ~CGSafeList() { const std::lock_guard others_have_left(this->lock_); }

    int lock() { return this->lock_.lock(); }
    int unlock() { return this->lock_.unlock(); }
};
