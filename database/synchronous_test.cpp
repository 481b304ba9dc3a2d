/*
 * Runs blocking database calls against workers that the tests play, and compares the return value,
 * the status and the columns. A blocking call outside a callback polls the loop of the fixture, so
 * timers set beforehand let a worker enter while DOpenServerX waits. From then on an
 * AnsweringWorker answers on its own thread, because the test's thread is stuck in the call. A
 * call made within a callback may hold up that loop, so there the workers have to enter from
 * elsewhere or before it.
 */
#include "database/testing.h"
#include "foundation/threads/process_end.h"

using namespace quorvane;

namespace {

// The columns of a result, each with its values.
std::string text_of(const SyncQueryResult& result) {
    // A comma precedes each row but the first, so empty values still show: rows (1, x) and (2,
    // empty) under a and b give "a:1,2 b:x,". A result without columns gives an empty text.
    std::string text;
    for (int i = 0; i < result.numOfFields; ++i) {
        text += std::string(i ? " " : "") + result.list[i].name + ":";
        for (int row = 0; row < result.list[i].rows; ++row)
            text += std::string(row ? "," : "") + result.list[i].values[row];
    }
    return text;
}

// A zero written in the literal would end the string too early, so '|' stands for it. Returning
// std::string also picks the overload of Reply::with that sends the bytes by length.
std::string with_zeros(std::string text) {
    std::replace(text.begin(), text.end(), '|', '\0');
    return text;
}

}  // namespace

TEST_F(DatabaseTest, SynchronousCallsWaitForTheEndOfTheirRequest) {
    // One exchange: the worker expects a request with the id in message and runs answer, then the
    // return value of call, the status and the text of the result are compared.
    struct Case {
        const char* name;
        std::function<int(int handle, SyncQueryResult* result)> call;
        int message;
        std::function<void(ScriptedWorker& worker)> answer;
        int outcome;
        int status;
        const char* columns;
    };
    // Each header name ends with a zero. Each value stands between two zeros, row by row: 1, x, 2
    // and an empty one, which reads as "a:1,2 b:x,".
    const auto rows = [](ScriptedWorker& worker) {
        worker.send(Reply(MSG_RETRIEVED2, 1)
                        .with(IATR_ROWS, 2)
                        .with(IATR_COLS, 2)
                        .with(SATR_HEADER, with_zeros("a|b|"))
                        .with(SATR_RECORDS, with_zeros("|1||x||2|||")));
    };
    const auto select = [](int handle, SyncQueryResult* result) {
        return DSyncExecSQL(handle, result, 0, "select");
    };
    const auto procedure = [](int handle, SyncQueryResult* result) {
        return DSyncExecProc(handle, result, 0, "p()");
    };
    const Case cases[] = {
        {"rows", select, MSG_EXECSQL,
         [&](auto& worker) {
             // Rows alone don't end the call. It waits for MSG_RETRIEVED, whose code becomes the
             // status.
             rows(worker);
             worker.send(Reply(MSG_RETRIEVED, 1, DBM_NOMORE));
         },
         1, DBM_NOMORE, "a:1,2 b:x,"},
        {"columns of one name", select, MSG_EXECSQL,
         [](auto& worker) {
             // Columns are told apart by position, not by name. The rows (1, x, 7) and (2, y, 8)
             // must give two separate id columns, 1,2 and 7,8.
             worker.send(Reply(MSG_RETRIEVED2, 1)
                             .with(IATR_ROWS, 2)
                             .with(IATR_COLS, 3)
                             .with(SATR_HEADER, with_zeros("id|name|id|"))
                             .with(SATR_RECORDS, with_zeros("|1||x||7||2||y||8|")));
             worker.send(Reply(MSG_RETRIEVED, 1, DBM_NOMORE));
         },
         1, DBM_NOMORE, "id:1,2 name:x,y id:7,8"},
        {"no rows", select, MSG_EXECSQL,
         [](auto& worker) { worker.send(Reply(MSG_RETRIEVED, 1, DBM_EMPTY)); }, 1, DBM_EMPTY, ""},
        {"a row that is missing stays told", select, MSG_EXECSQL,
         [&](auto& worker) {
             rows(worker);
             // The expected status is DBM_ERROR though DBM_NOMORE comes last: a regular end
             // mustn't hide the error before it.
             worker.send(Reply(MSG_RETRIEVED, 1, DBM_ERROR));
             worker.send(Reply(MSG_RETRIEVED, 1, DBM_NOMORE));
         },
         1, DBM_ERROR, "a:1,2 b:x,"},
        {"a procedure goes on behind its rows", procedure, MSG_EXEPROC,
         [&](auto& worker) {
             rows(worker);
             // For a procedure this isn't the end yet. The expected status 1 is that of
             // MSG_PROCCOMPLETED, not DBM_NOMORE.
             worker.send(Reply(MSG_RETRIEVED, 1, DBM_NOMORE));
             worker.send(Reply(MSG_PROCCOMPLETED, 1));
         },
         1, 1, "a:1,2 b:x,"},
        {"failure", select, MSG_EXECSQL,
         [](auto& worker) { worker.send(Reply(MSG_ERROR, 1, 26).with(SATR_ERRORMSG, "what?")); }, -1, 26, ""},
        {"version", [](int handle, SyncQueryResult* result) { return DSyncGetVersion(handle, result, 0); },
         MSG_GETVERSION,
         [](auto& worker) {
             Reply reply(MSG_VERSION, 1);
             // The version comes as a key-value list instead of rows; its key becomes the column
             // name and its value the only row. The owner keeps the list alive until the reply is
             // sent.
             const KVListOwner record(TKVListFromString("(\"VERSION\"=\"8.5\")"));
             reply.add_kvlist_attrib(SATR_RECORD, record.get());
             worker.send(reply);
         },
         1, 1, "VERSION:8.5"},
        {"a failure that has no code of its own", select, MSG_EXECSQL,
         [](auto& worker) { worker.send(Reply(MSG_ERROR, 1, -1).with(SATR_ERRORMSG, "Invalid binding id")); },
         -1, -1, ""},
        {"loss",
         [](int handle, SyncQueryResult* result) { return DSyncCommitTransaction(handle, result, 0); },
         MSG_COMMIT, [](auto& worker) { worker.leave(); }, -96, database_error::notConnected, ""},
        {"an answer that can't be read", select, MSG_EXECSQL,
         [&](auto& worker) {
             rows(worker);
             // A complete frame whose single byte is no packet. The rows that came before it stay
             // in the result, and the call returns 0 instead of an error code.
             worker.send("?");
         },
         0, 1, "a:1,2 b:x,"},
    };

    int number = 0;
    for (const Case& each : cases) {
        SCOPED_TRACE(each.name);
        // Declared outside the timer's callback so that the worker lives through the call and the
        // close of the handle, until this case ends.
        std::unique_ptr<AnsweringWorker> worker;
        const auto answer = [&](ScriptedWorker& worker, const Received& request) {
            // Opening the database comes first in each case and isn't what is tested, so it is
            // answered here, before the expected id is checked.
            if (request.id() == MSG_OPENDB) return worker.send(Reply(MSG_DBOPENED, 1));
            EXPECT_EQ(request.id(), each.message);
            EXPECT_EQ(request.request(), 1);
            each.answer(worker);
        };
        // Fires while DOpenServerX below polls the loop. Each case opens a new handle, for which
        // the server starts a program with the next number, hence number++: the first case waits
        // for worker 0, the second for worker 1.
        const Timer start = loop.after(1, [&] {
            ScriptedWorker entering = this->worker(number);
            entering.enter(number++);
            worker = std::make_unique<AnsweringWorker>(std::move(entering), answer);
        });
        const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD);
        const int handle = DOpenServerX(&how);  // waits for the database
        ASSERT_EQ(handle, 0);
        // A handle opened with DB_SYNC_THREAD refuses asynchronous calls.
        EXPECT_EQ(DExecSQL(handle, "asynchronous"), -1);
        SyncQueryResult result;
        EXPECT_EQ(each.call(handle, &result), each.outcome);
        EXPECT_EQ(result.status, each.status);
        EXPECT_EQ(text_of(result), each.columns);
        DSyncRelease(&result);
        // After a loss or an unreadable answer the connection is of no more use: the next call has
        // to fail with -96 instead of waiting for an answer.
        if (each.outcome == -96 || each.outcome == 0) {
            EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "after the loss"), -96);
        }
        DCloseServer(handle);
    }
}

// Else who asks at each message that comes is called again and again within his first call.
TEST_F(DatabaseTest, ACallbackThatAsksHoldsUpTheOthers) {
    constexpr size_t often = 3;
    std::vector<std::unique_ptr<AnsweringWorker>> workers;
    // The callback below holds up the loop of the fixture, so a timer there couldn't let the
    // workers enter. This loop is declared after the vector its task fills, and so is destroyed
    // before it.
    Loop elsewhere("workers");
    elsewhere.post([&] {
        while (workers.size() < often) {
            const int number = int(workers.size());
            // Waits until the server has started the program with this number, which happens at
            // the DOpenServerX of the same round.
            ScriptedWorker entering = worker(number);
            entering.enter(number);
            workers.push_back(std::make_unique<AnsweringWorker>(
                std::move(entering), [](auto& worker, const Received& request) {
                    // Longer than the timer's interval of 1 ms, so the timer falls due again
                    // during each call and would show if the wait let it run.
                    usleep(5'000);
                    worker.send(Reply(request.id() == MSG_OPENDB ? MSG_DBOPENED : MSG_SQLEXECUTED, 1));
                }));
        }
    });
    std::vector<int> outcomes;
    const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD);
    const Timer message = loop.every(1, [&, is_inside = false]() mutable {
        if (outcomes.size() == often) return;
        // The flag is kept between runs of the callback. Finding it already true means that the
        // timer fired inside a call that still waits.
        EXPECT_FALSE(std::exchange(is_inside, true));
        const int handle = DOpenServerX(&how);
        SyncQueryResult result;
        outcomes.push_back(DSyncExecSQL(handle, &result, 0, "insert"));
        DSyncRelease(&result);
        DCloseServer(handle);
        is_inside = false;
    });
    EXPECT_TRUE(becomes_true([&] { return outcomes.size() == often; }));
    EXPECT_EQ(outcomes, std::vector(often, 1));
}

// Each wait for a spare worker would hold it up.
TEST_F(DatabaseTest, ACallbackThatAsksWaitsForTheFirstWorkerOnly) {
    start_answering(0, [](auto& worker, const Received& request) {
        // AnsweringWorker sends MSG_SETLIMIT before it calls this, so the pause makes the caller
        // wait again between that message and the answer.
        usleep(10'000);  // behind MSG_SETLIMIT
        answer(worker, request);
    });
    DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD);
    how.nclients = 2;
    const int handle = DOpenServerX(&how);
    ScriptedWorker spare = worker(1);
    spare.enter(1);
    // The first worker has opened the database by now, so the second is told to reconnect instead
    // of to open it.
    EXPECT_EQ(spare.take().id(), MSG_RECONNECT);
    int outcome = 0;
    const Timer message = loop.after(0, [&] {
        // Leaves just before the call, so the session lacks its second worker while the first one
        // answers.
        spare.leave();
        SyncQueryResult result;
        outcome = DSyncExecSQL(handle, &result, 0, "insert");
    });
    EXPECT_TRUE(becomes_true([&] { return outcome != 0; }));
    EXPECT_EQ(outcome, 1);
}

// Else the next call would get the answer to this one.
TEST_F(DatabaseTest, WhatOthersThrowDoesntEndASynchronousCall) {
    start_answering();
    const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD);
    const int handle = DOpenServerX(&how);
    // Falls due while the call below polls. The exception is kept meanwhile, and comes out at the
    // next poll of the test, in becomes_true, whose condition is never met.
    const Timer other = loop.after(0, [] { throw std::runtime_error("a value that makes no sense"); });
    SyncQueryResult result;
    EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "insert"), 1);
    EXPECT_THROW(becomes_true([] { return false; }), std::runtime_error);
}

TEST_F(DatabaseTest, ARefusedSynchronousCallLeavesAResultThatCanBeReleased) {
    // Without DB_CONFIGURE the handle exists but its database isn't opened, so no worker is needed
    // here.
    const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD, 0);
    const int handle = DOpenServerX(&how);
    const std::function<int(SyncQueryResult*)> calls[] = {
        [&](auto* result) { return DSyncExecSQL(handle, result, 0, "in a database that nobody has opened"); },
        [](auto* result) { return DSyncExecSQL(-1, result, 0, "select"); },
        [](auto* result) { return DSyncExecCQL(-1, result, 0, "select", 1); },
        [](auto* result) { return DSyncStartClient(-1, result, 0, 7, 1); },
        [](auto* result) { return DSyncWriteBlobData(-1, result, 0, "t", "c", "w", "x", 1); },
    };
    for (const auto& call : calls) {
        SyncQueryResult result;
        // Fills the counts and pointers with garbage. A refused call must still set the result up,
        // or DSyncRelease would work on wild pointers.
        memset(&result, 1, sizeof result);
        EXPECT_EQ(call(&result), -1);
        EXPECT_EQ(DSyncGetRowsNumber(&result), 0);
        DSyncRelease(&result);
    }
}

TEST_F(DatabaseTest, SynchronousCallsEndWithTheProcessAndEachAnswerPutsThatOff) {
    // Runs in the child process of EXPECT_EXIT, since the end of the process can't be undone. Only
    // the exit code gets back to the test.
    const auto life = [&] {
        start_answering(0, [](auto& worker, const Received& request) {
            // "hang" gets MSG_SETLIMIT but no answer, so only the deadline can end that call.
            if (request.text(SATR_SQLCMD) != "hang") answer(worker, request);
        });
        const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD);
        const int handle = DOpenServerX(&how);
        SyncQueryResult result;
        const auto ask = [&](const char* statement) { return DSyncExecSQL(handle, &result, 0, statement); };
        begin_process_end();
        const auto deadline = end_deadline();
        const bool is_put_off = ask("insert") != 1 || end_deadline() > deadline;  // or it came too late
        // Once the deadline has passed, even "insert", which the worker would answer, has to fail.
        const bool ends = ask("hang") == -1 && ask("insert") == -1;
        DStopTarnwickThread(1);
        return is_put_off && ends;
    };
    // _exit skips the destructors, so the fixture isn't torn down in the child; life() has stopped
    // the thread itself.
    EXPECT_EXIT(_exit(life() ? 0 : 1), testing::ExitedWithCode(0), "");
}
