// What the texts of lists share.
#pragma once

#include <cstdio>
#include <string>

#include "foundation/lists/xkvlist.h"

namespace quorvane {

// Up to 63 characters by printf's rules.
template <class... Values>
std::string formatted(const char* format, Values... values) {
    char text[64];
    std::snprintf(text, sizeof text, format, values...);
    return text;
}

std::string kvlist_text(const TKVList* list);  // as TKVListToString
std::string xkvlist_text(XKVList* list);       // as XKVListToString

}  // namespace quorvane
