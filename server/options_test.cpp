#include "server/options.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <climits>
#include <regex>
#include <set>

#include "foundation/files/whole_file.h"

using quorvane::Option;
using std::string;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

string quoted(const string& value) {
    return '`' + value + '`';
}

std::vector<std::smatch> matches(const string& text, const char* pattern) {
    const std::regex form(pattern);
    return {std::sregex_iterator(text.begin(), text.end(), form), std::sregex_iterator()};
}

// What its line in the page for users has to say.
string default_of(const Option& option) {
    const string value = option.by_default ? quoted(option.by_default) : "";
    return std::regex_replace(value, std::regex("_32"), "_64");  // the names of 32-bit programs
}
string range_of(const Option& option) {
    if (option.form != quorvane::a_number || option.lowest <= INT_MIN || option.highest >= INT_MAX) return "";
    return '(' + quoted(std::to_string(option.lowest)) + " to " + quoted(std::to_string(option.highest)) +
           ')';
}

TEST(Options, AreInThePageForUsersAsInTheTables) {
    const string page = quorvane::read_whole_file(OPTIONS_PAGE).value();
    for (const auto& [name, options, compare] : option_sections()) {
        const size_t begin = page.find("## Section \"" + string(name) + '"');
        ASSERT_NE(begin, page.npos) << name;
        const string section = page.substr(begin, page.find("\n## ", begin) - begin);
        std::set<string> told;
        for (const std::smatch& line : matches(section, "\n\\| (`[^|]*) \\| (.*) \\| (.*) \\|"))
            for (const string names = line[1]; const std::smatch& each : matches(names, "`([^`]+)`")) {
                const string& option_name = *told.insert(each[1]).first;
                const auto option = std::find_if(options.begin(), options.end(), [&](const Option& known) {
                    return known.name == option_name;
                });
                ASSERT_NE(option, options.end()) << option_name;
                EXPECT_THAT(line[3].str(), StartsWith(default_of(*option))) << option_name;
                EXPECT_THAT(line[2].str(), HasSubstr(range_of(*option))) << option_name;
            }
        // The other two have some that only developers need.
        const bool is_complete = name == string("log") || name == string("messages");
        for (const Option& option : options)
            EXPECT_TRUE(!is_complete || told.contains(option.name)) << option.name;
    }
}

TEST(MisspeltOptions, AreThoseNearlyLikeOneOfOurs) {
    const struct {
        const char *section, *name, *meant;  // empty: it is right, or somebody else's
    } cases[] = {
        {"messages", "db_storge", "db_storage"},
        {"messages", "db-storage", "db_storage"},
        {"messages", "DB_Storage", ""},
        {"messages", "#db_storage", ""},
        {"Log", "verbos", "verbose"},
        {"log", "time_format", ""},
        {"log", "x-conn-debug-ipa", "x-conn-debug-api"},
        {"log", "memory", ""},
        {"common", "rebind-dealy", "rebind-delay"},
        {"TarnwickThread", "postgre_nam", "tarnwick/postgre_name"},
        {"TarnwickThread", "postgre_name", "tarnwick/postgre_name"},
        {"TarnwickThread", "tarnwick/postgre_nme", "tarnwick/postgre_name"},
        {"TarnwickThread", "tarnwick/mssql/utf8-ucs2", ""},
        {"TarnwickThread", "hangup_id", ""},
        {"any", "db_storge", ""},
    };
    for (const auto& [section, name, meant] : cases) {
        const KVListOwner options(TKVListCreate());
        TKVList* const list = TKVListCreate();
        TKVListAddString(list, name, "1");
        TKVListInsertList(options.get(), section, list);
        const auto found = misspelt_options(options.get());
        const auto names_it = testing::HasSubstr("'" + std::string(meant) + "' may be meant");
        EXPECT_EQ(found.size(), *meant ? 1u : 0u) << name;
        EXPECT_THAT(found, testing::Each(names_it));
    }
}

}  // namespace
