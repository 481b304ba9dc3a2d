#include "foundation/text/heap_strings.h"

#include <gtest/gtest.h>

#include <climits>
#include <string>
#include <thread>

namespace {

TEST(HeapStrings, ReplaceKeepsAnEqualText) {
    char* text = nullptr;
    EXPECT_STREQ(StringReplace(&text, "abc"), "abc");
    char* before = text;
    EXPECT_EQ(StringReplace(&text, std::string("abc").c_str()), before);
    EXPECT_STREQ(StringReplace(&text, text + 1), "bc");
    EXPECT_STREQ(StringCat(&text, "d"), "bcd");
    EXPECT_STREQ(StringCat(&text, nullptr), "bcd");
    EXPECT_EQ(StringReplace(&text, nullptr), nullptr);
    EXPECT_STREQ(StringCat(&text, nullptr), "");
    StringDelete(text);
    EXPECT_EQ(StringICompare(nullptr, nullptr), -1);
    EXPECT_EQ(StringICompare("AB", "ab"), 0);
}

TEST(HeapStrings, CutATextInPlace) {
    char address[] = "host:port:80";
    EXPECT_STREQ(StringSplit(address, ':'), "80");
    EXPECT_STREQ(address, "host:port");
    EXPECT_EQ(StringSplit(address, '/'), address);

    char list[] = ",,a,,b", *next = nullptr;
    EXPECT_STREQ(StringToken(list, ",", &next), "a");
    EXPECT_STREQ(StringToken(nullptr, ",", &next), "b");
    EXPECT_EQ(StringToken(nullptr, ",", &next), nullptr);

    char padded[] = " \ta b \t ";
    EXPECT_STREQ(StringTrimBoth(padded), "a b");
    char blanks[] = "  ";
    EXPECT_STREQ(StringTrimBoth(blanks), "");
}

TEST(HeapStrings, Numbers) {
    const struct {
        int a, b, quotient;
    } known[] = {{7, 2, 4}, {4, 3, 1}, {5, 3, 2}, {7, 0, -1}, {-7, 2, -3}, {INT_MAX, 1, INT_MAX}};
    for (const auto& [a, b, quotient] : known) EXPECT_EQ(DivideInts(a, b), quotient) << a << "/" << b;
    EXPECT_STREQ(My_itoas(INT_MIN), "-2147483648");
    EXPECT_STREQ(My_itoa(0), "0");
    EXPECT_EQ(My_ltoa(ULONG_MAX), std::to_string(ULONG_MAX));
}

TEST(HeapStrings, DateAndTime) {
    std::thread([] {
        EXPECT_STREQ(GetDateTimeString(0), "");
        const std::string noon = GetDateTimeString(1766750400);
        EXPECT_EQ(noon.size(), std::string("[12/26/25 12:00:00]").size());
        EXPECT_EQ(noon, GetDateTimeString(1766750400));
        EXPECT_STRNE(GetDateTimeString(1766750401), noon.c_str());
    }).join();
}

}  // namespace
