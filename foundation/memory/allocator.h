// Allocation that never comes back empty-handed, the string helpers that go with it, and pools for small
// records. Every block, also one from a pool, is released with free().
#pragma once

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

// Blocks of one size, and the pools of the small records of lists and messages. All take the heap's: it keeps
// free blocks for each thread, which no pool that threads share can match. What programs set has no effect.
class GSafeMemoryPool {
public:
    explicit GSafeMemoryPool(unsigned blocksize, unsigned maximum = 0, bool useMutex = true);
    void* Alloc() const;  // nothing when the heap is exhausted
    void Free(void* p) const;
    unsigned block_size() const { return m_blocksize; }

private:
    const unsigned m_blocksize;  // at least 8
};
using tmemory_pool = GSafeMemoryPool;
void* tmemory_pool_alloc(tmemory_pool* pool);  // like tmalloc, never empty-handed
void tmemory_pool_free(tmemory_pool* pool, void* block);
int tmemory_pool_enable(int flag);  // the flag in force, which after -1 stays that
tmemory_pool* GetKVPairPool();
tmemory_pool* GetKVListPool();
tmemory_pool* GetAttributesPool();
tmemory_pool* GetMessagesPool();
void KVListPoolConfigure(int kvlist_pool_size, int kvpair_pool_size);
void msg_pool_configure(int msg_pool_size, int attr_pool_size);
