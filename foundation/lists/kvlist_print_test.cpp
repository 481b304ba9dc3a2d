/*
 * Compares the printed forms of plain and extended lists with exact expected text, and checks how
 * print filters are decoded, installed and applied. The fixture sets two process-wide hooks: the
 * print hook, which gathers output in one static string, and the filter home, which keeps the
 * installed filter. A test loads rules through filter() and then compares what print() or print2()
 * returns; the rules come first because loading them prints messages of its own. The limit on
 * printed bytes is process-wide too, so a test that changes it puts it back.
 */
#include "foundation/lists/kvlist_print.h"

#include <gtest/gtest.h>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/print_filter.h"
#include "foundation/lists/testing.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

// At namespace scope because the captureless lambdas of the filter home can't reach a test object.
// Null means that no filter is installed.
std::shared_ptr<const KVListFilter> installed;

// Collects what is printed and is the home of a filter.
class ListPrint : public testing::Test {
protected:
    // Static, since the hook's lambda captures nothing and print() runs without an object.
    static std::string printed;

    void SetUp() override {
        printed.clear();
        // The result is the full length that vsnprintf needed, even where the text was cut to 1999
        // characters.
        comlib_set_print_func(nullptr, [](void*, int, const char* format, va_list args) {
            char text[2000];
            const int length = vsnprintf(text, sizeof text, format, args);
            printed += text;
            return length;
        });
        // Static, so that the address given to set_print_filter_home stays valid after SetUp
        // returns.
        static const PrintFilterHome home = {[] { return installed; },
                                             [](const TKVList* options, const TKVList* data) {
                                                 auto filter = std::make_shared<KVListFilter>("log-filter");
                                                 const int result = filter->Init(options, data);
                                                 // A failed load also drops the filter that was in
                                                 // place before; whatever code Init gave, the caller
                                                 // sees 1000.
                                                 installed = result ? nullptr : filter;
                                                 return result ? 1000 : 0;
                                             }};
        set_print_filter_home(&home);
    }
    void TearDown() override {
        installed = nullptr;
        set_print_filter_home(nullptr);
        comlib_set_print_func(nullptr, nullptr);
    }

    // Installs the rules in data, each a key with its filter type, and fails the test if they are
    // refused. Messages about added keys come through the same hook, so they are cleared here and
    // can't mix with the output under test.
    static void filter(const char* data, const char* options = "()") {
        EXPECT_EQ(TKVListSetPrintFilter(KVListOwner(TKVListFromString(options)).get(),
                                        KVListOwner(TKVListFromString(data)).get()),
                  0);
        printed.clear();
    }
    static std::string print(const char* list) {
        printed.clear();
        TKVListPrint(nullptr, KVListOwner(TKVListFromString(list)).get(), nullptr);
        return printed;
    }
    // Matches kvlist_print_proc_t; context must point to the std::string that collects the text.
    static int collect(void* context, const char* format, ...) {
        char text[2000];
        va_list args;
        va_start(args, format);
        const int length = vsnprintf(text, sizeof text, format, args);
        va_end(args);
        *static_cast<std::string*>(context) += text;
        return length;
    }
    // In the compact form, which must be the same for a packed list.
    static std::string print2(const char* text) {
        std::string compact, of_packed;
        const KVListOwner list(TKVListFromString(text));
        int size;
        char* packed = TKVListPack(list.get(), &size);
        TKVListPrint2(&compact, collect, list.get());
        TKVListPrint2Packed(&of_packed, collect, packed, size);
        free(packed);
        EXPECT_EQ(of_packed, compact);
        return compact;
    }
};
std::string ListPrint::printed;

// A list's size is that of its packed form: y=1 takes 14, and the pair x around it adds 10, which
// makes 24. In the wide text the raw byte E9 is printed back as it was, while the code \20AC gains
// an x. A wide value appears without its key.
TEST_F(ListPrint, ShowsEveryType) {
    EXPECT_EQ(print("name=abc,port=5,list=(x=(y=1)),b=[3]010203,u=L\"h\xE9\\20AC\""),
              "  key name [String] value: \"abc\"\n"
              "  key port [Integer] value: 5\n"
              "  key list [List] value: (size=24)\n"
              "    key x [List] value: (size=14)\n"
              "      key y [Integer] value: 1\n"
              "  key b [Memory] value: \n\t\t0x01 0x02 0x03 \n"
              "L\"h\xE9\\x20AC\"\n");
    // Twelve bytes fill a line, so with a limit of 13 the last one shown opens a second line, and
    // the note gives the whole length, 14. The source text spells out two bytes; the others are
    // zero.
    EXPECT_EQ(kv_list_set_max_bin_printable(13), -1);
    EXPECT_EQ(print("b=[14]0102"),
              "  key b [Memory] value: "
              "\n\t\t0x01 0x02 0x00 0x00 0x00 0x00 0x00 0x00 0x00 0x00 0x00 0x00 "
              "\n\t\t0x00 ... (14 bytes total)\n");
    // Back to no limit for the tests that follow.
    EXPECT_EQ(kv_list_set_max_bin_printable(-1), 13);
}

// Binary values show at most four bytes, with dots and the length if there are more. Later pairs
// of a nested list are indented to stand under its first: 'sub'(list) and a space are 12
// characters, hence the 12 spaces before 'z'. An empty list still ends its line.
TEST_F(ListPrint, CompactForm) {
    EXPECT_EQ(print2("name=abc,port=5,sub=(x=y,z=1),e=(),b=[6]0A0B0C0D0E0F,b=[2]0A0B,b=[0],last=1"),
              "\t\t'name'\t'abc'\n"
              "\t\t'port'\t5\n"
              "\t\t'sub'(list) 'x'\t'y'\n"
              "\t\t            'z'\t1\n"
              "\t\t'e'(list) \n"
              "\t\t'b'\tbin: 0A 0B 0C 0D.. (len=6)\n"
              "\t\t'b'\tbin: 0A 0B\n"
              "\t\t'b'\tbin: empty\n"
              "\t\t'last'\t1\n");
}

// What each filter makes of a text, a number, bytes and a list, in both forms.
TEST_F(ListPrint, FiltersEveryType) {
    const struct {
        const char* type;
        // Each text is what follows the key; null means that the whole line is missing, as with
        // skip. The '****' of hide has a fixed length, while hide-first,2 keeps the length of the
        // value: secret becomes **cret. A count beyond the end, as in unhide-last,9, shows
        // everything. The partial types leave a list open, because the rule names k and the v
        // inside has no rule.
        const char *text, *number, *memory, *list;
        const char *text2, *number2, *memory2, *list2;
    } cases[] = {
        {"copy", " \"secret\"", " 1234", " \n\t\t0x0a 0x0b 0x0c ", " (size=14)\n    key v [Integer] value: 7",
         "'secret'", "1234", "bin: 0A 0B 0C", "'v'\t7"},
        {"skip", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr},
        {"hide", " '****'", " '****'", " '****'", " '****'", "'****'", "'****'", "'****'", "'****'"},
        {"truncate", " ''", " ''", " ''", " ''", "''", "''", "''", "''"},
        {"hide-first,2", " \"**cret\"", " **34", "\n\t\t**** **** 0x0c ",
         " (size=14)\n    key v [Integer] value: 7", "'**cret'", "'**34'", "bin: ** ** 0C", "'v'\t7"},
        {"hide-last,2", " \"secr**\"", " 12**", "\n\t\t0x0a **** **** ",
         " (size=14)\n    key v [Integer] value: 7", "'secr**'", "'12**'", "bin: 0A ** **", "'v'\t7"},
        {"unhide-first,2", " \"se****\"", " 12**", "\n\t\t0x0a 0x0b **** ",
         " (size=14)\n    key v [Integer] value: 7", "'se****'", "'12**'", "bin: 0A 0B **", "'v'\t7"},
        {"unhide-last,9", " \"secret\"", " 1234", "\n\t\t0x0a 0x0b 0x0c ",
         " (size=14)\n    key v [Integer] value: 7", "'secret'", "'1234'", "bin: 0A 0B 0C", "'v'\t7"},
        {"tag([,])", " [\"secret\"]", " [1234]", " [\n\t\t0x0a 0x0b 0x0c \n]",
         " [(size=14)\n    key v [Integer] value: 7\n  ]", "['secret']", "[1234]", "bin: [0A 0B 0C]",
         "'v'\t7"},
    };
    // A null rest expects no output at all, not an empty line.
    const auto line = [](const std::string& head, const char* rest) {
        return rest ? head + rest + "\n" : "";
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.type);
        // The type is quoted because a bare word would end at the comma of hide-first,2 or at the
        // parenthesis of a tag.
        filter(("k='" + std::string(expected.type) + "'").c_str());
        EXPECT_EQ(print("k=secret"), line("  key k [String] value:", expected.text));
        EXPECT_EQ(print("k=1234"), line("  key k [Integer] value:", expected.number));
        EXPECT_EQ(print("k=[3]0A0B0C"), line("  key k [Memory] value:", expected.memory));
        EXPECT_EQ(print("k=(v=7)"), line("  key k [List] value:", expected.list));
        EXPECT_EQ(print2("k=secret"), line("\t\t'k'\t", expected.text2));
        EXPECT_EQ(print2("k=1234"), line("\t\t'k'\t", expected.number2));
        EXPECT_EQ(print2("k=[3]0A0B0C"), line("\t\t'k'\t", expected.memory2));
        // In the compact form a list whose content is shown has (list) behind its key, but one
        // replaced by a text is laid out like any other value. The second character tells them
        // apart: v in the first case, a star or a quote in the second.
        const bool open = expected.list2 && expected.list2[1] == 'v';
        EXPECT_EQ(print2("k=(v=7)"), line(open ? "\t\t'k'(list) " : "\t\t'k'\t", expected.list2));
    }
    // With filtering switched off in the options, the hide rule for k has no effect.
    filter("k=hide", "filtering=false");
    EXPECT_EQ(print("k=secret"), "  key k [String] value: \"secret\"\n");
    // The default type applies to keys without a rule, so k is masked and a is not. A count of 8
    // on the two digits of 42 gives two stars, not eight.
    filter("a=copy", "default-filter-type='hide-first,8'");
    EXPECT_EQ(print("k=42,a=42,u=L'xy'"),
              "  key k [Integer] value: **\n  key a [Integer] value: 42\nL\"**\"\n");

    filter("k='hide-last,2'");
    kv_list_set_max_bin_printable(3);  // the last bytes are then the last shown
    // Counted from the ninth byte, the two hidden ones would lie past the limit and 0x0b and 0x0c
    // would be readable.
    EXPECT_EQ(print("k=[9]0A0B0C0D"), "  key k [Memory] value:\n\t\t0x0a **** **** ... (9 bytes total)\n");
    kv_list_set_max_bin_printable(-1);
}

TEST_F(ListPrint, ExtendedLists) {
    // Covers what plain lists lack: a user type behind @, a 64-bit number, a number as key, a key
    // without a value and a floating-point value.
    const XKVListOwner list(
        XKVListFromString("a=1,l=(b=x,w=L'\\20ACz'),\"s s\"@2=0x10000000F,3=[2]0AFF,e,f=2.5"));
    XKVListPrint(nullptr, list.get(), "params");
    EXPECT_EQ(printed,
              "params = (\n"
              "  \"a\" = 1\n"
              "  \"l\" = (\n"
              "    \"b\" = \"x\"\n"
              "    \"w\" = L\"\\x20ACz\"\n"
              "  )\n"
              "  \"s s\" @2 = 000000010000000F\n"
              "  3 = [2]0AFF\n"
              "  \"e\" = ..empty..\n"
              "  \"f\" = 2.5\n"
              ")\n");
    printed.clear();
    XKVListPrintXML(nullptr, list.get(), "event");
    EXPECT_EQ(printed,
              "<event>\n"
              "  <a>1</a>\n"
              "  <l>\n"
              "    <b>x</b>\n"
              "    <w>&x20AC;z</w>\n"
              "  </l>\n"
              "  <s s _type=2>0x000000010000000F</s s>\n"
              "  <#3>[2]0AFF</#3>\n"
              "  <e/>\n"
              "  <f>2.5</f>\n"
              "</event>\n");

    // In the one-line text a hidden number turns into a quoted '****', a skipped pair vanishes
    // with its key, and a truncated one keeps its key and user type. Rules reach into the nested
    // list, where b and w are masked. The default type, tag, leaves no marks in this form.
    filter("a=hide,b='hide-first,1',f=skip,\"s s\"=truncate,w='hide-last,1'", "default-filter-type=tag");
    EXPECT_EQ(printable_text(list.get()),
              R"(("a"="****","l"=("b"="*","w"=L"\20AC*"),"s s"@2="",3=[2]0AFF,"e"=))");
    // XKVListToString gives the real values even while a filter is installed.
    EXPECT_EQ(taken(XKVListToString(list.get())).find('*'), std::string::npos);

    printed.clear();
    // The six bytes are no packed list, which shows only when they are printed: the error text
    // then stands in place of the content, and the XML form omits its element. A null list is an
    // empty element.
    const XKVListOwner damaged(XKVListFromBuffer("damage", 6, XKVFormatPacked));
    XKVListPrint(nullptr, damaged.get(), "d");
    XKVListPrintXML(nullptr, damaged.get(), "d");
    XKVListPrintXML(nullptr, nullptr, "none");
    EXPECT_EQ(printed, "d = **Corrupted[240000]****Corrupted[240000]**<none/>\n");
}

TEST_F(ListPrint, FilterTypesAreDecoded) {
    const struct {
        const char* text;
        // The type that Find returns and the number behind the comma. A number too large for int
        // is held at 2147483647.
        int type, count;  // 0 for what is rejected
        // Prefix and postfix, joined by a comma. A tag that is empty or begins with a space falls
        // back to its own default, <# or #>, without affecting the other; a long one is cut to 16
        // characters.
        const char* tags;
        const char* complaint;
    } cases[] = {
        {"HIDE", 3, 0, ",", ""},
        {"hide-first,4", 5, 4, ",", ""},
        {"hide-first,", 5, 0, ",", ""},
        {"hide-first,99999999999", 5, 2147483647, ",", ""},
        {"hide-first,4x", 0, 0, ",", "incorrect filter type"},
        {"hide-first,-4", 0, 0, ",", "incorrect filter type"},
        {"hide-first", 0, 0, ",", "incorrect filter type"},
        {"HIDE-FIRST,4", 0, 0, ",", "incorrect filter type"},
        {"tags", 0, 0, ",", "incorrect filter type"},
        {"tag", 9, 0, "<#,#>", ""},
        {"tag()", 9, 0, "<#,#>", ""},
        {"tag(abc)", 9, 0, "<#,#>", ""},
        {"tag(,)", 9, 0, "<#,#>", ""},
        {"tag([,])", 9, 0, "[,]", ""},
        {"tag( x,y)", 9, 0, "<#,y", "prefix tag: a tag should not begin with spacebars"},
        {"tag(x, y)", 9, 0, "x,#>", "postfix tag: a tag should not begin with spacebars"},
        {"tag(x,y", 9, 0, "x,#>", "There isn't ')' symbol"},
        {"tag(12345678901234567890,y)", 9, 0, "1234567890123456,y", "16 symbols and was truncated"},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.text);
        const KVListOwner data(TKVListCreate());
        // Added directly instead of parsed from a list text, so that commas, parentheses and
        // spaces reach the decoder unchanged.
        TKVListAddString(data.get(), "key", expected.text);
        KVListFilter filter("test");
        printed.clear();
        // A rule that can't be decoded doesn't fail the load; it is reported and left out.
        EXPECT_EQ(filter.Init(nullptr, data.get()), 0);
        _filterTypeAndParameters setting;
        EXPECT_EQ(filter.Find("key", setting), expected.type);
        EXPECT_EQ(setting.filt_param1, expected.count);
        EXPECT_EQ(setting.filt_char_param_1 + "," + setting.filt_char_param_2, expected.tags);
        // An empty complaint is found in any text, so this checks only the rows that expect one.
        EXPECT_NE(printed.find(expected.complaint), std::string::npos) << printed;
        EXPECT_EQ(printed.find("added key") != std::string::npos, expected.type != 0);
    }
}

TEST_F(ListPrint, FiltersAreLoadedOnce) {
    // The second card* is refused and the first stays in force; n is refused because its value is
    // a number.
    const KVListOwner data(TKVListFromString("card*=hide,card*=copy,n=5,'password'='skip'"));
    KVLIST_FILTER filter;
    EXPECT_EQ(TKVListCreateFilter(nullptr, data.get(), "own", &filter), 0);
    EXPECT_NE(printed.find("own: cannot add key 'card*' into filter\n"), std::string::npos);
    EXPECT_NE(printed.find("own: filter has incorrect node type 1\n"), std::string::npos);
    EXPECT_EQ(TKVListGetFilterType(filter, "card1", -1), KVFilterHide);
    // The last argument matters too: the same key is hidden with -1 and copied with 4.
    EXPECT_EQ(TKVListGetFilterType(filter, "card1", 4), KVFilterCopy);
    // Rules distinguish case, so the skip for password doesn't apply and the default, copy, is
    // returned.
    EXPECT_EQ(TKVListGetFilterType(filter, "Password", -1), KVFilterCopy);
    EXPECT_EQ(static_cast<KVListFilter*>(filter)->Init(nullptr, nullptr), KVListNotSupported);
    EXPECT_EQ(TKVListDeleteFilter(&filter), 0);
    // The first call must have cleared the pointer, or this one would delete the filter twice.
    EXPECT_EQ(TKVListDeleteFilter(&filter), KVListBadArgument);

    TKVPair* first = data->list;
    // A pair without a key makes the load fail. The key is freed before its pointer is cleared, as
    // nothing else would release it.
    free(first->key);
    first->key = nullptr;
    EXPECT_EQ(TKVListSetPrintFilter(nullptr, data.get()), 1000);
    EXPECT_EQ(installed, nullptr);
    // Without a home nothing can be installed, and values are copied as they are.
    set_print_filter_home(nullptr);
    EXPECT_EQ(TKVListSetPrintFilter(nullptr, nullptr), 1000);
    EXPECT_EQ(TKVListGetPrintFilterType("password", -1), KVFilterCopy);
}

}  // namespace
