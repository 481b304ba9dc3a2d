/*
 * Checks what each option falls back to when its text is wrong, out of range or gone. Readings are
 * chained, each starting from the values of an earlier one, because the outcome often depends on
 * what was valid before.
 */
#include "server/messages_options.h"

#include <gmock/gmock.h>

#include <string>

#include "foundation/lists/kvlist.h"

using testing::HasSubstr;

namespace {

// The values come as a copy, so one starting point serves several readings. The list is freed on
// return, which does no harm as the values keep their own texts.
MessagesOptions read(const char* options, MessagesOptions values) {
    const KVListOwner all(TKVListFromString((std::string("(\"messages\"=(") + options + "))").c_str()));
    values.read(all.get());
    return values;
}

TEST(MessagesOptions, WhatCannotBeReadChangesNothing) {
    const MessagesOptions start;
    EXPECT_EQ(read(R"("db_storage"="ture")", start)["db_storage"], MessagesOptions::undecided);
    const MessagesOptions on = read(R"("db_storage"="Yes", "log-queue-size"="500", "lmid-range"="7")", start);
    EXPECT_EQ(on["db_storage"], 1);
    EXPECT_EQ(on["log-queue-size"], 500);
    EXPECT_EQ(on["lmid-range"], 7);

    // "10k" is no number and leaves 500; 20000 is one, but above 10000, and brings back the
    // default.
    const MessagesOptions misspelt =
        read(R"("db_storage"="ture", "log-queue-size"="10k", "lmid-range"="20000")", on);
    EXPECT_EQ(misspelt["db_storage"], 1);
    EXPECT_EQ(misspelt["log-queue-size"], 500);
    EXPECT_EQ(misspelt["lmid-range"], 2500) << "out of range";
    EXPECT_EQ(read("", on)["log-queue-size"], 0) << "absent";
    EXPECT_THAT(read(R"("log-queue-exp-time"="-5")", on).listed(), HasSubstr("\tlog-queue-exp-time=0\n"));
}

// Off deletes what waits: that takes more than a line that is gone, or misspelt.
TEST(MessagesOptions, OnlyAWordSwitchesStorageOff) {
    const MessagesOptions on = read(R"("db_storage"="on")", {});
    EXPECT_EQ(read("", {})["db_storage"], MessagesOptions::undecided);
    // With its name misspelt, the option is simply absent, and storage stays on.
    EXPECT_EQ(read(R"("db_storge"="on")", on)["db_storage"], 1);
    EXPECT_EQ(read(R"("db_storage"="off")", on)["db_storage"], 0);
}

TEST(MessagesOptions, TheLevelOfTraceLinesTellsThatItIsWrongOrGone) {
    const MessagesOptions start, wrong = read(R"("debug_level"="low")", start), gone = read("", wrong);
    // It was absent before too, so nothing is new and the default 1 stays; the 3 for a removed
    // option needs a text that went away.
    EXPECT_EQ(read("", start)["debug_level"], 1);
    EXPECT_EQ(wrong["debug_level"], 0);
    EXPECT_EQ(gone["debug_level"], 3);
    EXPECT_TRUE(gone.has_changed("debug_level"));
    EXPECT_FALSE(read("", gone).has_changed("debug_level"));
}

}  // namespace
