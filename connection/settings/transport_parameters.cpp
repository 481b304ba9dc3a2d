#include "connection/settings/transport_parameters.h"

#include <algorithm>
#include <iterator>

#include "connection/properties.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/misspelling.h"
#include "foundation/text/names.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/safe.h"
#include "foundation/threads/told_once.h"

namespace quorvane {

bool TransportSwitch::is_on(XKVList* properties) const {
    const std::string_view value = conn_cfg_get_transport_option(properties, name, "");
    if (value.empty()) return by_default;
    enum { on, off };
    const int said = TKVListGetBooleanU(value.data());
    const bool counts = takes == words ? said == on || said == off : value == "1" || value == "0";
    const bool result = counts ? said == on : by_default;
    if (said != (result ? on : off)) tell_wrong_value(name, value, "1 or 0", otherwise);
    return result;
}

void tell_without_effect(const std::string& fault) {
    static auto& told = *new ToldOnce;  // static objects may still connect
    if (told.is_new(fault)) comlib_printf(4106, "%s\n", fault.c_str());
}

void tell_wrong_value(TransportParameter name, std::string_view value, const char* can_be,
                      const char* otherwise) {
    tell_without_effect("Option '" + std::string(name) + "' can't have the value '" + std::string(value) +
                        "', it can be " + can_be + "; " + otherwise + " where it stands");
}

// The same letters in another order or case, or one that is wrong. Too many short names are a letter apart.
static bool is_nearly(std::string_view key, std::string_view name) {
    constexpr size_t short_name = 4;
    const auto same = [](char a, char b) { return small_letter(a) == small_letter(b); };
    return std::is_permutation(key.begin(), key.end(), name.begin(), name.end(), same) ||
           (name.size() > short_name && is_misspelt(key, name));
}

void tell_unread_parameters(XKVList* properties) {
    // A copy: the program may be in the middle of a scan.
    const XKVListOwner section(XKVListDup(XKVListGetListValue(properties, "transport")));
    while (const XKVPair* pair = XKVListNextPair(section.get())) {
        const std::string key = XKVListKey(pair) ? XKVListKey(pair) : "";
        const auto& names = TransportParameter::names;
        if (std::find(std::begin(names), std::end(names), key) != std::end(names)) continue;
        const auto* meant = std::find_if(std::begin(names), std::end(names),
                                         [&](const char* name) { return is_nearly(key, name); });
        if (meant != std::end(names))
            tell_without_effect("Transport parameter '" + key + "' is unknown and has no effect; '" + *meant +
                                "' may be meant");
    }
}

}  // namespace quorvane
