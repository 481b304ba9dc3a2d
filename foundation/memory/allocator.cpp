#include "foundation/memory/allocator.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>

#include "foundation/messages/message.h"
#include "foundation/text/print_hook.h"

namespace {

std::atomic<tmalloc_exc_handler> out_of_memory_handler = nullptr;

// Asks `get` for a block until it has one; in between the handler may make room.
template <class Get>
void* insist(const char* function, size_t size, Get get) {
    for (;;) {
        if (void* block = get()) return block;
        const tmalloc_exc_handler handler = out_of_memory_handler;
        if (!handler || handler(size, function) != 0) break;
    }
    comlib_printf(0, "%s: out of memory\n", function);
    abort();
}

void* copy(const char* function, const void* value, size_t size) {
    return memcpy(insist(function, size, [=] { return malloc(size); }), value, size);
}

// What tstrcasecmp takes a byte for. Each pair of characters is one and what it counts as.
using Folding = std::array<unsigned char, 256>;
constexpr Folding fold(const char* pairs) {
    Folding folding{};
    for (size_t i = 0; i < folding.size(); i++) folding[i] = static_cast<unsigned char>(i);
    for (; pairs[0] && pairs[1]; pairs += 2) folding[static_cast<unsigned char>(pairs[0])] = pairs[1];
    return folding;
}
constinit Folding canonical = fold("AaBbCcDdEeFfGgHhIiJjKkLlMmNnOoPpQqRrSsTtUuVvWwXxYyZz_-");

// Above 0 the pools keep blocks; -1 is final.
std::atomic<int> memory_pool_enabled = 0;

// One for each record, and never destroyed: static objects give their records back when the process ends.
template <class Record, unsigned maximum>
tmemory_pool* pool_of() {
    static auto* pool = new tmemory_pool(sizeof(Record), maximum, true);
    return pool;
}

void configure(tmemory_pool* first, int first_maximum, tmemory_pool* second, int second_maximum) {
    if (first_maximum < 0 || second_maximum < 0) return;
    first->set_maximum(first_maximum);
    second->set_maximum(second_maximum);
}

}  // namespace

tmalloc_exc_handler tmalloc_set_exc_handler(tmalloc_exc_handler handler) {
    return out_of_memory_handler.exchange(handler);
}

// A negative length is a refusal of the heap, not a block of nearly all memory.
void* tmalloc(int length) {
    return insist("tmalloc", length, [=] { return length < 0 ? nullptr : malloc(std::max(length, 1)); });
}
void* tcalloc(int count, int size) {
    return insist("tcalloc", static_cast<size_t>(count) * size, [=] {
        return count < 0 || size < 0 ? nullptr : calloc(std::max(count, 1), std::max(size, 1));
    });
}
void* tmemdup(const void* value, int length) {
    return value && length > 0 ? copy("tmemdup", value, length) : nullptr;
}
char* tstrdup(const char* string) {
    return string ? static_cast<char*>(copy("tstrdup", string, strlen(string) + 1)) : nullptr;
}

char* tstrncpy(char* dst, const char* src, int len) {
    if (!dst || !src || len < 0) return nullptr;
    strncpy(dst, src, len);
    dst[len] = 0;
    return dst;
}

int tstrsafecmp(const char* s1, const char* s2) {
    if (!s1 || !s2) return (s1 != nullptr) - (s2 != nullptr);
    return strcmp(s1, s2);
}

int tstrcasecmp_init(const char* pairs) {
    canonical = fold(pairs);
    return 0;
}
int tstrcasecmp(const char* s1, const char* s2) {
    if (!s1 || !s2) return (s1 != nullptr) - (s2 != nullptr);
    for (; *s1; s1++, s2++) {
        const int difference =
            canonical[static_cast<unsigned char>(*s1)] - canonical[static_cast<unsigned char>(*s2)];
        if (difference != 0) return difference;
    }
    return *s2 ? -1 : 0;
}

int tstrQlen(const char* str, char Q) {
    int length = 0;
    for (; *str; str++) length += *str == Q || *str == '\\' ? 2 : 1;
    return length;
}
char* tstpQcpy(char* dst, const char* src, char Q) {
    for (; *src; src++) {
        if (*src == Q || *src == '\\') *dst++ = '\\';
        *dst++ = *src;
    }
    return dst;
}
char* tstpQunmask(char* dst, const char* src, const char* src_end) {
    for (; src != src_end && *src; src++) {
        if (*src == '\\' && (++src == src_end || !*src)) break;
        *dst++ = *src;
    }
    return dst;
}

int tstrlen_itoa(int i, int radix) {
    int length = i < 0 ? 2 : 1;
    while (i /= radix) length++;
    return length;
}

GSafeMemoryPool::GSafeMemoryPool(unsigned blocksize, unsigned maximum, bool useMutex)
    : m_blocksize(std::max(blocksize, 8u)), m_maximum(maximum), m_shared(useMutex) {}

GSafeMemoryPool::~GSafeMemoryPool() {
    while (void* block = take()) free(block);
}

bool GSafeMemoryPool::TryLock() {
    return !m_shared || m_lock.try_lock();
}
void GSafeMemoryPool::Unlock() {
    if (m_shared) m_lock.unlock();
}

void* GSafeMemoryPool::take() {
    if (!TryLock()) return nullptr;
    GMemoryPoolBlock* block = m_pPool;
    if (block) {
        m_pPool = block->m_pNext;
        m_poolsize--;
    }
    Unlock();
    return block;
}

bool GSafeMemoryPool::keep(void* p) {
    if (!TryLock()) return false;
    const bool room = m_poolsize < m_maximum;
    if (room) {
        m_pPool = new (p) GMemoryPoolBlock{m_pPool};
        m_poolsize++;
    }
    Unlock();
    return room;
}

void* GSafeMemoryPool::Alloc() {
    void* block = take();
    return block ? block : malloc(m_blocksize);
}
void GSafeMemoryPool::Free(void* p) {
    if (p && !keep(p)) free(p);
}

void* tmemory_pool_alloc(tmemory_pool* pool) {
    if (!pool) return nullptr;
    void* block = memory_pool_enabled > 0 ? pool->take() : nullptr;
    return block ? block : tmalloc(pool->block_size());
}
void tmemory_pool_free(tmemory_pool* pool, void* block) {
    if (pool && memory_pool_enabled > 0)
        pool->Free(block);
    else
        free(block);
}

int tmemory_pool_enable(int flag) {
    int present = memory_pool_enabled;
    while (present != -1 && !memory_pool_enabled.compare_exchange_weak(present, flag)) {
    }
    return present == -1 ? -1 : flag;
}

tmemory_pool* GetKVPairPool() {
    return pool_of<TKVPair, 500>();
}
tmemory_pool* GetKVListPool() {
    return pool_of<TKVList, 100>();
}
tmemory_pool* GetAttributesPool() {
    return pool_of<attrib, 500>();
}
tmemory_pool* GetMessagesPool() {
    return pool_of<message, 100>();
}

void KVListPoolConfigure(int kvlist_pool_size, int kvpair_pool_size) {
    configure(GetKVListPool(), kvlist_pool_size, GetKVPairPool(), kvpair_pool_size);
}
void msg_pool_configure(int msg_pool_size, int attr_pool_size) {
    configure(GetMessagesPool(), msg_pool_size, GetAttributesPool(), attr_pool_size);
}
