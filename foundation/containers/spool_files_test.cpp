#include "foundation/containers/spool_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>

#include "foundation/containers/spool_file.h"

using namespace quorvane;

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre, testing::IsEmpty;
using Texts = std::vector<std::string>;

std::string records(const Texts& texts) {
    std::string made;
    for (const auto& text : texts) append_spool_record(made, {text.substr(0, 1), text.substr(1)});
    return made;
}

class SpooledFiles : public testing::Test {
protected:
    SpooledFiles() { fs::create_directory(folder); }
    ~SpooledFiles() override { fs::remove_all(folder); }

    static Texts texts(const SpoolFiles& files) {
        Texts all;
        for (const SpoolFile& file : files.list()) {
            const std::string content = read_spool_file(file.path.c_str()).value_or("");
            std::string_view rest = content;
            while (const auto record = next_spool_record(rest)) all.emplace_back(*record);
        }
        return all;
    }
    Texts texts_of_next_run() const {
        SpoolFiles next(name);
        EXPECT_TRUE(next.claim());
        return texts(next);
    }
    // All files get one time, as those do that are written within a tick of the clock.
    void make_equally_old() const {
        for (const auto& entry : fs::directory_iterator(folder))
            fs::last_write_time(entry, fs::file_time_type());
    }

    const fs::path folder = fs::path(testing::TempDir()) / ("spool_files" + std::to_string(getpid()));
    const std::string name = folder / "queue.qsp-12";
};

TEST_F(SpooledFiles, GoToTheNextRunInTheirOrder) {
    {
        SpoolFiles first(name);
        for (int i = 0; i < 12; i++) ASSERT_TRUE(first.add(records({std::to_string(i)})));
        first.remove(first.list().front());
        make_equally_old();
    }
    SpoolFiles second(name);
    ASSERT_TRUE(second.add(records({"new", "newest"})));
    EXPECT_THAT(texts(second),
                ElementsAre("1", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "new", "newest"));
    uint64_t size = 0;
    for (const SpoolFile& file : second.list()) size += fs::file_size(file.path);
    EXPECT_EQ(second.size(), size);
    EXPECT_EQ(second.limit(records({"11", "new", "newest"}).size()), 10u);
    EXPECT_THAT(texts(second), ElementsAre("11", "new", "newest"));
}

TEST_F(SpooledFiles, BelongToOneOwnerAtATime) {
    SpoolFiles other(folder / "queue.qsp-123");
    ASSERT_TRUE(other.add(records({"not for 12"})));
    std::ofstream(name + "-notes-1.qsp") << "someone's own";
    auto running = std::make_unique<SpoolFiles>(name);
    ASSERT_TRUE(running->add(records({"running"})));

    SpoolFiles mistaken(name);
    EXPECT_FALSE(mistaken.claim());
    EXPECT_EQ(errno, EWOULDBLOCK);
    EXPECT_EQ(mistaken.add(records({"x"})), nullptr);
    EXPECT_THAT(mistaken.list(), IsEmpty());
    running.reset();
    EXPECT_TRUE(mistaken.claim());
    EXPECT_THAT(texts(mistaken), ElementsAre("running"));
}

// Root is the other user here. In a sticky folder his locks can't be removed.
TEST_F(SpooledFiles, PassOverTheLocksOfAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
    const auto as_nobody = [](auto work) {
        ASSERT_EQ(seteuid(65534), 0);
        work();
        ASSERT_EQ(seteuid(0), 0);
    };
    for (const fs::perms stickiness : {fs::perms::none, fs::perms::sticky_bit}) {
        fs::permissions(folder, fs::perms::all | stickiness);
        as_nobody([&] { EXPECT_TRUE(SpoolFiles(name).add(records({"earlier"}))); });
        const std::string locks[] = {name + ".lock", name + "~1.lock"};
        for (const std::string& lock : locks) std::ofstream(lock).close();
        fs::permissions(locks[0], fs::perms::none);
        fs::permissions(locks[1], fs::perms::all);
        as_nobody([&] {
            auto files = std::make_unique<SpoolFiles>(name);
            ASSERT_TRUE(files->add(records({"new"})));
            EXPECT_THAT(texts(*files), ElementsAre("earlier", "new"));
            SpoolFiles mistaken(name);
            EXPECT_FALSE(mistaken.claim());
            EXPECT_EQ(errno, EWOULDBLOCK);
            files.reset();
            EXPECT_TRUE(mistaken.claim());
            EXPECT_THAT(texts(mistaken), ElementsAre("earlier", "new"));
        });
        for (const std::string& lock : locks) fs::remove(lock);
        as_nobody([&] {
            SpoolFiles next(name);
            ASSERT_TRUE(next.claim());
            EXPECT_THAT(texts(next), ElementsAre("earlier", "new"));
            next.limit(0);
        });
        EXPECT_THAT(std::distance(fs::directory_iterator(folder), {}), 0);
    }
}

TEST_F(SpooledFiles, KeepTheirPlaceWhenSplitAndLabelled) {
    {
        SpoolFiles files(name);
        for (const char* text : {"a", "bcde", "f"}) files.add(records({text}));
        const SpoolFile& middle = *std::next(files.list().begin());
        ASSERT_TRUE(files.set_label(middle, 70));
        ASSERT_TRUE(files.split(middle, {{records({"b", "c"}), 70}, {records({"de"}), {72, 1'700'000'000}}}));
        ASSERT_TRUE(
            files.split(*std::next(files.list().begin()), {{records({"b"}), 70}, {records({"c"}), 71}}));
        EXPECT_THAT(texts(files), ElementsAre("a", "b", "c", "de", "f"));
        make_equally_old();
    }
    SpoolFiles next(name);
    ASSERT_TRUE(next.claim());
    EXPECT_THAT(texts(next), ElementsAre("a", "b", "c", "de", "f"));
    std::vector<SpoolLabel> labels;
    for (const SpoolFile& file : next.list()) labels.push_back(file.label);
    EXPECT_THAT(labels, ElementsAre(0, 70, 71, SpoolLabel(72, 1'700'000'000), 0));
}

TEST_F(SpooledFiles, KeepTheirNewOrder) {
    {
        SpoolFiles files(name);
        for (const char* text : {"last", "b", "d"}) ASSERT_TRUE(files.add(records({text})));
        files.reorder(files.list().front(), nullptr);
        const SpoolFile& first = files.list().front();
        files.reorder(*files.add(records({"a"})), &first);
        files.reorder(*files.add(records({"c"})), &*std::next(files.list().begin(), 2));
        EXPECT_THAT(texts(files), ElementsAre("a", "b", "c", "d", "last"));
    }
    EXPECT_THAT(texts_of_next_run(), ElementsAre("a", "b", "c", "d", "last"));
}

TEST_F(SpooledFiles, AreNotDoubledByAnInterruptedSplit) {
    {
        SpoolFiles files(name);
        const SpoolFile& whole = *files.add(records({"a", "b"}));
        fs::copy_file(whole.path, whole.path + ".kept");
        const std::string path = whole.path;
        ASSERT_TRUE(files.split(whole, {{records({"a"})}, {records({"b"})}}));
        fs::rename(path + ".kept", path);  // as if the process had died before it could delete the whole one
    }
    EXPECT_THAT(texts_of_next_run(), ElementsAre("a", "b"));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
}

TEST_F(SpooledFiles, MoveToAnotherFolder) {
    const fs::path other = folder / "other", other_disk = fs::path("/dev/shm") / folder.filename();
    for (const fs::path& next : {other, other_disk}) {
        fs::create_directory(next);
        SpoolFiles(next / "queue").add(records({"a"}));
        for (const auto& older : fs::directory_iterator(next))
            fs::last_write_time(older, fs::file_time_type::clock::now() - std::chrono::hours(1));
        {
            SpoolFiles files(name);
            for (int i = 0; i < 3; i++) files.add(records({std::to_string(i)}), i);
            const SpoolFile& oldest = files.list().front();
            EXPECT_FALSE(files.move(folder / "missing" / "queue"));
            EXPECT_EQ(errno, ENOENT);
            EXPECT_THAT(texts(files), ElementsAre("0", "1", "2"));
            EXPECT_TRUE(files.move(next / "queue"));
            EXPECT_EQ(&oldest, &files.list().front());
            files.add(records({"3"}));
            EXPECT_THAT(texts(files), ElementsAre("0", "1", "2", "a", "3"));
            EXPECT_EQ(files.size(), records({"0", "1", "2", "a", "3"}).size());
        }
        EXPECT_THAT(texts_of_next_run(), IsEmpty());
        SpoolFiles moved(next / "queue");
        EXPECT_TRUE(moved.claim());
        EXPECT_THAT(texts(moved), ElementsAre("a", "0", "1", "2", "3"));
    }
    fs::remove_all(other_disk);
}

TEST_F(SpooledFiles, WaitForTheNextRunWhenTheyCannotBeRead) {
    {
        SpoolFiles files(name);
        const SpoolFile& oldest = *files.add(records({"a"}));
        files.add(records({"b"}));
        const std::string path = oldest.path;
        fs::rename(path, path + ".kept");
        fs::create_symlink(path + ".kept", path);
        EXPECT_EQ(files.limit(0), 0u);
        EXPECT_EQ(errno, ELOOP);
        files.leave(oldest);
        EXPECT_THAT(texts(files), ElementsAre("b"));
        EXPECT_EQ(files.size(), records({"b"}).size());
        fs::rename(path + ".kept", path);
    }
    EXPECT_THAT(texts_of_next_run(), ElementsAre("a", "b"));
}

TEST_F(SpooledFiles, AreNoPipesThatSomebodyElseMade) {
    SpoolFiles files(name);
    const std::string first = files.add(records({"a"}))->path;
    std::string second = first;
    second.replace(second.rfind("-0.") + 1, 1, "1");
    for (const std::string& planted : {first, second}) {
        fs::remove(planted);
        ASSERT_EQ(mkfifo(planted.c_str(), 0666), 0);
    }
    EXPECT_FALSE(read_spool_file(first.c_str()));
    EXPECT_FALSE(files.append(files.list().front(), records({"b"})));
    EXPECT_FALSE(files.add(records({"c"})));
    EXPECT_TRUE(files.add(records({"c"}))) << "under another name";
    EXPECT_THAT(texts(files), ElementsAre("c"));
}

TEST_F(SpooledFiles, FillNoMemoryWhenSomebodyElseMadeThem) {
    SpoolFiles files(name);
    const SpoolFile& file = *files.add(records({"a"}));
    fs::resize_file(file.path, (1 << 30) + 1);  // without a block on the disk
    EXPECT_FALSE(read_spool_file(file.path.c_str()));
    EXPECT_EQ(errno, EFBIG);
}

TEST_F(SpooledFiles, StayAsTheyWereWhenTheDiskIsFull) {
    signal(SIGXFSZ, SIG_IGN);
    SpoolFiles files(name);
    const SpoolFile& whole = *files.add(records({"a", "b"}));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit full{10, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const bool added = files.add(records({"longer than ten bytes"}));
    const int error = errno;
    const bool split = files.split(whole, {{records({"a"})}, {records({"longer than ten bytes"})}});
    const bool appended = files.append(whole, records({"longer than ten bytes"}));
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_FALSE(added || split || appended);
    EXPECT_EQ(error, EFBIG);
    EXPECT_THAT(texts(files), ElementsAre("a", "b"));
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // with the lock
}

}  // namespace
