// Forwarding against a simple model: whatever clients send, however their streams are cut, and whoever reads
// late.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "connection/framing/frame_parser.h"
#include "connection/framing/packets.h"
#include "connection/testing/application.h"
#include "foundation/messages/GCMessage.h"
#include "server/clients/client.h"
#include "server/clients/dispatcher.h"
#include "server/events.h"

using namespace quorvane;

namespace {

using std::string;
const string confirmation = "a confirmation";  // whatever identity and time it has

struct Message {
    int type = 0, about = 0, flags = 0, int_key = 0, ulong_key = 0;
    string bytes;
};

string packed(const Message& message, size_t text_size) {
    std::vector<char> room(text_size + 200);
    GCMessage form(message.type, room.data(), room.size());
    const string text(text_size, 'x');
    form.add_int_attrib(QVATTR_TYPE, message.type);
    form.add_int_attrib(QVATTR_KEY_FLAGS, message.flags);
    form.add_int_attrib(QVATTR_KEY_INT, message.int_key);
    form.add_int_attrib(QVATTR_KEY_ULONG, message.ulong_key);
    form.add_int_attrib(QVATTR_SUBSCRIBED_TYPE, message.about);
    form.add_binary_attrib(QVATTR_DATA, text.data(), text.size());
    return {form.get_buffer(), form.get_size()};
}

// Joins the pieces that Packets makes of the message into one string, so that the test can cut the
// stream wherever it likes.
string framed(const string& message) {
    const _CBUFFER whole{message.data(), message.size()};
    const Packets packets(&whole, 1);
    string bytes;
    for (int i = 0; i < packets.count(); ++i)
        bytes.append(static_cast<const char*>(packets.pieces()[i].data), packets.pieces()[i].size);
    return bytes;
}

// A client, and what the model knows of it.
struct Client {
    std::unique_ptr<Peer> peer;
    CONN_HANDLE* handle = nullptr;  // at the hub
    string unsent;
    // Composed, but not yet seen by the hub; follow takes them off in the same order.
    std::deque<Message> on_its_way;
    std::vector<Message> subscriptions;
    std::vector<string> expected, received;
    std::unique_ptr<FrameParser> parser = std::make_unique<FrameParser>(true);
    bool reads_late = false;

    // 201 wants everything, 202 all of one type, any other goes by key. Of its flags the two
    // lowest count: with 7, 3 is left, and both the int and the ulong key have to be flagged in
    // the message and equal; with 4, nothing is left and nothing matches.
    bool wants(const Message& message) const {
        return std::any_of(subscriptions.begin(), subscriptions.end(), [&](const Message& wish) {
            if (wish.type == 201) return true;
            if (wish.about != message.type) return false;
            if (wish.type == 202) return true;
            const int flags = wish.flags & 3;
            return flags && (message.flags & flags) == flags &&
                   (!(flags & 1) || wish.int_key == message.int_key) &&
                   (!(flags & 2) || wish.ulong_key == message.ulong_key);
        });
    }
    void read() {
        for (string bytes = peer->read_text(); !bytes.empty(); bytes = peer->read_text()) {
            ByteReader input(bytes.data(), bytes.size());
            while (const auto frame = parser->next(input)) {
                if (frame->control) continue;
                const string message(frame->bytes.begin(), frame->bytes.end());
                // The four bytes after the first hold the type. A confirmation is replaced by the
                // fixed text that follow expects, since its own bytes can't be foretold.
                const bool confirms = ByteReader(message.data() + 1, 4).u32() == QVMSG_REGISTERED;
                received.push_back(confirms ? confirmation : message);
            }
        }
    }
};

// Tells the model of each message just before the hub gets it.
class Watched : public ConnMessages {
public:
    Watched(ConnMessages& messages, std::function<void(const string&)> watch)
        : messages_(messages), watch_(std::move(watch)) {}
    // The watcher runs before the message is returned, so the model's subscriptions and
    // expectations are set before the hub writes anything because of it.
    bool next(ConnMessage& message) override {
        if (!messages_.next(message)) return false;
        watch_({message.data, message.size});
        return true;
    }

private:
    ConnMessages& messages_;
    std::function<void(const string&)> watch_;
};

class Forwarding : public testing::TestWithParam<unsigned>, protected Application {
protected:
    Forwarding() {
        // Of the seeds 1 to 5 just 4 skips this, so that one tests the way on which messages are
        // logged singly.
        if (GetParam() % 4)
            events().initialize("hub");  // else each message is logged, which takes another way
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        react = [this](CONN_EVENT& event) {
            if (event.event == CONN_EVENT_ACCEPTED) {
                EXPECT_EQ(ConnIoCtl(event.handle, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0), CONN_SUCCESS);
                proxies[event.handle] = std::make_unique<CGQVClientProxy>(event.handle, dispatcher);
            } else if (event.event == CONN_EVENT_MESSAGES) {
                Client& sender = *std::find_if(clients, std::end(clients),
                                               [&](Client& each) { return each.handle == event.handle; });
                Watched messages(*static_cast<ConnMessages*>(const_cast<void*>(event.data)),
                                 [&](const string& bytes) { follow(sender, bytes); });
                proxies.at(event.handle)->handle_messages(messages);
            } else if (event.event == CONN_EVENT_EXCEPTION) {
                // The registry has to forget the client while its proxy still exists.
                registry.remove_client(proxies.at(event.handle).get());
                proxies.erase(event.handle);
                ConnClose(event.handle, 0);
            }
        };
        port = serve(CONN_PROTO_ADDP);
    }
    ~Forwarding() override {
        // The proxies log their number when they go, so the connections and the log have to
        // outlast them.
        proxies.clear();
        ConnCleanup(nullptr);
        CGQVLogSystem::destroy_instance();
    }

    int any(int below) { return static_cast<int>(random() % static_cast<unsigned>(below)); }
    void join(Client& client) {
        client = {};
        client.peer = Peer::connected(port);
        accepted = nullptr;
        ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
        client.handle = accepted;
        client.reads_late = any(3) == 0;
    }

    void compose(Client& client) {
        Message message;
        const int kind = any(100);
        // Of 100 kinds, 90 are plain messages, 5 subscribe, 2 are 250, 1 is 101 and 2 are 0.
        // any(40) / 19 gives 0 and 1 for 19 values each and 2 for the last two, so 502 is rare.
        message.type = kind < 90   ? 500 + any(40) / 19
                       : kind < 95 ? 201 + any(3)
                       : kind < 97 ? 250
                       : kind < 98 ? 101
                                   : 0;
        message.about = 500 + any(3);
        message.flags = any(8);
        message.int_key = any(2);
        message.ulong_key = any(2);
        const int size = any(200);
        // One message in 200 may be as long as 59999 bytes, 19 in 200 up to 16999, and the others
        // have 20 to 199.
        message.bytes = packed(message, static_cast<size_t>(size == 0   ? any(60'000)
                                                            : size < 20 ? any(17'000)
                                                                        : size));
        // Cut before it is framed: the packets stay whole and the stream in step, and just the
        // message inside is damaged.
        if (message.type == 0) message.bytes.pop_back();  // can't be read any more
        client.unsent += framed(message.bytes);
        client.on_its_way.push_back(message);
        // Not entered in on_its_way, since the hub mustn't report a message for it.
        if (any(30) == 0)
            client.unsent += any(2) ? string("p2P\0\0\1", 6) : string(4, '\0');  // an empty packet
    }

    // What the hub must do with a message that has arrived.
    void follow(Client& sender, const string& bytes) {
        ASSERT_FALSE(sender.on_its_way.empty());
        Message message = std::move(sender.on_its_way.front());
        sender.on_its_way.pop_front();
        ASSERT_TRUE(message.bytes == bytes);
        if (message.type == 0) return;
        if (message.type == QVMSG_UNSUBSCRIBE) sender.subscriptions.clear();
        // As in the dispatcher, the subscription counts before the recipients are chosen, so a
        // client that sends 201 gets that message itself.
        if (message.type > 200 && message.type < 204) sender.subscriptions.push_back(message);
        const bool registers = message.type == QVMSG_REGISTER;
        // Nobody gets the registration itself, but those whose subscriptions match get the
        // confirmation too. The sender gets it once, even if it has also subscribed to it.
        if (registers) message = {QVMSG_REGISTERED, 0, QVKEY_INT, 0x10000, 0, confirmation};
        for (Client& client : clients)
            if (client.wants(message) || (registers && &client == &sender))
                client.expected.push_back(message.bytes);
    }

    std::mt19937 random{GetParam()};
    CGQVSubscriptionManager registry;
    CGQVMessageDispatcher dispatcher{registry};
    std::map<CONN_HANDLE*, std::unique_ptr<CGQVClientProxy>> proxies;
    int port = 0;
    Client clients[7];
};

}  // namespace

TEST_P(Forwarding, IsWhatTheSubscriptionsSay) {
    for (Client& client : clients) join(client);
    for (int round = 0; round < 2000; ++round) {
        Client& client = clients[any(std::size(clients))];
        if (any(300) == 0) {
            client.peer->leave();
            // Joining clears the old handle, and an event that still came for it would find no
            // client.
            EXPECT_TRUE(poll_until([&] { return !proxies.contains(client.handle); }));
            join(client);
        }
        for (int count = any(4) ? 0 : any(60); count > 0; --count) compose(client);
        // In a third of the rounds a random part is sent, which can end inside a packet; + 1
        // allows all of it and avoids a division by zero.
        const size_t most = any(3) ? client.unsent.size() : random() % (client.unsent.size() + 1);
        const ssize_t size = send(client.peer->fd(), client.unsent.data(), most, MSG_DONTWAIT);
        // send gives -1 when the socket is full; then nothing is removed, and the bytes are tried
        // again later.
        client.unsent.erase(0, static_cast<size_t>(std::max<ssize_t>(size, 0)));
        ConnPoll(CONN_POLL_ALL, 0, nullptr);
        // Those who read late take nothing until the rounds are over, so their messages pile up on
        // the way.
        for (Client& each : clients)
            if (!each.reads_late && any(2)) each.read();
    }
    const auto write_and_read = [](Client& client) {
        const ssize_t size =
            send(client.peer->fd(), client.unsent.data(), client.unsent.size(), MSG_DONTWAIT);
        client.unsent.erase(0, static_cast<size_t>(std::max<ssize_t>(size, 0)));
        client.read();
        // >= lets a surplus end the wait too; the comparison below then finds it.
        return client.on_its_way.empty() && client.received.size() >= client.expected.size();
    };
    const auto all_done = [&] {
        // Counting visits every client on each call; all_of would stop at the first unfinished one
        // and leave the others unread.
        return std::count_if(clients, std::end(clients), write_and_read) == std::ssize(clients);
    };
    EXPECT_TRUE(poll_until(all_done, 30'000));
    for (Client& client : clients) {
        // Both have to reach their ends: if 9 of 10 messages came and all were right, got is at
        // the end but expected isn't, and the report says wrong from 9.
        const auto [got, expected] = std::mismatch(client.received.begin(), client.received.end(),
                                                   client.expected.begin(), client.expected.end());
        EXPECT_TRUE(got == client.received.end() && expected == client.expected.end())
            << "of " << client.expected.size() << " messages, " << client.received.size()
            << " came, wrong from " << got - client.received.begin();
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, Forwarding, testing::Range(1u, 6u));
