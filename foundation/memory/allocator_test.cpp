/*
 * Checks what the allocation, text and pool helpers return at their edges: empty, null and
 * negative input, and results that exactly fill a buffer. What changes the state of the whole
 * process, such as installing a handler or turning the pools off for good, happens inside a death
 * or exit check. googletest runs those in a child process, so the other tests never see the
 * change.
 */
#include "foundation/memory/allocator.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

TEST(Allocator, GivesABlockOrNothingAsPromised) {
    // Requests for no bytes still have to give a block, and each one is released with free().
    for (void* block : {tmalloc(0), tcalloc(0, 8), tmemdup("abc", 4), static_cast<void*>(tstrdup(""))}) {
        EXPECT_NE(block, nullptr);
        free(block);
    }
    EXPECT_EQ(tmemdup("x", 0), nullptr);
    EXPECT_EQ(tmemdup("x", -1), nullptr);
    EXPECT_EQ(tmemdup(nullptr, 5), nullptr);
    EXPECT_EQ(tstrdup(nullptr), nullptr);
}

TEST(AllocatorDeathTest, AsksTheHandlerUntilItGivesUp) {
    EXPECT_DEATH(tmalloc(-1), "^tmalloc: out of memory");
    EXPECT_DEATH(
        {
            tmalloc_set_exc_handler([](unsigned long, const char* function) {
                // A lambda without captures becomes the plain function pointer, so the count has
                // to be static. Calls 1 and 2 return 0 and cause another try, call 3 returns 1 and
                // ends it.
                static int calls = 0;
                fprintf(stderr, "%s %d;", function, ++calls);
                return calls == 3 ? 1 : 0;
            });
            tcalloc(-1, 4);
        },
        "^tcalloc 1;tcalloc 2;tcalloc 3;tcalloc: out of memory");
}

TEST(Text, ComparisonTakesNullsAndFoldsCaseAndDashes) {
    struct {
        const char *one, *other;
        // Only the signs are compared. "\xE9" against "e" demands unsigned bytes: 233 is above
        // 101, while as a signed char it would be -23.
        int exact, folded;
    } const cases[] = {
        {"Log_Level", "log-level", -1, 0}, {"abc", "abcd", -1, -1}, {"b", "A", 1, 1},    {"ab", "a", 1, 1},
        {nullptr, nullptr, 0, 0},          {nullptr, "", -1, -1},   {"", nullptr, 1, 1}, {"\xE9", "e", 1, 1},
    };
    auto sign = [](int n) { return (n > 0) - (n < 0); };
    for (const auto& c : cases) {
        EXPECT_EQ(sign(tstrsafecmp(c.one, c.other)), c.exact) << c.one;
        EXPECT_EQ(sign(tstrcasecmp(c.one, c.other)), c.folded) << c.one;
    }
}

TEST(Text, EscapesAndUnescapes) {
    // Five characters, of which the quote and the backslash are doubled: 5 + 2 = 7, which with the
    // closing zero fills `escaped`.
    const char text[] = "a\"b\\c";
    char escaped[8] = {}, plain[8] = {};
    EXPECT_EQ(tstrQlen(text, '"'), 7);
    EXPECT_EQ(tstpQcpy(escaped, text, '"'), escaped + 7);
    EXPECT_STREQ(escaped, "a\\\"b\\\\c");
    EXPECT_EQ(tstpQunmask(plain, escaped, escaped + 7), plain + 5);
    EXPECT_STREQ(plain, text);
    EXPECT_EQ(tstpQunmask(plain, "ab\\", nullptr), plain + 2);  // nothing to unmask: stops at the end
}

TEST(Text, CopiesAndMeasures) {
    char copy[4];
    EXPECT_STREQ(tstrncpy(copy, "abcdef", 3), "abc");
    EXPECT_EQ(tstrncpy(copy, "abc", -1), nullptr);
    EXPECT_EQ(tstrlen_itoa(-120, 10), 4);
    EXPECT_EQ(tstrlen_itoa(0, 10), 1);
    EXPECT_EQ(tstrlen_itoa(255, 16), 2);
    // "-2147483648" has 11 characters, and its positive counterpart does not fit an int.
    EXPECT_EQ(tstrlen_itoa(INT32_MIN, 10), 11);
}

TEST(MemoryPool, GivesBlocksWhetherSwitchedOnOrNot) {
    EXPECT_EQ(GSafeMemoryPool(3, 10, false).block_size(), 8u);
    for (const int flag : {1, 0}) {
        EXPECT_EQ(tmemory_pool_enable(flag), flag);
        for (tmemory_pool* pool :
             {GetKVPairPool(), GetKVListPool(), GetAttributesPool(), GetMessagesPool()}) {
            void* block = tmemory_pool_alloc(pool);
            // Fills the block to its full advertised size, so that a shorter one can show as heap
            // damage.
            memset(block, 1, pool->block_size());
            tmemory_pool_free(pool, block);
        }
    }
    EXPECT_EQ(tmemory_pool_alloc(nullptr), nullptr);
}

TEST(MemoryPoolDeathTest, OffForGoodStaysOff) {
    EXPECT_EXIT(exit(tmemory_pool_enable(-1) == -1 && tmemory_pool_enable(1) == -1 ? 0 : 1),
                testing::ExitedWithCode(0), "");
}

}  // namespace
