/*
 * Compares and orders items of any type by walking the field table of their record. compare_items
 * chooses by the kind of type; records go on to compare_records, which takes either the key fields
 * or the others and comes back to compare_items and compare_lists for what is nested. Lists are
 * put into key order before they are walked in step, so a comparison can rearrange the lists of
 * its arguments.
 */
#include "configuration/items/cfgcomp.h"

#include <algorithm>
#include <vector>

#include "configuration/items/cfgkvlist.h"
#include "foundation/containers/support_list.h"

using namespace quorvane;

namespace {

template <class T>
int compare_cells(const void* a, const void* b) {
    // Compared, not subtracted: the difference of two ints can overflow, and that of two unsigned
    // longs has no sign.
    return compare_numbers(load<T>(a), load<T>(b));
}

int compare_field(const Field& field, const void* a, const void* b) {
    if (field.held == Held::entries) return 0;
    if (field.held == Held::list)
        return compare_lists(field.type, load<LIST*>(place_of(a, field)), load<LIST*>(place_of(b, field)));
    // Numbers and texts ignore the mode, so this serves key fields too. In a nested record it
    // passes over that record's own keys.
    return compare_items(field.type, item_of(a, field), item_of(b, field), Compare::content);
}

// Whether `entry`, from a delta's deleted list, names the record.
int compare_deleted(const Record& record, const void* item, const void* entry) {
    // This record is named by a CfgID, which is laid out differently, so the two cannot be walked
    // field by field. The entry's CSID is not looked at.
    if (&record == type_of<CfgObjectResource>.record) {
        const auto& resource = *static_cast<const CfgObjectResource*>(item);
        const auto& named = *static_cast<const CfgID*>(entry);
        const int result = compare_numbers(resource.objectDBID, named.DBID);
        return result ? result : compare_numbers<int>(resource.objectType, named.type);
    }
    // With a bare key the entry is the value itself, not a record holding it; without one it is a
    // record of the same type.
    for (const Field& field : record.fields)
        if (field.is_bare_key) return compare_items(field.type, item_of(item, field), entry, Compare::keys);
    return compare_items(record, item, entry, Compare::keys);
}

// Fields count in table order, and the first that differs decides.
int compare_records(const Record& record, const void* a, const void* b, Compare what) {
    if (what == Compare::deleted) return compare_deleted(record, a, b);
    for (const Field& field : record.fields) {
        if (field.is_key != (what == Compare::keys)) continue;
        if (const int result = compare_field(field, a, b)) return result;
    }
    return 0;
}

}  // namespace

int quorvane::compare_texts(const char* a, const char* b) {
    return std::strcmp(a ? a : "", b ? b : "");
}

int quorvane::compare_items(Type type, const void* a, const void* b, Compare what) {
    if (type.kind == Kind::text)
        return compare_texts(static_cast<const char*>(a), static_cast<const char*>(b));
    if (type.kind == Kind::pairs) {
        return cfg_kvlist_processor::compare(static_cast<const kv_list*>(a), static_cast<const kv_list*>(b));
    }
    // Two nulls give -1 as well, so a record that lacks a nested record differs even from itself.
    // Texts and key-value lists have returned by now.
    if (!a || !b) return -1;
    switch (type.kind) {
        case Kind::integer:
            return compare_cells<int>(a, b);
        case Kind::signed_word:
            return compare_cells<long>(a, b);
        case Kind::word:
            return compare_cells<unsigned long>(a, b);
        default:
            return compare_records(*type.record, a, b, what);
    }
}

void quorvane::sort_list(Type element, LIST* list) {
    if (!list) return;
    const auto precedes = [element](const void* a, const void* b) {
        return compare_items(element, a, b, Compare::keys) < 0;
    };
    std::vector<void*> items;
    items.reserve(list->nObjectsCount);
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) {
        // Null elements stay out of the sort: compare_items gives -1 for them in either order,
        // which std::stable_sort cannot work with.
        if (node->pObject) items.push_back(node->pObject);
    }
    if (std::is_sorted(items.begin(), items.end(), precedes)) return;
    std::stable_sort(items.begin(), items.end(), precedes);
    auto next = items.begin();
    // Only nodes that had an element get one back, so 3, null, 1 becomes 1, null, 3.
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) {
        if (node->pObject) node->pObject = *next++;
    }
}

int quorvane::compare_lists(Type element, LIST* a, LIST* b) {
    const auto count_a = a ? a->nObjectsCount : 0, count_b = b ? b->nObjectsCount : 0;
    if (count_a != count_b) return -1;
    // Past this line both counts are above 0, so neither list is null.
    if (count_a == 0) return 0;
    sort_list(element, a);
    sort_list(element, b);
    for (PNODE in_a = a->pNodeHead, in_b = b->pNodeHead; in_a && in_b;
         in_a = in_a->pNodeNext, in_b = in_b->pNodeNext) {
        if (!in_a->pObject || !in_b->pObject) continue;
        // Both passes are needed, since the content pass skips the keys.
        for (const Compare what : {Compare::keys, Compare::content}) {
            if (const int result = compare_items(element, in_a->pObject, in_b->pObject, what)) return result;
        }
    }
    return 0;
}

int ConfCompareObject(int type, void* object1, void* object2) {
    const Record* record = find_record(Family::object, type);
    if (!record || !object1 || !object2) return -1;
    for (const Compare what : {Compare::keys, Compare::content}) {
        // The sign is dropped: 1 means different, while -1 is kept for an unknown type or an
        // absent object.
        if (compare_records(*record, object1, object2, what)) return 1;
    }
    return 0;
}
