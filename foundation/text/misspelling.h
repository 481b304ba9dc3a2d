// Finds out what somebody meant to write.
#pragma once

#include <cstddef>
#include <string_view>

namespace quorvane {

// How many letters have to be changed, added or left out to make one text of the other; their case doesn't
// count.
size_t letters_apart(std::string_view one, std::string_view other);

// Whether a name is probably meant to be the other: it isn't that, but a letter or two are wrong.
bool is_misspelt(std::string_view name, std::string_view meant);

}  // namespace quorvane
