/*
 * Builds the delta that leads from one object to another. diff_items makes an empty delta and
 * diff_records hands each field that is to be compared to diff_field, which chooses by how the
 * field is held: single values go into the record inside the delta, differences between lists into
 * its added, changed and deleted lists. Each step reports whether it found a difference, and a
 * delta without any is released. Lists of the inputs may be sorted on the way.
 */
#include "configuration/items/cfgdiff.h"

#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcomp.h"
#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgkvlist.h"
#include "configuration/items/cfgupdate.h"
#include "foundation/containers/support_list.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

namespace {

// Declared ahead because the walk is recursive: diff_field leads to diff_nested, whose group and
// agent parts and plain structures come back here.
bool diff_records(const Record& record, const void* before, const void* after, const Change& target,
                  Diff how);

// A delta that says nothing yet but whose it is.
Change new_change(const Record& record, const Record& delta_record, const void* before) {
    Change change{nullptr, &delta_record, new_record(delta_record)};
    // A delta that embeds the record has it as its first field. It starts with just the keys of
    // `before`; the delta owns it, and `values` merely points to it. Otherwise `values` stays
    // null.
    if (embeds(delta_record, record)) {
        change.values = copy_item(record, before, CM_COPYKEY);
        store(place_of(change.delta, delta_record.fields[0]), change.values);
    }
    return change;
}

// The group part always has its delta, which names the group.
bool diff_group_part(const Field& part, const Record& record, const void* before, const void* after,
                     const Change& target) {
    if (!before || !after) return true;
    const Change change = new_change(record, *part.type.record, before);
    // Stored before anything is compared, so the group is named even if its part is unchanged.
    // From here the outer delta owns it, and it goes when that is released.
    store(place_of(target.delta, part), change.delta);
    return diff_records(record, before, after, change, Diff::objects);
}

// The agent part's values go into the person inside the delta, its lists into a delta of their own.
bool diff_agent_part(const Field& part, const Record& record, const void* before, const void* after,
                     void* place, const Change& target) {
    if (!before || !after) {
        store(place, copy_item(record, after, CM_COPYALL));
        // At least one of the two is null, so they are equal only when both are. If `after` is the
        // absent one, the copy stored above is null.
        return before != after;
    }
    const Record& delta_record = *part.type.record;
    // Both are held here until a difference is certain. If there is none they are released, and
    // the person and the delta keep their null fields.
    Item values = own(record, new_record(record)), delta = own(delta_record, new_record(delta_record));
    if (!diff_records(record, before, after, {values.get(), &delta_record, delta.get()}, Diff::objects))
        return false;
    store(place, values.release());
    store(place_of(target.delta, part), delta.release());
    return true;
}

bool diff_plain_structure(const Record& record, const void* before, const void* after, void* place,
                          Diff how) {
    if (!before && !after) return false;
    // A structure that disappears is stored as null, the same as an unchanged one; only the result
    // tells of it.
    if ((!before || !after) && how == Diff::objects) {
        store(place, copy_item(record, after, CM_COPYALL));
        return true;
    }
    const Item empty = own(record, new_record(record));  // stands in for an absent one
    Item target = own(record, new_record(record));
    // Against an empty record, a text that was "12" and is now absent comes out as "", while an
    // absent structure and an empty one do not differ.
    if (!diff_structures(record, before ? before : empty.get(), after ? after : empty.get(), target.get()))
        return false;
    store(place, target.release());
    return true;
}

bool diff_nested(const Field& field, const void* before, const void* after, const Change& target, Diff how) {
    const Record& record = *field.type.record;
    // The shape of the delta decides how the part travels. A part with a delta of its own is a
    // group's if there is no embedded record, and an agent's if there is one; a part without is
    // copied into the embedded record.
    const Field* part = target.nested_delta(field);
    if (part && !target.values) return diff_group_part(*part, record, before, after, target);
    char* place = place_of(target.values, field);
    if (part) return diff_agent_part(*part, record, before, after, place, target);
    return diff_plain_structure(record, before, after, place, how);
}

bool diff_inside(const Field& field, const void* before, const void* after, void* target) {
    if (field.type.kind != Kind::record) return diff_numbers(field.type, before, after, target);
    bool differs = false;
    // The parts of a record held in place are compared and copied as plain bytes, so they must be
    // numbers, not pointers. Just the parts that changed are filled in.
    for (const Field& part : field.type.record->fields) {
        differs |=
            diff_numbers(part.type, place_of(before, part), place_of(after, part), place_of(target, part));
    }
    return differs;
}

bool diff_field(const Field& field, const void* before, const void* after, const Change& target, Diff how) {
    if (field.held == Held::entries) return false;
    if (field.held == Held::inside) {
        // Without an embedded record a number has nowhere to go, and its change counts as no
        // difference: a group of which only the type changed gets no delta.
        return target.values && diff_inside(field, before, after, place_of(target.values, field));
    }
    if (field.held == Held::apart && field.type.kind == Kind::text) {
        return diff_texts(load<char*>(before), load<char*>(after),
                          pointer_at<char>(place_of(target.values, field)));
    }
    if (field.held == Held::apart && field.type.kind == Kind::record) {
        return diff_nested(field, load<void*>(before), load<void*>(after), target, how);
    }
    void* added = target.place(Role::added, field);
    void* changed = target.place(Role::changed, field);
    void* deleted = target.place(Role::deleted, field);
    if (field.held == Held::apart) {
        return cfg_kvlist_processor::diff(load<kv_list*>(before), load<kv_list*>(after),
                                          pointer_at<kv_list>(added), pointer_at<kv_list>(changed),
                                          pointer_at<kv_list>(deleted));
    }
    // Where the delta has no list of changed elements its place is null and must not be
    // dereferenced. diff_lists then passes over elements with equal keys, even if their contents
    // differ.
    return diff_lists(field.type, load<LIST*>(before), load<LIST*>(after), pointer_at<LIST>(added),
                      changed ? &pointer_at<LIST>(changed) : nullptr, pointer_at<LIST>(deleted));
}

bool diff_records(const Record& record, const void* before, const void* after, const Change& target,
                  Diff how) {
    bool differs = false;
    for (const Field& field : record.fields) {
        // Keys are not compared, as both sides are taken to be the same thing. The delta has those
        // of `before`.
        if (field.is_key || (field.is_secret && how == Diff::delta_contents)) continue;
        // The |= calls diff_field even after a difference was found; with || the later fields
        // would be missing from the delta.
        differs |= diff_field(field, place_of(before, field), place_of(after, field), target, how);
    }
    return differs;
}

void append(LIST*& list, void* item) {
    // The list is made with its first element, so a null list means there is nothing to report.
    if (!list) list = ListCreate();
    ListAddTail(list, item);
}

// Absent elements must be skipped before the merge: compare_items gives -1 for a null, and it
// would be taken for a deleted element.
PNODE skip_absent(PNODE node) {
    while (node && !node->pObject) node = node->pNodeNext;
    return node;
}

void append_changed(Type element, const void* before, const void* after, LIST*& list) {
    // Numbers and texts are their own keys, so equal ones have nothing more to compare.
    if (element.kind != Kind::record) return;
    // Starts with the keys alone, and diff_structures adds what differs. If nothing does, the copy
    // is released and not listed.
    Item changed = own(element, copy_item(element, before, CM_COPYKEY));
    if (diff_structures(*element.record, before, after, changed.get())) append(list, changed.release());
}

int diff_numbered(int type, const void* before, const void* after, void** delta, Diff how) {
    const Record* record = find_record(Family::object, type);
    // An unknown type ends here with 0 and leaves *delta as it was. The second lookup is not
    // tested, so each object type needs a delta record.
    return record && diff_items(*record, before, after, *find_record(Family::delta, type), *delta, how);
}

}  // namespace

bool quorvane::diff_items(const Record& record, const void* before, const void* after,
                          const Record& delta_record, void*& delta, Diff how) {
    // `delta` is not written here, so a caller that wants to release it afterwards must set it to
    // null first.
    if (!before || !after) return true;
    const Change change = new_change(record, delta_record, before);
    const bool differs = diff_records(record, before, after, change, how);
    // Takes over the finished delta, so one without differences is released together with the
    // group part that may already be in it.
    Item made = own(delta_record, change.delta);
    delta = differs ? made.release() : nullptr;
    return differs;
}

bool quorvane::diff_structures(const Record& record, const void* before, const void* after, void* target) {
    return diff_records(record, before, after, {target, nullptr, nullptr}, Diff::objects);
}

bool quorvane::diff_numbers(Type type, const void* before, const void* after, void* target) {
    // As wide as the widest number, since memcmp reads as many bytes of it as the type has.
    static constexpr char zero[sizeof(long)] = {};
    const std::size_t size = size_of(type);
    if (std::memcmp(before, after, size) == 0) return false;
    // An untouched number in a delta is 0, so one that became 0 could not be told from it and
    // travels as its old value: 5 to 7 gives 7, but 5 to 0 gives 5.
    std::memcpy(target, std::memcmp(after, zero, size) == 0 ? before : after, size);
    return true;
}

bool quorvane::diff_texts(const char* before, const char* after, char*& target) {
    if (compare_texts(before, after) == 0) return false;
    // A text that went away is sent as "", because null stands for no change. Whatever `target`
    // held is overwritten without being freed.
    target = StringCreate(after ? after : "");
    return true;
}

bool quorvane::diff_lists(Type element, LIST* before, LIST* after, LIST*& added, LIST** changed,
                          LIST*& deleted) {
    const bool had = before && before->nObjectsCount, has = after && after->nObjectsCount;
    if (!had && !has) return false;
    // With one side empty the other is copied as a whole. Beyond these two cases neither list is
    // null, which the merge relies on.
    if (!has) {
        deleted = copy_list(element, before, CM_ALLOCKEY);
        return true;
    }
    if (!had) {
        added = copy_list(element, after, CM_COPYALL);
        return true;
    }
    sort_list(element, before);
    sort_list(element, after);
    PNODE old_node = skip_absent(before->pNodeHead), new_node = skip_absent(after->pNodeHead);
    // Walks both sorted lists in step. From 1, 2, 3 to 3, 4 the keys 1 and 2 come first and are
    // deleted, 3 is on both sides, and 4 is left over and added.
    while (old_node || new_node) {
        // Once one list has run out, the rest of the other is all deleted (-1) or all added (1).
        int order = old_node ? -1 : 1;
        if (old_node && new_node) {
            order = compare_items(element, old_node->pObject, new_node->pObject, Compare::keys);
        }
        if (order > 0) append(added, copy_item(element, new_node->pObject, CM_COPYALL));
        if (order < 0) append(deleted, copy_item(element, old_node->pObject, CM_ALLOCKEY));
        if (order == 0 && changed) append_changed(element, old_node->pObject, new_node->pObject, *changed);
        // Equal keys move both sides on by one, so repeated elements pair off singly: from 7, 7 to
        // 7 the second 7 is deleted.
        if (order <= 0) old_node = skip_absent(old_node->pNodeNext);
        if (order >= 0) new_node = skip_absent(new_node->pNodeNext);
    }
    // The result is read from the lists themselves, so the caller must pass them in as null.
    return added || deleted || (changed && *changed);
}

int ConfDiffObject(int object_type, void* object1, void* object2, void** delta_object) {
    return diff_numbered(object_type, object1, object2, delta_object, Diff::objects);
}

bool ConfIsSameObject(int object_type, const void* object1, const void* object2) {
    const Record* record = find_record(Family::object, object_type);
    // Without two objects of a known type only the pointers are compared, so two nulls are the
    // same.
    if (!record || !object1 || !object2) return object1 == object2;
    // The diff sorts the lists it is given, so it works on copies and leaves the const objects as
    // they are.
    const auto copy = [record](const void* object) {
        return own(*record, copy_item(*record, object, CM_COPYALL));
    };
    void* delta = nullptr;
    // The copies last until the end of this statement. The delta outlives them, which works
    // because it holds copies of its own.
    const bool differs = ConfDiffObject(object_type, copy(object1).get(), copy(object2).get(), &delta) != 0;
    ConfFreeObject(object_type, delta, true);
    return !differs;
}

int ConfDiffTestObject(int object_type, void* object1, void* object2, void** delta_object) {
    return diff_numbered(object_type, object1, object2, delta_object, Diff::delta_contents);
}
