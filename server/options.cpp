#include "server/options.h"

#include <cctype>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "connection/options.h"
#include "database/server/options.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/misspelling.h"
#include "foundation/text/safe.h"
#include "logging/log_options.h"
#include "server/log_database.h"
#include "server/messages_options.h"

using quorvane::is_misspelt;
using quorvane::letters_apart;
using quorvane::Option;
using quorvane::ThreadOptions;

namespace {

std::vector<Option> joined(std::initializer_list<std::vector<Option>> tables) {
    std::vector<Option> all;
    for (const auto& table : tables) all.insert(all.end(), table.begin(), table.end());
    return all;
}

std::vector<Option> options_of(const auto& rows) {
    std::vector<Option> all;
    for (const auto& row : rows) all.push_back(row.option);
    return all;
}

// The option that a name is meant to be; null when it is one, or none of ours.
const char* meant_by(const std::string& name, const OptionSection& section) {
    const bool has_path = name.find('/') != name.npos;
    const char* nearest = nullptr;
    size_t least_apart = SIZE_MAX;
    for (const Option& option : section.options) {
        if (section.compare(name.c_str(), option.name) == 0) return nullptr;
        const std::string_view path = option.name;
        const std::string_view form = has_path ? path : path.substr(path.rfind('/') + 1);
        const size_t apart = letters_apart(name, form);
        if ((apart == 0 || is_misspelt(name, form)) && apart < least_apart) {
            nearest = option.name;
            least_apart = apart;
        }
    }
    return nearest;
}

}  // namespace

const std::vector<OptionSection>& option_sections() {
    static const std::vector<OptionSection> all = {
        {"log", joined({quorvane::all_log_options(), conn_options("log"), options_of(database_log_options)}),
         tstrcasecmp},
        {"common", conn_options("common"), tstrcasecmp},
        {"messages", options_of(MessagesOptions::rows), safe_stricmp},
        {"TarnwickThread", ThreadOptions::rows(), safe_stricmp}};
    return all;
}

std::vector<std::string> misspelt_options(const TKVList* options) {
    std::vector<std::string> found;
    for (const OptionSection& section : option_sections()) {
        const TKVPair* list = options ? TKVListGetPairIC(options, section.name) : nullptr;
        if (!list || TKVListType(list) != KVTypeList) continue;
        for (const TKVPair* pair = TKVListListValue(list)->list; pair; pair = pair->kv_next) {
            // Many switch an option off by a sign before its name.
            if (!std::isalpha(static_cast<unsigned char>(pair->key[0]))) continue;
            if (const char* meant = meant_by(pair->key, section))
                found.push_back("Option '" + std::string(pair->key) + "' of section '" + section.name +
                                "' is unknown and has no effect; '" + meant + "' may be meant");
        }
    }
    return found;
}
