// Connections through a SOCKS 5 proxy: one that the test plays, and microsocks.
#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>

#include "connection/testing/application.h"
#include "connection/testing/program.h"

using namespace std::string_literals;
using std::string;
using testing::ElementsAre;

namespace {

class SocksProxy : public EveryMode {
protected:
    void SetUp() override {
        const string proxy = "address=127.0.0.1;port=" + std::to_string(proxy_->port());
        setenv("VTRX_CONN_USE_PROXY", proxy.c_str(), 1);
        EveryMode::SetUp();
    }
    void TearDown() override {
        EveryMode::TearDown();
        unsetenv("VTRX_CONN_USE_PROXY");
    }
    string await(const Peer& peer, size_t size) {
        string got;
        EXPECT_TRUE(poll_until([&] { return (got += peer.read_text()).size() >= size; }));
        return got;
    }

    std::unique_ptr<Peer> proxy_ = Peer::listening_apart();
};

const string connect_request = "\5\1\0\1\x7f\0\0\1\0\x50"s;  // 127.0.0.1, port 80

INSTANTIATE_TEST_SUITE_P(Modes, SocksProxy, every_mode, mode_name);

}  // namespace

TEST_P(SocksProxy, AgreesBeforeTheApplicationHearsOfTheConnection) {
    CONN_HANDLE* client;
    ASSERT_EQ(connect(80, CONN_ASYNC, &client), CONN_SUCCESS);
    const auto peer = proxy_->accepted();
    EXPECT_EQ(await(*peer, 3), "\5\1\0"s);
    peer->write("\5"s);
    poll_until([] { return false; }, 20);
    peer->write("\0"s);
    EXPECT_EQ(await(*peer, 10), connect_request);
    EXPECT_EQ(ConnWrite(client, "early", 5, nullptr), CONN_ERROR_STATE);
    EXPECT_THAT(heard[client].events, ElementsAre(CONN_EVENT_OPENED));

    peer->write("\5\0\0\3\4name\0\x50the target speaks at once"s);
    ASSERT_TRUE(poll_until([&] { return !heard[client].input.empty(); }));
    EXPECT_THAT(heard[client].events, ElementsAre(CONN_EVENT_OPENED, CONN_EVENT_CONNECTED, CONN_EVENT_INPUT));
    EXPECT_EQ(heard[client].input, "the target speaks at once");
    EXPECT_EQ(ConnWrite(client, "answer", 6, nullptr), CONN_SUCCESS);
    EXPECT_EQ(await(*peer, 6), "answer");
}

TEST_P(SocksProxy, WhoeverHearsTheTargetsFirstWordsMayWaitForMore) {
    CONN_HANDLE* client;
    ASSERT_EQ(connect(80, CONN_ASYNC, &client), CONN_SUCCESS);
    const auto peer = proxy_->accepted();
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_INPUT || heard[client].input != "first") return;
        peer->write("more");
        EXPECT_TRUE(poll_until([&] { return heard[client].input == "firstmore"; }));
    };
    peer->write("\5\0\5\0\0\1\0\0\0\0\0\0first"s);
    EXPECT_TRUE(poll_until([&] { return heard[client].input == "firstmore"; }));
}

TEST_P(SocksProxy, KeepAlivesAreAnsweredWhileTheApplicationWorks) {
    if (GetParam() != CONN_NETWORK_THREAD) return;  // others answer when the application polls
    CONN_HANDLE* client;
    ASSERT_EQ(connect(80, CONN_ASYNC, &client, CONN_PROTO_ADDP), CONN_SUCCESS);
    const auto peer = proxy_->accepted();
    peer->write("\5\0\5\0\0\1\0\0\0\0\0\0p2P\0\0\1"s);
    string got;
    const auto await_end = [&](const string& end) {
        for (Patience patience(30'000); !got.ends_with(end); got += peer->read_text()) {
            ASSERT_FALSE(patience.is_over()) << got.size();
            ConnSleep(1);
        }
    };
    await_end("p2p\0\0\1"s);
    peer->write("p2P\0\0\2"s);
    await_end("p2p\0\0\2"s);
    peer->write("\0\0\0\4textp2P\0\0\3"s);
    ASSERT_TRUE(poll_until([&] { return !heard[client].messages.empty(); }));
    EXPECT_THAT(heard[client].messages, ElementsAre("text"));
    await_end("p2p\0\0\3"s);
}

TEST_P(SocksProxy, NeedsNoName) {
    EveryMode::TearDown();
    setenv("VTRX_CONN_USE_PROXY", "address=127.0.0.9;port=1080", 1);  // which no name leads to
    EveryMode::SetUp();
    CONN_HANDLE* client;
    EXPECT_EQ(connect(80, CONN_ASYNC, &client), CONN_SUCCESS);
}

TEST_P(SocksProxy, ARefusalOrSilenceFailsTheConnect) {
    const struct {
        string answers;
        int failure;
    } cases[] = {{"\5\xff"s, CONN_ERROR_PROXY}, {"\5\0\5\5"s, CONN_ERROR_PROXY}, {"\5"s, CONN_ERROR_TIMEOUT}};
    for (const auto& c : cases) {
        CONN_HANDLE* client;
        const int patience = c.failure == CONN_ERROR_TIMEOUT ? 200 : 30'000;
        ASSERT_EQ(connect(80, CONN_ASYNC | conn_connect_timeout(patience), &client), CONN_SUCCESS);
        const auto peer = proxy_->accepted();
        peer->write(c.answers);
        ASSERT_TRUE(poll_until([&] { return heard[client].failure.perr != 0; }));
        EXPECT_EQ(heard[client].failure.perr, c.failure);
        ConnClose(client, 0);
        heard.clear();
    }
}

TEST_P(SocksProxy, ABlockingConnectFailsWithTheProxy) {
    std::thread leaves([&] { proxy_->accepted(); });
    CONN_HANDLE* client;
    EXPECT_EQ(connect(80, 0, &client), CONN_ERROR_CONNECT);
    leaves.join();
    // A silent one, of which the system accepts the connection.
    EXPECT_EQ(connect(80, conn_connect_timeout(50), &client), CONN_ERROR_TIMEOUT);
}

TEST_P(SocksProxy, MicrosocksReachesTheTarget) {
    const int port = proxy_->port();
    proxy_->leave();
    Program microsocks("microsocks -i 127.0.0.1 -p " + std::to_string(port));
    const auto listens = [&] {
        const Peer trial(socket(AF_INET, SOCK_STREAM, 0));
        const sockaddr_in at = Peer::address(port);
        return ::connect(trial.fd(), reinterpret_cast<const sockaddr*>(&at), sizeof at) == 0;
    };
    ASSERT_TRUE(poll_until(listens)) << microsocks.said();

    const auto target = Peer::listening();
    for (const int flags : {0, CONN_ASYNC}) {
        CONN_HANDLE* client;
        ASSERT_EQ(connect(target->port(), flags, &client), CONN_SUCCESS) << microsocks.said();
        ASSERT_TRUE(poll_until([&] { return flags == 0 || heard[client].events.size() == 2; }));
        ASSERT_EQ(heard[client].failure.perr, 0) << microsocks.said();
        const auto peer = target->accepted();
        peer->write("greeting");
        ASSERT_TRUE(poll_until([&] { return heard[client].input == "greeting"; }));
        EXPECT_EQ(ConnWrite(client, "answer", 6, nullptr), CONN_SUCCESS);
        EXPECT_EQ(await(*peer, 6), "answer");
        ConnClose(client, 0);
        heard.clear();
    }
    CONN_HANDLE* client;
    EXPECT_EQ(connect(Peer::nobody, 0, &client), CONN_ERROR_CONNECT);
}
