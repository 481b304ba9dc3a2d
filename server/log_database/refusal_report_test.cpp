#include "server/log_database/refusal_report.h"

#include <gmock/gmock.h>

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
        for (int i = 0; i < 150; i++) report.set_aside({}, "too long");
    }
    CGQVLogSystem::destroy_instance();
    const std::string log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, testing::HasSubstr(" 50 more log records are set aside"));
}

}  // namespace
