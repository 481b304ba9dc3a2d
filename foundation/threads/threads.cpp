/*
 * Builds the thread library on POSIX threads, mostly by passing calls and their results straight
 * on. CGThread remembers a successful start in its status, without which it neither cancels nor
 * joins. CGTask hands itself to the new thread, where svc_run() turns the pointer back and calls
 * the virtual svc(). GEvent is a flag under a CGMutex, with a condition variable that measures
 * time-outs by the monotonic clock.
 */
#include "foundation/threads/threads.h"

#include <sys/sysinfo.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <new>

#include "foundation/text/uuid.h"
#include "foundation/version.h"

const _G_UUID IID_IGLog = {0xE2649F47, 0x3594, 0x44B5, {0x8A, 0x63, 0x66, 0x11, 0x6F, 0x57, 0xD1, 0x91}};

// Stack, size, priority and flags are not used: each thread gets the system's default attributes,
// whatever the callers above this pass down.
int g_thread_create(TGThreadFunction func, void* arg, TGThreadDescriptor* tid, void*, size_t, long, int) {
    return pthread_create(tid, nullptr, func, arg);
}
int g_thread_start_ex(TGThreadFunction func, void* arg, TGThreadDescriptor* tid, void* stack,
                      size_t stack_size, long priority) {
    return g_thread_create(func, arg, tid, stack, stack_size, priority, 1);
}
int g_thread_start(TGThreadFunction func, void* arg, TGThreadDescriptor* tid) {
    return g_thread_start_ex(func, arg, tid, nullptr, 0, 0);
}
int g_thread_join(TGThreadDescriptor tid) {
    return pthread_join(tid, nullptr);
}
// Only asks the thread to end; it still has to be joined afterwards.
int g_thread_cancel(TGThreadDescriptor tid) {
    return pthread_cancel(tid);
}
TGThreadDescriptor g_thread_get_id() {
    return pthread_self();
}
int g_thread_suspend(TGThreadDescriptor) {
    return -1;
}
int g_thread_resume(TGThreadDescriptor) {
    return -1;
}
int g_get_sysinfo(TGSysInfo*) {
    return -1;
}
int g_get_cpu_number(TGSysInfo*) {
    return get_nprocs();
}

int g_new_stack(void** stack, size_t stack_size) {
    if (!stack || stack_size == 0) return -1;
    *stack = malloc(stack_size);
    return *stack ? 0 : -1;
}
// Frees only when the size isn't 0, so pass the size that g_new_stack() was given.
int g_delete_stack(void* stack, size_t stack_size) {
    if (stack && stack_size != 0) free(stack);
    return 0;
}

const char* gthreadlib_get_version_info() {
    return system_version;
}

void g_mutex_attr_init(TGMutexAttr* attr) {
    if (attr) *attr = {};
}
int g_mutex_init(TGMutex* m, TGMutexAttr*) {
    return m ? pthread_mutex_init(m, nullptr) : -1;
}
// When memory runs out, `m` is null, g_mutex_init() gives -1 for it and deleting null does
// nothing, so one path covers both failures.
TGMutex* g_mutex_create(const char*) {
    auto* m = new (std::nothrow) TGMutex;
    if (g_mutex_init(m, nullptr) == 0) return m;
    delete m;
    return nullptr;
}
int g_mutex_lock(TGMutex* m) {
    return m ? pthread_mutex_lock(m) : -1;
}
int g_mutex_unlock(TGMutex* m) {
    return m ? pthread_mutex_unlock(m) : -1;
}
int g_mutex_trylock(TGMutex* m) {
    return m ? pthread_mutex_trylock(m) : -1;
}
int g_mutex_destroy(TGMutex* m) {
    if (!m) return -1;
    // Destroying a locked mutex is undefined. After these two calls it is unlocked, whether it was
    // free or held by the caller; no other thread may hold it.
    pthread_mutex_trylock(m);
    pthread_mutex_unlock(m);
    return pthread_mutex_destroy(m);
}
// Has the signature that pthread_cleanup_push() wants, so that a cancelled thread can let go of
// its lock.
void g_mutex_lock_cleanup(void* m) {
    g_mutex_unlock(static_cast<TGMutex*>(m));
}

int g_recursive_mutex_init(TGRecursiveMutex* lock) {
    if (!lock) return -1;
    pthread_mutexattr_t recursive;
    pthread_mutexattr_init(&recursive);
    pthread_mutexattr_settype(&recursive, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(lock, &recursive);
    // The attributes matter only while a mutex is made; destroying them doesn't affect the lock.
    pthread_mutexattr_destroy(&recursive);
    return 0;
}
int g_recursive_mutex_lock(TGRecursiveMutex* lock) {
    return g_mutex_lock(lock);
}
int g_recursive_mutex_unlock(TGRecursiveMutex* lock) {
    return g_mutex_unlock(lock);
}
int g_recursive_mutex_trylock(TGRecursiveMutex* lock) {
    return g_mutex_trylock(lock);
}
// Unlike g_mutex_destroy(), this releases nothing: the lock must be free by now.
int g_recursive_mutex_destroy(TGRecursiveMutex* lock) {
    return lock ? pthread_mutex_destroy(lock) : -1;
}

// The semaphore belongs to this process alone; its name and maximum are ignored.
int g_sem_init(TGSemaphore* s, const char*, unsigned count, unsigned) {
    return sem_init(s, 0, count);
}
int g_sem_wait(TGSemaphore* s) {
    return sem_wait(s);
}
int g_sem_post(TGSemaphore* s) {
    return sem_post(s);
}
// Posts one at a time: after a failure the earlier posts stand. A count of 0 or less posts nothing
// and gives 0.
int g_sem_post(TGSemaphore* s, int release_count) {
    for (; release_count > 0; release_count--)
        if (sem_post(s) != 0) return -1;
    return 0;
}
int g_sem_destroy(TGSemaphore* s) {
    return sem_destroy(s);
}

// Makes a plain int atomic for this one access, so other threads must also use atomic access to it
// meanwhile.
int GInterlockedIncrement(int* value) {
    return ++std::atomic_ref(*value);
}
int GInterlockedDecrement(int* value) {
    return --std::atomic_ref(*value);
}

int gservice_multithreaded() {
    return 1;
}
void g_service_mt_dummy() {}
void GetTimeOfDay(timeval& tsNow) {
    gettimeofday(&tsNow, nullptr);
}

CGThread::CGThread(TGThreadFunction func, size_t stack_size, void* arg, long priority)
    : m_func(func), m_stack_size(stack_size), m_priority(priority), m_arg(arg) {}
CGThread::~CGThread() = default;

// `m_tid` holds the latest thread only, so join one before starting the next. The status stays 1
// after a join, and joining twice is undefined: call wait() once for each start.
int CGThread::start(void* arg) {
    if (!m_func) return -1;
    const int result = g_thread_start_ex(m_func, arg, &m_tid, nullptr, m_stack_size, m_priority);
    if (result == 0) m_status = 1;
    return result;
}
int CGThread::start() {
    return start(m_arg);
}
int CGThread::cancel() {
    return m_status == 1 ? g_thread_cancel(m_tid) : -1;
}
int CGThread::wait() {
    return m_status == 1 ? g_thread_join(m_tid) : -1;
}

CGTask::CGTask(size_t stack_size, void* arg) : CGThread(svc_run, stack_size, arg, 0) {}
// svc_run() takes its argument for a CGTask, so a task is started here and not by start(), which
// would pass the argument from construction.
int CGTask::activate(long, long) {
    return start(this);
}
// By default a cancelled thread ends only at a cancellation point, such as a blocking wait. If
// svc() never reaches one, wait() blocks until it returns by itself.
int CGTask::deactivate() {
    const int result = cancel();
    return result == 0 ? wait() : result;
}
int CGTask::svc() {
    return 0;
}
void* CGTask::svc_run(void* args) {
    const intptr_t result = args ? static_cast<CGTask*>(args)->svc() : -1;
    return reinterpret_cast<void*>(result);
}

GEvent::GEvent(bool bSet, bool bManualReset) : m_bManualReset(bManualReset), m_bEventSet(bSet) {
    pthread_condattr_t monotonic;
    pthread_condattr_init(&monotonic);
    // Must be the clock that WaitEvent() reads for its deadline. Setting the system's time then
    // neither shortens nor lengthens a wait.
    pthread_condattr_setclock(&monotonic, CLOCK_MONOTONIC);
    pthread_cond_init(&m_pthrCondVar, &monotonic);
    pthread_condattr_destroy(&monotonic);
}
GEvent::~GEvent() {
    pthread_cond_destroy(&m_pthrCondVar);
}

void GEvent::SetEvent() {
    CGLock guard(m_pthrMutex);
    // The event is a flag, not a count: setting it twice before anyone waits lets one waiter of an
    // auto-reset event through, not two.
    if (m_bEventSet) return;
    m_bEventSet = true;
    if (m_bManualReset)
        pthread_cond_broadcast(&m_pthrCondVar);
    else
        pthread_cond_signal(&m_pthrCondVar);
}

void GEvent::ResetEvent() {
    CGLock guard(m_pthrMutex);
    m_bEventSet = false;
}

int GEvent::WaitEvent(unsigned nTimeout) {
    constexpr long second = 1'000'000'000;
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    // One deadline for the whole wait, so waking early doesn't lengthen it. With 2500 ms at 10.7
    // s, this gives 12 s and 1,200,000,000 ns, which the carry below makes 13 s and 200,000,000
    // ns; the timed wait refuses a full second of nanoseconds.
    deadline.tv_sec += nTimeout / 1000;
    deadline.tv_nsec += nTimeout % 1000 * 1'000'000L;
    if (deadline.tv_nsec >= second) {
        deadline.tv_sec++;
        deadline.tv_nsec -= second;
    }

    CGLock guard(m_pthrMutex);
    // Checked again after each wake-up, which may come without cause or after another thread has
    // taken an auto-reset event. If the event is set already, even a time-out of 0 succeeds.
    while (!m_bEventSet) {
        if (nTimeout == g_wait_forever)
            pthread_cond_wait(&m_pthrCondVar, &m_pthrMutex.m_lock);
        else if (pthread_cond_timedwait(&m_pthrCondVar, &m_pthrMutex.m_lock, &deadline) != 0)
            return -1;
    }
    // A manual-reset event stays set for later waiters; an auto-reset one is used up here, still
    // under the lock, by this waiter alone.
    m_bEventSet = m_bManualReset;
    return 0;
}

CGMutex::CGMutex() {
    g_mutex_init(&m_lock, nullptr);
}
CGMutex::~CGMutex() {
    g_mutex_destroy(&m_lock);
}
int CGMutex::lock() {
    return g_mutex_lock(&m_lock);
}
int CGMutex::unlock() {
    return g_mutex_unlock(&m_lock);
}

// The owning thread may lock it again; others get in after as many unlocks as there were locks.
CGRecursiveMutex::CGRecursiveMutex() {
    g_recursive_mutex_init(&m_lock);
}
CGRecursiveMutex::~CGRecursiveMutex() {
    g_recursive_mutex_destroy(&m_lock);
}
int CGRecursiveMutex::lock() {
    return g_recursive_mutex_lock(&m_lock);
}
int CGRecursiveMutex::unlock() {
    return g_recursive_mutex_unlock(&m_lock);
}
