/*
 * Feeds a RefusalReport more than its limits let through, and checks what the captured log and the
 * alarm callback still get to hear.
 */
#include "server/log_database/refusal_report.h"

#include <gmock/gmock.h>

#include <vector>

#include "configuration/cfglib.h"
#include "server/events.h"

namespace {

TEST(RefusalReport, CountsWhatItNoLongerNamesAndTellsThatAtTheEnd) {
    testing::internal::CaptureStdout();
    CfgApplication application{};
    events().initialize("Hub");
    events().configure(&application, nullptr);
    {
        RefusalReport report([](int, const char*) {});
        // The limit of aside_ is 100, so 150 records leave 50 that are only counted. The
        // destructor tells of them at the closing brace.
        for (int i = 0; i < 150; i++) report.set_aside({}, "too long");
    }
    CGQVLogSystem::destroy_instance();
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, testing::HasSubstr(" 50 more log records are set aside"));
}

// As each of them may be another fault; but they don't flood anybody, and the last that is heard is true.
TEST(RefusalReport, EachFailureHasItsAlarm) {
    std::vector<int> alarms;
    RefusalReport report([&](int event, const char*) { alarms.push_back(event); });
    // The second call of each pair changes nothing, so a round gives one alarm and takes it back
    // once: four rounds, eight events.
    for (int i = 0; i < 4; i++) {
        report.refused();
        report.refused();
        report.stored();
        report.stored();
    }
    EXPECT_THAT(alarms, testing::ElementsAre(11052, 11053, 11052, 11053, 11052, 11053, 11052, 11053));
    for (int i = 0; i < 1000; i++) {
        report.refused();
        report.stored();
    }
    EXPECT_LT(alarms.size(), 100u);
    EXPECT_EQ(alarms.back(), 11052);
}

}  // namespace
