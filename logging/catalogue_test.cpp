#include "logging/catalogue.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include "foundation/files/files.h"
#include "logging/log_record.h"
#include "logging/testing.h"

using namespace quorvane;

namespace {

constexpr char example[] =
    "6F492BE0\n"
    "LMS|CFGQuorvane|8.5.100\n"
    "14000|4|VTRX_14000|Cannot connect to the control agent on port %d\n"
    "13001|4|VTRX_13001|Message %lu, type %d, from client %d not delivered to all|1\n"
    "90001:4524|2|VTRX_90001|Visitor '%s' left\n";

// The events of `content` in a catalogue, and what is said about it.
struct Loaded {
    LogCatalogue events;
    std::string told;

    explicit Loaded(const std::string& content, const char* lowest_version = "7.0.000",
                    LogCatalogue present = {})
        : events(std::move(present)) {
        const TestFolder folder;
        std::ofstream(folder.path + "a.lms") << content;
        testing::internal::CaptureStderr();
        events.load(folder.path + "a.lms", lowest_version);
        told = testing::internal::GetCapturedStderr();
    }
};

TEST(Catalogue, ReadsEventsFromAFile) {
    const Loaded loaded(example);
    EXPECT_EQ(loaded.told, "");
    ASSERT_EQ(loaded.events.size(), 3u);
    const LogEvent* event = loaded.events.find(13001);
    EXPECT_EQ(event->priority, LOG_MSG_ERROR);
    EXPECT_EQ(event->category, log_category_local);
    event = loaded.events.find(90001);
    EXPECT_EQ(event->id, 4524);
    EXPECT_EQ(event->priority, LOG_MSG_INFORMATION);
    EXPECT_EQ(event->category, 0);
    EXPECT_EQ(event->format, "Visitor '%s' left");
    EXPECT_EQ(loaded.events.find(4524), nullptr);
}

TEST(Catalogue, LeavesOutFilesThatItCannotTrust) {
    std::string changed = example;
    changed.replace(changed.find("left"), 4, "gone");
    Loaded loaded(changed);
    EXPECT_EQ(loaded.events.size(), 0u);
    EXPECT_NE(loaded.told.find("its checksum is"), std::string::npos) << loaded.told;
    loaded = Loaded(example, "8.5.101");
    EXPECT_EQ(loaded.events.size(), 0u);
    EXPECT_NE(loaded.told.find("8.5.101 is needed"), std::string::npos) << loaded.told;
    EXPECT_EQ(Loaded("").events.size(), 0u);
}

TEST(Catalogue, AnEventKeepsItsArguments) {
    const std::pair<const char*, bool> cases[] = {
        {"13001|2|X|%lu: %d did not reach all of %d", true},
        {"13001|2|X|Message %lu, type %d", false},
        {"13001|2|X|Message %s, type %d, from client %d", false},
        {"13001|2|X|%lu %d %d 100%%", false},
        {"13001|2|X|%lld %d %d", false},
        {"13001|2|X|%lu %d %d %", false},
        {"13001|6|X|%lu %d %d", false},
        {"13001|X|%lu %d %d", false},
        {"-1|2|X|text", false},
        {"5:6:7|2|X|text", false},
        {"5|2|X|text|1|2", false},
        {"", true},
    };
    for (const auto& [line, good] : cases) {
        LogCatalogue events = LogCatalogue::built_in();
        testing::internal::CaptureStderr();
        events.add(std::string("\nLMS|a|1\n") + line, "a.lms", nullptr);
        EXPECT_EQ(testing::internal::GetCapturedStderr() == "", good) << line;
        EXPECT_EQ(events.size(), LogCatalogue::built_in().size());
        EXPECT_EQ(events.find(13001)->category, log_category_local) << "what loops must not start to";
    }
}

// The files with their right checksums hold all events that the system's programs log.
TEST(Catalogue, BuiltInFilesAreWhole) {
    const std::string folder = CATALOGUE_FOLDER;
    for (const char* name : {"common.lms", "CFGQuorvane.lms"}) {
        const auto content = read_whole_file(folder + name);
        ASSERT_TRUE(content);
        char checksum[9];
        snprintf(checksum, sizeof checksum, "%08X", fget_crc((folder + name).c_str(), 8));
        EXPECT_EQ(content->substr(0, 8), checksum) << name << " must begin with the second";
    }
    const int ids[] = {2110,  8105,  8106,
                       1000,  2001,  2002,  2003,  2005,  2024,  2107,  2108,  2109,  3007,  4003,  4004,
                       4105,  4106,  4107,  4500,  4501,  4502,  4503,  4504,  4505,  4520,  4524,  4526,
                       4560,  4562,  5020,  5021,  5022,  5023,  5024,  5060,  5061,  5063,  6053,  6082,
                       7002,  7041,  8103,  8104,  10727, 10734, 10736, 10737, 10739, 10741, 10743, 10745,
                       10749, 10750, 10053, 10054, 10055, 11000, 11001, 11050, 11051, 11003, 11004, 11005, 11006,
                       11007, 11008, 11009, 11010, 11011, 11012, 11013, 11014, 11015, 11016, 11020, 11021,
                       11052, 11053, 12002, 12003, 12004, 12005, 12006, 12007, 12010, 12011, 12012, 13000,
                       13001, 13002, 13004, 14000, 20054, 20055, 22000, 23000, 23001, 23002, 23003, 23004,
                       23005, 23006, 23010, 24000, 24001};
    for (int id : ids) EXPECT_NE(LogCatalogue::built_in().find(id), nullptr) << id;
    EXPECT_EQ(LogCatalogue::built_in().size(), std::size(ids));
}

}  // namespace
