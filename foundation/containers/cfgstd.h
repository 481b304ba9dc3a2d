// The pooled list as the configuration library uses it, with its sizes in its type.
#pragma once

#include "foundation/containers/GListT.h"

template <class T, long size, long growBy>
class _CGCfgList : public CGList<T> {
public:
    explicit _CGCfgList(long nodes = size, long step = growBy) : CGList<T>(nodes, step) {}
};
