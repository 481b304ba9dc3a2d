/*
 * Checks which events a handle's callback gets, and in which order, while a scripted worker
 * answers, falls silent or goes away. Tests send replies by hand and compare them with
 * next_event(), which gives the recorded events one by one; the request id ties an event to its
 * call. A function in `react` runs within the callback, so that a test can make requests, poll or
 * throw there. The cases go from plain answers over lost workers and nested polls to programs that
 * can't be started.
 */
#include "database/testing.h"
#include "peers/silent_program.h"

using testing::ElementsAre;

TEST_F(DatabaseTest, OpensADatabaseAndWorksRequestsInOrder) {
    const int handle = open();
    ASSERT_EQ(handle, 0);
    EXPECT_THAT(command_line(0), ElementsAre("1.1", "(null)", testing::_, "localhost", "0", "on", "off", "0",
                                             "no", "3600", "0", "0", ""));
    // Asked before the worker has even connected: it has to wait, and reaches the worker after
    // MSG_OPENDB, which has the id 1.
    const int early = DExecSQL(handle, "insert 1");
    ScriptedWorker worker = this->worker();
    worker.enter(0);

    const Received open = worker.take();
    EXPECT_EQ(open.id(), MSG_OPENDB);
    EXPECT_EQ(open.request(), 1);
    EXPECT_EQ(open.text(SATR_USERNAME) + open.text(SATR_PASSWORD) + open.text(SATR_DATABASE) +
                  open.text(SATR_TARNWICK),
              "mesecretlogserver");
    worker.send(Reply(MSG_DBOPENED, 1));
    EXPECT_EQ(next_event(), (Event{MSG_DBOPENED, 1, 1, ""}));
    EXPECT_EQ(DGetProtocolVersion(handle), database_protocol_version);

    const int late = DBeginTransaction(handle);
    // Neither request is answered yet, but both arrive, the early one first.
    const Received first = worker.take();
    EXPECT_EQ(first.id(), MSG_EXECSQL);
    EXPECT_EQ(first.request(), early);
    EXPECT_EQ(first.text(SATR_SQLCMD), "insert 1");
    EXPECT_EQ(worker.take().request(), late);
    // A failed statement ends only itself: the next request still gets its own answer. The error
    // text reaches the callback as a record with the key dbmerror.
    worker.send(Reply(MSG_ERROR, early, 5).with(SATR_ERRORMSG, "no table"));
    worker.send(Reply(MSG_DONE, late));
    EXPECT_EQ(next_event(), (Event{MSG_ERROR, 5, early, "(\"dbmerror\"=\"no table\")"}));
    EXPECT_EQ(next_event(), (Event{MSG_DONE, 1, late, ""}));

    // What was asked before the close still reaches the worker.
    const int last = DCommitTransaction(handle);
    EXPECT_EQ(DCloseServer(handle), 1);
    EXPECT_EQ(worker.take().request(), last);
    EXPECT_EQ(worker.take().id(), MSG_DISCONNECTED);
}

TEST_F(DatabaseTest, AnswersEveryRequestWhenItsWorkerOrDatabaseIsLost) {
    // A database can be lost in two ways: the worker reports it with this message, or its
    // connection ends. Both must give the same events.
    const Reply lost(MSG_LOSTDB, 0, database_error::vendorLib);
    for (const bool is_told : {false, true}) {
        SCOPED_TRACE(is_told);
        // DB_KEEP_HANDLE keeps the number valid after the loss, so that the later request fails
        // with -1 and the close still succeeds.
        const int handle = open(DB_CONFIGURE | DB_KEEP_HANDLE);
        // The flag is also the worker's number: 0 in the first pass, 1 in the second.
        ScriptedWorker worker = open_worker(is_told);
        EXPECT_EQ(next_event().id, MSG_DBOPENED);
        const int done = DExecSQL(handle, "1"), working = DExecSQL(handle, "2"),
                  queued = DExecSQL(handle, "3");
        worker.take();
        worker.send(Reply(MSG_RETRIEVED, done, DBM_ERROR));  // is not its end
        worker.send(Reply(MSG_RETRIEVED, done, DBM_NOMORE));
        worker.take();
        // A row, but no end: this request is still open when the loss comes, unlike the first one,
        // which DBM_NOMORE has ended.
        worker.send(Reply(MSG_RETRIEVED, working));
        is_told ? worker.send(lost) : worker.leave();
        EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED, DBM_ERROR, done, ""}));
        EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED, DBM_NOMORE, done, ""}));
        EXPECT_EQ(next_event(), (Event{MSG_RETRIEVED, 1, working, ""}));
        const int refused = database_error::notConnected;
        // Replies sent before the loss are told first. Then each open request gets its own
        // MSG_CONNLOST, in the order of asking, and MSG_DISCONNECTED, which belongs to no request,
        // comes last.
        EXPECT_EQ(next_event(), (Event{MSG_CONNLOST, refused, working, ""}));
        EXPECT_EQ(next_event(), (Event{MSG_CONNLOST, refused, queued, ""}));
        EXPECT_EQ(next_event(), (Event{MSG_DISCONNECTED, refused, -1, ""}));
        EXPECT_EQ(DExecSQL(handle, "4"), -1);
        EXPECT_EQ(DCloseServer(handle), 1);
    }
}

TEST_F(DatabaseTest, WhatFollowsARowWaitsForItsCallbackAndOtherAnswersCome) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int select = DExecSQL(handle, "select");
    worker.take();
    const auto send_rows = [&](char first, char second) {
        // One message with two rows of one column. Each value has a leading 0, for not NULL, and a
        // closing zero. Opened without DB_WHOLE_BATCHES, the handle gets an event for each row.
        worker.send(Reply(MSG_RETRIEVED2, select)
                        .with(IATR_ROWS, 2)
                        .with(IATR_COLS, 1)
                        .with(SATR_HEADER, std::string("n", 2))
                        .with(SATR_RECORDS, std::string{0, first, 0, 0, second, 0}));
    };
    int insert = 0, lost = 0;
    react = [&](const DEvent&) {
        // `insert` is 0 only until the first row has come, so the callbacks that run during the
        // wait below, and later ones, return at once.
        if (insert) return;
        insert = DExecSQL(handle, "insert");
        lost = DExecSQL(handle, "insert");
        worker.take();
        worker.take();
        // Row 2 of the first batch is still untold here. It and these later rows must wait until
        // this callback returns, while the answers to the two inserts may overtake them.
        send_rows('3', '4');
        worker.send(Reply(MSG_RETRIEVED, select, DBM_NOMORE));
        worker.send(Reply(MSG_SQLEXECUTED, insert));
        worker.leave();
        // The second insert is never answered, so its event is the MSG_CONNLOST that follows the
        // worker's leaving.
        EXPECT_TRUE(becomes_true([&] { return events.back().request == lost; }));
        throw std::runtime_error("a value that makes no sense");
    };
    send_rows('1', '2');
    // The condition is never true, so only the exception from the callback ends this as expected.
    // The events that were waiting must survive it and come with later polls.
    EXPECT_THROW(becomes_true([] { return false; }), std::runtime_error);
    const int refused = database_error::notConnected;
    for (const Event& expected : {Event{MSG_RETRIEVED, 1, select, "(\"n\"=\"1\")"},
                                  {MSG_SQLEXECUTED, 1, insert, ""},
                                  {MSG_CONNLOST, refused, lost, ""},
                                  {MSG_RETRIEVED, 1, select, "(\"n\"=\"2\")"},
                                  {MSG_RETRIEVED, 1, select, "(\"n\"=\"3\")"},
                                  {MSG_RETRIEVED, 1, select, "(\"n\"=\"4\")"},
                                  {MSG_RETRIEVED, DBM_NOMORE, select, ""},
                                  {MSG_DISCONNECTED, refused, -1, ""}})
        EXPECT_EQ(next_event(), expected);
}

TEST_F(DatabaseTest, ACallbackMayWaitForAnAnswerThatCameTogetherWithItsOwn) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int first = DExecSQL(handle, "1"), second = DExecSQL(handle, "2");
    bool has_waited = false;
    // Both answers are sent before anything polls, so they may be read together. The second must
    // then be handed out by the poll inside the first one's callback, although nothing new arrives
    // on the connection.
    react = [&](const DEvent& event) {
        // The second answer's callback runs inside the first one's; it must not set `has_waited`.
        if (event.nRequestID != first) return;
        has_waited = becomes_true([&] { return events.back().request == second; });
    };
    worker.send(Reply(MSG_SQLEXECUTED, first));
    worker.send(Reply(MSG_SQLEXECUTED, second));
    EXPECT_TRUE(becomes_true([&] { return has_waited; }));
}

TEST_F(DatabaseTest, CallbacksThatPollDontUseUpTheStack) {
    const int handle = open();
    ScriptedWorker worker = open_worker();
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    constexpr size_t many = 3000;
    std::vector<int> requests;
    while (requests.size() < many) requests.push_back(DExecSQL(handle, "insert"));
    size_t answered = 0;
    const auto answer_next = [&] {
        if (answered < many) worker.send(Reply(MSG_SQLEXECUTED, requests[answered++]));
    };
    // Each callback sends the next answer and polls for it. If every such poll ran the next
    // callback inside itself, 3000 of them would lie on the stack at once.
    react = [&](const DEvent&) {
        answer_next();
        loop.poll(0);
    };
    answer_next();
    EXPECT_TRUE(becomes_true([&] { return events.size() == many; }));
    // The order must hold too, however the callbacks were nested. ASSERT stops at the first wrong
    // one instead of reporting thousands.
    for (size_t i = 0; i < many; ++i) ASSERT_EQ(events[i].request, requests[i]);
}

TEST_F(DatabaseTest, TellsOfAWorkerThatDiesWhileItOpensTheDatabase) {
    // The worker dies either before it has read MSG_OPENDB or after, without answering it.
    for (const bool takes_the_open : {false, true}) {
        SCOPED_TRACE(takes_the_open);
        const int handle = open();
        const int request = DExecSQL(handle, "1");
        ScriptedWorker worker = this->worker(takes_the_open);
        worker.enter(takes_the_open);
        takes_the_open ? worker.take() : worker.next();  // before that it would be a stranger's connection
        worker.leave();
        // The waiting statement is told as lost; the opening itself gets no event of its own
        // before MSG_DISCONNECTED.
        EXPECT_EQ(next_event(), (Event{MSG_CONNLOST, database_error::notConnected, request, ""}));
        EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
        DCloseServer(handle);
    }
}

TEST_F(DatabaseTest, SaysAtOnceWhyAWorkerCantBeStarted) {
    // The first program doesn't exist; the second starts, but ends with status 1 before it
    // connects.
    const std::pair<std::string, std::string> cases[] = {
        {"/nowhere/worker", "No such file or directory"},
        {"/bin/false", "it ended with status 1"},
    };
    for (const auto& [program, reason] : cases) {
        // Has to be set before open(), which starts the worker.
        set_option("postgre_name", program);
        const int handle = open();
        // open() still gives a handle, and no callback runs inside the call: the failure comes
        // with a later poll, under the opening's id 1.
        EXPECT_THAT(events, ElementsAre());
        EXPECT_EQ(next_event(), (Event{MSG_ERROR, database_error::cantOpen, 1,
                                       "(\"dbmerror\"=\"Can't start the database worker " + program + ": " +
                                           reason + "\")"}));
        EXPECT_EQ(next_event(), (Event{MSG_DISCONNECTED, database_error::notConnected, -1, ""}));
        // The failed handle still has to be closed.
        EXPECT_EQ(DCloseServer(handle), 1);
    }
}
