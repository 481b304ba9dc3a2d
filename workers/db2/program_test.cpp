// The worker program, with the stand-in for the vendor's library.
#include <map>
#include <sstream>

#include "connection/connlib.h"
#include "standins/database_clients/exchanges.h"

namespace {

TEST(Db2Worker, AnswersAsEveryWorker) {
    // Declared before the hub, so the hub is destroyed first and the database outlives it.
    const TestDatabase database;
    HubSide hub(WORKER);
    expect_answers(hub, shared_exchanges({database.file, "", "user", "password"}), db2);
    expect_end(hub);
}

TEST(Db2Worker, AnswersLargeObjectsProceduresAndArrays) {
    const TestDatabase database;
    HubSide hub(WORKER);
    // The login is the same as in the test above; only the list of exchanges differs.
    expect_answers(hub, object_exchanges({database.file, "", "user", "password"}), db2);
    expect_end(hub);
}

TEST(Db2Worker, TellsFailuresAsFailures) {
    // SQLSTATE 08S01 stands for a failed communication link.
    expect_honest_failures("'08S01'");
}

TEST(Db2Worker, LeavesWhenItIsToldToThoughItsDatabaseIsLost) {
    HubSide hub(WORKER);
    hub.program->signal(SIGSTOP);  // so that it finds both
    hub.send("select 1");          // without a database
    hub.send({MSG_DISCONNECTED});
    ConnPoll(CONN_POLL_ALL, 0, nullptr);
    hub.program->signal(SIGCONT);
    EXPECT_EQ(hub.program->exit_code(30'000), 0);
}

// Without automatic commits a client is in a transaction before it begins one. What has succeeded since a
// deadlock may belong to the transaction that this has ended.
TEST(Db2Worker, ADeadlockFailsNoLaterTransaction) {
    const TestDatabase database;
    const std::string done = "MSG_SQLEXECUTED 1";
    // Each word names one request with the answers expected for it. raise_error provokes SQLSTATE
    // 40001, the state of a deadlock, without needing a second client.
    const std::map<std::string, Exchange> exchanges = {
        {"open", {Login{database.file, "", "user", "password"}.request(), {"MSG_DBOPENED 1"}}},
        {"create", {"create table t (id integer)", {done}}},
        {"insert", {"insert into t values (1)", {done}}},
        {"deadlock", {"insert into t values (raise_error('40001', ''))", {"MSG_ERROR 16 "}}},
        {"manual", {{MSG_SETCOMMIT, {{IATR_COMMIT, 0}}}, {"MSG_COMMITOFF 1"}}},
        {"automatic", {{MSG_SETCOMMIT, {{IATR_COMMIT, 1}}}, {"MSG_COMMITON 1"}}},
        {"begin", {{MSG_BEGIN}, {"MSG_DONE 1"}}},
        {"commit", {{MSG_COMMIT}, {"MSG_COMMITED 1"}}},
        {"refused", {{MSG_COMMIT}, {"MSG_ERROR 37 "}}},
        {"two", {"select count(*) as rows from t", {"MSG_RETRIEVED2 1 rows; 2", "MSG_RETRIEVED -99"}}},
    };
    // One hub serves all the rows below, so commit mode and table contents carry over from row to
    // row. The second row commits one insert and the third adds another, which makes 2. Each later
    // count must still be 2, because what was inserted in between belonged to a transaction that
    // was lost or refused.
    HubSide hub(WORKER);
    for (const char* requests : {
             "open create",
             "manual insert deadlock begin insert commit",
             "insert deadlock automatic insert two",
             "begin insert deadlock automatic refused two",
             "manual insert deadlock insert begin insert refused two",
             "begin insert deadlock begin insert refused commit two",
             "manual insert deadlock begin insert commit",
         }) {
        // Names the row in a failure message, since the same words occur in several rows.
        SCOPED_TRACE(requests);
        std::istringstream words(requests);
        // The words are sent in the order written. An unknown word makes at() throw.
        for (std::string word; words >> word;) expect_answers(hub, {exchanges.at(word)});
    }
}

}  // namespace
