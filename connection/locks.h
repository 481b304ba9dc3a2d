// Locks, threads, sleeping, clocks and buffers, as the whole system uses them.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

// A recursive lock with priority inheritance: a thread unlocks as often as it locked.
struct _CONN_CRITICAL_SECTION {
    pthread_mutex_t mutex;
};

// The system's results, 0 on success; TryEnter: 1 when the caller now holds the lock.
extern "C" {
int ConnInitializeCriticalSection(_CONN_CRITICAL_SECTION* cs);
int ConnInitializeCriticalSectionAndSpinCount(_CONN_CRITICAL_SECTION* cs, int spinCount);  // which is ignored
int ConnDeleteCriticalSection(_CONN_CRITICAL_SECTION* cs);
int ConnEnterCriticalSection(_CONN_CRITICAL_SECTION* cs);
int ConnLeaveCriticalSection(_CONN_CRITICAL_SECTION* cs);
int ConnTryEnterCriticalSection(_CONN_CRITICAL_SECTION* cs);
}

class ConnCriticalSection {
public:
    ConnCriticalSection() { ConnInitializeCriticalSection(&cSection); }
    explicit ConnCriticalSection(int /*spinCount*/) : ConnCriticalSection() {}
    ~ConnCriticalSection() { ConnDeleteCriticalSection(&cSection); }
    ConnCriticalSection(const ConnCriticalSection&) = delete;
    ConnCriticalSection& operator=(const ConnCriticalSection&) = delete;

    int Lock() { return ConnEnterCriticalSection(&cSection); }
    int UnLock() { return ConnLeaveCriticalSection(&cSection); }
    int TryLock() { return ConnTryEnterCriticalSection(&cSection); }

private:
    _CONN_CRITICAL_SECTION cSection;
};
using ConnCSLock = ConnCriticalSection;

// Holds a lock for its own lifetime.
class ConnLock {
public:
    explicit ConnLock(ConnCriticalSection& section) : cs(section) { cs.Lock(); }
    ~ConnLock() { cs.UnLock(); }
    ConnLock(const ConnLock&) = delete;
    ConnLock& operator=(const ConnLock&) = delete;

private:
    ConnCriticalSection& cs;
};

class ConnInterlocked {
public:
    explicit ConnInterlocked(int initial) : value(initial) {}

    int64_t Increment() { return ++value; }
    int64_t Decrement() { return --value; }
    int64_t ExchangeAdd(long add) { return value.fetch_add(add); }  // the value before; with 0: just reads

private:
    std::atomic<int64_t> value;
};

// Paces a loop that polls: no sleep while there is work, up to 10 milliseconds a pass when there is none.
class ConnBackOff {
public:
    void ResetBackOff() { m_backoff = 0; }  // after useful work
    void BackOff();                         // once a pass

private:
    int m_backoff = 0;
};

// Starts a detached thread: 0, 1000 when it can't be started, 1014 without `threadHandle`.
int _ConnCreateThread(void (*proc)(void*), void* arg, unsigned long* threadHandle);
int _ConnTerminateThread(unsigned long threadHandle);  // asks for cancellation and doesn't wait
int ConnSleep(int msec);

extern "C" int64_t g_clock64();         // milliseconds since the program was loaded; never jumps
extern "C" int64_t g_ctime64(long* t);  // milliseconds since 1970

// A time as text, for trace lines: 'S' gives HH:MM:SS.ffff, 'L' the date too. Valid until the next call.
class ConnTimeStamp {
public:
    const char* getTimeStamp(char fmt);  // now
    const char* getTimeStamp(long seconds, int microseconds, char fmt);

private:
    char time_stamp[64] = "";
};

void* ConnAllocBuffer(int size);
void* ConnDupBuffer(const void* data, int size);  // null when there is no memory
void ConnFreeBuffer(void* buffer, int size);      // the size that it was allocated with

// Blocks of 16384 bytes, for who must not take more than 64 of them.
class ConnLimitedPool {
public:
    ConnLimitedPool() = default;
    ~ConnLimitedPool() { Clean(); }
    ConnLimitedPool(const ConnLimitedPool&) = delete;
    ConnLimitedPool& operator=(const ConnLimitedPool&) = delete;

    void* Alloc();  // null: 64 exist, and fewer than two of them are free
    void Free(void* block);
    void Clean();  // gives the free ones back to the system

private:
    ConnCSLock poolLock;
    std::vector<void*> pool;  // the free ones
    size_t poolSize = 0;      // of all that exist
};
