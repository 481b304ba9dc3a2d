/*
 * Pins down the text form of both kinds of list by comparing text with text. The two helpers read
 * a text into a list and write that list out again, one through TKVList and one through XKVList.
 * The cases cover exact output, what odd or broken input turns into, and how deep lists may nest.
 */
#include <gtest/gtest.h>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/testing.h"
#include "foundation/lists/xkvlist.h"

namespace {

std::string reread(const char* text) {
    return taken(TKVListToString(KVListOwner(TKVListFromString(text)).get()));
}
std::string reread_extended(const char* text) {
    return taken(XKVListToString(XKVListOwner(XKVListFromString(text)).get()));
}

TEST(ListText, WritesExactlyAndReadsBack) {
    KVListOwner list(TKVListCreate());
    KVListOwner nested(TKVListCreate());
    TKVListAddInt(nested.get(), "x", 1);
    TKVListAddString(list.get(), "a \"key\"", "quote\" and \\");
    TKVListAddInt(list.get(), "i", 5);
    TKVListAddBinary(list.get(), "b", "\x0A\xFF", 2);
    TKVListAddList(list.get(), "l", nested.get());
    TKVListAddUnicode(list.get(), "u", L"\u00E9\u20AC\"");
    const std::string text = taken(TKVListToString(list.get()));
    // A binary value carries its byte count in brackets before its digits. In a wide text U+00E9
    // comes out as the one byte E9, while U+20AC and the quote become a backslash and four
    // hexadecimal digits.
    EXPECT_EQ(text,
              "(\"a \\\"key\\\"\"=\"quote\\\" and \\\\\",\"i\"=5,\"b\"=[2]0AFF,\"l\"=(\"x\"=1),"
              "\"u\"=L\"\xE9\\20AC\\0022\")");
    EXPECT_EQ(reread(text.c_str()), text);
    EXPECT_EQ(reread_extended(text.c_str()), text);
    // This does not read back as a missing list: the table below turns the same text into a list
    // with the key NULL.
    EXPECT_EQ(taken(TKVListToString(nullptr)), "NULL");
}

TEST(ListText, ReadsWhatItCan) {
    // Integer keys set the two results apart: (1=2) is dropped from a plain list and kept in an
    // extended one.
    const struct {
        const char* text;
        const char* plain;
        const char* extended;
    } cases[] = {
        {nullptr, "()", "()"},
        {"", "()", "()"},
        {"NULL", R"(("NULL"=""))", R"(("NULL"=))"},
        {"(a=1,b=x,c=(d=2))", R"(("a"=1,"b"="x","c"=("d"=2)))", R"(("a"=1,"b"="x","c"=("d"=2)))"},
        {"a=1)b=2", R"(("a"=1))", R"(("a"=1))"},
        {"a=-5", R"(("a"="-5"))", R"(("a"="-5"))"},
        {"(1=2)", "()", "(1=2)"},
        {"a=(1=2,x=3),b=4", R"(("a"=(),"b"=4))", R"(("a"=(1=2,"x"=3),"b"=4))"},
        {"a=([1]00=2,x=(3),y=5),b=4", R"(("a"=(),"b"=4))", R"(("a"=(),"b"=4))"},
        {"a=[4]AB", R"(("a"=[4]AB000000))", R"(("a"=[4]AB000000))"},
        {"a=[3]0A0B1,b=1", R"(("a"=[3]0A0B10,"b"=1))", R"(("a"=[3]0A0B10,"b"=1))"},
        {"a=[2000000000]AB,b=[-3]AB", R"(("a"=[0],"b"=[0]))", R"(("a"=[0],"b"=[0]))"},
        {"a='x\"\\'y',b=L'z\\00e9q",
         R"(("a"="x\"'y","b"=L"z)"
         "\xE9"
         R"(q"))",
         R"(("a"="x\"'y","b"=L"z)"
         "\xE9"
         R"(q"))"},
        {"a='open", R"(("a"="open"))", R"(("a"="open"))"},
        {" a @ 2 = b c , 3@1=0x1F", R"((" a @ 2 "=" b c "))", R"(("a @ 2"="b c",3@1=0x000000000000001F))"},
        {"\"a\" @ 2 = 3.0, b=1e+20, c=0x11112222333344445",
         R"(("a"=" @ 2 ",""=" 3.0","b"=1,"e+20"="","c"=0,"x11112222333344445"=""))",
         R"(("a"@2=3.0,"b"=1e+20,"c"=0x1112222333344445))"},
        {"a=,b,c=\\", R"(("a"="","b"="","c"=""))", R"(("a"="","b"=,"c"=""))"},
    };
    for (const auto& [text, plain, extended] : cases) {
        SCOPED_TRACE(text ? text : "(none)");
        EXPECT_EQ(reread(text), plain);
        EXPECT_EQ(reread_extended(text), extended);
    }
}

TEST(ListText, NestingHasALimit) {
    std::string text;
    for (int i = 0; i < 100000; i++) text += "(a=";
    // What lies beyond the depth limit leaves no trace, so the added pairs do not change the size.
    EXPECT_EQ(reread(text.c_str()).size(), reread((text + "1,b=2").c_str()).size());
    // Each level takes three characters, so this opens exactly max_list_depth lists, and the
    // innermost still keeps its pair.
    const std::string deep = reread((text.substr(0, 3 * max_list_depth) + "1").c_str());
    EXPECT_NE(deep.find("(\"a\"=1)"), deep.npos);
    // One list deeper is too many, and its pairs are lost.
    EXPECT_EQ(reread((text.substr(0, 3 * max_list_depth) + "(x=1,y=(z=2)),b=2").c_str()).find("x"),
              deep.npos);
}

}  // namespace
