#include "foundation/lists/xkvlist.h"

#include <gtest/gtest.h>

#include <cstring>

#include "foundation/lists/testing.h"

namespace {

XKVListOwner list_of(const char* text) {
    return XKVListOwner(XKVListFromString(text));
}
std::string text_of(const XKVListOwner& list) {
    return taken(XKVListToString(list.get()));
}

XKVListOwner one_of_each() {
    XKVListOwner list(XKVListCreate());
    XKVListAddString(list.get(), "string", "12abc");
    XKVListAddInt(list.get(), "int", -5);
    XKVListAddBinary(list.get(), "binary", "\x01\x02", 2);
    XKVListAddListPtr(list.get(), "list", list_of("a=1").release());
    XKVListAddEmpty(list.get(), "empty");
    XKVListAddUnicode(list.get(), "wide", L"\u20AC\U0001F600");
    XKVListAddLong(list.get(), "long", ~0ULL);
    XKVListAddFloat(list.get(), "float", 3.9);
    return list;
}

TEST(XKVList, GettersConvertWhatTheyAccept) {
    const XKVListOwner list = one_of_each();
    const struct {
        const char* key;
        const char* string;
        int int_result, int_value;
        ulong64_t long_value;
        double float_value;
        int binary_result, binary_length;
    } cases[] = {
        {"string", "12abc", 1, 12, 0, 0.0, -1, -1},
        {"int", nullptr, 1, -5, ulong64_t(-5), -5.0, 1, 4},
        {"binary", nullptr, -1, -1, 0, 0.0, 1, 2},
        {"list", nullptr, -1, -1, 0, 0.0, 1, -1},
        {"empty", "", 1, 0, 0, 0.0, 1, 0},
        {"wide", nullptr, 1, 0, 0, 0.0, 1, -1},
        {"long", nullptr, 1, -1, ~0ULL, 18446744073709551616.0, 1, 8},
        {"float", nullptr, 1, 3, 3, 3.9, 1, 8},
        {"absent", nullptr, 0, -1, 0, 0.0, 0, -1},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.key);
        int result, length;
        EXPECT_STREQ(XKVListGetStringValue(list.get(), expected.key, &result), expected.string);
        EXPECT_EQ(result, strcmp(expected.key, "absent") ? 1 : 0);
        EXPECT_EQ(XKVListGetIntValue(list.get(), expected.key, &result), expected.int_value);
        EXPECT_EQ(result, expected.int_result);
        EXPECT_EQ(XKVListGetLongValue(list.get(), expected.key), expected.long_value);
        EXPECT_EQ(XKVListGetFloatValue(list.get(), expected.key), expected.float_value);
        XKVListGetBinaryValue(list.get(), expected.key, &result, &length);
        EXPECT_EQ(result, expected.binary_result);
        EXPECT_EQ(length, expected.binary_length);
    }
    EXPECT_STREQ(XKVListGetUnicodeValue(list.get(), "wide"), L"\u20AC\xD83D\xDE00");
    EXPECT_EQ(XKVListGetIntValue(XKVListGetListValue(list.get(), "list"), "a"), 1);
    const void* number = XKVListGetBinaryValue(list.get(), "int", nullptr, nullptr);
    EXPECT_EQ(*static_cast<const int*>(number), -5);
}

TEST(XKVList, KeysAreTextsIntegersOrElements) {
    const XKVListOwner list = list_of("names=1,\"name id=5\"=2,name=3,7=4,\"a.b\"=5,\"7\"=6");
    EXPECT_EQ(XKVListIntValue(XKVListGetElem(list.get(), "name")), 2);
    EXPECT_EQ(XKVListIntValue(XKVListGetNextElem(list.get(), "name")), 3);
    EXPECT_EQ(XKVListIntValue(XKVListGetElem(list.get(), "a`.")), 5);
    EXPECT_EQ(XKVListGetElem(list.get(), "a"), nullptr);
    EXPECT_EQ(XKiVListGetIntValue(list.get(), 7), 4);
    EXPECT_EQ(XKVListGetIntValue(list.get(), "7"), 6);
}

TEST(XKVList, SearchesGoOnBehindTheCursor) {
    const XKVListOwner list = list_of("a=1,b=2,a=3");
    int result;
    for (int round = 0; round < 2; round++) {  // after the last match the search starts again
        EXPECT_EQ(XKVListIntValue(XKVListGetNextPair(list.get(), "a")), 1);
        EXPECT_EQ(XKVListIntValue(XKVListGetNextPair(list.get(), "a")), 3);
        EXPECT_EQ(XKVListGetNextPair(list.get(), "a", &result), nullptr);
        EXPECT_EQ(result, 0);
    }
    XKVListGetPair(list.get(), "b");
    XKVListDeletePair(list.get(), "b");  // the cursor steps back
    EXPECT_EQ(XKVListIntValue(XKVListNextPair(list.get())), 3);

    XKVListGetPacked(list.get(), XKVFormatPacked, nullptr);
    EXPECT_EQ(XKVListGetNextPair(list.get(), "a", &result), nullptr);
    EXPECT_EQ(result, -1);
    EXPECT_EQ(XKVListIntValue(XKVListGetPair(list.get(), "a")), 1);
    EXPECT_EQ(XKVListIntValue(XKVListGetNextPair(list.get(), "a")), 3);
}

TEST(XKVList, PairsBelongToOneList) {
    const XKVListOwner first = list_of("a=1,b=2");
    const XKVListOwner second = list_of("c=3");
    XKVPair* pair = XKVListGetPair(first.get(), "a");
    EXPECT_EQ(XKVListAddPair(second.get(), pair), 1);
    EXPECT_EQ(XKVListAddPairBefore(second.get(), XKVuPairInt("d", 300, 4), nullptr), 1);
    EXPECT_EQ(XKVListAddPairAfter(second.get(), XKiVPairString(5, "x"), XKVListGetPair(second.get(), "d")),
              1);
    EXPECT_EQ(text_of(first), R"(("a"=1,"b"=2))");
    EXPECT_EQ(text_of(second), R"(("d"@44=4,5="x","c"=3,"a"=1))");
    EXPECT_EQ(XKVPairFree(pair), 0);
    EXPECT_EQ(XKVListRemovePair(second.get(), pair), 0);
    EXPECT_EQ(XKVListAddPairBefore(second.get(), pair, pair), -1);

    EXPECT_EQ(XKVListReplaceString(first.get(), "a", "new"), 1);
    EXPECT_EQ(XKVListReplaceInt(first.get(), "absent", 1), 0);
    EXPECT_EQ(text_of(first), R"(("a"="new","b"=2))");
    EXPECT_EQ(XKVListDeletePair(first.get(), XKVListKey(XKVListGetPair(first.get(), "a"))), 1);
    EXPECT_EQ(text_of(first), R"(("b"=2))");
}

TEST(XKVList, UpdatesByMode) {
    const struct {
        int mode;
        const char* result;
    } cases[] = {
        {XKVUpdateMerge, R"(("a"=9,"s"=("y"=3),1="one","n"=0))"},
        {XKVUpdateMerge | XKVUpdateRecursive, R"(("a"=9,"s"=("x"=1,"y"=3),1="one","n"=0))"},
        {XKVUpdateExisting, R"(("a"=9,"s"=("y"=3),1="one"))"},
        {XKVUpdateAppend, R"(("a"=1,"s"=("x"=1,"y"=2),1=1,"a"=8,"a"=9,"s"=("y"=3),1="one","n"=0))"},
        {XKVUpdateDelete, "()"},
        {XKVUpdateDelete | XKVUpdateRecursive, R"(("s"=("x"=1)))"},
        {0x400, R"(("a"=1,"s"=("x"=1,"y"=2),1=1))"},
    };
    for (const auto& [mode, result] : cases) {
        const XKVListOwner list = list_of("a=1,s=(x=1,y=2),1=1");
        const XKVListOwner delta = list_of("a=8,a=9,s=(y=3),1=one,n=0");
        EXPECT_EQ(XKVListUpdate(list.get(), delta.get(), mode), 1);
        EXPECT_EQ(text_of(list), result) << mode;
    }
    const XKVListOwner list = list_of("a=1,b=2");
    EXPECT_EQ(XKVListUpdate(list.get(), list.get(), XKVUpdateAppend), 1);
    EXPECT_EQ(text_of(list), R"(("a"=1,"b"=2,"a"=1,"b"=2))");
    const XKVListOwner element = list_of("\"b x\"=1");
    XKVListUpdate(element.get(), list_of("b=2").get(), XKVUpdateByElement);
    EXPECT_EQ(text_of(element), R"(("b"=2))");
}

}  // namespace
