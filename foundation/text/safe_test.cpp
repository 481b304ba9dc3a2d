#include "foundation/text/safe.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdlib>
#include <string>

namespace {

TEST(SafeText, NullSortsBeforeAnyText) {
    EXPECT_EQ(safe_strcmp(nullptr, nullptr), 0);
    EXPECT_EQ(safe_strcmp(nullptr, "a"), -1);
    EXPECT_EQ(safe_strcmp("", nullptr), 1);
    EXPECT_EQ(safe_stricmp("ABC", "abc"), 0);
    EXPECT_LT(safe_strcmp("ABC", "abc"), 0);
}

TEST(SafeText, CopyingToleratesNullAndItself) {
    char text[10] = "ab";
    EXPECT_STREQ(safe_strcat(text, text), "ab");
    EXPECT_STREQ(safe_strcat(text, nullptr), "ab");
    EXPECT_STREQ(safe_strncat(text, "cdef", 2), "abcd");
    EXPECT_STREQ(safe_strncpy(text, "xy", 2), "xycd");
    EXPECT_STREQ(safe_strcpy(text, nullptr), "");
    EXPECT_EQ(safe_strcpy(nullptr, "a"), nullptr);
    EXPECT_EQ(safe_memcpy(text, nullptr, 3), nullptr);
    char* copy = safe_strnnew("abc", 2);
    EXPECT_STREQ(copy, "ab");
    safe_delete(&copy);
    EXPECT_EQ(copy, nullptr);
    safe_delete(&copy);
}

TEST(SafeText, SearchingAndTrimming) {
    const char* text = "Version: 8.5";
    EXPECT_EQ(safe_stristr(text, "vErsion"), text);
    EXPECT_EQ(safe_stristr(text, "8.5"), text + 9);
    EXPECT_EQ(safe_stristr(text, "8.50"), nullptr);
    EXPECT_EQ(safe_stristr(text, ""), text);
    EXPECT_EQ(safe_stristr(nullptr, "a"), nullptr);
    const struct {
        const char *text, *trimmed;
    } known[] = {{"xxabxx", "ab"}, {"xxxx", ""}, {"axb", "axb"}, {"", ""}};
    for (const auto& [whole, expected] : known) {
        char* trimmed = safe_strtrim(whole, 'x');
        EXPECT_STREQ(trimmed, expected);
        free(trimmed);
    }
}

TEST(SafeText, NumbersToText) {
    char text[70] = "untouched";
    EXPECT_STREQ(safe_itoa(5, text, 17), "untouched");
    EXPECT_STREQ(safe_itoa(-10, text, 10), "-10");
    EXPECT_STREQ(safe_itoa(-10, text, 16), "fffffff6");
    EXPECT_STREQ(safe_itoa(INT_MIN, text, 10), "-2147483648");
    EXPECT_EQ(safe_ltoa(LONG_MIN, text, 10), std::to_string(LONG_MIN));
    EXPECT_STREQ(safe_ltoa(255, text, 2), "11111111");
    EXPECT_EQ(std::string(safe_ultoa(ULONG_MAX, text, 2)), std::string(sizeof(long) * 8, '1'));
    EXPECT_EQ(safe_bintohex("\x0A\xFF", 2, text), 2);
    EXPECT_STREQ(text, "0AFF");
    EXPECT_EQ(safe_bintohex(nullptr, 2, text), 0);
    EXPECT_STREQ(text, "");
}

TEST(SafeText, TextToNumbers) {
    EXPECT_EQ(safe_strtoll("  -12ab", 16), -0x12AB);
    EXPECT_EQ(safe_strtoll("  -12ab", 10), -12);
    EXPECT_EQ(safe_strtoll("+5", 10), 0);
    EXPECT_EQ(safe_strtoll("-9223372036854775808", 10), LLONG_MIN);
    EXPECT_EQ(safe_strtoull("18446744073709551615", 10), ULLONG_MAX);
    EXPECT_EQ(safe_strtoll(nullptr, 10), 0);
    EXPECT_EQ(safe_strtoul("0x1F", 16), 31u);
}

TEST(SafeText, Hexdump) {
    char* text = nullptr;
    size_t size = 0;
    FILE* stream = open_memstream(&text, &size);
    const int written = safe_hexdump(stream, "sixteen bytes...\n", 17);
    fclose(stream);
    EXPECT_EQ(written, static_cast<int>(size));
    std::string padding;
    for (int i = 0; i < 15; i++) padding += "00 ";
    EXPECT_EQ(std::string(text),
              "00000000   73 69 78 74 65 65 6e 20 62 79 74 65 73 2e 2e 2e   sixteen bytes...\n"
              "00000010   0a " +
                  padding + "  ." + std::string(15, ' ') + "\n");
    free(text);
    EXPECT_EQ(safe_hexdump(stdout, "", 0), -1);
}

TEST(SafeText, WordLists) {
    char** words = nullptr;
    str_parse2words("a..b", &words, '.');
    EXPECT_STREQ(words[0], "a");
    EXPECT_STREQ(words[1], "");
    EXPECT_STREQ(words[2], "b");
    testing::internal::CaptureStdout();
    str_dumpwords("title", words);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "title\nword 1 = 'a'\nword 2 = ''\nword 3 = 'b'\n");
    str_deletewords(&words);
    EXPECT_EQ(words, nullptr);
}

TEST(SafeText, VersionsComparePartByPartAsText) {
    const struct {
        const char *a, *b;
        int order;
    } known[] = {
        {"8.5", "8.5", 0}, {"8.5", "8.5.1", -1}, {"8.5.1", "8.5", 1},   {"8.5.100", "8.5.99", -1},
        {"10", "9", -1},   {"8", "8.", -1},      {nullptr, nullptr, 0}, {nullptr, "8", -1},
        {"8", nullptr, 1}, {"8.6", "8.5.1", 1},
    };
    for (const auto& [a, b, order] : known) EXPECT_EQ(cmp_versions(a, b), order) << a << " " << b;
}

TEST(SafeText, YesAndNoWords) {
    EXPECT_EQ(TKVListGetBooleanU(" YES "), 0);
    EXPECT_EQ(TKVListGetBooleanU("\x89\x88\x8F"), 0);
    EXPECT_EQ(TKVListGetBooleanU("Off"), 1);
    EXPECT_EQ(TKVListGetBooleanU("maybe"), -1);
    EXPECT_EQ(TKVListGetBooleanU(nullptr), -1);
}

}  // namespace
