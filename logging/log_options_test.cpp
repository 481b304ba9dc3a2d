/*
 * Checks how options are read from the two sources and what lines records become. read() builds a
 * section and a command line and passes both to read_log_options; lines() formats one record in
 * UTC, so that the expected times hold in any time zone. Two tests touch state of the whole
 * process: one sets the code page in a child process, the other changes the locale and sets it
 * back at its end.
 */
#include "logging/log_options.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <clocale>
#include <thread>

#include "connection/framing/addp_protocol.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/safe.h"
#include "logging/log_lines.h"
#include "logging/testing.h"

using namespace quorvane;

namespace {

// Options as they stand in the configuration, and on the command line.
TLogOptions read(std::initializer_list<std::pair<const char*, const char*>> section,
                 std::vector<const char*> words = {}) {
    // Only the outer list has an owner here; the section goes into it. Its name "Log" also shows
    // that case doesn't matter.
    const KVListOwner options(TKVListCreate());
    TKVList* log = TKVListCreate();
    for (const auto& [name, value] : section) TKVListAddString(log, name, value);
    TKVListInsertList(options.get(), "Log", log);
    // The search begins at word 1, behind the program's name.
    words.insert(words.begin(), "program");
    return read_log_options(options.get(), static_cast<int>(words.size()), const_cast<char**>(words.data()));
}

using Outputs = std::map<std::string, int>;

TEST(LogOptions, WithoutAnyStandardRecordsGoToTheConsole) {
    // With no words the command line isn't touched, so a null is fine.
    const TLogOptions options = read_log_options(nullptr, 0, nullptr);
    EXPECT_EQ(options.verbose, LOG_MSG_ERROR);
    EXPECT_EQ(options.outputs, (Outputs{{"stdout", LOG_MSG_DEBUG}}));
}

TEST(LogOptions, AnOutputGetsTheLowestLevelThatNamesIt) {
    // The file is named for alarm and for trace and gets the lower level. The case, the spaces and
    // the last comma change nothing.
    const TLogOptions options =
        read({{"verbose", "Debug"}, {"alarm", "STDERR , /var/log/hub"}, {"trace", "/var/log/hub,network,"}});
    EXPECT_EQ(options.verbose, LOG_MSG_DEBUG);
    EXPECT_EQ(options.outputs, (Outputs{{"stderr", LOG_MSG_ALARM},
                                        {"/var/log/hub", LOG_MSG_INFORMATION},
                                        {"network", LOG_MSG_INFORMATION}}));
}

TEST(LogOptions, TheCommandLineWins) {
    // "-log-alarm" is followed by another option and "-log-verbose" by nothing, so neither has a
    // value. Outputs of one option aren't merged: "b" replaces "a". In the same way "3hr" replaces
    // "2 MB" and leaves no size. An underscore in a name does for the hyphen.
    const TLogOptions options =
        read({{"standard", "a"}, {"time_format", "iso"}, {"segment", "2 MB"}, {"message-format", "full"}},
             {"-log-alarm", "-x", "-log-standard", "b", "-LOG-Segment", "3hr", "-log-verbose"});
    EXPECT_EQ(options.outputs, (Outputs{{"b", LOG_MSG_ERROR}}));
    EXPECT_EQ(options.segment_hours, 3u);
    EXPECT_EQ(options.segment_size, 0u);
    EXPECT_TRUE(options.iso_time);
    EXPECT_TRUE(options.full_format);
}

TEST(LogOptions, NamesTheGoodValuesInstead) {
    const TLogOptions options = read({{"verbose", "loud"},
                                      {"segment", "10"},
                                      {"expire", "-3"},
                                      {"buffering", "maybe"},
                                      {"time-convert", "mars"}},
                                     {"-log-segment", "1KB2", "-log-expire", "7 days"});
    // One each for verbose, buffering and time-convert, and two for segment, which is bad in both
    // sources. The "-3" isn't among them: "7 days" was taken first.
    ASSERT_EQ(options.faults.size(), 5u);
    EXPECT_EQ(options.faults[0],
              "Option 'verbose' can't have the value 'loud', it can be debug, trace, interaction, standard, "
              "alarm or none");
    EXPECT_EQ(options.verbose, LOG_MSG_ERROR);
    EXPECT_EQ(options.segment_size, 0u);
    EXPECT_EQ(options.expire_days, 7u);
    EXPECT_FALSE(options.buffering);
    EXPECT_EQ(read({{"verbose", "none"}}).verbose, log_nothing);
    EXPECT_EQ(read({{"expire", "5"}}).expire_files, 5u);
    // This many bytes don't fit into 32 bits.
    EXPECT_EQ(read({{"segment", "5000 MB"}}).segment_size, 5000ull << 20);
    EXPECT_TRUE(read({{"buffering", "Y"}}).buffering);
}

std::string lines(const TLogMessage& record, TLogOptions options = {}) {
    options.utc = true;
    std::string text;
    append_log_lines(text, record, options);
    return text;
}

TEST(LogLines, ShortAndFull) {
    EXPECT_EQ(lines(log_record()), "10:15:30.123 standard 05060 Application started\n");
    // The nearest numbers outside the table of level names.
    for (const int priority : {-1, 6})
        EXPECT_EQ(lines(log_record("a", priority)), "10:15:30.123 unknown 05060 a\n");
    TLogOptions full;
    full.full_format = full.iso_time = true;
    EXPECT_EQ(lines(log_record(), full),
              "2024-03-01T10:15:30.123 standard host1 hub VTRX-42-05060 Application started\n");
    // Three blanks stand for 0x7F and the two bytes of U+009B. The letter C3 A4, the single 82,
    // U+0082 and the unfinished E0 at the end stay as they are.
    EXPECT_EQ(lines(log_record("a\nb\tc\x7F\xC2\x9B\xC3\xA4\x82\xC2\x82\xE0")),
              "10:15:30.123 standard 05060 a b c   \xC3\xA4\x82\xC2\x82\xE0\n");
}

// The process's code page is fixed at first use, hence a process for the test.
TEST(LogLinesDeathTest, KeepTheLettersOfShiftJis) {
    // The bytes C2 8E in the middle look like U+008E in UTF-8, but belong to two letters here. The
    // variable must be set before the first record is formatted.
    const auto are_kept = [] {
        setenv("VTRX_TRANSLOCALCP", "ja_JP.SJIS", 1);
        return lines(log_record("\x82\xC2\x8E\x9A")).ends_with(" \x82\xC2\x8E\x9A\n");
    };
    // GoogleTest runs suites whose names end in DeathTest before the others, so no earlier test
    // has fixed the code page that the child process starts with.
    EXPECT_EXIT(_exit(are_kept() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// Any client can send such records.
TEST(LogLines, TheLastSecondIsNoMarkForNone) {
    TLogMessage record = log_record("a");
    record.timeGenerated = -1;
    // A new thread has no formatted second yet. Were -1 the mark for that, the date would stay
    // empty.
    std::thread([&] { EXPECT_NE(lines(record), ""); }).join();  // the first of its thread
    // The last second that 32 bits without a sign can hold.
    record.timeGenerated = static_cast<long>(0xFFFFFFFF);
    TLogOptions iso;
    iso.iso_time = true;
    EXPECT_EQ(lines(record, iso), "2106-02-07T06:28:15.123 standard 05060 a\n");
}

TEST(LogLines, AnotherDayBeginsWithItsDate) {
    LogDay day;
    TLogOptions options;
    options.utc = true;
    TLogMessage record = log_record("a");
    std::string text;
    // Hours added to 10:15 on 1 March: 23:15, then 00:15 of the next day, which gets its date, and
    // the same time again, which doesn't. The step of -72 goes back to 29 February and gets a date
    // as well.
    for (const int hours : {0, 13, 1, 0, 24, -72, 24}) {
        record.timeGenerated += hours * 3600;
        append_log_lines(text, record, options, day.is_over(record, true));
    }
    EXPECT_EQ(text,
              "10:15:30.123 standard 05060 a\n23:15:30.123 standard 05060 a\n"
              "2024-03-02T00:15:30.123 standard 05060 a\n00:15:30.123 standard 05060 a\n"
              "2024-03-03T00:15:30.123 standard 05060 a\n"
              "2024-02-29T00:15:30.123 standard 05060 a\n2024-03-01T00:15:30.123 standard 05060 a\n");
}

TEST(LogLines, AttachedDataFollows) {
    TLogMessage record = log_record("a");
    // The size 13, one attribute, its zero byte, then a name of 3 bytes and a value of 1. The
    // literal is split because the escape \x01 would take the 7 as a further digit. The line feed
    // in the name comes out as a space.
    char attributes[] =
        "\x00\x0D\x00\x01\x00\x00\x03II\n\x00\x01"
        "7";
    record.data = attributes;
    record.datalen = 13;
    record.dataFmt = LOG_DATA_FMT_ATTRIBUTES;
    EXPECT_EQ(lines(record), "10:15:30.123 standard 05060 a\n\tII  = 7\n");
    std::string packet(1000, 'x');
    record.data = packet.data();
    record.datalen = 1000;
    record.dataFmt = LOG_DATA_FMT_HEX;
    const std::string text = lines(record);
    // The head line and 16 lines of 16 bytes: of the 1000 bytes the first 256 are shown, and the
    // last line begins at f0.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 1 + 256 / 16);
    EXPECT_NE(text.find("\n\t000000f0   78 78"), std::string::npos) << text;
}

// An application may take its user's locale.
TEST(LogOptions, NamesAndPeriodsAreTheSameInAnyLocale) {
    // German writes a comma in 2.5, and Turkish has another small letter for I; either would break
    // reading that follows the locale.
    for (const char* locale : {"C", "de_DE.UTF-8", "tr_TR.UTF-8"}) {
        // A locale that the machine doesn't have is passed over.
        if (!setlocale(LC_ALL, locale)) continue;
        EXPECT_EQ(safe_stricmp("TIMEOUT", "timeout"), 0) << locale;
        EXPECT_EQ(read({{"VERBOSE", "INTERACTION"}}).verbose, LOG_MSG_INTERACTION) << locale;

        const XKVListOwner parameters(XKVListCreate());
        XKVListAddString(parameters.get(), "protocol", "ADDP");
        XKVListAddString(parameters.get(), "addp-timeout", "2.5");
        XKVListAddString(parameters.get(), "addp-remote-timeout", "0.5");
        testing::internal::CaptureStderr();
        // The periods are read from what Configure writes to stderr.
        ConnADDPProtocol().Configure(parameters.get());
        EXPECT_THAT(testing::internal::GetCapturedStderr(),
                    testing::HasSubstr("local 2500 msec, remote 500 msec"))
            << locale;
    }
    // The locale belongs to the process and would reach the tests that follow.
    setlocale(LC_ALL, "C");
}

}  // namespace
