/*
 * Checks how message files are read, when a whole file is turned down, and that a replaced text
 * keeps to the arguments of the event. `Loaded` takes the full way through load(), with a real
 * file and its checksum. The tests of single lines call add() directly, which does not look at the
 * first line, so their texts begin with an empty one. Refusals are told on standard error, which
 * is why it is captured around the calls.
 */
#include "logging/catalogue.h"

#include <gtest/gtest.h>

#include <fstream>

#include "logging/log_record.h"
#include "logging/testing.h"

using namespace quorvane;

namespace {

// The first line is the checksum that load() compares, so any change to the text needs a new one
// there, or the whole file is refused.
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
        // The stream is a temporary and closes at the end of this statement, so the content is on
        // disk before load() reads it.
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
    // The line begins with 90001:4524: the first number finds the event and the second is shown.
    // The second is no key, so looking for 4524 finds nothing.
    EXPECT_EQ(event->id, 4524);
    EXPECT_EQ(event->priority, LOG_MSG_INFORMATION);
    EXPECT_EQ(event->category, 0);
    EXPECT_EQ(event->format, "Visitor '%s' left");
    EXPECT_EQ(loaded.events.find(4524), nullptr);
}

TEST(Catalogue, LeavesOutFilesThatItCannotTrust) {
    std::string changed = example;
    // The checksum line stays as it was, so it no longer fits the text.
    changed.replace(changed.find("left"), 4, "gone");
    Loaded loaded(changed);
    EXPECT_EQ(loaded.events.size(), 0u);
    EXPECT_NE(loaded.told.find("its checksum is"), std::string::npos) << loaded.told;
    // Here the checksum is right and only the version is too low, 8.5.100 against 8.5.101.
    loaded = Loaded(example, "8.5.101");
    EXPECT_EQ(loaded.events.size(), 0u);
    EXPECT_NE(loaded.told.find("8.5.101 is needed"), std::string::npos) << loaded.told;
    EXPECT_EQ(Loaded("").events.size(), 0u);
}

TEST(Catalogue, AnEventKeepsItsArguments) {
    // Each line tries to replace 13001, which takes %lu, %d and %d, or is malformed. True means
    // that nothing was told: the first changes only the wording, and the last is empty and
    // skipped.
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
    LogCatalogue known = LogCatalogue::built_in();
    known.add(program_events, "list", nullptr);
    for (const auto& [line, good] : cases) {
        LogCatalogue events = known;
        testing::internal::CaptureStderr();
        events.add(std::string("\nLMS|a|1\n") + line, "a.lms", nullptr);
        EXPECT_EQ(testing::internal::GetCapturedStderr() == "", good) << line;
        // A good line replaces an event and a bad one adds none, so the size stays the same either
        // way.
        EXPECT_EQ(events.size(), known.size());
        // The line that is taken names no category, yet the event stays local.
        EXPECT_EQ(events.find(13001)->category, log_category_local) << "what loops must not start to";
    }
}

TEST(Catalogue, AnEventNeverGetsArgumentsOfAnother) {
    const char* const text = "Event 5061, whose text was refused";
    const std::string head = "\nLMS|a|8.5\n";
    // Lines to add, each with the format that 5061 must have afterwards.
    const std::pair<std::string, std::string> cases[] = {
        {head + "5061|4|X|My number is %d", text},       {head + "5061:7|6|X|A wrong level", text},
        {head + "5061|4|X|My number is %q", text},       {head + "5061|4|X|Ready", "Ready"},
        {"\nLMS|a|6.0\n5061|4|X|My number is %d", text}, {"\nno head\n5061|4|X|My number is %d", text},
    };
    LogCatalogue present;
    // Level 2 here makes the raise to error visible below.
    present.add(head + "5061|2|X|Of %s|1", "list", nullptr);
    for (const auto& [lines, logged] : cases) {
        // "Ready" takes no arguments and would be refused against "Of %s", so that case starts
        // from the built-in events.
        LogCatalogue events = lines.ends_with("Ready") ? LogCatalogue::built_in() : present;
        testing::internal::CaptureStderr();
        events.add(lines, "a.lms", "7.0", RefusedEvent::shows_number);
        testing::internal::GetCapturedStderr();
        EXPECT_EQ(events.find(5061)->format, logged) << lines;
        EXPECT_EQ(events.find(5061)->priority, LOG_MSG_ERROR);
        EXPECT_EQ(events.find(5061)->id, 5061);
    }
}

TEST(Catalogue, TheCommonFileIsWhole) {
    expect_whole_message_file(CATALOGUE_FOLDER "common.lms");
}

}  // namespace
