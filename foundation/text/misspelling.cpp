#include "foundation/text/misspelling.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "foundation/text/names.h"

namespace quorvane {

size_t letters_apart(std::string_view one, std::string_view other) {
    const auto same = [](char a, char b) { return small_letter(a) == small_letter(b); };
    // From what is read of `one` to each beginning of `other`.
    std::vector<size_t> apart(other.size() + 1);
    std::iota(apart.begin(), apart.end(), size_t{0});
    for (const char letter : one) {
        size_t without_both = apart[0]++;
        for (size_t i = 0; i < other.size(); i++) {
            const size_t changed = without_both + !same(letter, other[i]);
            without_both = apart[i + 1];
            apart[i + 1] = std::min({changed, apart[i] + 1, apart[i + 1] + 1});
        }
    }
    return apart.back();
}

bool is_misspelt(std::string_view name, std::string_view meant) {
    constexpr size_t short_name = 5;  // of these, too many others are two letters away
    const size_t apart = letters_apart(name, meant);
    return apart > 0 && apart <= (meant.size() > short_name ? 2 : 1);
}

}  // namespace quorvane
