/*
 * Checks how grown_range() rounds, grows by at least one and stops at its limit.
 */
#include "server/log_database/tables/record_ids.h"

#include <gtest/gtest.h>

namespace {

TEST(RangeIds, ARangeThatWasTooSmallIsFollowedByALargerOne) {
    const struct {
        // 10 percent of 9 is 0, raised to 1.
        int size, percent, next;
    } cases[] = {{2500, 10, 2750}, {9, 10, 10}, {1, 1, 2}, {1, 0, 1}, {9900, 200, 10'000}};
    for (const auto& [size, percent, next] : cases) EXPECT_EQ(grown_range(size, percent), next) << size;
}

}  // namespace
