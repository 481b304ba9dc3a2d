/*
 * Looks for names in the hub's options that nobody reads but that resemble a known option, and
 * gives a sentence for each. The known names are collected once, by section, from the parts of the
 * server that read them. Each name found in a section is then compared with all of that section's
 * options: an exact match settles it, else the nearest one is suggested. Names that resemble
 * nothing are passed over in silence.
 */
#include "server/misspelt_options.h"

#include <cctype>
#include <cstdint>

#include "connection/options.h"
#include "database/server/options.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/misspelling.h"
#include "foundation/text/safe.h"
#include "logging/log_options.h"
#include "server/events.h"
#include "server/log_database/options.h"

using quorvane::is_misspelt;
using quorvane::letters_apart;
using quorvane::ThreadOptions;

namespace {

struct Section {
    const char* name;
    std::vector<std::string> options;          // that are read from it; some have a path
    // Whether case matters in a name must be decided as the reader does it, or a name that works
    // would be reported, or one that doesn't be missed.
    int (*compare)(const char*, const char*);  // as their reader does
};

template <class... Names>
std::vector<std::string> joined(const Names&... lists) {
    std::vector<std::string> all;
    (all.insert(all.end(), lists.begin(), lists.end()), ...);
    return all;
}

const std::vector<Section>& sections() {
    // Built at the first call and kept for good, so pointers to its strings stay valid.
    static const std::vector<Section> all = [] {
        std::vector<std::string> log = joined(log_option_names(), conn_option_names("log"));
        for (const auto& option : database_log_options) log.push_back(option.name);
        return std::vector<Section>{
            {"log", log, tstrcasecmp},
            {"common", joined(conn_option_names("common")), tstrcasecmp},
            {"messages", joined(log_database_option_names(), std::vector{debug_level_option}), safe_stricmp},
            {"TarnwickThread", ThreadOptions::names(), safe_stricmp}};
    }();
    return all;
}

// The option that a name is meant to be; null when it is one, or none of ours.
const std::string* meant_by(const std::string& name, const Section& section) {
    // A name without a path is held against the last part of an option: for "a/b" that is "b". An
    // option without a slash is taken whole, since npos + 1 is 0.
    const bool has_path = name.find('/') != name.npos;
    const std::string* nearest = nullptr;
    size_t least_apart = SIZE_MAX;
    for (const std::string& option : section.options) {
        // Ends the search even if something near was found already, because a name that is right
        // needs no suggestion.
        if (section.compare(name.c_str(), option.c_str()) == 0) return nullptr;
        const std::string form = has_path ? option : option.substr(option.rfind('/') + 1);
        const size_t apart = letters_apart(name, form);
        // A distance of 0 can remain after the comparison above, as when only the path is lacking.
        // Of options equally near, the first in the list wins.
        if ((apart == 0 || is_misspelt(name, form)) && apart < least_apart) {
            nearest = &option;
            least_apart = apart;
        }
    }
    return nearest;
}

}  // namespace

std::vector<std::string> misspelt_options(const TKVList* options) {
    std::vector<std::string> found;
    for (const Section& section : sections()) {
        const TKVPair* list = options ? TKVListGetPairIC(options, section.name) : nullptr;
        // A section that is absent, or has a single value in place of a list, contains no names to
        // check.
        if (!list || TKVListType(list) != KVTypeList) continue;
        // An empty name is skipped along with the signs, as its first character is the closing
        // zero. The cast is needed because isalpha is undefined for negative characters.
        for (const TKVPair* pair = TKVListListValue(list)->list; pair; pair = pair->kv_next) {
            // Many switch an option off by a sign before its name.
            if (!std::isalpha(static_cast<unsigned char>(pair->key[0]))) continue;
            if (const std::string* meant = meant_by(pair->key, section))
                found.push_back("Option '" + std::string(pair->key) + "' of section '" + section.name +
                                "' is unknown and has no effect; '" + *meant + "' may be meant");
        }
    }
    return found;
}
