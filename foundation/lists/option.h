// What is known of an option of an application, whoever reads it: the row that stands for it in a table. Some
// tables say beside it where its value goes.
#pragma once

#include <climits>

namespace quorvane {

struct Option {
    const char* name = nullptr;                  // in its section, with its path if it has one
    const char* form = nullptr;                  // what it takes, as people are told
    const char* by_default = nullptr;            // null: it depends
    long lowest = LONG_MIN, highest = LONG_MAX;  // of a number
};

inline constexpr char on_or_off[] = "on or off", a_number[] = "a number";

}  // namespace quorvane
