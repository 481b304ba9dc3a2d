/*
 * Builds the tables that describe attributes and records at compile time from two definition
 * files, and offers lookups in them. The record definitions are read twice: first for an array of
 * fields per type, then for the table whose rows point to those arrays. Static assertions check
 * the tables while compiling. At run time find_record goes through an index by family and id,
 * while find_field searches the fields in order.
 */
#include "configuration/model/cfgrecord.h"

#include <array>
#include <cstddef>

#include "foundation/text/names.h"

namespace quorvane {

constexpr AttributeRow attributes[attribute_count] = {
#define ATTRIBUTE(id, name, syntax, role, target) {id, #name, syntax, Role::role, target},
#include "configuration/model/attributes.def"
#undef ATTRIBUTE
};
// Code elsewhere takes the row of an attribute as attributes[id - 1], which is right only while
// ids run from 1 without a gap.
static_assert(
    [] {
        for (int i = 0; i < attribute_count; i++)
            if (attributes[i].id != i + 1) return false;
        return true;
    }(),
    "the ids in attributes.def ascend without a gap");

namespace {

// Derives how a field is held from its C++ type: a pointer is held apart, an array as entries,
// anything else inside. A char* thus becomes a field held apart with the type of char. Offsets are
// cut to unsigned short, so they have to stay below 65536.
template <class T>
constexpr Field field(const char* name, unsigned short attribute, std::size_t offset) {
    const auto place = static_cast<unsigned short>(offset);
    if constexpr (std::is_pointer_v<T>) {
        return {name, name, attribute, place, Held::apart, type_of<std::remove_pointer_t<T>>};
    } else if constexpr (std::is_array_v<T>) {
        return {name, name, attribute, place, Held::entries, type_of<std::remove_extent_t<T>>};
    } else {
        return {name, name, attribute, place, Held::inside, type_of<T>};
    }
}

// A list pointer doesn't tell what its elements are, so the definition has to name the element
// type.
template <class T>
constexpr Field list_field(const char* name, unsigned short attribute, std::size_t offset) {
    return {name, name, attribute, static_cast<unsigned short>(offset), Held::list, type_of<T>};
}

#define RECORD(family, id, type, name) \
    namespace type##_model {           \
        using Self = type;             \
        constexpr Field fields[] = {
// Whatever follows the attribute is pasted behind the call, so a modifier such as .from() has to
// be usable in a constant expression and yield a Field.
#define FIELD(type, name, attribute, ...) field<type>(#name, attribute, offsetof(Self, name)) __VA_ARGS__,
#define LISTOF(element, name, attribute, ...) \
    list_field<element>(#name, attribute, offsetof(Self, name)) __VA_ARGS__,
#define END() \
    }         \
    ;         \
    }
#include "configuration/model/records.def"

}  // namespace

constexpr Record records[record_count] = {
#define RECORD(family, id, type, name) {Family::family, id, name, sizeof(type), type##_model::fields},
#include "configuration/model/records.def"
};

static constexpr bool holds_for_fields(bool (*condition)(const Field& field)) {
    for (const Record& record : records)
        for (const Field& field : record.fields)
            if (!condition(field)) return false;
    return true;
}
static_assert(holds_for_fields([](const Field& field) { return field.min_protocol <= CFGProtocolLatest; }),
              "a field that comes .from() a later protocol than CFGProtocolLatest would never travel");
static_assert(holds_for_fields([](const Field& field) { return field.attribute <= attribute_count; }),
              "a field's attribute has no line in attributes.def");

namespace {

// Structure ids begin at 1000, all others are below 50.
constexpr unsigned slot_count = 100;
// Ids below 50 keep their number and 1000 to 1049 move to 50 to 99, so 1003 gets slot 53. Anything
// else, such as 1050, shares slot 0, so a record with an id outside both ranges couldn't be told
// apart there.
constexpr unsigned slot_of(unsigned id) {
    return id < 50 ? id : id >= 1000 && id < 1050 ? id - 950 : 0;
}

// Slots without a record stay null. Two records with the same family and id would share a slot,
// and the later one would win.
constexpr auto places = [] {
    std::array<std::array<const Record*, slot_count>, 5> places{};
    for (const Record& record : records)
        places[static_cast<int>(record.family)][slot_of(record.id)] = &record;
    return places;
}();

}  // namespace

const Record* find_record(Family family, int id) {
    // A negative id becomes a very large unsigned number and so ends in slot 0 instead of indexing
    // outside the table.
    return places[static_cast<int>(family)][slot_of(static_cast<unsigned>(id))];
}

const Field* find_field(const Record& record, std::string_view name) {
    for (const Field& field : record.fields)
        if (same_name(field.name, name)) return &field;
    return nullptr;
}

std::string value_text(const Field& field, const void* record) {
    const char* const place = place_of(record, field);
    switch (field.type.kind) {
        case Kind::integer:
            return std::to_string(load<int>(place));
        case Kind::signed_word:
            return std::to_string(load<long>(place));
        case Kind::word:
            return std::to_string(load<unsigned long>(place));
        case Kind::text:
            // A std::string can't be made from a null pointer, so a null text falls through to the
            // empty result, which also serves kinds without a single value.
            if (const char* text = load<char*>(place)) return text;
            [[fallthrough]];
        default:
            return "";
    }
}

}  // namespace quorvane
