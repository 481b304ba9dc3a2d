/*
 * Checks the life of an instance: who may start, join and end it, and what calls return before and
 * after. A thread can have one instance only, so each test that starts one in this process also
 * ends it, or the next ConnStartup would fail. What happens at the end of a process is tried in
 * children, which report through their exit status. Timers are checked for their order and for
 * ending the library from a callback.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <thread>

#include "connection/connlib.h"
#include "connection/failures.h"
#include "connection/properties.h"
#include "connection/sockets.h"
#include "connection/thrown.h"
#include "foundation/lists/xkvlist.h"

namespace {

TEST(Instances, StartOnceAThreadAndEndForGood) {
    CONN_INSTANCE* instance = nullptr;
    EXPECT_EQ(ConnGetInstance(&instance), CONN_ERROR_INIT);
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 0, nullptr), CONN_ERROR_INIT);
    EXPECT_EQ(ConnCleanup(nullptr), CONN_ERROR_INIT);
    // Joining needs a base, and the test for a null one comes before mode 3 is refused for itself;
    // 5 lies above the last mode.
    const std::pair<int, int> refused[] = {
        {CONN_JOIN, CONN_ERROR_ARG}, {3, CONN_ERROR_ARG}, {5, CONN_ERROR_MEMORY}};
    for (const auto& [mode, result] : refused) EXPECT_EQ(ConnStartup(0, mode, nullptr), result);
    EXPECT_EQ(ConnStartup(3, CONN_SINGLE_THREADED, nullptr), CONN_ERROR_INIT);  // no such provider

    ASSERT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
    ASSERT_EQ(ConnGetInstance(&instance), CONN_SUCCESS);
    EXPECT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), CONN_ERROR_INIT);
    // A single-threaded instance has no real lock, so another thread can't join it.
    std::thread([&] { EXPECT_EQ(ConnStartup(0, CONN_JOIN, instance), CONN_ERROR_INIT); }).join();
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 0, nullptr), CONN_TIME_PASSED);
    EXPECT_EQ(ConnShutDown(), CONN_SUCCESS);
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 1000, nullptr), CONN_ERROR_ABORTED);
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
    EXPECT_EQ(ConnGetInstance(nullptr), CONN_ERROR_INIT);
}

// Whoever waits hears of the end at once, and may outlive the thread that started.
TEST(Instances, EndForAllThatJoined) {
    for (const int mode : {CONN_MULTI_THREADED, CONN_NETWORK_THREAD}) {
        ASSERT_EQ(ConnStartup(0, mode, nullptr), CONN_SUCCESS);
        CONN_INSTANCE* instance = nullptr;
        ConnGetInstance(&instance);
        // Without this the cleanup could delete the instance before the other thread has joined
        // it.
        std::atomic<bool> joined{false};
        std::thread other([&] {
            EXPECT_EQ(ConnStartup(0, CONN_JOIN, instance), CONN_SUCCESS);
            joined = true;
            // Each poll below may wait an hour, so the test ends in time only if the cleanup wakes
            // the waiting thread.
            int result = CONN_SUCCESS;
            while (result < CONN_ERROR_INIT) result = ConnPoll(CONN_POLL_ALL, 3'600'000, nullptr);
            EXPECT_EQ(result, CONN_ERROR_INIT);
        });
        while (!joined) std::this_thread::yield();
        // Time for the other thread to get into its poll.
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
        other.join();
    }
}

TEST(Instances, ATimerMayEndTheLibraryThatRunsIt) {
    for (const bool polls : {true, false}) {
        ASSERT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
        CONN_HTIMER* timer = nullptr;
        ConnCreateTimer(
            nullptr, [](CONN_EVENT*) { return ConnCleanup(nullptr); }, 0, &timer);
        // Also due at once, so it would run next if the timers went on after the cleanup.
        const auto too_late = [](CONN_EVENT*) { return ADD_FAILURE() << "it has ended", 0; };
        ConnCreateTimer(nullptr, too_late, 0, &timer);
        polls ? ConnPoll(CONN_POLL_ALL, 1, nullptr) : conn_process_timers(nullptr);
        EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 1, nullptr), CONN_ERROR_INIT);
    }
}

TEST(Instances, BackgroundTimersRunOnceWhenThereIsNothingElse) {
    ASSERT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
    // The callbacks are plain function pointers and can't capture, so the string they write to is
    // static.
    static std::string ran;
    ran.clear();
    CONN_CREATE info{};
    CONN_HTIMER* timer = nullptr;
    info.flags = CONN_TIMER_BACKGROUND;
    ConnCreateTimer(
        &info, [](CONN_EVENT*) { return ran += 'b', 0; }, 0, &timer);
    EXPECT_EQ(ConnDeleteTimer(&timer), CONN_ERROR_TIMERID);
    info.flags = 0;
    ConnCreateTimer(
        &info, [](CONN_EVENT*) { return ran += 't', 0; }, 0, &timer);
    for (int i = 0; i < 3; ++i) ConnPoll(CONN_POLL_ALL, 1, nullptr);
    // The later, ordinary timer goes first, and three polls show that neither runs twice.
    EXPECT_EQ(ran, "tb");

    // An application's own timer that calls a plain function.
    auto* record = static_cast<timerCallBack*>(malloc(sizeof(timerCallBack)));
    *record = {[](void* text) { *static_cast<std::string*>(text) += 'r'; }, &ran};
    info.cookie = record;
    ConnCreateTimer(&info, pfnTimerCallBackWrapper, 0, &timer);
    while (ran == "tb") ConnPoll(CONN_POLL_ALL, 1, nullptr);
    EXPECT_EQ(ran, "tbr");
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
}

// Ends the process with what its work comes to, when exit() has ended all that belongs to the thread.
struct StaticObject {
    int (*work)();
    // Replaces the status 2 given to exit(), so a test that sees 0 knows that this destructor ran
    // and found no failure.
    ~StaticObject() { _exit(work()); }
};

void throw_outside_a_poll() {
    quorvane::call_application([] { throw std::runtime_error("for the next poll"); });
}

int use_what_a_thread_has_for_itself() {
    EXPECT_THROW(ConnPoll(CONN_POLL_ALL, 0, nullptr), std::runtime_error);

    XKVList* const properties = XKVListCreate();
    conn_cfg_parse_properties("tls=perhaps", XKVListCreateList(properties, "transport"));
    for (int port = 1; port < 100; ++port) {
        const std::string text = std::to_string(port);
        XKVListAddInt(properties, text.c_str(), port);
        EXPECT_EQ(conn_cfg_get_main_option(properties, text.c_str(), ""), text);
    }
    CONN_CREATE info{};
    info.proto_params = properties;
    CONN_ADDRESS nobody;
    CONN_HANDLE* client;
    // The connection must be refused, so nothing may listen on port 1 of this machine.
    ConnInitHostPortAddress(&nobody, "127.0.0.1", 1);
    EXPECT_EQ(ConnConnect(&info, ConnDefaultEventProc, &nobody, &client), CONN_ERROR_CONNECT);
    EXPECT_EQ(ConnLastFailure().reason, "Connection refused");
    XKVListFree(properties);

    // Leaves an exception for the next run, which begins by expecting one: this function runs once
    // before exit() and once in the static object's destructor.
    throw_outside_a_poll();
    return testing::Test::HasFailure();
}

TEST(Instances, StaticObjectsMayStillUseTheLibrary) {
    const auto use_and_leave = [] {
        static const StaticObject last{use_what_a_thread_has_for_itself};
        ConnStartup(0, CONN_SINGLE_THREADED, nullptr);
        throw_outside_a_poll();
        use_what_a_thread_has_for_itself();
        std::exit(2);
    };
    EXPECT_EXIT(use_and_leave(), testing::ExitedWithCode(0), "");
    // By whichever thread the process ends.
    EXPECT_EXIT(std::thread(use_and_leave).join(), testing::ExitedWithCode(0), "");
}

TEST(Instances, AForkedChildLeavesItsParentsInputAlone) {
    ASSERT_EQ(ConnStartup(0, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
    const auto leave = [] {
        // The child has never polled this instance, so its pointer is cleared before the static
        // object ends and the poll there finds none.
        static const StaticObject last{
            [] { return int{ConnPoll(CONN_POLL_ALL, 0, nullptr) != CONN_ERROR_INIT}; }};
        std::exit(2);
    };
    EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
}

}  // namespace
