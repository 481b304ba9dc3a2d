// Numbers that any thread may draw, each of them once.
#pragma once

#include <atomic>

template <class T>
class CGSafeSequence {
public:
    void set_value(const T& value) { next_ = value; }  // the next to be drawn
    void get_next_value(T* value) { *value = next_++; }

private:
    std::atomic<T> next_ = 0;
};
