#include "database/server/options.h"

#include <gmock/gmock.h>

using namespace quorvane;

using testing::ElementsAre;

namespace {

class ThreadOptionsTest : public testing::Test {
protected:
    std::vector<std::string> refused;
    ThreadOptions options{
        [this](const std::string& path, const std::string& value) { refused.push_back(path + '=' + value); }};
    std::string value(const char* name) const { return options.tarnwick().getPropertyValue(name); }
    void load(const std::string& section, bool is_default = false) {
        const std::string all = "(\"log\"=(\"verbose\"=\"all\"),\"TarnwickThread\"=(" + section + "))";
        options.load(KVListOwner(TKVListFromString(all.c_str())).get(), is_default);
    }
};

}  // namespace

TEST_F(ThreadOptionsTest, TakeWhatFitsAndKeepTheFormThatWorkersRead) {
    struct Case {
        const char* path;
        const char* value;
        bool is_taken;
        const char* name;
        const char* kept;
    };
    const Case cases[] = {
        {"tarnwick/dbprocesses_per_client", "0", false, "dbprocesses_per_client", "1"},
        {"tarnwick/dbprocesses_per_client", "99999999999", false, "dbprocesses_per_client", "1"},
        {"tarnwick/db-request-timeout", "-5", true, "db-request-timeout", "-5"},
        {"Tarnwick/Autocommit", "FALSE", true, "autocommit", "off"},
        {"tarnwick/ignore_dbname", "1", true, "ignore_dbname", "yes"},
        {"tarnwick/ignore_dbname", "perhaps", false, "ignore_dbname", "yes"},
        {"tarnwick/postgre_name", "mine", true, "postgre_name", "mine"},
        {"tarnwick/postgre_name", "", false, "postgre_name", "mine"},
        {"/TarnwickThread/tarnwick/postgre_name", "other", true, "postgre_name", "other"},
        {"polldbthread", "1", true, "postgre_name", "other"},
        {"postgre_name", "x", false, "postgre_name", "other"},
    };
    for (const auto& [path, given, is_taken, name, kept] : cases) {
        EXPECT_EQ(options.set(path, given), is_taken) << path << " = " << given;
        EXPECT_EQ(value(name), kept);
    }
}

TEST_F(ThreadOptionsTest, AreASectionOfTheApplications) {
    load(
        "\"verbose\"=\"3\",\"dbthread\"=\"on\",\"tarnwick/msql_name\"=\"mine\","
        "\"tarnwick/mssql/max-binding-memory\"=\"500\",\"tarnwick/reconnect_timeout\"=\"soon\"");
    EXPECT_THAT(refused, ElementsAre("tarnwick/reconnect_timeout=soon"));
    EXPECT_EQ(GetAppVerboseLevel(), 3);
    EXPECT_EQ(options.tarnwick().GetProcessName(6), "mine");
    EXPECT_EQ(TKVListGetIntValue(options.tarnwick().GetDravelOptions(6).get(), "max-binding-memory"), 500);
    EXPECT_EQ(options.tarnwick().GetDravelOptions(7), nullptr);
}

TEST_F(ThreadOptionsTest, AreRefusedOnceAndAgainAfterACorrection) {
    for (const char* timeout : {"soon", "soon", "5", "soon"}) {
        load("\"tarnwick/reconnect_timeout\"=\"" + std::string(timeout) + '"');
        options.set("debug", "much");
    }
    EXPECT_THAT(refused, ElementsAre("tarnwick/reconnect_timeout=soon", "debug=much",
                                     "tarnwick/reconnect_timeout=soon"));
}

TEST_F(ThreadOptionsTest, StayUntilTheyAreNamed) {
    const char* first = "\"debug\"=\"2\",\"verbose\"=\"3\",\"tarnwick/host\"=\"10.0.0.1\"";
    load(first);
    options.load(nullptr);
    load("\"tarnwick/client_stop_timeout\"=\"5\"");
    EXPECT_EQ(value("host"), "10.0.0.1");
    EXPECT_EQ(options.debug() + GetAppVerboseLevel(), 5);
    load(first, true);
    EXPECT_EQ(value("host"), "localhost");
    EXPECT_EQ(options.debug() + GetAppVerboseLevel(), 0);
    EXPECT_EQ(value("client_stop_timeout"), "5");
}
