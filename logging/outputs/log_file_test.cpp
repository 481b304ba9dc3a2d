/*
 * Tests LogFile in real folders, and Console on a captured stdout, by reading back what arrived.
 * The helper log() flushes after its record, so the result can be checked right after the call.
 * Failures are real ones: files deleted from outside, a descriptor limit of 0, /dev/full, and
 * small tmpfs mounts, whose tests are skipped if mounting fails. The common header, the limit,
 * stdout and the mounts outlive a test, so the tests put them back.
 */
#include "logging/outputs/log_file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "logging/outputs/console.h"
#include "logging/testing.h"

using namespace quorvane;

namespace {

// Times in the expected texts, such as 10:15:30.123, then don't depend on the machine's zone. The
// names of segments still have local time.
TLogOptions utc_options() {
    TLogOptions options;
    options.utc = true;
    return options;
}

void log(LineWriter& writer, const TLogMessage& record) {
    writer.write(record);
    writer.flush();
}

TEST(LogFile, BeginsWithTheHeaderAndKeepsWhatWasWritten) {
    TestFolder folder;
    set_common_segment_header("Quorvane");
    {
        LogFile file(folder.path + "hub", utc_options());
        log(file, log_record());
        EXPECT_EQ(folder.text(), "Quorvane\n\n10:15:30.123 standard 05060 Application started\n");
    }
    // The text is shared by the whole process and would head the segments of later tests, too.
    set_common_segment_header("");
    ASSERT_EQ(folder.files().size(), 1u);
    EXPECT_THAT(folder.files()[0], testing::MatchesRegex("hub\\.[0-9]{8}_[0-9]{6}_[0-9]{3}\\.log"));
    const auto rights = std::filesystem::status(folder.path + folder.files()[0]).permissions();
    // The umask may take away more than 0640 does, so this asks just that no other bit is set.
    EXPECT_EQ(static_cast<int>(rights) & ~0640, 0);
}

TEST(LogFile, MakesItsFolderOrSaysAtOnceThatItCannot) {
    const TestFolder folder;
    LogFile file(folder.path + "new/logs/hub", utc_options());
    file.begin();
    log(file, log_record());
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path + "new/logs"), {}), 1);

    std::ofstream(folder.path + "file");
    testing::internal::CaptureStderr();
    LogFile(folder.path + "file/hub", utc_options()).begin();
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr("Folder '" + folder.path + "file', which the log's options name"));
}

TEST(LogFile, ADeletedFileIsFollowedByAnotherAlsoWithItsFolder) {
    TestFolder folder;
    LogFile file(folder.path + "hub", utc_options());
    log(file, log_record("1"));
    // The open descriptor would still take lines, into a file without a name. The next flush sees
    // its link count of 0 and opens another segment.
    std::filesystem::remove(folder.path + folder.files()[0]);
    log(file, log_record("2"));
    EXPECT_EQ(folder.text(), "10:15:30.123 standard 05060 2\n");
    std::filesystem::remove_all(folder.path);
    log(file, log_record("3"));
    EXPECT_EQ(folder.text(), "10:15:30.123 standard 05060 3\n");
}

TEST(LogFile, GoesOnInItsSegmentWithoutADescriptorForTheNext) {
    TestFolder folder;
    TLogOptions options = utc_options();
    // A first record always goes into the segment that is there, as a new one would be no better.
    // After it, each record asks for the next segment.
    options.segment_size = 1;
    LogFile file(folder.path + "hub", options);
    log(file, log_record("1"));
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // A soft limit of 0 refuses new descriptors and leaves open ones usable. The hard limit stays,
    // as an ordinary process couldn't raise it again.
    const rlimit none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    log(file, log_record("2"));
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(folder.text(), "10:15:30.123 standard 05060 1\n10:15:30.123 standard 05060 2\n");
    log(file, log_record("3"));
    EXPECT_EQ(folder.files().size(), 2u);
}

// As the last hour of summer time leaves it.
TEST(LogFile, ExpiryKeepsThePresentSegmentWhateverItsName) {
    TestFolder folder;
    // By name this would be the newest. With expire_files 1 the one other segment has to go, and
    // the present one, though its name sorts first, has to stay.
    const std::string older = folder.path + "hub.29990101_000000_000.log";
    std::ofstream(older) << "older";
    TLogOptions options = utc_options();
    options.expire_files = 1;
    LogFile file(folder.path + "hub", options);
    log(file, log_record("1"));
    EXPECT_EQ(folder.text(), "10:15:30.123 standard 05060 1\n");
}

TEST(LogFile, SegmentsEndAtTheirSizeOrHoursAndExpire) {
    TestFolder folder;
    std::ofstream(folder.path + "hub.20200101_000000_000.log") << "old";
    // This one and the next two must survive: a suffix that is too long, the name of another log,
    // and a link, which isn't a regular file.
    std::ofstream(folder.path + "hub.20200101_000000_000.log.gz") << "other";
    std::ofstream(folder.path + "hub2.20200101_000000_000.log") << "other";
    std::filesystem::create_symlink("/dev/null", folder.path + "hub.20200101_000000_001.log");
    TLogOptions options = utc_options();
    options.segment_size = 1024;
    options.expire_files = 3;
    options.segment_header = "head";
    LogFile file(folder.path + "hub", options);
    const auto text = [](int number) { return std::string(200, static_cast<char>('0' + number)); };
    for (int i = 0; i < 40; i++) log(file, log_record(text(i).c_str()));  // four to a segment
    // Three segments that expire_files leaves, and the three files that aren't the log's.
    ASSERT_EQ(folder.files().size(), 3u + 3) << testing::PrintToString(folder.files());
    for (const std::string& name : folder.files())
        if (name > "hub.2021" && name < "hub2") {
            // 6 is "head" with two line ends, 28 is "10:15:30.123 standard 05060 ", and 1 is the
            // end of the line: 922 bytes, while a fifth record would make 1151 of 1024.
            EXPECT_EQ(std::filesystem::file_size(folder.path + name), 6 + 4 * (28 + 200 + 1)) << name;
        }
    // The last three segments hold the records 28 to 39.
    EXPECT_NE(folder.text().find(text(40 - 3 * 4)), std::string::npos) << "the newest stay";

    options.segment_size = 0;
    options.segment_hours = 2;
    options.expire_files = 0;
    file.configure(options);
    const size_t before = folder.files().size();
    TLogMessage later = log_record();
    for (int hours : {1, 3}) {
        // Age is measured by the record's time, so nobody has to wait: one hour is within the
        // limit of two, three are beyond it.
        later.timeGenerated = time(nullptr) + hours * 3600;
        log(file, later);
        EXPECT_EQ(folder.files().size(), before + (hours > 2)) << hours;
    }

    options.expire_days = 3;
    file.configure(options);
    const auto old = std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * 4);
    // By name, the .gz file and the link come first, so index 2 is the oldest real segment.
    std::filesystem::last_write_time(folder.path + folder.files()[2], old);
    const std::string expired = folder.files()[2];
    later.timeGenerated += 3 * 3600;
    log(file, later);
    EXPECT_FALSE(std::filesystem::exists(folder.path + expired));
    // The segment opened at three hours is the one more; since then one was opened and one
    // expired.
    EXPECT_EQ(folder.files().size(), before + 1);

    options.segment_hours = 0;
    // With no limit on size or hours no new segment starts, so expiry has to come from configure()
    // in the first round and from the first record of a new day in the second.
    for (const bool is_next_day : {false, true}) {
        const std::string oldest = folder.path + folder.files()[2];
        std::filesystem::last_write_time(oldest, old);
        later.timeGenerated += 24 * 3600;
        is_next_day ? log(file, later) : file.configure(options);
        EXPECT_FALSE(std::filesystem::exists(oldest)) << is_next_day;
    }
}

TEST(LogFile, AFullDiskCostsLinesAndNothingElse) {
    TestFolder folder;
    if (mount("tmpfs", folder.path.c_str(), "tmpfs", 0, "size=64k") != 0) GTEST_SKIP() << "cannot mount";
    const std::string filler = folder.path + "filler";
    std::ofstream(filler) << std::string(40000, 'x');
    testing::internal::CaptureStderr();
    {
        LogFile file(folder.path + "hub", utc_options());
        const std::string text(100, 'a');
        // These need 1000 * 129 = 129000 bytes, and of the 65536 the filler leaves at most 25536.
        for (int i = 0; i < 1000; i++) log(file, log_record(text.c_str()));
        const std::string name = folder.path + folder.files()[1];
        const std::string full = read_whole_file(name).value();
        const size_t kept = std::count(full.begin(), full.end(), '\n');
        EXPECT_TRUE(full.ends_with("a\n"));
        EXPECT_GT(kept, 0u);

        std::filesystem::remove(filler);
        // Longer than the retry interval of one second; before that, the record would just be
        // counted as lost.
        std::this_thread::sleep_for(std::chrono::milliseconds(1100));
        log(file, log_record("again"));
        EXPECT_EQ(read_whole_file(name).value(), full + "10:15:30.123 standard 00000 " +
                                                     std::to_string(1000 - kept) +
                                                     " records were lost here: No space left on device\n"
                                                     "10:15:30.123 standard 05060 again\n");

        std::filesystem::resize_file(name, 0);
        std::ofstream(filler) << std::string(1 << 16, 'x');
        // The file's size is read anew before writing, so the cut after the failure goes back to
        // 0. A cut to the old length would fill the file with zeros.
        log(file, log_record(text.c_str()));
        EXPECT_EQ(read_whole_file(name).value(), "") << "an emptied file stays so";
    }
    const std::string told = testing::internal::GetCapturedStderr();
    // One line for the start of each of the two losses, and one from the destructor.
    EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 3) << told;
    EXPECT_TRUE(told.ends_with("lacks the last 1 records\n")) << told;
    umount(folder.path.c_str());
}

TEST(LogFile, ExpiryMakesRoomForTheNextSegment) {
    TestFolder folder;
    if (mount("tmpfs", folder.path.c_str(), "tmpfs", 0, "size=64k") != 0) GTEST_SKIP() << "cannot mount";
    std::ofstream(folder.path + "filler") << std::string(16384, 'x');
    {
        TLogOptions options = utc_options();
        options.segment_header = "header";
        options.segment_size = 16384;
        options.expire_files = 3;  // there is no room for a fourth
        LogFile file(folder.path + "hub", options);
        // A segment takes 8 + 126 * 129 = 16262 bytes, so these records fill seven and begin an
        // eighth. From the fourth on, an old one must go before the header is written.
        for (int i = 0; i < 1000; i++) log(file, log_record(std::string(100, 'a').c_str()));
        log(file, log_record("last"));
    }
    EXPECT_NE(folder.text().find("last"), std::string::npos);
    umount(folder.path.c_str());
}

TEST(Console, TellsWhatAFullDiskCost) {
    testing::internal::CaptureStdout();
    Console console(stdout, utc_options());
    log(console, log_record("1"));
    // Writes to /dev/full fail as on a full disk. Changing the descriptor beneath `stdout` lets
    // the same Console fail and recover.
    const int captured = dup(STDOUT_FILENO), full = open("/dev/full", O_WRONLY);
    dup2(full, STDOUT_FILENO);
    log(console, log_record("2"));
    log(console, log_record("3"));
    dup2(captured, STDOUT_FILENO);
    close(captured);
    close(full);
    log(console, log_record("4"));
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "10:15:30.123 standard 05060 1\n"
              "\n2 records were lost here\n10:15:30.123 standard 05060 4\n");
}

// What a killed program had written is there, but for its buffers.
TEST(LogFile, AKilledProgramLosesItsBufferAtMost) {
    TestFolder folder;
    int logged[2];
    ASSERT_EQ(pipe(logged), 0);
    const pid_t child = fork();
    if (child == 0) {
        LogFile file(folder.path + "hub", utc_options());
        for (uint32_t i = 1;; i++) {
            file.write(log_record(std::to_string(i).c_str()));
            if (i % 1000 != 0) continue;
            file.flush();
            // Sent after the flush, so a number that the parent reads stands for lines that have
            // left the child's buffer.
            if (write(logged[1], &i, sizeof i) != sizeof i) _exit(1);
        }
    }
    uint32_t last = 0;
    while (last < 20000) ASSERT_EQ(read(logged[0], &last, sizeof last), static_cast<ssize_t>(sizeof last));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    // While the parent holds a writing end itself, read() would never come to the end of the pipe.
    close(logged[1]);
    // The child may have sent more numbers before it was killed; the last one counts.
    for (uint32_t more; read(logged[0], &more, sizeof more) == sizeof more;) last = more;
    close(logged[0]);
    const std::string text = folder.text();
    EXPECT_GE(std::count(text.begin(), text.end(), '\n'), last);
}

}  // namespace
