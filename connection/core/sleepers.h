// Threads that wait for the network, and how another one wakes them up when there is something new to wait
// for. All calls are made under the instance's lock.
#pragma once

#include <cstdint>

namespace quorvane {

class Sleepers {
public:
    Sleepers() = default;
    ~Sleepers();
    Sleepers(const Sleepers&) = delete;
    Sleepers& operator=(const Sleepers&) = delete;

    bool open();                    // without this, nobody can be woken up
    int fd() const { return fd_; }  // to be waited for, too: readable while somebody has to wake up. -1: none
    void wake();
    bool are_waking() const { return asleep_ > 0; }  // some haven't noticed yet

    // The calling thread is one, for its own lifetime.
    class Sleeper {
    public:
        explicit Sleeper(Sleepers& all) : all_(all), calls_(all.calls_) { ++all_.count_; }
        ~Sleeper();
        Sleeper(const Sleeper&) = delete;
        Sleeper& operator=(const Sleeper&) = delete;

    private:
        Sleepers& all_;
        const uint64_t calls_;
    };

private:
    int fd_ = -1;
    int count_ = 0;
    int asleep_ = 0;      // those of them that have not noticed the last call to wake up
    uint64_t calls_ = 0;  // so far
};

}  // namespace quorvane
