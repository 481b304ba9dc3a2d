#include "server/log_database/log_writer.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <memory>

// The clock, which a test can set ahead: the linker leads calls of time() here.
static std::atomic<time_t> time_ahead = 0;
extern "C" time_t __real_time(time_t*);
// The time comes as the result alone; the pointer isn't filled. No test sets the offset back, so
// later ones in the same process run ahead, too.
extern "C" time_t __wrap_time(time_t*) {
    return __real_time(nullptr) + time_ahead;
}

namespace {

namespace fs = std::filesystem;
using std::string;

// Keeps rows, and refuses or loses what a test wants. It outlives its connections.
class Tables : public DatabaseConnection {
public:
    struct Row {
        string text, written;
    };
    using Rows = std::multimap<uint64_t, Row>;
    // Has room for one ID twice, so that a record stored a second time shows up in texts() even
    // without a unique key.
    Rows rows;
    Rows late;  // of a transaction whose commit isn't over
    // How often a question still fails, one less each time. Below zero means the same as zero.
    int lock_timeouts = 0, schema_timeouts = 0;
    using Refuses = std::function<bool(const string& text)>;
    // Asked for each row that is inserted, so a test may also count there, or end the connection.
    Refuses refuses = [](auto&) { return false; };
    Refuses defers = [](auto&) { return false; };  // refuses once it is asked to check all, or at the commit
    Refuses refuses_commit = [](auto&) { return false; };
    // Statements, calls, bound rows, and the begin and end of a transaction take one each; wait()
    // takes none.
    int requests_left = 1 << 30;     // then the connection ends
    bool commits_when_lost = false;  // though nobody hears of it, and only after the next session has begun
    bool have_ids = true;
    string version = "8.0";  // of tables with ids
    // Whether a row that the test doesn't keep has this ID already.
    std::function<bool(uint64_t id)> has = [](uint64_t) { return false; };
    bool have_key = true;  // of ID and TIMEWRITTEN
    // Runs in place of the waiting, which takes no time here. A test changes there what the writer
    // meets next.
    std::function<void()> on_pause = [] {};

    // Rows and an old commit that is still open stay; what was not committed is gone, as after a
    // real loss.
    void reconnect() {
        lost_ = idle_ = false;
        failed_ = {};
        fresh_.clear();
    }
    // Sorted by text, as the rows are in the order of their IDs, which depends on the way the
    // writer took.
    std::vector<string> texts() const {
        std::vector<string> all;
        for (const auto& [id, row] : rows) all.push_back(row.text);
        std::sort(all.begin(), all.end());
        return all;
    }
    bool was_lost() const { return lost_; }

private:
    // With requests_left at 3, three requests pass and the fourth ends the connection. After that
    // nothing is counted until reconnect() and a new number.
    bool take_request() {
        if (!lost_ && requests_left-- <= 0) lost_ = true;
        return !lost_;
    }
    void begin() override {
        take_request();
        fresh_.clear();
    }
    // Leaves the failure for the next wait(), or for the commit, which then keeps nothing.
    void check(const Refuses& one_refuses) {
        for (const auto& [id, row] : fresh_)
            if (one_refuses(row.text)) failed_ = {Answer::refused, 5, "no such commit"};
    }
    void commit() override {
        // Both checks come before the request is counted: a function that sets requests_left to 0
        // ends the connection at this very commit.
        check(defers);
        check(refuses_commit);
        if (take_request() && failed_.outcome == Answer::done)
            rows.merge(fresh_);
        else if (lost_ && std::exchange(commits_when_lost, false))
            late = fresh_;
        fresh_.clear();
    }
    void rollback() override {
        take_request();
        fresh_.clear();
    }
    void execute(const string& statement) override {
        // Empty unless a branch below fills it; to the writer, an empty value means that nothing
        // was found.
        value_.clear();
        if (!take_request()) return;
        if (statement.find("PARAM_VALUE") != string::npos) {
            value_ = have_ids ? version : "";
            if (schema_timeouts-- > 0) failed_ = {Answer::refused, database_error::deadLock, "timeout"};
        } else if (statement.find("pg_try_advisory_xact_lock") != string::npos) {
            // The empty value tells that the old transaction still holds its lock. Its rows come
            // in before the lock is given, so that the question for the ID, which follows, finds
            // them.
            if (!late.empty() && lock_timeouts-- > 0) return;
            rows.merge(late);
            value_ = "1";
        } else if (statement == "SET CONSTRAINTS ALL IMMEDIATE") {
            check(defers);
        } else if (!have_ids && statement.starts_with("SELECT ID")) {
            failed_ = {Answer::refused, 5, "no such column"};
        } else if (statement.starts_with("SELECT ID")) {
            // Skips "ID = ", and reads up to the first character that is no digit. Rows of an open
            // commit aren't found, as no other session would see them.
            const uint64_t id = std::stoull(statement.substr(statement.find("ID = ") + 5));
            if (rows.contains(id)) value_ = std::to_string(id);
        } else if (statement.starts_with("INSERT INTO G_LOG_MESSAGES")) {
            // Behind "VALUES" and two more characters stands the ID. The text is the last value,
            // so a test's text must not contain a comma followed by a quote.
            const size_t values = statement.find("VALUES") + 8, text = statement.rfind(",'") + 2;
            size_t written = 0;  // the second time
            // Goes from quote to quote, and counts those with a digit behind them. At the second
            // one begins a time like "09-09-2001 01:46:40", which has 19 characters.
            for (int times = 0; times < 2; times += isdigit(statement[written]) != 0)
                written = statement.find('\'', written) + 1;
            insert(have_ids ? std::stoull(statement.substr(values)) : ++next_id_,
                   {statement.substr(text, statement.rfind('\'') - text), statement.substr(written, 19)});
        }
    }
    void call(const string&) override {
        take_request();
        // Gives out a hundred IDs: after the first call aFirstId is 1 and aMaxId 100, after the
        // second 101 and 200.
        next_id_ += 100;
    }
    bool prepare(const string&, std::span<const LogColumn> columns, DBindingData& rows) override {
        rows.buf = rows.ptr = static_cast<char*>(malloc(rows.size = 1000));
        rows.version = database_protocol_version;
        // The number of columns serves as the binding, from which insert() knows how many values a
        // row has.
        value_ = std::to_string(columns.size());
        return take_request();
    }
    void insert(int binding, DBindingData& data) override {
        const char* at = data.buf;
        for (int row = 0; row < data.nRow && take_request(); row++) {
            std::vector<string> values;
            // Each value has one byte in front and a zero behind: "abc" takes five bytes, and the
            // next value begins after them.
            for (int i = 0; i < binding; i++, at += values.back().size() + 2) values.emplace_back(at + 1);
            // Rows of narrower tables take their request, but aren't kept. In the wide one the ID
            // is the first value, the time the fourth and the text the thirteenth.
            if (binding > 10) insert(std::stoull(values[0]), {values[12], values[3]});
        }
        DReInitBindingData(&data);
    }
    void insert(uint64_t id, const Row& row) {
        // Must be known before the merge below, which empties the late rows.
        const bool waits = late.contains(id);  // for the other transaction, by its key
        if (waits && lock_timeouts-- > 0) {
            failed_ = {Answer::refused, database_error::deadLock, "timeout"};
            return;
        }
        // A refused text or a taken ID is answered without the old transaction being let in.
        // Otherwise the old one ends here, and the search for duplicates then sees its rows.
        if (refuses(row.text))
            failed_ = {Answer::refused, 5, "no such text"};
        else if (has(id))
            failed_ = {Answer::refused, 5, "duplicate"};
        else if (waits)
            rows.merge(late);
        // The rows of the same transaction count, too. The same ID with another time is no
        // duplicate, as the key has both.
        for (const Rows* table : {&rows, &fresh_}) {
            const auto [first, last] = table->equal_range(id);
            const auto is_same = [&](const auto& one) { return one.second.written == row.written; };
            if (have_key && std::any_of(first, last, is_same)) failed_ = {Answer::refused, 5, "duplicate"};
        }
        // Refused rows go in as well. A writer that hears of the refusal and commits all the same
        // would be found out by texts().
        fresh_.emplace(id, row);
    }
    // Hands out a failure once. It may come from any statement since the last call, as several can
    // be sent before one wait.
    Answer wait() override { return lost_ ? Answer{Answer::lost} : std::exchange(failed_, {}); }
    string value(const char* name) override {
        if (string(name) == "aFirstId") return std::to_string(next_id_ - 99);
        return string(name) == "aMaxId" ? std::to_string(next_id_) : value_;
    }
    bool must_end() override { return idle_; }
    void pause(int) override { on_pause(); }
    // The writer asks for this when nothing is left to do; from then on must_end() is true, and
    // serve() returns instead of sleeping.
    void wait_for_records(int) override { idle_ = true; }

    Rows fresh_;  // of the transaction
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
    // A duplicate is refused for Oracle alone. For PostgreSQL it would be stored, and then spoil
    // the comparison with what was added.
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
        // LogRow::read() gives every interaction an attribute, so these records have something for
        // the table of attributes, too.
        record.priority = LOG_MSG_INTERACTION;
        log_copy_text(record.text, text);
        long length = 0;
        const std::unique_ptr<unsigned char, decltype(&free)> packed(log_pack_on_heap(record, &length), free);
        queue->add({reinterpret_cast<char*>(packed.get()), static_cast<size_t>(length)});
        queue->publish();
        // Kept sorted, as texts() is, so that both can be compared directly.
        added.insert(std::upper_bound(added.begin(), added.end(), text), text);
    }
    void add_numbers(int count) {
        for (int i = 0; i < count; i++) add("record " + std::to_string(i));
    }
    // The writer holds a reference to the filter: a change also reaches one that exists already.
    void block(const string& events) {
        const std::unique_ptr<TKVList, decltype(&TKVListFree)> options(
            TKVListFromString(("(\"db-filter\"=(\"block-messages\"=\"" + events + "\"))").c_str()),
            TKVListFree);
        filter.ApplicationOptionsChanged(options.get());
    }
    LogWriter new_writer() {
        return LogWriter(*queue, *set_aside, filter, 1,
                         [this](int event, const char*) { alarms.push_back(event); });
    }
    void serve(LogWriter& writer) {
        tables.reconnect();
        writer.serve(tables, {GetParam().engine, false, GetParam().is_bound, 100, 10});
    }
    // One writer lives through all these connections, and keeps what it has learned. When a test
    // leaves requests_left used up, each connection is lost at once and this doesn't end.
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
    // Optional, so that emplace() can end the old queue before the new one opens the files of the
    // same name.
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
                                         Way{"Oracle", DATABASE_ORACLE, false},
                                         Way{"OracleBound", DATABASE_ORACLE, true}),
                         [](const auto& info) { return info.param.name; });

TEST_P(Writing, LeavesOutOnlyWhatTheDatabaseRefuses) {
    add_numbers(2500);
    queue->save();  // some in files, some in memory
    for (const char* text : {"bad 1", "bad 2", "good", "bad 3"}) add(text);
    // Keeps back 28 of 2504 records: three that begin with "bad", and the 25 from "record 77" to
    // "record 2477".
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
        // The third pause ends the trouble. Until then not one record may be given up.
        if (++pauses == 3) tables.refuses = [](const string&) { return false; };
    };
    write();
    EXPECT_EQ(tables.texts(), added);
    // One of each, in this order, however many refusals there were.
    EXPECT_THAT(alarms, testing::ElementsAre(11052, 11053));
}

TEST_P(Writing, LeavesASecondWhoseIdsAreTaken) {
    tables.version = "7.0";
    tables.on_pause = [] { time_ahead++; };
    for (const unsigned taken_of_four : {4, 2}) {  // the others went to attributes
        std::optional<uint64_t> taken;
        int refusals = 0;
        tables.has = [&](uint64_t id) {
            // The first ID that is asked for decides which second is taken; IDs of other seconds
            // are free.
            const uint64_t second = id / 100'000'000, number = id / 10'000;
            if (!taken) taken = second;
            // With 4, each number of the second is taken. With 2 it is every number whose
            // successor leaves 0 or 1 when divided by four: 0, 3, 4, 7 and so on.
            return second == taken && (number + 1) % 4 < taken_of_four && ++refusals;
        };
        add_numbers(2);
        write();
        EXPECT_EQ(tables.texts(), added);
        // The writer has to leave the second after some refusals, for which the clock goes on with
        // each pause, and not try one number after the other.
        EXPECT_LT(refusals, 100) << "of 10,000 ids";
    }
}

TEST_P(Writing, SetsAsideWhatOnlyTheTablesRefuse) {
    // Every hundredth is too long: 15 of 1500, which leaves 1485 short ones.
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

TEST_P(Writing, ReturnsWhatWasSetAsideAtOnceWhileItIsTaken) {
    add_numbers(2500);
    for (auto batches = queue->next(); !batches.empty(); batches = queue->next()) {
        // Copied before the batch is removed, as the records belong to it.
        set_aside->put(batches[0]->records, false);
        queue->remove(*batches[0]);
    }
    // A single call has to fetch them all: once a sample was taken, the rest may not wait for
    // another second, since the connection ends when the writer has nothing to do.
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, SetsAsideOnlyWhatADeferredConstraintMeans) {
    for (const char* text : {"a", "b", "orphan", "c", "d", "e"}) add(text);
    // Only "orphan" has more than five letters. Its insert succeeds, and the failure comes for the
    // transaction as a whole, so the writer has to find out which record it was.
    tables.defers = [](const string& text) { return text.size() > 5; };
    write();
    EXPECT_THAT(tables.texts(), testing::ElementsAre("a", "b", "c", "d", "e"));
    tables.defers = [](const string&) { return false; };
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, KeepsEverythingInItsPlaceWhileNoCommitIsTaken) {
    add_numbers(10);
    int pauses = 0;
    tables.refuses_commit = [](const string&) { return true; };
    tables.on_pause = [&] {
        // When no commit succeeds, the records aren't to blame, and none may go to the second
        // queue.
        EXPECT_TRUE(set_aside->next().empty());
        if (++pauses == 5) tables.refuses_commit = [](const string&) { return false; };
    };
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, LetsOthersPassWhatIsRefusedAtTheCommitAlone) {
    add_numbers(10);
    // Checking the constraints early finds nothing here; the refusal comes with the commit alone.
    tables.refuses_commit = [](const string& text) { return text == "record 0"; };
    write();
    EXPECT_EQ(tables.rows.size(), 9U);
    tables.refuses_commit = [](const string&) { return false; };
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, FetchesWhatIsSetAsideWithForeignBytesToo) {
    // Looks for the byte 0xFC, "ü" in Latin-1. In UTF-8 the letter is 0xC3 0xBC, so a converted
    // text passes.
    const auto is_foreign = [](const string& text) { return text.find('\xFC') != string::npos; };
    add("short");
    add("longer gr\xFC\xDF");
    tables.refuses = [&](const string& text) { return text.size() > 8 || is_foreign(text); };
    write();
    ASSERT_THAT(tables.texts(), testing::ElementsAre("short"));
    // The length no longer matters, but the raw bytes are still refused. The sample has to get
    // through without them, and the record itself has to arrive converted.
    tables.refuses = is_foreign;
    write();
    EXPECT_THAT(tables.texts(), testing::ElementsAre("longer grüß", "short"));
}

TEST_P(Writing, KeepsEverythingWheneverTheTroubleEnds) {
    // The trouble ends after each number of refused inserts from 0 to 59, and so at different
    // steps of the course. Samples and other trials use up refusals, too.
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
            // The connection ends after 0 to 39 requests: before, within or after the transaction,
            // with and without a commit that comes true unheard.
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
            // The doubt about a commit has to survive in the files, as the new queue knows nothing
            // else of it.
            queue->save();  // the next process goes on
            queue.emplace(folder / "queue");
            tables.requests_left = 1 << 30;
            write();
            ASSERT_EQ(tables.texts(), added);
        }
}

TEST_P(Writing, WaitsForAnOldCommitWhateverTheKey) {
    for (const bool is_set_aside : {false, true})
        for (const bool comes_true : {false, true}) {
            tables.rows.clear();
            added.clear();
            add_numbers(10);
            if (is_set_aside) {
                set_aside->put(queue->next()[0]->records, false);
                // The batch is still the oldest one, so the second call finds what the first has
                // copied.
                queue->remove(*queue->next()[0]);
            }
            LogQueue& from = is_set_aside ? *set_aside : *queue;
            // The ID of the first row and its time: 1'000'000'000 seconds after the start of 1970
            // are 09-09-2001 01:46:40 in UTC. The late rows below need the same time, or their key
            // wouldn't match.
            from.set_in_doubt(*from.next()[0], {1'000'000, 1'000'000'000});
            from.save();  // the next process goes on
            queue.emplace(folder / "queue");
            set_aside.emplace(folder / "queue-refused", Step::sample);
            if (comes_true)
                for (uint64_t i = 0; i < added.size(); i++)
                    tables.late.insert({1'000'000 + i, {added[i], "09-09-2001 01:46:40"}});
            // The old transaction stays open for two attempts, and the third one sees its end.
            // Without late rows nothing is there to wait for, and the batch has to be sent again.
            tables.lock_timeouts = 2;
            tables.schema_timeouts = 1;
            write();
            EXPECT_EQ(tables.texts(), added);
        }
}

TEST_P(Writing, LetsOthersPassWhileAnOldCommitIsStillOpen) {
    if (GetParam().engine != DATABASE_POSTGRESQL) GTEST_SKIP() << "others wait for it themselves";
    add("old");
    // Before the others are added, so that the batch in doubt has this record alone.
    queue->set_in_doubt(*queue->next()[0], {1'000'000, 1'000'000'000});
    add_numbers(5);
    tables.late.insert({1'000'000, {"old", "09-09-2001 01:46:40"}});
    tables.lock_timeouts = 1 << 30;
    tables.on_pause = [&] {
        // The lock is given up only when the five others are stored: if they had to wait behind
        // the old one, neither would get on.
        if (tables.rows.size() == 5) tables.lock_timeouts = 0;
    };
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, WaitsForAnOldCommitBehindARecordThatIsNotForTheTables) {
    block("4001");
    add("blocked", 4001);
    add("stored");
    // The ID belongs to "stored", the first record that goes to the tables, and not to the first
    // one of the batch.
    queue->set_in_doubt(*queue->next()[0], {1'000'000, 1'000'000'000});
    tables.late.insert({1'000'000, {"stored", "09-09-2001 01:46:40"}});
    tables.refuses = [](const string& text) { return text == "blocked"; };
    write();
    EXPECT_THAT(tables.texts(), testing::ElementsAre("stored"));
}

TEST_P(Writing, StoresEachRecordOnceThoughTheFilterChanges) {
    add("blocked later", 4001);
    add_numbers(5);
    // Lets one more request through each time, until a commit that nobody heard of has come true.
    // The number is put back after serve(), which counts it down.
    for (tables.requests_left = 1; tables.rows.empty(); tables.requests_left++) {
        tables.commits_when_lost = true;
        LogWriter writer = new_writer();
        const int requests = tables.requests_left;
        serve(writer);
        tables.requests_left = requests;
    }
    // After a connection that ended well the queue would be empty, and the new filter would have
    // nothing to decide.
    ASSERT_TRUE(tables.was_lost());
    // Now the record that got the first ID is no longer for the tables. The batch must still be
    // known by that ID, and not sent again without it.
    block("4001");
    tables.requests_left = 1 << 30;
    write();
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, GoesOnInTablesWithoutIdsWithWhatHasOne) {
    add("bad");
    add_numbers(5);
    // A time of 0 tells that none is known. Such tables can't be asked for the ID, so the doubt
    // has to be dropped and the batch sent.
    queue->set_in_doubt(*queue->next()[0], {1000, 0});
    tables.have_ids = false;
    tables.refuses = [](const string& text) { return text == "bad"; };
    LogWriter writer = new_writer();
    serve(writer);
    EXPECT_FALSE(tables.was_lost());
    std::erase(added, "bad");
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, SendsForeignLettersAsTheyCameUnlessTheDatabaseRefusesThem) {
    const auto is_foreign = [](const string& text) { return letters_of(text) == Letters::foreign; };
    // One writer for both databases: it remembers the conversions from one connection to the next,
    // and must forget them when the name of the database changes.
    LogWriter writer = new_writer();
    const auto write_texts = [&](const string& database) {
        int refusals = 0;
        tables.rows.clear();
        for (int i = 0; i < 8; i++) {
            for (const char* text : {"gr\xFC\xDF", "grüß", "gruss"}) add(text);
            tables.refuses = [&](const string& text) {
                const bool is_refused = database != "Latin-1" && is_foreign(text);
                refusals += is_refused;
                return is_refused;
            };
            tables.reconnect();
            writer.serve(tables, {GetParam().engine, false, GetParam().is_bound, 100, 10, database});
        }
        return refusals;
    };
    // Three conversions are enough: the five rounds after them convert at once. All eight Latin-1
    // texts arrive as "grüß", beside the eight that were UTF-8 from the start, which makes 16.
    EXPECT_EQ(write_texts("UTF-8"), 3) << "then it is known";
    EXPECT_THAT(tables.texts(), testing::AllOf(testing::SizeIs(24), testing::Contains("grüß").Times(16)));
    EXPECT_EQ(write_texts("Latin-1"), 0);
    // Sorted last, as strings compare bytes without a sign and 0xFC is above 0xC3.
    EXPECT_EQ(tables.texts().back(), "gr\xFC\xDF");
    EXPECT_THAT(alarms, testing::IsEmpty());
}

TEST_P(Writing, ReplacesLettersThatTheDatabaseDoesNotHave) {
    add("grüß");
    add("漢字");
    tables.refuses = [](const string& text) { return text == "漢字"; };
    write();
    // Each of the two letters has three bytes in UTF-8, and each byte becomes a question mark. The
    // other record keeps its letters.
    EXPECT_THAT(tables.texts(), testing::ElementsAre("??????", "grüß"));
    EXPECT_THAT(alarms, testing::IsEmpty());
}

TEST_P(Writing, PassesOverARecordThatEndsEachConnection) {
    add_numbers(20);
    add("poison");
    tables.refuses = [&](const string& text) {
        // The insert itself isn't refused; the request after it finds the connection gone.
        if (text == "poison") tables.requests_left = 0;
        return false;
    };
    LogWriter writer = new_writer();
    // The bound of 100 connections ends the test even if the writer never gets past the record.
    for (int i = 0; i < 100 && !queue->next().empty(); i++) {
        tables.requests_left = 1 << 30;
        serve(writer);
    }
    std::erase(added, "poison");
    EXPECT_EQ(tables.texts(), added);
}

TEST_P(Writing, KeepsEverythingWhileEachCommitEndsTheConnection) {
    add_numbers(3);
    int losses = 50;
    tables.refuses_commit = [&](const string&) {
        // Set while the commit is being checked, so the connection ends before its answer, and
        // nothing is stored.
        if (losses > 0) tables.requests_left = 0;
        return false;
    };
    LogWriter writer = new_writer();
    for (; losses > 0; losses--) {
        tables.requests_left = 1 << 30;
        serve(writer);
    }
    // The last round has used it up, and write_all() would find each connection lost.
    tables.requests_left = 1 << 30;
    write_all();
    EXPECT_EQ(tables.texts(), added);
}

}  // namespace
