#include "foundation/text/misspelling.h"

#include <gtest/gtest.h>

using namespace quorvane;

namespace {

TEST(Misspelling, CountsLetters) {
    const struct {
        const char *one, *other;
        size_t apart;
    } cases[] = {{"", "", 0},
                 {"", "abc", 3},
                 {"Verbose", "verbose", 0},
                 {"verbos", "verbose", 1},
                 {"db_storge", "db_storage", 1},
                 {"vebrose", "verbose", 2},
                 {"xverbose", "verbose", 1},
                 {"kitten", "sitting", 3}};
    for (const auto& [one, other, apart] : cases) {
        EXPECT_EQ(letters_apart(one, other), apart) << one << ' ' << other;
        EXPECT_EQ(letters_apart(other, one), apart) << other << ' ' << one;
    }
}

TEST(Misspelling, IsNoOtherWord) {
    EXPECT_TRUE(is_misspelt("vebrose", "verbose"));
    EXPECT_TRUE(is_misspelt("spol", "spool"));
    EXPECT_FALSE(is_misspelt("VERBOSE", "verbose"));
    EXPECT_FALSE(is_misspelt("frame", "trace")) << "another name, as far as we know";
    EXPECT_FALSE(is_misspelt("memory", "verbose"));
}

}  // namespace
