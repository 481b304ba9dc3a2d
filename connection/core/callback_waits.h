// Threads that wait until another one has left a callback of the application. When two callbacks end what the
// other one uses, neither waits for ever.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <thread>

#include "connection/core/instance_lock.h"

namespace quorvane {

class CallbackWaits {
public:
    explicit CallbackWaits(InstanceLock& lock) : lock_(lock) {}

    // `inside` tells the thread that is in the callback, or none. Returns when that is none, or one that
    // waits for the calling thread, too. False: it took longer.
    bool until_left(const std::function<std::thread::id()>& inside, int64_t milliseconds);
    void left() {  // by the calling thread
        if (!waits_for_.empty()) lock_.notify();
    }

private:
    bool waits_for(std::thread::id thread, std::thread::id other) const;

    InstanceLock& lock_;
    std::map<std::thread::id, std::thread::id> waits_for_;
};

}  // namespace quorvane
