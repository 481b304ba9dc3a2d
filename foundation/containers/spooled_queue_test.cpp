#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>
#include <utility>
#include <vector>

#include "foundation/containers/GSafeSpooledQueueT.h"

using namespace quorvane;

namespace {

namespace fs = std::filesystem;
using testing::AllOf, testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

using Queue = CGSafeSpooledQueue<TGSSQueuePackedData>;
using Texts = std::vector<std::string>;

template <class Item = TGSSQueuePackedData>
Item item(const std::string& text) {
    Item made{};
    made.DataLength = text.size();
    made.pData = static_cast<unsigned char*>(malloc(text.size() + 1));
    memcpy(made.pData, text.data(), text.size());
    return made;
}
template <class Item>
std::string take_text(const Item& taken) {
    std::string text(reinterpret_cast<char*>(taken.pData), taken.DataLength);
    free(taken.pData);
    return text;
}

class SpooledQueue : public testing::Test {
protected:
    SpooledQueue() {
        fs::create_directory(folder);
        comlib_set_print_func(this, [](void* test, int, const char* format, va_list arguments) {
            char line[4096];
            const int length = vsnprintf(line, sizeof line, format, arguments);
            static_cast<SpooledQueue*>(test)->printed += line;
            if (auto& and_then = static_cast<SpooledQueue*>(test)->when_printed) and_then();
            return length;
        });
    }
    ~SpooledQueue() override {
        comlib_set_print_func(nullptr, [](void*, int, const char* format, va_list arguments) {
            return vfprintf(stderr, format, arguments);
        });
        fs::remove_all(folder);
    }

    void put(Queue& queue, const Texts& texts) {
        for (auto& text : texts) EXPECT_EQ(queue.put(item(text)), 0);
    }
    // As the users of the queue do it: they would wait for ever if the count promised an item that isn't
    // there.
    Texts drain(Queue& queue) {
        Texts texts;
        while (queue.get_count() > 0) {
            TGSSQueuePackedData taken;
            EXPECT_EQ(queue.get(&taken), 0);
            texts.push_back(take_text(taken));
        }
        return texts;
    }
    std::vector<fs::path> files() {
        std::vector<fs::path> found(fs::directory_iterator(folder), {});
        std::sort(found.begin(), found.end());
        return found;
    }

    const fs::path folder = fs::path(testing::TempDir()) / ("spool" + std::to_string(getpid()));
    const std::string name = folder / "queue";
    std::string printed;
    std::function<void()> when_printed;
};

TEST_F(SpooledQueue, SpillsToFilesAndReturnsEverythingInOrder) {
    Queue queue(2);
    EXPECT_EQ(queue.put({}), -1);
    ASSERT_EQ(queue.create(3, name.c_str(), 3), 0);
    put(queue, {"a", "b", "c", "d", "e", "f", "g"});
    EXPECT_EQ(queue.get_count(), 7);
    ASSERT_EQ(files().size(), 2u);
    EXPECT_THAT(files()[0].string(), AllOf(HasSubstr(name + "-"), HasSubstr("-0.qsp")));
    std::ifstream first(files()[0]);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(first), {}),
              std::string("\xFF\0\0\0\1c\xFF\0\0\0\1d", 12));

    EXPECT_THAT(drain(queue), ElementsAre("a", "b", "c", "d", "e", "f", "g"));
    EXPECT_THAT(files(), IsEmpty());
    EXPECT_THAT(printed, IsEmpty());
}

TEST_F(SpooledQueue, GivesAllThatStandsInMemoryAtOnce) {
    Queue queue(4);
    queue.create(6, name.c_str(), 3);
    for (int i = 0; i < 25; i++) queue.put(item(std::to_string(i)));
    CGList<TGSSQueuePackedData> batch(10, 10);
    int next = 0;
    for (int left : {20, 15, 10, 5, 0}) {
        EXPECT_EQ(queue.get_all(&batch), 0);
        EXPECT_EQ(batch.count(), 5);
        EXPECT_EQ(queue.get_count(), left);
        for (auto* node = batch.get_first_node(); node; node = batch.get_next_node(node))
            EXPECT_EQ(take_text(node->Value), std::to_string(next++));
    }
}

TEST_F(SpooledQueue, FreesAndDeletesWhatIsLeft) {
    Queue queue(2);
    queue.create(0, name.c_str(), 3);
    put(queue, {"memory", "file", "file", "file", "file", "newest"});
    TGSSQueuePackedData taken;
    queue.get(&taken);
    free(taken.pData);
    put(queue, {"newest"});
    EXPECT_FALSE(files().empty());
    queue.destroy();  // the address sanitizer watches the data
    EXPECT_THAT(files(), IsEmpty());
    EXPECT_EQ(queue.get_count(), 0);
    EXPECT_EQ(queue.get(&taken), -1);
    EXPECT_EQ(queue.create(2, name.c_str(), 3), 0);
}

TEST_F(SpooledQueue, KeepsEveryItemOfTwoProducersOverManyFiles) {
    constexpr int each = 20000;
    Queue queue(100);
    queue.create(50, name.c_str(), 3);
    std::vector<std::thread> producers;
    for (int p = 0; p < 2; p++)
        producers.emplace_back([&, p] {
            for (int n = 0; n < each; n++)
                queue.put(item(std::to_string(p) + ' ' + std::to_string(n) + std::string(n % 50, '\xFF')));
        });
    while (queue.get_count() < each / 2) std::this_thread::yield();
    EXPECT_GT(files().size(), 50u);
    int next[2] = {};
    for (int i = 0; i < 2 * each; i++) {
        TGSSQueuePackedData taken;
        ASSERT_EQ(queue.get(&taken), 0);
        const std::string text = take_text(taken);
        ASSERT_EQ(atoi(text.c_str() + 2), next[text[0] - '0']++);
    }
    for (auto& producer : producers) producer.join();
    EXPECT_EQ(queue.get_count(), 0);
    EXPECT_THAT(files(), IsEmpty());
    EXPECT_THAT(printed, IsEmpty());
}

TEST_F(SpooledQueue, CarriesEveryLengthThatItTook) {
    const Texts texts = {
        "in memory", "", std::string(102399, 'a'), std::string(102400, 'b'), std::string(3'000'000, '\xFF'),
        "last"};
    Queue queue(1);
    queue.create(2, name.c_str(), 3);
    put(queue, texts);
    EXPECT_EQ(queue.put({0, nullptr}), 0);
    Texts expected = texts;
    expected.push_back("");
    EXPECT_EQ(drain(queue), expected);
}

// Other spool files have a limit, which a single batch of large items may exceed.
TEST_F(SpooledQueue, ReadsItsOwnFilesWhateverTheirSize) {
    const uint64_t before = std::exchange(largest_spool_file, 10);
    Queue queue(2);
    queue.create(2, name.c_str(), 3);
    const Texts texts = {"in memory", "larger", "than the limit", "newest"};
    put(queue, texts);
    EXPECT_EQ(drain(queue), texts);
    largest_spool_file = before;
}

void overwrite(const fs::path& file, std::streamoff at, char byte) {
    std::fstream stream(file, std::ios::in | std::ios::out | std::ios::binary);
    stream.seekp(at);
    stream.put(byte);
}

// Files of four records of six bytes each; what stands behind the damage is still delivered.
TEST_F(SpooledQueue, StepsOverDamagedFiles) {
    struct {
        const char* what;
        std::function<void(const fs::path&)> damage;
        Texts expected;
        const char* line;
    } const cases[] = {
        {"missing", [](auto& file) { fs::remove(file); }, {"1", "6", "7"}, "4 queued items are lost"},
        {"empty", [](auto& file) { fs::resize_file(file, 0); }, {"1", "6", "7"}, "4 queued items are lost"},
        {"cut in a record",
         [](auto& file) { fs::resize_file(file, 17); },
         {"1", "2", "3", "6", "7"},
         "2 queued"},
        {"bad marker", [](auto& file) { overwrite(file, 6, 0); }, {"1", "2", "4", "5", "6", "7"}, "1 queued"},
        {"bad length", [](auto& file) { overwrite(file, 7, 9); }, {"1", "2", "4", "5", "6", "7"}, "1 queued"},
    };
    for (auto& [what, damage, expected, line] : cases) {
        SCOPED_TRACE(what);
        printed.clear();
        Queue queue(4);
        queue.create(2, name.c_str(), 3);
        put(queue, {"1", "2", "3", "4", "5", "6"});
        ASSERT_EQ(files().size(), 1u);
        damage(files()[0]);
        put(queue, {"7"});
        EXPECT_EQ(drain(queue), expected);
        EXPECT_THAT(printed, HasSubstr(line));
        EXPECT_THAT(files(), IsEmpty());
    }
}

// Lowers a limit of the process for as long as it lives.
class Limit {
public:
    Limit(int resource, rlim_t value) : resource_(resource) {
        getrlimit(resource_, &before_);
        const rlimit lowered{value, before_.rlim_max};
        setrlimit(resource_, &lowered);
    }
    ~Limit() { setrlimit(resource_, &before_); }

private:
    int resource_;
    rlimit before_;
};

TEST_F(SpooledQueue, LosesNothingWhileTheProcessIsOutOfDescriptors) {
    Queue queue(2);
    queue.create(4, name.c_str(), 3);
    put(queue, {"1", "2", "3", "4", "5", "6", "7", "8"});
    Texts from_memory;
    {
        Limit no_more_descriptors(RLIMIT_NOFILE, 0);
        from_memory = drain(queue);
        put(queue, {"9"});  // behind what is spooled, although there is room in memory
    }
    EXPECT_THAT(from_memory, ElementsAre("1", "2", "3"));
    EXPECT_THAT(drain(queue), ElementsAre("4", "5", "6", "7", "8", "9"));
    EXPECT_THAT(printed, IsEmpty());
}

TEST_F(SpooledQueue, LosesTheBatchThatCannotBeWrittenAndSaysSo) {
    signal(SIGXFSZ, SIG_IGN);
    Queue queue(3);
    queue.create(2, name.c_str(), 3);
    when_printed = [&] { put(queue, {"the line itself"}); };  // a log that writes into this very queue
    put(queue, {"1", "2", "3", "4"});
    {
        Limit disk_full(RLIMIT_FSIZE, 10);  // noticed only when the file is closed
        put(queue, {"5"});
    }
    EXPECT_EQ(queue.get_count(), 3);
    EXPECT_THAT(drain(queue), ElementsAre("1", "5", "the line itself"));
    EXPECT_THAT(printed, AllOf(HasSubstr("3 queued items are lost: " + name), HasSubstr("File too large")));
    EXPECT_THAT(files(), IsEmpty());

    printed.clear();
    Queue nowhere(1);  // the line about a lost item costs the next one
    nowhere.create(2, (folder / "missing" / "queue").c_str(), 3);
    when_printed = [&] { put(nowhere, {"the line itself"}); };
    put(nowhere, {"1", "2", "3"});
    EXPECT_THAT(drain(nowhere), ElementsAre("1", "the line itself", "the line itself"));
    EXPECT_THAT(printed, HasSubstr("No such file or directory"));
}

struct TimedItem {
    unsigned long DataLength;
    unsigned long Time;
    unsigned char* pData;
};

TEST_F(SpooledQueue, CarriesFurtherFieldsThroughTheFiles) {
    CGSafeSpooledQueue<TimedItem, &TimedItem::Time> queue(2);
    queue.create(2, name.c_str(), 3);
    TimedItem peeked, taken;
    EXPECT_EQ(queue.peek(&peeked), -1);
    for (unsigned long time = 1; time <= 6; time++) {
        TimedItem timed = item<TimedItem>("x");
        timed.Time = time;
        queue.put(timed);
    }
    EXPECT_EQ(fs::file_size(files()[0]), 2 * (5 + sizeof(long) + 1));
    for (unsigned long time = 1; time <= 6; time++) {
        EXPECT_EQ(queue.peek(&peeked), 0);
        queue.get(&taken);
        EXPECT_EQ(peeked.pData, taken.pData);
        EXPECT_EQ(taken.Time, time);
        EXPECT_EQ(take_text(taken), "x");
    }
}

}  // namespace
