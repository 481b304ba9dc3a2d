/*
 * Turns a TKVList into its packed bytes and back, joins two packed lists, and walks a list pair by
 * pair for a KVListProcessor. Packing takes two passes: the first sums the size and stores the
 * lengths of nested lists in their pairs, the second writes into a block of that size and relies
 * on those lengths. Reading goes through one recursive function that is told how many bytes it
 * has; callers that know no length take it from the list's header first. The walks hand nested
 * lists over unopened, so going down into them is the processor's part.
 */
#include "foundation/lists/kvlist_packed.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/pairs.h"
#include "foundation/memory/allocator.h"

using namespace quorvane;

namespace {

// Expects the lengths of nested lists as TKVListPackedSize left them.
void write_list(ByteWriter& out, const TKVList* list) {
    // The head stands first but holds the total and the number of pairs, which are known after the
    // last pair, so four bytes are left free here and filled in at the end.
    const size_t start = out.size();
    uint8_t* head = out.skip(4);
    size_t pairs = 0;
    for (const TKVPair* pair = list->list; pair && !out.failed(); pair = pair->kv_next, pairs++) {
        const size_t length = static_cast<size_t>(pair->length);
        write_pair_head(out, pair->type, pair->key, length);
        switch (pair->type) {
            case KVTypeInt:
                out.u32(static_cast<uint32_t>(pair->_value._int_value));
                break;
            case KVTypeList:
                write_list(out, pair->_value._list_value);
                break;
            case KVTypeUnicode:
                // The stored length is two for a character, so a text of three characters has 6
                // and passes 3 here.
                write_wide(out, {pair->_value._unicode_value, length / 2});
                break;
            default:
                out.bytes(pair->_value._p, length);
        }
    }
    write_list_head(out, head, out.size() - start, pairs);
}

bool pack_list(const TKVList* list, char* buffer, int size) {
    ByteWriter out(buffer, static_cast<size_t>(size));
    write_list(out, list);
    return !out.failed();
}

// The outermost list has depth 1. Whatever is built before a failure is freed by the owner, nested
// lists included.
TKVList* read_list(std::string_view packed, int depth) {
    ByteReader in(packed.data(), packed.size());
    in.u16();  // the total, 0 for a long list; the caller knows better
    int pairs = in.u16();
    if (in.failed() || depth > max_list_depth) return nullptr;
    KVListOwner list(TKVListCreate());
    // The count is an upper bound: a list that announces 3 pairs but has bytes for one yields one.
    // Bytes behind the last counted pair are left unread.
    for (; pairs > 0 && in.left(); pairs--) {
        const auto [type, key, value] = read_pair(in);
        // A pair that breaks off spoils the whole list, whereas a nested list that can't be read
        // costs just its own pair.
        if (in.failed()) return nullptr;
        const int length = static_cast<int>(value.size());
        // A type without a case adds nothing; read_pair has already passed its value, so the next
        // pair is read from the right place.
        switch (type) {
            case KVTypeString:
                append_pair(list.get(), key, KVTypeString, length)->_value._string_value = copy_text(value);
                break;
            case KVTypeInt:
                // Four bytes are read without a look at value.size(), so this rests on read_pair
                // failing for a shorter integer.
                append_pair(list.get(), key, KVTypeInt, 4)->_value._int_value =
                    static_cast<int>(ByteReader(value.data(), 4).u32());
                break;
            case KVTypeBinary:
                append_pair(list.get(), key, KVTypeBinary, length)->_value._p = tmemdup(value.data(), length);
                break;
            case KVTypeList:
                // The nested list is read before a pair is added, so a failure leaves no list pair
                // without a list.
                if (TKVList* nested = read_list(value, depth + 1))
                    append_pair(list.get(), key, KVTypeList, length)->_value._list_value = nested;
                break;
            case KVTypeUnicode:
                append_wide(list.get(), key, read_wide(value));
                break;
        }
    }
    return list.release();
}

// The length that a packed list's own header gives; 0 when there aren't as many bytes.
size_t own_length(const void* data, size_t available) {
    // A long list has the total 0 and therefore gives 0 here, as does a total of 14 with 13 bytes
    // available. Below 4 there wouldn't even be room for the head.
    ByteReader in(data, available);
    const size_t total = in.u16();
    return total >= 4 && total <= available ? total : 0;
}

// An unreadable first list gives nothing, an unreadable second one a copy of the first. The result
// is also nothing when the joined list exceeds 65535 bytes, since its header could no longer give
// its length.
char* combine(const void* data1, size_t available1, const void* data2, size_t available2,
              void (*combine_lists)(TKVList*, const TKVList*)) {
    const KVListOwner list1(unpack_kv_list(data1, available1));
    if (!list1) return nullptr;
    const KVListOwner list2(unpack_kv_list(data2, available2));
    if (!list2) return kv_dup_packed_data(data1, available1);
    combine_lists(list1.get(), list2.get());
    return pack_kv_list(list1.get());
}

// The number counts for integers alone. Their data differs by source: four packed bytes, high byte
// first, or the address of the int in memory.
int process(std::string_view key, int type, const void* data, int length, int number,
            KVListProcessor* processor) {
    const int klen = static_cast<int>(key.size());
    switch (type) {
        case KVTypeString:
            return processor->OnString(key.data(), klen, static_cast<const char*>(data), length);
        case KVTypeInt:
            return processor->OnInteger(key.data(), klen, data, number);
        case KVTypeBinary:
            return processor->OnBinary(key.data(), klen, data, length);
        case KVTypeList:
            return processor->OnList(key.data(), klen, data, length);
        case KVTypeUnicode:
            return processor->OnUnicode(key.data(), klen, data, length);
        default:
            return processor->OnUnknown(key.data(), klen, data, length, type);
    }
}

}  // namespace

int TKVListPackedSize(const TKVList* list) {
    if (!list) return 0;
    size_t size = 4;
    for (const TKVPair* pair = list->list; pair; pair = pair->kv_next) {
        // Sizes are worked out from the innermost list outwards, and write_list later reads the
        // length stored here. Without this step a nested list changed since the last computation
        // would be written with a stale length.
        if (pair->type == KVTypeList) pair->length = TKVListPackedSize(pair->_value._list_value);
        size += packed_pair_size(std::strlen(pair->key), static_cast<size_t>(pair->length));
    }
    // INT_MAX stands for too large. A nested list of that size makes the outer one reach it too,
    // so the mark is not lost on the way up.
    return static_cast<int>(std::min<size_t>(size, INT_MAX));
}

char* TKVListPack(const TKVList* list, int* len_returned) {
    if (len_returned) *len_returned = 0;
    const int size = TKVListPackedSize(list);
    // The size had to be computed even for a list about to be written, as it also refreshes the
    // nested lengths.
    if (!list || size == INT_MAX) return nullptr;
    char* packed = static_cast<char*>(tmalloc(size));
    if (!pack_list(list, packed, size)) {
        free(packed);
        return nullptr;
    }
    if (len_returned) *len_returned = size;
    return packed;
}

char* pack_kv_list(const TKVList* list) {
    return TKVListPackedSize(list) > 0xFFFF ? nullptr : TKVListPack(list, nullptr);
}

int pack_kv_list_to_buf(const TKVList* list, char* buffer, int buflen) {
    const int size = TKVListPackedSize(list);
    // The size is taken before anything is written, so a buffer one byte too short is left
    // untouched.
    return list && buffer && buflen >= size && pack_list(list, buffer, size) ? size : 0;
}

TKVList* TKVListUnpack(const void* buffer, int buf_len) {
    if (!buffer || buf_len < 0) return nullptr;
    return read_list({static_cast<const char*>(buffer), static_cast<size_t>(buf_len)}, 1);
}

TKVList* unpack_kv_list(const void* buffer, size_t available) {
    // A header without a usable total gives the length 0, too short for a head, and so no list.
    return TKVListUnpack(buffer, static_cast<int>(own_length(buffer, available)));
}

char* kv_dup_packed_data(const void* data, size_t available) {
    return static_cast<char*>(tmemdup(data, static_cast<int>(own_length(data, available))));
}

char* kv_update_packed_data(const void* data1, size_t available1, const void* data2, size_t available2) {
    return combine(data1, available1, data2, available2, update_kv_list);
}

char* kv_merge_packed_data(const void* data1, size_t available1, const void* data2, size_t available2) {
    return combine(data1, available1, data2, available2, merge_kv_list);
}

// Pairs are reported as they are read, so the processor may have seen several before bad data ends
// the walk. OnListEnd comes after a complete walk, not after an early end. Unknown types are
// reported here, while read_list drops them.
int KVListProcessData(const void* buffer, int size, KVListProcessor* processor) {
    if (!buffer || size < 4) return KVListBadArgument;
    ByteReader in(buffer, static_cast<size_t>(size));
    in.u16();
    int pairs = in.u16();
    // This is the announced number; fewer pairs may follow.
    if (int result = processor->OnListBegin(pairs)) return result;
    for (; pairs > 0 && in.left(); pairs--) {
        const auto [type, key, value] = read_pair(in);
        if (in.failed()) return KVListBadData;
        const int number = type == KVTypeInt ? static_cast<int>(ByteReader(value.data(), 4).u32()) : 0;
        if (int result = process(key, type, value.data(), static_cast<int>(value.size()), number, processor))
            return result;
    }
    return processor->OnListEnd();
}

// The list must exist, as it is used without a check.
int KVListProcessKVList(const TKVList* list, KVListProcessor* processor) {
    if (int result = processor->OnListBegin(list->list ? -1 : 0)) return result;
    for (const TKVPair* pair = list->list; pair; pair = pair->kv_next) {
        const auto& value = pair->_value;
        // An integer lies in the union itself, so its address is passed; for the other types the
        // union holds the pointer.
        const void* data = pair->type == KVTypeInt ? &value._int_value : value._p;
        if (!pair->key || (!data && (pair->type == KVTypeString || pair->type == KVTypeList)))
            return KVListBadData;
        int length = pair->length;
        if (pair->type == KVTypeList) length = -1;
        // A text of one character has the stored length 2 and is reported with 4 bytes.
        if (pair->type == KVTypeUnicode) length *= 2;  // four bytes a character in memory
        if (int result = process(pair->key, pair->type, data, length, value._int_value, processor))
            return result;
    }
    return processor->OnListEnd();
}
