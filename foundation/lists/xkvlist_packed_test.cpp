#include <gtest/gtest.h>

#include <climits>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/testing.h"
#include "foundation/lists/xkvlist.h"

namespace {

XKVListOwner list_of(const char* text) {
    return XKVListOwner(XKVListFromString(text));
}
std::string text_of(const XKVListOwner& list) {
    return taken(XKVListToString(list.get()));
}
XKVListOwner received(const std::string& from, int form) {
    return XKVListOwner(XKVListFromBuffer(from.data(), int(from.size()), form));
}
std::string packed(const XKVListOwner& list, int form) {
    int length = 0;
    const void* data = XKVListGetPacked(list.get(), form, &length);
    return data ? std::string(static_cast<const char*>(data), length) : "(none)";
}

TEST(PackedXKVList, OwnLayout) {
    const struct {
        const char* text;
        const char* bytes;
    } cases[] = {
        {"()", "C5 60 ED"},
        {R"(("a"=5))", "C5 60 01 81 61 00 85 ED"},
        {R"((7@2="x"))", "C5 60 90 02 87 81 78 00 ED"},
        {R"((126=126,127=127))", "C5 60 11 FE FE 11 00 FF 00 FF ED"},
        {R"((300=16384))", "C5 60 11 02 AC 01 00 80 ED"},
        {R"((0=268435456))", "C5 60 11 80 01 00 00 00 80 ED"},
        {R"((0=[2]0AFF))", "C5 60 12 80 82 0A FF ED"},
        {R"((0=,1=L"\20AC"))", "C5 60 10 80 80 00 15 81 82 20 AC ED"},
        {R"((0=0x0102030405060708))", "C5 60 16 80 01 02 03 04 05 06 07 08 ED"},
        {R"((0=2.5))", "C5 60 17 80 83 32 2E 35 00 ED"},
        {R"((0=("a"=5)))", "C5 60 13 80 88 C5 60 01 81 61 00 85 ED ED"},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_EQ(packed(list_of(text), XKVFormatPacked), bytes(expected)) << text;
        if (std::string(text) != R"((0=,1=L"\20AC"))") {  // which reads back as an empty text
            EXPECT_EQ(text_of(received(bytes(expected), XKVFormatXKVList)), text);
        }
    }
    const XKVListOwner numbers(XKVListCreate());
    XKVListAddInt(numbers.get(), "", INT_MIN);
    XKVListAddInt(numbers.get(), "", -1);
    XKVListAddFloat(numbers.get(), "", -1.234567890123457e+300);
    const std::string before = text_of(numbers);
    const std::string wire = packed(numbers, XKVFormatPacked);
    EXPECT_EQ(wire.substr(2, 15), bytes("01 80 00 FF 08 00 00 00 80 01 80 00 FF 81 07"));
    EXPECT_EQ(text_of(received(wire, XKVFormatPacked)), before);
}

TEST(PackedXKVList, NestedLengthTakesTheWidthThatTheRoomAllows) {
    char buffer[1000];
    const XKVListOwner list = list_of("(0=(a=5))");
    const int length = XKVListPackToBuffer(list.get(), XKVFormatPacked, buffer, sizeof buffer);
    const std::string wire(buffer, length);
    EXPECT_EQ(wire, bytes("C5 60 13 80 00 88 C5 60 01 81 61 00 85 ED ED"));
    EXPECT_EQ(text_of(received(wire, XKVFormatPacked)), R"((0=("a"=5)))");
    EXPECT_EQ(XKVListPackToBuffer(list.get(), XKVFormatPacked, buffer, 13), -1);
    EXPECT_EQ(XKVListPackedSize(list.get(), XKVFormatPacked), 3 + 2 + 8 + 5);
}

TEST(PackedXKVList, KVListLayout) {
    const char* text = R"(("s"="xy","i"=7,"b"=[1]FF,"l"=("a"=1),"u"=L"\20AC","e"=""))";
    const std::string wire = packed(list_of(text), XKVFormatKVList);
    EXPECT_EQ(text_of(received(wire, XKVFormatKVList)), text);
    int length;
    const KVListOwner plain(TKVListUnpack(wire.data(), int(wire.size())));
    EXPECT_EQ(taken(TKVListPack(plain.get(), &length), int(wire.size())), wire);

    const std::string long_text = "(\"k\"=\"" + std::string(70000, 'x') + "\")";
    EXPECT_EQ(packed(list_of(long_text.c_str()), XKVFormatKVList).substr(0, 4), bytes("00 00 00 01"));
    EXPECT_EQ(text_of(received(packed(list_of(long_text.c_str()), XKVFormatKVList), XKVFormatKVList)),
              long_text);

    for (const char* no_place : {"a=0x10", "a=2.5", "a", "1=x", "\"a\"@2=x", "a=(b=0x10)"}) {
        const XKVListOwner list = list_of(no_place);
        const std::string before = text_of(list);
        EXPECT_EQ(XKVListPackedSize(list.get(), XKVFormatKVList), -1) << no_place;
        EXPECT_EQ(packed(list, XKVFormatKVList), "(none)");
        EXPECT_EQ(text_of(list), before);
    }
}

TEST(PackedXKVList, UnreadableListsStayAsTheyAre) {
    const struct {
        int form;
        const char* bytes;
        const char* text;
    } cases[] = {
        {XKVFormatXKVList, "C5 60", "()"},
        {XKVFormatXKVList, "C5 60 ED 01 02", "()"},
        {XKVFormatXKVList, "C5 61 ED", "**Corrupted**"},
        {XKVFormatXKVList, "C5", "**Corrupted**"},
        {XKVFormatXKVList, "C5 60 01 81 61 01 85 ED", "**Corrupted**"},     // no zero behind the key
        {XKVFormatXKVList, "C5 60 02 81 61 00 FF 85 ED", "**Corrupted**"},  // a length below zero
        {XKVFormatXKVList, "C5 60 01 81 61 00 05", "**Corrupted**"},        // the number goes on
        {XKVFormatXKVList, "C5 60 08 81 61 00 ED", "**Corrupted**"},
        {XKVFormatXKVList, "C5 60 21 81 61 00 ED", "**Corrupted**"},
        {XKVFormatXKVList, "C5 60 13 80 82 C5 61 ED",
         "**Corrupted**"},  // only the inner one, but the text needs it
        {XKVFormatKVList, "00 09 00 01 00 00 00 00 00", R"((""=""))"},
        {XKVFormatKVList, "00 08 00 01 00 00 00 00 00", "**Corrupted**"},
        {XKVFormatKVList, "00 0A 00 01 00 00 00 00 00 00", "**Corrupted**"},
        {XKVFormatKVList, "00 09 00 02 00 00 00 00 00", "**Corrupted**"},
        {XKVFormatKVList, "00 0A 00 01 01 00 00 00 01 00", "**Corrupted**"},
        {XKVFormatKVList, "00 09 00 01 05 00 00 00 00", "**Corrupted**"},
    };
    for (const auto& [form, from, text] : cases)
        EXPECT_EQ(text_of(received(bytes(from), form)), text) << from;

    const std::string damaged = bytes("C5 61 ED");
    EXPECT_EQ(received(damaged, XKVFormatPacked | XKVFormatUnpackNow), nullptr);
    const XKVListOwner list = received(damaged, XKVFormatPacked);
    int result;
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(XKVListGetPair(list.get(), "a", &result), nullptr);
        EXPECT_EQ(result, -1);
    }
    EXPECT_EQ(XKVListAddInt(list.get(), "a", 1), -1);
    EXPECT_EQ(XKVListGetNumOfPairs(list.get()), -1);
    EXPECT_EQ(packed(list, XKVFormatPacked), damaged);
    EXPECT_EQ(XKVListDeleteAll(list.get()), 1);
    EXPECT_EQ(XKVListIsEmpty(list.get()), 1);
    EXPECT_EQ(XKVListAddInt(list.get(), "a", 1), 1);
}

TEST(PackedXKVList, NestingHasALimit) {
    std::string text = "()";
    for (int i = 1; i < max_list_depth; i++) text = "(\"l\"=" + text + ")";
    for (const int form : {XKVFormatXKVList, XKVFormatKVList}) {
        std::string wire = packed(list_of(text.c_str()), form);
        EXPECT_EQ(text_of(received(wire, form)), text);
        const XKVListOwner deeper(XKVListCreate());
        XKVListAddListPtr(deeper.get(), "l", received(wire, form).release());
        EXPECT_EQ(text_of(received(packed(deeper, form), form)), "**Corrupted**");
    }
}

TEST(PackedXKVList, CopiesIntoAnyForm) {
    const XKVListOwner list = list_of("a=1,l=(b=x)");
    EXPECT_EQ(XKVListGetNumOfPairs(XKVListOwner(XKVListCreateEx(XKVFormatPacked, -1)).get()), 0);
    EXPECT_EQ(XKVListIsEmpty(XKVListOwner(XKVListCreateEx(XKVFormatKVList, -1)).get()), 0);
    EXPECT_EQ(XKVListCreateEx(0x123, -1), nullptr);
    for (const int from : {XKVFormatUnpacked, XKVFormatXKVList, XKVFormatKVList})
        for (const int to : {XKVFormatUnpacked, XKVFormatXKVList, XKVFormatKVList}) {
            const XKVListOwner copy(XKVListDupEx(XKVListOwner(XKVListDupEx(list.get(), from)).get(), to));
            EXPECT_EQ(text_of(copy), R"(("a"=1,"l"=("b"="x")))");
        }
    EXPECT_EQ(XKVListDupEx(list_of("a=2.5").get(), XKVFormatKVList), nullptr);
}

}  // namespace
