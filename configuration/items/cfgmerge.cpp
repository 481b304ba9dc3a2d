/*
 * Tells whether one delta brings anything that another lacks, and folds one delta into another.
 * Both jobs walk the fields of the delta's record and treat each by its kind: lists by matching
 * entries, key-value lists as a whole, nested structure deltas by recursion, and the remaining
 * records by their contents. Contents are compared and merged through a temporary delta from
 * diff_items, which is freed at the end. The Conf functions find the record by object type, and do
 * nothing and return 0 when there is none.
 */
#include "configuration/items/cfgmerge.h"

#include <algorithm>

#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcomp.h"
#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgdiff.h"
#include "configuration/items/cfgkvlist.h"
#include "configuration/items/cfgupdate.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/list_text.h"

using namespace quorvane;

namespace {

// The entries of two deltas match by their first field, and by the second too when both are integers.
bool entries_match(Type element, const void* a, const void* b) {
    if (!a || !b) return a == b;
    if (element.kind != Kind::record) return compare_items(element, a, b, Compare::keys) == 0;
    const auto fields = element.record->fields;
    // Two integers in front act as a joint key: entries starting with 3, 10 and 3, 20 don't match,
    // though both begin with 3. A record whose first field is an integer must have a second field,
    // as that is read here.
    const bool by_both = fields[0].type.kind == Kind::integer && fields[1].type.kind == Kind::integer;
    return std::all_of(fields.begin(), fields.begin() + (by_both ? 2 : 1), [&](const Field& field) {
        return compare_items(field.type, item_of(a, field), item_of(b, field), Compare::keys) == 0;
    });
}

bool contains(Type element, const LIST* list, const void* entry) {
    for (PNODE node = list ? list->pNodeHead : nullptr; node; node = node->pNodeNext) {
        if (entries_match(element, node->pObject, entry)) return true;
    }
    return false;
}

// Goes one way only. [5,7] contains all of [5], but not the reverse, and an entry given twice is
// satisfied by one match.
bool contains_all(Type element, const LIST* list, const LIST* entries) {
    for (PNODE node = entries ? entries->pNodeHead : nullptr; node; node = node->pNodeNext) {
        if (!contains(element, list, node->pObject)) return false;
    }
    return true;
}

bool same_text_form(const kv_list* a, const kv_list* b) {
    // Comparing the texts keeps a null list apart from an empty one, which Processor::compare
    // would call equal. Among deletions, one means nothing and the other everything.
    return kvlist_text(a) == kvlist_text(b);
}

bool contents_differ(const Record& record, const Record& delta_record, const void* dst, const void* src) {
    void* delta = nullptr;
    const bool differs = diff_items(record, dst, src, delta_record, delta, Diff::delta_contents);
    // The delta was only made to get the answer; this frees it on return.
    const Item owned = own(delta_record, delta);
    return differs;
}

// Both hold a record of that type; what the source's sets is applied to the destination's.
void merge_contents(const Record& record, const Record& delta_record, void*& dst, const void* src) {
    const auto has_content = [&](const void* item) {
        // The leading key is left out of the test, so a record with nothing but its key counts as
        // having no content.
        return item && !is_null_structure(static_cast<const char*>(item), record.size);
    };
    if (!has_content(src)) return;
    if (!has_content(dst)) {
        free_item(record, dst);
        dst = copy_item(record, src, CM_COPYALL);
        return;
    }
    // Measured against an empty record, the delta holds just what the source sets. What it leaves
    // at 0 is no change, so the destination keeps its own value there.
    const Item empty = own(record, new_record(record));
    void* delta = nullptr;
    if (!diff_items(record, empty.get(), src, delta_record, delta, Diff::delta_contents)) return;
    const Item owned = own(delta_record, delta);
    // An equal number takes a change back. With siteDBID 5 and contractDBID 6 in the destination,
    // and only siteDBID 5 in the source, the result is siteDBID 0 and contractDBID 6.
    update_record(record, dst, change_of(record, delta_record, delta));
}

void merge_pairs(Role role, kv_list*& dst, const kv_list* src) {
    // An empty list of deletions would delete everything.
    if (!dst && (src || role != Role::deleted)) dst = TKVListCreate();
    // If `dst` is still null here, so is `src`, and the call returns at once.
    join_kv_list(dst, src);
}

}  // namespace

bool quorvane::deltas_differ(const Record& delta_record, const void* dst, const void* src) {
    for (const Field& field : delta_record.fields) {
        // A delta that is null is treated as one whose fields are all null.
        void* in_dst = dst ? load<void*>(place_of(dst, field)) : nullptr;
        void* in_src = src ? load<void*>(place_of(src, field)) : nullptr;
        bool differs = false;
        if (field.held == Held::list) {
            differs = !contains_all(field.type, static_cast<LIST*>(in_dst), static_cast<LIST*>(in_src));
        } else if (field.type.kind == Kind::pairs) {
            differs = !same_text_form(static_cast<kv_list*>(in_dst), static_cast<kv_list*>(in_src));
        } else if (field.type.record->family == Family::structure_delta) {
            differs = deltas_differ(*field.type.record, in_dst, in_src);
        } else {
            differs = contents_differ(*field.type.record, delta_record, in_dst, in_src);
        }
        if (differs) return true;
    }
    return false;
}

void quorvane::merge_delta(const Record& delta_record, void* dst, const void* src) {
    if (!dst || !src) return;
    for (const Field& field : delta_record.fields) {
        char* place = place_of(dst, field);
        void* in_dst = load<void*>(place);
        void* in_src = load<void*>(place_of(src, field));
        if (field.held == Held::list) {
            LIST*& list = pointer_at<LIST>(place);
            if (!list) list = ListCreate();
            // The source's entries are passed as additions only, even for a list of changes or
            // deletions, because they are to be collected and not carried out. [1,2] and [2,3,3]
            // give [1,2,3].
            update_list(field.type, list, static_cast<LIST*>(in_src), nullptr, nullptr);
        } else if (field.type.kind == Kind::pairs) {
            // The attribute numbers of fields start at 1, the table at 0.
            merge_pairs(attributes[field.attribute - 1].role, pointer_at<kv_list>(place),
                        static_cast<kv_list*>(in_src));
        } else if (field.type.record->family != Family::structure_delta) {
            merge_contents(*field.type.record, delta_record, in_dst, in_src);
            // merge_contents may have freed the record and put a copy in its place, and `in_dst`
            // is just a local pointer, so the field has to be set again.
            store(place, in_dst);
        } else if (in_dst) {
            merge_delta(*field.type.record, in_dst, in_src);
        } else {
            // The destination lacks this part, so it takes a full copy and the two deltas share
            // nothing.
            store(place, copy_item(field.type, in_src, CM_COPYALL));
        }
    }
}

int is_null_structure(const char* record, int size) {
    // Skips as many bytes as an unsigned long has on the platform; a record no longer than that
    // gives 1. Padding is looked at too, so records must be zeroed when they are made.
    return std::all_of(record + std::min<int>(size, sizeof(unsigned long)), record + size,
                       [](char byte) { return byte == 0; });
}

int ConfCompareDelta(int object_type, void* dst, void* src) {
    const Record* record = find_record(Family::delta, object_type);
    return record && deltas_differ(*record, dst, src);
}

int ConfMergeDelta(int object_type, void* dst, void* src) {
    if (const Record* record = find_record(Family::delta, object_type)) merge_delta(*record, dst, src);
    return 0;
}
