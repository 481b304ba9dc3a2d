#include "foundation/memory/allocator.h"

#include <algorithm>
#include <array>
#include <atomic>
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

template <class Record>
tmemory_pool* pool_of() {
    static tmemory_pool pool(sizeof(Record));
    return &pool;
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

GSafeMemoryPool::GSafeMemoryPool(unsigned blocksize, unsigned, bool) : m_blocksize(std::max(blocksize, 8u)) {}
void* GSafeMemoryPool::Alloc() const {
    return malloc(m_blocksize);
}
void GSafeMemoryPool::Free(void* p) const {
    free(p);
}

void* tmemory_pool_alloc(tmemory_pool* pool) {
    return pool ? tmalloc(static_cast<int>(pool->block_size())) : nullptr;
}
void tmemory_pool_free(tmemory_pool*, void* block) {
    free(block);
}

int tmemory_pool_enable(int flag) {
    static std::atomic<int> present = 0;
    int before = present;
    while (before != -1 && !present.compare_exchange_weak(before, flag)) {
    }
    return before == -1 ? -1 : flag;
}

tmemory_pool* GetKVPairPool() {
    return pool_of<TKVPair>();
}
tmemory_pool* GetKVListPool() {
    return pool_of<TKVList>();
}
tmemory_pool* GetAttributesPool() {
    return pool_of<attrib>();
}
tmemory_pool* GetMessagesPool() {
    return pool_of<message>();
}

void KVListPoolConfigure(int, int) {}
void msg_pool_configure(int, int) {}
