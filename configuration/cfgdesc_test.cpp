/*
 * Compares pairs of version texts, including ones with missing numbers, doubled dots, letters or
 * no text.
 */
#include "configuration/cfgdesc.h"

#include <gtest/gtest.h>

namespace {

TEST(ProductVersion, ComparesNumberByNumber) {
    const struct {
        const char *a, *b;
        int result;
    } cases[] = {{"8.5.100.25", "8.5.100.25", 0},
                 {"8.10", "8.9", 1},
                 {"8..5", "8.5.0", 0},
                 {"8.5", "8.5.0.1", -1},
                 {"x.5", "0.5", 0},
                 {nullptr, "0.0", 0},
                 {".7", "7", 0}};
    for (const auto& each : cases)
        EXPECT_EQ(cfg_product_version(each.a).compare(cfg_product_version(each.b)), each.result) << each.b;
    // With 62 zeros the text has 64 characters, the most that is read; one more and even the 8 is
    // dropped.
    EXPECT_EQ(cfg_product_version(("8." + std::string(62, '0')).c_str()).major_version, 8);
    EXPECT_EQ(cfg_product_version(("8." + std::string(63, '0')).c_str()).major_version, 0);
}

}  // namespace
