// Threads that are inside callbacks of the application, and those that wait until another one has left. When
// two callbacks end what the other one uses, neither waits for ever.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <thread>
#include <vector>

#include "connection/core/instance_lock.h"

namespace quorvane {

class CallbackWaits {
public:
    explicit CallbackWaits(InstanceLock& lock) : lock_(lock) {}

    // `inside` tells the thread that is in the callback, or none. Returns when that is none, or one that
    // waits for the calling thread, too. False: it took more than a second, as it does for ever when the
    // caller holds a lock that the callback wants.
    bool until_left(const std::function<std::thread::id()>& inside);
    bool until_all_left();  // any callback

    void entered() {  // by the calling thread
        if (lock_.multi_threaded()) inside_.push_back(std::this_thread::get_id());
    }
    void left();

private:
    bool waits_for(std::thread::id thread, std::thread::id other) const;

    InstanceLock& lock_;
    std::vector<std::thread::id> inside_;  // once for each callback
    std::map<std::thread::id, std::thread::id> waits_for_;
};

}  // namespace quorvane
