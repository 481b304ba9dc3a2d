/*
 * Turns lines of a path and a value into an object, and an object into such lines, guided by the
 * Record that describes its fields. ObjectText::set takes the path apart step by step: set_field
 * finds the field and hands the rest to itself for a nested record, to set_element for a list or
 * to set_pair for a TKVList, until a value is stored. lines_of walks the fields the other way
 * through add_fields, in an order in which set can take the lines again. The setters return an
 * empty string for success, else the reason.
 */
#include "standins/configuration_service/objects.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <climits>
#include <cstring>
#include <system_error>
#include <vector>

#include "configuration/items/cfgcomp.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

namespace {

// "a#b" gives a and leaves "b"; without a mark the whole path is taken, and the min keeps
// remove_prefix from going past its end. "a##b" leaves "#b", whose next step is empty.
std::string_view take_step(std::string_view& path, char mark = '#') {
    const std::string_view step = path.substr(0, path.find(mark));
    path.remove_prefix(std::min(step.size() + 1, path.size()));
    return step;
}

std::string quoted(std::string_view text) {
    return "\"" + std::string(text) + "\"";
}

std::string names_of(const Record& record, bool only_keys = false) {
    std::string names;
    for (const Field& field : record.fields)
        if (field.is_key || !only_keys) names += (names.empty() ? "" : ", ") + std::string(field.name);
    return names;
}

constexpr char repeated[] = "this has a value already";

std::string not_a_value(std::string_view text) {
    return quoted(text) + " is no number, or out of range";
}

// A number or text. False for what is none, or too large.
bool store_value(Type type, char* place, std::string_view text) {
    // The field owns its text, so the former one, perhaps a default from make_record, is deleted
    // first.
    if (type.kind == Kind::text) {
        char*& held = pointer_at<char>(place);
        StringDelete(held);
        held = StringCreate(std::string(text).c_str());
        return true;
    }
    // from_chars takes no blanks and no plus sign, and `end` must reach the end of the text, so
    // neither "5x" nor an empty text is a number.
    long long number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return false;
    switch (type.kind) {
        case Kind::integer:
            store(place, static_cast<int>(number));
            return number >= INT_MIN && number <= INT_MAX;
        case Kind::signed_word:
            store(place, static_cast<long>(number));
            return number >= LONG_MIN && number <= LONG_MAX;
        default:
            store(place, static_cast<unsigned long>(number));
            return number >= -1 && number <= UINT_MAX;  // -1 is every bit of a mask
    }
}

void* make_record(const Record& record) {
    void* item = new_record(record);
    for (const Field& field : record.fields)
        if (field.default_text) store_value(field.type, place_of(item, field), field.default_text);
    return item;
}

// From the object to its own DBID, which groups have in their common part.
std::string key_path(const Record& record) {
    // Goes down through first fields until one is no record, so it counts on the DBID being first:
    // a group gives "groupInfo#DBID", a folder "DBID".
    const Field& first = record.fields.front();
    const std::string name = first.name;
    return first.type.record ? name + "#" + key_path(*first.type.record) : name;
}

bool same_value(const Field& field, const void* a, const void* b) {
    const char *one = place_of(a, field), *other = place_of(b, field);
    // A field held apart is a pointer, so the texts are compared; the pointers would differ even
    // for equal texts.
    if (field.held == Held::apart) return compare_texts(load<char*>(one), load<char*>(other)) == 0;
    return std::memcmp(one, other, size_of(field.type)) == 0;
}

// The element whose keys begin with these values, made when there is none. Null for values that are no keys.
void* element_of(LIST* list, const Record& record, std::string_view keys) {
    // `wanted` is the pattern for the search and, if that finds nothing, the new element. The Item
    // frees it on the other ways out; release gives it to the list.
    Item wanted = own(record, make_record(record));
    std::vector<const Field*> given;
    for (const Field& field : record.fields) {
        if (keys.empty()) break;
        if (!field.is_key) continue;
        if (!store_value(field.type, place_of(wanted.get(), field), take_step(keys, ','))) return nullptr;
        given.push_back(&field);
    }
    // Fewer values than keys are enough: where objectDBID and objectType are the keys, "5" finds
    // the first element with objectDBID 5. More values than keys leave a rest and are refused.
    if (given.empty() || !keys.empty()) return nullptr;
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext)
        if (std::all_of(given.begin(), given.end(),
                        [&](const Field* field) { return same_value(*field, node->pObject, wanted.get()); }))
            return node->pObject;
    return ListAddTail(list, wanted.release())->pObject;
}

std::string set_pair(TKVList* list, std::string_view path, std::string_view value) {
    const std::string key(take_step(path));
    if (key.empty()) return "an empty step in the path";
    TKVPair* pair = TKVListGetPair(list, key.c_str());
    // The last step is the key, and a section of that name is in its way too. The steps before it
    // are sections, made below when they are new.
    if (path.empty()) {
        if (pair) return repeated;
        TKVListAddString(list, key.c_str(), std::string(value).c_str());
        return "";
    }
    if (!pair) {
        TKVListInsertList(list, key.c_str(), TKVListCreate());
        pair = TKVListGetPair(list, key.c_str());
    }
    if (pair->type != KVTypeList) return quoted(key) + " has a value, so it is no section";
    return set_pair(pair->_value._list_value, path, value);
}

// ---- The way back

using Lines = std::vector<std::pair<std::string, std::string>>;

// store_value takes no number above UINT_MAX, but makes every bit of -1, so a word with all its
// bits set must be written that way to be read again.
std::string plain_text(const Field& field, const void* record) {
    const bool is_every_bit =
        field.type.kind == Kind::word && load<unsigned long>(place_of(record, field)) == ULONG_MAX;
    return is_every_bit ? "-1" : value_text(field, record);
}

void add_pairs(Lines& lines, const std::string& path, const TKVList* list) {
    for (const TKVPair* pair = list->list; pair; pair = pair->kv_next) {
        // A key that has the mark itself can't be said: the empty step tells.
        const std::string name = path + (std::strchr(pair->key, '#') ? "##" : "#") + pair->key;
        if (pair->type == KVTypeList)
            add_pairs(lines, name, pair->_value._list_value);
        else if (pair->type == KVTypeInt)
            lines.emplace_back(name, std::to_string(pair->_value._int_value));
        else
            lines.emplace_back(name, std::string(pair->_value._string_value, pair->length));
    }
}

// Declared ahead because add_fields and add_elements call each other, for records in lists and
// lists in records.
void add_fields(Lines& lines, const std::string& prefix, const Record& record, const void* item,
                bool is_element = false);

void add_elements(Lines& lines, const std::string& path, Type type, const LIST* list) {
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) {
        if (!type.record) {
            // plain_text needs a Field; this makeshift one has the type and, being zeroed, leads
            // to the start of the number.
            Field number{};
            number.type = type;
            lines.emplace_back(path, plain_text(number, node->pObject));
            continue;
        }
        std::string keys;
        for (const Field& field : type.record->fields)
            if (field.is_key) keys += (keys.empty() ? "" : ",") + plain_text(field, node->pObject);
        // This line alone makes the element when it is read, so one without other fields, as
        // "portInfos#other=", isn't lost.
        lines.emplace_back(path + '#' + keys, "");
        add_fields(lines, path + '#' + keys + '#', *type.record, node->pObject, true);
    }
}

// The keys of an element are in its path.
void add_fields(Lines& lines, const std::string& prefix, const Record& record, const void* item,
                bool is_element) {
    for (const Field& field : record.fields) {
        if (is_element && field.is_key) continue;
        const std::string path = prefix + field.name;
        const char* const place = place_of(item, field);
        const void* const held = field.held == Held::inside ? place : load<const void*>(place);
        // A null pointer gives no line, while a list, record or TKVList that is there but gave
        // none gets "path=" below, from which set makes it again.
        if (!held) continue;
        const size_t before = lines.size();
        if (field.held == Held::list)
            add_elements(lines, path, field.type, static_cast<const LIST*>(held));
        else if (field.type.kind == Kind::record)
            add_fields(lines, path + '#', *field.type.record, held);
        else if (field.type.kind == Kind::pairs)
            add_pairs(lines, path, static_cast<const TKVList*>(held));
        else
            lines.emplace_back(path, plain_text(field, item));
        if (lines.size() == before) lines.emplace_back(path, "");  // there, but empty
    }
}

}  // namespace

// The DBID goes in through set like a line of the file, so a later line for it counts as repeated.
ObjectText::ObjectText(const Record& record, unsigned long dbid) : object_(own(record, make_record(record))) {
    set(key_path(record), std::to_string(dbid));
}

std::string ObjectText::set(std::string_view path, std::string_view value) {
    // Control characters separate the values on their way to a client.
    if (std::any_of(value.begin(), value.end(), [](unsigned char c) { return std::iscntrl(c); }))
        return "a control character in the value";
    path_ = path;
    return set_field(*object_.get_deleter().type.record, object_.get(), path, value);
}

std::string ObjectText::set_field(const Record& record, void* item, std::string_view path,
                                  std::string_view value) {
    const std::string_view name = take_step(path);
    const Field* field = find_field(record, name);
    if (!field) return "no field " + quoted(name) + " here, but " + names_of(record);
    const Type type = field->type;
    char* place = place_of(item, *field);

    if (field->held == Held::list) return set_element(*field, pointer_at<LIST>(place), path, value);
    if (type.kind == Kind::record) {
        void* nested = place;
        if (field->held == Held::apart) {
            // Taken by reference, so that a record made on first use is stored in the object and
            // later paths go on in it.
            void*& held = pointer_at<void>(place);
            if (!held) held = make_record(*type.record);
            nested = held;
        }
        if (!path.empty()) return set_field(*type.record, nested, path, value);
        return value.empty() ? "" : "the path must go on, with " + names_of(*type.record);
    }
    if (type.kind == Kind::pairs) {
        TKVList*& list = pointer_at<TKVList>(place);
        if (!list) list = TKVListCreate();
        if (path.empty()) return value.empty() ? "" : "the path must go on, with a section and a key";
        return set_pair(list, path, value);
    }
    if (!path.empty()) return "the path must end at " + quoted(name);
    // Just numbers and texts get here, which have one value. Lists, records and pairs have
    // returned above, as their names may begin many lines.
    if (is_repeated()) return repeated;
    return store_value(type, place, value) ? "" : not_a_value(value);
}

std::string ObjectText::set_element(const Field& field, LIST*& list, std::string_view path,
                                    std::string_view value) {
    if (!list) list = ListCreate();
    // The list is there by now, so "tenantDBIDs=" makes an empty one.
    if (path.empty() && value.empty()) return "";
    if (!field.type.record) {  // numbers: objects have no plain lists of texts
        if (!path.empty()) return "the path must end at " + quoted(field.name);
        // The Item owns the number until the list takes it, so it is freed when the value can't be
        // read.
        Item number(alloc_item(field.type, nullptr, {true, false}), {field.type});
        if (!store_value(field.type, static_cast<char*>(number.get()), value)) return not_a_value(value);
        ListAddTail(list, number.release());
        return "";
    }
    const std::string_view keys = take_step(path);
    void* element = keys.empty() ? nullptr : element_of(list, *field.type.record, keys);
    if (!element)
        return "the path must go on with the key of an element: " + names_of(*field.type.record, true);
    if (!path.empty()) return set_field(*field.type.record, element, path, value);
    return value.empty() ? "" : "the path must go on, with " + names_of(*field.type.record);
}

// Gives null texts their default, in nested records and the elements of lists too. Numbers stay as
// they are, and a record or list that is null isn't made.
void fill_in_defaults(const Record& record, void* item) {
    for (const Field& field : record.fields) {
        char* const place = place_of(item, field);
        void* const held = field.held == Held::inside ? place : load<void*>(place);
        if (!held && field.type.kind == Kind::text && field.default_text)
            store_value(field.type, place, field.default_text);
        if (!held || !field.type.record) continue;
        if (field.held != Held::list) {
            fill_in_defaults(*field.type.record, held);
            continue;
        }
        for (PNODE node = static_cast<LIST*>(held)->pNodeHead; node; node = node->pNodeNext)
            fill_in_defaults(*field.type.record, node->pObject);
    }
}

std::vector<std::pair<std::string, std::string>> lines_of(const Record& record, const void* item) {
    Lines lines;
    add_fields(lines, "", record, item);
    // The constructor of ObjectText sets the DBID, so a line for it here would be refused as a
    // second value.
    std::erase_if(lines, [key = key_path(record)](const auto& line) { return line.first == key; });
    return lines;
}

// Fields of the record itself come before those of nested records; lists are passed over. Nothing
// means that no field found this way has the attribute, while an absent record gives "": the
// search goes through it with a null item, since the Record alone tells which fields there are.
std::optional<std::string> field_text(const Record& record, const void* item, int attribute) {
    for (const Field& field : record.fields)
        if (field.attribute == attribute) return item ? value_text(field, item) : "";
    for (const Field& field : record.fields) {
        if (!field.type.record || field.held == Held::list) continue;
        const char* place = item ? place_of(item, field) : nullptr;
        const void* nested = place && field.held == Held::apart ? load<const void*>(place) : place;
        if (std::optional<std::string> text = field_text(*field.type.record, nested, attribute)) return text;
    }
    return {};
}
