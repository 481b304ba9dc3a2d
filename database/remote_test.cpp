#include "database/testing.h"
#include "foundation/lists/xkvlist.h"
#include "standins/tarnwick/tarnwick.h"

using namespace quorvane;

namespace {

// A Tarnwick on a thread of its own, with a worker that answers each request.
class RemoteTest : public DatabaseTest {
protected:
    RemoteTest() : thread_("tarnwick") {
        DStopTarnwickThread(1);
        thread_.call([this] {
            tarnwick_ = std::make_unique<StandInTarnwick>();
            tarnwick_->server.options.set("tarnwick/postgre_name", program().c_str());
            start_ = Loop::every(1, [this] {
                if (!was_started(0)) return;
                start_.stop();
                ScriptedWorker first = worker();
                first.enter(0);
                worker_ = std::make_unique<AnsweringWorker>(std::move(first), answer);
            });
        });
        conn_cfg_add_inet_addr(connection_.get(), "127.0.0.1", tarnwick_->port());
    }
    ~RemoteTest() override {
        thread_.call([this] {
            start_.stop();
            worker_.reset();
            tarnwick_.reset();
        });
    }

    static void answer(ScriptedWorker& worker, const Received& request) {
        const bool is_open = request.id() == MSG_OPENDB;
        if (request.text(SATR_SQLCMD) == "last") last_came = true;
        if (request.text(SATR_SQLCMD) == "leave") return worker.leave();
        if (request.text(SATR_SQLCMD) == "babble") return worker.send("?");
        worker.send(Reply(is_open ? MSG_DBOPENED : MSG_SQLEXECUTED, request.request()));
    }

    inline static std::atomic<bool> last_came = false;

    int open(int mode, int flags) {
        DOPENSERVERPARAM how = parameters(mode, flags);
        how.conn_param = connection_.get();
        return DOpenServerX(&how);
    }

private:
    Loop thread_;
    std::unique_ptr<StandInTarnwick> tarnwick_;
    Timer start_;
    std::unique_ptr<AnsweringWorker> worker_;
    const XKVListOwner connection_{XKVListCreate()};
};

}  // namespace

TEST_F(RemoteTest, SynchronousCalls) {
    const int handle = open(DB_SYNC_REMOTE, DB_CONFIGURE);
    ASSERT_EQ(handle, 0);
    EXPECT_EQ(DGetProtocolVersion(handle), database_protocol_version);
    SyncQueryResult result;
    EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "insert"), 1);
    EXPECT_EQ(result.msgID, MSG_SQLEXECUTED);
    EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "leave"), -96);
    EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "insert"), -96);
}

// Answers that come late would be taken for those to the next call.
TEST_F(RemoteTest, AnAnswerThatCantBeReadEndsTheConnection) {
    const int handle = open(DB_SYNC_REMOTE, DB_CONFIGURE);
    ASSERT_EQ(handle, 0);
    SyncQueryResult result;
    EXPECT_EQ(DSyncExecSQL(handle, &result, 0, "babble"), 0);
    int code = 0;
    DPopErrorMessage(&code, nullptr, nullptr);
    EXPECT_EQ(code, database_error::DBLUnpackMessageError);
    EXPECT_EQ(DGetSocket(handle), -1);
}

TEST_F(RemoteTest, RepliesComeAtOnceOrWhenTheyAreAskedFor) {
    const int at_once = open(DB_ASYNC, DB_CONFIGURE | DB_DISPATCH_AT_ONCE);
    ASSERT_EQ(at_once, 0);
    EXPECT_EQ(next_event().id, MSG_REGISTERED);
    EXPECT_EQ(next_event().id, MSG_CLIENTSTARTED);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int request = DExecSQL(at_once, "insert");
    EXPECT_EQ(next_event(), (Event{MSG_SQLEXECUTED, 1, request, ""}));
    DExecSQL(at_once, "last");
    DCloseServer(at_once);
    EXPECT_TRUE(becomes_true([] { return last_came.load(); }));
}

TEST_F(RemoteTest, AnApplicationThatReadsItsSocketHearsWhenThereIsInput) {
    const int handle = open(DB_ASYNC, DB_CONFIGURE);
    ASSERT_EQ(handle, 0);
    EXPECT_EQ(conn_set_input_handler(DGetSocket(handle), [](int socket) { DDispatch(socket); }), 0);
    EXPECT_EQ(next_event().id, MSG_REGISTERED);
    EXPECT_EQ(next_event().id, MSG_CLIENTSTARTED);
    EXPECT_EQ(next_event().id, MSG_DBOPENED);
    const int first = DExecSQL(handle, "1"), second = DExecSQL(handle, "2");
    EXPECT_EQ(DWaitRequest(handle, first, 60), 1);
    EXPECT_EQ(next_event().request, first);
    EXPECT_EQ(next_event().request, second);
    DExecSQL(handle, "leave");
    while (next_event().id != MSG_DISCONNECTED) continue;
}

TEST_F(RemoteTest, WaitsForOneRequest) {
    const int handle = open(DB_REMOTE_THEN_ASYNC, DB_CONFIGURE);
    ASSERT_EQ(handle, 0);
    const int first = DExecSQL(handle, "1"), second = DExecSQL(handle, "2");
    EXPECT_EQ(DWaitRequest(handle, second, 60), 1);
    EXPECT_EQ(events.back(), (Event{MSG_SQLEXECUTED, 1, second, ""}));
    DExecSQL(handle, "3");
    EXPECT_EQ(DWaitRequest(handle, first, 60), -94);  // was passed over
    EXPECT_EQ(DWaitRequest(handle, 1000, 0), -95);
    const int last = DExecSQL(handle, "leave");
    EXPECT_EQ(DWaitRequest(handle, last, 60), -96);
    EXPECT_TRUE(becomes_true([&] {
        EXPECT_EQ(DDispatch(DGetSocket(handle)), 0);
        return events.back().id == MSG_DISCONNECTED;
    }));
}

namespace {

// A handle on which two requests wait, and the Tarnwick that has them.
struct TwoRequests {
    explicit TwoRequests(DOPENSERVERPARAM how) {
        const auto port = Peer::listening();
        const XKVListOwner connection(XKVListCreate());
        conn_cfg_add_inet_addr(connection.get(), "127.0.0.1", port->port());
        how.conn_param = connection.get();
        handle = DOpenServerX(&how);
        first = DExecSQL(handle, "1");
        second = DExecSQL(handle, "2");
        tarnwick.emplace(port->accepted());
        while (tarnwick->next().request() != second) continue;
        tarnwick->send(Reply(MSG_SQLEXECUTED, first));
        tarnwick->send(Reply(MSG_SQLEXECUTED, second));
    }

    int handle, first, second;
    std::optional<ScriptedWorker> tarnwick;
};

}  // namespace

TEST_F(DatabaseTest, GivesUpAServerThatIsSilentWhenItsTimeIsOver) {
    DStopTarnwickThread(1);
    const auto full = Peer::listening(0);
    const auto first = Peer::connected(full->port());  // fills the queue: the next one gets no answer
    const auto open = [&](int mode, const char* milliseconds) {
        const XKVListOwner connection(XKVListCreate());
        conn_cfg_add_inet_addr(connection.get(), "127.0.0.1", full->port());
        XKVListAddString(connection.get(), "timeout", milliseconds);
        DOPENSERVERPARAM how = parameters(mode, 0);
        how.conn_param = connection.get();
        return DOpenServerX(&how);
    };
    std::vector<int> given_up;
    react = [&](const DEvent& event) { given_up.push_back(event.nServer); };
    const int patient = open(DB_ASYNC, "1000"), hasty = open(DB_ASYNC, "10");
    EXPECT_EQ(open(DB_SYNC_REMOTE, "10"), -1);
    EXPECT_TRUE(becomes_true([&] { return given_up.size() == 2; }));
    EXPECT_EQ(given_up, (std::vector{hasty, patient}));
}

// The end of a connection comes after the replies that it still brought, whoever waits for them.
TEST_F(DatabaseTest, NoReplyIsLostWithItsConnection) {
    DStopTarnwickThread(1);
    for (const auto& [flags, leaves] :
         {std::pair(0, true), {0, false}, {DB_DISPATCH_AT_ONCE, true}, {DB_DISPATCH_AT_ONCE, false}}) {
        TwoRequests asked(parameters(DB_REMOTE_THEN_ASYNC, flags));
        ASSERT_EQ(asked.handle, 0) << "the number of the last one is free";
        if (leaves)
            asked.tarnwick->leave();
        else
            asked.tarnwick->send(Reply(MSG_DISCONNECTED));
        EXPECT_EQ(DWaitRequest(asked.handle, asked.first, 60), 1);
        EXPECT_EQ(next_event(), (Event{MSG_SQLEXECUTED, 1, asked.first, ""}));
        EXPECT_TRUE(becomes_true([&] { return flags || DDispatch(DGetSocket(asked.handle)) != 0; }));
        EXPECT_EQ(next_event(), (Event{MSG_SQLEXECUTED, 1, asked.second, ""}));
        EXPECT_EQ(next_event().id, MSG_DISCONNECTED);
        EXPECT_EQ(DGetSocket(asked.handle), -1);
    }
}

// Else its next statement might go to the database of whoever was given its number.
TEST_F(DatabaseTest, ASynchronousHandleIsItsOwnersUntilACallTellsOfItsEnd) {
    DStopTarnwickThread(1);
    const auto port = Peer::listening();
    const XKVListOwner connection(XKVListCreate());
    conn_cfg_add_inet_addr(connection.get(), "127.0.0.1", port->port());
    DOPENSERVERPARAM how = parameters(DB_SYNC_REMOTE, 0);
    how.conn_param = connection.get();
    for (const bool leaves : {true, false}) {
        const int lost = DOpenServerX(&how);
        ScriptedWorker tarnwick(port->accepted());
        if (leaves)
            tarnwick.leave();
        else
            tarnwick.send(Reply(MSG_DISCONNECTED));
        EXPECT_TRUE(becomes_true([&] { return DGetSocket(lost) < 0; }));
        const int next = DOpenServerX(&how);
        EXPECT_NE(next, lost);
        SyncQueryResult result;
        EXPECT_EQ(DSyncExecSQL(lost, &result, 0, "insert"), -96);
        EXPECT_EQ(result.msgID, MSG_DISCONNECTED);
        EXPECT_EQ(DGetSocket(lost), -1);
        DCloseServer(next);
        port->accepted();
    }
}

TEST_F(DatabaseTest, WhoWaitsForARequestHasTheWholeTimeForEachOfItsRows) {
    DStopTarnwickThread(1);
    const auto port = Peer::listening();
    const XKVListOwner connection(XKVListCreate());
    conn_cfg_add_inet_addr(connection.get(), "127.0.0.1", port->port());
    DOPENSERVERPARAM how = parameters(DB_REMOTE_THEN_ASYNC, 0);
    how.conn_param = connection.get();
    const int handle = DOpenServerX(&how);
    const int request = DExecSQL(handle, "select");
    ScriptedWorker tarnwick(port->accepted());
    tarnwick.send(Reply(MSG_EXTPACKETS).with(IATR_PROTOCOL_VERSION, database_protocol_version));
    tarnwick.send(Reply(MSG_RETRIEVED, request));
    react = [&](const DEvent& event) {
        if (event.nStatus != DBM_SUCCESS) return;
        std::this_thread::sleep_for(std::chrono::seconds(1));  // the time-out, since the call began
        tarnwick.send(Reply(MSG_RETRIEVED, request, DBM_NOMORE));
    };
    EXPECT_EQ(DWaitRequest(handle, request, 1), 1);
    Received sent;
    do sent = tarnwick.next();
    while (!sent.bytes.empty() && sent.id() != MSG_NOOP);
    EXPECT_EQ(sent.id(), MSG_NOOP);
}

TEST_F(DatabaseTest, AReplyThatHadToWaitIsToldOnAThreadWithoutALoop) {
    DStopTarnwickThread(1);
    std::thread([this] {
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        const TwoRequests asked(parameters(DB_REMOTE_THEN_ASYNC, DB_DISPATCH_AT_ONCE));
        EXPECT_EQ(DWaitRequest(asked.handle, asked.first, 60), 1);
        EXPECT_EQ(next_event().request, asked.first);
        EXPECT_EQ(next_event().request, asked.second);
        DCloseServer(asked.handle);
        ConnCleanup(nullptr);
    }).join();
}
