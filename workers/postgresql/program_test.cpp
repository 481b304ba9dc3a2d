// The worker program before a real server, of which the environment tells.
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include "foundation/testing.h"
#include "workers/testing/exchanges.h"

namespace {

std::string variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

const Login login = {variable("PGHOST"), variable("PGDATABASE"), variable("PGUSER"), variable("PGPASSWORD")};
const std::string done = "MSG_SQLEXECUTED 1", end = "MSG_RETRIEVED -99", empty = "MSG_RETRIEVED -98";

TEST(PostgresWorker, AnswersAsEveryWorker) {
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges(login), postgresql);
    expect_end(hub);
}

TEST(PostgresWorker, TellsAFailedTransactionFromACommittedOne) {
    HubSide hub(WORKER);
    const Request fails = "insert into kept values (null)";
    expect_answers(
        hub,
        {
            {login.request(), {"MSG_DBOPENED 1"}},
            {"create table kept (id integer not null)", {done}},
            {"begin isolation level serializable", {done}},
            {fails, {"MSG_ERROR 5 'ERROR:  null value in column"}},
            {"end", {"MSG_ERROR 37 'The transaction was rolled back"}},
            {"begin", {done}},
            {"insert into kept values (1)", {done}},
            {"savepoint s", {done}},
            {fails, {"MSG_ERROR 5"}},
            {"insert into kept values (2)", {"MSG_ERROR 5 'ERROR:  current transaction is aborted"}},
            {"ROLLBACK TO s", {done}},
            {"commit", {done}},
            {"begin; insert into kept values (3); commit", {done}},
            {"begin; insert into kept values (4); insert into kept values (null); commit", {"MSG_ERROR 5"}},
            {"rollback", {done}},
            {"insert into kept values (6) returning id", {done}},
            {"with a as (insert into kept values (9) returning id) select id from a", {done}},
            {"insert into kept values (10); table kept", {done}},
            {"create procedure keep(inout a integer) language sql as 'insert into kept values (a) returning "
             "id'",
             {done}},
            {"call keep(11)", {done}},
            {"drop procedure keep", {done}},
            {"create function keep(a integer) returns integer language sql as 'insert into kept values (a) "
             "returning id'",
             {done}},
            {"/* refused */ select keep(12)", {"MSG_ERROR 5 'The rows of this statement would be lost"}},
            {"drop function keep", {done}},
            {"show search_path", {"MSG_ERROR 5 'The rows of this statement would be lost"}},
            {"explain analyze delete from kept", {"MSG_ERROR 5 'The rows of this statement would be lost"}},
            {"with a as (select 'C:\\update' b, $$; delete$$) select * from a", {"MSG_ERROR 5 'The rows"}},
            {"begin", {done}},
            {"declare c cursor for select id from kept", {done}},
            {"fetch 2 from c", {"MSG_ERROR 5 'The rows of this statement would be lost"}},
            {"commit", {done}},
            {"set standard_conforming_strings = off", {done}},
            {"with a as (select '\\'; delete') select * from a", {"MSG_ERROR 5 'The rows"}},
            {"with a as (select '\\\\'), b as (delete from kept where id = 99 returning id) select * from b",
             {done}},
            {"set standard_conforming_strings = on", {done}},
            {"do $$ begin insert into kept values (7); end $$", {done}},
            {"begin", {done}},
            {"insert into kept values (8)", {done}},
            {"copy kept from stdin", {"MSG_ERROR 5 'COPY from or to the client is not supported"}},
            {{MSG_COMMIT}, {"MSG_ERROR 37 "}},
            {"select id from kept order by id", {"MSG_RETRIEVED2 1 id; 1; 3; 6; 7; 9; 10; 11", end}},
            {"drop table kept", {done}},
        });
}

TEST(PostgresWorker, StoresLargeObjectsAndArgumentsAsTheyCame) {
    HubSide hub(WORKER);
    const std::string bytes("\0\\x41'\xFF", 7);
    const std::string large(300'000, 'x');
    expect_answers(
        hub, {
                 {login.request(), {"MSG_DBOPENED 1"}},
                 {"create table files (id integer, data bytea, note text)", {done}},
                 {"insert into files values (1, null, null)", {done}},
                 {"select data from files", {"MSG_RETRIEVED 1 data=0 bytes", end}},
                 {blob("files", "data", bytes, 7), {"MSG_SQLEXECUTED 1 [WRITE BLOB]"}},
                 {blob("files", "note", "it's \\x41", 9), {"MSG_SQLEXECUTED 1"}},
                 {blob("files", "note", "\xFF", 1), {"MSG_ERROR 5 'ERROR:  invalid byte sequence"}},
                 {blob("files", "data", bytes, 8),
                  {"MSG_ERROR 31 'Blob data corrupt, size mismath' [WRITE BLOB]"}},
                 {"select encode(data, 'hex') hex, note from files",
                  {"MSG_RETRIEVED2 1 hex note; 005c78343127ff it's \\x41", end}},
                 {"select data from files", {"MSG_RETRIEVED 1 data=7 bytes", end}},
                 {"select id, data from files",
                  {"MSG_ERROR 26 'Error, blob selection should contain exactly one column."}},
                 {blob("files", "data", large, 300'000), {"MSG_SQLEXECUTED 1"}},
                 {"select data from files", {"MSG_RETRIEVED 1 data=300000 bytes", end}},

                 {"create function twice(a integer, b text) returns table(x integer, y text) as "
                  "'select a, b union all select 2 * a, b' language sql",
                  {done}},
                 {procedure("twice a=1, b='x''); drop table files; --\\', c=@out"),
                  {"MSG_RETRIEVED 1 x=1 y=x'); drop table files; --\\", "MSG_RETRIEVED 1 x=2",
                   "MSG_PROCCOMPLETED 1 'The procedure completed ok.'"}},
                 {procedure("twice a="), {"MSG_ERROR 26 'Value of stored procedure parameter is invalid"}},
                 {procedure("nothing a=1"), {"MSG_ERROR 5"}},
                 {procedure("twice a=1, b='\xFF'"), {"MSG_ERROR 3"}},
                 {{MSG_BULKINSERT, {{SATR_SQLCMD, ""}}}, {"MSG_ERROR 13 'null data to insert'"}},
                 {"drop table files; drop function twice", {done}},
             });
}

TEST(PostgresWorker, SpeaksToOlderClients) {
    HubSide hub(WORKER);
    const Request old_rows = {MSG_EXECUTEBIND,
                              {{IATR_BINDID, 0},
                               {IATR_BLOCK, 1},
                               {IATR_ROWS, 2},
                               {SATR_DATA, R"(("Col"=("a"="1","b"="x"),"Col"=("a"="2","b"="y")))"}}};
    Request short_row = old_rows;
    short_row.attributes.back().value = R"(("Col"=("a"="3","b"="x"),"Col"=("a"="4")))";
    expect_answers(
        hub,
        {
            {login.request(0xFFFF), {"MSG_DBOPENED 1"}},
            {"create table old (a integer, b text, c bytea)", {done}},
            {binding("insert into old values (:a, :b)", {{"a", 3, 4}, {"b", 2, 4}}), {"MSG_CREATEDBIND 1"}},
            {old_rows, {"MSG_SQLEXECUTED 1"}},
            {short_row, {"MSG_ERROR -1 'Invalid xkvlist binding data'"}},
            {"select a, b from old order by a", {"MSG_RETRIEVED 1 a=1 b=x", "MSG_RETRIEVED 1 a=2 b=y", end}},
            {"select a from old where a > 2", {empty}},
            {"select repeat('x', 70000) long",
             {"MSG_RETRIEVED -97 '5.1 String is very long", "MSG_ERROR 31"}},
            {"update old set c = 'object'", {done}},
            {"select c from old limit 1", {"MSG_RETRIEVED 1 c=object", end}},
            {"drop table old", {done}},
        });
}

// What waits together inside a transaction goes to the server together.
TEST(PostgresWorker, AnswersWaitingStatementsInOrder) {
    HubSide hub(WORKER);
    expect_answers(hub, {{login.request(), {"MSG_DBOPENED 1"}},
                         {"create table queue (id integer not null, note text)", {done}},
                         {"begin", {done}}});
    const std::pair<const char*, const char*> waiting[] = {
        {"insert into queue values (1, 'a; b')", "MSG_SQLEXECUTED 1"},
        {"insert into queue values (2); insert into queue values (3)", "MSG_SQLEXECUTED 1"},
        {"savepoint s", "MSG_SQLEXECUTED 1"},
        {"insert into queue values (4)", "MSG_SQLEXECUTED 1"},
        {"insert into queue values (null)", "MSG_ERROR 5 'ERROR:  null value"},
        {"insert into queue values (5)", "MSG_ERROR 5 'ERROR:  current transaction is aborted"},
        {"rollback to s", "MSG_SQLEXECUTED 1"},
        {"insert into queue values (6)", "MSG_SQLEXECUTED 1"},
        {"insert into queue values (7)", "MSG_SQLEXECUTED 1"},
        {"commit", "MSG_SQLEXECUTED 1"},
    };
    // All of them wait, once the first has ended.
    hub.send("select pg_sleep(0.2)");
    for (const auto& [sql, answer] : waiting) hub.send(sql);
    EXPECT_EQ(hub.hear(), "MSG_RETRIEVED2 1 pg_sleep; ");
    EXPECT_EQ(hub.hear(), end);
    for (const auto& [sql, answer] : waiting) EXPECT_THAT(hub.hear(), testing::StartsWith(answer)) << sql;
    EXPECT_EQ(hub.acknowledged, 14);
    expect_answers(hub, {{"select id from queue order by id", {"MSG_RETRIEVED2 1 id; 1; 2; 3; 6; 7", end}},
                         {"select repeat('x', 5000) a from generate_series(1, 3)",
                          {"MSG_RETRIEVED2 1 a; x", "MSG_RETRIEVED2 1 a; x", end}},
                         {"drop table queue", {done}}});
}

// The same insert many times, which the server then gets prepared, does what it does alone.
TEST(PostgresWorker, UnderstandsWaitingInsertsAsSingleOnes) {
    HubSide hub(WORKER);
    expect_answers(hub, {{login.request(), {"MSG_DBOPENED 1"}},
                         {"create sequence numbers", {done}},
                         {"create table kinds (number smallint, name varchar(20), at timestamp, size "
                          "numeric(9, 1), span interval hour, "
                          "yes boolean, id integer default nextval('numbers'))",
                          {done}}});
    const auto answer_to = [&hub](const char* sql) {
        hub.send(sql);
        return hub.hear();
    };
    const auto stored = [&] {
        const std::string rows = answer_to("select distinct number, name, at, size, span, yes from kinds");
        EXPECT_TRUE(rows.starts_with(empty) || hub.hear() == end);
        return rows;
    };
    constexpr int count = 50;
    for (const char* sql : {
             "insert into kinds values (-12, 'it''s', '2026-01-31 23:59:59', 1)",
             "INSERT INTO public.kinds (name, id) VALUES ( E'C:\\\\temp\\\\''$1' , nextval('numbers'))",
             "insert into kinds (name) values ('C:\\temp')",
             "insert into kinds (name) values (E'a\\tb')",
             "insert into kinds (name) values ('a; b')",
             "insert into kinds (name) values ('a' 'b')",
             "insert into kinds (name) values ('a'\n'b')",
             "insert into kinds (name) values (U&'d\\0061ta')",
             "insert into kinds (name) values ($$a$$)",
             "insert into kinds (name) values ('a' || 1)",
             "insert into kinds (name, number) values (007, '7')",
             "insert into kinds (size, number) values (2147483648, 1.5)",
             "insert into kinds (size) values (1e3)",
             "insert into kinds (yes) values ('on')",
             "insert into kinds (yes) values (1)",
             "insert into kinds (at) values (20260131)",
             "insert into kinds (span, number) values ('5', 1)",
             "insert into kinds (number) values (32768)",
             "insert into kinds (number) values ('1.5')",
             "insert into kinds (name) values ('more than twenty characters')",
             "insert into kinds (name) values ('a'), ('b')",
             "insert into kinds (name) values ('a') returning id",
             "insert into kinds (nothing) values (1)",
         }) {
        std::string expected = answer_to(sql);
        expected.erase(std::min(expected.find('\n'), expected.size()));  // the place in the statement
        const std::string row = stored();
        EXPECT_EQ(answer_to("truncate kinds"), done);
        EXPECT_EQ(answer_to("begin"), done);
        hub.send("do 'begin perform pg_sleep(0.05); end'");  // meanwhile the others come
        for (int i = 0; i < count; i++) hub.send(sql);
        EXPECT_EQ(hub.hear(), done);
        EXPECT_THAT(hub.hear(), testing::StartsWith(expected)) << sql;
        for (int i = 1; i < count; i++)
            EXPECT_THAT(hub.hear(), testing::StartsWith(expected.substr(0, done.size()))) << sql;
        if (expected == done) {  // else they would add up in a long transaction with savepoints
            EXPECT_EQ(answer_to("savepoint s"), done);
            EXPECT_EQ(answer_to("select count(*) from pg_prepared_statements"), "MSG_RETRIEVED2 1 count; 0");
            EXPECT_EQ(hub.hear(), end);
        }
        EXPECT_THAT(answer_to("commit"), testing::StartsWith(expected == done ? done : "MSG_ERROR 37"));
        EXPECT_EQ(stored(), row) << sql;
        EXPECT_EQ(answer_to("truncate kinds"), done);
    }
    expect_answers(hub, {{"drop table kinds; drop sequence numbers", {done}}});
}

// Inside a transaction most rows of a binding go in groups.
TEST(PostgresWorker, StoresManyRowsInOrderOrNone) {
    HubSide hub(WORKER);
    std::vector<std::string> numbers;
    for (int i = 0; i < 50; i++) numbers.push_back(std::to_string(i));
    std::vector<std::vector<const char*>> rows;
    for (const std::string& number : numbers) rows.push_back({number.c_str(), nullptr});
    rows[49][1] = "last";
    const Request all = rows_for(0, rows, true);
    rows[30][0] = nullptr;
    const Request one_is_wrong = rows_for(0, rows, true);
    const Request counts = "select count(*) n, count(note) notes, sum(id * place) sum from many";
    expect_answers(hub, {{login.request(), {"MSG_DBOPENED 1"}},
                         {"create sequence places", {done}},
                         {"create table many (place integer, id integer not null, note text)", {done}},
                         {binding("insert into many (place,id,note) values (nextval('places'),:a,:b)",
                                  {{"a", 3, 4}, {"b", 2, 40}}),
                          {"MSG_CREATEDBIND 1"}},
                         {one_is_wrong, {"MSG_ERROR 5 'ERROR:  null value"}},
                         {counts, {"MSG_RETRIEVED2 1 n notes sum; 0 0 -", end}},
                         {"alter sequence places restart", {done}},
                         {all, {"MSG_SQLEXECUTED 1"}},
                         {counts, {"MSG_RETRIEVED2 1 n notes sum; 50 1 41650", end}},
                         {"drop table many; drop sequence places", {done}}});
}

TEST(PostgresWorker, PreparesAgainWhatAClientDiscards) {
    HubSide hub(WORKER);
    const Request rows = rows_for(0, std::vector<std::vector<const char*>>(50, {"1"}), true);
    expect_answers(
        hub, {{login.request(), {"MSG_DBOPENED 1"}},
              {"create table discarded (id integer)", {done}},
              {binding("insert into discarded values (:id)", {{"id", 3, 4}}), {"MSG_CREATEDBIND 1"}},
              {"set client_connection_check_interval = 0; discard all", {"MSG_ERROR 5"}},
              {"set client_connection_check_interval = 0", {done}},
              {"discard all", {done}},
              {rows, {"MSG_SQLEXECUTED 1"}},
              {"begin", {done}},
              {"deallocate all; select 1", {done}},
              {rows_for(0, {{"2"}}), {"MSG_SQLEXECUTED 1"}},
              {"commit", {done}},
              {"deallocate all", {done}},
              {{MSG_CLOSEBIND, {{IATR_BINDID, 0}}}, {"MSG_CLOSEDBIND 1"}},
              {"select count(*) n, current_setting('client_connection_check_interval') c from discarded",
               {"MSG_RETRIEVED2 1 n c; 51 1s", end}},
              {"drop table discarded", {done}}});
}

// Behind a pooler, others may have the same session.
TEST(PostgresWorker, LeavesWhatOthersPrepare) {
    HubSide hub(WORKER);
    expect_answers(hub,
                   {{login.request(), {"MSG_DBOPENED 1"}},
                    {"create table prepared (id integer)", {done}},
                    {"do 'begin execute ''prepare other as insert into prepared values (2)''; end'", {done}},
                    {"begin", {done}}});
    hub.send("do 'begin perform pg_sleep(0.2); end'");  // meanwhile the others come, and get prepared
    for (int i = 0; i < 50; i++) hub.send("insert into prepared values (1)");
    hub.send(binding("insert into prepared values (:id)", {{"id", 3, 4}}));
    for (int i = 0; i < 51; i++) EXPECT_EQ(hub.hear(), done);
    EXPECT_THAT(hub.hear(), testing::StartsWith("MSG_CREATEDBIND 1"));
    expect_answers(hub, {{"commit", {done}}, {"execute other", {done}}, {"drop table prepared", {done}}});
}

// It lends a session to one worker after the other, and may know their prepared statements by other names.
TEST(PostgresWorker, StoresBehindAPooler) {
    HubSide hub(WORKER), other(WORKER);
    std::string names[2];
    for (HubSide* const worker : {&hub, &other}) {
        expect_answers(*worker,
                       {{login.request(), {"MSG_DBOPENED 1"}},
                        {"create table if not exists pooled (id integer)", {done}},
                        {binding("insert into pooled values (:id)", {{"id", 3, 4}}), {"MSG_CREATEDBIND 1"}}});
        worker->send("select string_agg(name, ' ' order by name) names from pg_prepared_statements");
        names[worker == &other] = worker->hear();
        EXPECT_EQ(worker->hear(), end);
    }
    EXPECT_NE(names[0], names[1]);

    expect_answers(hub, {{"begin", {done}}});
    hub.send("do 'begin perform pg_sleep(0.2); end'");
    for (int i = 0; i < 50; i++) hub.send("insert into pooled values (1)");
    for (int i = 0; i < 51; i++) EXPECT_EQ(hub.hear(), done);
    expect_answers(hub, {{"do 'begin execute ''deallocate all''; end'", {done}},
                         {"commit", {done}},
                         {"select count(*) n from pooled", {"MSG_RETRIEVED2 1 n; 50", end}},
                         {"drop table pooled", {done}}});
}

// The server ends in the middle of a batch, and in the middle of a commit.
TEST(PostgresWorker, ReportsALostServerAndLeavesWhatItReported) {
    const Request sees = "select id from survivors";
    {
        HubSide hub(WORKER);
        expect_answers(
            hub,
            {{login.request(), {"MSG_DBOPENED 1"}},
             {"create table survivors (id integer)", {done}},
             {"create function stop_server() returns trigger as $$ begin "
              "copy (select 1) to program 'kill -QUIT $(head -1 postmaster.pid)'; perform pg_sleep(600); end "
              "$$ language plpgsql",
              {done}},
             {"create trigger at_two before insert on survivors for each row when (new.id = 2) execute "
              "function stop_server()",
              {done}},
             {"create function leave() returns trigger as $$ begin perform "
              "pg_terminate_backend(pg_backend_pid()); "
              "return null; end $$ language plpgsql",
              {done}},
             {"create constraint trigger at_commit after insert on survivors deferrable initially deferred "
              "for each row when (new.id = 3) execute function leave()",
              {done}},
             {"insert into survivors values (1)", {done}},
             {binding("insert into survivors values (:id)", {{"id", 3, 4}}), {"MSG_CREATEDBIND 1"}},
             {rows_for(0, {{"10"}, {"2"}, {"11"}}, true), {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}},
             {sees, {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}}});
    }
    // It refuses while the last one is still about to end.
    ASSERT_TRUE(wait_until([] { return std::system("pg_ctlcluster $PGVERSION regress start") == 0; }));
    HubSide hub(WORKER);
    expect_answers(hub, {{login.request(), {"MSG_DBOPENED 1"}},
                         {sees, {"MSG_RETRIEVED2 1 id; 1", end}},
                         {"begin", {done}},
                         {"insert into survivors values (3)", {done}},
                         {{MSG_COMMIT}, {"MSG_ERROR 8 ", "MSG_LOSTDB 7 "}}});
    HubSide next(WORKER);
    expect_answers(next, {{login.request(), {"MSG_DBOPENED 1"}}, {sees, {"MSG_RETRIEVED2 1 id; 1", end}}});

    // What the server said while nobody asked is the reason.
    HubSide idle(WORKER);
    expect_answers(idle, {{login.request(), {"MSG_DBOPENED 1"}}});
    expect_answers(next, {{"select pg_terminate_backend(pid, 60000) gone from pg_stat_activity where pid <> "
                           "pg_backend_pid() and backend_type = 'client backend'",
                           {"MSG_RETRIEVED2 1 gone; t", end}}});
    expect_answers(idle, {{sees,
                           {"MSG_ERROR 8 'FATAL:  terminating connection due to administrator command",
                            "MSG_LOSTDB 7 'FATAL:  terminating connection"}}});
}

TEST(PostgresWorker, TheSessionOfAKilledWorkerWaitsForNoLock) {
    HubSide hub(WORKER);
    expect_answers(hub, {{login.request(), {"MSG_DBOPENED 1"}},
                         {"create table locked (id integer)", {done}},
                         {"begin", {done}},
                         {"lock table locked", {done}}});
    const auto becomes = [&hub](const std::string& waiting) {
        const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        std::string answer;
        do {
            hub.send("select count(*) as waiting from pg_locks where not granted");
            answer = hub.hear();
            EXPECT_EQ(hub.hear(), end);
        } while (answer != "MSG_RETRIEVED2 1 waiting; " + waiting &&
                 std::chrono::steady_clock::now() < patience);
        return answer.ends_with(waiting);
    };
    auto killed = std::make_unique<HubSide>(WORKER);
    expect_answers(*killed, {{login.request(), {"MSG_DBOPENED 1"}}});
    killed->send("insert into locked values (1)");
    EXPECT_TRUE(becomes("1"));
    killed.reset();
    EXPECT_TRUE(becomes("0"));
    expect_answers(hub, {{"rollback", {done}}, {"drop table locked", {done}}});
}

// Service managers tell all processes of a service to end, while the application still has rows to store.
TEST(PostgresWorker, OnlyItsApplicationEndsItAtOnce) {
    HubSide hub(WORKER);
    for (const char* const signal : {"HUP", "INT", "TERM"}) {
        const std::string another = std::string("kill -") + signal + ' ' + std::to_string(hub.program->id());
        EXPECT_EQ(std::system(another.c_str()), 0);
        expect_answers(hub, {{{MSG_ECHO}, {"MSG_ECHO"}}});
    }
    hub.program->signal(SIGTERM);
    EXPECT_EQ(hub.program->exit_code(10'000), 128 + SIGTERM);
}

TEST(PostgresWorker, EndsWithTheExitCodeThatTellsWhy) {
    EXPECT_EQ(Program(WORKER " 7.1").exit_code(10'000), 0);
    Program unreachable(WORKER " 7.1 0 1 127.0.0.1 0 on off 0 no 3600 0 5 ''");
    EXPECT_EQ(unreachable.exit_code(10'000), 7);
    // The hub tells people the last line.
    EXPECT_THAT(unreachable.said(),
                testing::EndsWith("Cannot connect to multiserver , host '127.0.0.1', port '1'\n"));

    HubSide leaving(WORKER);
    leaving.send_packet("no message");
    leaving.send({MSG_ECHO});
    EXPECT_EQ(leaving.hear(), "MSG_ECHO -1");
    EXPECT_EQ(leaving.acknowledged, 2);
    leaving.leave();
    EXPECT_EQ(leaving.program->exit_code(10'000), 0);
}

TEST(PostgresWorker, TellsAWrongLoginAndNeverAPassword) {
    HubSide hub(WORKER, "1.1", 3);
    Login wrong = login;
    wrong.password = "se'cret";
    Request request = wrong.request();
    request.attributes.push_back({TKVATR_DAP, Record{{"DB-Password", "se'cret"}}});
    expect_answers(hub, {{request, {"MSG_ERROR 30 ", "MSG_LOSTDB 7", "MSG_LOSTDB 7"}},
                         {{MSG_CLOSEDB}, {"MSG_DBCLOSED 1", "MSG_LOSTDB 7"}}});
    EXPECT_THAT(hub.log, testing::HasSubstr("\"DB-Password\" = \"***\""));
    EXPECT_THAT(hub.log, testing::Not(testing::HasSubstr("cret")));
}

}  // namespace
