/*
 * Keeps a list of the threads that registered, and sends it to the agent as fixed-size records.
 * enter, live and leave find the caller's own entry by its kernel thread id, so a thread can't
 * speak for another. report copies the list into bytes with the lock held and sends them after it
 * is released, so the threads don't wait for the network.
 */
#include "peers/thread_monitor.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "foundation/bytes.h"
#include "peers/agent_client.h"

namespace quorvane {

namespace {

// 32 bytes of numbers and 48 of name.
constexpr size_t record_size = 80;
constexpr size_t name_size = 48;
constexpr size_t most_records = 16;  // in a datagram
constexpr int reports_of_an_end = 3;

}  // namespace

// Doesn't block: a datagram that can't be sent at once is dropped, and the next report tells the
// current state anyway.
ThreadMonitor::ThreadMonitor() : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {}
ThreadMonitor::~ThreadMonitor() {
    close(socket_);
}

ThreadMonitor::Thread* ThreadMonitor::calling_thread() {
    const auto found = std::find_if(threads_.begin(), threads_.end(),
                                    [id = gettid()](auto& thread) { return thread.id == id; });
    return found == threads_.end() ? nullptr : &*found;
}

int ThreadMonitor::enter(const _ThreadRegistrationParams_T* params) {
    if (!params || !params->id || !params->thread_class) return -1;
    std::lock_guard guard(lock_);
    Thread* thread = calling_thread();
    // A running thread can't enter twice. An entry that has ended but is still being reported is
    // taken over, which also covers a kernel id that is used again.
    if (thread && thread->reports_left < 0) return -1;
    if (!thread) thread = &threads_.emplace_back();
    *thread = {gettid(), params->id, static_cast<uint32_t>(params->thread_class), params->flags, 0, -1};
    return 0;
}

int ThreadMonitor::live() {
    std::lock_guard guard(lock_);
    Thread* thread = calling_thread();
    if (!thread || thread->reports_left >= 0) return -1;
    thread->signs++;
    return 0;
}

int ThreadMonitor::leave() {
    std::lock_guard guard(lock_);
    Thread* thread = calling_thread();
    if (!thread || thread->reports_left >= 0) return -1;
    thread->reports_left = reports_of_an_end;
    return 0;
}

std::string ThreadMonitor::take_records(uint32_t application) {
    const std::lock_guard guard(lock_);
    // Sized under the same lock that the loop runs under, so the records fill it exactly.
    std::string all(threads_.size() * record_size, '\0');
    ByteWriter out(all.data(), all.size());
    for (Thread& thread : threads_) {
        out.u32(application);
        out.u32(static_cast<uint32_t>(getpid()));
        out.u64(static_cast<uint64_t>(thread.id));
        out.u32(thread.thread_class);
        out.u32(thread.flags);
        out.u32(thread.signs);
        out.u32(thread.reports_left < 0);
        // At most 47 bytes, which leaves room for a closing zero.
        const size_t length = std::min(thread.name.size(), name_size - 1);
        out.bytes(thread.name.data(), length);
        out.skip(name_size - length);
        // Counted after writing: a thread that left goes out with 3, 2 and 1 left, and is removed
        // at the end of the third report. Running threads keep their -1.
        if (thread.reports_left > 0) thread.reports_left--;
    }
    threads_.remove_if([](auto& thread) { return thread.reports_left == 0; });
    return all;
}

void ThreadMonitor::report(int port, uint32_t application) {
    sockaddr_in agent{};
    agent.sin_family = AF_INET;
    agent.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    agent.sin_port = htons(static_cast<uint16_t>(port));
    const std::string all = take_records(application);
    // 20 threads make 1600 bytes, sent as 1280 and 320. Without threads nothing is sent.
    for (size_t at = 0; at < all.size(); at += most_records * record_size)
        sendto(socket_, all.data() + at, std::min(all.size() - at, most_records * record_size), 0,
               reinterpret_cast<sockaddr*>(&agent), sizeof agent);
}

}  // namespace quorvane
