// Allocation that never comes back empty-handed, the string helpers that go with it, and pools for small
// records. Every block, also one from a pool, is released with free().
#pragma once

#include <cstddef>

#include "foundation/threads/threads.h"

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
int tstrQlen(const char* str, char Q);             // length with a backslash before each Q and backslash
char* tstpQcpy(char* dst, const char* src, char Q);
char* tstpQunmask(char* dst, const char* src, const char* src_end);
int tstrlen_itoa(int i, int radix);

// A free chain of equal blocks. Its lock is only ever tried: whoever finds it taken uses the heap.
struct _tmemory_pool;
using tmemory_pool = _tmemory_pool;
void* tmemory_pool_alloc(tmemory_pool* pool);
void tmemory_pool_free(tmemory_pool* pool, void* block);
int tmemory_pool_enable(int flag);  // above 0: the pools keep blocks; -1: off for good
tmemory_pool* GetKVPairPool();
tmemory_pool* GetKVListPool();
tmemory_pool* GetAttributesPool();
tmemory_pool* GetMessagesPool();
void KVListPoolConfigure(int kvlist_pool_size, int kvpair_pool_size);
void msg_pool_configure(int msg_pool_size, int attr_pool_size);

// A pool of its own for one owner; without a mutex, for one thread.
class GSafeMemoryPool {
public:
    GSafeMemoryPool(unsigned blocksize, unsigned maximum, bool useMutex);
    ~GSafeMemoryPool();
    GSafeMemoryPool(const GSafeMemoryPool&) = delete;
    GSafeMemoryPool& operator=(const GSafeMemoryPool&) = delete;

    void* Alloc();  // nothing when the heap is exhausted
    void Free(void* p);
    bool TryLock();
    void Unlock();

private:
    struct GMemoryPoolBlock {
        GMemoryPoolBlock* m_pNext;
    };
    unsigned m_blocksize;  // at least 8
    unsigned m_maximum;    // most free blocks kept
    unsigned m_poolsize = 0;
    GMemoryPoolBlock* m_pPool = nullptr;
    CGMutex* m_pMutex;
};
