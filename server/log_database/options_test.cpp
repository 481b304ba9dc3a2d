/*
 * Checks how values carry over from one reading to the next. Each case passes a section's text and
 * the options so far to a helper, which returns the options after it. Thus one starting state
 * serves several cases.
 */
#include "server/log_database/options.h"

#include <gmock/gmock.h>

#include <string>

#include "foundation/lists/kvlist.h"

using testing::HasSubstr;

namespace {

// Takes the values as a copy, so the caller's stay as they were.
LogDatabaseOptions read(const char* options, LogDatabaseOptions values) {
    const KVListOwner all(TKVListFromString((std::string("(\"messages\"=(") + options + "))").c_str()));
    CfgApplication application{};
    application.options = all.get();
    values.read(application);
    return values;
}

TEST(LogDatabaseOptions, WhatCannotBeReadChangesNothing) {
    const LogDatabaseOptions start;
    EXPECT_EQ(read(R"("db_storage"="ture")", start)["db_storage"], LogDatabaseOptions::undecided);
    const LogDatabaseOptions on =
        read(R"("db_storage"="Yes", "log-queue-size"="500", "lmid-range"="7")", start);
    EXPECT_EQ(on["db_storage"], 1);
    EXPECT_EQ(on["log-queue-size"], 500);
    EXPECT_EQ(on["lmid-range"], 7);

    // Starts from values that differ from the defaults: 500 shows that the old one was kept, and
    // 2500 instead of 7 that the default came back.
    const LogDatabaseOptions misspelt =
        read(R"("db_storage"="ture", "log-queue-size"="10k", "lmid-range"="20000")", on);
    EXPECT_EQ(misspelt["db_storage"], 1);
    EXPECT_EQ(misspelt["log-queue-size"], 500);
    EXPECT_EQ(misspelt["lmid-range"], 2500) << "out of range";
    EXPECT_EQ(read("", on)["log-queue-size"], 0) << "absent";
    EXPECT_THAT(read(R"("log-queue-exp-time"="-5")", on).listed(), HasSubstr("\tlog-queue-exp-time=0\n"));
}

// Off deletes what waits: that takes more than a line that is gone, or misspelt.
TEST(LogDatabaseOptions, OnlyAWordSwitchesStorageOff) {
    const LogDatabaseOptions on = read(R"("db_storage"="on")", {});
    EXPECT_EQ(read("", {})["db_storage"], LogDatabaseOptions::undecided);
    // The misspelt name matches no row, so db_storage counts as absent and stays on.
    EXPECT_EQ(read(R"("db_storge"="on")", on)["db_storage"], 1);
    EXPECT_EQ(read(R"("db_storage"="off")", on)["db_storage"], 0);
}

}  // namespace
