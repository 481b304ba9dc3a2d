// Allocation that never comes back empty-handed, the string helpers that go with it, and pools for small
// records. Every block, also one from a pool, is released with free().
#pragma once

#include <atomic>
#include <mutex>

// Asked when the heap refuses: 0 means that it made room and the allocation is tried again.
using tmalloc_exc_handler = int (*)(unsigned long size, const char* function);
tmalloc_exc_handler tmalloc_set_exc_handler(tmalloc_exc_handler handler);  // the previous one

void* tmalloc(int length);
void* tcalloc(int count, int size);
void* tmemdup(const void* value, int length);  // nothing for no value or no bytes
char* tstrdup(const char* string);

char* tstrncpy(char* dst, const char* src, int len);  // `dst` holds len + 1 bytes
int tstrsafecmp(const char* s1, const char* s2);
int tstrcasecmp(const char* s1, const char* s2);  // ignores letter case and takes '_' for '-'
int tstrcasecmp_init(const char* pairs);
int tstrQlen(const char* str, char Q);  // length with a backslash before each Q and backslash
char* tstpQcpy(char* dst, const char* src, char Q);
char* tstpQunmask(char* dst, const char* src, const char* src_end);
int tstrlen_itoa(int i, int radix);

// Keeps free blocks of one size for the next who needs one. Its lock is only ever tried: whoever finds it
// taken uses the heap.
class GSafeMemoryPool {
public:
    GSafeMemoryPool(unsigned blocksize, unsigned maximum, bool useMutex);  // without a mutex, for one thread
    ~GSafeMemoryPool();
    GSafeMemoryPool(const GSafeMemoryPool&) = delete;
    GSafeMemoryPool& operator=(const GSafeMemoryPool&) = delete;

    void* Alloc();  // nothing when the heap is exhausted
    void Free(void* p);
    bool TryLock();
    void Unlock();

    unsigned block_size() const { return m_blocksize; }
    void set_maximum(unsigned maximum) { m_maximum = maximum; }
    void* take();        // a kept block, or nothing
    bool keep(void* p);  // false: `p` is still the caller's

private:
    struct GMemoryPoolBlock {
        GMemoryPoolBlock* m_pNext;
    };
    const unsigned m_blocksize;       // at least 8
    std::atomic<unsigned> m_maximum;  // most free blocks kept
    unsigned m_poolsize = 0;          // free blocks kept now
    GMemoryPoolBlock* m_pPool = nullptr;
    const bool m_shared;
    std::mutex m_lock;
};

// The pools of the small records of lists and messages, off until the program switches them on.
using tmemory_pool = GSafeMemoryPool;
void* tmemory_pool_alloc(tmemory_pool* pool);  // like tmalloc, never empty-handed
void tmemory_pool_free(tmemory_pool* pool, void* block);
int tmemory_pool_enable(int flag);  // above 0: the pools keep blocks; -1: off for good
tmemory_pool* GetKVPairPool();
tmemory_pool* GetKVListPool();
tmemory_pool* GetAttributesPool();
tmemory_pool* GetMessagesPool();
void KVListPoolConfigure(int kvlist_pool_size, int kvpair_pool_size);
void msg_pool_configure(int msg_pool_size, int attr_pool_size);
