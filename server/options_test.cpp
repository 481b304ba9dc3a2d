#include "server/options.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <climits>
#include <set>

#include "connection/settings/transport_parameters.h"
#include "foundation/files/whole_file.h"

using quorvane::Option;
using std::string;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

string quoted(const string& value) {
    return '`' + value + '`';
}

std::vector<string> split(const string& text, const string& separator) {
    std::vector<string> parts;
    size_t begin = 0;
    for (size_t end; (end = text.find(separator, begin)) != text.npos; begin = end + separator.size())
        parts.push_back(text.substr(begin, end - begin));
    parts.push_back(text.substr(begin));
    return parts;
}

// What its line in the page for users has to say.
string default_of(const Option& option) {
    string value = option.by_default ? quoted(option.by_default) : "";
    const size_t width = value.find("_32");  // in the names of 32-bit programs
    return width == value.npos ? value : value.replace(width, 3, "_64");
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
        for (const string& line : split(section, "\n")) {
            if (!line.starts_with("| `")) continue;
            const std::vector<string> cells = split(line, " | "), names = split(cells[0], "`");
            ASSERT_EQ(cells.size(), 3u) << line;
            for (size_t i = 1; i < names.size(); i += 2) {
                const string& option_name = *told.insert(names[i]).first;
                const auto option = std::find_if(options.begin(), options.end(), [&](const Option& known) {
                    return known.name == option_name;
                });
                ASSERT_NE(option, options.end()) << option_name;
                EXPECT_THAT(cells[2], StartsWith(default_of(*option))) << option_name;
                EXPECT_THAT(cells[1], HasSubstr(range_of(*option))) << option_name;
            }
        }
        // The other two have some that only developers need.
        const bool is_complete = name == string("log") || name == string("messages");
        for (const Option& option : options)
            EXPECT_TRUE(!is_complete || told.contains(option.name)) << option.name;
    }
}

TEST(TransportParameters, AreInThePageForUsers) {
    const string page = quorvane::read_whole_file(OPTIONS_PAGE).value();
    for (const string name : quorvane::TransportParameter::names)
        EXPECT_THAT(page, testing::AnyOf(HasSubstr(quoted(name)), HasSubstr(quoted("-transport-" + name))));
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
