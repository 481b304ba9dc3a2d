// A thread's own object that static ones may still use at the end of the program. Of a thread_local one they
// may not: exit() destroys it before them.
#pragma once

#include <pthread.h>

#include <memory>
#include <new>

namespace quorvane {

// One for each type and thread, made at the first call. It goes with its thread, but not by exit().
template <typename T>
T& of_this_thread() {
    static const pthread_key_t key = [] {
        pthread_key_t made;
        if (pthread_key_create(&made, [](void* own) { delete static_cast<T*>(own); }) != 0)
            throw std::bad_alloc();
        return made;
    }();
    if (void* const own = pthread_getspecific(key)) return *static_cast<T*>(own);
    auto own = std::make_unique<T>();
    if (pthread_setspecific(key, own.get()) != 0) throw std::bad_alloc();
    return *own.release();
}

}  // namespace quorvane
