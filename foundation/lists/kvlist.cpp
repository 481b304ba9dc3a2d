/*
 * Keeps typed key and value pairs in doubly linked lists. List and pair records come from two
 * memory pools, while keys and values are separate heap copies that their pair owns. Nearly all
 * adding runs through add(), which checks and copies, and then through append_pair(), which links
 * at the tail; lookups by key share find(). Keys may repeat, and a lookup takes the first match.
 * Each list also carries one scan position, which unlinking keeps valid.
 */
#include "foundation/lists/kvlist.h"

#include <climits>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/pairs.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/safe.h"

using namespace quorvane;

namespace {

// Serves as "no type asked for" in find(); add() refuses this type.
constexpr int any_type = KVTypeIncorrect;

// The first pair with that key and, unless any will do, that type.
template <class Result>
TKVPair* find(const TKVList* list, const char* key, int type, int (*compare)(const char*, const char*),
              Result* result) {
    TKVPair* pair = list && key ? list->list : nullptr;
    while (pair && ((type != any_type && pair->type != type) || compare(pair->key, key) != 0))
        pair = pair->kv_next;
    // A template, since callers pass either a TKVResult or an int. A null list or key is an error,
    // apart from a key that isn't there.
    if (result) *result = !list || !key ? KVResultError : pair ? KVResultSuccessful : KVResultNotFound;
    return pair;
}

// So that no size computed from a length leaves an int.
constexpr size_t longest = INT_MAX / 8;

// Appends a copy of the value: `length` bytes, or characters of a wide text.
bool add(TKVList* list, std::string_view key, int type, const void* value, size_t length) {
    // A negative int cast by the caller becomes huge and fails here too. At the limit of 268435455
    // characters, even two units for each would need (536870910 + 1) * 4 = 2147483644 bytes in
    // append_wide, which still fits an int.
    if (!list || key.size() > longest || length > longest) return false;
    // A null value with length 0 passes for texts and bytes, so append_copy can copy an empty pair
    // whose pointer is null.
    if (!value && (length > 0 || type == KVTypeList)) return false;
    switch (type) {
        case KVTypeString:
            append_pair(list, key, KVTypeString, int(length))->_value._string_value =
                copy_text({static_cast<const char*>(value), length});
            return true;
        case KVTypeInt:
            append_pair(list, key, KVTypeInt, 4)->_value._int_value = *static_cast<const int*>(value);
            return true;
        case KVTypeBinary:
            append_pair(list, key, KVTypeBinary, int(length))->_value._p = tmemdup(value, int(length));
            return true;
        case KVTypeList: {
            TKVList* copy = TKVListDup(static_cast<const TKVList*>(value));  // first: it may be `list` itself
            append_pair(list, key, KVTypeList, TKVListPackedSize(copy))->_value._list_value = copy;
            return true;
        }
        case KVTypeUnicode:
            append_wide(list, key, wide_units({static_cast<const wchar_t*>(value), length}));
            return true;
        default:
            return false;
    }
}

// For the functions that want a key that says something.
int add_named(TKVList* list, const char* key, TKVType type, const void* value, size_t length) {
    // Refuses a null value even when empty content is meant, and an empty key, which add() itself
    // would take.
    return key && *key && value && add(list, key, type, value, length) ? 1 : -1;
}

}  // namespace

// Copies the key but leaves the value null, so the caller must fill it in at once with memory the
// pair may own. The list must not be null. An empty list has no tail, and then the pair becomes
// its head as well.
TKVPair* quorvane::append_pair(TKVList* list, std::string_view key, TKVType type, int length) {
    auto* pair = static_cast<TKVPair*>(tmemory_pool_alloc(GetKVPairPool()));
    *pair = {type, copy_text(key), length, {nullptr}, nullptr, list->tail};
    (list->tail ? list->tail->kv_next : list->list) = pair;
    list->tail = pair;
    return pair;
}

void quorvane::append_copy(TKVList* list, const TKVPair& pair) {
    // An int lies in the union itself, so its address is passed; the other types hold a pointer
    // there. A wide text's length counts two bytes per unit, so a length of 4 goes to add() as 2
    // characters.
    const void* value = pair.type == KVTypeInt ? &pair._value._int_value : pair._value._p;
    add(list, pair.key, pair.type, value, size_t(pair.type == KVTypeUnicode ? pair.length / 2 : pair.length));
}

void quorvane::append_wide(TKVList* list, std::string_view key, const std::wstring& units) {
    // Memory and recorded length differ: two units take (2 + 1) * 4 = 12 bytes where wchar_t has
    // four, but the pair's length says 4. An empty text is stored as null, so its reader gets null
    // as well.
    const int bytes = static_cast<int>((units.size() + 1) * sizeof(wchar_t));  // with the closing zero
    append_pair(list, key, KVTypeUnicode, static_cast<int>(2 * units.size()))->_value._p =
        units.empty() ? nullptr : tmemdup(units.c_str(), bytes);
}

TKVList* TKVListCreate() {
    auto* list = static_cast<TKVList*>(tmemory_pool_alloc(GetKVListPool()));
    *list = {};
    return list;
}

// Frees the pairs with all nested lists and then the list itself. Null gives -1 and nothing
// happens.
int TKVListFree(TKVList* list) {
    if (TKVListDeleteAll(list) < 0) return -1;
    tmemory_pool_free(GetKVListPool(), list);
    return 1;
}

// The same, but with 0 for success instead of 1.
int kv_list_free(TKVList* list) {
    return TKVListFree(list) < 0 ? -1 : 0;
}

int TKVListDeleteAll(TKVList* list) {
    if (!list) return -1;
    // The head moves on before its pair is freed, since the next pointer lies in that pair. The
    // tail and the scan position go stale meanwhile and are reset after the loop, which leaves an
    // empty list ready for use.
    while (TKVPair* pair = list->list) {
        list->list = pair->kv_next;
        TKVListFreePair(pair);
    }
    *list = {};
    return 1;
}

// Doesn't touch the neighbours, so the pair must be off its list already. A nested list is freed
// with its content; an int must not reach free(), as the union then holds no pointer.
int TKVListFreePair(TKVPair* pair) {
    if (pair->type == KVTypeList)
        TKVListFree(pair->_value._list_value);
    else if (pair->type != KVTypeInt)
        free(pair->_value._p);
    free(pair->key);
    tmemory_pool_free(GetKVPairPool(), pair);
    return 1;
}

int TKVListAddString(TKVList* list, const char* key, const char* value) {
    return add_named(list, key, KVTypeString, value, value ? std::strlen(value) : 0);
}
int TKVListAddInt(TKVList* list, const char* key, int value) {
    return add_named(list, key, KVTypeInt, &value, sizeof value);
}
int TKVListAddBinary(TKVList* list, const char* key, const void* mem, int length) {
    return add_named(list, key, KVTypeBinary, mem, size_t(length));  // below 0 it is far too long
}
int TKVListAddList(TKVList* list, const char* key, const TKVList* value) {
    return add_named(list, key, KVTypeList, value, 0);
}
int TKVListAddUnicode(TKVList* list, const char* key, const wchar_t* value) {
    return add_named(list, key, KVTypeUnicode, value, value ? std::wcslen(value) : 0);
}

// Takes the list over without copying: after 1 it is freed together with its new parent, after -1
// it is still the caller's. A list can't go into itself, since freeing it would come back to it
// while it is being emptied.
int TKVListInsertList(TKVList* list, const char* key, TKVList* value) {
    if (!list || !key || !*key || !value || value == list) return -1;
    append_pair(list, key, KVTypeList, TKVListPackedSize(value))->_value._list_value = value;
    return 1;
}

int add_kv_pair_to_kv_list(TKVList* list, const char* key, int type, const void* val, int len) {
    // An int travels inside the pointer argument, not behind it: 7 arrives as the address 7. It is
    // put into a variable so that add() has something to read from.
    const int number = static_cast<int>(reinterpret_cast<intptr_t>(val));
    if (type == KVTypeInt) val = &number, len = 4;
    if (type == KVTypeList) len = 0;  // its own length counts: a walk gives -1 for a list in memory
    // Unlike the functions above this accepts an empty key, and it returns 0 for success. The null
    // check comes first because the key is turned into a string_view.
    return key && add(list, key, type, val, size_t(len)) ? 0 : -1;
}

TKVPair* TKVListGetPair(const TKVList* list, const char* key, TKVResult* result) {
    return find(list, key, any_type, tstrsafecmp, result);
}
const char* TKVListGetStringValue(const TKVList* list, const char* key, TKVResult* result) {
    return TKVListStringValue(find(list, key, KVTypeString, tstrsafecmp, result));
}
int TKVListGetIntValue(const TKVList* list, const char* key, TKVResult* result) {
    // A missing key gives 0, the same as a stored 0; only the result tells them apart. A pair with
    // this key but another type is passed over, and the search goes on behind it.
    const TKVPair* pair = find(list, key, KVTypeInt, tstrsafecmp, result);
    return pair ? pair->_value._int_value : 0;
}
const unsigned char* TKVListGetBinaryValue(const TKVList* list, const char* key, TKVResult* result) {
    return TKVListBinaryValue(find(list, key, KVTypeBinary, tstrsafecmp, result));
}
TKVList* TKVListGetListValue(const TKVList* list, const char* key, TKVResult* result) {
    return TKVListListValue(find(list, key, KVTypeList, tstrsafecmp, result));
}
const wchar_t* TKVListGetUnicodeValue(const TKVList* list, const char* key, TKVResult* result) {
    return TKVListUnicodeValue(find(list, key, KVTypeUnicode, tstrsafecmp, result));
}
TKVPair* TKVListGetPairIC(const TKVList* list, const char* key, int* result) {
    return find(list, key, any_type, tstrcasecmp, result);
}

// This and the next two differ from the lookups above in comparing keys with safe_stricmp and in
// telling the result as an int.
int TKVListGetIntValueU(const TKVList* udata, const char* key, int* result) {
    const TKVPair* pair = find(udata, key, KVTypeInt, safe_stricmp, result);
    return pair ? pair->_value._int_value : 0;
}
const char* TKVListGetStringValueU(const TKVList* udata, const char* key, int* result) {
    return TKVListStringValue(find(udata, key, KVTypeString, safe_stricmp, result));
}
TKVList* TKVListGetListValueU(const TKVList* udata, const char* key, int* result) {
    return TKVListListValue(find(udata, key, KVTypeList, safe_stricmp, result));
}

// Hands the pair to the caller, who has to free it with TKVListFreePair. Its own links still point
// into the old list and must not be followed.
TKVPair* TKVListExtract(TKVList* list, const char* key) {
    TKVPair* pair = TKVListGetPair(list, key);
    if (pair) TKVListUnlinkPair(list, pair);
    return pair;
}

int TKVListUnlinkPair(TKVList* list, TKVPair* pair) {
    // A scan standing on this pair goes on with the one after it, so a loop may remove pairs while
    // it runs. The pair must belong to this list and is not freed.
    if (list->current == pair) list->current = pair->kv_next;
    (pair->kv_prev ? pair->kv_prev->kv_next : list->list) = pair->kv_next;
    (pair->kv_next ? pair->kv_next->kv_prev : list->tail) = pair->kv_prev;
    return 1;
}

int TKVListDeletePair(TKVList* list, const char* key) {
    TKVList deleted = {};  // freed at the end, since `key` may be the key of one of them
    for (TKVPair *pair = list ? list->list : nullptr, *next; pair; pair = next) {
        // Read now, because kv_next is reused below to chain the deleted pairs.
        next = pair->kv_next;
        if (tstrsafecmp(pair->key, key) != 0) continue;
        TKVListUnlinkPair(list, pair);
        pair->kv_next = deleted.list;
        deleted.list = pair;
    }
    // Noted before the chain is emptied. The result is 1 when at least one pair went, otherwise 0.
    const bool any = deleted.list != nullptr;
    TKVListDeleteAll(&deleted);
    return any;
}

// A deep copy: each nested list comes back here through add(). The scan position is not copied, so
// the copy needs TKVListInitScanLoop before a scan.
TKVList* TKVListDup(const TKVList* list) {
    if (!list) return nullptr;
    TKVList* copy = TKVListCreate();
    merge_kv_list(copy, list);
    return copy;
}

TKVList* dup_kv_list(const TKVList* list) {
    return TKVListDup(list);
}

void merge_kv_list(TKVList* list, const TKVList* added) {
    // Merging a list into itself would never end, as each step would append another pair to walk
    // to. Existing keys stay: a=1 merged with a=2 holds both, and a lookup still finds 1.
    if (!list || !added || added == list) return;
    for (const TKVPair* pair = added->list; pair; pair = pair->kv_next) append_copy(list, *pair);
}

void update_kv_list(TKVList* list, const TKVList* new_data) {
    if (!list || !new_data || new_data == list) return;
    const KVListOwner news(TKVListDup(new_data));  // which may be a part of what is deleted
    // All old pairs go before the first new one is added, so new data with two pairs of one key
    // keeps both. For example a=1, b=2 updated with a=3 becomes b=2, a=3: replaced keys move to
    // the end.
    for (const TKVPair* pair = news->list; pair; pair = pair->kv_next) TKVListDeletePair(list, pair->key);
    merge_kv_list(list, news.get());
}

int TKVListInitScanLoop(TKVList* list) {
    if (!list) return -1;
    list->current = list->list;
    return 1;
}

// Steps on before returning, so the caller may unlink and free the pair it got. Null comes at the
// end and also when no scan was started; pairs appended after the end was reached are not seen
// until a new start.
TKVPair* TKVListNextPair(TKVList* list) {
    TKVPair* pair = list ? list->current : nullptr;
    if (pair) list->current = pair->kv_next;
    return pair;
}

int TKVListType(const TKVPair* pair) {
    return pair ? pair->type : -1;
}
const char* TKVListKey(const TKVPair* pair) {
    return pair ? pair->key : nullptr;
}
// Like the readers below, this doesn't check the type: the union is read as asked, so the caller
// must know what the pair holds. No pair gives -1 here, but 0 from the lookups by key.
int TKVListIntValue(const TKVPair* pair) {
    return pair ? pair->_value._int_value : -1;
}
// The text still belongs to the pair and goes when the pair is freed; the same holds for bytes,
// lists and wide texts below.
char* TKVListStringValue(const TKVPair* pair) {
    return pair ? pair->_value._string_value : nullptr;
}
unsigned char* TKVListBinaryValue(const TKVPair* pair) {
    return pair ? pair->_value._binary_value : nullptr;
}
TKVList* TKVListListValue(const TKVPair* pair) {
    return pair ? pair->_value._list_value : nullptr;
}
wchar_t* TKVListUnicodeValue(const TKVPair* pair) {
    return pair ? pair->_value._unicode_value : nullptr;
}
// Gives the recorded length of a pair of any type: 4 for an int, the bytes without the closing
// zero for a string, the packed size for a list.
int TKVListBinaryLength(const TKVPair* pair) {
    return pair ? pair->length : 0;
}
