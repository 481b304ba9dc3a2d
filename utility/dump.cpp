#include "utility/dump.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"

using namespace quorvane;

namespace {

constexpr char password_mask[] = "********";

// What a whole object shows after its numbers and texts.
constexpr const char* application_parts[] = {"appServerDBIDs", "tenantDBIDs",        "userProperties",
                                             "options",        "flexibleProperties", "serverInfo"};
constexpr const char* host_parts[] = {"OSinfo#OStype", "OSinfo#OSversion", "address", "userProperties"};

// Written under the name that was asked for; all others have their own.
constexpr std::string_view named_as_asked[] = {"commandLineArguments", "startupType", "componentType",
                                               "ODWDBID"};

std::string line(const std::string& name, const std::string& value) {
    return name + '=' + value + '\n';
}

// A field in both forms: lines for standard output, and what its own file holds.
struct Output {
    std::string name, lines = "", content = "";

    void add(const std::string& member, const std::string& value) {
        lines += line(name + '#' + member, value);
        content += line(member, value);
    }
};

Output single(const std::string& name, const std::string& value) {
    return {name, line(name, value), value};
}

bool is_single(const Field& field) {
    return field.held != Held::list && field.type.kind != Kind::record && field.type.kind != Kind::pairs;
}

// ---- Records and lists of them

Output record_output(const Field& field, const void* record) {
    if (!record && field.type == type_of<ZuvIzaver>) return single(field.name, "");
    Output output{field.name};
    for (const Field& member : field.type.record->fields)
        output.add(member.name, record ? value_text(member, record) : "");
    output.content.pop_back();
    return output;
}

Output connections_output(const Field& field, const LIST* list) {
    constexpr size_t shown_members = 5;
    if (!list || !list->pNodeHead) return single(field.name, "");
    Output output{field.name};
    for (const NODE* node = list->pNodeHead; node; node = node->pNodeNext)
        for (const Field& member : field.type.record->fields.first(shown_members))
            output.add(member.name, value_text(member, node->pObject));
    return output;
}

Output dbids_output(const Field& field, const LIST* list) {
    std::string lines;
    for (const NODE* node = list ? list->pNodeHead : nullptr; node; node = node->pNodeNext)
        lines += line(field.name, std::to_string(*static_cast<const unsigned long*>(node->pObject)));
    return {field.name, lines, lines};
}

// ---- Options

std::string option_text(const TKVPair& option) {
    std::string text;
    switch (option.type) {
        case KVTypeString:
            return option._value._string_value;
        case KVTypeInt:
            return std::to_string(option._value._int_value);
        case KVTypeBinary:
            for (int i = 0; i < option.length; i++) {
                char byte[8];
                std::snprintf(byte, sizeof byte, "0x%2x ", option._value._binary_value[i]);
                text += byte;
            }
            [[fallthrough]];
        default:
            return text;
    }
}

void add_options(Output& output, const std::string& section, const TKVList& list) {
    for (const TKVPair* option = list.list; option; option = option->kv_next) {
        const std::string name = section + option->key;
        const TKVList* const inner = option->type == KVTypeList ? option->_value._list_value : nullptr;
        if (inner && inner->list)
            add_options(output, name + '#', *inner);
        else if (option->type != KVTypeUnicode)
            output.add(name, inner ? "" : option_text(*option));
    }
}

Output options_output(const std::string& name, const TKVList* list) {
    if (!list || !list->list) return {name, line(name, ""), line(name, "")};
    Output output{name};
    add_options(output, "", *list);
    return output;
}

// The option or section at the end of the path. What isn't there is empty; for wide texts there is no output.
EUtilResultCode find_option(const std::string& asked, const TKVList* list, std::string path, Output& output) {
    const size_t mark = path.find('#');
    const TKVPair* const option = list ? TKVListGetPair(list, path.substr(0, mark).c_str()) : nullptr;
    const bool is_section = option && option->type == KVTypeList;
    if (option && mark != path.npos) {
        if (!is_section) return urcListItemNotFound;
        return find_option(asked, option->_value._list_value, path.substr(mark + 1), output);
    }
    if (is_section)
        output = options_output(asked, option->_value._list_value);
    else if (!option || option->type != KVTypeUnicode)
        output = single(asked, option ? option_text(*option) : "");
    return urcSuccess;
}

// ---- Fields

EUtilResultCode describe(const Item& object, const std::string& asked, Output& output) {
    if (asked.ends_with('#')) return urcIncorrectCommandLineSyntax;
    const size_t mark = std::min(asked.find('#'), asked.size());
    const std::string name = asked.substr(0, mark), path = asked.substr(std::min(mark + 1, asked.size()));
    const Field* const field = find_field(*object.get_deleter().type.record, name);
    if (!field) return urcNoSuchField;

    if (is_single(*field)) {
        if (!path.empty()) return urcNoSuchField;
        const bool is_asked = std::count(std::begin(named_as_asked), std::end(named_as_asked), field->name);
        output = single(is_asked ? asked : field->name,
                        field->is_secret ? password_mask : value_text(*field, object.get()));
        return urcSuccess;
    }
    const void* const part = load<const void*>(place_of(object.get(), *field));
    if (field->type.kind == Kind::pairs) {
        const auto* options = static_cast<const TKVList*>(part);
        if (!path.empty())
            return name == field->name ? find_option(asked, options, path, output) : urcNoSuchField;
        output = options_output(field->name, options);
    } else if (field->held == Held::apart && !path.empty()) {
        const Field* const member = find_field(*field->type.record, path);
        if (!member) return urcNoSuchField;
        output = single(std::string(field->name) + '#' + member->name, part ? value_text(*member, part) : "");
    } else if (field->held == Held::apart) {
        output = record_output(*field, part);
    } else if (field->type == type_of<CfgConnInfo> && path.empty()) {
        output = connections_output(*field, static_cast<const LIST*>(part));
    } else if (field->type == type_of<unsigned long> && path.empty()) {
        output = dbids_output(*field, static_cast<const LIST*>(part));
    } else {
        return urcNoSuchField;
    }
    return urcSuccess;
}

std::vector<std::string> all_fields(const Record& record) {
    std::vector<std::string> names;
    for (const Field& field : record.fields)
        if (is_single(field)) names.push_back(field.name);
    std::reverse(names.begin(), names.end());
    if (record.id == CFGApplication)
        names.insert(names.end(), std::begin(application_parts), std::end(application_parts));
    else
        names.insert(names.end(), std::begin(host_parts), std::end(host_parts));
    return names;
}

// An object may hold passwords: nobody else can read them, whatever lay there under this name.
bool write_for_owner(const std::string& name, const std::string& content) {
    unlink(name.c_str());
    const int fd = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    std::FILE* const file = fd >= 0 ? fdopen(fd, "w") : nullptr;
    if (!file) return false;
    const bool is_written = std::fputs(content.c_str(), file) >= 0;
    return std::fclose(file) == 0 && is_written;
}

}  // namespace

EUtilResultCode print_object(const Operation& operation, const Item& object) {
    const Record& record = *object.get_deleter().type.record;
    const std::string dbid = value_text(record.fields.front(), object.get());
    if (!operation.is_separate)
        std::printf("host:%s#port:%s#type:%d#dbid:%s\n", operation.host.c_str(), operation.port.c_str(),
                    record.id, dbid.c_str());

    const auto print_field = [&](const Output& output) {
        if (output.name.empty()) return true;
        if (!operation.is_separate) return std::fputs(output.lines.c_str(), stdout) >= 0;
        std::string name = operation.host + '#' + operation.port + '#' + std::to_string(record.id) + '#' +
                           dbid + '#' + output.name + ".fld";
        std::replace(name.begin(), name.end(), '/', '_');
        return write_for_owner(name, output.content);
    };
    std::vector<std::string> names;
    for (const auto& [name, value] : operation.fields) names.push_back(name);
    EUtilResultCode result = urcSuccess;
    for (const std::string& name : names.empty() ? all_fields(record) : names) {
        Output output;
        EUtilResultCode failure = describe(object, name, output);
        if (!failure && !print_field(output)) failure = urcCantOpenOutputFile;
        if (!result) result = failure;
        if (failure == urcIncorrectCommandLineSyntax || failure == urcNoSuchField) break;
    }
    return result;
}
