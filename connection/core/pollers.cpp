/*
 * Waits with epoll, poll or select, whichever make_poller() chose, and turns what the system
 * reports into ids with readiness flags. Interest comes in through set_interest(): epoll hands it
 * to the system at once, while the other two keep a list and pass it along with each wait. A wait
 * gives up the lock, calls the hooks around the system call and fills in the result once it has
 * the lock back. The hooks are shared by the whole process, but a thread can opt out.
 */
#include <fcntl.h>
#include <poll.h>
#include <sys/epoll.h>
#include <unistd.h>

#include <cerrno>

#include "connection/core/poller.h"
#include "connection/timers/timer_queue.h"
#include "connection/trace.h"

using namespace quorvane;

// ---- hooks around each wait ---------------------------------------------------------------------

namespace {

void (*pre_wait_hook)() = nullptr;
void (*post_wait_hook)() = nullptr;
conn_preselect_hook_t preselect_hook = nullptr;
conn_postselect_hook_t postselect_hook = nullptr;

thread_local bool has_hooks = true;

// A failed call as its negative error number, before a hook or a trace makes another one.
int or_error(int result) {
    return result < 0 ? -errno : result;
}

// A signal ends a wait, and what is ready still counts: a process that was stopped for a while has much to
// read.
template <class Wait>
int wait_or_look_again(Wait wait) {
    // The second look has a timeout of 0, so a signal cuts the wait short but descriptors that are
    // ready by then are still reported. Only if that look is interrupted too does -EINTR reach the
    // caller.
    const int result = or_error(wait(false));
    return result == -EINTR ? or_error(wait(true)) : result;
}

// What a failed wait comes to: an interrupted one has found nothing.
int failed_wait(const char* name, int error) {
    if (error == EINTR) return CONN_SUCCESS;
    conn_debug_line("%s fails %d\n", name, error);
    return CONN_ERROR_SCAN;
}

}  // namespace

AroundWait::AroundWait() {
    if (has_hooks && pre_wait_hook) pre_wait_hook();
}

AroundWait::~AroundWait() {
    if (has_hooks && post_wait_hook) post_wait_hook();
}

void AroundWait::never_on_this_thread() {
    has_hooks = false;
}

void ConnSetLockHook(void (*pre)(), void (*post)()) {
    pre_wait_hook = pre;
    post_wait_hook = post;
}

void conn_set_select_hooks(conn_preselect_hook_t preproc, conn_postselect_hook_t postproc) {
    preselect_hook = preproc;
    postselect_hook = postproc;
}

// ---- epoll --------------------------------------------------------------------------------------

namespace {

class EpollPoller final : public Poller {
public:
    EpollPoller() : epoll_(epoll_create1(EPOLL_CLOEXEC)) {}
    ~EpollPoller() override {
        if (epoll_ >= 0) close(epoll_);
    }
    bool ok() const { return epoll_ >= 0; }
    // epoll sees a change made during its wait, but an entry added to files_ meanwhile can't wake
    // it.
    bool notices_changes() const override { return files_.empty(); }

    int set_interest(DescriptorId id, int before, int now) override {
        std::erase_if(files_, [&](const ReadyDescriptor& each) { return each.id == id; });
        epoll_event event{};
        event.events = (now & READABLE ? uint32_t{EPOLLIN} : 0) | (now & WRITABLE ? uint32_t{EPOLLOUT} : 0);
        // The system returns this number unchanged with each event. Descriptor 5 of generation 3
        // becomes 0x300000005; the cast to 32 unsigned bits keeps a sign from spilling into the
        // generation.
        event.data.u64 = uint64_t{id.generation} << 32 | static_cast<uint32_t>(id.fd);
        // `before` has to match what epoll holds: ADD fails for a descriptor it has, MOD and DEL
        // for one it hasn't. From 0 to READABLE is ADD, from READABLE to both is MOD, down to 0 is
        // DEL.
        const int operation = !now ? EPOLL_CTL_DEL : before ? EPOLL_CTL_MOD : EPOLL_CTL_ADD;
        if (epoll_ctl(epoll_, operation, id.fd, &event) == 0) return 0;
        // EPERM is epoll's answer for files that can't be waited for, such as regular ones. With
        // interest they go to files_; without it there is nothing to undo, so both count as
        // success.
        if (errno != EPERM) return errno;
        if (now) files_.push_back({id, now});
        return 0;
    }

    int wait(InstanceLock& lock, int timeout, const fd_set* filter,
             std::vector<ReadyDescriptor>& ready) override {
        if (filter) return CONN_ERROR_FILTER;
        // These files are ready already, and epoll would sleep without knowing of them.
        if (!files_.empty()) timeout = 0;
        epoll_event events[most_events];
        int count;
        {
            // The order of these two matters: destructors run in reverse, so the post hook has
            // returned before the instance's lock is taken again, and a hook that waits for
            // another lock doesn't hold this one.
            Unlocked gap(lock);
            AroundWait hooks;
            count = wait_or_look_again(
                [&](bool again) { return epoll_wait(epoll_, events, most_events, again ? 0 : timeout); });
            if (conn_debug_select)
                conn_printf("._%s_EPoll( m_nEPollfd=%d, nResult=%d, args.timeout=%d ) \n",
                            trace_time().c_str(), epoll_, count, timeout);
        }
        if (count < 0) return failed_wait("epoll", -count);
        // Replaces what the vector held. As the lock is back by now, files added during the wait
        // count too; each is reported with just the interest it was registered with.
        ready = files_;
        for (int i = 0; i < count; ++i) {
            const uint32_t seen = events[i].events;
            ready.push_back({{static_cast<int>(events[i].data.u64 & UINT32_MAX),
                              static_cast<uint32_t>(events[i].data.u64 >> 32)},
                             (seen & EPOLLIN ? READABLE : 0) | (seen & EPOLLOUT ? WRITABLE : 0) |
                                 (seen & (EPOLLERR | EPOLLHUP) ? BROKEN : 0)});
        }
        return CONN_SUCCESS;
    }

private:
    static constexpr int most_events = 512;
    const int epoll_;
    // And /dev/null: always ready, as the other ways to wait find them, but epoll refuses them.
    std::vector<ReadyDescriptor> files_;
};

// ---- poll and select: the system gets the whole list with each wait ------------------------------

class ListPoller : public Poller {
public:
    int set_interest(DescriptorId id, int, int now) final {
        // The descriptor is the index, so interests() yields rising order without a sort. Resizing
        // fills the gap with entries whose events are 0, which are skipped there, as is one whose
        // interest was withdrawn.
        const auto place = static_cast<size_t>(id.fd);
        if (place >= interests_.size()) interests_.resize(place + 1);
        interests_[place] = {id, now};
        return 0;
    }

protected:
    // By rising descriptors. A copy, since other threads may change the list during the wait.
    std::vector<ReadyDescriptor> interests(const fd_set* filter = nullptr) const {
        std::vector<ReadyDescriptor> copy;
        for (const ReadyDescriptor& each : interests_)
            if (each.events && (!filter || FD_ISSET(each.id.fd, filter))) copy.push_back(each);
        return copy;
    }

private:
    std::vector<ReadyDescriptor> interests_;  // by descriptor; most have none
};

class PollPoller final : public ListPoller {
public:
    int wait(InstanceLock& lock, int timeout, const fd_set* filter,
             std::vector<ReadyDescriptor>& ready) override {
        if (filter) return CONN_ERROR_FILTER;
        const std::vector<ReadyDescriptor> wanted = interests();
        // Entry i here belongs to wanted[i], which holds the generation that a pollfd has no room
        // for.
        std::vector<pollfd> waits;
        for (const auto& [id, events] : wanted) {
            const int asked = (events & READABLE ? POLLIN : 0) | (events & WRITABLE ? POLLOUT : 0);
            waits.push_back({id.fd, static_cast<short>(asked), 0});
        }
        int count;
        {
            Unlocked gap(lock);
            AroundWait hooks;
            trace(waits, timeout);
            count = wait_or_look_again(
                [&](bool again) { return poll(waits.data(), waits.size(), again ? 0 : timeout); });
            if (conn_debug_select) conn_printf("-%d->@%s\n", count, trace_time().c_str());
        }
        if (count < 0) return failed_wait("Pool", -count);
        // poll() returns how many entries have something to report, so the loop can end with the
        // last of them: with two, at places 0 and 3 of 500, it looks at four.
        for (size_t i = 0; i < waits.size() && count > 0; ++i) {
            const short seen = waits[i].revents;
            if (!seen) continue;
            --count;
            ready.push_back({wanted[i].id, (seen & POLLIN ? READABLE : 0) | (seen & POLLOUT ? WRITABLE : 0) |
                                               (seen & (POLLERR | POLLHUP | POLLNVAL) ? BROKEN : 0)});
        }
        return CONN_SUCCESS;
    }

private:
    static void trace(const std::vector<pollfd>& waits, int timeout) {
        if (!conn_debug_select) return;
        std::string line = "._" + trace_time() + "_Poll(";
        for (const pollfd& each : waits)
            line += std::to_string(each.fd) + ":" + (each.events & POLLIN ? "R" : "") +
                    (each.events & POLLOUT ? "W" : "") + ",";
        conn_printf("%sN=%d,t/o=%d)", line.c_str(), static_cast<int>(waits.size()), timeout);
    }
};

// No descriptor from 1024 on, but it can be asked for some of them.
class SelectPoller final : public ListPoller {
public:
    // FD_SET with a higher number would write outside the fd_set.
    bool serves(int fd) const override { return fd < FD_SETSIZE; }

    int wait(InstanceLock& lock, int timeout, const fd_set* filter,
             std::vector<ReadyDescriptor>& ready) override {
        const std::vector<ReadyDescriptor> wanted = interests(filter);
        fd_set readable{}, writable{};
        for (const auto& [id, events] : wanted) {
            if (events & READABLE) FD_SET(id.fd, &readable);
            if (events & WRITABLE) FD_SET(id.fd, &writable);
        }
        // select() wants the highest descriptor plus one, and the list is in rising order: 3 and 9
        // give 10. With none, 0 makes the call a mere sleep.
        const int size = wanted.empty() ? 0 : wanted.back().id.fd + 1;
        int count;
        {
            Unlocked gap(lock);
            AroundWait hooks;
            timeval time{timeout / 1000, timeout % 1000 * 1000};
            timeval* until = &time;
            int asked = size;
            // The hook's answer replaces the number of descriptors, and through the last argument
            // it can set another time limit, or null to wait without one.
            if (preselect_hook) asked = preselect_hook(size, &readable, &writable, nullptr, &until);
            if (conn_debug_select)
                conn_printf("._%s_Sel(%d,%s,%s,t/o=%d.%03d)\n", trace_time().c_str(), asked,
                            text(asked, readable).c_str(), text(asked, writable).c_str(), timeout / 1000,
                            timeout % 1000);
            // A failed select() leaves the sets unchanged on Linux, so the second look can ask
            // with them again.
            count = wait_or_look_again([&](bool again) {
                timeval none{};
                return select(asked, &readable, &writable, nullptr, again ? &none : until);
            });
            if (conn_debug_select)
                conn_printf("-%d->%s,%s @%s\n", count, text(asked, readable).c_str(),
                            text(asked, writable).c_str(), trace_time().c_str());
            if (count >= 0 && postselect_hook) postselect_hook(asked, &readable, &writable, nullptr);
        }
        if (count == -EBADF) {  // one was closed: by another thread, or by the application behind our back
            // EBADF doesn't say which one it was, so each is tested by itself. The call told
            // nothing of the others; they have to wait for the next one.
            for (const auto& [id, events] : wanted)
                if (fcntl(id.fd, F_GETFD) < 0) ready.push_back({id, BROKEN});
            return CONN_SUCCESS;
        }
        if (count < 0) return failed_wait("select", -count);
        if (count == 0) return CONN_SUCCESS;  // and the sets as they were, if a hook asked for none of them
        for (const auto& [id, events] : wanted) {
            const int seen =
                (FD_ISSET(id.fd, &readable) ? READABLE : 0) | (FD_ISSET(id.fd, &writable) ? WRITABLE : 0);
            if (seen) ready.push_back({id, seen});
        }
        return CONN_SUCCESS;
    }

private:
    // Four descriptors a digit, the lowest in the highest
    // bit; a last incomplete group only if it isn't empty.
    static std::string text(int count, const fd_set& set) {
        std::string digits;
        for (int first = 0; first < count; first += 4) {
            int digit = 0;
            // Descriptors 0 and 3 give 8 + 1, the digit 9. With a count of 6, descriptor 5 alone
            // gives "04", but descriptor 0 alone gives just "8", since the second group is
            // incomplete and empty.
            for (int i = 0; i < 4 && first + i < count; ++i) digit |= FD_ISSET(first + i, &set) ? 8 >> i : 0;
            if (digit || first + 4 <= count) digits += "0123456789ABCDEF"[digit];
        }
        return digits;
    }
};

}  // namespace

// The caller owns the result. An unknown id is reported and then served by select, while 3 gets
// nothing and no message.
std::unique_ptr<Poller> quorvane::make_poller(int provider) {
    switch (provider) {
        case CONN_PROVIDER_DEFAULT:
        case CONN_PROVIDER_EPOLL: {
            auto poller = std::make_unique<EpollPoller>();
            if (!poller->ok()) {
                conn_error_line("epoll_create() failed, error - %s, %d, could not initilize FDEPollQueue.\n",
                                ConnGetOsErrorName(errno), errno);
                return nullptr;
            }
            return poller;
        }
        case CONN_PROVIDER_POLL:
            return std::make_unique<PollPoller>();
        case 3:
            return nullptr;  // a queue of another system
        default:
            conn_error_line("Invalid queue provider id %d\n", provider);
            [[fallthrough]];
        case CONN_PROVIDER_SELECT:
            return std::make_unique<SelectPoller>();
    }
}
