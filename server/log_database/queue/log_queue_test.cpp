/*
 * Runs a LogQueue through its public calls: records go in as a listener adds them, come out as a
 * writer drains them, and their texts and order are compared. A restart is played by closing the
 * block of one queue and constructing another with the same name, which then has only the files to
 * go by. Trouble with the disk is made between the steps, by a limit on file size, a missing
 * folder, or files that are renamed or rewritten. The fixture repeats the calls that do their work
 * in portions, and removes its folder after each test.
 */
#include "server/log_database/queue/log_queue.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <optional>
#include <thread>

#include "foundation/containers/spool_file.h"
#include "foundation/files/whole_file.h"
#include "server/events.h"

using namespace quorvane;

namespace {

namespace fs = std::filesystem;
using std::string;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using Texts = std::vector<string>;

// No file can grow while this is there.
class FullDisk {
public:
    // Writing past RLIMIT_FSIZE raises SIGXFSZ, which would end the process by default; once it is
    // ignored, the write fails with an error instead. Only the soft limit goes to 0. The hard one
    // stays, so that the destructor may raise the soft one again without privileges.
    FullDisk() {
        signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit none{0, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &none);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &before_); }

private:
    rlimit before_;
};

class WaitingRecords : public testing::Test {
protected:
    // The members are initialized before this body runs, although they are declared at the end of
    // the class, so the folder's name is known here.
    WaitingRecords() { fs::create_directory(folder); }
    ~WaitingRecords() override { fs::remove_all(folder); }

    // next_record() shortens the view and leaves the batch as it is. The texts are copies, so they
    // stay valid when the batch is removed.
    static Texts texts(const string& records) {
        Texts found;
        std::string_view rest = records;
        for (LogQueue::Record record; LogQueue::next_record(rest, record);) found.emplace_back(record.packed);
        return found;
    }
    // Takes all, as a writer does.
    static Texts drain(LogQueue& queue) {
        // The texts have to be copied before remove(), as the batch is gone after it. The other
        // pointers of the same round stay valid, since a batch keeps its address until its own
        // removal. Without the removal next() would offer the same batches again, and the loop
        // wouldn't end.
        Texts found;
        for (auto batches = queue.next(1'000'000); !batches.empty(); batches = queue.next(1'000'000))
            for (const LogBatch* batch : batches) {
                for (string& text : texts(batch->records)) found.push_back(std::move(text));
                queue.remove(*batch);
            }
        return found;
    }
    // Both ends are included. One publish() at the end is enough: full pieces are handed over on
    // the way, and it hands over the rest.
    static void add(LogQueue& queue, int from, int to) {
        for (int i = from; i <= to; i++) queue.add(std::to_string(i));
        queue.publish();
    }
    static bool add(LogQueue& queue, const string& text) {  // whether the writer is woken
        queue.add(text);
        return queue.publish();
    }
    // One call may return false with records left, so a test that needs a settled state repeats
    // it.
    static void tidy(LogQueue& queue) {
        while (!queue.tidy()) continue;
    }
    static void limit(LogQueue& queue, unsigned long most, unsigned long seconds) {
        while (!queue.limit(most, seconds)) continue;
    }
    static Texts numbers(int from, int to) {
        Texts texts;
        for (int i = from; i <= to; i++) texts.push_back(std::to_string(i));
        return texts;
    }
    // The log system is destroyed before the output is fetched, so that what it prints up to its
    // end is in the result, too.
    static string log_of(const auto& work) {
        testing::internal::CaptureStdout();
        const CfgApplication application{};
        events().initialize("Hub");
        events().configure(&application, nullptr);
        work();
        CGQVLogSystem::destroy_instance();
        return testing::internal::GetCapturedStdout();
    }
    // Relies on names that sort by age. The path is empty when there is no such file.
    fs::path oldest_file() const {
        fs::path oldest;
        for (const auto& entry : fs::directory_iterator(folder))
            if (entry.path().extension() == ".qsp" && (oldest.empty() || entry.path() < oldest))
                oldest = entry.path();
        return oldest;
    }
    // Counts every entry of the folder, also the lock, so the expected numbers are one higher than
    // the spool files.
    size_t files() const { return std::distance(fs::directory_iterator(folder), fs::directory_iterator()); }

    const fs::path folder = fs::path(testing::TempDir()) / ("log_queue" + std::to_string(getpid()));
    // Its extension is ".qsp-12" and not ".qsp", so oldest_file() passes over an entry with
    // exactly this name.
    const string name = folder / "$dbqueue.qsp-12";
};

// 2500 records make batches of 1000, 1000 and 500. The mark on the first one has to come back with
// it from the file, and the two records added after the restart must stay behind the 2500 old
// ones.
TEST_F(WaitingRecords, OutliveTheProcessInTheirOrder) {
    {
        LogQueue queue(name);
        add(queue, 1, 2500);
        LogBatch* first = queue.next()[0];
        queue.set_in_doubt(*first, {77, 1'700'000'000});
        queue.save();
    }
    LogQueue queue(name);
    add(queue, 2501, 2502);
    EXPECT_EQ(queue.next()[0]->in_doubt, (FirstRow{77, 1'700'000'000}));
    EXPECT_EQ(drain(queue), numbers(1, 2502));
    EXPECT_LE(files(), 1U);  // the lock
}

// The empty next() leaves the writer waiting, so "first" wakes it. The first large record brings
// memory to about 3 MB, below the 4 MB from which the writer is woken; the second brings it to 6
// MB. "first" and one large record fit into one file, the other needs its own: with the lock that
// makes 3.
TEST_F(WaitingRecords, GoToFilesWhenMemoryFillsUp) {
    LogQueue queue(name);
    const string large(3'000'000, 'x');  // more than a file usually holds, when there are two
    EXPECT_THAT(queue.next(), IsEmpty());
    EXPECT_TRUE(add(queue, "first")) << "the writer sleeps";
    EXPECT_FALSE(add(queue, large));
    EXPECT_TRUE(add(queue, large));
    tidy(queue);
    EXPECT_EQ(files(), 3U);
    add(queue, "last");
    EXPECT_THAT(drain(queue), ElementsAre("first", large, large, "last"));
}

// Each record is larger than a chunk may usually be, and gets its own. Eight of them are 80 MB
// where 64 MB is the most, so the two oldest are lost by the time save() is called.
TEST_F(WaitingRecords, AreToldWhenMemoryHadNoRoomForThem) {
    const string told = log_of([&] {
        LogQueue queue(name);
        for (int i = 0; i < 8; i++) add(queue, string(10'000'000, 'x'));
        queue.save();
    });
    EXPECT_THAT(told, HasSubstr("memory is full"));
}

// The loop ends at the first false. If tidy() went on until nothing was left, a listener that
// never pauses could hold it there. Only after the join can the second tidy() come to an end for
// certain.
TEST_F(WaitingRecords, LeaveTheWriterTimeForTheDatabaseHoweverFastTheyCome) {
    LogQueue queue(name);
    std::atomic<bool> is_over = false;
    std::thread listener([&] {
        for (const string record(1'000'000, 'x'); !is_over;) add(queue, record);
    });
    while (queue.tidy()) continue;  // it returns, and asks for another call
    is_over = true;
    listener.join();
    tidy(queue);
    EXPECT_GT(files(), 1U);
}

// Without the folder no file can be created. 10 MB fit into memory, so nothing may be missing
// after the failed attempts. 100 MB don't fit, and then the newest has to be among those that are
// left.
TEST_F(WaitingRecords, StayInMemoryWhenNoFileCanBeWritten) {
    fs::remove_all(folder);
    LogQueue queue(name);
    const string record(1'000'000, 'x');
    for (int i = 0; i < 10; i++) add(queue, record + std::to_string(i));
    tidy(queue);
    const Texts kept = drain(queue);
    ASSERT_EQ(kept.size(), 10U);
    EXPECT_EQ(kept[9], record + "9");

    for (int i = 0; i < 100; i++) add(queue, record + std::to_string(i));
    EXPECT_EQ(drain(queue).back(), record + "99") << "the oldest go first";
}

// Two splits bring the first batch from five records down to "1". All five would fit into 1000
// bytes, so a single batch from next(1000) shows that the parts aren't joined again. The disk
// fills up only after save(), so that the split finds its records in a file but can't write new
// ones.
TEST_F(WaitingRecords, AreSplitUntilOneStandsAlone) {
    enum Place { memory, files, files_on_a_full_disk };
    for (const Place place : {memory, files, files_on_a_full_disk}) {
        LogQueue queue(name);
        add(queue, 1, 5);
        if (place != memory) queue.save();
        std::optional<FullDisk> full;
        if (place == files_on_a_full_disk) full.emplace();
        queue.split(*queue.next()[0]);
        queue.split(*queue.next(1000)[0]);
        EXPECT_THAT(queue.next(1000), SizeIs(1)) << "they go alone";
        EXPECT_THAT(texts(queue.next()[0]->records), ElementsAre("1"));
        full.reset();
        add(queue, 6, 1500);
        EXPECT_EQ(drain(queue), numbers(1, 1500));
    }
}

// The three splits cut the first batch from 1000 to 500, 250 and 125 records while no file can
// take the parts. Then the disk has room again, and tidy() runs because of the large record. There
// is no save() before the block ends, so the next queue finds the right order only if tidy() has
// left the files in it.
TEST_F(WaitingRecords, ReturnToTheirPlaceWhenAFullDiskHasRoomAgain) {
    const string large(5'000'000, 'x');  // too much for memory
    {
        LogQueue queue(name);
        add(queue, 1, 2000);
        queue.save();  // two files
        {
            const FullDisk full;
            for (int i = 0; i < 3; i++) queue.split(*queue.next()[0]);
        }
        add(queue, large);
        tidy(queue);
    }  // like a process that is killed
    LogQueue queue(name);
    Texts expected = numbers(1, 2000);
    expected.push_back(large);
    EXPECT_EQ(drain(queue), expected);
}

// 2000 records wait and 1500 are allowed, yet nothing may be dropped: the 1000 that can't be read
// stay on disk, and the other 1000 are within the limit. discard() has to return false with the
// unreadable file still there, or a loop around it would never end. The last queue shows that the
// file was left alone.
TEST_F(WaitingRecords, StayOnDiskWhileTheyCannotBeRead) {
    {
        LogQueue queue(name);
        add(queue, 1, 2000);
        queue.save();
    }
    const fs::path file = oldest_file(), elsewhere = folder / "elsewhere";
    {
        LogQueue queue(name);
        ASSERT_TRUE(queue.has_files());
        fs::rename(file, elsewhere);
        fs::create_symlink(elsewhere, file);  // nobody reads that, not even root
        limit(queue, 1500, 0);
        EXPECT_EQ(drain(queue), numbers(1001, 2000));
        EXPECT_FALSE(queue.discard());
    }
    fs::rename(elsewhere, file);
    LogQueue queue(name);
    EXPECT_EQ(drain(queue), numbers(1, 1000));
}

TEST_F(WaitingRecords, AreTakenAsFarAsAPowerFailureLeftThem) {
    string whole;
    // The three records have texts of one character and so the same size, which lets the cases
    // below cut at multiples of a third.
    for (const char* text : {"1", "2", "3"}) append_spool_record(whole, {string(sizeof(long), 't'), text});
    const size_t size = whole.size() / 3;
    const string zeros(5000, '\0');
    // `texts` are the records that must survive, `rest` is what must be in the ".damaged" file.
    // Zeros in the middle are skipped, and the records behind them are still found. For a file of
    // nothing but zeros no rest is expected.
    const struct {
        const char* what;
        string content;
        Texts texts;
        string rest;
    } cases[] = {
        {"nothing", "", {}, ""},
        {"zeros", zeros, {}, ""},
        {"cut off", whole.substr(0, 2 * size + 3), {"1", "2"}, whole.substr(2 * size, 3)},
        {"cut off in the first record", whole.substr(0, 3), {}, whole.substr(0, 3)},
        {"zeros at the end", whole + zeros, {"1", "2", "3"}, zeros},
        {"zeros in the middle", whole.substr(0, size) + zeros + whole.substr(size), {"1", "2", "3"}, zeros},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        {
            LogQueue queue(name);
            // One record more than a file holds: the first file is the one to be damaged, and 1001
            // in the second shows that the queue goes on behind it.
            add(queue, 1, 1001);
            queue.set_in_doubt(*queue.next()[0], {77, 1'700'000'000});
            queue.save();
        }
        const fs::path file = oldest_file();
        // The file gets its old time back, so that only its content differs.
        const auto time = fs::last_write_time(file);
        replace_file(file, one.content);
        fs::last_write_time(file, time);
        uint64_t id = 0;
        const string told = log_of([&] {
            LogQueue queue(name);
            limit(queue, 10'000, 0);  // looks at all files, however long it takes
            id = queue.next()[0]->in_doubt.id;
        });
        // The mark goes with the records it was set for. When none of them is left, the oldest
        // batch is the one with 1001, which was never in doubt.
        EXPECT_EQ(id, one.texts.empty() ? 0U : 77U);
        EXPECT_THAT(told, AllOf(HasSubstr(" 1 files in which log records waited"), HasSubstr(file)));

        Texts found, expected = one.texts;
        expected.push_back("1001");
        // The first queue removed no batch, so the same records come again. The damage must not be
        // told again, as it was taken out of the file by then.
        const string told_again = log_of([&] {
            LogQueue queue(name);
            tidy(queue);
            found = drain(queue);
        });
        EXPECT_EQ(found, expected);
        EXPECT_THAT(told_again, Not(HasSubstr("file")));
        const fs::path rest = file.string() + ".damaged";
        // A missing file counts as an empty one here.
        EXPECT_EQ(read_whole_file(rest).value_or(""), one.rest);
        fs::remove(rest);
    }
}

// The queue is destroyed before `full`, so all it does, up to its end, happens without room for
// new bytes. The damage must be complete all the same, with or without a sound record in front of
// it.
TEST_F(WaitingRecords, LoseNothingOfADamagedFileOnAFullDisk) {
    string sound;
    append_spool_record(sound, {string(sizeof(long), 't'), "1"});
    for (const string& records : {sound, string()}) {
        {
            LogQueue queue(name);
            add(queue, 1, 1);
            queue.save();
        }
        const fs::path file = oldest_file(), rest = file.string() + ".damaged";
        replace_file(file, records + "damage");
        replace_file(rest, "dam");  // as the last process was killed
        {
            const FullDisk full;
            LogQueue queue(name);
            EXPECT_EQ(drain(queue), records.empty() ? Texts{} : Texts{"1"});
        }
        EXPECT_THAT(read_whole_file(rest).value_or(""), testing::EndsWith("damage"));
        fs::remove(rest);
    }
}

// From 1-1000 and 1001-2000, postpone() makes 1001-2000 the first. put() adds a copy of it at the
// end, and the original is removed. So 1-1000 comes next, ahead of the copy.
TEST_F(WaitingRecords, GoBehindTheOthersWhenPostponed) {
    for (const bool has_files : {false, true}) {
        LogQueue queue(name);
        add(queue, 1, 2000);
        if (has_files) queue.save();
        queue.postpone(*queue.next()[0]);
        queue.put(queue.next()[0]->records, has_files);
        queue.remove(*queue.next()[0]);
        EXPECT_EQ(drain(queue).front(), "1");
    }
}

// First 2200 of 2700 records have to go, from files and from memory. Then 500 of 1200 go, which is
// only part of a file, and the second call must not drop more: it would if the remaining records
// were still counted as 1000.
TEST_F(WaitingRecords, ObeyTheLimits) {
    LogQueue queue(name);
    add(queue, 1, 1500);
    queue.save();
    add(queue, 1501, 2700);
    limit(queue, 500, 60);
    EXPECT_EQ(drain(queue), numbers(2201, 2700));

    add(queue, 1, 1200);
    queue.save();
    limit(queue, 700, 0);
    limit(queue, 700, 0);
    EXPECT_EQ(drain(queue), numbers(501, 1200));

    // A file of records from 1970, but for the last one.
    add(queue, 1, 3);
    queue.save();
    const fs::path file = oldest_file();
    string content = *read_whole_file(file);
    // The time begins 5 bytes into a record. The records have equal sizes, so these are the times
    // of the first and the second one.
    for (const size_t at : {size_t{0}, content.size() / 3})
        content.replace(at + 5, sizeof(long), sizeof(long), '\0');
    replace_file(file, content);
    limit(queue, 0, 60);
    EXPECT_THAT(drain(queue), ElementsAre("3"));
}

// Put back as a copy, the first batch adds 1000 records to the 500 in memory. The two batches with
// files are removed, and next() takes the 500 out of the newest. They are still in no file, so
// abandon() has to count 500 + 1000.
TEST_F(WaitingRecords, AreCountedForAProcessThatHasToLeaveThem) {
    LogQueue queue(name);
    add(queue, 1, 2000);
    queue.save();
    add(queue, 2001, 2500);
    queue.put(queue.next()[0]->records, false);
    for (int i = 0; i < 2; i++) queue.remove(*queue.next()[0]);
    queue.next();
    EXPECT_EQ(queue.abandon(), 1500U);
    const size_t before = files();
    queue.save();
    EXPECT_EQ(files(), before);
}

// Five saves must not leave five files. When the shared file is removed, 6 goes with it, but 7
// must end up in a file that can still be read.
TEST_F(WaitingRecords, ShareAFileWhileFewCome) {
    LogQueue queue(name);
    for (int i = 1; i <= 5; i++) {
        add(queue, i, i);
        queue.save();
    }
    EXPECT_EQ(files(), 2U) << "with the lock";
    EXPECT_EQ(drain(queue), numbers(1, 5));

    add(queue, 6, 6);
    queue.save();
    fs::remove(oldest_file());  // by somebody who needs room on the disk
    add(queue, 7, 7);
    queue.save();
    EXPECT_EQ(drain(queue), numbers(7, 7));
}

// The records are in all states here: in a batch that was taken, in files, and in memory.
// discard() has to get through all of them.
TEST_F(WaitingRecords, VanishWhenStorageIsSwitchedOff) {
    LogQueue queue(name);
    add(queue, 1, 1500);
    queue.next();
    queue.save();
    add(queue, 1, 5);
    while (queue.discard()) continue;
    EXPECT_THAT(drain(queue), IsEmpty());
    EXPECT_LE(files(), 1U);
}

}  // namespace
