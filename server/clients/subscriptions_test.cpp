/*
 * Checks who receives a message and how many subscriptions a client may hold, by handing
 * subscription messages to a manager and then asking it for the receivers of other messages. A
 * client is a single letter: the letter is turned into its connection handle and back, so a list
 * of receivers reads as a string in which the order counts. The limits show in the number of
 * interests kept and in the events that appear on standard output.
 */
#include "server/clients/subscriptions.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>

#include "server/clients/client.h"
#include "server/clients/dispatcher.h"
#include "server/clients/message.h"

namespace {

// The dispatcher is built from the manager and the proxies from the dispatcher, so the members
// have to stay in this order. Destruction runs backwards and takes the proxies first.
class SubscriptionsTest : public testing::Test {
protected:
    SubscriptionsTest() = default;
    explicit SubscriptionsTest(size_t most_shared) : subscriptions(most_shared) {}

    void subscribe(char client, int how, int type = 0, int flags = 0, int int_key = 0,
                   unsigned ulong_key = 0) {
        CGQVMessageInt message;
        message.sender = &this->client(client);
        message.type = how;
        message.subscribed_type = type;
        message.key_flags = flags;
        message.int_key = int_key;
        message.ulong_key = ulong_key;
        subscriptions.handle_subscription_message(message);
    }
    // Who gets it, in this order.
    std::string recipients(int type, int flags = 0, int int_key = 0, unsigned ulong_key = 0) {
        CGQVMessageInt message;
        message.id = ++last_id;
        message.type = type;
        message.key_flags = flags;
        message.int_key = int_key;
        message.ulong_key = ulong_key;
        std::vector<CONN_HANDLE*> found;
        subscriptions.populate_clients(message, found);
        std::string names;
        for (CONN_HANDLE* handle : found) names += static_cast<char>(reinterpret_cast<intptr_t>(handle));
        return names;
    }
    // Made at the first use and then kept, so a letter means the same proxy throughout a test. The
    // handle is no connection: it only carries the letter and must not be dereferenced.
    CGQVClientProxy& client(char name) {
        auto& known = clients[name];
        if (!known)
            known =
                std::make_unique<CGQVClientProxy>(reinterpret_cast<CONN_HANDLE*>(intptr_t{name}), dispatcher);
        return *known;
    }

    CGQVSubscriptionManager subscriptions;
    CGQVMessageDispatcher dispatcher{subscriptions};
    std::map<char, std::unique_ptr<CGQVClientProxy>> clients;
    uint64_t last_id = 0;
};

TEST_F(SubscriptionsTest, EachClientGetsOnceWhatItAskedFor) {
    subscribe('t', QVMSG_SUBSCRIBE_TYPE, 500);
    subscribe('i', QVMSG_SUBSCRIBE_KEY, 500, QVKEY_INT | QVKEY_TEXT, 7);  // the text key takes no part
    subscribe('u', QVMSG_SUBSCRIBE_KEY, 500, QVKEY_ULONG, 0, 9);
    subscribe('b', QVMSG_SUBSCRIBE_KEY, 500, QVKEY_INT | QVKEY_ULONG, 7, 9);
    subscribe('n', QVMSG_SUBSCRIBE_KEY, 500, QVKEY_TEXT);
    subscribe('a', QVMSG_SUBSCRIBE_ALL);
    subscribe('a', QVMSG_SUBSCRIBE_TYPE, 500);

    // Receivers come by kind of subscription, not by age: all, type, int key, ulong key, both
    // keys. So 'a' asked last but is named first, and once although it asked twice. A key counts
    // only with its flag: QVKEY_ULONG alone does not reach 'i' in spite of the 7. 'b' needs both
    // keys, so 7 with 8 gives "ati".
    const struct {
        int type, flags, int_key;
        unsigned ulong_key;
        const char* recipients;
    } cases[] = {
        {500, 0, 0, 0, "at"},
        {500, QVKEY_INT, 7, 0, "ati"},
        {500, QVKEY_INT, 8, 0, "at"},
        {500, QVKEY_ULONG, 7, 9, "atu"},
        {500, QVKEY_INT | QVKEY_ULONG, 7, 9, "atiub"},
        {500, QVKEY_INT | QVKEY_ULONG, 7, 8, "ati"},
        {501, QVKEY_INT | QVKEY_ULONG, 7, 9, "a"},
    };
    for (auto& c : cases)
        EXPECT_EQ(recipients(c.type, c.flags, c.int_key, c.ulong_key), c.recipients) << c.recipients;

    subscribe('a', QVMSG_UNSUBSCRIBE_TYPE, 500);  // not supported
    EXPECT_EQ(recipients(500), "at");
    subscribe('a', QVMSG_UNSUBSCRIBE);
    subscriptions.remove_client(&client('b'));
    EXPECT_EQ(recipients(500, QVKEY_INT | QVKEY_ULONG, 7, 9), "tiu");
    // Within a kind the order is that of asking: 'a' now stands behind 't', and tidying must not
    // change that.
    subscribe('a', QVMSG_SUBSCRIBE_TYPE, 500);
    EXPECT_EQ(recipients(500, QVKEY_INT | QVKEY_ULONG, 7, 9), "taiu");
    subscriptions.tidy();
    EXPECT_TRUE(subscriptions.is_tidy());
    EXPECT_EQ(recipients(500, QVKEY_INT | QVKEY_ULONG, 7, 9), "taiu");
}

class LimitedSubscriptionsTest : public SubscriptionsTest {
protected:
    LimitedSubscriptionsTest() : SubscriptionsTest(50) {}

    // How many the client has when it has asked for so many.
    size_t subscribe_to(int count, char client) {
        // The letter serves as the message type too, so the keys of 'a' and 'b' belong to
        // different types.
        for (int key = 0; key < count; key++) subscribe(client, QVMSG_SUBSCRIBE_KEY, client, QVKEY_INT, key);
        return this->client(client).subscriber->interests.size();
    }
};

TEST_F(LimitedSubscriptionsTest, EachClientHasAThousandAndTheRestIsForAll) {
    testing::internal::CaptureStdout();
    // 'a' gets 1000 and all 50 shared ones, which leaves 'b' with 1000. Removing 'a' gives the 50
    // back, 'b' takes them, and 'a' then stops at 1000.
    EXPECT_EQ(subscribe_to(2000, 'a'), 1050);
    EXPECT_EQ(subscribe_to(2000, 'b'), 1000);
    const std::string told = testing::internal::GetCapturedStdout();
    EXPECT_NE(told.find("Event 12011"), std::string::npos);
    subscriptions.remove_client(&client('a'));
    EXPECT_EQ(subscribe_to(1050, 'b'), 1050);
    EXPECT_FALSE(subscriptions.is_tidy()) << "the memory of the rest can wait";
    EXPECT_EQ(subscribe_to(2000, 'a'), 1000);
}

TEST_F(SubscriptionsTest, OneClientCanNotAskForEverMore) {
    testing::internal::CaptureStdout();
    // Keys 0 to 102'399 are accepted and the last three refused, yet the event is told once: the
    // first and the last place where it is found are the same.
    for (int key = 0; key < 102'403; key++) subscribe('a', QVMSG_SUBSCRIBE_KEY, 500, QVKEY_INT, key);
    const std::string told = testing::internal::GetCapturedStdout();
    EXPECT_EQ(recipients(500, QVKEY_INT, 102'399), "a");
    EXPECT_EQ(recipients(500, QVKEY_INT, 102'400), "");
    EXPECT_NE(told.find("Event 12007"), std::string::npos);
    EXPECT_EQ(told.find("Event 12007"), told.rfind("Event 12007"));
    subscribe('a', QVMSG_UNSUBSCRIBE);
    subscribe('a', QVMSG_SUBSCRIBE_TYPE, 500);
    EXPECT_EQ(recipients(500), "a");
}

}  // namespace
