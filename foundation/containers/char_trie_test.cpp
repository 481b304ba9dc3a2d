#include "foundation/containers/char_trie.h"

#include <gtest/gtest.h>

namespace {

// The number of the pattern that a key finds, 0 for none; the same before and after compaction.
int found(std::initializer_list<const char*> patterns, const char* key) {
    CGCharTrie<int> trie;
    int number = 0;
    for (const char* pattern : patterns) trie.add(pattern, ++number);
    const auto* before = trie.find(key);
    EXPECT_EQ(trie.compress(), 0);
    EXPECT_EQ(trie.find(std::string_view(key)), before);
    EXPECT_EQ(trie.add("late", 1), nullptr);
    return before ? before->Value : 0;
}

TEST(CharTrie, FindsByWildcards) {
    const struct {
        std::initializer_list<const char*> patterns;
        const char* key;
        int number;
    } cases[] = {
        {{}, "a", 0},
        {{"a?c", "abc"}, "abc", 2},
        {{"a?c", "abc"}, "axc", 1},
        {{"a?c", "abc"}, "ac", 0},
        {{"card*"}, "card", 0},
        {{"card*"}, "card1", 1},
        {{"card*"}, "cardNumber", 1},
        {{"*"}, "x", 1},
        {{"*"}, "", 0},
        {{"a*", "a*b"}, "axb", 2},
        {{"a*", "a*b"}, "axbc", 0},  // no way back from 'b'
        {{"a*b"}, "axyb", 1},
        {{"a*b"}, "axbyb", 0},
        {{"k?x*"}, "k?x*", 1},  // with both wildcards the rest is literal
        {{"k?x*"}, "kax1", 0},
        {{"k?x*", "k?y"}, "k?x*", 1},
        {{"k?x*", "k?y"}, "k?y", 2},
        {{"k?x*", "k"}, "k", 0},
        {{"ab", "a"}, "a", 2},
        {{"ab", "ab"}, "ab", 1},
    };
    for (const auto& [patterns, key, number] : cases)
        EXPECT_EQ(found(patterns, key), number)
            << key << " in " << (patterns.size() ? *patterns.begin() : "");
}

}  // namespace
