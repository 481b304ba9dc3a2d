#include "foundation/files/command_line.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

using namespace quorvane;

namespace {

struct CommandLine {
    std::vector<std::string> words;
    std::vector<char*> argv;

    CommandLine(std::initializer_list<std::string> given) : words{"program"} {
        words.insert(words.end(), given);
        for (std::string& word : words) argv.push_back(word.data());
    }
    int argc() const { return static_cast<int>(argv.size()); }
};

TEST(CommandLine, OfAServer) {
    const struct {
        CommandLine line;
        int result;
        const char* host;
        int port;
        const char* application;
    } known[] = {
        {{"-HOST", "h", "-port", "7000", "-app", "a"}, 0, "h", 7000, "a"},
        {{"-port", "7000", "-host", "h", "-app", "a"}, 3, "", 0, ""},
        {{"-host", "h", "-port", "7000", "-name", "a"}, 3, "h", 7000, ""},
        {{"-host", std::string(300, 'h'), "-port", "1", "-app", "a"}, 0, nullptr, 1, "a"},
        {{"-host", "h"}, 3, "", 0, ""},
        {{"-Version"}, 1, "", 0, ""},
        {{"-V"}, 1, "", 0, ""},
        {{"-v"}, 3, "", 0, ""},
        {{}, 3, "", 0, ""},
    };
    for (const auto& [line, result, host, port, application] : known) {
        char given_host[256], given_application[256];
        int given_port;
        auto argv = line.argv;
        EXPECT_EQ(parse_cmd_line(line.argc(), argv.data(), given_host, &given_port, given_application),
                  result);
        EXPECT_EQ(std::string(given_host), host ? host : std::string(255, 'h'));
        EXPECT_EQ(given_port, port);
        EXPECT_STREQ(given_application, application);
    }
}

TEST(CommandLine, NamedParameters) {
    CommandLine line{"-a", "1", "-b"};
    EXPECT_STREQ(ParamGetValue(line.argc(), line.argv.data(), "-a", "none"), "1");
    EXPECT_STREQ(ParamGetValue(line.argc(), line.argv.data(), "-b", "none"), "none");
    EXPECT_EQ(ParamIsPresent(line.argc(), line.argv.data(), "-b"), 1);
    EXPECT_EQ(ParamIsPresent(line.argc(), line.argv.data(), "program"), 0);
}

TEST(CommandLineDeathTest, UsageAndVersionEndTheProcess) {
    EXPECT_EXIT(print_usage("hub"), testing::ExitedWithCode(255), "");
    EXPECT_EXIT(print_version("1.2.3.4", ""), testing::ExitedWithCode(255), "");
}

TEST(CommandLine, NoticeMustFit) {
    char notice[100];
    EXPECT_TRUE(std::string(compose_notice(2026, notice, sizeof notice)).find("2026") != std::string::npos);
    EXPECT_EQ(compose_notice(2026, notice, 10), nullptr);
    EXPECT_EQ(compose_notice(2026, nullptr, 100), nullptr);
}

}  // namespace
