/*
 * Drives the configuration functions through real files in a temporary folder. Fixture texts are
 * written to a file, loaded from it, changed in memory, then written to another file and compared
 * byte for byte. The loaded sections and the print hook belong to the whole process, so the
 * fixture installs its hook and clears the sections before a test body runs, and takes the hook
 * away afterwards. Messages meant for the program's log land in a string that the tests search.
 */
#include "foundation/files/local_configuration.h"

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "foundation/files/configuration_text.h"
#include "foundation/files/whole_file.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/testing.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

// Hands each returned name back to get the following one. With a, b, a this has to end after the
// third name, so the library can't go by the text alone: searching for "a" afresh would lead to b
// for ever.
std::vector<std::string> options_of(const char* section) {
    std::vector<std::string> names;
    for (const char* name = conf_get_next_option(section, nullptr); name;
         name = conf_get_next_option(section, name))
        names.emplace_back(name);
    return names;
}

using Names = std::vector<std::string>;

class LocalConfiguration : public testing::Test {
protected:
    // The hook gets the address of printed_, which is already constructed here because members
    // come before the constructor's body.
    LocalConfiguration() {
        comlib_set_print_func(&printed_, [](void* printed, int, const char* format, va_list args) {
            char text[2000];
            // vsnprintf returns the full length even when the text was cut to 1999 characters, so
            // the returned length can exceed what is kept.
            const int length = vsnprintf(text, sizeof text, format, args);
            *static_cast<std::string*>(printed) += text;
            return length;
        });
        conf_clear_all();
    }
    // printed_ is destroyed right after this body, so a hook left in place would write into a dead
    // string.
    ~LocalConfiguration() override { comlib_set_print_func(nullptr, nullptr); }

    std::string path(const char* name) const { return folder_ + "/" + name; }
    // EXPECT and not ASSERT, because ASSERT returns without a value and can't stand in a function
    // that has to return one.
    std::string make(const char* name, const std::string& text) const {
        EXPECT_EQ(replace_file(path(name), text), ReplaceResult::done);
        return path(name);
    }
    // Rereads instead of reading, so that a test can load again over sections that are already
    // there.
    int load(const std::string& text) const { return conf_re_read_file(make("loaded", text).c_str()); }
    // A file that can't be read gives "nothing", so the comparison fails with a message instead of
    // reading an empty optional.
    std::string written() const {
        EXPECT_EQ(conf_write_file(path("written").c_str()), 0);
        return read_whole_file(path("written")).value_or("nothing");
    }

    // Has to stay above folder_, which refers into it: members are constructed in the order of
    // their declaration.
    const TempFolder own_folder_;
    const std::string& folder_ = own_folder_.path();
    std::string printed_;
};

TEST_F(LocalConfiguration, SectionsOfOneNameMergeAndCommentsStayWithWhatFollows) {
    // The second [a] adds to the first, and "# repeated" moves along with z, the option after it.
    // Only the first '=' divides, so y gets "2 = two", while a line without one, like flag,
    // becomes its own value.
    ASSERT_EQ(load("; about a\n[a]\nx=1\n\n[b] ignored\r\n y = 2 = two \r\n# repeated\n[a]\nz=3 ; "
                   "note\nflag\n ;no comment\n"
                   "# the end"),
              0);
    EXPECT_STREQ(conf_get_option("b", "y"), "2 = two");
    EXPECT_STREQ(conf_get_option("a", "z"), "3 ; note");
    EXPECT_STREQ(conf_get_option("a", "flag"), "flag");
    EXPECT_EQ(conf_get_option("A", "x"), nullptr);
    // The space before ";no comment" has to be written back. Without it the line would start with
    // ';' and be read as a comment the next time, and the second round below would differ.
    const std::string text = written();
    EXPECT_EQ(text,
              "; about a\n[a]\nx=1\n# repeated\nz=3 ; note\nflag=flag\n ;no comment=;no comment\n\n[b]\ny=2 "
              "= two\n\n"
              "# the end");
    ASSERT_EQ(conf_re_read_file(path("written").c_str()), 0);
    EXPECT_EQ(written(), text);
}

// The value is about twice the word of 10240 characters that the older form refuses further down,
// so the bracket form must not share that limit.
TEST_F(LocalConfiguration, LongLinesAndUnclosedSectionNamesSurvive) {
    const std::string value(20000, 'v');
    ASSERT_EQ(load("[open\nx=" + value + "\n"), 0);
    EXPECT_EQ(conf_get_option("open", "x"), value);
    EXPECT_EQ(written(), "[open]\nx=" + value + "\n\n");
}

TEST_F(LocalConfiguration, OlderFormComesOutReversed) {
    // "section" serves as well as "server". A '#' where an option's name is due starts a comment,
    // so the last "option" reaches over "#x y" to "c 3" on the next line, while the value #fff is
    // kept.
    ASSERT_EQ(
        load("# old\nserver s1 option a 1 option b 2\nsection s2 option color #fff\noption #x y\nc 3\n"), 0);
    EXPECT_STREQ(conf_get_next_num_server(0), "s2");
    EXPECT_STREQ(conf_get_next_server(nullptr), "s1");
    EXPECT_STREQ(conf_get_next_server("s1"), "s2");
    EXPECT_EQ(conf_get_next_server("s2"), nullptr);
    EXPECT_EQ(options_of("s1"), (Names{"b", "a"}));
    EXPECT_EQ(options_of("s2"), (Names{"c", "color"}));
    EXPECT_STREQ(conf_get_option("s2", "color"), "#fff");
}

TEST_F(LocalConfiguration, BadFilesAreToldAndChangeNothing) {
    ASSERT_EQ(load("[kept]\nx=1\n"), 0);
    const struct {
        std::string text;
        const char* message;
    } known[] = {
        {"# only\n; comments\n", "wrong format of file"},
        {"x=1\n[a]\n", "wrong format of file"},
        {"serverside", "conf_read_file: syntax error(line 1)\n"},
        {"\nserver s\noption a\n", "conf_read_file: syntax error(line 4)\n"},
        {"server s option a 1\n\nnonsense x", "conf_read_file: syntax error(line 3)\n"},
        {"server " + std::string(10240, 'x'), "conf_read_file: syntax error(line 1)\n"},
    };
    for (const auto& [text, message] : known) {
        printed_.clear();
        EXPECT_EQ(load(text), -1);
        EXPECT_NE(printed_.find(message), std::string::npos) << printed_;
    }
    EXPECT_EQ(conf_re_read_file(path("missing").c_str()), -1);
    EXPECT_STREQ(conf_get_option("kept", "x"), "1");

    conf_clear_all();
    // Unlike rereading, a plain read keeps what came before the error, so s and its option are
    // there although the result is -1.
    EXPECT_EQ(conf_read_file(make("half", "server s option a 1 nonsense").c_str()), -1);
    EXPECT_STREQ(conf_get_option("s", "a"), "1");
}

TEST_F(LocalConfiguration, FilesAreKeptAsTheyWereLeft) {
    const std::string a = make("a", "[a]\nx=1\n# end of a\n"), b = make("b", "[b]\n");
    EXPECT_EQ(conf_set_current_file(a.c_str()), 0);
    EXPECT_EQ(conf_set_current_file(a.c_str()), 1);
    // Tells success but reads nothing, since a's sections are loaded; a is still there on the next
    // line.
    EXPECT_EQ(conf_read_file(b.c_str()), 0);
    EXPECT_TRUE(conf_is_server_exist("a"));
    conf_set_option("a", "x", "2");

    EXPECT_EQ(conf_set_current_file(b.c_str()), 0);
    EXPECT_FALSE(conf_is_server_exist("a"));
    EXPECT_EQ(written(), "[b]\n\n");
    EXPECT_EQ(conf_set_current_file(path("missing").c_str()), -1);
    // Returns 0 and not 1, as b was current until now. The file on disk still says x=1, so the x=2
    // below can only come from memory.
    EXPECT_EQ(conf_set_current_file(a.c_str()), 0);
    EXPECT_EQ(conf_get_current_file(), a);
    EXPECT_EQ(written(), "[a]\nx=2\n\n# end of a\n");
    EXPECT_EQ(conf_set_current_file(path("missing").c_str()), -1);
}

TEST_F(LocalConfiguration, DefaultFileLiesInTheHomeFolder) {
    make("pembrel.conf", "[home]\n");
    setenv("PEMBREL_HOME", folder_.c_str(), 1);
    EXPECT_EQ(conf_re_read_file(nullptr), 0);
    // The environment outlives the test, and later tests must not find this folder.
    unsetenv("PEMBREL_HOME");
    EXPECT_TRUE(conf_is_server_exist("home"));
}

TEST_F(LocalConfiguration, Changes) {
    ASSERT_EQ(load("[s]\na=1\nb=2\na=3\n"), 0);
    conf_set_option("new", "n", "1");
    // A null value leaves the option in the section, where the walk still meets it, but it is not
    // written to the file.
    conf_set_option("s", "b", nullptr);
    EXPECT_EQ(conf_get_option("s", "b"), nullptr);
    EXPECT_EQ(options_of("s"), (Names{"a", "b", "a"}));

    // Clearing the option under the walk moves it on.
    conf_get_next_option("s", nullptr);
    // Removes only the first a, and the walk stands on it. Asking for the one after "a" must then
    // give b, not start over from the a=3 that remains.
    conf_clear_option("s", "a");
    EXPECT_STREQ(conf_get_next_option("s", "a"), "b");
    EXPECT_EQ(written(), "[s]\na=3\n\n[new]\nn=1\n\n");

    // Written out, this value would turn into a second option named injected. The old value stays
    // and the message names option and section.
    conf_set_option("s", "a", "1\ninjected=yes");
    EXPECT_STREQ(conf_get_option("s", "a"), "3");
    EXPECT_NE(printed_.find("'a' of section 's'"), std::string::npos);
}

TEST_F(LocalConfiguration, AFailedWriteLeavesTheOldFileAndSaysSo) {
    ASSERT_EQ(load("[s]\na=1\n"), 0);
    EXPECT_EQ(conf_write_file(path("no/folder").c_str()), -1);
    EXPECT_EQ(printed_, "conf_write_file: can't open file '" + path("no/folder") + "'\n");
    // This device opens normally and fails each write as if the disk were full, so the error comes
    // later than with the folder above.
    EXPECT_EQ(conf_write_file("/dev/full"), -1);

    const std::string secret = make("secret", "old");
    chmod(secret.c_str(), 0600);
    std::filesystem::create_symlink(secret, path("link"));
    EXPECT_EQ(conf_write_file(path("link").c_str()), 0);
    struct stat state;
    ASSERT_EQ(lstat(secret.c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0600u);
    EXPECT_EQ(read_whole_file(secret), "[s]\na=1\n\n");
    EXPECT_TRUE(std::filesystem::is_symlink(path("link")));
    // The new content is prepared in a file ending in .new beside the target, and none may be left
    // over.
    for (const auto& entry : std::filesystem::directory_iterator(folder_))
        EXPECT_NE(entry.path().extension(), ".new");
}

TEST_F(LocalConfiguration, WritesWhatMayBeWrittenAndNothingElse) {
    constexpr uid_t somebody = 65534;
    const bool is_root = geteuid() == 0;
    // The file's own rights decide, not the folder's: a read-only file is refused even where it
    // could be replaced, and a writable one is written even where the folder allows no new file.
    const struct {
        const char* name;
        mode_t file, folder;
        bool is_roots;
        int result;
    } cases[] = {
        {"own", 0644, 0755, false, 0},
        {"own, read only", 0444, 0755, false, -1},
        {"own, in a folder that must not change", 0644, 0555, false, 0},
        {"root's, which everybody may write", 0666, 0755, true, 0},
        {"root's", 0644, 0755, true, -1},
    };
    ASSERT_EQ(load("[s]\na=1\n"), 0);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        // Only root can give a file to root.
        if (each.is_roots && !is_root) continue;
        const std::string folder = path(each.name);
        std::filesystem::create_directory(folder);
        // Twenty characters against nine new ones, so an overwrite that didn't shorten the file
        // would show a tail.
        const std::string file = make((each.name + std::string("/file")).c_str(), "some longer old text");
        chmod(file.c_str(), each.file);
        chmod(folder_.c_str(), 0755);
        // Comes after the file was made, since a folder with 0555 lets its owner create nothing.
        chmod(folder.c_str(), each.folder);
        if (is_root) {
            EXPECT_EQ(chown(folder.c_str(), somebody, somebody), 0);
            EXPECT_EQ(chown(file.c_str(), each.is_roots ? 0 : somebody, each.is_roots ? 0 : somebody), 0);
            // Root passes the permission checks, so the write has to run as somebody else. Only
            // the effective user changes, which lets the process return to root afterwards.
            EXPECT_EQ(seteuid(somebody), 0);
        }
        EXPECT_EQ(conf_write_file(file.c_str()), each.result);
        if (is_root) {
            EXPECT_EQ(seteuid(0), 0);
        }
        EXPECT_EQ(read_whole_file(file), each.result == 0 ? "[s]\na=1\n\n" : "some longer old text");
        struct stat state;
        ASSERT_EQ(stat(file.c_str(), &state), 0);
        EXPECT_EQ(state.st_mode & 0777, each.file);
        EXPECT_TRUE(!is_root || state.st_uid == (each.is_roots ? 0 : somebody));
        // Without write permission on the folder, a run without root couldn't delete the file in
        // it.
        chmod(folder.c_str(), 0755);
    }
}

TEST_F(LocalConfiguration, SectionsAreFoundByWhatTheyHold) {
    ASSERT_EQ(load("[a]\nhome-location=x\n[b]\nhome-location=x\nserver-type=hub\n"), 0);
    EXPECT_STREQ(conf_find_server_name("x", "hub"), "b");
    EXPECT_EQ(conf_find_server_name("x", "log"), nullptr);
    // Static, because a lambda that captures can't become the plain function pointer the walk
    // takes.
    static int seen;
    seen = 0;
    const auto second = [](const char*, const char*) { return ++seen == 2 ? 7 : 0; };
    // A result other than 0 ends the walk and is passed on. Section a has one option, which makes
    // seen 3 and gives 0; an unknown section gives 1.
    EXPECT_EQ(conf_walk_server("b", second), 7);
    EXPECT_EQ(conf_walk_server("a", second), 0);
    EXPECT_EQ(conf_walk_server("c", second), 1);

    conf_set_option("b", "none", nullptr);
    XKVList* list = conf_to_xkvlist("b");
    char* text = XKVListToString(list);
    EXPECT_STREQ(text, R"(("home-location"="x","server-type"="hub","none"=""))");
    free(text);
    XKVListFree(list);
    EXPECT_EQ(conf_to_xkvlist("c"), nullptr);
}

TEST_F(LocalConfiguration, OptionsInAnyLetterCase) {
    ASSERT_EQ(load("[s]\nHost=h\n"), 0);
    // Only option names ignore case: section "S" is not "s" and falls back to the default.
    EXPECT_STREQ(GetOption("s", "HOST", "none"), "h");
    EXPECT_STREQ(GetOption("S", "HOST", "none"), "none");
    EXPECT_STREQ(GetOptionEx("s", "server", "host", "none"), "h");
    // The spelling already in the file stays, so HOST changes the value of Host. The empty value
    // on the next line changes nothing, and the unknown section t is created.
    SetOption("s", "HOST", "other");
    SetOption("s", "host", "");
    SetOption("t", "New", "1");
    EXPECT_EQ(written(), "[s]\nHost=other\n\n[t]\nNew=1\n\n");
    ClearOption("s", "hosT");
    ClearSection("t");
    EXPECT_EQ(written(), "[s]\n\n[t]\n\n");
}

}  // namespace
