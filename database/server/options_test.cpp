#include "database/server/options.h"

#include <gtest/gtest.h>

using Set = ServerOptions::Set;

TEST(ServerOptions, TakesWhatFitsAndKeepsTheFormThatWorkersRead) {
    struct Case {
        const char* path;
        const char* value;
        Set result;
        const char* name;
        const char* kept;
    };
    const Case cases[] = {
        {"tarnwick/dbprocesses_per_client", "0", Set::Refused, "dbprocesses_per_client", "1"},
        {"tarnwick/dbprocesses_per_client", "99999999999", Set::Refused, "dbprocesses_per_client", "1"},
        {"tarnwick/db-request-timeout", "-5", Set::Done, "db-request-timeout", "-5"},
        {"Tarnwick/Autocommit", "FALSE", Set::Done, "autocommit", "off"},
        {"tarnwick/ignore_dbname", "1", Set::Done, "ignore_dbname", "yes"},
        {"tarnwick/ignore_dbname", "perhaps", Set::Refused, "ignore_dbname", "yes"},
        {"tarnwick/postgre_name", "mine", Set::Done, "postgre_name", "mine"},
        {"tarnwick/postgre_name", "", Set::Refused, "postgre_name", "mine"},
        {"polldbthread", "1", Set::Done, "postgre_name", "mine"},
        {"postgre_name", "x", Set::Unknown, "postgre_name", "mine"},
    };
    ServerOptions options;
    for (const auto& [path, value, result, name, kept] : cases) {
        EXPECT_EQ(options.set(path, value), result) << path << " = " << value;
        EXPECT_EQ(options.text(name), kept);
    }
}

TEST(ServerOptions, AreASectionOfTheApplications) {
    const KVListOwner application(TKVListFromString(
        "(\"log\"=(\"verbose\"=\"all\"),\"TarnwickThread\"=(\"verbose\"=\"3\",\"dbthread\"=\"on\","
        "\"tarnwick/msql_name\"=\"mine\",\"tarnwick/mssql/max-binding-memory\"=\"500\","
        "\"tarnwick/reconnect_timeout\"=\"soon\"))"));
    ServerOptions options;
    const auto refused = options.load(application.get());
    ASSERT_EQ(refused.size(), 1u);
    EXPECT_EQ(refused[0].first + '=' + refused[0].second, "tarnwick/reconnect_timeout=soon");
    EXPECT_EQ(options.verbose, 3);
    EXPECT_EQ(options.program(6), "mine");
    EXPECT_EQ(TKVListGetIntValue(options.worker_defaults(6).get(), "max-binding-memory"), 500);
    EXPECT_EQ(options.worker_defaults(7), nullptr);
}
