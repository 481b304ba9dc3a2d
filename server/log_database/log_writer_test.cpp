#include "server/log_database/log_writer.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>

namespace {

namespace fs = std::filesystem;
using std::string;

// Keeps rows, and refuses or loses what a test wants. It outlives its connections.
class Tables : public DatabaseConnection {
public:
    using Rows = std::multimap<uint64_t, string>;  // ID and text
    Rows rows;
    std::function<bool(const string& text)> refuses = [](auto&) { return false; };
    int requests_left = 1 << 30;     // then the connection ends
    bool commits_when_lost = false;  // though nobody hears of it, and only after the next session has begun
    bool have_ids = true;
    bool have_key = true;  // which refuses an ID that is there
    std::function<void()> on_pause = [] {};

    void reconnect() {
        lost_ = idle_ = false;
        failed_ = {};
        fresh_.clear();
    }
    std::vector<string> texts() const {
        std::vector<string> all;
        for (const auto& [id, text] : rows) all.push_back(text);
        std::sort(all.begin(), all.end());
        return all;
    }
    bool was_lost() const { return lost_; }

private:
    bool take_request() {
        if (!lost_ && requests_left-- <= 0) lost_ = true;
        return !lost_;
    }
    void begin() override {
        take_request();
        fresh_.clear();
    }
    void commit() override {
        if (take_request())
            rows.merge(fresh_);
        else if (std::exchange(commits_when_lost, false))
            late_ = fresh_;
        fresh_.clear();
    }
    void rollback() override {
        take_request();
        fresh_.clear();
    }
    void execute(const string& statement) override {
        value_.clear();
        if (!take_request()) return;
        if (statement.find("PARAM_VALUE") != string::npos) {
            value_ = have_ids ? "8.0" : "";
        } else if (statement.starts_with("SELECT pg_advisory_xact_lock")) {
            rows.merge(late_);  // it waited for the other transaction
        } else if (!have_ids && statement.starts_with("SELECT ID")) {
            failed_ = {Answer::refused, 5, "no such column"};
        } else if (statement.starts_with("SELECT ID")) {
            const uint64_t id = std::stoull(statement.substr(statement.find("ID = ") + 5));
            if (rows.contains(id)) value_ = std::to_string(id);
        } else if (statement.starts_with("INSERT INTO G_LOG_MESSAGES")) {
            const size_t values = statement.find("VALUES") + 8, text = statement.rfind(",'") + 2;
            insert(have_ids ? std::stoull(statement.substr(values)) : ++next_id_,
                   statement.substr(text, statement.rfind('\'') - text));
        }
    }
    void call(const string&) override {
        take_request();
        next_id_ += 100;
    }
    bool prepare(const string&, std::span<const LogColumn> columns, DBindingData& rows) override {
        rows.buf = rows.ptr = static_cast<char*>(malloc(rows.size = 1000));
        rows.version = database_protocol_version;
        value_ = std::to_string(columns.size());
        return take_request();
    }
    void insert(int binding, DBindingData& data) override {
        const char* at = data.buf;
        for (int row = 0; row < data.nRow && take_request(); row++) {
            std::vector<string> values;
            for (int i = 0; i < binding; i++, at += values.back().size() + 2) values.emplace_back(at + 1);
            if (binding > 10) insert(std::stoull(values[0]), values[12]);
        }
        DReInitBindingData(&data);
    }
    void insert(uint64_t id, const string& text) {
        rows.merge(late_);
        if (refuses(text)) failed_ = {Answer::refused, 5, "no such text"};
        if (have_key && (rows.contains(id) || fresh_.contains(id)))
            failed_ = {Answer::refused, 5, "duplicate"};
        fresh_.emplace(id, text);
    }
    Answer wait() override { return lost_ ? Answer{Answer::lost} : std::exchange(failed_, {}); }
    string value(const char* name) override {
        if (string(name) == "aFirstId") return std::to_string(next_id_ - 99);
        return string(name) == "aMaxId" ? std::to_string(next_id_) : value_;
    }
    bool must_end() override { return idle_; }
    void pause(int) override { on_pause(); }
    void wait_for_records(int) override { idle_ = true; }

    Rows fresh_, late_;  // of the transaction, and of one whose commit isn't over
    Answer failed_;
    string value_;
    uint64_t next_id_ = 0;
    bool lost_ = false, idle_ = false;
};

struct Way {
    const char* name;
    DatabaseType engine;
    bool is_bound;
};

class Writing : public testing::TestWithParam<Way> {
protected:
    Writing() {
        fs::create_directory(folder);
        queue.emplace(folder / "queue");
        set_aside.emplace(folder / "queue-refused", Step::sample);
        tables.have_key = GetParam().engine != DATABASE_POSTGRESQL;
    }
    ~Writing() override { fs::remove_all(folder); }

    void add(const string& text, int number = 5000) {
        TLogMessage record{};
        record.ID = number;
        record.priority = LOG_MSG_INTERACTION;
        log_copy_text(record.text, text);
        long length = 0;
        const std::unique_ptr<unsigned char, decltype(&free)> packed(log_pack_on_heap(record, &length), free);
        queue->add({reinterpret_cast<char*>(packed.get()), static_cast<size_t>(length)});
        queue->publish();
        added.push_back(text);
        std::sort(added.begin(), added.end());
    }
    void add_numbers(int count) {
        for (int i = 0; i < count; i++) add("record " + std::to_string(i));
    }
    LogWriter new_writer() {
        return LogWriter(*queue, *set_aside, filter, 1,
                         [this](int event, const char*) { alarms.push_back(event); });
    }
    void serve(LogWriter& writer) {
        tables.reconnect();
        writer.serve(tables, {GetParam().engine, false, GetParam().is_bound, 100, 10});
    }
    void write() {  // until nothing waits but what is set aside
        LogWriter writer = new_writer();
        do serve(writer);
        while (tables.was_lost());
    }
    void write_all() {
        do write();  // a new writer needs no second to pass before a sample
        while (!set_aside->next().empty());
    }

    const fs::path folder = fs::path(testing::TempDir()) / ("log_writer" + std::to_string(getpid()));
    std::optional<LogQueue> queue, set_aside;
    CGQVFilterManager filter;
    Tables tables;
    std::vector<string> added;
    std::vector<int> alarms;
};

// PostgreSQL has locks and needs no unique key.
INSTANTIATE_TEST_SUITE_P(EachWay, Writing,
                         testing::Values(Way{"Postgresql", DATABASE_POSTGRESQL, false},
                                         Way{"PostgresqlBound", DATABASE_POSTGRESQL, true},
                                         Way{"Oracle", DATABASE_ORACLE, false}),
                         [](const auto& info) { return info.param.name; });

TEST_P(Writing, LeavesOutOnlyWhatTheDatabaseRefuses) {
    add_numbers(2500);
    queue->save();  // some in files, some in memory
    for (const char* text : {"bad 1", "bad 2", "good", "bad 3"}) add(text);
    tables.refuses = [](const string& text) { return text.starts_with("bad") || text.ends_with("77"); };
    write();
    std::erase_if(added, tables.refuses);
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, KeepsEverythingWhileTheTablesTakeNothing) {
    add_numbers(1500);
    int pauses = 0;
    tables.refuses = [](const string&) { return true; };
    tables.on_pause = [&] {
        if (++pauses == 3) tables.refuses = [](const string&) { return false; };
    };
    write();
    EXPECT_EQ(tables.texts(), added);
    EXPECT_THAT(alarms, testing::ElementsAre(11052, 11053));
}

TEST_P(Writing, SetsAsideWhatOnlyTheTablesRefuse) {
    for (int i = 0; i < 1500; i++) add(i % 100 ? "short" : "much longer");
    tables.refuses = [](const string& text) { return text.size() > 8; };
    tables.on_pause = [] { FAIL() << "nobody has to wait"; };
    write();
    EXPECT_THAT(tables.texts(), testing::AllOf(testing::SizeIs(1485), testing::Each("short")));
    write();  // a sample is still refused
    tables.refuses = [](const string&) { return false; };
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, FetchesWhatIsSetAsideWithForeignBytesToo) {
    const auto is_foreign = [](const string& text) { return text.find('\xFC') != string::npos; };
    add("short");
    add("longer gr\xFC\xDF");
    tables.refuses = [&](const string& text) { return text.size() > 8 || is_foreign(text); };
    write();
    ASSERT_THAT(tables.texts(), testing::ElementsAre("short"));
    tables.refuses = is_foreign;
    write();
    EXPECT_THAT(tables.texts(), testing::ElementsAre("longer gr??", "short"));
}

TEST_P(Writing, KeepsEverythingWheneverTheTroubleEnds) {
    for (int refusals = 0; refusals < 60; refusals++) {
        SCOPED_TRACE(refusals);
        tables.rows.clear();
        added.clear();
        add_numbers(5);
        int left = refusals;
        tables.refuses = [&](const string&) { return left-- > 0; };
        write_all();
        ASSERT_EQ(tables.texts(), added);
    }
}

TEST_P(Writing, StoresEachRecordOnceWhereverTheConnectionEnds) {
    for (const bool commits : {false, true})
        for (int requests = 0; requests < 40; requests++) {
            SCOPED_TRACE(requests);
            tables.rows.clear();
            added.clear();
            add_numbers(10);
            if (requests % 2) queue->save();
            tables.requests_left = requests;
            tables.commits_when_lost = commits;
            {
                LogWriter writer = new_writer();
                serve(writer);
            }
            queue->save();  // the next process goes on
            queue.emplace(folder / "queue");
            tables.requests_left = 1 << 30;
            write();
            ASSERT_EQ(tables.texts(), added);
        }
}

TEST_P(Writing, StoresEachRecordOnceThoughTheFilterChanges) {
    add("blocked later", 4001);
    add_numbers(5);
    for (tables.requests_left = 1; tables.rows.empty(); tables.requests_left++) {
        tables.commits_when_lost = true;
        LogWriter writer = new_writer();
        const int requests = tables.requests_left;
        serve(writer);
        tables.requests_left = requests;
    }
    ASSERT_TRUE(tables.was_lost());
    const std::unique_ptr<TKVList, decltype(&TKVListFree)> options(
        TKVListFromString("(\"db-filter\"=(\"block-messages\"=\"4001\"))"), TKVListFree);
    filter.ApplicationOptionsChanged(options.get());
    tables.requests_left = 1 << 30;
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, GoesOnInTablesWithoutIdsWithWhatHasOne) {
    add("bad");
    add_numbers(5);
    queue->set_first_id(*queue->next()[0], 1000);
    tables.have_ids = false;
    tables.refuses = [](const string& text) { return text == "bad"; };
    LogWriter writer = new_writer();
    serve(writer);
    EXPECT_FALSE(tables.was_lost());
    std::erase(added, "bad");
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, ReplacesBytesThatTheDatabaseDoesNotKnow) {
    add("gr\xFC\xDF");
    add("grüß");
    tables.refuses = [](const string& text) { return text.find('\xFC') != string::npos; };
    write();
    EXPECT_THAT(tables.texts(), testing::UnorderedElementsAre("gr??", "grüß"));
}

TEST_P(Writing, PassesOverARecordThatEndsEachConnection) {
    add_numbers(20);
    add("poison");
    tables.refuses = [&](const string& text) {
        if (text == "poison") tables.requests_left = 0;
        return false;
    };
    LogWriter writer = new_writer();
    for (int i = 0; i < 100 && !queue->next().empty(); i++) {
        tables.requests_left = 1 << 30;
        serve(writer);
    }
    std::erase(added, "poison");
    EXPECT_EQ(tables.texts(), added);
}

}  // namespace
