/*
 * Plays the client and the pair against StandInHub, a hub in this same process. The client lives
 * on the test's own thread and moves on only while that thread opens or polls, so the hub's half
 * of a handshake runs in a std::async thread beside it. The callbacks note what they get in
 * `heard`, which the tests then compare with the exact order of types. Each fixture clears that
 * list and starts the connection library before a test, and ends the library after it.
 */
#include "peers/hub_client.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <future>
#include <stdexcept>
#include <vector>

#include "connection/handles.h"
#include "connection/testing/application.h"
#include "connection/testing/keep_alive.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"
#include "peers/testing.h"

namespace {

std::vector<int> heard;  // the types of the forms that came
int protocol_version;

// A form is valid only during the callback, so just numbers are copied out of it.
void hear(_TQVMessage* form) {
    heard.push_back(form->msgType);
    // The version is 0 for whatever isn't a 102 with an integer key, so a later 301 doesn't
    // overwrite what the 102 told.
    if (const int version = qvGetProtocolVersion(form)) protocol_version = version;
}

QVMessageOwner message_of_type(int type) {
    QVMessageOwner form(qvAllocMessage());
    form->msgType = type;
    return form;
}

class HubClient : public testing::Test {
protected:
    HubClient() {
        heard.clear();
        logged_events.clear();
        comlib_set_print_func(nullptr, nullptr);
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
    }
    // Runs after the locals of the test body are gone: a QVServerPair there is given up while the
    // library still runs.
    ~HubClient() override { ConnCleanup(nullptr); }
};

TEST_F(HubClient, RegistersAndExchangesMessages) {
    StandInHub hub;
    // qvOpenServer blocks this thread until the hub has confirmed, so the hub has to answer from
    // another one.
    auto admission = std::async([&] { return hub.admit(); });
    const int handle = qvOpenServer("localhost", hub.port(), hear, QV_OPENMODE_SYNC);
    ASSERT_NE(handle, -1);
    EXPECT_TRUE(has_keep_alive(handle));
    EXPECT_TRUE(admission.get());
    EXPECT_EQ(protocol_version, 0x10000);

    hub.write(pack_hub_message(message_of_type(301).get()));
    // These bytes don't unpack to a message. They are passed over and the connection survives,
    // since 302 still comes after them.
    hub.write("no message at all");
    hub.write(pack_hub_message(message_of_type(302).get()));
    EXPECT_TRUE(poll_until([] { return heard.size() == 3; }));
    EXPECT_EQ(heard, (std::vector{102, 301, 302}));

    const QVMessageOwner last = message_of_type(303);
    EXPECT_EQ(qvSendMessage(handle, last.get()), 0);
    EXPECT_EQ(qvCloseServer(handle), 0);
    // The handle is spent as soon as it is closed, although the 303 sent before still waits and
    // leaves only with the poll below.
    EXPECT_EQ(qvSendMessage(handle, last.get()), -1);
    EXPECT_EQ(qvCloseServer(handle), -1);
    ConnPoll(CONN_POLL_ALL, 0, nullptr);
    EXPECT_EQ(hub.read(), pack_hub_message(last.get())) << "a close delivers what was sent";
}

TEST_F(HubClient, TakesNumbersAmongTransportParameters) {
    const XKVListOwner parameters(XKVListCreate());
    // The parameter goes in as the integer 1 and must come out as the text "1", since connection
    // properties are read as strings.
    XKVListAddInt(XKVListCreateList(parameters.get(), "transport"), "tls", 1);
    const KVListOwner server(TKVListCreate());
    add_transport(server.get(), parameters.get());
    EXPECT_STREQ(TKVListGetStringValue(TKVListGetListValue(server.get(), "transport"), "tls"), "1");
}

TEST_F(HubClient, TellsATakenPortFromAFreeOne) {
    StandInHub backup;
    // Accepts and closes at once, as a hub in backup mode does. The open must still give a handle,
    // because somebody held the port.
    auto refusal = std::async([&] {
        backup.accept();
        backup.drop();
    });
    const int handle = qvOpenServer("localhost", backup.port(), hear, QV_OPENMODE_SYNC);
    EXPECT_NE(handle, -1);
    EXPECT_EQ(qvCloseServer(handle), 0);
    refusal.get();

    int free_port;
    {
        // Takes a port and gives it up at the end of the block, which leaves a number where nobody
        // listens.
        StandInHub gone;
        free_port = gone.port();
    }
    EXPECT_EQ(qvOpenServer("localhost", free_port, hear, QV_OPENMODE_SYNC), -1);
    EXPECT_TRUE(heard.empty());
}

TEST_F(HubClient, ACallbackMayCloseItsConnection) {
    StandInHub hub;
    auto admission = std::async([&] {
        hub.admit();
        hub.write(pack_hub_message(message_of_type(301).get()));
    });
    // Closes during the 102, while qvOpenServer is still waiting. The open then gives -1, and the
    // 301 behind the 102 is never heard. The lambda captures nothing, as it must turn into a plain
    // function pointer.
    const auto hang_up = [](_TQVMessage* form) {
        hear(form);
        qvCloseServer(static_cast<int>(form->hqvServer));
    };
    EXPECT_EQ(qvOpenServer("localhost", hub.port(), hang_up, QV_OPENMODE_SYNC), -1);
    admission.get();
    EXPECT_EQ(heard, std::vector{102});
}

TEST_F(HubClient, ACallbackThatThrowsMissesNothing) {
    StandInHub hub;
    auto admission = std::async([&] { return hub.admit(); });
    const auto refuse = [](_TQVMessage* form) {
        hear(form);
        if (form->msgType == 301) throw std::invalid_argument("stoi");
    };
    const int handle = qvOpenServer("localhost", hub.port(), refuse, QV_OPENMODE_SYNC);
    ASSERT_TRUE(admission.get());
    for (const int type : {301, 302}) hub.write(pack_hub_message(message_of_type(type).get()));
    // The condition is never true, so the wait can end early only by the exception, which comes
    // out of the poll on this thread. The 301 that caused it isn't delivered again, and 302 isn't
    // lost.
    EXPECT_THROW(poll_until([] { return false; }), std::invalid_argument);
    EXPECT_TRUE(poll_until([] { return heard.size() == 3; }));
    EXPECT_EQ(heard, (std::vector{102, 301, 302}));
    qvCloseServer(handle);
}

// The hub's question waits unread behind the messages.
TEST_F(HubClient, ShowsThatItLivesWhileItWorksLong) {
    // Static, because a callback without captures can't reach the locals of the test.
    static StandInHub* hub;
    static bool is_heard;
    is_heard = false;
    StandInHub here;
    hub = &here;
    const auto work = [](_TQVMessage* form) {
        hear(form);
        // The second form is the first 301. The question is asked only now, so it lies behind the
        // messages that have already arrived.
        if (heard.size() == 2) hub->ask_for_life();
        // Works 10 ms on each message until the hub has got an answer. With 300 messages that
        // makes about 3 seconds at most.
        if (heard.size() >= 2 && !is_heard) usleep(10'000);
        is_heard |= hub->unread() > 0;
        // Throws early in the batch, so the answer and the remaining messages must also survive an
        // exception.
        if (heard.size() == 2) throw std::invalid_argument("stoi");
    };
    auto admission = std::async([&] { return here.admit(); });
    const int handle = qvOpenServer("localhost", here.port(), work, QV_OPENMODE_SYNC);
    ASSERT_TRUE(admission.get());
    const std::string message = pack_hub_message(message_of_type(301).get());
    constexpr int count = 300;
    for (int i = 0; i < count; i++) here.write(message);
    // Each packet travels with 4 bytes in front of it, so 300 messages fill 300 * (4 + size)
    // bytes.
    const int size = count * static_cast<int>(4 + message.size());
    // Waits for all the bytes without polling, since a poll would begin to deliver them before the
    // batch is complete.
    for (Patience patience(30'000); conn_arrived(handle).unread < size && !patience.is_over();) usleep(1000);
    EXPECT_THROW(poll_until([] { return false; }), std::invalid_argument);
    // The throw comes at the second form, yet all 301 forms, the 102 and the 300 messages, must be
    // heard by the time it gets here.
    EXPECT_EQ(heard.size(), 1 + count);
    EXPECT_TRUE(is_heard);
    qvCloseServer(handle);
}

// The same as HubClient, but once for each start mode of the library, since delivery after a close
// must not depend on it.
class HubClientModes : public testing::TestWithParam<ConnStartMode> {
protected:
    HubClientModes() {
        heard.clear();
        ConnStartup(CONN_PROVIDER_DEFAULT, GetParam(), nullptr);
    }
    ~HubClientModes() override { ConnCleanup(nullptr); }
};
INSTANTIATE_TEST_SUITE_P(Modes, HubClientModes, every_mode, mode_name);

TEST_P(HubClientModes, AClosedClientHearsNothingOfWhatWaited) {
    StandInHub hub;
    auto admission = std::async([&] { return hub.admit(); });
    const int handle = qvOpenServer("localhost", hub.port(), hear, QV_OPENMODE_SYNC);
    ASSERT_TRUE(admission.get());
    hub.write(pack_hub_message(message_of_type(301).get()));
    // Only looks: the 301 has then arrived and waits, but the callback hasn't got it. So the close
    // below meets a message that is really pending.
    constexpr int look = CONN_POLL_CONNECTION | CONN_POLL_LOOK;
    ASSERT_EQ(ConnPollConnection(quorvane::handle_of(handle), look, 30'000, nullptr), CONN_SUCCESS);

    const QVMessageOwner last = message_of_type(303);
    EXPECT_EQ(qvSendMessage(handle, last.get()), 0);
    EXPECT_EQ(qvCloseServer(handle), 0);
    hub.write(pack_hub_message(message_of_type(302).get()));
    EXPECT_TRUE(poll_until([&] { return hub.unread() > 0; }));
    EXPECT_EQ(hub.read(), pack_hub_message(last.get()));
    // The close is finished by polling, and only then does the handle become invalid.
    EXPECT_TRUE(
        poll_until([&] { return ConnIsValidConnection(quorvane::handle_of(handle)) == CONN_ERROR_HANDLE; }));
    // A few more polls give a late delivery its chance. Neither the waiting 301 nor the 302
    // written after the close may show up.
    for (int i = 0; i < 3; ++i) ConnPoll(CONN_POLL_ALL, 2, nullptr);
    EXPECT_EQ(heard, std::vector{102});
}

class HubPair : public HubClient {
protected:
    struct Consumer : TQVBaseConsumer {
        // A sum over all calls. A vain try to connect adds 0, so it doesn't disturb the count.
        size_t lost = 0;
        void OnMessage(_TQVMessage* form) override { hear(form); }
        void OnLoss(size_t unsent) override { lost += unsent; }
    };
    static KVListOwner servers(int primary, int backup) {
        return KVListOwner(TKVListFromString(
            ("(\"primary\"=(\"host\"=\"127.0.0.1\",\"port\"=" + std::to_string(primary) +
             "),\"backup\"=(\"host\"=\"127.0.0.1\",\"port\"=" + std::to_string(backup) + "))")
                .c_str()));
    }
    // Plays the hub until the pair is registered there.
    static bool registers(QVServerPair& pair, StandInHub& hub) {
        auto admission = std::async([&] { return hub.admit(); });
        // The polling comes first, because the pair registers only while this thread polls; get()
        // before it would block both sides. If the polling fails, the future's destructor still
        // waits for the hub's thread.
        return poll_until([&] { return pair.is_registered(); }) && admission.get();
    }
    // A member of the fixture, so it outlives the pairs in the test bodies, whose destructor may
    // still call OnLoss().
    Consumer consumer;
};

TEST_F(HubPair, GoesToTheOtherHubAtOnceAndTriesBothAgainLater) {
    auto first = std::make_unique<StandInHub>();
    auto second = std::make_unique<StandInHub>();
    const int first_port = first->port();
    QVServerPair pair(servers(first_port, second->port()).get(), &consumer, 20);
    const QVMessageOwner form = message_of_type(301);
    EXPECT_EQ(pair.send(form.get()), -1) << "nobody is connected yet";
    ASSERT_TRUE(registers(pair, *first));

    first.reset();
    ASSERT_TRUE(poll_until([&] { return !pair.is_registered(); }));
    ASSERT_TRUE(registers(pair, *second));
    EXPECT_EQ(pair.send(form.get()), 0);
    // send() only queues. The bytes leave during the polls that follow.
    EXPECT_GT(pair.unsent(), 0u);
    EXPECT_TRUE(poll_until([&] { return pair.unsent() == 0; }));
    EXPECT_EQ(second->read(), pack_hub_message(form.get()));

    second.reset();
    ASSERT_TRUE(poll_until([&] { return !pair.is_registered(); }));
    // With a pause of 20 ms between tries, 50 ms leave room for more than one vain round before a
    // hub returns on the first port.
    poll_until([] { return false; }, 50);  // both fail, more than once
    first = std::make_unique<StandInHub>(first_port);
    EXPECT_TRUE(registers(pair, *first));
    EXPECT_EQ(heard, (std::vector{102, 102, 102}));
}

TEST_F(HubPair, PassesOverAHubInBackupMode) {
    StandInHub backup, primary;
    auto refusal = std::async([&] {
        backup.accept();
        backup.drop();
    });
    // The hub that refuses stands in the place of the primary and the willing one in that of the
    // backup, so the pair has to move on.
    QVServerPair pair(servers(backup.port(), primary.port()).get(), nullptr);
    EXPECT_TRUE(registers(pair, primary));
}

TEST_F(HubPair, PausesBeforeItReturnsToAHubThatDroppedIt) {
    StandInHub hub;
    constexpr int pause = 500;
    QVServerPair pair(servers(hub.port(), 1).get(), nullptr, pause);
    const int64_t begin = g_clock64();
    ASSERT_TRUE(registers(pair, hub));
    hub.drop();
    // The other place leads to port 1, where no hub stands, so the pair must come back to the hub
    // that dropped it, but not before the 500 ms are over.
    EXPECT_TRUE(poll_until([&] { return hub.has_visitor(); }));
    EXPECT_GE(g_clock64() - begin, pause);
    ASSERT_TRUE(registers(pair, hub));
    hub.drop();
    poll_until([&] { return !pair.is_registered(); });
    EXPECT_EQ(logged_events, (std::vector{4503, 4504, 4502, 4502})) << "each hub's refusal is told once";
}

TEST_F(HubPair, TakesBackWhatTheHubHasNotRead) {
    const QVMessageOwner form = message_of_type(301);
    // Both ways to lose a connection, the hub's end and the pair's own, must report the same
    // count.
    for (const bool hub_dies : {false, true}) {
        consumer.lost = 0;
        StandInHub hub;
        auto pair = std::make_unique<QVServerPair>(servers(hub.port(), 1).get(), &consumer);
        ASSERT_TRUE(registers(*pair, hub));
        // A failed ASSERT_EQ returns from this lambda only, not from the test.
        const auto send = [&](int count) {
            while (count-- > 0) ASSERT_EQ(pair->send(form.get()), 0);
        };
        send(300);
        auto reading = std::async([&] {
            for (int i = 0; i < 300; i++) hub.read();
            hub.say_that_all_is_read();
        });
        EXPECT_TRUE(poll_until([&] { return pair->unsent_messages() == 0; }));
        reading.get();
        send(5);
        // The five have reached the hub's side but it hasn't said that it read them, so they still
        // count as lost. The 300 that it confirmed don't.
        poll_until([&] { return hub.unread() > 0; });
        if (hub_dies) {
            hub.drop();
            EXPECT_TRUE(poll_until([&] { return !pair->is_registered(); }));
        } else {
            // The destructor reports the loss too, on this thread and before reset() returns.
            pair.reset();
        }
        EXPECT_EQ(consumer.lost, 5u);
    }
}

TEST_F(HubPair, MayBeGivenUpByWhoHearsOfALoss) {
    struct : TQVBaseConsumer {
        std::unique_ptr<QVServerPair> pair;
        void OnMessage(_TQVMessage*) override {}
        // Destroys the pair from inside its own call. unique_ptr clears its pointer before it
        // deletes, so another OnLoss() from the destructor would find nothing left to reset.
        void OnLoss(size_t) override { pair.reset(); }
    } leaver;
    StandInHub hub, other;
    leaver.pair = std::make_unique<QVServerPair>(servers(hub.port(), other.port()).get(), &leaver);
    ASSERT_TRUE(registers(*leaver.pair, hub));
    hub.drop();
    EXPECT_TRUE(poll_until([&] { return !leaver.pair; }));
}

// The system takes megabytes for a hub that hangs, and after a plain close goes on sending them.
TEST_F(HubPair, LeavesLittleToTheSystemOfWhatIsSentAgain) {
    const QVMessageOwner form = message_of_type(301);
    form->lDataLength = 10'000;
    // From calloc, because qvFreeMessage gives it back with free().
    form->pvData = static_cast<unsigned char*>(calloc(10'000, 1));
    constexpr size_t count = 1000;
    StandInHub hub;
    auto pair = std::make_unique<QVServerPair>(servers(hub.port(), 1).get(), &consumer);
    ASSERT_TRUE(registers(*pair, hub));
    for (size_t i = 0; i < count; i++) ASSERT_EQ(pair->send(form.get()), 0);
    // Nothing was confirmed in between, so all 1000 messages, 10 MB of data, are told as lost.
    pair.reset();
    EXPECT_EQ(consumer.lost, count);
    // Whatever arrives nevertheless would reach a hub twice once it is sent again, so at least
    // part of the 1000 must have been thrown away.
    size_t arrived = 0;
    while (!hub.read().empty()) arrived++;
    EXPECT_LT(arrived, count);
}

TEST_F(HubPair, LeavesAHubThatDoesNotAnswer) {
    StandInHub silent, backup;
    // The silent hub's port takes the connection, but nobody admits the client there. The pair has
    // to give up waiting for a confirmation and go to the other hub.
    QVServerPair pair(servers(silent.port(), backup.port()).get(), nullptr);
    EXPECT_TRUE(poll_until([&] { return backup.has_visitor(); }));
    EXPECT_TRUE(registers(pair, backup));
}

}  // namespace
