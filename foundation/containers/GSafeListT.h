// A pooled list that threads share. Its operations lock inside; whoever walks it holds lock() for the walk
// and may change it meanwhile.
#pragma once

#include "foundation/containers/GListT.h"
#include "foundation/threads/threads.h"

template <class T, long size, long growBy>
class CGSafeList : public CGList<T, CGRecursiveMutex> {
public:
    explicit CGSafeList(long _lSize = size, long _lGrowBy = growBy)
        : CGList<T, CGRecursiveMutex>(_lSize, _lGrowBy) {}

    int lock() { return this->m_OpLock.lock(); }
    int unlock() { return this->m_OpLock.unlock(); }
};
