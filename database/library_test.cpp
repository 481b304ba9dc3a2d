#include "database/library.h"

#include <sys/wait.h>

#include "database/testing.h"
#include "peers/agent_client.h"

using namespace quorvane;

using testing::ElementsAre;

TEST_F(DatabaseTest, TheErrorStackKeepsTheLastTwelve) {
    for (int handle = 2000; handle < 2013; ++handle) EXPECT_EQ(DCloseServer(handle), -1);
    int code = 0, count = 1;
    EXPECT_STREQ(DPopErrorMessage(&code, nullptr, nullptr), "Invalid connection id '2001'");
    EXPECT_EQ(code, database_error::DBLInvalidHandle);
    while (DPopErrorMessage(nullptr, nullptr, nullptr)) ++count;
    EXPECT_EQ(count, 12);
}

namespace {

// As other threads do while one has called exit().
bool fails_at_the_end = false;
__attribute__((destructor)) void fail_at_the_end() {
    for (int handle = 2000; fails_at_the_end && handle < 2100; ++handle) {
        DCloseServer(handle);
        if (handle % 2) DPopErrorMessage(nullptr, nullptr, nullptr);
    }
}

}  // namespace

TEST(DatabaseCalls, MayFailWhenStaticObjectsAreGone) {
    DSetVerbose(0);
    DCloseServer(2000);
    DPopErrorMessage(nullptr, nullptr, nullptr);
    EXPECT_EXIT((fails_at_the_end = true, exit(0)), testing::ExitedWithCode(0), "");
}

TEST_F(DatabaseTest, FailsAlsoWhenWhoeverReadsTheErrorsHasEnded) {
    const Redirection errors(STDERR_FILENO, broken_pipe());
    DSetVerbose(1);
    EXPECT_EQ(DCloseServer(2000), -1);
    const DEvent event{};
    DPrintDEvent(&event);
}

TEST_F(DatabaseTest, RefusesOpensThatMakeNoSense) {
    const std::pair<std::function<void(DOPENSERVERPARAM&)>, const char*> cases[] = {
        {[](auto& how) { how.size = how.mode = 0; },
         "oparam->size==sizeof(DOPENSERVERPARAM) Invalid argument"},
        {[](auto& how) { how.application = nullptr; },
         "oparam->application Application descriptor doesn't specified"},
        {[](auto& how) { how.mode = 3; }, "CHECK_MODE(oparam->mode) Connection mode is invalid"},
        {[](auto& how) { how.flags = 64; }, "DBCHECK_FLAGS(oparam->flags) Invalid open flags"},
    };
    for (const auto& [spoil, text] : cases) {
        DOPENSERVERPARAM how = parameters();
        spoil(how);
        EXPECT_EQ(DOpenServerX(&how), -1);
        EXPECT_STREQ(DPopErrorMessage(nullptr, nullptr, nullptr), text);
    }
    // A failed open keeps no handle.
    DStopTarnwickThread(0);
    for (int i = 0; i < 1100; ++i) {
        const DOPENSERVERPARAM how = parameters(DB_ASYNC_THREAD);
        EXPECT_EQ(DOpenServerX(&how), -1);
    }
    EXPECT_EQ(DGetSocket(0), -1);
}

TEST_F(DatabaseTest, ACallbackMayCloseItsHandleAndOpenAnother) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    for (int i = 0; i < 3; ++i) DExecSQL(handle, "1");
    react = [&](const DEvent& event) {
        react = nullptr;
        EXPECT_EQ(DCloseServer(event.nServer), 1);
        EXPECT_EQ(open(), handle);
    };
    worker.leave();
    EXPECT_EQ(next_event().id, MSG_CONNLOST);
    react = [&](const DEvent& event) { DCloseServer(event.nServer); };
    ScriptedWorker second = open_worker(1);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    EXPECT_EQ(second.take().id(), MSG_DISCONNECTED);
}

TEST_F(DatabaseTest, ThreadMonitoringIsOnForExactlyTrue) {
    DStopTarnwickThread(0);
    for (const auto& [value, result] : {std::pair("TRUE", -1), std::pair("true", 0)}) {
        const KVListOwner options(TKVListFromString(
            ("(\"TarnwickThread\"=(\"hangup_enabled\"=\"" + std::string(value) + "\"))").c_str()));
        EXPECT_EQ(DInitTarnwickThread(nullptr, options.get()), 1);
        EXPECT_EQ(SVKLayer_ThreadMonitoring_Alive(), result);
        DStopTarnwickThread(0);
    }
}

TEST_F(DatabaseTest, EventsWaitForASynchronousCall) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);

    const DOPENSERVERPARAM how = parameters(DB_SYNC_THREAD, 0);
    const int other = DOpenServerX(&how);
    const int request = DExecSQL(handle, "1"), next = DExecSQL(handle, "2");
    worker.take();
    worker.send(Reply(MSG_SQLEXECUTED, request));
    worker.send(Reply(MSG_SQLEXECUTED, next));
    start_answering(1);
    SyncQueryResult result;
    EXPECT_EQ(DSyncOpenDatabaseEx(other, &result, 0, "me", "secret", "log", "server", nullptr), 1);
    EXPECT_THAT(events, ElementsAre());
    react = [&](const DEvent& event) {  // may wait for the others
        if (event.nRequestID == request) becomes_true([&] { return events.size() == 2; });
    };
    EXPECT_EQ(next_event(), (Event{MSG_SQLEXECUTED, 1, request, ""}));
    EXPECT_THAT(events, ElementsAre(Event{MSG_SQLEXECUTED, 1, next, ""}));
}

TEST_F(DatabaseTest, WhatTheServerAnswersItself) {
    const int handle = open(0);
    const int early = DExecSQL(handle, "1");
    const int closing = ask(handle, {MSG_CLOSEDB, {}});
    const int found = DAbandonRequest(handle, early), gone = DAbandonRequest(handle, early);
    const int started = DStartClient(handle, DATABASE_POSTGRESQL, 1);
    EXPECT_THAT(events, ElementsAre());
    const Event closed = next_event();
    EXPECT_EQ(closed.id, MSG_ERROR);
    EXPECT_EQ(closed.request, closing);
    EXPECT_EQ(closed.status, database_error::notSupported);
    EXPECT_EQ(next_event(), (Event{MSG_DONE, 1, found, ""}));
    EXPECT_EQ(next_event().status, database_error::notFound);
    EXPECT_EQ(next_event(), (Event{MSG_CLIENTSTARTED, 1, started, ""}));
    EXPECT_GT(gone, found);

    DOpenDatabaseEx(handle, "you", "other", nullptr, nullptr, nullptr);
    const int again = DOpenDatabaseEx(handle, "you", "other", nullptr, nullptr, nullptr);
    const Event refused = next_event();
    EXPECT_EQ(refused.request, again);
    EXPECT_EQ(refused.status, database_error::dbNotOpened);
    ScriptedWorker worker = this->worker();
    worker.enter(0);
    EXPECT_EQ(worker.take().text(SATR_PASSWORD), "other");
}

TEST_F(DatabaseTest, ACallbackMayStopTheThreadThatPolls) {
    DStopTarnwickThread(1);
    std::thread([&] {  // has no loop of its own
        EXPECT_EQ(DInitTarnwickThread(nullptr, nullptr), 1);
        set_option("postgre_name", "/nowhere");
        int stops = 0;
        react = [&](const DEvent& event) {
            if (event.nMsgID != MSG_ERROR) return;
            DStopTarnwickThread(1);
            if (stops++) return;
            EXPECT_EQ(DInitTarnwickThread(nullptr, nullptr), 1);
            set_option("postgre_name", "/nowhere");
            open();
        };
        open();
        while (DPollTarnwickThread(0) == 0) continue;
        EXPECT_EQ(stops, 2);
    })
        .join();
}

TEST_F(DatabaseTest, StoppingWaitsForWhatWasAskedBeforeTheClose) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int first = DExecSQL(handle, "1"), second = DExecSQL(handle, "2");
    DCloseServer(handle);
    bool is_done = false;
    const Timer work = loop.after(0, [&] {
        for (const int request : {first, second}) worker.send(Reply(MSG_SQLEXECUTED, request));
        is_done = true;
    });
    DStopTarnwickThread(0);
    EXPECT_TRUE(is_done);
}

namespace {

struct StaticObject {
    std::function<void()> at_the_end;
    ~StaticObject() { at_the_end(); }
};

struct Daemon : DatabaseTest {
    void TestBody() override {}
    // Its last row is on its way when the process ends, and closes the database.
    static void live(int stored) {
        static auto* const daemon = new Daemon;
        const int handle = daemon->open();
        static auto* const worker = new ScriptedWorker(daemon->open_worker());
        EXPECT_EQ(daemon->next_event().id, MSG_DBOPENED);
        static const StaticObject last{[handle, stored, process = getpid()] {
            alarm(60);
            const int row = DExecSQL(handle, "the last row");
            DCloseServer(handle);
            {
                const Timer answer =
                    daemon->loop.after(0, [row] { worker->send(Reply(MSG_SQLEXECUTED, row)); });
                DStopTarnwickThread(0);
            }
            if (getpid() != process) return;
            if (worker->take().request() == row) write(stored, "!", 1);
            delete worker;
            delete daemon;
        }};
        const pid_t child = fork();
        if (child == 0) std::exit(1);  // as after an exec that failed
        int status;
        waitpid(child, &status, 0);
        daemon->loop.poll(0);
        const bool is_harmed = own_server()->processes.unexpected_terminated.getValue() != "0";
        if (!WIFEXITED(status) || is_harmed) _exit(1);
        std::exit(0);
    }
};

}  // namespace

TEST(DatabaseCalls, ADaemonStoresItsLastRowAndItsChildrenLeaveItAlone) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t parent = fork();
    if (parent == 0) {
        conn_startup();
        if (daemon(1, 1) == 0) Daemon::live(ends[1]);
        _exit(1);
    }
    waitpid(parent, nullptr, 0);
    close(ends[1]);
    char row;
    EXPECT_EQ(read(ends[0], &row, 1), 1);
    close(ends[0]);
}

TEST(DatabaseCalls, BeginTheirIdsAnewBeforeTheyLookLikeFailures) {
    EXPECT_EQ(id_after(INT_MAX - 1), INT_MAX);
    EXPECT_EQ(id_after(INT_MAX), 1);
}

TEST_F(DatabaseTest, StoppingTellsTheEndAndEndsTheWorkers) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int request = DExecSQL(handle, "1");
    react = [&](const DEvent&) { EXPECT_EQ(open(), -1); };  // as an application does that wants to go on
    DStopTarnwickThread(0);
    EXPECT_EQ(next_event(), (Event{MSG_CONNLOST, database_error::notConnected, request, ""}));
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
    EXPECT_EQ(worker.take().request(), request);
    EXPECT_EQ(worker.next().id(), MSG_DISCONNECTED);
    EXPECT_TRUE(worker.was_left());
    EXPECT_EQ(DExecSQL(handle, "2"), -1);
    EXPECT_EQ(DPollTarnwickThread(0), -1);
}
