/*
 * Makes and frees configuration items by walking the field tables of their records, so no type
 * needs code of its own. The Conf functions choose a family of records and two flags: init mode
 * fills in defaults and makes cells for single values, delta mode leaves lists and pairs null.
 * Allocation goes down through the fields held apart, and free_item takes the same way back. Both
 * must use the same family and id.
 */
#include "configuration/items/cfgalloc.h"

#include <cstdlib>

#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

namespace {

// The text is read as a decimal number; text that doesn't start with one gives 0.
void store_default(char* place, const Field& field) {
    const char* text = field.default_text;
    if (field.type.kind == Kind::integer) {
        store(place, static_cast<int>(std::strtol(text, nullptr, 10)));
    } else {
        store(place, std::strtol(text, nullptr, 10));  // -1 in an unsigned field means every bit
    }
}

void* alloc_record(const Record& record, __alloc_control_data control) {
    // The block starts zeroed, so whatever the loop doesn't set is 0 or null, and free_item skips
    // null pointers.
    void* item = new_record(record);
    for (const Field& field : record.fields) {
        char* place = place_of(item, field);
        switch (field.held) {
            case Held::inside:
                if (control.init_mode_flag && field.default_text) store_default(place, field);
                break;
            case Held::apart:
                store(place, alloc_item(field.type, field.default_text, control));
                break;
            case Held::list:
                store(place, alloc_list(control));
                break;
            case Held::entries:
                break;
        }
    }
    return item;
}

void* alloc_numbered(Family family, int id, __alloc_control_data control) {
    const Record* record = find_record(family, id);
    // An id unknown to the family gives null.
    return record ? alloc_record(*record, control) : nullptr;
}

void free_numbered(Family family, int id, void* item) {
    if (const Record* record = find_record(family, id)) free_item(*record, item);
}

}  // namespace

void* quorvane::new_record(const Record& record) {
    return std::memset(SpecialAlloc(record.size), 0, record.size);
}

void* quorvane::alloc_item(Type type, const void* source, __alloc_control_data control) {
    switch (type.kind) {
        case Kind::record:
            // A record held apart is made in either mode, whatever the flags. So a record must not
            // hold its own type apart, directly or through others, or this would never end.
            return alloc_record(*type.record, control);
        case Kind::pairs:
            return control.delta_mode_flag ? nullptr : TKVListCreate();
        case Kind::text:
            // Without init mode the text stays null; with it there is a string, empty if no source
            // is given.
            if (!control.init_mode_flag) return nullptr;
            return StringCreate(source ? static_cast<const char*>(source) : "");
        default:
            break;
    }
    if (!control.init_mode_flag) return nullptr;
    const std::size_t size = size_of(type);
    void* cell = SpecialAlloc(size);
    // Copies as many bytes as the type has, so the source must be a value of that type.
    return source ? std::memcpy(cell, source, size) : std::memset(cell, 0, size);
}

LIST* quorvane::alloc_list(__alloc_control_data control) {
    return control.delta_mode_flag ? nullptr : ListCreate();
}

void quorvane::free_item(Type type, void* item) {
    if (!item) return;
    switch (type.kind) {
        case Kind::text:
            // Texts and pairs go back through their own functions and must not reach SpecialFree
            // below.
            return StringDelete(static_cast<char*>(item));
        case Kind::pairs:
            TKVListFree(static_cast<kv_list*>(item));
            return;
        case Kind::record:
            // The parts go first, because their pointers are in the block that is freed last.
            // Fields held inside are part of that block and need nothing.
            for (const Field& field : type.record->fields) {
                const char* place = place_of(item, field);
                if (field.held == Held::apart) free_item(field.type, load<void*>(place));
                if (field.held == Held::list) free_list(field.type, load<LIST*>(place));
            }
            break;
        default:
            break;
    }
    SpecialFree(item);
}

void quorvane::free_list(Type element, LIST* list) {
    if (!list) return;
    // The elements are freed while the nodes that lead to them are still there; the list goes
    // last.
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) free_item(element, node->pObject);
    ListDelete(list);
}

// is_delta chooses both the field table and the mode, and ConfFreeObject must get the same value.
void* ConfAllocObject(int type, BOOL is_delta) {
    return alloc_numbered(is_delta ? Family::delta : Family::object, type, {false, is_delta != 0});
}

// In init mode: numbers get their defaults, and texts held apart are strings instead of null.
void* ConfAllocObjectEx(int type) {
    return alloc_numbered(Family::object, type, {true, false});
}

void* ConfAllocStruct(int structType, BOOL fl_init) {
    return alloc_numbered(Family::structure, structType, {fl_init != 0, false});
}

void* ConfAllocBrief(int objectType) {
    return alloc_numbered(Family::brief, objectType, {false, false});
}

void ConfFreeObject(int type, void* object, BOOL is_delta) {
    free_numbered(is_delta ? Family::delta : Family::object, type, object);
}

// Unlike free_list, this leaves the list itself, with nodes that still point to the freed objects.
// The caller must not use those pointers again.
void ConfFreeObjectList(int type, LIST* list) {
    if (!list) return;
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) ConfFreeObject(type, node->pObject, 0);
}

void ConfFreeStruct(int structType, void* object) {
    free_numbered(Family::structure, structType, object);
}

// A structure and its delta go by the same id but have different fields, so a delta must come here
// and not to ConfFreeStruct.
void ConfFreeDeltaStruct(int structType, void* object) {
    free_numbered(Family::structure_delta, structType, object);
}

void ConfFreeBrief(int type, void* object) {
    free_numbered(Family::brief, type, object);
}
