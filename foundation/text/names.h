// Names and words of the system are the same in any letter case. Only the letters of ASCII have one, whatever
// the locale: under a Turkish one the C library takes I for another letter than i.
#pragma once

#include <algorithm>
#include <compare>
#include <string_view>

namespace quorvane {

constexpr char small_letter(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
constexpr char capital_letter(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

// The value of a hexadecimal digit, -1 for any other character.
constexpr int hex_digit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    const char small = small_letter(c);
    return small >= 'a' && small <= 'f' ? small - 'a' + 10 : -1;
}

// -1, 0 or 1.
constexpr int compare_names(std::string_view one, std::string_view other) {
    const auto order = std::lexicographical_compare_three_way(
        one.begin(), one.end(), other.begin(), other.end(), [](char a, char b) {
            return static_cast<unsigned char>(small_letter(a)) <=> static_cast<unsigned char>(small_letter(b));
        });
    return (order > 0) - (order < 0);
}
constexpr bool same_name(std::string_view one, std::string_view other) {
    return one.size() == other.size() && compare_names(one, other) == 0;
}

}  // namespace quorvane
