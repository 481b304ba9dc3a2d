/*
 * Applies a delta to a configuration object in place, guided by the record tables instead of code
 * for each type. ConfUpdateObject looks up both records and change_of pairs the delta with the
 * object embedded in it. update_record then walks the fields and picks a way to update each by how
 * it is held, coming back through update_structure and update_element for nested records. The
 * delta is only read, and what the object gains from it is copied.
 */
#include "configuration/items/cfgupdate.h"

#include "configuration/items/cfgalloc.h"
#include "configuration/items/cfgcomp.h"
#include "configuration/items/cfgcopy.h"
#include "configuration/items/cfgkvlist.h"
#include "foundation/containers/support_list.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

namespace {

// Returns the first match in list order, so of several elements with one key only the first is
// deleted or changed. The list must not be null. The list's element goes first in the comparison,
// because an entry of a deleted list may be of another type, such as a bare id against a skill
// level.
PNODE find_node(Type element, const LIST* list, const void* entry, Compare what) {
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) {
        if (compare_items(element, node->pObject, entry, what) == 0) return node;
    }
    return nullptr;
}

void update_element(Type element, void* item, void* change) {
    if (element.kind == Kind::record) {
        // A changed entry is a record of the element's own type, so it serves as the values, with
        // no delta beside it. Lists inside the element can therefore gain entries here but not
        // lose or change them.
        update_record(*element.record, item, {change, nullptr, nullptr});
    } else {
        update_number(element, item, change);
    }
}

// A structure that the object lacks is made first, except for the group part of a group.
void update_structure(const Field& field, void* place, const Change& change) {
    const Record& record = *field.type.record;
    Change nested{};
    if (const Field* part = change.nested_delta(field)) {
        nested = change_of(record, *part->type.record, load<void*>(place_of(change.delta, *part)));
    }
    // The structure inside the embedded object takes precedence over the values that the nested
    // delta brought. If it is null there, the update ends at the next line, and the nested delta's
    // lists aren't applied either.
    if (change.values) nested.values = load<void*>(place_of(change.values, field));
    if (!nested.values) return;
    if (!load<void*>(place)) {
        if (!change.values) return;
        store(place, alloc_item(field.type, nullptr, {false, false}));
    }
    update_record(record, load<void*>(place), nested);
}

void update_apart(const Field& field, void* place, const Change& change) {
    switch (field.type.kind) {
        case Kind::text:
            if (change.values)
                update_text(pointer_at<char>(place), load<char*>(place_of(change.values, field)));
            break;
        case Kind::pairs:
            cfg_kvlist_processor::update(pointer_at<kv_list>(place), change.get<kv_list>(Role::added, field),
                                         change.get<kv_list>(Role::changed, field),
                                         change.get<kv_list>(Role::deleted, field));
            break;
        default:
            update_structure(field, place, change);
    }
}

// Goes one level deep and treats each part as a number of its own. An owner going from {1, 2,
// CFGTenant} to {1, 3, CFGTenant} arrives as {0, 3, 0}, and only the 3 is written.
void update_inside(const Field& field, void* place, const void* change) {
    if (field.type.kind != Kind::record) return update_number(field.type, place, change);
    for (const Field& part : field.type.record->fields) {
        update_number(part.type, place_of(place, part), place_of(change, part));
    }
}

}  // namespace

void* Change::place(Role role, const Field& list) const {
    // With an embedded object the additions stand in that object's own list, so the delta's fields
    // aren't searched for them. Changes and deletions are found by the role and target of the
    // attribute.
    if (role == Role::added && values) return place_of(values, list);
    if (!delta) return nullptr;
    for (const Field& field : delta_record->fields) {
        const AttributeRow& attribute = attributes[field.attribute - 1];
        if (attribute.role == role && attribute.target == list.attribute) return place_of(delta, field);
    }
    return nullptr;
}

const Field* Change::nested_delta(const Field& structure) const {
    if (!delta) return nullptr;
    const Record* wanted = find_record(Family::structure_delta, structure.type.record->id);
    for (const Field& field : delta_record->fields) {
        // The test of wanted keeps a failed lookup from matching a field whose type has a null
        // record.
        if (wanted && field.type.record == wanted) return &field;
    }
    return nullptr;
}

bool quorvane::embeds(const Record& delta_record, const Record& record) {
    return delta_record.fields[0].type.record == &record && delta_record.fields[0].held == Held::apart;
}

// The values point into the delta and aren't copied, so a Change may be used only as long as its
// delta lives.
Change quorvane::change_of(const Record& record, const Record& delta_record, void* delta) {
    void* values = nullptr;
    if (delta && embeds(delta_record, record)) values = load<void*>(place_of(delta, delta_record.fields[0]));
    return {values, &delta_record, delta};
}

void quorvane::update_record(const Record& record, void* item, const Change& change) {
    for (const Field& field : record.fields) {
        // Keys identify the item and stay as they are, even if the change holds other ones.
        if (field.is_key) continue;
        char* place = place_of(item, field);
        switch (field.held) {
            case Held::inside:
                if (change.values) update_inside(field, place, place_of(change.values, field));
                break;
            case Held::apart:
                update_apart(field, place, change);
                break;
            case Held::list:
                update_list(field.type, pointer_at<LIST>(place), change.get<LIST>(Role::added, field),
                            change.get<LIST>(Role::changed, field), change.get<LIST>(Role::deleted, field));
                break;
            case Held::entries:
                break;
        }
    }
}

// Compares bytes, so one routine serves each width up to that of long, the size of the zero
// buffer. With 5 present, a change of 0 leaves 5, 5 gives 0 and 7 gives 7. Applying the same
// change twice isn't harmless: the second 7 would meet a 7 and give 0.
void quorvane::update_number(Type type, void* number, const void* change) {
    static constexpr char zero[sizeof(long)] = {};
    const std::size_t size = size_of(type);
    if (std::memcmp(change, zero, size) == 0) return;
    std::memcpy(number, std::memcmp(change, number, size) == 0 ? zero : change, size);
}

void quorvane::update_text(char*& text, const char* change) {
    if (change) StringReplace(&text, change);
}

void quorvane::update_list(Type element, LIST*& list, const LIST* added, const LIST* changed,
                           const LIST* deleted) {
    if (!list && !added) return;
    // Leaving here keeps an empty list that no delta list concerns from being turned into null at
    // the end.
    if (!added && !changed && !deleted) return;
    if (deleted && list) {
        for (PNODE entry = deleted->pNodeHead; entry; entry = entry->pNodeNext) {
            PNODE node = find_node(element, list, entry->pObject, Compare::deleted);
            if (!node) continue;
            free_item(element, node->pObject);
            ListRemoveNode(list, node);
        }
    }
    if (!list) {
        list = copy_list(element, added, CM_COPYALL);
    } else if (added) {
        for (PNODE entry = added->pNodeHead; entry; entry = entry->pNodeNext) {
            // The search covers what this loop has already appended, so a key that occurs twice in
            // added goes in once, with its first entry. A list that was null is copied whole
            // instead, without this check.
            if (!entry->pObject || find_node(element, list, entry->pObject, Compare::keys)) continue;
            ListAddTail(list, copy_item(element, entry->pObject, CM_COPYALL));
        }
    }
    if (changed) {
        for (PNODE entry = changed->pNodeHead; entry; entry = entry->pNodeNext) {
            // Runs after the additions, so a change can also reach an element that was added just
            // now.
            PNODE node = find_node(element, list, entry->pObject, Compare::keys);
            if (node) update_element(element, node->pObject, entry->pObject);
        }
    }
    if (list->nObjectsCount == 0) {
        ListDelete(list);
        list = nullptr;
    }
}

void* ConfUpdateObject(int object_type, void* object, void* delta) {
    const Record* record = find_record(Family::object, object_type);
    if (!record || !object || !delta) return object;
    // An object type in the tables has to come with a delta record, since this lookup is taken to
    // succeed.
    const Record& delta_record = *find_record(Family::delta, object_type);
    const Change change = change_of(*record, delta_record, delta);
    // If the delta's type embeds the object but this delta has none, nothing is applied, not even
    // its deletions. Group deltas embed none and go on without values.
    if (change.values || !embeds(delta_record, *record)) update_record(*record, object, change);
    return object;
}
