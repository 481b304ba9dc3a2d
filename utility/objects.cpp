#include "utility/objects.h"

#include <algorithm>

#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"
#include "foundation/text/safe.h"
#include "utility/dump.h"

using namespace quorvane;

namespace {

int object_type(const Operation& operation) {  // 0: one that we don't know
    return operation.type == "9" ? CFGApplication : operation.type == "10" ? CFGHost : 0;
}

}  // namespace

// ---- Dump

namespace {

EUtilResultCode make_filter(const Operation& operation, TKVList* filter) {
    if (const int dbid = to_number(operation.dbid)) TKVListAddInt(filter, "dbid", dbid);
    for (const auto& [key, value] : operation.filter) {
        if (key == "port" || key == "name")
            TKVListAddString(filter, key.c_str(), value.c_str());
        else if (is_number(value))
            TKVListAddInt(filter, key.c_str(), to_number(value));
        else
            return urcInvalidFilterValue;
    }
    return urcSuccess;
}

// Kestrin finds names as they are written, so all others are looked at here.
EUtilResultCode read_by_name(const Session& session, int type, TKVList* filter, const std::string& name,
                             std::vector<Item>& objects) {
    const KVListOwner with_name(TKVListDup(filter));
    TKVListAddString(with_name.get(), "name", name.c_str());
    const EUtilResultCode result = session.read(type, with_name.get(), objects);
    if (result != urcObjectNotFound) return result;
    if (const EUtilResultCode failure = session.read(type, filter, objects)) return failure;
    const Field& field = *find_field(*find_record(Family::object, type), "name");
    std::erase_if(objects, [&](const Item& object) {
        return safe_stricmp(value_text(field, object.get()).c_str(), name.c_str()) != 0;
    });
    return objects.empty() ? urcObjectNotFound : objects.size() > 1 ? urcDuplicateMatch : urcSuccess;
}

}  // namespace

EUtilResultCode dump_objects(const Session& session, const Operation& operation) {
    const int type = object_type(operation);
    if (!type) return urcUnsupportedObject;
    const KVListOwner filter(TKVListCreate());
    if (const EUtilResultCode failure = make_filter(operation, filter.get())) return failure;
    std::vector<Item> objects;
    EUtilResultCode result =
        operation.any_case_name ? read_by_name(session, type, filter.get(), *operation.any_case_name, objects)
                                : session.read(type, filter.get(), objects);
    for (size_t i = 0; i < objects.size() && !result; i++) result = print_object(operation, objects[i]);
    return result;
}

// ---- Update

namespace {

enum class Value { number, text, plain_text };  // the last stays in the encoding of the command line

constexpr struct {
    int type;
    std::string_view name;
    Value value;
} changeable[] = {
    {CFGApplication, "state", Value::number},
    {CFGApplication, "autoRestart", Value::number},
    {CFGApplication, "workDirectory", Value::text},
    {CFGApplication, "commandLine", Value::text},
    {CFGApplication, "commandLineArguments", Value::text},
    {CFGApplication, "version", Value::plain_text},
    {CFGHost, "SVKPort", Value::plain_text},
};

constexpr struct {
    int type;
    const char* name;
    std::string_view field;
} changeable_lists[] = {
    {CFGApplication, "options", "options"},      {CFGApplication, "userProperties", "userProperties"},
    {CFGApplication, "annex", "userProperties"}, {CFGHost, "userProperties", "userProperties"},
    {CFGHost, "annex", "userProperties"},
};

// The section at the end of the path, made where it is missing. Null when a key on the way has a value.
TKVList* open_section(TKVList* list, std::string_view path) {
    while (!path.empty()) {
        const std::string name(path.substr(0, path.find('#')));
        path.remove_prefix(std::min(name.size() + 1, path.size()));
        if (name.empty()) continue;
        const TKVPair* section = TKVListGetPairIC(list, name.c_str());
        if (!section) {
            TKVListInsertList(list, name.c_str(), TKVListCreate());
            section = TKVListGetPair(list, name.c_str());
        }
        if (section->type != KVTypeList) return nullptr;
        list = section->_value._list_value;
    }
    return list;
}

// Whoever reads an option takes the first that fits in any letter case, so the new value replaces all of
// them.
EUtilResultCode set_option(TKVList* list, std::string_view sections, const std::string& key,
                           const std::string& value) {
    TKVList* const section = open_section(list, sections);
    if (!section) return urcConflictingPairs;
    const TKVPair* stored = TKVListGetPairIC(section, key.c_str());
    const std::string name = stored ? stored->key : key;
    for (; stored; stored = TKVListGetPairIC(section, key.c_str())) {
        if (stored->type == KVTypeList) return urcConflictingPairs;
        TKVListDeletePair(section, std::string(stored->key).c_str());
    }
    TKVListAddString(section, name.c_str(), value.c_str());
    return urcSuccess;
}

// Scripts change lists that not every object has. A name that none has is misspelt.
bool is_list_of_any(const std::string& name) {
    const auto has_list = [&](int type) {
        const Field* const field = find_field(*find_record(Family::object, type), name);
        return field && field->type.kind == Kind::pairs;
    };
    return has_list(CFGApplication) || has_list(CFGHost);
}

// LIST#SECTION#KEY, with any number of sections.
EUtilResultCode change_option(const Item& object, const std::string& path, const std::string& value) {
    const size_t first = path.find('#'), last = path.rfind('#');
    if (first == last || last + 1 == path.size()) return urcUnsupportedField;
    const Record& record = *object.get_deleter().type.record;
    const std::string name = path.substr(0, first);
    for (const auto& each : changeable_lists) {
        if (each.type != record.id || safe_stricmp(each.name, name.c_str()) != 0) continue;
        auto*& list = pointer_at<TKVList>(place_of(object.get(), *find_field(record, each.field)));
        if (!list) list = TKVListCreate();
        return set_option(list, std::string_view(path).substr(first + 1, last - first - 1),
                          path.substr(last + 1), value);
    }
    return is_list_of_any(name) ? urcSuccess : urcUnsupportedField;
}

EUtilResultCode change_field(const Session& session, const Item& object, const std::string& name,
                             const std::string& value) {
    const std::optional<std::string> encoded_name = session.encode(name), encoded = session.encode(value);
    if (!encoded_name || !encoded) return urcIncorrectCommandLineSyntax;
    const Record& record = *object.get_deleter().type.record;
    const Field* const field = find_field(record, name);
    for (const auto& each : changeable) {
        if (!field || each.type != record.id || each.name != field->name) continue;
        char* const place = place_of(object.get(), *field);
        if (each.value != Value::number) {
            const std::string& text = each.value == Value::text ? *encoded : value;
            StringReplace(&pointer_at<char>(place), text.c_str());
            return urcSuccess;
        }
        if (!is_number(value)) return urcValueOutOfRange;
        store(place, to_number(value));
        return urcSuccess;
    }
    return change_option(object, *encoded_name, *encoded);
}

}  // namespace

EUtilResultCode update_object(const Session& session, const Operation& operation) {
    const int type = object_type(operation);
    if (!type) return urcUnsupportedObject;
    const KVListOwner filter(TKVListCreate());
    TKVListAddInt(filter.get(), "dbid", to_number(operation.dbid));
    std::vector<Item> found;
    if (const EUtilResultCode failure = session.read(type, filter.get(), found)) return failure;
    const Item& before = found.front();
    const Item after = own(*before.get_deleter().type.record, ConfCopyObject(type, before.get(), 0));
    for (const auto& [name, value] : operation.fields)
        if (const EUtilResultCode failure = change_field(session, after, name, value)) return failure;

    void* delta = nullptr;
    const int difference = ConfDiffObject(type, before.get(), after.get(), &delta);
    const Item owned = own(*find_record(Family::delta, type), delta);
    if (difference < 0) return urcCantMakeDiffObject;
    return difference ? session.change(type, delta) : urcSuccess;
}
