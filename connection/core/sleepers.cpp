#include "connection/core/sleepers.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <utility>

namespace quorvane {

Sleepers::~Sleepers() {
    if (fd_ >= 0) close(fd_);
}

bool Sleepers::open() {
    fd_ = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    return fd_ >= 0;
}

void Sleepers::wake() {
    if (count_ == 0 || fd_ < 0) return;
    ++calls_;
    // An earlier call may still stand. It stays until all have noticed who wait now, too.
    if (std::exchange(asleep_, count_) > 0) return;
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(fd_, &one, sizeof one);
}

// The last one that was to wake up takes the call back, so that nobody sleeps through it.
Sleepers::Sleeper::~Sleeper() {
    --all_.count_;
    if (calls_ == all_.calls_ || --all_.asleep_) return;
    uint64_t count;
    [[maybe_unused]] const ssize_t taken = read(all_.fd_, &count, sizeof count);
}

}  // namespace quorvane
