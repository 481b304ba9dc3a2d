// Decides key by key how printed lists show a value, so that secrets stay out of logs. One filter is
// installed for all prints; it lives in the connection library, which offers it here.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/containers/char_trie.h"
#include "foundation/lists/kvlist.h"

enum KVListFilterType : int {
    KVFilterCopy = 0,
    KVFilterSkip = 2,
    KVFilterHide = 3,
    KVFilterTruncate = 4,
    KVFilterHideFirst = 5,
    KVFilterHideLast = 6,
    KVFilterUnhideFirst = 7,
    KVFilterUnhideLast = 8,
    KVFilterTag = 9,
};

struct _filterTypeAndParameters {
    int filt_type = KVFilterCopy;
    int filt_param1 = 0;            // N of the partial types, never negative
    std::string filt_char_param_1;  // the tags before and after the value
    std::string filt_char_param_2;

    _filterTypeAndParameters(int type = KVFilterCopy) : filt_type(type) {}

    bool hides_all() const {
        return filt_type == KVFilterSkip || filt_type == KVFilterHide || filt_type == KVFilterTruncate;
    }
    bool partial() const { return filt_type >= KVFilterHideFirst && filt_type <= KVFilterUnhideLast; }
    // What the partial types hide of a value's characters or bytes: from `first` on, before `second`.
    std::pair<size_t, size_t> hidden(size_t length) const;
    std::string starred(std::string value) const;
};
using KVListFilterWhithParameters = _filterTypeAndParameters;

class KVListFilter {
public:
    explicit KVListFilter(const char* name) : m_name(name ? name : "") {}

    int Init(const TKVList* options, const TKVList* data);  // once; 0 or a KVList... code
    int Find(const char* key) const;
    int Find(const char* key, int length) const;
    int Find(const char* key, _filterTypeAndParameters& setting) const;
    int Find(const char* key, int length, _filterTypeAndParameters& setting) const;
    void enableFiltering() { filteringEnablement = true; }
    void disableFiltering() { filteringEnablement = false; }
    bool isFilteringEnabled() const { return filteringEnablement; }

private:
    const _filterTypeAndParameters& find(std::string_view key) const;

    std::string m_name;
    _filterTypeAndParameters m_defaultFilterType;
    std::unique_ptr<CGCharTrie<_filterTypeAndParameters>> m_storage;
    bool filteringEnablement = true;
};

namespace quorvane {

// The place where the installed filter lives. Whoever prints holds the filter until the print has ended.
struct PrintFilterHome {
    std::shared_ptr<const KVListFilter> (*get)();
    int (*set)(const TKVList* options, const TKVList* data);  // 0, or 1000 when no filter could be loaded
};
void set_print_filter_home(const PrintFilterHome* home);       // none: there is no filter
std::shared_ptr<const KVListFilter> installed_print_filter();  // nothing: print everything

// What one print needs: the installed filter, alive until the print has ended.
class PrintRules {
public:
    PrintRules() : filter_(installed_print_filter()) {
        if (filter_ && !filter_->isFilteringEnabled()) filter_.reset();
    }
    bool any() const { return filter_ != nullptr; }
    _filterTypeAndParameters setting(std::string_view key) const {
        _filterTypeAndParameters setting;
        if (filter_) filter_->Find(key.data(), static_cast<int>(key.size()), setting);
        return setting;
    }
    // The value as a log may show it; nothing when not even the key may stand there.
    std::optional<std::string> shown(std::string_view key, std::string_view value) const;

private:
    std::shared_ptr<const KVListFilter> filter_;
};

}  // namespace quorvane

int TKVListSetPrintFilter(const TKVList* logFilter, const TKVList* logFilterData);
int TKVListGetPrintFilterType(const char* key, int length);
int TKVListGetPrintFilterWithParameters(const char* key, int length, _filterTypeAndParameters& setting);

// Filters of a caller's own.
using KVLIST_FILTER = void*;
int TKVListCreateFilter(const TKVList* options, const TKVList* data, const char* name, KVLIST_FILTER* filter);
int TKVListDeleteFilter(KVLIST_FILTER* filter);
int TKVListGetFilterType(KVLIST_FILTER filter, const char* key,
                         int length);  // length below 0: up to the zero
int TKVListUpdateFilter(KVLIST_FILTER filter, const TKVList* options, const TKVList* data);  // not supported
