// Connections as an application sees them, with every way to wait and every threading mode.
#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <netinet/tcp.h>
#include <sys/resource.h>

#include <climits>
#include <csignal>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "connection/core/engine.h"
#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/testing/application.h"
#include "connection/testing/keep_alive.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;

// Drives the connection library through its public calls, mostly with plain sockets as the other
// side, and checks which events the callback hears, in what order, and which bytes arrive. The
// parameterized tests run once for each entry of `ways`, with the library started before and ended
// after. Typically a test opens connections, gives `react` what to do inside the callback, polls
// until a condition holds, and then reads `heard`, which is kept by handle. `accepted` names the
// latest connection that a server took, so a test with several saves the earlier ones. The last
// three tests change their whole process, and so run in a child.
static std::function<void()> before_listen;  // happens once

// In place of the system's.
int listen(int socket, int backlog) noexcept {
    // The hook is cleared before it runs, so a hook that listens on a socket of its own comes back
    // here, finds nothing, and goes on to the system's function instead of calling itself again.
    if (const auto happens = std::exchange(before_listen, nullptr)) happens();
    // RTLD_NEXT finds the definition that comes after this one in the search order. A plain call
    // of listen() would end up here again, without end.
    return reinterpret_cast<decltype(&listen)>(dlsym(RTLD_NEXT, "listen"))(socket, backlog);
}

namespace {

using testing::Contains;
using testing::ElementsAre;

class Connections : public testing::TestWithParam<Way>, protected Application {
protected:
    void SetUp() override {
        ASSERT_EQ(ConnStartup(GetParam().provider, GetParam().mode, nullptr), CONN_SUCCESS);
    }
    // Expects the library to be running still: a test that ends it on the way has to start it
    // again before it returns, or this check fails.
    void TearDown() override { EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS); }
};

INSTANTIATE_TEST_SUITE_P(Ways, Connections, testing::ValuesIn(ways), way_name);

// A full exchange, driven from the callbacks: the client asks once it is connected, the accepted
// side answers the input, and closes once its answer has left. The client then hears of the end as
// an exception.
TEST_P(Connections, TellWhatHappensInOrder) {
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_CONNECTED) ConnWrite(event.handle, "question", 8, nullptr);
        // Without this the client, which gets input and an empty output too, would answer the
        // answer and close itself.
        if (event.handle != accepted) return;
        if (event.event == CONN_EVENT_INPUT) ConnWrite(event.handle, "answer", 6, nullptr);
        if (event.event == CONN_EVENT_OUTPUT_EMPTY) ConnClose(event.handle, 1);
    };
    CONN_HANDLE* client = nullptr;
    ASSERT_EQ(connect(serve(), CONN_ASYNC, &client), CONN_SUCCESS);
    EXPECT_THAT(heard[client].events, ElementsAre(CONN_EVENT_OPENED));
    // Waits for both sides, since the client may hear of the end before or after the accepted side
    // has its fourth event.
    ASSERT_TRUE(
        poll_until([&] { return heard[client].failure.perr != 0 && heard[accepted].events.size() == 4; }));
    EXPECT_THAT(heard[server].events, ElementsAre(CONN_EVENT_OPENED));
    EXPECT_THAT(heard[client].events,
                ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_CONNECTED, CONN_EVENT_OUTPUT_EMPTY,
                            CONN_EVENT_INPUT, CONN_EVENT_EXCEPTION));
    EXPECT_THAT(heard[accepted].events, ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_ACCEPTED, CONN_EVENT_INPUT,
                                                    CONN_EVENT_OUTPUT_EMPTY));
    EXPECT_EQ(heard[client].input, "answer");
    EXPECT_EQ(heard[client].failure.perr, CONN_ERROR_RECV);
    // CONN_ERROR_RECV with no system error beside it is how an orderly end by the peer looks; a
    // refused connect, in a later test, carries ECONNREFUSED here.
    EXPECT_EQ(heard[client].failure.err, 0);
    EXPECT_EQ(ConnIsValidConnection(accepted), CONN_ERROR_HANDLE);
    // Takes the address of the handle, unlike ConnClose, and leaves -1 in it, so that the variable
    // no longer names a connection.
    EXPECT_EQ(ConnCloseEx(&client, 0), CONN_SUCCESS);
    EXPECT_EQ(reinterpret_cast<intptr_t>(client), -1);
}

// The poll stops at the failure, so the count after it shows that the whole input was told before
// the end was, though both may have been there at the same time.
TEST_P(Connections, WhatAPeerSentBeforeItLeftArrives) {
    const auto peer = peer_of_server();
    peer->write(std::string(300'000, 'x'));
    peer->leave();
    ASSERT_TRUE(poll_until([&] { return heard[accepted].failure.perr != 0; }));
    EXPECT_EQ(heard[accepted].input.size(), 300'000u);
}

// As to a process that was stopped for a while.
TEST_P(Connections, ASignalThatComesWithInputDoesNotHideIt) {
#ifdef __SANITIZE_THREAD__
    if (GetParam().provider == CONN_PROVIDER_SELECT)
        GTEST_SKIP() << "this sanitizer runs the signal's handler only after the call";
#endif
    const auto peer = peer_of_server();
    // Static, because the signal handler must be a plain function pointer, and a lambda that
    // captures something does not convert to one.
    static int sender;
    sender = peer->fd();
    std::signal(SIGALRM, [](int) { [[maybe_unused]] const ssize_t sent = write(sender, "x", 1); });
    // Fires once after 20 ms, while the poll below waits for up to 10 s. The handler writes the
    // byte, so the wait is interrupted at the moment when input comes.
    ualarm(20'000, 0);
    // A single poll, not poll_until: a second call would find the byte anyway and hide that the
    // first one had returned for the signal without it.
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 10'000, nullptr), CONN_SUCCESS);
    // Ignored rather than set back to the default, under which a late SIGALRM would end the
    // process.
    std::signal(SIGALRM, SIG_IGN);
    EXPECT_EQ(heard[accepted].input, "x");
}

// 8,000,000 bytes are more than the socket takes at once, so the close has to stay pending while
// the peer reads. The connection is still there in the meantime, but refuses new output with
// CONN_ERROR_STATE.
TEST_P(Connections, AClosingOneDeliversItsOutputFirst) {
    const auto peer = peer_of_server();
    const std::string data(8'000'000, 'x');
    ASSERT_EQ(ConnWrite(accepted, data.data(), data.size(), nullptr), CONN_SUCCESS);
    EXPECT_EQ(ConnClose(accepted, 2), CONN_PENDING);
    EXPECT_EQ(ConnWrite(accepted, "more", 4, nullptr), CONN_ERROR_STATE);
    size_t arrived = 0;
    ASSERT_TRUE(poll_until([&] {
        while (const size_t size = peer->read(1'000'000)) arrived += size;
        return peer->at_end();
    }));
    EXPECT_EQ(arrived, data.size());
    const auto& events = heard[accepted].events;
    // Compares the count with 1, so that a second CLOSED would fail as a missing one does.
    // `given_up` at 0 then says that no output was dropped.
    EXPECT_TRUE(poll_until([&] { return std::count(events.begin(), events.end(), CONN_EVENT_CLOSED) == 1; }));
    EXPECT_EQ(heard[accepted].given_up, 0);
}

// Whether it goes on sending, or has said all.
TEST_P(Connections, AClosingOneDeliversItsOutputToAPeerThatTalks) {
    const std::string answer(2'000'000, 'x');
    // Four cases: each close flag with a peer that goes on writing, and with one that shuts down
    // its sending side but still reads.
    for (const int flags : {1, 2}) {
        for (const bool said_all : {false, true}) {
            SCOPED_TRACE(std::to_string(flags) + (said_all ? ", said all" : ""));
            const auto peer = peer_of_server();
            ASSERT_EQ(ConnWrite(accepted, answer.data(), answer.size(), nullptr), CONN_SUCCESS);
            // A condition that is never met: this just lets the library work for 5 ms.
            poll_until([] { return false; }, 5);
            // When a TCP socket is closed with input unread, the system sends a reset, and that
            // can destroy output the peer has yet to read. So bytes are sent both before the close
            // and, in half of the cases, after it.
            peer->write("more");
            // How much has left by now depends on the timing, so a close that is done at once
            // passes as well as a pending one.
            EXPECT_LE(ConnClose(accepted, flags), CONN_PENDING);
            if (said_all) shutdown(peer->fd(), SHUT_WR);
            poll_until([] { return false; }, 5);
            if (!said_all) peer->write("and more");
            size_t arrived = 0;
            EXPECT_TRUE(poll_until([&] {
                while (const size_t size = peer->read(1'000'000)) arrived += size;
                return peer->at_end();
            }));
            EXPECT_EQ(arrived, answer.size());
        }
    }
}

// The peer's end of sending is told as a failure while most of the 8,000,000 bytes still wait. As
// long as the application has not closed the connection, the output must go on.
TEST_P(Connections, WhoHasSaidAllReadsOnWhileTheApplicationHasYetToClose) {
    const auto peer = peer_of_server();
    const std::string answer(8'000'000, 'x');
    ConnWrite(accepted, answer.data(), answer.size(), nullptr);
    shutdown(peer->fd(), SHUT_WR);
    ASSERT_TRUE(poll_until([&] { return heard[accepted].failure.perr != 0; }));
    size_t arrived = 0;
    // Reads at most 1,000,000 bytes between two polls, so it takes eight rounds or more, and the
    // library has to refill the socket in between.
    EXPECT_TRUE(poll_until([&] { return (arrived += peer->read(1'000'000)) == answer.size(); }));
}

// Though all that it still has to say is with the system.
TEST_P(Connections, AClosingOneEndsWhenItsPeerIsGone) {
    const auto peer = peer_of_server();
    const std::string data(300'000, 'x');
    ConnWrite(accepted, data.data(), data.size(), nullptr);
    ASSERT_EQ(ConnClose(accepted, 2), CONN_PENDING);
    // Gives the library time to pass its output to the socket before the reset. With nothing left
    // to write, no failing write can tell it that the peer is gone, and the pending close must end
    // all the same.
    poll_until([] { return false; }, 5);
    peer->reset();
    const auto& events = heard[accepted].events;
    EXPECT_TRUE(poll_until([&] { return std::count(events.begin(), events.end(), CONN_EVENT_CLOSED) == 1; }));
}

// Its system would reset it for what was not read, and drop what the peer had no room for yet.
TEST_P(Connections, OneThatClosesAtOnceDeliversWhatHasLeft) {
    const std::string answer(500'000, 'x');
    const auto peer = peer_of_server();
    ASSERT_EQ(ConnWrite(accepted, answer.data(), answer.size(), nullptr), CONN_SUCCESS);
    // From here on the library's own queue is empty, and what the peer has not read lies in the
    // socket buffers. The close with 0 returns at once, yet those bytes must survive it, although
    // "more" comes in unread just before.
    ASSERT_TRUE(poll_until([&] { return heard[accepted].events.back() == CONN_EVENT_OUTPUT_EMPTY; }));
    peer->write("more");
    EXPECT_EQ(ConnClose(accepted, 0), CONN_SUCCESS);
    size_t arrived = 0;
    EXPECT_TRUE(poll_until([&] {
        while (const size_t size = peer->read(1'000'000)) arrived += size;
        return peer->at_end();
    }));
    EXPECT_EQ(arrived, answer.size());
}

// Two connections get the same 2000 messages of 10,000 bytes, 20,000,000 bytes for each. One peer
// never reads; the other must get everything nevertheless.
TEST_P(Connections, AReaderThatStopsIsReportedAndHurtsNobody) {
    const auto stopped = peer_of_server();
    // The next peer_of_server() puts its own connection into `accepted`, so this one has to be
    // saved first.
    CONN_HANDLE* const slow = accepted;
    const auto other = peer_of_server();
    int mark = 1'000'000, waiting = 0;
    ASSERT_EQ(ConnIoCtl(slow, PORT_SET_HIGH_WATER, &mark, sizeof mark), CONN_SUCCESS);
    const std::string message(10'000, 'x');
    CONN_HANDLE* const both[] = {slow, accepted};
    size_t arrived = 0;
    for (int i = 0; i < 2000; ++i) {
        EXPECT_EQ(ConnWriteAll(both, 2, message.data(), message.size()), CONN_SUCCESS);
        // Polls without waiting, and the line below takes up to 100,000 bytes, ten messages'
        // worth, per round, so the good reader keeps up while the other one's queue grows.
        ConnPoll(CONN_POLL_ALL, 0, nullptr);
        arrived += other->read(100'000);
    }
    EXPECT_TRUE(poll_until([&] { return (arrived += other->read(100'000)) == 20'000'000; }));
    EXPECT_EQ(ConnIoCtl(slow, PORT_GET_OUTPUT_SIZE, &waiting, sizeof waiting), CONN_SUCCESS);
    // The high-water mark reports but does not limit: every write above returned success, though
    // the queue went past 1,000,000 bytes.
    EXPECT_GT(waiting, mark);
    EXPECT_THAT(heard[slow].events, Contains(CONN_EVENT_HIGH_WATER));
    EXPECT_GE(conn_output_queue_total_length(), static_cast<size_t>(waiting));
    EXPECT_EQ(ConnClose(slow, 0), CONN_SUCCESS);
    // A close with 0 drops what waits instead of sending it, so the total over all connections
    // falls to 0 at once.
    EXPECT_EQ(conn_output_queue_total_length(), 0u);
}

TEST_P(Connections, AMessageForNobodyIsNoFailure) {
    const std::vector<CONN_HANDLE*> nobody;
    // An empty vector may give a null pointer here; with a count of 0 that has to be fine.
    EXPECT_EQ(ConnWriteAll(nobody.data(), 0, "x", 1), CONN_SUCCESS);
    const char packet[] = "x";
    EXPECT_EQ(ConnWritePackets(nobody.data(), 0, packet, packet + 1), CONN_SUCCESS);
}

TEST_P(Connections, AMessageThatTheMemoryHasNoRoomForIsRefused) {
    const auto peer = peer_of_server();
    // The text behind the pointer is a single zero byte, so the refusal has to come before
    // anything is read from it. With the largest possible length, adding even one byte for a
    // header would wrap around to a small number.
    EXPECT_EQ(ConnWrite(accepted, "", ULONG_MAX, nullptr), CONN_ERROR_MEMORY);
    // The refused message must leave the connection usable, and no part of itself in the output:
    // the peer reads exactly "x".
    EXPECT_EQ(ConnWrite(accepted, "x", 1, nullptr), CONN_SUCCESS);
    EXPECT_TRUE(poll_until([&] { return peer->read_text() == "x"; }));
}

TEST_P(Connections, OutputThatNobodyTakesIsReportedAndEndsAClose) {
    // The timeout is 0 only while the connection is made, and back at 60 before anything is
    // written. The test thus counts on a connection keeping the value it began with.
    conn_set_max_timeout(0);
    const auto stopped = peer_of_server();
    conn_set_max_timeout(60);
    const std::string data(20'000'000, 'x');
    ASSERT_EQ(ConnWrite(accepted, data.data(), data.size(), nullptr), CONN_SUCCESS);
    // Asks for the check again with each poll until the latest event is the expected one, since a
    // timeout is looked for on request here.
    const auto last_after_check = [&](int expected) {
        return poll_until([&] {
            ConnIoCtl(accepted, PORT_CHECK_EXPIRATION, nullptr, 0);
            return heard[accepted].events.back() == expected;
        });
    };
    EXPECT_TRUE(last_after_check(CONN_EVENT_SEND_TIMEOUT));
    EXPECT_EQ(ConnClose(accepted, 1), CONN_PENDING);
    EXPECT_TRUE(last_after_check(CONN_EVENT_CLOSED));
    // Not the full 20,000,000, because the socket buffers have taken a part whose size depends on
    // the system.
    EXPECT_GT(heard[accepted].given_up, 10'000'000);
    EXPECT_EQ(ConnIsValidConnection(accepted), CONN_ERROR_HANDLE);
}

// Only that tells a slow reader from a dead one.
TEST_P(Connections, OutputThatWaitsKnowsWhenThePeerLastTookSome) {
    conn_set_max_timeout(0);
    const auto peer = peer_of_server();
    conn_set_max_timeout(60);
    int64_t idle = -1;
    react = [&](CONN_EVENT& event) {
        // With this event `size` carries no length but the milliseconds since the peer last took
        // something, which is why it can be compared with the clock below.
        if (event.event == CONN_EVENT_SEND_TIMEOUT) idle = event.size;
    };
    const std::string data(40'000'000, 'x');
    ASSERT_EQ(ConnWrite(accepted, data.data(), data.size(), nullptr), CONN_SUCCESS);
    const auto checked = [&] {
        EXPECT_EQ(ConnIoCtl(accepted, PORT_CHECK_EXPIRATION, nullptr, 0), CONN_SUCCESS);
        return idle;
    };
    EXPECT_TRUE(poll_until([&] { return checked() >= 50; }));
    const int64_t begin = g_clock64();
    // An idle time no longer than the time since `begin` shows that the count started anew. Say it
    // stood at 50 at `begin`: 10 ms later an untouched count would say 60, which is more than 10,
    // while one that restarted after 4 ms says 6.
    EXPECT_TRUE(poll_until([&] { return peer->read(100'000), checked() <= g_clock64() - begin; }));
}

// One connection holds 20,000,000 bytes, another grows by 100,000 at a time, and the limit for
// both is 30,000,000. After a hundred or more writes, as the sockets take some too, the one that
// has waited longest must go, not the one whose write went over the limit.
TEST_P(Connections, WhoHasWaitedLongestFreesTheMemoryOfAll) {
    CONNLIB_LIMITS limits{.output = 30'000'000};
    ASSERT_EQ(ConnIoCtl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits), CONN_SUCCESS);
    const auto sender = peer_of_server();
    CONN_HANDLE* const from = accepted;
    const auto first = peer_of_server();
    CONN_HANDLE* const slowest = accepted;
    const auto second = peer_of_server();
    const std::string message(100'000, 'x');
    react = [&](CONN_EVENT& event) {
        if (event.handle == from) ConnWrite(accepted, message.data(), message.size(), nullptr);
    };
    ASSERT_EQ(ConnWrite(slowest, std::string(20'000'000, 'x').data(), 20'000'000, nullptr), CONN_SUCCESS);
    // Lets the slowest one's wait begin clearly before the other connection gets its first output.
    poll_until([] { return false; }, 5);
    EXPECT_TRUE(poll_until([&] {
        // Written anew in each round, because several bytes may arrive as one input and then cause
        // a single write.
        sender->write("x");
        return heard[slowest].failure.perr != 0;
    }));
    EXPECT_EQ(heard[slowest].failure.perr, CONN_ERROR_TOO_SLOW);
    EXPECT_EQ(heard[accepted].failure.perr, 0);
    EXPECT_LT(conn_output_queue_total_length(), limits.output);
}

// Or the others would get a smaller share for good.
TEST_P(Connections, NobodyIsBehindWhoHasReadAllOrLeft) {
    const std::string much(20'000'000, 'x');
    const auto behind = [] {
        // In some modes a thread of the library changes the count, so it is read under the
        // library's lock.
        const Locked hold(ConnLibInstance()->lock);
        return ConnLibInstance()->behind;
    };
    std::unique_ptr<Peer> peer;
    // The lambdas use `accepted` and `peer` by reference, so they act on the connection of the
    // present round and not on the one that existed when the table was made.
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"reads all", [] {}},
        {"is closed", [&] { ConnClose(accepted, 0); }},
        {"is closed, and reads all", [&] { ConnClose(accepted, 1); }},
        {"leaves", [&] { peer->reset(); }},
    };
    for (const auto& [name, leave] : ways) {
        peer = peer_of_server();
        ASSERT_EQ(ConnWrite(accepted, much.data(), much.size(), nullptr), CONN_SUCCESS);
        // The connection has to be counted as behind first, or the 0 below would prove nothing.
        ASSERT_TRUE(poll_until([&] { return behind() == 1; }));
        leave();
        EXPECT_TRUE(poll_until([&] { return peer->read(1'000'000) == 0 && behind() == 0; })) << name;
    }
}

// A blocking connect returns the error itself and leaves the handle null. An asynchronous one
// succeeds at first, and the error comes to its callback, with the system's reason in `err`.
TEST_P(Connections, FailedConnectsTellWhy) {
    CONN_HANDLE* client = nullptr;
    EXPECT_EQ(connect(Peer::nobody, 0, &client), CONN_ERROR_CONNECT);
    EXPECT_EQ(client, nullptr);
    ASSERT_EQ(connect(Peer::nobody, CONN_ASYNC, &client), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return heard[client].failure.perr != 0; }));
    EXPECT_EQ(heard[client].failure.perr, CONN_ERROR_CONNECT);
    EXPECT_EQ(heard[client].failure.err, ECONNREFUSED);

    const auto full = Peer::listening(0);
    const auto first = Peer::connected(full->port());  // fills the queue: the next one gets no answer
    EXPECT_EQ(connect(full->port(), conn_connect_timeout(100), &client), CONN_ERROR_TIMEOUT);
    ASSERT_EQ(connect(full->port(), CONN_ASYNC | conn_connect_timeout(100), &client), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return heard[client].failure.perr == CONN_ERROR_TIMEOUT; }));
}

TEST_P(Connections, AConnectThatWasInTimeCounts) {
    const auto listener = Peer::listening();
    CONN_HANDLE* client = nullptr;
    // The system finishes the handshake by itself, without an accept(). After the sleep both the
    // 10 ms timeout and the finished connect are due, and the connect has to win.
    ASSERT_EQ(connect(listener->port(), CONN_ASYNC | conn_connect_timeout(10), &client), CONN_SUCCESS);
    usleep(20'000);  // the application looks too late
    EXPECT_TRUE(poll_until([&] { return heard[client].events.size() == 2; }));
    EXPECT_THAT(heard[client].events, ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_CONNECTED));
}

TEST_P(Connections, ABlockingOneWritesAtOnce) {
    const auto listener = Peer::listening();
    CONN_HANDLE* client = nullptr;
    ASSERT_EQ(connect(listener->port(), 0, &client), CONN_SUCCESS);
    const auto peer = listener->accepted();
    EXPECT_EQ(ConnWrite(client, "now", 3, nullptr), CONN_SUCCESS);
    // No poll stands between the write and this read, so the bytes must have left within ConnWrite
    // or shortly after it.
    EXPECT_EQ(peer->read(10), 3u);
    peer->write("answer");
    EXPECT_TRUE(poll_until([&] { return heard[client].input == "answer"; }));
    // A blocking connect raises no CONNECTED, since its return says as much, and output that left
    // at once raises no OUTPUT_EMPTY.
    EXPECT_THAT(heard[client].events, ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_INPUT));
}

TEST_P(Connections, OutliveANetworkThatIsDownForAWhile) {
    const auto listener = Peer::listening();
    for (const int flags : {0, CONN_ASYNC}) {
        CONN_HANDLE* client = nullptr;
        ASSERT_EQ(connect(listener->port(), flags, &client), CONN_SUCCESS);
        // TCP ends a connection whose keep-alive probes go unanswered, so a client that used them
        // could lose its connection to an outage during which nobody wanted to send.
        EXPECT_FALSE(has_keep_alive(number_of(client)));
    }
}

// Firewalls forget a connection on which nothing happens for some minutes. The end of one that a network's
// failure interrupts would reach no quiet client.
TEST_P(Connections, ThoseOfQuietClientsShowSignsOfLifeAndOutliveAnHourWithoutNetwork) {
    const auto peer = peer_of_server();
    const auto option = [&](int name) {
        int value = 0;
        socklen_t size = sizeof value;
        getsockopt(number_of(accepted), IPPROTO_TCP, name, &value, &size);
        return value;
    };
    EXPECT_TRUE(has_keep_alive(number_of(accepted)));
    // Seconds of silence before the first probe: at most two minutes, so that a firewall sees some
    // traffic in time.
    EXPECT_LE(option(TCP_KEEPIDLE), 120);
    // TCP gives up after TCP_KEEPCNT unanswered probes, TCP_KEEPINTVL seconds apart. For example,
    // 30 probes at 120 seconds hold out for 3600 seconds, just the hour asked for.
    EXPECT_GE(option(TCP_KEEPINTVL) * option(TCP_KEEPCNT), 3600);
}

// Each closes the other, though both were found ready by the same wait.
TEST_P(Connections, ACallbackMayCloseAnyConnection) {
    const int port = serve();
    std::vector<std::unique_ptr<Peer>> peers;
    std::vector<CONN_HANDLE*> open;
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_ACCEPTED) open.push_back(event.handle);
        if (event.event != CONN_EVENT_INPUT) return;
        // The list is emptied before the first close, so an event that comes during the loop finds
        // nothing left to close a second time.
        for (CONN_HANDLE* each : std::exchange(open, {})) EXPECT_EQ(ConnClose(each, 0), CONN_SUCCESS);
    };
    for (int i = 0; i < 10; ++i) peers.push_back(Peer::connected(port));
    ASSERT_TRUE(poll_until([&] { return open.size() == peers.size(); }));
    // All ten are written to before the next poll, so that one wait can find several ready. The
    // first callback closes them all, its own included, and the nine other bytes must not be told
    // any more.
    for (const auto& peer : peers) peer->write("x");
    ASSERT_TRUE(poll_until([&] { return open.empty(); }));
    int inputs = 0;
    for (const auto& [handle, told] : heard) inputs += static_cast<int>(told.input.size());
    EXPECT_EQ(inputs, 1);
}

TEST_P(Connections, DatagramsKnowTheirSenderAndSurviveARefusal) {
    const int port = serve(CONN_PROTO_UDP);
    CONN_ADDRESS sender{};
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_INPUT) sender = *event.address;
    };
    CONN_HANDLE *client = nullptr, *refused = nullptr;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_UDP), CONN_SUCCESS);
    ASSERT_EQ(connect(Peer::nobody, CONN_ASYNC, &refused, CONN_PROTO_UDP), CONN_SUCCESS);
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(ConnWrite(refused, "x", 1, nullptr), CONN_SUCCESS);
        // Sets the error back to 0 as it reads it, so each of the three rounds needs a refusal of
        // its own. The writes in between show that a refused datagram does not end the connection.
        ASSERT_TRUE(poll_until([&] { return std::exchange(heard[refused].failure.err, 0) == ECONNREFUSED; }));
    }
    ASSERT_EQ(ConnWrite(client, "ping", 4, nullptr), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return heard[server].input == "ping"; }));
    // A copy, because `react` overwrites `sender` with every input, also with the client's "pong".
    const CONN_ADDRESS back = sender;
    ASSERT_EQ(ConnWrite(server, "pong", 4, &back), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return heard[client].input == "pong"; }));
}

// For CONN_PROTO_FD the library just says that there is something to read, and the callback reads
// it. One byte is taken per event, so "ab" must cause two of them: what is left has to be reported
// again.
TEST_P(Connections, ADescriptorOfTheApplicationStaysItsOwn) {
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
    react = [&](CONN_EVENT& event) {
        char byte;
        if (event.event != CONN_EVENT_INPUT) return;
        EXPECT_EQ(read(ends[0], &byte, 1), 1);
    };
    const CONN_CREATE how = info(0, CONN_PROTO_FD);
    CONN_HANDLE* wrapped = nullptr;
    ASSERT_EQ(ConnCreateConnection(&how, on_event, ends[0], 1, 0, &wrapped), CONN_SUCCESS);
    ASSERT_EQ(write(ends[1], "ab", 2), 2);
    ASSERT_TRUE(poll_until([&] { return heard[wrapped].events.size() >= 3; }));
    EXPECT_THAT(heard[wrapped].events, ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_INPUT, CONN_EVENT_INPUT));
    // Gives the descriptor back: the handle becomes invalid, but nothing is closed. A pipe without
    // a reader would refuse the write below.
    EXPECT_EQ(ConnIoCtl(wrapped, PORT_UNREGISTER, nullptr, 0), CONN_SUCCESS);
    EXPECT_EQ(ConnIsValidConnection(wrapped), CONN_ERROR_HANDLE);
    EXPECT_EQ(write(ends[1], "c", 1), 1);  // both ends are still open
    close(ends[0]);
    close(ends[1]);
}

// As standard input often is one.
TEST_P(Connections, AFileOfTheApplicationIsReadToItsEnd) {
    FILE* const file = tmpfile();
    ASSERT_EQ(write(fileno(file), "ab", 2), 2);
    // The write has moved the file's position to 2; without going back to 0 the first read would
    // find the end.
    rewind(file);
    std::string text;
    bool at_end = false;
    react = [&](CONN_EVENT& event) {
        char byte;
        if (event.event != CONN_EVENT_INPUT) return;
        // A file counts as readable even at its end, where read() returns 0. So the third event,
        // after "a" and "b", is the one that tells the end, and the close there stops further
        // ones.
        at_end = read(fileno(file), &byte, 1) == 0;
        at_end ? void(ConnClose(event.handle, 0)) : text.push_back(byte);
    };
    const CONN_CREATE how = info(0, CONN_PROTO_FD);
    CONN_HANDLE* wrapped = nullptr;
    ASSERT_EQ(ConnCreateConnection(&how, on_event, fileno(file), 1, 0, &wrapped), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return at_end; }));
    EXPECT_EQ(text, "ab");
    fclose(file);
}

TEST_P(Connections, ASocketHandedOverWithItsProtocolIsReadAndWritten) {
    for (const auto& [protocol, type] :
         {std::pair(CONN_PROTO_TCP, SOCK_STREAM), std::pair(CONN_PROTO_UDP, SOCK_DGRAM)}) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, type, 0, ends), 0);
        const Peer peer(ends[1]);
        const CONN_CREATE how = info(0, protocol);
        CONN_HANDLE* ours = nullptr;
        ASSERT_EQ(ConnCreateConnection(&how, on_event, ends[0], 1, 0, &ours), CONN_SUCCESS);
        peer.write("ping");
        ASSERT_TRUE(poll_until([&] { return heard[ours].input == "ping"; }));
        ASSERT_EQ(ConnWrite(ours, "pong", 4, nullptr), CONN_SUCCESS);
        std::string answer;
        // Collects the text over several polls, since the answer need not be there after the
        // first, nor come in one piece.
        EXPECT_TRUE(poll_until([&] { return (answer += peer.read_text()) == "pong"; }));
        ConnClose(ours, 0);
        // A datagram socket does not tell its peer of a close, so the end is looked for with the
        // stream alone.
        EXPECT_TRUE(type == SOCK_DGRAM || poll_until([&] { return peer.at_end(); }));
        // The next pair may get the same handle, whose old input would spoil the comparison.
        heard.clear();
    }
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const CONN_CREATE how = info();
    CONN_HANDLE* none = nullptr;
    // A pipe is not a socket, so the default protocol has to refuse it. That close() succeeds on
    // both ends afterwards shows that the refusal left them open.
    EXPECT_EQ(ConnCreateConnection(&how, on_event, ends[0], 1, 0, &none), CONN_ERROR_CONNECT);
    for (int end : ends) EXPECT_EQ(close(end), 0);
}

// So many more descriptors can be opened while it lives.
class FewDescriptors {
public:
    explicit FewDescriptors(int count) {
        getrlimit(RLIMIT_NOFILE, &before_);
        // dup() returns the lowest free number, and the limit is one above the highest number
        // allowed. With 12 free and a count of 10 the limit becomes 22, which leaves 12 to 21,
        // provided that none of those is in use.
        const int next = dup(0);
        close(next);
        // The hard limit stays as it was, since an ordinary process could not raise it again in
        // the destructor.
        const rlimit tight{static_cast<rlim_t>(next + count), before_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &tight);
    }
    ~FewDescriptors() { setrlimit(RLIMIT_NOFILE, &before_); }

private:
    rlimit before_{};
};

// The server waits a little, and does nothing meanwhile; then everybody gets in, and perhaps a stranger who
// tries this port.
TEST_P(Connections, WithoutDescriptorsAServerWaits) {
    const int port = serve();
    // Made before the limit is lowered, as they could get no descriptor afterwards. The system
    // completes their connects while the server cannot accept them.
    const Peer peers[] = {Peer(socket(AF_INET, SOCK_STREAM, 0)), Peer(socket(AF_INET, SOCK_STREAM, 0))};
    const size_t before = heard.size();
    {
        const FewDescriptors none(0);
        for (const Peer& peer : peers) peer.connect_to(port);
        int polls = 0;
        for (const int64_t end = g_clock64() + 300; g_clock64() < end; ++polls)
            ConnPoll(CONN_POLL_ALL, 50, nullptr);
        // Polls of 50 ms fit six times into 300 ms. A listener that stays ready but cannot accept
        // would end each wait at once, and the count would run far past 30.
        EXPECT_LT(polls, 30);
        EXPECT_EQ(heard.size(), before);
    }
    EXPECT_TRUE(poll_until([&] { return heard.size() >= before + 2; }));
}

// It can't watch a descriptor beyond its sets.
TEST_P(Connections, WhoIsTooManyForSelectIsLeftAtOnce) {
    if (GetParam().provider != CONN_PROVIDER_SELECT) return;
    const int port = serve();
    std::vector<std::unique_ptr<Peer>> others;
    // Uses up the low numbers until one reaches FD_SETSIZE, so that the socket accepted next gets
    // a number that select() has no bit for. Clearing the list frees them for `later`.
    do others.push_back(std::make_unique<Peer>(dup(0)));
    while (others.back()->fd() < FD_SETSIZE);
    const auto late = Peer::connected(port);
    EXPECT_TRUE(poll_until([&] { return late->at_end(); }));
    others.clear();
    const auto later = Peer::connected(port);
    EXPECT_TRUE(poll_until([&] { return accepted != nullptr; }));
}

// With ten descriptors to be kept spare and just ten left, every newcomer goes below the reserve,
// and someone who has sent no message must go. First that is `silent`, whose keep-alive does not
// count as a message; later, when the others have all spoken, it is `last` itself.
TEST_P(Connections, TheOldestSilentClientGivesWayToANewOne) {
    if (GetParam().mode == CONN_NETWORK_THREAD) return;  // where the application closes it too late
    constexpr int spare = 10;
    CONNLIB_LIMITS limits{.spare_files = spare, .silent_give_way = true};
    ConnControl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits);
    const int port = serve(CONN_PROTO_ADDP);
    size_t messages = 0;
    std::vector<int> errors;
    react = [&](CONN_EVENT& event) {
        messages += event.event == CONN_EVENT_REQUEST;
        if (event.event != CONN_EVENT_EXCEPTION) return;
        errors.push_back(static_cast<const PORT_ERROR_INFO*>(event.data)->err);
        ConnClose(event.handle, 0);
    };
    // The lengths are given because the strings contain zeros, at which a plain constructor would
    // stop.
    const std::string message("\0\0\0\1x", 5), keep_alive("p2P\0\0\1", 6);
    const Peer late(socket(AF_INET, SOCK_STREAM, 0)), last(socket(AF_INET, SOCK_STREAM, 0));
    const auto speaker = Peer::connected(port), unread = Peer::connected(port),
               silent = Peer::connected(port);
    speaker->write(message);
    silent->write(keep_alive);
    ASSERT_TRUE(poll_until([&] { return messages == 1 && !silent->read_text().empty(); }));

    const FewDescriptors left(spare);
    late.connect_to(port);
    // `unread` came before `silent` and is older, but its message already waits in the socket. It
    // has to be spared although the application has not heard from it yet.
    unread->write(message);
    silent->write(keep_alive.substr(0, 3));  // gets no answer
    ASSERT_TRUE(poll_until([&] { return silent->at_end(); }));
    late.write(message);
    // One message each from `speaker`, `unread` and `late`: these three are still served.
    ASSERT_TRUE(poll_until([&] { return messages == 3; }));
    last.connect_to(port);
    ASSERT_TRUE(poll_until([&] { return last.at_end(); }));
    // One entry for two who had to go: `silent` was told to the application as an exception,
    // `last` was turned away without one.
    EXPECT_THAT(errors, ElementsAre(EMFILE));
}

TEST_P(Connections, ClientsWithoutAMessageLeaveTimeToOthers) {
    if (GetParam().mode == CONN_NETWORK_THREAD) return;  // whose passes can't be told apart
    CONNLIB_LIMITS limits{.silent_give_way = true};
    ConnControl(nullptr, CONNLIB_SET_LIMITS, &limits, sizeof limits);
    const int port = serve(CONN_PROTO_ADDP);
    size_t clients = 0, messages = 0;
    react = [&](CONN_EVENT& event) {
        clients += event.event == CONN_EVENT_ACCEPTED;
        if (event.event != CONN_EVENT_REQUEST) return;
        ++messages;
        // Makes each message costly, so that one from a stranger is enough to use up what a pass
        // grants to those who had not spoken before.
        usleep(6000);
    };
    const std::string message("\0\0\0\1x", 5);
    const auto member = Peer::connected(port);
    member->write(message);
    ASSERT_TRUE(poll_until([&] { return messages == 1; }));
    const std::unique_ptr<Peer> strangers[] = {Peer::connected(port), Peer::connected(port),
                                               Peer::connected(port)};
    ASSERT_TRUE(poll_until([&] { return clients == 4; }));

    for (const auto& stranger : strangers) stranger->write(message);
    member->write(message);
    ConnPoll(CONN_POLL_ALL, 1000, nullptr);
    // One from the beginning, then the member's and one stranger's in a single poll. The two other
    // strangers wait for later passes, which bring the sum to 5.
    EXPECT_EQ(messages, 3) << "not the member's and one of theirs";
    EXPECT_TRUE(poll_until([&] { return messages == 5; }));
}

TEST_P(Connections, AllHasLeftWhenTheApplicationHearsSo) {
    const auto peer = peer_of_server();
    int told_early = 0;
    react = [&](CONN_EVENT& event) {
        int left = 0;
        ConnIoCtl(event.handle, PORT_GET_OUTPUT_SIZE, &left, sizeof left);
        // Counts each OUTPUT_EMPTY that comes while the connection still holds output.
        told_early += event.event == CONN_EVENT_OUTPUT_EMPTY && left;
    };
    ConnWrite(accepted, "x", 1, nullptr);
    // There the event waits for the next poll.
    for (Patience patience(30'000); GetParam().mode == CONN_NETWORK_THREAD && !peer->read(1); ConnSleep(1))
        ASSERT_FALSE(patience.is_over());
    const std::string more_than_fits(20'000'000, 'x');
    // Where a network thread sends, the event for "x" may still wait for a poll when this output
    // is queued. By then it is no longer true, and must not be told. The peer does not read any of
    // this, so the queue cannot empty during the five polls.
    ConnWrite(accepted, more_than_fits.data(), more_than_fits.size(), nullptr);
    for (int i = 0; i < 5; ++i) ConnPoll(CONN_POLL_ALL, 1, nullptr);
    EXPECT_EQ(told_early, 0);
}

TEST_P(Connections, ABusyPortIsTakenOnceItIsFree) {
    conn_set_rebind_timeout(1);
    const auto occupant = Peer::listening_apart();
    // The temporary peer is gone at the end of this line, so its port is free again when the
    // second server is made.
    const int quickly_taken = Peer::listening_apart()->port();
    std::unique_ptr<Peer> quicker;
    // Takes the second port at the last moment, when a server is about to listen on it. The first
    // port is busy from the start, so the loop covers a port that is found taken and one that is
    // lost on the way.
    before_listen = [&] { quicker = Peer::listening_apart(); };
    const CONN_CREATE how = info();
    CONN_ADDRESS at;
    std::vector<CONN_HANDLE*> servers;
    for (const int port : {occupant->port(), quickly_taken}) {
        ConnInitPortAddress(&at, port);
        // Succeeds although the port is taken: the server goes on trying, and until then just the
        // last failure tells the reason.
        ASSERT_EQ(ConnCreateServer(&how, on_event, &at, 0, &server), CONN_SUCCESS);
        EXPECT_EQ(ConnLastFailure().reason, "another program has it");
        servers.push_back(server);
    }
    // Makes sure that the hook got this very port; otherwise the second server would have met no
    // obstacle.
    ASSERT_EQ(quicker->port(), quickly_taken);
    occupant->leave();
    quicker->leave();
    EXPECT_TRUE(poll_until([&] {
        return std::all_of(servers.begin(), servers.end(), [](CONN_HANDLE* each) {
            int state = 0;
            ConnIoCtl(each, PORT_GET_STATE, &state, sizeof state);
            return state == PORT_STATE_LISTEN;
        });
    }));
    Peer::connected(quickly_taken);
    conn_set_rebind_timeout(0);
    // `at` still holds the second port, where a server listens by now. With a rebind timeout of 0
    // there is no waiting, and the call fails at once.
    ASSERT_EQ(ConnCreateServer(&how, on_event, &at, 0, &accepted), CONN_ERROR_LISTEN);
    conn_set_rebind_timeout(10);
}

TEST_P(Connections, TimersOfAConnectionEndWithIt) {
    const auto peer = peer_of_server();
    std::vector<std::pair<CONN_HANDLE*, int>> expired;
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_TIMER) return;
        expired.emplace_back(event.handle, event.id);
        // Closes the connection at its first timer, 50 ms before `late` is due. That one must
        // never be told.
        if (event.handle == accepted) ConnClose(accepted, 0);  // the other one may be due by now
    };
    CONN_HTIMER *first = nullptr, *late = nullptr, *last = nullptr;
    ASSERT_EQ(ConnCreateConnectionTimer(accepted, 10, 0, &first), CONN_SUCCESS);
    ASSERT_EQ(ConnCreateConnectionTimer(accepted, 60, 0, &late), CONN_SUCCESS);
    CONN_HANDLE* const before = accepted;
    ASSERT_TRUE(poll_until([&] { return !expired.empty(); }));
    // The new connection gets the same handle, as the next line relies on. A timer left over from
    // the old one would now be told as if it belonged to this one.
    const auto next = peer_of_server();  // in the same place
    EXPECT_EQ(ConnIsValidConnection(before), CONN_SUCCESS);
    const CONN_CREATE how = info();
    // Made after `late` and just as long, so when this one expires, `late` would have been due as
    // well. Two entries in the list then prove that it ended with its connection.
    ASSERT_EQ(ConnCreateTimer(&how, on_event, 60, &last), CONN_SUCCESS);
    const auto id = [](CONN_HTIMER* timer) { return static_cast<int>(reinterpret_cast<intptr_t>(timer)); };
    const int last_id = id(last);
    ASSERT_TRUE(poll_until([&] { return expired.back().second == last_id; }));
    EXPECT_EQ(expired.size(), 2u);
    EXPECT_EQ(expired[0], std::pair(before, id(first)));
}

TEST_P(Connections, ACallbackMayEndTheLibrary) {
    const auto peer = peer_of_server();
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_INPUT) return;
        EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
    };
    peer->write("x");
    // The poll that runs the callback must come back after the library has ended beneath it, and
    // later polls answer CONN_ERROR_INIT.
    EXPECT_FALSE(poll_until([] { return false; }));
    EXPECT_EQ(ConnPoll(CONN_POLL_ALL, 0, nullptr), CONN_ERROR_INIT);
    // Starts the library again for TearDown, which expects to end a running one.
    SetUp();
}

TEST_P(Connections, PollingOneWaitsForItAlone) {
    const auto peer = peer_of_server(), other = peer_of_server();
    CONN_HANDLE* const second = accepted;
    peer->write("x");
    // Input waits for the first connection, but a poll for the second must neither deliver it nor
    // count it as success: the 30 ms pass.
    EXPECT_EQ(ConnPollConnection(second, CONN_POLL_CONNECTION, 30, nullptr), CONN_TIME_PASSED);
    other->write("y");
    EXPECT_EQ(ConnPollConnection(second, CONN_POLL_CONNECTION, 1000, nullptr), CONN_SUCCESS);
    EXPECT_EQ(heard[second].input, "y");
    EXPECT_EQ(ConnPollConnection(nullptr, CONN_POLL_CONNECTION, 0, nullptr), CONN_ERROR_HANDLE);
}

// In a process of its own, since nothing turns IPv6 off again.
TEST(Ipv6, LeavesIpv4AddressesWithinReach) {
    // Returns the first result that is not 0. One socket is made before IPv6 is turned on and used
    // after it, so addresses of the new kind must still suit an old IPv4 socket.
    const auto connect_both_ways = [] {
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        CONN_CREATE info{};
        info.protoid = CONN_PROTO_UDP;
        CONN_ADDRESS any, text, bytes, own_text, own_bytes, own_port, mapped;
        CONN_HANDLE *older = nullptr, *server = nullptr, *client = nullptr;
        int port = 0;
        ConnInitPortAddress(&any, 0);
        ConnCreateServer(&info, ConnDefaultEventProc, &any, 0, &older);
        sockaddr_in6 mapped_address{};
        mapped_address.sin6_family = AF_INET6;
        inet_pton(AF_INET6, "::ffff:127.0.0.1", &mapped_address.sin6_addr);
        ConnInitSocketAddress(&mapped, &mapped_address, sizeof mapped_address);
        // An IPv4 address in IPv6 form, as local and remote address, while IPv6 is still off.
        if (const int result = ConnConnectEx(&info, ConnDefaultEventProc, &mapped, &mapped, &client))
            return result;
        conn_enable_ipv6();
        info.protoid = CONN_PROTO_TCP;
        ConnCreateServer(&info, ConnDefaultEventProc, &any, 100, &server);
        ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
        ConnInitHostPortAddress(&text, "127.0.0.1", port);
        const sockaddr_in address = Peer::address(port);
        ConnInitSocketAddress(&bytes, &address, sizeof address);
        ConnInitHostPortAddress(&own_text, "127.0.0.1", 0);
        const sockaddr_in own_address = Peer::address(0);
        ConnInitSocketAddress(&own_bytes, &own_address, sizeof own_address);
        ConnInitPortAddress(&own_port, 0);
        for (const CONN_ADDRESS* to : {&text, &bytes}) {
            // Four ways to name the own address, the first being none, with two forms of the
            // remote one: eight blocking connects.
            const CONN_ADDRESS* const own[] = {nullptr, &own_text, &own_bytes, &own_port};
            for (const CONN_ADDRESS* from : own)
                if (const int result = ConnConnectEx(&info, ConnDefaultEventProc, to, from, &client))
                    return result;
            if (const int result = ConnWrite(older, "a datagram", 10, to)) return result;
        }
        ConnCleanup(nullptr);

        // Set between the end of the library and its new start, so that the new start finds it.
        // The connect is asynchronous because nobody here listens as a proxy: it just has to
        // begin.
        setenv("VTRX_CONN_USE_PROXY", "address=127.0.0.1;port=1080", 1);
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        info.flags = CONN_ASYNC;
        return ConnConnect(&info, ConnDefaultEventProc, &text, &client);
    };
    // Turned into 0 or 1, since a process passes on only the low 8 bits of its exit code, and an
    // error such as 256 would look like success.
    EXPECT_EXIT(_exit(connect_both_ways() != 0), testing::ExitedWithCode(0), "");
}

TEST(Ipv6, ServersOfANameWithBothKindsOfAddressHearIpv4) {
    const auto hears_ipv4 = [](const char* transport, const char* host) {
        XKVList* const properties = XKVListCreate();
        conn_cfg_parse_properties(transport, XKVListCreateList(properties, "transport"));
        CONN_CREATE info{};
        info.protoid = CONN_PROTO_TCP;
        info.proto_params = properties;
        CONN_ADDRESS at;
        host ? ConnInitHostPortAddress(&at, host, 0) : ConnInitPortAddress(&at, 0);
        CONN_HANDLE* server = nullptr;  // stays so for an IPv6 address when the machine has none
        ConnCreateServer(&info, ConnDefaultEventProc, &at, 5, &server);
        XKVListFree(properties);
        // Starts as zeros, so if there is no server, and getsockname() fails, the address does not
        // count as a mapped one.
        sockaddr_in6 bound{};
        socklen_t size = sizeof bound;
        getsockname(number_of(server), reinterpret_cast<sockaddr*>(&bound), &size);
        return IN6_IS_ADDR_V4MAPPED(&bound.sin6_addr) != 0;
    };
    const auto listen_everywhere = [&] {
        conn_enable_ipv6();
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        EXPECT_TRUE(hears_ipv4("", "both.test"));
        EXPECT_TRUE(hears_ipv4("address=both.test", nullptr));
        // With IPv6 named first the server takes that address, be it given as the host or within
        // the transport's properties; without an order, as above, it takes the IPv4 one.
        EXPECT_FALSE(hears_ipv4("ip-version=6,4", "both.test"));
        EXPECT_FALSE(hears_ipv4("ip-version=6,4;address=both.test", nullptr));
        // Failed expectations in the child are unknown to the parent, so the exit code carries
        // them over.
        _exit(testing::Test::HasFailure());
    };
    EXPECT_EXIT(listen_everywhere(), testing::ExitedWithCode(0), "");
}

// As a daemon may run, whose prints would go to a peer otherwise.
TEST(StandardStreams, AreNoConnectionsEvenWhenTheyAreClosed) {
    // Static, so that the callback, which must be a plain function pointer, can reach it without a
    // capture.
    static int lowest;
    const auto lowest_handle = [] {
        // The system gives out the lowest free number, so the next descriptors opened would be 0,
        // 1 and 2, and anything printed would go into a connection.
        for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(fd);
        lowest = INT_MAX;
        ConnStartup(CONN_PROVIDER_SELECT, CONN_SINGLE_THREADED, nullptr);
        const auto on_event = [](CONN_EVENT* event) {
            lowest = std::min(lowest, static_cast<int>(reinterpret_cast<intptr_t>(event->handle)));
            return 0;
        };
        for (const int protocol : {CONN_PROTO_TCP, CONN_PROTO_UDP}) {
            CONN_CREATE info{};
            info.protoid = protocol;
            CONN_ADDRESS address;
            CONN_HANDLE *server = nullptr, *client = nullptr;
            int port = 0;
            ConnInitPortAddress(&address, 0);
            ConnCreateServer(&info, on_event, &address, 0, &server);
            ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
            ConnInitHostPortAddress(&address, "127.0.0.1", port);
            if (ConnConnect(&info, on_event, &address, &client) != CONN_SUCCESS) return -1;
            // Lets the server accept, so that the handle of the accepted connection is compared
            // too.
            ConnPoll(CONN_POLL_ALL, 100, nullptr);
        }
        return lowest;
    };
    // The lowest handle seen must be above 2. A failed connect returns -1 and fails the same
    // check.
    EXPECT_EXIT(_exit(lowest_handle() > STDERR_FILENO ? 0 : 1), testing::ExitedWithCode(0), "");
}

}  // namespace
