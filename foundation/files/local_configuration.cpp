#include "foundation/files/local_configuration.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "foundation/files/configuration_text.h"
#include "foundation/files/whole_file.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/safe.h"

using namespace quorvane;

namespace {

using Options = std::list<ConfigurationOption>;
using FileName = std::optional<std::string>;  // nothing: the default file

ConfigurationText current;
FileName current_filename;
std::map<FileName, ConfigurationText> other_files;  // as they were left

// Where conf_get_next_option stands.
struct OptionWalk {
    ConfigurationSection* section = nullptr;
    Options::iterator position;  // none is the end
} walk;

FileName to_file_name(const char* name) {
    return name ? FileName(name) : FileName();
}
const char* text_of(const std::optional<std::string>& text) {
    return text ? text->c_str() : nullptr;
}

// Every replacement of the current sections goes through here, as it ends the walk.
void make_current(ConfigurationText text) {
    walk = {};
    current = std::move(text);
}

ConfigurationSection* find_section(const char* name) {
    for (ConfigurationSection& section : current.sections)
        if (name && section.name == name) return &section;
    return nullptr;
}

using NameCompare = int (*)(const char*, const char*);

Options::iterator find_option(ConfigurationSection& section, const char* name,
                              NameCompare compare = safe_strcmp) {
    return std::find_if(
        section.options.begin(), section.options.end(),
        [=](const ConfigurationOption& option) { return compare(option.name.c_str(), name) == 0; });
}

const char* find_value(const char* section_name, const char* name, NameCompare compare = safe_strcmp) {
    ConfigurationSection* section = find_section(section_name);
    if (!section) return nullptr;
    const auto option = find_option(*section, name, compare);
    return option != section->options.end() ? text_of(option->value) : nullptr;
}

void erase_option(ConfigurationSection& section, Options::iterator option) {
    if (walk.section == &section && walk.position == option) ++walk.position;
    section.options.erase(option);
}

int read_file(const char* file_name, ConfigurationText& into) {
    const char* home = getenv("PEMBREL_HOME");
    const std::string name = file_name ? file_name : std::string(home ? home : ".") + "/pembrel.conf";
    const std::optional<std::string> text = read_whole_file(name);
    if (!text) {
        comlib_printf(0, "read_config_from_file: can't open \"%s\"\n", name.c_str());
        return -1;
    }
    const int wrong = read_configuration(*text, into);
    if (wrong < 0) comlib_printf(0, "read_config_from_file: wrong format of file \"%s\"\n", name.c_str());
    if (wrong > 0) comlib_printf(0, "conf_read_file: syntax error(line %d)\n", wrong);
    return wrong == 0 ? 0 : -1;
}

}  // namespace

int conf_read_file(const char* file_name) {
    if (!current.sections.empty()) return 0;
    current_filename = to_file_name(file_name);
    ConfigurationText text;
    const int result = read_file(file_name, text);
    if (result == 0 || !text.sections.empty()) make_current(std::move(text));
    return result;
}

int conf_re_read_file(const char* file_name) {
    ConfigurationText text;
    if (read_file(file_name, text) != 0) return -1;
    make_current(std::move(text));
    return 0;
}

int conf_set_current_file(const char* file_name) {
    const FileName name = to_file_name(file_name);
    if (name == current_filename) return 1;
    if (!current.sections.empty()) other_files[current_filename] = std::move(current);
    current_filename = name;
    auto known = other_files.extract(name);
    make_current(known ? std::move(known.mapped()) : ConfigurationText());
    return known ? 0 : conf_read_file(file_name);
}

const char* conf_get_current_file() {
    return text_of(current_filename);
}
void conf_clear_all() {
    make_current({{}, current.closing_comment});
}

int conf_write_file(const char* file_name) {
    const std::string text = write_configuration(current);
    if (!file_name)
        return fwrite(text.data(), 1, text.size(), stdout) == text.size() && fflush(stdout) == 0 ? 0 : -1;
    const ReplaceResult result = replace_file(file_name, text);
    if (result == ReplaceResult::not_opened)
        comlib_printf(0, "conf_write_file: can't open file '%s'\n", file_name);
    if (result == ReplaceResult::not_written)
        comlib_printf(0, "conf_write_file: can't write file '%s'\n", file_name);
    return result == ReplaceResult::done ? 0 : -1;
}

void conf_print_options(FILE* stream) {
    const auto or_empty = [](const std::string& comment) {
        return comment.empty() ? "empty" : comment.c_str();
    };
    if (current.sections.empty()) comlib_fprintf(stream, "server_list is empty\n");
    for (const ConfigurationSection& section : current.sections) {
        comlib_fprintf(stream, "server-name: %s\n", section.name.c_str());
        comlib_fprintf(stream, "server-comment: %s\n", or_empty(section.comment));
        for (const ConfigurationOption& option : section.options) {
            comlib_fprintf(stream, "  option: %s,\t", option.name.c_str());
            comlib_fprintf(stream, "value %s\t", option.value ? option.value->c_str() : "unknown");
            comlib_fprintf(stream, "comment %s\n", or_empty(option.comment));
        }
        comlib_fprintf(stream, "\n");
    }
}

const char* conf_get_option(const char* section, const char* option) {
    return find_value(section, option);
}
int conf_is_server_exist(const char* section) {
    return find_section(section) != nullptr;
}

const char* conf_get_next_num_server(int index) {
    for (const ConfigurationSection& section : current.sections)
        if (index-- <= 0) return section.name.c_str();
    return nullptr;
}

const char* conf_get_next_server(const char* name) {
    const char* before = nullptr;
    for (const ConfigurationSection& section : current.sections) {
        if (name && section.name == name) break;
        before = section.name.c_str();
    }
    return before;
}

const char* conf_get_next_option(const char* section_name, const char* option) {
    if (!section_name && !option) return nullptr;
    if (section_name) {
        ConfigurationSection* section = find_section(section_name);
        if (section != walk.section) walk = {section, section ? section->options.end() : Options::iterator()};
    }
    if (!walk.section) return nullptr;
    const auto end = walk.section->options.end();
    if (!option)
        walk.position = walk.section->options.begin();
    else if (walk.position == end)
        walk.position = find_option(*walk.section, option);
    if (option && walk.position != end && walk.position->name == option) ++walk.position;
    return walk.position != end ? walk.position->name.c_str() : nullptr;
}

const char* conf_find_server_name(const char* home_location, const char* server_type) {
    if (!home_location || !server_type) return nullptr;
    for (ConfigurationSection& section : current.sections) {
        const auto has = [&section](const char* name, const char* value) {
            const auto option = find_option(section, name);
            return option != section.options.end() && option->value == value;
        };
        if (has("home-location", home_location) && has("server-type", server_type))
            return section.name.c_str();
    }
    return nullptr;
}

int conf_walk_server(const char* section_name, int (*callback)(const char* name, const char* value)) {
    const ConfigurationSection* section = find_section(section_name);
    if (!section) return 1;
    for (const ConfigurationOption& option : section->options)
        if (const int result = callback(option.name.c_str(), text_of(option.value))) return result;
    return 0;
}

XKVList* conf_to_xkvlist(const char* section_name) {
    const ConfigurationSection* section = find_section(section_name);
    if (!section) return nullptr;
    XKVList* list = XKVListCreate();
    for (const ConfigurationOption& option : section->options)
        XKVListAddString(list, option.name.c_str(), option.value.value_or("").c_str());
    return list;
}

void conf_set_option(const char* section_name, const char* name, const char* value) {
    if (!section_name || !name) return;
    for (const char* text : {section_name, name, value})
        if (text && strpbrk(text, "\r\n")) {
            comlib_printf(0, "conf_set_option: line break refused in option '%s' of section '%s'\n", name,
                          section_name);
            return;
        }
    ConfigurationSection* section = find_section(section_name);
    if (!section) section = &current.sections.emplace_back(ConfigurationSection{section_name, {}, {}});
    auto option = find_option(*section, name);
    if (option == section->options.end()) option = section->options.insert(option, {name, {}, {}});
    option->value = value ? std::optional<std::string>(value) : std::nullopt;
}

void conf_clear_option(const char* section_name, const char* name) {
    ConfigurationSection* section = find_section(section_name);
    if (!section || !name) return;
    const auto option = find_option(*section, name);
    if (option != section->options.end()) erase_option(*section, option);
}

const char* GetOption(const char* pszSection, const char* pszOption, const char* pszDefaultValue) {
    const char* value = find_value(pszSection, pszOption, safe_stricmp);
    return value ? value : pszDefaultValue;
}

const char* GetOptionEx(const char* pszSection, const char* pszOption, const char* pszAliasOption,
                        const char* pszDefaultValue) {
    return GetOption(pszSection, pszOption, GetOption(pszSection, pszAliasOption, pszDefaultValue));
}

void SetOption(const char* pszSection, const char* pszOption, const char* pszValue) {
    if (!pszValue || !*pszValue) return;
    ConfigurationSection* section = find_section(pszSection);
    const auto option = section ? find_option(*section, pszOption, safe_stricmp) : Options::iterator();
    const bool known = section && option != section->options.end();
    conf_set_option(pszSection, known ? option->name.c_str() : pszOption, pszValue);
}

void ClearOption(const char* pszSection, const char* pszOption) {
    ConfigurationSection* section = find_section(pszSection);
    if (!section) return;
    const auto option = find_option(*section, pszOption, safe_stricmp);
    if (option != section->options.end()) erase_option(*section, option);
}

void ClearSection(const char* server_name) {
    ConfigurationSection* section = find_section(server_name);
    while (section && !section->options.empty()) erase_option(*section, section->options.begin());
}
