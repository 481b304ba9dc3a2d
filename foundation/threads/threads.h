// Threads, locks, semaphores, events and atomic counters over POSIX threads, and the two interfaces through
// which a log sink reaches a module loaded at run time. Results are 0 or the system's error number; a null
// lock gives -1.
#pragma once

#include <pthread.h>
#include <semaphore.h>
#include <sys/time.h>

#include <cstdarg>
#include <cstddef>
#include <cstdint>

using TGThreadDescriptor = pthread_t;
using TGThreadFunction = void* (*)(void*);
using TGMutex = pthread_mutex_t;
using TGRecursiveMutex = pthread_mutex_t;
using TGSemaphore = sem_t;
using TGSysInfo = int;

// Accepted wherever a mutex is made, and ignored: only the recursive functions make recursive locks.
struct _TGMutexAttr {
    int type;
    pthread_mutexattr_t attr;
};
using TGMutexAttr = _TGMutexAttr;

int g_thread_create(TGThreadFunction func, void* arg, TGThreadDescriptor* tid, void* stack, size_t stack_size,
                    long priority, int flags);
int g_thread_start_ex(TGThreadFunction func, void* arg, TGThreadDescriptor* tid, void* stack,
                      size_t stack_size, long priority);
int g_thread_start(TGThreadFunction func, void* arg, TGThreadDescriptor* tid);
int g_thread_join(TGThreadDescriptor tid);
int g_thread_cancel(TGThreadDescriptor tid);
TGThreadDescriptor g_thread_get_id();
int g_thread_suspend(TGThreadDescriptor tid);  // not supported: -1
int g_thread_resume(TGThreadDescriptor tid);   // not supported: -1
int g_get_sysinfo(TGSysInfo* info);            // not supported: -1
int g_get_cpu_number(TGSysInfo* info);         // online processors; `info` is not written
int g_new_stack(void** stack, size_t stack_size);
int g_delete_stack(void* stack, size_t stack_size);
const char* gthreadlib_get_version_info();

void g_mutex_attr_init(TGMutexAttr* attr);
int g_mutex_init(TGMutex* m, TGMutexAttr* attr);
TGMutex* g_mutex_create(const char* name);
int g_mutex_lock(TGMutex* m);
int g_mutex_unlock(TGMutex* m);
int g_mutex_trylock(TGMutex* m);
int g_mutex_destroy(TGMutex* m);  // also releases a lock that the caller still holds
void g_mutex_lock_cleanup(void* m);

int g_recursive_mutex_init(TGRecursiveMutex* lock);
int g_recursive_mutex_lock(TGRecursiveMutex* lock);
int g_recursive_mutex_unlock(TGRecursiveMutex* lock);
int g_recursive_mutex_trylock(TGRecursiveMutex* lock);
int g_recursive_mutex_destroy(TGRecursiveMutex* lock);

int g_sem_init(TGSemaphore* s, const char* name, unsigned count, unsigned max);
int g_sem_wait(TGSemaphore* s);
int g_sem_post(TGSemaphore* s);
int g_sem_post(TGSemaphore* s, int release_count);
int g_sem_destroy(TGSemaphore* s);

int GInterlockedIncrement(int* value);  // the new value
int GInterlockedDecrement(int* value);  // the new value

int gservice_multithreaded();  // 1
void g_service_mt_dummy();
void GetTimeOfDay(timeval& tsNow);

// Starts threads with one entry function. Whoever starts one joins it: the destructor does not.
class CGThread {
public:
    CGThread(TGThreadFunction func, size_t stack_size, void* arg, long priority);
    virtual ~CGThread();

    int start(void* arg);
    int start();  // with the argument given at construction
    int cancel();
    int wait();
    int get_status() const { return m_status; }  // 1 once a start has succeeded

private:
    int m_status = 0;
    TGThreadDescriptor m_tid = {};
    TGThreadFunction m_func;
    size_t m_stack_size;
    long m_priority;
    void* m_arg;
};

// An object with a thread of its own, which runs svc().
class CGTask : public CGThread {
public:
    explicit CGTask(size_t stack_size = 0, void* arg = nullptr);

    virtual int activate(long flags, long priority);  // both arguments are ignored
    virtual int deactivate();                         // cancels and joins: for threads that just wait
    virtual int svc();

    static void* svc_run(void* args);
};

// Not recursive: a thread that locks it twice blocks itself.
class CGMutex {
public:
    CGMutex();
    virtual ~CGMutex();
    CGMutex(const CGMutex&) = delete;
    CGMutex& operator=(const CGMutex&) = delete;

    int lock();
    int unlock();

private:
    friend class GEvent;
    TGMutex m_lock;
};

class CGRecursiveMutex {
public:
    CGRecursiveMutex();
    ~CGRecursiveMutex();
    CGRecursiveMutex(const CGRecursiveMutex&) = delete;
    CGRecursiveMutex& operator=(const CGRecursiveMutex&) = delete;

    int lock();
    int unlock();

private:
    TGRecursiveMutex m_lock;
};

// Holds a lock for its own lifetime.
template <class T>
class CGLock {
public:
    explicit CGLock(T& sync_object) : m_sync_object(sync_object) { m_sync_object.lock(); }
    virtual ~CGLock() { m_sync_object.unlock(); }
    CGLock(const CGLock&) = delete;
    CGLock& operator=(const CGLock&) = delete;

private:
    T& m_sync_object;
};

constexpr unsigned g_wait_forever = 0xFFFFFFFF;

class GEvent {
public:
    GEvent(bool bSet, bool bManualReset);
    ~GEvent();
    GEvent(const GEvent&) = delete;
    GEvent& operator=(const GEvent&) = delete;

    void SetEvent();  // wakes every waiter, or just one of an auto-reset event
    void ResetEvent();
    int WaitEvent(unsigned nTimeout);  // milliseconds or g_wait_forever; 0 signalled, -1 time-out

private:
    bool m_bManualReset;
    bool m_bEventSet;
    pthread_cond_t m_pthrCondVar;
    CGMutex m_pthrMutex;
};

struct _G_UUID;  // text/uuid.h
using GS_RESULT = int;
using GS_REFCOUNT = int;

// The slots below cross the boundary of loaded modules: their order is fixed, and there is no virtual
// destructor; Release() destroys the object.
class IGUnknown {
public:
    virtual GS_RESULT QueryInterface(const _G_UUID& riid, void** ppvObject) = 0;  // 0, or -1: not offered
    virtual GS_REFCOUNT AddRef() = 0;
    virtual GS_REFCOUNT Release() = 0;

protected:
    ~IGUnknown() = default;
};

class IGLog : public IGUnknown {
public:
    virtual int logMessage(int id, void* format, ...) = 0;
    virtual int logMessageV(int id, void* format, va_list args) = 0;
    virtual int printf(const char* format, ...) = 0;
    virtual int vprintf(const char* format, va_list args) = 0;

protected:
    ~IGLog() = default;
};

extern const _G_UUID IID_IGLog;
