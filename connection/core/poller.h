// The three ways to wait for descriptors. They differ in how interest is told to the system and how the wait
// is made; nothing else knows which one runs.
#pragma once

#include <sys/select.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "connection/core/instance_lock.h"

namespace quorvane {

enum Readiness : int { READABLE = 0x1, WRITABLE = 0x2, BROKEN = 0x20 };

// Names a descriptor for as long as it belongs to the same connection.
struct DescriptorId {
    int fd;
    uint32_t generation;
    bool operator==(const DescriptorId&) const = default;
};

struct ReadyDescriptor {
    DescriptorId id;
    int events;
};

class Poller {
public:
    virtual ~Poller() = default;
    virtual bool serves(int /*fd*/) const { return true; }

    // From `before` to `now`, both of READABLE and WRITABLE. 0, or the system's error number.
    virtual int set_interest(DescriptorId id, int before, int now) = 0;
    // Whether interest that changes while a thread waits is seen at once.
    virtual bool notices_changes() const { return false; }

    // Waits without the lock. 0 and what is ready, which may be nothing; 1017 when the wait failed. With a
    // filter, waits for those descriptors alone; 1030 when that isn't supported.
    virtual int wait(InstanceLock& lock, int timeout, const fd_set* filter,
                     std::vector<ReadyDescriptor>& ready) = 0;
};

// Nothing when there is none for this id or the system refuses.
std::unique_ptr<Poller> make_poller(int provider);

// Calls the application's hooks around a wait, which may give up a lock of its own for so long.
class AroundWait {
public:
    AroundWait();
    ~AroundWait();
    AroundWait(const AroundWait&) = delete;
    AroundWait& operator=(const AroundWait&) = delete;

    static void never_on_this_thread();  // which is the library's own
};

}  // namespace quorvane
