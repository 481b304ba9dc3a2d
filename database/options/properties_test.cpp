/*
 * Checks the options on a tree of all kinds, whose root turns each result that reaches it into a
 * line: the list's path, the number of the result, the name and the value. The tests set, find,
 * link, load or write options and compare what is kept with what was reported. take_reports
 * empties the notes, so a test that compares them exactly has to take away earlier ones first.
 */
#include "database/options/properties.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <tuple>
#include <utility>

#include "foundation/text/print_hook.h"

using testing::ElementsAre;

namespace {

// A tree of all kinds, which notes what is reported to its root.
class Tree : public GPropertyList {
public:
    Tree() : GPropertyList("") {}

    // The order of these members matters: b is added to a, and link needs number, so each has to
    // stand below what it uses.
    GPropertyList& a = add<GPropertyList>("a");
    GPropertyList& b = a.add<GPropertyList>("b");
    GProperty& text = b.add<GStringProperty>("text", "deep");
    GIntegerProperty& number = a.add<GIntegerProperty>("number", "30", 1, 2147483647);
    GBooleanProperty& answer = a.add<GBooleanProperty>("answer", "yes", 0);
    GTimeProperty& time = a.add<GTimeProperty>("time");
    GFileNameProperty& file = a.add<GFileNameProperty>("file", "here", not_null);
    // The default lies outside 0 to 9 and is taken nevertheless, so this option starts out unset.
    GIntegerProperty& needed = a.add<GIntegerProperty>("needed", MANDATORY_PROPERTY, 0, 9);
    GPropertyLink& link = add<GPropertyLink>(number);

    std::vector<std::string> take_reports() { return std::exchange(reports_, {}); }

private:
    void onError(GPropertyList& owner, PropertyResult result, const std::string& name,
                 const std::string& value) override {
        reports_.push_back(owner.getPath() + ' ' + std::to_string(result) + ' ' + name + '=' + value);
    }
    std::vector<std::string> reports_;
};

}  // namespace

TEST(Properties, TakeWhatFitsTheirType) {
    struct Case {
        const char* path;
        const char* value;
        int result;
        const char* kept;
        const char* report;
    };
    // The cases run in order on one tree and build on each other: "  5" is a change the first time
    // and the same the second, and null then brings back 30. "off" is kept as 0 but shown as "no",
    // in the style of the default "yes".
    const Case cases[] = {
        {"/a/number", "0", -1, "30", "/a -1 number=0"},
        {"/a/number", "abc", -1, "30", "/a -1 number=abc"},
        {"/a/number", "2147483648", -1, "30", "/a -1 number=2147483648"},
        {"/a/number", "  5", 1, "  5", "/a 1 number=  5"},
        {"/a/number", "  5", 0, "  5", "/a 0 number=  5"},
        {"/a/number", nullptr, 2, "30", "/a 2 number=30"},
        {"/a/answer", "off", 1, "no", "/a 1 answer=0"},
        {"/a/answer", "TRUE", 2, "yes", "/a 2 answer=1"},
        {"/a/answer", "perhaps", -1, "yes", "/a -1 answer=perhaps"},
        {"/a/file", "", -1, "here", "/a -1 file=(empty)"},
        {"/a/b/text", nullptr, 1, "(null)", "/a/b 1 text=(null)"},
        {"/a/needed", "7", 1, "7", "/a 1 needed=7"},
        {"/a/needed", nullptr, 2, "(undefined mandatory value)", "/a 2 needed=(undefined mandatory value)"},
        {"/a/missing", "x", -2, "(null)", "/ -2 /a/missing=x"},
    };
    Tree tree;
    for (const auto& [path, value, result, kept, report] : cases) {
        EXPECT_EQ(tree.setPropertyValue(path, value), result) << path << " = " << (value ? value : "nothing");
        EXPECT_EQ(tree.getPropertyValue(path), kept);
        EXPECT_THAT(tree.take_reports(), ElementsAre(report));
    }
    tree.number = 12;
    EXPECT_EQ(tree.number.setValue(-1), 12);
    EXPECT_EQ(tree.getPropertyIntValue("a/number", 1), 12);
    EXPECT_EQ(tree.getPropertyIntValue("a/b/text", 1), 1);
    tree.answer = 0;
    EXPECT_EQ(tree.answer.getValue(), "no");
}

TEST(Properties, ReadTimes) {
    Tree tree;
    // Compares times and not the text, which depends on the time zone. The 0 in between makes the
    // next set a change.
    tree.time = 1'000'000'000;
    const std::string written = tree.time.getValue();
    tree.time = 0;
    EXPECT_EQ(tree.time.getValue(), "0");
    EXPECT_EQ(tree.time.setValue(written.c_str()), 1);
    EXPECT_EQ(tree.time.getTime(), 1'000'000'000);
    for (const char* good : {"20261225", "2026-12-25", "2026-12-25T00:00:00"}) {
        EXPECT_GE(tree.time.setValue(good), 0) << good;
        EXPECT_EQ(tree.time.getTime() % 60, 0);
    }
    // In turn: no year, a month of one digit, no seconds, a blank for the T, month 13, and no
    // digits.
    for (const char* bad : {"", "2026-1-25", "2026-12-25T11:15", "2026-12-25 11:15:45", "2026-13-01", "soon"})
        EXPECT_EQ(tree.time.setValue(bad), -1) << bad;
    EXPECT_EQ(tree.time.getValue(), "2026-12-25T00:00:00");
}

TEST(Properties, AreFoundByTheirPath) {
    Tree tree;
    // "a//b" passes as "a/b". From text, "text" finds nothing, as an option has no children;
    // "a/text" fails because only direct children are searched, and text lies in b.
    const std::tuple<GProperty*, const char*, GProperty*> cases[] = {
        {&tree, "a/b/text", &tree.text},
        {&tree.text, "/A/B/Text", &tree.text},
        {&tree.b, "text", &tree.text},
        {&tree.b, "../number", &tree.number},
        {&tree.text, "../../b/text", &tree.text},
        {&tree.text, "", &tree.text},
        {&tree.b, "..", &tree.a},
        {&tree, "a//b", &tree.b},
        {&tree.text, "text", nullptr},
        {&tree, "a/text", nullptr},
        {&tree, "..", nullptr},
        {&tree, nullptr, nullptr},
    };
    for (const auto& [from, path, found] : cases)
        EXPECT_EQ(from->getProperty(path), found) << from->getPath() << ' ' << (path ? path : "nothing");
    EXPECT_EQ(tree.text.getPath(), "/a/b/text");
}

TEST(Properties, LinksLastAsLongAsTheirTarget) {
    Tree tree;
    // The check comes back to this link by way of the root and has to stop there. It passes
    // through a twice, so needed is reported twice, hence Contains.
    tree.b.add<GPropertyLink>(tree);  // to all above it
    EXPECT_EQ(tree.checkMandatory(), property_mandatory);
    EXPECT_THAT(tree.take_reports(), testing::Contains("/a -5 needed=(undefined mandatory value)"));
    EXPECT_EQ(tree.link.setValue("5"), property_changed);
    EXPECT_EQ(tree.number.getIntValue(), 5);
    // Destroys number: tree.number must not be used from here on, while tree.link lives on without
    // a target.
    tree.a.remove(tree.number);
    tree.take_reports();
    EXPECT_EQ(tree.link.setValue("6"), property_broken_link);
    EXPECT_EQ(tree.link.checkMandatory(), property_broken_link);
    EXPECT_THAT(tree.take_reports(), ElementsAre("/ -6 (broked link)=(null)"));
}

TEST(Properties, AreLoadedFromListsAndWords) {
    Tree tree;
    const auto load = [&tree](const char* text, bool is_default = false) {
        tree.a.load(KVListOwner(TKVListFromString(text)).get(), is_default);
    };
    // The values for b have to lie in one more "b", so "not here" has no effect; the next load
    // nests them that way.
    load("(\"a\"=(\"number\"=\"5\",\"b/text\"=\"flat\",\"b\"=(\"text\"=\"not here\"),\"c\"=(\"x\"=\"y\")))");
    EXPECT_THAT(tree.take_reports(), ElementsAre("/a 1 number=5", "/a/b 1 text=flat", "/a -2 c="));
    load("(\"a\"=(\"b\"=(\"b\"=(\"text\"=\"nested\"))))");
    EXPECT_EQ(tree.text.getValue(), "nested");
    load("(\"a\"=(\"number\"=\"6\"))", true);
    EXPECT_EQ(tree.number.getIntValue(), 30);

    tree.take_reports();
    // "-answer" counts as a switch, since another option follows; "c" belongs to none and is
    // passed over without a report; "-file" can't be a switch and is refused. answer and number
    // are reported twice, by the option and then as given.
    const char* words[] = {"-answer", "-number", "7", "c", "-file", "-x"};
    tree.answer.setValue("no");
    tree.a.load(6, words);
    EXPECT_EQ(tree.answer.getValue(), "yes");
    EXPECT_EQ(tree.number.getIntValue(), 7);
    EXPECT_THAT(tree.take_reports(),
                ElementsAre("/a 1 answer=0", "/a 2 answer=1", "/a 2 answer=", "/a 1 number=7",
                            "/a 1 number=7", "/a -1 file=", "/a -2 x="));
}

TEST(Properties, AreLoadedFromAFileAsItIsNow) {
    Tree tree;
    const std::string name = "/tmp/properties-" + std::to_string(getpid());
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is loaded.
    std::ofstream(name) << "[b]\ntext=new\nother=1\n[a]\nnumber=8\n[x]\n";
    tree.take_reports();
    // The list a holds a list b, but none called a or x, so those two sections give -4.
    tree.a.load(name.c_str(), LF_TOLIST);
    EXPECT_THAT(tree.take_reports(), ElementsAre("/a/b 1 text=new", "/a/b -2 other=1", "/a -4 =", "/a -4 ="));
    tree.a.load(name.c_str(), "a", LF_TOLIST);
    EXPECT_EQ(tree.number.getIntValue(), 8);

    std::ofstream(name) << "[a]\nfile=there\n[b]\ntext=newer\n";
    // The section lacks number, which therefore goes back from 8 to 30.
    tree.a.load(name.c_str(), "a", LF_FROMLIST);
    EXPECT_EQ(tree.file.getValue(), "there");
    EXPECT_EQ(tree.number.getIntValue(), 30);
    tree.a.load(name.c_str(), LF_FROMLIST);
    EXPECT_EQ(tree.text.getValue(), "newer");
    std::remove(name.c_str());
    tree.take_reports();
    tree.a.load(name.c_str(), "a", LF_FROMLIST);
    EXPECT_THAT(tree.take_reports(), ElementsAre("/a -3 " + name + '='));
}

TEST(Properties, AreWrittenWithAnIndentForEachList) {
    std::string log;
    comlib_set_print_func(&log, [](void* stream, int, const char* format, va_list values) {
        char line[100];
        const int size = vsnprintf(line, sizeof line, format, values);
        static_cast<std::string*>(stream)->append(line);
        return size;
    });
    GPropertyList root("root", "x");
    GProperty& host = root.add<GPropertyList>("tarnwick").add<GStringProperty>("host", "localhost");
    root.add<GPropertyLink>(host);
    logproperties(&root);
    // log is local, so the library has to let go of its address before the test ends.
    comlib_set_print_func(nullptr, nullptr);
    EXPECT_EQ(log,
              "   /root                     x\n"
              "     /tarnwick                 (null)\n"
              "      host                      = localhost\n"
              "    @host                     localhost\n");
}
