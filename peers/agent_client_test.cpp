#include "peers/agent_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "connection/testing/application.h"
#include "connection/testing/message_client.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"
#include "peers/testing.h"
#include "peers/thread_monitor.h"
#include "standins/agent/agent.h"

using namespace quorvane;

namespace {

using testing::ElementsAre;

// The callback runs on the link's thread while the tests read the list on theirs.
std::mutex modes_lock;
std::vector<int> modes;  // that the agent asked for

// Takes primary, backup and exit (0 to 2) with 1, and refuses the hot and warm backup modes (3 and
// 4) with 0, so that both answers can be tested.
int take_mode(int mode) {
    const std::lock_guard guard(modes_lock);
    modes.push_back(mode);
    return mode <= APP_RUNMODE_EXIT;
}

class AgentClient : public testing::Test {
protected:
    AgentClient() {
        modes.clear();
        comlib_set_print_func(nullptr, nullptr);
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        start_agent(0);
        application.DBID = 112;
        application.name = const_cast<char*>("hub");
        application.type = CfgAppType(42);
        application.version = const_cast<char*>("8.5");
        application.commandLine = const_cast<char*>("./quorvane");
        application.commandLineArguments = const_cast<char*>("-app hub");
        application.autoRestart = CFGTrue;
        application.startupTimeout = 90;
    }
    // The link closes first, else it would take the agent's end for a loss and try again. The
    // agent is reset here and not left to the member's destruction, which would come after
    // ConnCleanup().
    ~AgentClient() override {
        Close_SVKLayer();
        agent.reset();
        ConnCleanup(nullptr);
    }

    void start_agent(int port) {
        agent = std::make_unique<StandInAgent>(port);
        // Runs while the test polls. The connection is kept even when no message comes with it,
        // since ask() needs it later.
        agent->on_message = [this](CONN_HANDLE* from, const message* told) {
            connection = from;
            if (told) heard.emplace_back(msg_copy(told));
        };
    }
    // Serves the agent meanwhile, which has to take the connection.
    int open(TAppLiveStatus status = ODW_APP_STATUS_INITIALIZING) {
        return polling([&] {
            return Open_SVKLayerCfg(agent->port(), &application, 1, APP_RUNMODE_PRIMARY, status, take, 0);
        });
    }
    // The policy has to be async: a deferred call would never become ready, as nothing here would
    // start it. When polling gives up early, get() still waits for the call to end.
    static int polling(const std::function<int()>& call) {
        auto result = std::async(std::launch::async, call);
        poll_until([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
        return result.get();
    }
    // The next message that the application told; none when it doesn't come.
    MessageOwner next() {
        // A message with the number 0 stands for none, so that the caller's expectation fails
        // instead of a null pointer being read.
        if (!poll_until([this] { return !heard.empty(); })) return MessageOwner(msg_create(0));
        MessageOwner first = std::move(heard.front());
        heard.erase(heard.begin());
        return first;
    }
    // The message's number comes first, then the attributes in the order asked for: a status
    // message that tells of running, asked for SVKATTR_STATUS, gives {2, 6}.
    static std::vector<long> numbers(const MessageOwner& told, std::vector<TSVKAttribute> ids) {
        std::vector<long> values{static_cast<long>(told->msg_id)};
        for (const TSVKAttribute id : ids) values.push_back(msg_get_int_attrib_value(told.get(), id));
        return values;
    }

    _CfgApplication application{};
    // What open() passes on; a test that wants another callback sets it before.
    SVKRunModeCallback take = take_mode;
    std::unique_ptr<StandInAgent> agent;
    CONN_HANDLE* connection = nullptr;
    std::vector<MessageOwner> heard;
};

// The order is that of the values expected in the tests that compare a registration.
const std::vector registration = {SVKATTR_DBID, SVKATTR_TYPE, SVKATTR_PROCESS, SVKATTR_STATUS,
                                  SVKATTR_RUN_MODE};

TEST_F(AgentClient, RegistersAndTellsItsStatus) {
    // The status is stored in the link all the same, but start() sets its own afterwards: the
    // registration below shows 7, not 8.
    EXPECT_EQ(SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_SERVICE_UNAVAILABLE), -1) << "not open yet";
    ASSERT_EQ(open(), 1);
    // Returns at once and registers no second time; otherwise the status expected below would not
    // be the next message.
    EXPECT_EQ(open(), 1) << "open already";

    const MessageOwner told = next();
    EXPECT_THAT(numbers(told, registration), ElementsAre(SVK_REGISTER, 112, 42, getpid(), 7, 0));
    EXPECT_STREQ(msg_get_string_attrib_value(told.get(), SVKATTR_NAME), "hub");
    int length = 0;
    const void* packed = msg_get_binary_attrib_value(told.get(), SVKATTR_DESCRIPTION, &length);
    // The description travels as a packed list. Command line and arguments arrive joined by a
    // blank, and CFGTrue as 1.
    const XKVListOwner list(XKVListFromBuffer(packed, length, XKVFormatXKVList));
    EXPECT_STREQ(XKVListGetStringValue(list.get(), "command-line"), "./quorvane -app hub");
    EXPECT_EQ(XKVListGetIntValue(list.get(), "auto-restart"), 1);
    EXPECT_EQ(XKVListGetIntValue(list.get(), "startup-timeout"), 90);

    // Initializing is ignored with 0, so the next message heard is the one for running.
    EXPECT_EQ(SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_INITIALIZING), 0) << "told at the start only";
    EXPECT_EQ(SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_RUNNING), 0);
    EXPECT_THAT(numbers(next(), {SVKATTR_STATUS}), ElementsAre(SVK_STATUS, 6));
    EXPECT_EQ(Close_SVKLayer(), 0);
    // Closing waits up to half a second for unsent bytes, so the farewell arrives although the
    // link is closed by now.
    EXPECT_THAT(numbers(next(), {}), ElementsAre(SVK_EXIT));
}

// Without this message the agent takes the end for a crash.
TEST_F(AgentClient, TellsOfAnEndThatBeganWithAShutdown) {
    agent.reset();
    StandInHub other;
    auto last = std::async([&] {
        other.accept();
        std::string told;
        // Keeps the latest message until the connection ends, which read() shows by an empty one.
        for (std::string next; !(next = other.read()).empty();) told = next;
        return told;
    });
    ASSERT_EQ(Open_SVKLayerCfg(other.port(), &application, 1, APP_RUNMODE_PRIMARY, ODW_APP_STATUS_RUNNING,
                               take_mode, 0),
              1);
    // The order matters: the shutdown has begun before the link is closed, and the farewell must
    // get out nevertheless.
    ConnShutDown();
    Close_SVKLayer();
    ConnCleanup(nullptr);
    // The 7 is SVK_EXIT; no attributes follow.
    EXPECT_EQ(last.get(), bytes("00 00000007"));
}

TEST_F(AgentClient, AnswersTheAgent) {
    // A start knows only initializing and unavailable; suspended (10) is therefore registered as
    // running (6).
    ASSERT_EQ(open(ODW_APP_STATUS_SUSPENDED), 1);
    EXPECT_THAT(numbers(next(), {SVKATTR_STATUS}), ElementsAre(SVK_REGISTER, 6));
    struct {
        TSVKMessage request;
        int mode;
        TSVKMessage answer;
        TSVKAttribute attribute;
        int value;
    } const cases[] = {
        {SVK_CHECK, 0, SVK_CHECK_ANSWER, SVKATTR_STATUS, 6},
        {SVK_SET_RUN_MODE, APP_RUNMODE_BACKUP, SVK_RUN_MODE_ANSWER, SVKATTR_RESULT, 1},
        {SVK_SET_RUN_MODE, APP_RUNMODE_BACKUPWARM, SVK_RUN_MODE_ANSWER, SVKATTR_RESULT, 0},
    };
    for (auto& c : cases) {
        // The answer has to carry the number of its request, by which the agent matches them.
        const int number = agent->ask(connection, c.request, c.mode);
        EXPECT_THAT(numbers(next(), {SVKATTR_NUMBER, c.attribute}), ElementsAre(c.answer, number, c.value));
    }
    const std::lock_guard guard(modes_lock);
    // Both answers have arrived, so the callback has run for both. The check didn't call it.
    EXPECT_THAT(modes, ElementsAre(APP_RUNMODE_BACKUP, APP_RUNMODE_BACKUPWARM));
}

// The child gives up root and then takes the connection, so the link finds user 65534 at the other
// end, closes without registering, and drops the order to exit.
TEST_F(AgentClient, HeedsNoOtherUserWhoTookThePort) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be another user";
    GCMessage order(SVK_SET_RUN_MODE, nullptr, 0);
    order.add_int_attrib(SVKATTR_RUN_MODE, APP_RUNMODE_EXIT);
    const auto port = Peer::listening();
    const pid_t other = fork();
    if (other == 0) {
        // The user must change before accept(), because the socket gets its owner when a process
        // takes it. A failed setuid() leads to -1, a failing send() and exit code 1.
        const int application = setuid(65534) == 0 ? accept(port->fd(), nullptr, nullptr) : -1;
        const std::string bytes = frame({static_cast<const char*>(order.get_buffer()), order.get_size()});
        // Without MSG_NOSIGNAL a link closed already would kill the child by a signal.
        if (send(application, bytes.data(), bytes.size(), MSG_NOSIGNAL) < 0) _exit(1);
        char byte;
        _exit(recv(application, &byte, 1, 0) > 0 ? 2 : 0);  // it was told nothing
    }
    // With 10 seconds between attempts, no second one disturbs the test.
    EXPECT_EQ(Open_SVKLayerCfg(port->port(), &application, 10, APP_RUNMODE_PRIMARY, ODW_APP_STATUS_RUNNING,
                               take_mode, 0),
              0);
    int status = -1;
    EXPECT_EQ(waitpid(other, &status, 0), other);
    EXPECT_EQ(status, 0);
    const std::lock_guard guard(modes_lock);
    EXPECT_THAT(modes, ElementsAre());
}

TEST_F(AgentClient, RegistersAgainWhenTheAgentIsBack) {
    ASSERT_EQ(open(), 1);
    next();
    agent->ask(connection, SVK_SET_RUN_MODE, APP_RUNMODE_BACKUP);
    // Waits for the answer, so that backup has been taken before the agent goes.
    next();
    const int port = agent->port();
    agent.reset();
    // The result is -1 as soon as the link has noticed the loss. The calls also change the stored
    // status from initializing to running, which the new registration shows.
    EXPECT_TRUE(poll_until([] { return SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_RUNNING) == -1; }));
    start_agent(port);
    // Drops what is left from the first agent; the next message must be the registration with the
    // second.
    heard.clear();
    EXPECT_THAT(numbers(next(), registration),
                ElementsAre(SVK_REGISTER, 112, 42, getpid(), ODW_APP_STATUS_RUNNING, APP_RUNMODE_BACKUP));
}

TEST_F(AgentClient, FindsAnAgentThatGetsAPortLater) {
    const int port = agent->port();
    // A port below 2000 means no agent: nothing is tried, but the link remains wanted.
    EXPECT_EQ(
        Open_SVKLayerCfg(1999, &application, 10, APP_RUNMODE_PRIMARY, ODW_APP_STATUS_RUNNING, nullptr, 0), 0);
    EXPECT_EQ(SVKLayer_ChangePort("192.0.2.1", port, 0), -1) << "not this host";
    // A wanted link that isn't open connects at once on a new port, without waiting out the 10
    // seconds.
    EXPECT_EQ(SVKLayer_ChangePort("localhost", port, 0), 0);
    EXPECT_THAT(numbers(next(), {}), ElementsAre(SVK_REGISTER));
}

TEST_F(AgentClient, LooksElsewhereForAnAgentThatHangs) {
    // The system completes the connection, but no process accepts it. It has no owner, so opening
    // gives up after 2 seconds.
    const auto hangs = Peer::listening();
    EXPECT_EQ(Open_SVKLayerCfg(hangs->port(), &application, 10, APP_RUNMODE_PRIMARY, ODW_APP_STATUS_RUNNING,
                               take_mode, 0),
              0);
    EXPECT_EQ(SVKLayer_ChangePort("localhost", agent->port(), 0), 0);
    EXPECT_THAT(numbers(next(), {}), ElementsAre(SVK_REGISTER));
}

// An open link stays where it is when the port changes, and the signs of life must follow the
// link, not the new port.
TEST_F(AgentClient, ShowsSignsOfLifeToTheAgentThatItIsConnectedTo) {
    const StandInAgent other;
    int reports = 0;
    agent->on_heartbeats = [&](std::string_view) { reports++; };
    const _ThreadRegistrationParams_T params{"main", 1, 0};
    EXPECT_EQ(SVKLayer_ThreadMonitoring_Register(&params), 0);
    ASSERT_EQ(open(), 1);
    EXPECT_EQ(SVKLayer_ChangePort("localhost", other.port(), 0), 0);
    EXPECT_TRUE(poll_until([&] { return reports >= 2; })) << "one may have been on its way";
    // The monitor outlives the test, so the thread must sign off.
    EXPECT_EQ(SVKLayer_ThreadMonitoring_UnRegister(), 0);
}

// As one does that is told to exit.
TEST_F(AgentClient, ClosesTheLinkFromItsCallback) {
    // Closing runs on the link's own thread here. Afterwards the link is no longer open, so the
    // run mode gets no answer; the second round, which begins with a registration, proves it.
    take = [](int) { return Close_SVKLayer(); };
    for (int times = 0; times < 2; times++) {
        ASSERT_EQ(open(), 1);
        EXPECT_THAT(numbers(next(), {}), ElementsAre(SVK_REGISTER));
        agent->ask(connection, SVK_SET_RUN_MODE, APP_RUNMODE_EXIT);
        EXPECT_THAT(numbers(next(), {}), ElementsAre(SVK_EXIT));
    }
}

TEST_F(AgentClient, ReportsTheThreadsThatRegistered) {
    std::string records;
    agent->on_heartbeats = [&](std::string_view given) { records = given; };
    // A monitor of its own, so that the process-wide one adds nothing to the records.
    ThreadMonitor monitor;
    const _ThreadRegistrationParams_T params{"net listener thread", 1, 2};
    const _ThreadRegistrationParams_T nameless{nullptr, 1, 0};
    EXPECT_EQ(monitor.live(), -1);
    EXPECT_EQ(monitor.enter(&nameless), -1);
    EXPECT_EQ(monitor.enter(&params), 0);
    EXPECT_EQ(monitor.enter(&params), -1) << "twice";
    EXPECT_EQ(monitor.live(), 0);
    const auto report = [&] {
        // Emptied first, so that an old report can't pass for the new one.
        records.clear();
        monitor.report(agent->port(), 112);
        return poll_until([&] { return !records.empty(); });
    };
    ASSERT_TRUE(report());

    // The numbers take 4 + 4 + 8 + 4 * 4 = 32 bytes. The name follows with 19, and zeros fill the
    // remaining 29.
    std::string expected(80, '\0');
    ByteWriter out(expected.data(), expected.size());
    out.u32(112);
    out.u32(static_cast<uint32_t>(getpid()));
    out.u64(static_cast<uint64_t>(gettid()));
    for (const uint32_t number : {1, 2, 1, 1}) out.u32(number);  // class, flags, signs of life, running
    out.bytes(params.id, strlen(params.id));
    EXPECT_EQ(records, expected);

    EXPECT_EQ(monitor.leave(), 0);
    EXPECT_EQ(monitor.leave(), -1);
    // A thread that signed off is still reported, as not running, so that a lost report doesn't
    // hide its end. Byte 31 is the last of the running flag.
    for (int ends = 0; ends < 3; ends++) {
        ASSERT_TRUE(report());
        EXPECT_EQ(records[31], 0);
    }
    EXPECT_EQ(monitor.enter(&params), 0) << "anew";
    ASSERT_TRUE(report());
    // One record of 80 bytes: entering again replaces the ended entry instead of adding a second.
    EXPECT_EQ(records.size(), 80u) << "the end is forgotten";
    EXPECT_EQ(records[31], 1);
}

}  // namespace
