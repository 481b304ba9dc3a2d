// A bounded queue between threads, first in, first out: whoever puts into a full one waits, and so does
// whoever takes from an empty one, until a signal has been handled.
#pragma once

#include <memory>
#include <mutex>
#include <new>
#include <utility>

#include "foundation/threads/condition.h"

template <class T>
class CGSafeQueue {
public:
    CGSafeQueue() = default;
    virtual ~CGSafeQueue() { destroy(); }
    CGSafeQueue(const CGSafeQueue&) = delete;
    CGSafeQueue& operator=(const CGSafeQueue&) = delete;

    // Makes room for `size` items, for 2048 when that isn't within 1 to 102400. -1 when there's no memory or
    // it has been created before.
    int create(int size) {
        if (size < 1 || size > 102400) size = 2048;
        std::lock_guard guard(lock_);
        if (size_ > 0) return -1;
        slots_.reset(new (std::nothrow) T[size]());
        if (!slots_) return -1;
        size_ = size;
        return 0;
    }

    // Hands each item that is left to destroy_data. No thread may be in put or get. Derived queues that
    // release their items call it in their own destructor.
    int destroy() {
        for (; count_ > 0; count_--) destroy_data(slots_[step(oldest_)]);
        slots_.reset();
        size_ = newest_ = oldest_ = 0;
        return 0;
    }
    virtual void destroy_data(T&) {}

    int put(const T& value) {  // -1 when not created, and after a signal
        std::unique_lock lock(lock_);
        if (size_ == 0) return -1;
        while (count_ == size_)
            if (!not_full_.wait(lock)) return -1;
        slots_[step(newest_)] = value;
        count_++;
        not_empty_.wake_one();
        return 0;
    }
    int get(T* value) {  // -1 when not created, for no place to put it, and after a signal
        std::unique_lock lock(lock_);
        if (size_ == 0 || !value) return -1;
        while (count_ == 0)
            if (!not_empty_.wait(lock)) return -1;
        *value = std::exchange(slots_[step(oldest_)], T());
        count_--;
        not_full_.wake_one();
        return 0;
    }

    int get_size() const {  // 0 while not created
        std::lock_guard guard(lock_);
        return size_;
    }
    int get_count() const {
        std::lock_guard guard(lock_);
        return count_;
    }
    unsigned long get_queue_size() const { return get_count(); }

private:
    int step(int& place) {  // the place, which moves on
        const int here = place;
        place = here + 1 < size_ ? here + 1 : 0;
        return here;
    }

    mutable std::mutex lock_;
    quorvane::Condition not_full_, not_empty_;
    std::unique_ptr<T[]> slots_;
    int size_ = 0;
    int newest_ = 0;  // where the next put goes
    int oldest_ = 0;  // what the next get takes
    int count_ = 0;
};
