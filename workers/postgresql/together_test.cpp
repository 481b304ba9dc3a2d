// What waits together goes to the server together, and nobody notices: before a real server, of which the
// environment tells.
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <random>

#include "workers/testing/exchanges.h"

namespace {

// A plain statement answers exactly this. The answer to a binding has " []" behind it, so those
// are compared by their beginning.
const std::string done = "MSG_SQLEXECUTED 1";

// A worker with a schema of its own, so that two of them run the same statements.
class Session {
public:
    explicit Session(const std::string& schema) : hub_(WORKER) {
        const auto variable = [](const char* name) { return std::string(std::getenv(name)); };
        const Login login = {variable("PGHOST"), variable("PGDATABASE"), variable("PGUSER"),
                             variable("PGPASSWORD")};
        EXPECT_EQ(answer_to(login.request()), "MSG_DBOPENED 1 'Open DB success'");
        run("create schema " + schema + "; set search_path = " + schema);
    }

    void send(const Request& request) { hub_.send(request); }
    MessageOwner receive() { return hub_.receive(); }
    std::string hear() {  // without the place in the statement
        const std::string answer = hub_.hear();
        return answer.substr(0, answer.find('\n'));
    }
    std::string answer_to(const Request& request) {
        send(request);
        return hear();
    }
    void run(const std::string& sql) { EXPECT_EQ(answer_to(sql.c_str()), done) << sql; }
    // A select that works has two replies, the rows and then an end mark, and both must be heard
    // or the next request would get the second. An error is a single reply, so hear() isn't called
    // again after one.
    std::string value_of(const std::string& expression) {
        const std::string value = answer_to(("select " + expression + " as value").c_str());
        EXPECT_TRUE(value.starts_with("MSG_RETRIEVED2") && hear() == "MSG_RETRIEVED -99") << value;
        return value;
    }
    // The next requests wait until this has ended.
    void be_busy() { send("do 'begin perform pg_sleep(0.02); end'"); }

private:
    HubSide hub_;
};

// Into most of these tables a statement of 20 rows stores something else than 20 statements.
constexpr char tables[] = R"(
set check_function_bodies = off;
create sequence numbers;
create table seen (id serial, what text);
create function see() returns trigger language plpgsql as $$ begin
    insert into seen (what) select tg_table_name || count(*) || coalesce(':' || sum(number), '') || current_query()
        from account;
    return new; end $$;
create table plain (number integer, name varchar(9));
create table keyed (number integer primary key, name varchar(9));
create table key (number integer primary key);
insert into key select generate_series(0, 9999);
create table follower (number integer references key, name varchar(9));
create table account (number integer, name varchar(9));
create trigger adds_up after insert on account for each row execute function see();
create table batch (number integer, name varchar(9));
create trigger counts after insert on batch for each statement execute function see();
create function plains() returns bigint language sql as 'select count(*) from plain';
create function chained() returns bigint language sql as 'select count(*) from chain';
create function checked() returns bigint language sql as 'select count(*) from picky';
create function typed() returns bigint language sql as 'select count(*) from special';
create function allowed() returns bigint language sql as 'select count(*) from guarded';
create table chain (number integer, name varchar(9), place integer default chained());
create table picky (number integer, name varchar(9), check (checked() < 30));
create domain few as integer check (typed() < 30);
create table special (number few, name varchar(9));
create table ruled (number integer, name varchar(9));
create rule copy as on insert to ruled do also insert into seen (what) select 'ruled' || count(*) from ruled;
create table parted (number integer, name varchar(9)) partition by range (number);
create table low partition of parted for values from (minvalue) to (50);
create table high partition of parted for values from (50) to (maxvalue);
create trigger adds_up after insert on high for each row execute function see();
create table halves (number integer, name varchar(9)) partition by range (number);
create table half partition of halves for values from (minvalue) to (maxvalue);
create table guarded (number integer, name varchar(9));
alter table guarded enable row level security;
create policy most on guarded with check (allowed() < 30);
create view view_of_account as select * from account;
create temporary table fleeting (number integer, name varchar(9));
create trigger adds_up after insert on fleeting for each row execute function see();
create table spans (number integer, name interval hour);
create table fixed (number smallint, name char(3));
create table doubts (number integer, name boolean))";

// The position of a table here is also the id of its binding: the test creates the bindings in
// this order, and the worker counts them from 0. A new table needs its place in the script above
// as well.
constexpr const char* names[] = {"plain",   "keyed",   "follower", "account", "batch",           "chain",
                                 "picky",   "special", "ruled",    "parted",  "halves",          "half",
                                 "guarded", "spans",   "fixed",    "doubts",  "view_of_account", "fleeting"};
// Some of these don't suit every table, so that refusals happen too: 'it''s' has four characters,
// one too many for the char(3) of fixed, and 'a' is no interval for spans. 'C:\d' is stored as C:d
// while standard_conforming_strings is off.
constexpr const char* values[] = {"'a'", "'it''s'", "'a; b'", "E'a\\\\b'", "'C:\\d'",
                                  "'5'", "null",    "17",     "'$1'"};

// The seed fixes the whole sequence, so a failure that names its seed can be repeated. The order
// of the calls is part of this: one more call changes what all later ones give.
class Choice {
public:
    explicit Choice(unsigned seed) : random_(seed) {}
    // The end itself is left out and must be above zero: below(2) gives 0 or 1.
    int below(int end) { return static_cast<int>(random_() % static_cast<unsigned>(end)); }
    template <class T, size_t size>
    T of(T (&list)[size]) {
        return list[below(size)];
    }

private:
    std::mt19937 random_;
};

// The statements of a transaction: mostly runs of inserts that differ in their literals.
std::vector<std::string> transaction(Choice& choice, int& number) {
    // A run stays with one table and one order of columns and has 0 to 44 rows. About one id in
    // 300 is 7 instead of a fresh number, which a primary key refuses from the second time on, so
    // that an insert can also fail amid a run.
    std::vector<std::string> result;
    for (int runs = 1 + choice.below(4); runs > 0; runs--) {
        const std::string table = choice.of(names);
        const bool is_named = choice.below(2);
        for (int rows = choice.below(45); rows > 0; rows--) {
            const int id = choice.below(300) ? ++number : 7;
            result.push_back("insert into " + table + (is_named ? " (name, number) values (" : " values (") +
                             (is_named ? std::string(choice.of(values)) + ", " + std::to_string(id)
                                       : std::to_string(id) + ", " + choice.of(values)) +
                             ')');
        }
        // One of these ends each run. They change what the inserts around them depend on: a
        // trigger on plain, the rows that plains() counts, the prepared statements of the session,
        // or the meaning of a backslash. An insert must not take effect on the wrong side of them.
        constexpr const char* others[] = {
            "create trigger late after insert on plain for each row execute function see()",
            "drop trigger if exists late on plain",
            "update plain set name = plains() where number < 9",
            "savepoint s",
            "insert into plain select 1, 'b' from plain limit 1; delete from keyed where number < 9",
            "deallocate all",
            "set standard_conforming_strings = off",
            "set standard_conforming_strings = on",
        };
        result.emplace_back(choice.of(others));
    }
    return result;
}

// Both sessions get the same statements. One gets those of a transaction in one go while it is
// busy, the other gets the next only after the answer to the last, and this one sets what is right
// for answers, rows and the order of trigger calls.
TEST(PostgresWorkerTogether, StoresAndAnswersAsOneByOne) {
    Session together("together"), alone("alone");
    // Functions such as chained() name tables that the script creates later, which the server
    // accepts because check_function_bodies is off.
    for (Session* session : {&together, &alone}) session->run(tables);
    ASSERT_FALSE(HasFailure());
    for (const char* table : names) {
        const std::string sql = "insert into " + std::string(table) + " (number, name) values (:a, :b)";
        for (Session* session : {&together, &alone})
            EXPECT_THAT(session->answer_to(binding(sql.c_str(), {{"a", 3, 4}, {"b", 2, 9}})),
                        testing::StartsWith("MSG_CREATEDBIND 1"));
    }

    // It goes on counting through all seeds, so an id other than 7 is new in its table even after
    // many transactions.
    int number = 100;
    for (unsigned seed = 1; seed <= 50; seed++) {
        Choice choice(seed);
        std::vector<std::string> statements = transaction(choice, number);
        statements.insert(statements.begin(), "begin");
        // While the server sleeps, the statements sent next can gather in the worker. The answer
        // to the sleep comes first and is heard before theirs.
        together.be_busy();
        for (const std::string& sql : statements) together.send(sql.c_str());
        EXPECT_EQ(together.hear(), done);
        // It stops at the first difference, since from there on the two sessions may be in
        // different states and later answers would tell nothing.
        for (const std::string& sql : statements)
            ASSERT_EQ(together.hear(), alone.answer_to(sql.c_str())) << sql << ", seed " << seed;

        const int table = choice.below(std::size(names));
        std::vector<std::string> numbers;
        // At least one row, at most 70.
        for (int rows = choice.below(70); rows >= 0; rows--)
            numbers.push_back(std::to_string(choice.below(300) ? ++number : 7));
        // The rows point into the strings of numbers, which is therefore complete by now: if it
        // grew, its strings could move.
        std::vector<std::vector<const char*>> rows;
        // The rows sent in one request get one answer, which must be that of the first row refused
        // alone. It is replaced as long as it tells of success. Later refusals don't count, since
        // after an error the server refuses whatever follows in the transaction.
        std::string first_refusal = "MSG_SQLEXECUTED 1 []";
        for (const std::string& one : numbers) {
            rows.push_back({one.c_str(), choice.below(9) ? "5" : nullptr});
            const std::string answer = alone.answer_to(rows_for(table, {rows.back()}));
            if (first_refusal.starts_with(done)) first_refusal = answer;
        }
        ASSERT_EQ(together.answer_to(rows_for(table, rows)), first_refusal)
            << names[table] << ", seed " << seed;
        ASSERT_EQ(together.answer_to("commit"), alone.answer_to("commit"));
    }
    for (const char* table : names) {
        // Sorted by their text, because the order in which a table returns its rows means nothing.
        const std::string rows =
            "(select string_agg(t::text, ' ' order by t::text) from " + std::string(table) + " t)";
        EXPECT_EQ(together.value_of(rows), alone.value_of(rows)) << table;
    }
    // Here the order counts: it is the one in which the triggers and the rule fired. The ids only
    // sort and aren't compared, as gaps in them do no harm.
    const std::string seen = "(select string_agg(what, ' ' order by id) from seen)";
    EXPECT_EQ(together.value_of(seen), alone.value_of(seen));
}

// Each row sees those before it, and none behind it.
TEST(PostgresWorkerTogether, RowsOfABindingAreStatementsOfTheirOwn) {
    Session session("rows");
    session.run("create table chain (id integer primary key, next integer references chain)");
    session.answer_to(binding("insert into chain values (:id, :next)", {{"id", 3, 4}, {"next", 3, 4}}));
    std::vector<std::string> numbers;
    for (int i = 0; i <= 20; i++) numbers.push_back(std::to_string(i));
    std::vector<std::vector<const char*>> rows;
    // Row 0 refers to 1, row 1 to 2 and so on to row 19, which refers to nothing. One insert of
    // all 20 rows would succeed, because the server checks a foreign key at the end of a
    // statement. As a statement of its own, row 0 must fail, since 1 isn't there yet.
    for (size_t i = 0; i < 20; i++)
        rows.push_back({numbers[i].c_str(), i < 19 ? numbers[i + 1].c_str() : nullptr});
    EXPECT_THAT(session.answer_to(rows_for(0, rows, true)), testing::HasSubstr("violates foreign key"));
    // Now 19 comes first, and each row finds the one it refers to.
    std::ranges::reverse(rows);
    EXPECT_THAT(session.answer_to(rows_for(0, rows, true)), testing::StartsWith(done));
}

// Else the hub takes a busy database for one that hangs.
TEST(PostgresWorkerTogether, AnswersLeaveWhileALaterStatementRuns) {
    Session session("silent"), other("other");
    session.run("create table plain (number integer)");
    // This lock belongs to the session and not to a transaction, so it is held until the unlock
    // below.
    other.value_of("pg_advisory_lock(1)");
    session.run("begin");
    session.be_busy();
    for (int i = 0; i < 50; i++) session.send("insert into plain values (1)");
    session.send("insert into plain select 1 from pg_advisory_xact_lock(1)");
    // These are the answers to the sleep and the 50 inserts. The last statement can't end before
    // the unlock below, so a worker that kept the answers back until everything had run would
    // leave this loop waiting in vain.
    for (int i = 0; i < 51; i++) EXPECT_EQ(session.hear(), done);
    other.value_of("pg_advisory_unlock(1)");
    EXPECT_EQ(session.hear(), done);
    session.run("commit");
}

// The times told must not add up to more than has passed. If each of the 15 statements told the
// time of them all, about 300 ms, the sum would be some 4500 ms, while little more than 320 ms
// pass.
TEST(PostgresWorkerTogether, EachStatementTellsItsOwnTime) {
    Session session("times");
    session.run("create table plain (number integer)");
    session.run("begin");
    const auto start = std::chrono::steady_clock::now();
    session.be_busy();
    constexpr int count = 15;
    for (int i = 0; i < count; i++) session.send("insert into plain select 1 from pg_sleep(0.02)");
    int64_t told = 0;
    // One reply more than count, as the sleep of be_busy() is answered too. It began after start,
    // so its time may be in the sum.
    for (int i = 0; i <= count; i++)
        told += msg_get_int_attrib_value(session.receive().get(), IATR_PROFILE_TIME);
    const auto passed = std::chrono::steady_clock::now() - start;
    EXPECT_LE(told, std::chrono::duration_cast<std::chrono::milliseconds>(passed).count());
    EXPECT_GT(told, 0);
}

}  // namespace
