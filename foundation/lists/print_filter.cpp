/*
 * Turns filter descriptions into settings per key and applies them to values about to be printed.
 * KVListFilter::Init decodes a default and the keys' own settings into a trie, and lookups fall
 * back to the default for keys without an entry. The installed filter is reached through a home
 * registered by pointer and is held by shared_ptr while in use; filters that callers create for
 * themselves are plain handles which they must delete.
 */
#include "foundation/lists/print_filter.h"

#include <algorithm>
#include <atomic>
#include <climits>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

using Setting = _filterTypeAndParameters;

constexpr std::pair<const char*, KVListFilterType> plain_types[] = {
    {"copy", KVFilterCopy}, {"hide", KVFilterHide}, {"truncate", KVFilterTruncate}, {"skip", KVFilterSkip}};
// The comma is part of the name, so that what follows it is the count: "hide-last,4".
constexpr std::pair<std::string_view, KVListFilterType> counted_types[] = {
    {"hide-first,", KVFilterHideFirst},
    {"hide-last,", KVFilterHideLast},
    {"unhide-first,", KVFilterUnhideFirst},
    {"unhide-last,", KVFilterUnhideLast}};

constexpr const char* default_prefix = "<#";
constexpr const char* default_postfix = "#>";

// An empty text counts as 0 and any character but a digit is refused. Large numbers stop at
// INT_MAX, so the count never turns negative, which hidden() needs when it casts to size_t.
bool read_count(std::string_view digits, int& count) {
    long long value = 0;
    for (const char c : digits) {
        if (c < '0' || c > '9') return false;
        value = std::min<long long>(value * 10 + (c - '0'), INT_MAX);
    }
    count = static_cast<int>(value);
    return true;
}

// An empty tag silently becomes the fallback, one that starts with a space does so with a message,
// and one longer than 16 characters is cut.
std::string read_tag(std::string_view text, const char* which, const char* fallback) {
    constexpr size_t longest = 16;
    if (text.empty()) return fallback;
    if (text[0] == ' ') {
        comlib_printf(
            0,
            "Incorrect format of %s tag: a tag should not begin with spacebars. Default tag '%s' will be "
            "used.\n",
            which, fallback);
        return fallback;
    }
    const std::string tag(text.substr(0, longest));
    if (text.size() > longest)
        comlib_printf(
            0,
            "Length of the configured %s tag exceeded the maximal value %d symbols and was truncated to "
            "\"%s\"\n",
            which, static_cast<int>(longest), tag.c_str());
    return tag;
}

// `text` is what follows "tag": nothing, or "(prefix,postfix)".
bool read_tags(std::string_view text, Setting& setting) {
    if (!text.empty() && text[0] != '(') return false;
    // Assigning a type replaces the whole setting and empties its tags and count, so it has to
    // come before the parameters are filled in.
    setting = KVFilterTag;
    setting.filt_char_param_1 = default_prefix;
    setting.filt_char_param_2 = default_postfix;
    const size_t comma = text.find(',');
    // Without a comma, or for "()", both default tags stand. Looking at text[1] is in range here,
    // since a comma was found behind the opening parenthesis.
    if (comma == text.npos || text[1] == ')') return true;
    setting.filt_char_param_1 = read_tag(text.substr(1, comma - 1), "prefix", default_prefix);
    // For "(<,>)" the comma is at 2 and the end at 4, which gives "<" and ">". Whatever follows
    // the parenthesis is ignored.
    const size_t end = text.find(')', comma);
    if (end == text.npos)
        comlib_printf(
            0,
            "Incorrect format of postfix tag: There isn't ')' symbol after tag. Default tag '%s' will be "
            "used.\n",
            default_postfix);
    else
        setting.filt_char_param_2 =
            read_tag(text.substr(comma + 1, end - comma - 1), "postfix", default_postfix);
    return true;
}

// False for a text that names no filter type; `setting` is then as it was.
bool decode(const char* text, Setting& setting) {
    if (!text) return false;
    for (const auto& [name, type] : plain_types)
        if (tstrcasecmp(text, name) == 0) return setting = type, true;
    const std::string_view value = text;
    for (const auto& [name, type] : counted_types) {
        int count;
        if (!value.starts_with(name)) continue;
        if (!read_count(value.substr(name.size()), count)) return false;
        setting = type;
        setting.filt_param1 = count;
        return true;
    }
    return value.starts_with("tag") && read_tags(value.substr(3), setting);
}

// Atomic, so that the home can be replaced while other threads print. Only the pointer is kept, so
// the home must outlive its use.
std::atomic<const PrintFilterHome*> print_filter_home = nullptr;

// The handle must come from TKVListCreateFilter, as nothing here can check what it points to.
const KVListFilter* filter_of(KVLIST_FILTER handle) {
    return static_cast<const KVListFilter*>(handle);
}

std::string_view counted(const char* key, int length) {
    return !key         ? std::string_view()
           : length < 0 ? std::string_view(key)
                        : std::string_view(key, size_t(length));
}

}  // namespace

std::pair<size_t, size_t> Setting::hidden(size_t length) const {
    // Limiting the count to the length keeps length - count from wrapping below zero. For 10
    // characters and a count of 4, the four types in the order below give 0 to 4, 6 to 10, 4 to 10
    // and 0 to 6.
    const size_t count = std::min(static_cast<size_t>(filt_param1), length);
    switch (filt_type) {
        case KVFilterHideFirst:
            return {0, count};
        case KVFilterHideLast:
            return {length - count, length};
        case KVFilterUnhideFirst:
            return {count, length};
        case KVFilterUnhideLast:
            return {0, length - count};
        default:
            return {0, 0};
    }
}

std::string Setting::starred(std::string value) const {
    const auto [from, to] = hidden(value.size());
    std::fill(value.begin() + from, value.begin() + to, '*');
    return value;
}

int KVListFilter::Init(const TKVList* options, const TKVList* data) {
    // The trie doubles as the mark that Init has run. It is made before the data is read, so a
    // filter whose data was bad cannot be initialised again either.
    if (m_storage) return KVListNotSupported;
    m_storage = std::make_unique<CGCharTrie<Setting>>();
    const char* name = m_name.c_str();

    const char* default_type = TKVListGetStringValue(options, "default-filter-type");
    if (default_type && !decode(default_type, m_defaultFilterType)) {
        comlib_printf(0, "%s: incorrect default filter type '%s'\n", name, default_type);
        // From here on a null default_type means that no usable default was given; the default
        // setting then remains a plain copy.
        default_type = nullptr;
    } else if (default_type && m_defaultFilterType.filt_type == KVFilterTag) {
        comlib_printf(0, "%s: default filter set at 'tag(%s,%s)' type\n", name,
                      m_defaultFilterType.filt_char_param_1.c_str(),
                      m_defaultFilterType.filt_char_param_2.c_str());
    } else if (default_type) {
        comlib_printf(0, "%s: default filter set at '%s' type\n", name, default_type);
    }

    const char* filtering = TKVListGetStringValue(options, "filtering");
    // Filtering is on unless told otherwise; a text that is neither "true" nor "false" leaves the
    // switch as it was.
    if (!filtering || tstrsafecmp(filtering, "true") == 0) {
        enableFiltering();
        comlib_printf(0, "%s: Filtering is enabled.\n", name);
    } else if (tstrsafecmp(filtering, "false") == 0) {
        disableFiltering();
        comlib_printf(0, "%s: Filtering is disabled.\n", name);
    }

    // A pair without a key ends the whole load, while one of the wrong type or with an unknown
    // filter type is only reported. Such a key gets no entry, so lookups give it the default.
    for (const TKVPair* pair = data ? data->list : nullptr; pair; pair = pair->kv_next) {
        if (!pair->key) {
            comlib_printf(0, "%s: filter data corrupted\n", name);
            return KVListBadData;
        }
        if (pair->type != KVTypeString) {
            comlib_printf(0, "%s: filter has incorrect node type %d\n", name, pair->type);
            continue;
        }
        const char* type = pair->_value._string_value;
        Setting setting;
        if (decode(type, setting)) {
            if (m_storage->add(pair->key, setting))
                comlib_printf(0, "%s: added key '%s' type '%s' (%d) into filter\n", name, pair->key, type,
                              setting.filt_type);
            else
                comlib_printf(0, "%s: cannot add key '%s' into filter\n", name, pair->key);
        } else if (default_type) {
            comlib_printf(
                0, "%s: incorrect filter type '%s' for key '%s'. The default filter '%s' will be used.\n",
                name, type, pair->key, default_type);
        } else {
            comlib_printf(0, "%s: incorrect filter type '%s' for key '%s'.\n", name, type, pair->key);
        }
    }
    m_storage->compress();
    return 0;
}

// The reference points into this filter and lasts no longer than it does; the public Find
// functions hand out a copy or just the type.
const Setting& KVListFilter::find(std::string_view key) const {
    const auto* found = m_storage ? m_storage->find(key) : nullptr;
    return found ? found->Value : m_defaultFilterType;
}

int KVListFilter::Find(const char* key) const {
    return find(counted(key, -1)).filt_type;
}
int KVListFilter::Find(const char* key, int length) const {
    return find(counted(key, length)).filt_type;
}
int KVListFilter::Find(const char* key, Setting& setting) const {
    return Find(key, -1, setting);
}
int KVListFilter::Find(const char* key, int length, Setting& setting) const {
    setting = find(counted(key, length));
    return setting.filt_type;
}

void quorvane::set_print_filter_home(const PrintFilterHome* home) {
    print_filter_home = home;
}

std::shared_ptr<const KVListFilter> quorvane::installed_print_filter() {
    const PrintFilterHome* home = print_filter_home;
    // The caller shares ownership, so a filter replaced meanwhile stays alive until the caller
    // lets go.
    return home ? home->get() : nullptr;
}

std::optional<std::string> PrintRules::shown(std::string_view key, std::string_view value) const {
    const Setting how = setting(key);
    switch (how.filt_type) {
        case KVFilterSkip:
            return std::nullopt;
        case KVFilterHide:
            // Four stars whatever the length, so that not even the length shows.
            return "****";
        case KVFilterTruncate:
            return "";
        default:
            // One expression serves the remaining types: tags are empty except for KVFilterTag,
            // and starred() changes nothing but the partial types. With "unhide-last,4" the value
            // 123456789 becomes *****6789.
            return how.filt_char_param_1 + how.starred(std::string(value)) + how.filt_char_param_2;
    }
}

int TKVListSetPrintFilter(const TKVList* logFilter, const TKVList* logFilterData) {
    const PrintFilterHome* home = print_filter_home;
    return home ? home->set(logFilter, logFilterData) : 1000;
}

int TKVListGetPrintFilterType(const char* key, int length) {
    Setting setting;
    return TKVListGetPrintFilterWithParameters(key, length, setting);
}

// Answers from the installed filter even if filtering is switched off, a switch that PrintRules
// heeds. Without a filter, `setting` is reset to a plain copy.
int TKVListGetPrintFilterWithParameters(const char* key, int length, Setting& setting) {
    const auto filter = installed_print_filter();
    if (filter) return filter->Find(key, length, setting);
    setting = KVFilterCopy;
    return KVFilterCopy;
}

int TKVListCreateFilter(const TKVList* options, const TKVList* data, const char* name,
                        KVLIST_FILTER* filter) {
    if (!filter) return KVListBadArgument;
    auto created = std::make_unique<KVListFilter>(name);
    // Every failure of Init is reported as bad data; the new filter is then freed and `*filter`
    // stays as it was.
    if (created->Init(options, data) != 0) return KVListBadData;
    *filter = created.release();
    return 0;
}

// Clears the caller's handle, so a second call with the same variable returns KVListBadArgument
// instead of freeing twice.
int TKVListDeleteFilter(KVLIST_FILTER* filter) {
    if (!filter || !*filter) return KVListBadArgument;
    delete filter_of(*filter);
    *filter = nullptr;
    return 0;
}

int TKVListGetFilterType(KVLIST_FILTER filter, const char* key, int length) {
    // Without a filter or a key the answer is to copy, as if nothing were filtered.
    return filter && key ? filter_of(filter)->Find(key, length) : KVFilterCopy;
}

int TKVListUpdateFilter(KVLIST_FILTER, const TKVList*, const TKVList*) {
    return KVListNotSupported;
}
