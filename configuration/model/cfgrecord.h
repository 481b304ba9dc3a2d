// What the operations on configuration items know of them: each record with its fields, read from the same
// lines of model/ as the structures. Copying, comparing, packing and the others are loops over these tables.
#pragma once

#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "configuration/cfglib.h"

namespace quorvane {

// What an item is, whether it stands in a record, hangs from one or is the element of a list.
enum class Kind : unsigned char {
    integer,      // int, and every enumeration and flag
    signed_word,  // long: dates
    word,         // unsigned long: DBIDs, masks
    text,         // char
    pairs,        // kv_list
    record,
};

struct Record;

struct Type {
    Kind kind;
    const Record* record = nullptr;  // of Kind::record

    bool operator==(const Type&) const = default;
};

// How a record holds a field.
enum class Held : unsigned char {
    inside,   // by value
    apart,    // by pointer: a text, key-value list or record that the record owns, or null
    list,     // as a list of such items, or null
    entries,  // as the entries at the end of an access-control list
};

// What a field does to another one. The numbers are the dictionary's.
enum class Role : unsigned char {
    none = 0,
    added = 2,  // these three in deltas
    changed = 4,
    deleted = 8,
    counts = 16,
};

struct AttributeRow {
    unsigned short id;
    const char* name;
    unsigned short syntax;
    Role role;
    unsigned short target;  // the attribute that it does this to
};

inline constexpr int attribute_count = 0
#define ATTRIBUTE(...) +1
#include "configuration/model/attributes.def"
#undef ATTRIBUTE
    ;
extern const AttributeRow attributes[attribute_count];  // attribute 1 comes first

struct Field {
    const char* name;
    const char* wire_name;     // under which it travels
    unsigned short attribute;  // its number in the dictionary
    unsigned short offset;
    Held held;
    Type type;  // of the item, or of the list's elements

    const char* default_text = nullptr;
    unsigned short min_protocol = 0;   // the first that carries it
    unsigned short bare_protocol = 0;  // up to which a list of records travels as their first fields alone
    bool is_key = false;
    bool is_bare_key = false;
    bool is_secret = false;
    bool follows_break = false;
    bool is_always_named = false;

    // The marks of the model files.
    constexpr Field& key() { return is_key = true, *this; }
    // A key that alone, without a record around it, names the deleted elements of a list in a delta.
    constexpr Field& bare_key() { return is_key = is_bare_key = true, *this; }
    constexpr Field& preset(const char* text) { return default_text = text, *this; }
    constexpr Field& from(unsigned short protocol) { return min_protocol = protocol, *this; }
    constexpr Field& bare_until(unsigned short protocol) { return bare_protocol = protocol, *this; }
    // Travels under the name of its attribute, not under its own.
    constexpr Field& travels_as(const char* text) { return wire_name = text, *this; }
    // A password: encrypted above protocol 364 in the tagged form, and no difference between deltas.
    constexpr Field& secret() { return is_secret = true, *this; }
    // The text has a break before it.
    constexpr Field& after_break() { return follows_break = true, *this; }
    // The tagged form carries its name too, as if it had no attribute.
    constexpr Field& always_named() { return is_always_named = true, *this; }
};

enum class Family : unsigned char {
    object,
    delta,
    brief,
    structure,
    structure_delta,  // of the group part and of the agent part, numbered like those
};

struct Record {
    Family family;
    unsigned short id;  // within the family
    const char* name;   // in the dictionary; objects, deltas and briefs also travel under it
    unsigned size;
    std::span<const Field> fields;

    constexpr operator Type() const { return {Kind::record, this}; }  // of its items
};

// In bytes; 0 for texts and key-value lists, which have no fixed one.
constexpr std::size_t size_of(const Type& type) {
    switch (type.kind) {
        case Kind::integer:
            return sizeof(int);
        case Kind::signed_word:
        case Kind::word:
            return sizeof(long);
        case Kind::record:
            return type.record->size;
        default:
            return 0;
    }
}

// Every record's place in `records`.
enum RecordPlace {
#define RECORD(family, id, type, name) type##_place,
#include "configuration/model/records.def"
    record_count
};
extern const Record records[record_count];

const Record* find_record(Family family, int id);  // null for a number that names none

const Field* find_field(const Record& record, std::string_view name);  // in any letter case; null for none
std::string value_text(const Field& field, const void* record);  // "" when it is neither a number nor a text

template <class T>
inline constexpr int record_place = -1;
#define RECORD(family, id, type, name) \
    template <>                        \
    inline constexpr int record_place<type> = type##_place;
#include "configuration/model/records.def"

// The description of a C++ type: type_of<char> is a text, type_of<CfgHost> the record of a host.
template <class T>
constexpr Type make_type() {
    if constexpr (std::is_same_v<T, unsigned long>) {
        return {Kind::word};
    } else if constexpr (std::is_same_v<T, long>) {
        return {Kind::signed_word};
    } else if constexpr (std::is_same_v<T, char>) {
        return {Kind::text};
    } else if constexpr (std::is_same_v<T, kv_list>) {
        return {Kind::pairs};
    } else if constexpr (std::is_same_v<T, int> || std::is_enum_v<T>) {
        return {Kind::integer};
    } else {
        static_assert(record_place<T> >= 0, "no type of the configuration");
        return {Kind::record, &records[record_place<T>]};
    }
}
template <class T>
inline constexpr Type type_of = make_type<T>();

// Fields are read and written as bytes: an enumeration is not an int to the optimiser.
inline char* place_of(void* record, const Field& field) {
    return static_cast<char*>(record) + field.offset;
}
inline const char* place_of(const void* record, const Field& field) {
    return static_cast<const char*>(record) + field.offset;
}
template <class T>
T load(const void* place) {
    T value;
    std::memcpy(&value, place, sizeof value);
    return value;
}
template <class T>
void store(void* place, T value) {
    std::memcpy(place, &value, sizeof value);
}
// What a field holds by value or by pointer: a number, text, key-value list or record, or null.
inline const void* item_of(const void* record, const Field& field) {
    const char* const place = place_of(record, field);
    return field.held == Held::apart ? load<const void*>(place) : place;
}
// A field that is declared as T*.
template <class T>
T*& pointer_at(void* place) {
    return *static_cast<T**>(place);
}

}  // namespace quorvane
