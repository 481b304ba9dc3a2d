/*
 * Puts pthread mutexes and threads, select, the system clocks and malloc behind the functions and
 * classes of the header. The pool builds on the others: a lock made here guards it, and its blocks
 * come from ConnAllocBuffer. Time comes from two sources: g_clock64 counts on the monotonic clock
 * from start_time, g_ctime64 reads the time of day, which can be set back.
 */
#include "connection/locks.h"

#include <sys/select.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <string_view>

#include "connection/results.h"
#include "foundation/files/clock.h"
#include "foundation/text/timestr.h"

int ConnInitializeCriticalSection(_CONN_CRITICAL_SECTION* cs) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    const int result = pthread_mutex_init(&cs->mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
    return result;
}

int ConnInitializeCriticalSectionAndSpinCount(_CONN_CRITICAL_SECTION* cs, int) {
    return ConnInitializeCriticalSection(cs);
}

int ConnDeleteCriticalSection(_CONN_CRITICAL_SECTION* cs) {
    return pthread_mutex_destroy(&cs->mutex);
}
int ConnEnterCriticalSection(_CONN_CRITICAL_SECTION* cs) {
    return pthread_mutex_lock(&cs->mutex);
}
int ConnLeaveCriticalSection(_CONN_CRITICAL_SECTION* cs) {
    return pthread_mutex_unlock(&cs->mutex);
}
int ConnTryEnterCriticalSection(_CONN_CRITICAL_SECTION* cs) {
    // Turns the system's result round: 1 for a lock taken, 0 for a busy one and for an error
    // alike.
    return pthread_mutex_trylock(&cs->mutex) == 0;
}

void ConnBackOff::BackOff() {
    constexpr int busy = 20, yielding = 22, short_sleeps = 26;  // passes up to which no sleep is the longest
    // Passes 1 to 20 don't sleep, the next 2 call ConnSleep(0), 4 more sleep 1 millisecond, and
    // from then on each takes 10. The counter stops at 26 and so can't overflow.
    if (m_backoff >= short_sleeps) {
        ConnSleep(10);
        return;
    }
    if (m_backoff >= busy) ConnSleep(m_backoff < yielding ? 0 : 1);
    ++m_backoff;
}

int ConnSleep(int msec) {
    // 2500 becomes 2 seconds and 500000 microseconds. Without descriptors select just waits; a
    // signal ends it early with -1.
    timeval time{msec / 1000, msec % 1000 * 1000};
    return select(0, nullptr, nullptr, nullptr, &time);
}

namespace {

struct ThreadStart {
    void (*proc)(void*);
    void* arg;
};

void* run_thread(void* start) {
    const std::unique_ptr<ThreadStart> given(static_cast<ThreadStart*>(start));
    const ThreadStart todo = *given;
    todo.proc(todo.arg);
    return nullptr;
}

int64_t monotonic_milliseconds() {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    // The 64-bit factor widens the product also where time_t has 4 bytes. 5 seconds and 7900000
    // nanoseconds give 5007.
    return time.tv_sec * int64_t{1000} + time.tv_nsec / 1000000;
}

const int64_t start_time = monotonic_milliseconds();

}  // namespace

int _ConnCreateThread(void (*proc)(void*), void* arg, unsigned long* threadHandle) {
    if (!threadHandle) return CONN_ERROR_ARG;
    *threadHandle = 0;
    // On the heap, as the new thread may read it after this function has returned. If the thread
    // can't be started, the unique_ptr still frees it; otherwise run_thread does.
    auto start = std::make_unique<ThreadStart>(ThreadStart{proc, arg});
    pthread_t thread;
    if (pthread_create(&thread, nullptr, run_thread, start.get()) != 0) {
        constexpr std::string_view text = "Cannot create thread\n";
        [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, text.data(), text.size());
        return CONN_ERROR_INIT;
    }
    start.release();  // run_thread has it
    pthread_detach(thread);
    *threadHandle = thread;
    return CONN_SUCCESS;
}

int _ConnTerminateThread(unsigned long threadHandle) {
    if (!threadHandle) return CONN_ERROR_ARG;
    pthread_cancel(threadHandle);
    return CONN_SUCCESS;
}

int64_t g_clock64() {
    return monotonic_milliseconds() - start_time;
}

int64_t g_ctime64(long* t) {
    timeval now;
    gettimeofday(&now, nullptr);
    const int64_t milliseconds = now.tv_sec * int64_t{1000} + now.tv_usec / 1000;
    if (t) *t = static_cast<long>(milliseconds);
    return milliseconds;
}

const char* ConnTimeStamp::getTimeStamp(char fmt) {
    const timeval now = usectime();
    return getTimeStamp(now.tv_sec, static_cast<int>(now.tv_usec), fmt);
}

const char* ConnTimeStamp::getTimeStamp(long seconds, int microseconds, char fmt) {
    if (fmt != 'S' && fmt != 'L') return "error format";
    const time_t second = static_cast<unsigned long>(seconds);  // until 2106 where a long has 4 bytes
    tm parts = {};
    _conn_is_utc_time() ? g_gmtime(&second, &parts) : g_localtime(&second, &parts);
    const size_t length =
        strftime(time_stamp, sizeof time_stamp, fmt == 'S' ? "%H:%M:%S" : "%m/%d/%y %H:%M:%S", &parts);
    // Writes over the zero that strftime left. Four digits of the fraction are kept: 123456 gives
    // .1234, and the remainder holds 1234567 to .2345.
    snprintf(time_stamp + length, sizeof time_stamp - length, ".%04u",
             static_cast<unsigned>(microseconds / 100) % 10000);
    return time_stamp;
}

void* ConnAllocBuffer(int size) {
    return malloc(static_cast<size_t>(size));
}
void* ConnDupBuffer(const void* data, int size) {
    void* buffer = ConnAllocBuffer(size);
    // Without data the buffer comes back with undefined content.
    return buffer && data ? memcpy(buffer, data, static_cast<size_t>(size)) : buffer;
}
void ConnFreeBuffer(void* buffer, int) {
    free(buffer);
}

static constexpr int pool_block_size = 16384;

void* ConnLimitedPool::Alloc() {
    constexpr size_t most = 64;
    const ConnLock hold(poolLock);
    // The limit covers blocks in use and free ones together. With 64 made and 1 free the answer is
    // null, with 2 free one is given; below 64 even the last free block is reused before a new one
    // is made.
    if (poolSize >= most && pool.size() < 2) return nullptr;
    if (!pool.empty()) {
        void* const block = pool.back();
        pool.pop_back();
        return block;
    }
    void* const block = ConnAllocBuffer(pool_block_size);
    if (block) ++poolSize;
    return block;
}

void ConnLimitedPool::Free(void* block) {
    const ConnLock hold(poolLock);
    // Takes blocks from Alloc only, and each just once: nothing checks that, and Clean frees
    // whatever is here and takes it off poolSize.
    if (block) pool.push_back(block);
}

void ConnLimitedPool::Clean() {
    const ConnLock hold(poolLock);
    for (void* each : pool) ConnFreeBuffer(each, pool_block_size);
    // Has to come before clear(), while size() still tells how many went. With 64 made and 2 free,
    // 62 stay counted and Alloc can make 2 new ones.
    poolSize -= pool.size();
    pool.clear();
}
