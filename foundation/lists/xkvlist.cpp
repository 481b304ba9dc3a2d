/*
 * Keeps keyed pairs in a doubly linked list with one cursor, `current`. Lookups by text key,
 * integer id or element name share templates, and the overloads of matches() make the difference
 * between them. A list may still hold packed bytes, which xkvl_unpack turns into pairs before a
 * lookup. A linked pair belongs to its list, and its `list` pointer tells whether it is linked,
 * which decides if it is moved or copied and who frees it.
 */
#include "foundation/lists/xkvlist.h"

#include <string_view>

#include "foundation/lists/xkvlist_record.h"

namespace {

// A key as "name" or "name`separator"; what follows the separator in a pair's key does not matter.
struct ElementName {
    const char* tag;
};

bool matches(const XKVPair& pair, const char* key) {
    const std::string* own = std::get_if<std::string>(&pair.key);
    return own && key && *own == key;
}
bool matches(const XKVPair& pair, int id) {
    const int* own = std::get_if<int>(&pair.key);
    return own && *own == id;
}
// "item`:" matches the keys "item" and "item:3" but not "items". Without a quote, or with nothing
// behind it, the separator is a space.
bool matches(const XKVPair& pair, ElementName element) {
    const std::string* own = std::get_if<std::string>(&pair.key);
    if (!own || !element.tag) return false;
    std::string_view name = element.tag;
    char separator = ' ';
    if (const size_t quote = name.find('`'); quote != name.npos) {
        if (quote + 1 < name.size()) separator = name[quote + 1];
        name = name.substr(0, quote);
    }
    // The length is compared before the character behind the name is read, so that read stays
    // within a longer key.
    return own->starts_with(name) && (own->size() == name.size() || (*own)[name.size()] == separator);
}

template <class Key>
XKVPair* find(XKVPair* from, Key key) {
    while (from && !matches(*from, key)) from = from->next;
    return from;
}

void report(int* result, int value) {
    if (result) *result = value;
}

// Leaves the cursor alone. A missing list counts as one without the key and gives
// XKVResultNotFound, while a list that cannot be unpacked gives XKVResultError.
template <class Key>
XKVPair* find_in(XKVList* list, Key key, int* result) {
    const bool readable = !list || xkvl_unpack(list);
    XKVPair* found = list && readable ? find(list->head, key) : nullptr;
    report(result, !readable ? XKVResultError : found ? XKVResultOk : XKVResultNotFound);
    return found;
}

// Moves the cursor to the pair found, from where go_to_next carries on; a miss leaves the cursor
// in place.
template <class Key>
XKVPair* go_to(XKVList* list, Key key, int* result) {
    XKVPair* found = find_in(list, key, result);
    if (found) list->current = found;
    return found;
}

// Searches behind the cursor, or from the head if there is none. A miss clears the cursor, so the
// next call starts over. A list that is still packed is an error here rather than being unpacked,
// and for a null list `result` is not written.
template <class Key>
XKVPair* go_to_next(XKVList* list, Key key, int* result) {
    if (!list) return nullptr;
    const bool unpacked = list->form == XKVFormatUnpacked;
    if (unpacked) list->current = find(list->current ? list->current->next : list->head, key);
    report(result, !unpacked ? XKVResultError : list->current ? XKVResultOk : XKVResultNotFound);
    return unpacked ? list->current : nullptr;
}

// The value types that a getter takes, one bit each.
constexpr unsigned only(XKVType type) {
    return 1u << type;
}
constexpr unsigned any_type = ~0u;
// Texts are let through as well; just binaries and lists are refused as numbers.
constexpr unsigned number_types = ~(only(XKVTypeBinary) | only(XKVTypeList));

// A pair of a type not asked for is withheld, and the XKVResultOk that find_in reported becomes
// XKVResultError.
template <class Key>
XKVPair* wanted(XKVList* list, Key key, unsigned types, int* result) {
    XKVPair* found = find_in(list, key, result);
    if (!found || types & only(XKVType(found->value.index()))) return found;
    report(result, XKVResultError);
    return nullptr;
}

// A miss gives -1, which may also be a stored value; `result` tells the two apart.
template <class Key>
int int_value(XKVList* list, Key key, int* result) {
    const XKVPair* found = wanted(list, key, number_types, result);
    return found ? XKVListIntValue(found) : -1;
}

template <class Key>
const void* binary_value(XKVList* list, Key key, int* result, int* length) {
    const XKVPair* found = wanted(list, key, ~only(XKVTypeString), result);
    if (length) *length = XKVListBinaryLength(found);
    return XKVListBinaryValue(found);
}

// The pair must not be linked anywhere, and `where` must be null or in this list. With null the
// pair becomes the last. Its own links are set first because they are read from the neighbours
// that change afterwards.
void link_before(XKVList* list, XKVPair* pair, XKVPair* where) {
    pair->list = list;
    pair->next = where;
    pair->prev = where ? where->prev : list->tail;
    (pair->prev ? pair->prev->next : list->head) = pair;
    (where ? where->prev : list->tail) = pair;
}

// Behind the last pair when `where` is none. A pair that is in a list stays there and is copied.
int insert(XKVList* list, XKVPair* pair, XKVPair* where) {
    if (!pair || (where && where->list != list)) return XKVResultError;
    link_before(list, pair->list ? XKVPairDup(pair) : pair, where);
    return XKVResultOk;
}

// Takes the pair out without freeing it. A cursor on it steps back, so that a scan goes on with
// the pair behind: with a, b, c and the cursor on b, the cursor moves to a and the next step gives
// c. If the first pair goes, the cursor becomes null and the next step gives the new head.
void unlink(XKVPair* pair) {
    XKVList* list = pair->list;
    if (list->current == pair) list->current = pair->prev;
    (pair->prev ? pair->prev->next : list->head) = pair->next;
    (pair->next ? pair->next->prev : list->tail) = pair->prev;
    pair->list = nullptr;
}

int add_new(XKVList* list, XKVPair* pair) {
    const int result = XKVListAddPair(list, pair);
    // No list took the pair, so it has to be freed here.
    if (result < 0) XKVPairFree(pair);
    return result;
}

int replace(XKVList* list, const char* key, XKVPair* pair) {
    const int result = XKVListReplacePair(list, find_in(list, key, nullptr), pair);
    // Still unlinked means that the key was missing or the replacement failed, and then nobody
    // else owns the pair.
    if (!pair->list) XKVPairFree(pair);
    return result;
}

// An integer key is matched by its id even when `by_element` is set.
XKVPair* match_of(XKVList* list, const XKVPair& pair, bool by_element) {
    if (const int* id = std::get_if<int>(&pair.key)) return find(list->head, *id);
    const char* key = std::get<std::string>(pair.key).c_str();
    return by_element ? find(list->head, ElementName{key}) : find(list->head, key);
}

// Takes what it needs out of `news`.
int update(XKVList* list, XKVList* news, int mode) {
    if (!xkvl_unpack(list) || !xkvl_unpack(news)) return XKVResultError;
    int result = XKVResultOk;
    // These bits hold the one action; the flags for recursion and element matching lie outside
    // them.
    const int action = mode & 0xF00;
    // Each round takes the head off `news`, so the loop ends when that list is empty. With a=1,b=2
    // and the news a=5,c=3, merging gives a=5,b=2,c=3, updating existing pairs a=5,b=2, appending
    // a=1,b=2,a=5,c=3 and deleting b=2.
    while (XKVPair* pair = news->head) {
        unlink(pair);
        XKVPair* match =
            action == XKVUpdateAppend ? nullptr : match_of(list, *pair, mode & XKVUpdateByElement);
        XKVList* inner = XKVListListValue(match);
        XKVList* inner_news = XKVListListValue(pair);
        // Two lists under the same key are updated in place with the same mode, so a recursive
        // delete removes matching inner pairs and keeps the outer one. A failure inside is
        // remembered but does not stop the rest.
        if (mode & XKVUpdateRecursive && inner && inner_news) {
            if (update(inner, inner_news, mode) < 0) result = XKVResultError;
        } else if (action == XKVUpdateAppend || action == XKVUpdateMerge ||
                   (action == XKVUpdateExisting && match)) {
            // The new pair takes the place of its match, or the end if there is none. Linking it
            // before the match is removed also lets a cursor on the old pair fall back to the new
            // one.
            link_before(list, pair, match);
            XKVListRemovePair(list, match);
            // The list owns the pair now, so it must not reach the XKVPairFree below.
            continue;
        } else if (action == XKVUpdateDelete) {
            XKVListRemovePair(list, match);
        }
        XKVPairFree(pair);
    }
    return result;
}

}  // namespace

XKVList* XKVListCreate() {
    return new XKVList;
}

// The second parameter is ignored. A packed format starts as a list read from an empty buffer.
XKVList* XKVListCreateEx(int fmt, int) {
    return (fmt = xkvl_verify_fmt(fmt)) == XKVFormatUnpacked ? XKVListCreate()
                                                             : XKVListFromBuffer(nullptr, 0, fmt);
}

int XKVListFree(XKVList* list) {
    XKVListDeleteAll(list);
    delete list;
    return 1;
}

int XKVListDeleteAll(XKVList* list) {
    if (!list) return 0;
    while (XKVPair* pair = list->head) {
        // The head moves on before its pair is deleted, as the link would be gone afterwards.
        list->head = pair->next;
        delete pair;
    }
    list->tail = list->current = nullptr;
    list->packed = {};
    return 1;
}

// A packed list is copied as its bytes and stays packed. Each pair is duplicated, since it can be
// linked in one list at a time; the cursor is not carried over.
XKVList* XKVListDup(const XKVList* list) {
    if (!list) return nullptr;
    XKVList* copy = XKVListCreate();
    copy->form = list->form;
    copy->depth = list->depth;
    copy->packed = list->packed;
    for (const XKVPair& pair : *list) link_before(copy, XKVPairDup(&pair), nullptr);
    return copy;
}

int XKVListAddPair(XKVList* list, XKVPair* pair) {
    return xkvl_unpack(list) ? insert(list, pair, nullptr) : XKVResultError;
}
// A null `where` stands for the first pair; in an empty list the pair simply becomes the last.
int XKVListAddPairBefore(XKVList* list, XKVPair* pair, XKVPair* where) {
    return xkvl_unpack(list) ? insert(list, pair, where ? where : list->head) : XKVResultError;
}
int XKVListAddPairAfter(XKVList* list, XKVPair* pair, XKVPair* where) {
    if (!where) return XKVListAddPair(list, pair);
    return list && where->list == list ? insert(list, pair, where->next) : XKVResultError;
}

int XKVListAddString(XKVList* list, const char* key, const char* value) {
    return add_new(list, XKVPairString(key, value));
}
int XKVListAddInt(XKVList* list, const char* key, int value) {
    return add_new(list, XKVPairInt(key, value));
}
int XKVListAddBinary(XKVList* list, const char* key, const void* data, int length) {
    return add_new(list, XKVPairBinary(key, data, length));
}
int XKVListAddList(XKVList* list, const char* key, const XKVList* value) {
    return add_new(list, XKVPairList(key, value));
}
int XKVListAddListPtr(XKVList* list, const char* key, XKVList* value) {
    // Checked before a pair is built around `value`, so on these errors no pair that holds it is
    // made or freed. A list put into itself would have no end.
    if (!xkvl_unpack(list) || value == list) return XKVResultError;
    return XKVListAddPair(list, XKVPairListPtr(key, value));
}
int XKVListAddEmpty(XKVList* list, const char* key) {
    return add_new(list, XKVPairEmpty(key));
}
int XKVListAddUnicode(XKVList* list, const char* key, const wchar_t* value) {
    return add_new(list, XKVPairUnicode(key, value));
}
int XKVListAddLong(XKVList* list, const char* key, ulong64_t value) {
    return add_new(list, XKVPairLong(key, value));
}
int XKVListAddFloat(XKVList* list, const char* key, double value) {
    return add_new(list, XKVPairFloat(key, value));
}

XKVPair* XKVListGetPair(XKVList* list, const char* key, int* result) {
    return go_to(list, key, result);
}
XKVPair* XKiVListGetPair(XKVList* list, int id, int* result) {
    return go_to(list, id, result);
}
XKVPair* XKVListGetElem(XKVList* list, const char* tag, int* result) {
    return go_to(list, ElementName{tag}, result);
}

const char* XKVListGetStringValue(XKVList* list, const char* key, int* result) {
    return XKVListStringValue(wanted(list, key, any_type, result));
}
const char* XKiVListGetStringValue(XKVList* list, int id, int* result) {
    return XKVListStringValue(wanted(list, id, any_type, result));
}
const wchar_t* XKVListGetUnicodeValue(XKVList* list, const char* key, int* result) {
    return XKVListUnicodeValue(wanted(list, key, any_type, result));
}
int XKVListGetIntValue(XKVList* list, const char* key, int* result) {
    return int_value(list, key, result);
}
int XKiVListGetIntValue(XKVList* list, int id, int* result) {
    return int_value(list, id, result);
}
ulong64_t XKVListGetLongValue(XKVList* list, const char* key, int* result) {
    return XKVListLongValue(wanted(list, key, number_types, result));
}
ulong64_t XKiVListGetLongValue(XKVList* list, int id, int* result) {
    return XKVListLongValue(wanted(list, id, number_types, result));
}
double XKVListGetFloatValue(XKVList* list, const char* key, int* result) {
    return XKVListFloatValue(wanted(list, key, number_types, result));
}
double XKiVListGetFloatValue(XKVList* list, int id, int* result) {
    return XKVListFloatValue(wanted(list, id, number_types, result));
}
const void* XKVListGetBinaryValue(XKVList* list, const char* key, int* result, int* length) {
    return binary_value(list, key, result, length);
}
const void* XKiVListGetBinaryValue(XKVList* list, int id, int* result, int* length) {
    return binary_value(list, id, result, length);
}
XKVList* XKVListGetListValue(XKVList* list, const char* key, int* result) {
    return XKVListListValue(wanted(list, key, only(XKVTypeList), result));
}
XKVList* XKiVListGetListValue(XKVList* list, int id, int* result) {
    return XKVListListValue(wanted(list, id, only(XKVTypeList), result));
}

// Unpacks the list and clears the cursor, so that the following XKVListNextPair, or a get-next
// call by key, starts at the head.
int XKVListInitScanLoop(XKVList* list) {
    if (!xkvl_unpack(list)) return XKVResultError;
    list->current = nullptr;
    return XKVResultOk;
}

// Returns null after the last pair, which also clears the cursor: one more call begins again at
// the head.
XKVPair* XKVListNextPair(XKVList* list) {
    if (!xkvl_unpack(list)) return nullptr;
    return list->current = list->current ? list->current->next : list->head;
}

XKVPair* XKVListGetNextPair(XKVList* list, const char* key, int* result) {
    return go_to_next(list, key, result);
}
XKVPair* XKiVListGetNextPair(XKVList* list, int id, int* result) {
    return go_to_next(list, id, result);
}
XKVPair* XKVListGetNextElem(XKVList* list, const char* tag, int* result) {
    return go_to_next(list, ElementName{tag}, result);
}

int XKVListGetNumOfPairs(XKVList* list) {
    if (!xkvl_unpack(list)) return XKVResultError;
    int count = 0;
    for ([[maybe_unused]] const XKVPair& pair : *list) count++;
    return count;
}

// The list is const and cannot be unpacked here, so any packed bytes count as content without a
// look inside.
int XKVListIsEmpty(const XKVList* list) {
    return !list || (!list->head && list->packed.empty());
}

// Frees the pair, so the caller's pointer to it is dead afterwards. A pair of another list is left
// alone and gives 0.
int XKVListRemovePair(XKVList* list, XKVPair* pair) {
    if (!list || !pair) return 0;
    if (!xkvl_unpack(list)) return XKVResultError;
    if (pair->list != list) return 0;
    unlink(pair);
    return XKVPairFree(pair);
}

// Removes every pair with this key, not just the first, and succeeds even if there is none. A null
// key removes nothing.
int XKVListDeletePair(XKVList* list, const char* key) {
    if (!list) return 0;
    if (!xkvl_unpack(list)) return XKVResultError;
    const std::string wanted = key ? key : "";  // `key` may be that of a pair
    XKVPair* next = key ? list->head : nullptr;
    while (XKVPair* pair = find(next, wanted.c_str())) {
        // Read before the pair is freed.
        next = pair->next;
        XKVListRemovePair(list, pair);
    }
    return XKVResultOk;
}

// Inserting comes first, so a failure leaves the old pair in place. A new pair that is already in
// a list is copied, which makes it possible to replace a pair by itself.
int XKVListReplacePair(XKVList* list, XKVPair* old_pair, XKVPair* new_pair) {
    if (!list) return XKVResultError;
    if (!old_pair) return 0;
    if (!xkvl_unpack(list) || old_pair->list != list || insert(list, new_pair, old_pair) < 0)
        return XKVResultError;
    return XKVListRemovePair(list, old_pair);
}

// A missing key gives 0 and nothing is added.
int XKVListReplaceInt(XKVList* list, const char* key, int value) {
    return replace(list, key, XKVPairInt(key, value));
}
int XKVListReplaceString(XKVList* list, const char* key, const char* value) {
    return replace(list, key, XKVPairString(key, value));
}

int XKVListUpdate(XKVList* list, XKVList* delta, int mode) {
    if (!delta) return 0;
    // update() empties the list it takes from, so it works on a copy and the caller's `delta`
    // keeps its pairs.
    const XKVListOwner news(XKVListDup(delta));  // which also serves when `delta` is a part of `list`
    return update(list, news.get(), mode);
}

XKVList* XKVListFindSublist() {
    return nullptr;
}
