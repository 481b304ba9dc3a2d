// TLS connections of the library, with the openssl program at the other end.
#include <gmock/gmock.h>
#include <netinet/tcp.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>

#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/security/module_loader.h"
#include "connection/testing/application.h"
#include "connection/testing/program.h"
#include "foundation/lists/xkvlist.h"

using namespace std::string_literals;
using std::string;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace {

// An authority with certificates for a server, a client and a revoked server, and another authority.
constexpr const char* make_certificates = R"(
certificate() { openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 \
                        -keyout $1.key -out $1.pem -subj /CN=$1 "${@:2}"; }
for authority in ca other; do certificate $authority; done
for owner in server client revoked; do
    certificate $owner -CA ca.pem -CAkey ca.key -addext subjectAltName=DNS:localhost,DNS:hub.test,IP:127.0.0.1
done
touch index.txt
echo 01 > crlnumber
printf '[ca]\ndefault_ca = it\n[it]\ndatabase = index.txt\ncrlnumber = crlnumber\nserial = serial\ndefault_md = sha256\n[any]\ncommonName = supplied\n' > ca.cnf
authority="openssl ca -config ca.cnf -cert ca.pem -keyfile ca.key"
$authority -gencrl -crldays 2 -out before.pem
$authority -revoke revoked.pem
$authority -gencrl -crldays 2 -out crl.pem
certificate below -CA server.pem -CAkey server.key
cat ca.pem server.pem >chain.pem
openssl ca -config ca.cnf -cert server.pem -keyfile server.key -gencrl -crldays 2 -out chain_crl.pem
cat crl.pem >>chain_crl.pem
openssl req -new -key server.key -subj /CN=expired -out expired.csr
$authority -batch -notext -in expired.csr -out expired.pem -outdir . -create_serial -policy any \
           -startdate 200101000000Z -enddate 200102000000Z
)";

// Happens when exit() has ended all that was made since the start of main().
std::function<void()> last_work;
// Made before main(), so it is destroyed after the static objects that were made later. last_work
// is defined above it and therefore outlives it; in the other order the destructor would call a
// function that is gone.
const struct AtExit {
    ~AtExit() {
        if (last_work) last_work();
    }
} at_exit;

// The suite works in a temporary folder of its own, made once, so that tests name certificates by
// bare file names. Tests that renew or replace a file do so under names of their own and leave the
// common ones as they are.
class Tls : public EveryMode {
protected:
    static void SetUpTestSuite() {
        // mkdtemp writes the name that it has chosen over the six X, so this has to be an array
        // and not a pointer to a literal.
        char name[] = "/tmp/tls_test.XXXXXX";
        ASSERT_TRUE(mkdtemp(name));
        std::filesystem::current_path(name);
        std::ofstream("certificates.sh") << make_certificates;
        // With -e the script ends at the first command that fails. What openssl had to say is then
        // in certificates.log.
        ASSERT_EQ(system("bash -e certificates.sh >certificates.log 2>&1"), 0);
    }
    // The folder is the current one of the process, which therefore moves out before it is
    // removed.
    static void TearDownTestSuite() {
        const auto folder = std::filesystem::current_path();
        std::filesystem::current_path("/");
        std::filesystem::remove_all(folder);
    }
    void TearDown() override {
        EveryMode::TearDown();
        XKVListFree(properties);
    }

    // What the next connection or server is told of its transport.
    void use(const string& transport) {
        // Frees the list of the call before, so a test may call this for each connection. A
        // pointer to the old list is dead afterwards.
        XKVListFree(properties);
        properties = XKVListCreate();
        conn_cfg_parse_properties(transport.c_str(), XKVListCreateList(properties, "transport"));
    }
    int port_of(Program& server) {
        EXPECT_TRUE(poll_until([&] { return server.said("ACCEPT"); })) << server.said();
        return atoi(server.said().substr(server.said().rfind(':') + 1).c_str());
    }
};

// OpenSSL's own programs need the lowest security level, too, before they speak TLS 1.0 or 1.1.
constexpr const char* old_versions = " -cipher DEFAULT@SECLEVEL=0";

INSTANTIATE_TEST_SUITE_P(Modes, Tls, every_mode, mode_name);

}  // namespace

// Each case has a server of its own, which because of -rev sends lines back reversed. Where both
// sides agree, 'hello' has to return as 'olleh'. Where they don't, there must be no input at all,
// a security error and a reason for it.
TEST_P(Tls, ClientsSpeakWithServersThatTheyBelieve) {
    const string server = "-cert server.pem -key server.key ",
                 revoked = "-cert revoked.pem -key revoked.key ";
    const string check = ";tls-target-name-check=host",
                 identity = "certificate=client.pem;certificate-key=client.key";
    const struct {
        string server;
        string transport;
        const char* host;
        bool agree;
    } cases[] = {
        {server, "", "localhost", true},
        {server + "-tls1_3", "sec-protocol=SSLv23", "localhost", true},
        {server + "-tls1_3", "sec-protocol=TLSv12", "localhost", false},
        {server + "-tls1_2", "sec-protocol=tlsv12;cipher-list=ECDHE-ECDSA-AES256-GCM-SHA384", "localhost",
         true},
        {server + "-tls1_1" + old_versions, "", "localhost", false},
        {server + "-tls1_1" + old_versions, "sec-protocol=TLSv11", "localhost", true},
        {server + "-tls1" + old_versions, "sec-protocol=TLSv1", "localhost", true},
        {server + "-tls1_1" + old_versions, "sec-protocol=TLSv11;cipher-list=HIGH;trusted-ca=ca.pem" + check,
         "localhost", true},
        {"-nocert -tls1_1 -cipher aNULL:@SECLEVEL=0",
         "sec-protocol=TLSv11;cipher-list=HIGH;trusted-ca=ca.pem" + check, "localhost", false},
        {server, "trusted-ca=ca.pem", "localhost", true},
        {server, "trusted-ca=other.pem", "localhost", false},
        {server, "trusted-ca=server.pem", "localhost", true},
        {server, "trusted-ca=ca.pem" + check, "localhost", true},
        {server, "trusted-ca=ca.pem" + check, "127.0.0.1", true},
        {server, "trusted-ca=ca.pem" + check, "127.0.0.2", false},
        {server, "tls-target-name-check=host", "localhost", false},
        {server, "trusted-ca=ca.pem;crl=crl.pem", "localhost", true},
        {"-cert below.pem -key below.key ", "trusted-ca=chain.pem;crl=chain_crl.pem", "localhost", true},
        {revoked, "trusted-ca=ca.pem", "localhost", true},
        {revoked, "trusted-ca=ca.pem;crl=crl.pem", "localhost", false},
        {server + "-Verify 1 -verify_return_error -CAfile ca.pem", identity, "localhost", true},
        {server + "-Verify 1 -verify_return_error -CAfile ca.pem", "", "localhost", false},
    };
    react = [](CONN_EVENT& event) {
        // The line break is part of the question: the server answers by the line.
        if (event.event == CONN_EVENT_CONNECTED) ConnWrite(event.handle, "hello\n", 6, nullptr);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.server + " and " + c.transport + " to " + c.host);
        Program peer("openssl s_server -4 -accept 0 -rev " + c.server);
        const int port = port_of(peer);
        use("tls=1;" + c.transport);
        CONN_HANDLE* client;
        ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_TCP, c.host), CONN_SUCCESS);
        // Either outcome ends the wait, so that a wrong one is reported at once and not when the
        // patience is over.
        EXPECT_TRUE(poll_until([&] { return !heard[client].input.empty() || heard[client].failure.perr; }))
            << peer.said();
        EXPECT_EQ(heard[client].input, c.agree ? "olleh\n" : "");
        EXPECT_EQ(heard[client].failure.perr, c.agree ? 0 : CONN_ERROR_SECURITY);
        EXPECT_EQ(ConnLastFailure().reason.empty(), c.agree);
        ConnClose(client, 0);
        // A handle stands for the number of a socket, which the system soon gives out again.
        // Without this the next case could find the input of this one under its own handle.
        heard.clear();
    }
}

// Nobody needs to listen on port 1, since the error has to come from connect() itself, even though
// it is asynchronous. The wishes are a protocol that isn't supported, an unknown cipher beside a
// known one, two files that don't exist, and a key that belongs to another certificate.
TEST_P(Tls, WhatCannotBeMetFailsAtOnce) {
    for (const char* wish : {"sec-protocol=SSLv3", "cipher-list=HIGH:NONESUCH", "certificate=missing.pem",
                             "trusted-ca=missing.pem", "certificate=server.pem;certificate-key=client.key"}) {
        use(string("tls=1;") + wish);
        CONN_HANDLE* client;
        EXPECT_EQ(connect(1, CONN_ASYNC, &client), CONN_ERROR_SECURITY) << wish;
    }
}

// Without CONN_ASYNC the result of connect() covers the handshake as well. So a server that isn't
// believed shows as a failed connect with OpenSSL's reason, and not as a connection that breaks
// afterwards.
TEST_P(Tls, ABlockingConnectWaitsForTheHandshake) {
    Program peer("openssl s_server -4 -accept 0 -rev -cert server.pem -key server.key");
    const int port = port_of(peer);
    for (const char* authority : {"ca.pem", "other.pem"}) {
        use("tls=1;trusted-ca=" + string(authority));
        CONN_HANDLE* client;
        const bool believed = authority == string("ca.pem");
        EXPECT_EQ(connect(port, 0, &client), believed ? CONN_SUCCESS : CONN_ERROR_CONNECT);
        EXPECT_EQ(ConnLastFailure().reason, believed ? "" : "unable to get local issuer certificate");
        // Without a connection there is nothing to write to or to close.
        if (!believed) continue;
        ConnWrite(client, "hello\n", 6, nullptr);
        EXPECT_TRUE(poll_until([&] { return heard[client].input == "olleh\n"; }));
        ConnClose(client, 0);
    }
    // Since the caller has had the failure as a result, it must not be told again as an event.
    for (const auto& [handle, of] : heard) EXPECT_THAT(of.events, Not(Contains(CONN_EVENT_EXCEPTION)));
    // The system accepts the TCP connection, but nobody ever answers the greeting. So the time
    // limit has to hold for the handshake, too, and not just for the connect below it.
    const auto silent = Peer::listening();
    CONN_HANDLE* client;
    EXPECT_EQ(connect(silent->port(), conn_connect_timeout(50), &client), CONN_ERROR_TIMEOUT);
}

// Which may come with the end of the handshake.
TEST_P(Tls, WhoConnectsAndWaitsHearsTheGreeting) {
    // The program's input is one message: a length of 2 in four bytes, then 'hi'. In TLS 1.2 the
    // server has the last word of the handshake, so its message can follow directly and arrive in
    // the same read.
    Program peer("openssl s_server -4 -accept 0 -tls1_2 -cert server.pem -key server.key", "\0\0\0\2hi"s);
    use("tls=1");
    conn_cfg_add_inet_addr(properties, "127.0.0.1", port_of(peer));
    conn_queue greetings{};
    const int client = conn_connect(0, properties, nullptr, nullptr, &greetings);
    // By now the message may have been read from the socket together with the handshake. A scan
    // that looked at the socket alone would then wait in vain, so what has been deciphered already
    // has to count as well.
    EXPECT_EQ(conn_scan_input(client, 3600), 1);
    EXPECT_NE(next_request(&greetings), nullptr);
    conn_close(client);
}

// With -www the server answers one request with a page and then says goodbye in TLS. The client
// has to take that for the end, without waiting until TCP ends, and report it as CONN_ERROR_RECV
// after it has delivered the page.
TEST_P(Tls, APeerThatTakesLeaveAndWaitsHasEnded) {
    Program peer("openssl s_server -4 -accept 0 -www -cert server.pem -key server.key");
    const int port = port_of(peer);
    use("tls=1");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, 0, &client), CONN_SUCCESS);
    ConnWrite(client, "GET /\n\n", 7, nullptr);
    EXPECT_TRUE(poll_until([&] { return heard[client].failure.perr == CONN_ERROR_RECV; }));
    EXPECT_THAT(heard[client].input, testing::HasSubstr("</HTML>"));
}

// Else a peer that reads to the end takes what it has got for a part.
TEST_P(Tls, AClosingConnectionTakesLeave) {
    // Writes and closes within the callback of the accept, so that the data and the farewell are
    // both still to be sent when the application is done with the connection.
    react = [](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_ACCEPTED) return;
        ConnWrite(event.handle, "all\n", 4, nullptr);
        ConnClose(event.handle, 2);
    };
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    Program peer("openssl s_client -4 -quiet -connect 127.0.0.1:" + std::to_string(serve()));
    EXPECT_TRUE(poll_until([&] { return peer.said("all\n") && peer.ended(); }));
    // This is what s_client prints when TCP ends without the farewell of TLS before it.
    EXPECT_THAT(peer.said(), Not(testing::HasSubstr("unexpected eof")));
}

// Whoever forges the answer of DNS leads to a server whose certificate is right for its address.
TEST_P(Tls, ANameThatIsLookedUpMeanwhileIsChecked) {
    if (getuid() != 0) GTEST_SKIP() << "only root may answer on port 53";
    const int id = getpid();
    // The number of the process gives the name server an address of its own, so that runs side by
    // side don't meet. Process 4660, which is 0x1234, gets 127.54.18.52. Of larger numbers the
    // lower sixteen bits count.
    const string at = "127.54." + std::to_string(id >> 8 & 0xFF) + '.' + std::to_string(id & 0xFF);
    Program name_server("dnsmasq -k -z -R -h -x '' -u root --log-facility=- -A /test/127.0.0.1 -a " + at);
    ASSERT_TRUE(poll_until([&] { return name_server.said("started"); })) << name_server.said();
    gdns_set_gdns_server(at.c_str());
    if (ConnIoCtl(nullptr, CONNLIB_INIT_DNS, nullptr, 0) != CONN_SUCCESS)
        GTEST_SKIP() << "needs a nameserver in resolv.conf";
    conn_gdns_enabled = 1;
    Program peer("openssl s_server -4 -accept 0 -rev -cert server.pem -key server.key");
    const int port = port_of(peer);
    use("tls=1;trusted-ca=ca.pem;tls-target-name-check=host");
    for (const char* host : {"hub.test", "other.test"}) {
        CONN_HANDLE* client;
        ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_TCP, host), CONN_SUCCESS);
        EXPECT_TRUE(poll_until([&] { return heard[client].events.size() > 1; }));
        EXPECT_EQ(heard[client].failure.perr, host == string("hub.test") ? 0 : CONN_ERROR_SECURITY) << host;
        ConnClose(client, 0);
        heard.clear();
    }
    // Both settings belong to the process and not to this test, so those that follow must find
    // them as they were.
    conn_gdns_enabled = 0;
    gdns_set_gdns_server(nullptr);
}

// More than the system takes at once, so that they wait for the peer, and for one another.
TEST_P(Tls, SeveralThreadsWriteOnABlockingConnection) {
    if (GetParam() == CONN_SINGLE_THREADED) return;
    Program peer("openssl s_server -4 -accept 0 -cert server.pem -key server.key");
    const int port = port_of(peer);
    use("tls=1;trusted-ca=ca.pem");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, 0, &client), CONN_SUCCESS);
    CONN_INSTANCE* instance;
    ASSERT_EQ(ConnGetInstance(&instance), CONN_SUCCESS);
    constexpr size_t writers = 8, writes = 20;
    const string message(100'000, '~');
    std::vector<std::thread> threads;
    for (size_t i = 0; i < writers; ++i)
        threads.emplace_back([&] {
            // A thread has to join the instance before it may use a connection of it.
            EXPECT_EQ(ConnStartup(0, CONN_JOIN, instance), CONN_SUCCESS);
            for (size_t sent = 0; sent < writes; ++sent)
                EXPECT_EQ(ConnWrite(client, message.data(), message.size(), nullptr), CONN_SUCCESS);
        });
    const size_t all = writers * writes * message.size();
    // The program prints lines of its own besides what it receives, hence more than the sum. An
    // error ends the wait early.
    EXPECT_TRUE(poll_until([&] { return peer.said().size() > all || peer.said("ERROR"); }));
    for (std::thread& each : threads) each.join();
    // Counts the tildes alone, because the peer's own lines are in the same text.
    EXPECT_EQ(std::count(peer.said().begin(), peer.said().end(), '~'), all);
}

// Three threads poll the instance while this one makes connections that are refused. One of them
// may be in the callback just as the connect gives up. connect must not return before that
// callback has, or the caller could free what the callback still uses.
TEST_P(Tls, NobodyIsInTheCallbackOfWhoWasRefused) {
    if (GetParam() == CONN_SINGLE_THREADED) return;
    Program peer("openssl s_server -4 -accept 0 -cert server.pem -key server.key");
    const int port = port_of(peer);
    use("tls=1;trusted-ca=other.pem");
    // Static, because the callback is a lambda without captures and can reach nothing else.
    static std::atomic<bool> is_connecting;
    static std::atomic<int> late;
    late = 0;
    CONN_INSTANCE* instance;
    ASSERT_EQ(ConnGetInstance(&instance), CONN_SUCCESS);
    std::vector<std::thread> pollers;
    for (int i = 0; i < 3; ++i)
        pollers.emplace_back([&] {
            EXPECT_EQ(ConnStartup(0, CONN_JOIN, instance), CONN_SUCCESS);
            while (ConnPoll(CONN_POLL_ALL, 100, nullptr) < CONN_ERROR_INIT) {
            }
        });
    const CONN_CREATE how = info();
    CONN_ADDRESS to;
    ConnInitHostPortAddress(&to, "127.0.0.1", port);
    for (int round = 0; round < 30; ++round) {
        is_connecting = true;
        CONN_HANDLE* client;
        const auto on_event = [](CONN_EVENT*) {
            // Lets other threads run in the middle of the callback. If the connect returned too
            // early, the flag would most likely be down by the next line, and the call would count
            // as late.
            std::this_thread::yield();
            late += !is_connecting;
            return 0;
        };
        // The server isn't believed, so each round has to end in an error. Thirty of them give the
        // rare order of events a chance to happen.
        EXPECT_GE(ConnConnect(&how, on_event, &to, &client), CONN_ERROR_INIT);
        is_connecting = false;
    }
    // Makes ConnPoll fail in the other threads, which ends their loops. Joining them before this
    // would wait forever.
    ConnShutDown();
    for (std::thread& each : pollers) each.join();
    EXPECT_EQ(late, 0);
}

// The library is the server here, and s_client has to get its 'hello' back or an alert.
TEST_P(Tls, ServersSpeakWithClientsThatTheyBelieve) {
    const string identity = "-cert client.pem -key client.key ", stranger = "-cert other.pem -key other.key ";
    // With trusted CAs alone a client is asked for a certificate but may come without one; what it
    // shows must be good, so the stranger is refused. With client-auth=0 it isn't asked, and the
    // same stranger gets in. tls-mutual makes the certificate a duty, whether it is spelled '1' or
    // 'on'.
    const struct {
        string transport;
        string client;
        bool agree;
    } cases[] = {
        {"", "-tls1_2", true},
        {"", "-tls1_3", true},
        {"", "-tls1_1" + string(old_versions), false},
        {"sec-protocol=TLSv11", "-tls1_1" + string(old_versions), true},
        {"trusted-ca=ca.pem", "", true},
        {"trusted-ca=ca.pem", identity, true},
        {"trusted-ca=ca.pem", stranger, false},
        {"trusted-ca=ca.pem;client-auth=0", stranger, true},
        {"trusted-ca=ca.pem;tls-mutual=1", identity, true},
        {"trusted-ca=ca.pem;tls-mutual=1", "", false},
        {"trusted-ca=ca.pem;tls-mutual=on", "", false},
    };
    react = [](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_INPUT)
            ConnWrite(event.handle, event.data, static_cast<unsigned long>(event.size), nullptr);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.transport + " and " + c.client);
        use("tls=1;certificate=server.pem;certificate-key=server.key;" + c.transport);
        // Reset for each case, as it tells below whether the application has heard of a client.
        accepted = nullptr;
        const int port = serve();
        Program peer("openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(port) + " " + c.client,
                     "hello\n");
        EXPECT_TRUE(poll_until([&] { return peer.said("hello") || peer.ended(); }));
        EXPECT_EQ(peer.said("hello"), c.agree) << peer.said();
        EXPECT_EQ(peer.said("alert"), !c.agree) << peer.said();
        // A client that fails the handshake is not announced. The application gets neither a
        // handle nor an exception for it.
        EXPECT_EQ(accepted != nullptr, c.agree);
        for (const auto& [handle, of] : heard) EXPECT_THAT(of.events, Not(Contains(CONN_EVENT_EXCEPTION)));
        ConnClose(server, 0);
        if (accepted) ConnClose(accepted, 0);
        heard.clear();
    }
    use("tls=1");  // a server without a certificate
    const CONN_CREATE how = info();
    CONN_ADDRESS any;
    ConnInitPortAddress(&any, 0);
    // What is missing shows when the port is opened, and not with the first client.
    EXPECT_EQ(ConnCreateServer(&how, on_event, &any, 0, &server), CONN_ERROR_LISTEN);
}

// Both ends begin in clear text. The server upgrades first and gives 'go' along as its last clear
// message. The client takes it as its cue and upgrades within the callback, with a message of
// 100,000 bytes that is the first protected one. As a TLS record holds 16,384 bytes at most, it
// needs at least seven.
TEST_P(Tls, AnOpenConnectionIsUpgraded) {
    const int port = serve(CONN_PROTO_SIMPLE);
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_SIMPLE), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
    use("certificate=server.pem;certificate-key=server.key");
    const string several_records(100'000, 'p');
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_REQUEST && event.handle == client) {
            use("trusted-ca=ca.pem;tls-target-name-check=host");
            EXPECT_EQ(
                ConnUpgradeSecurity(client, properties, 0, several_records.data(), several_records.size()),
                CONN_SUCCESS);
        }
    };
    EXPECT_EQ(ConnUpgradeSecurity(accepted, properties, 1, "go", 2), CONN_SUCCESS);
    // The upgrade has been requested, but there are no keys yet. A write is refused in between,
    // since it could leave neither in clear text nor protected.
    EXPECT_EQ(ConnWrite(accepted, "too early", 9, nullptr), CONN_ERROR_STATE);
    ASSERT_TRUE(poll_until([&] { return !heard[accepted].messages.empty(); }));
    // 'go' alone: what was refused above must not arrive later.
    EXPECT_THAT(heard[client].messages, ElementsAre("go"));
    EXPECT_THAT(heard[accepted].messages, ElementsAre(several_records));
    for (CONN_HANDLE* end : {client, accepted})
        EXPECT_THAT(heard[end].events, Contains(CONN_EVENT_SECURITY_UPGRADED));
    // An upgrade can't be made twice.
    EXPECT_EQ(ConnUpgradeSecurity(accepted, properties, 1, nullptr, 0), CONN_ERROR_INIT);
}

// Its first bytes may be there by then: they are the peer's part of the handshake.
TEST_P(Tls, AnAcceptedConnectionIsUpgradedAtOnce) {
    use("certificate=server.pem;certificate-key=server.key");
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_ACCEPTED) return;
        const int fd = static_cast<int>(reinterpret_cast<intptr_t>(event.handle));
        // Waits for the client's first bytes on the socket, so that they are there before the
        // upgrade. Were they taken for clear input, the handshake would never get its beginning.
        EXPECT_EQ(_ConnScanSocket(fd, 1, 20'000, nullptr), CONN_SUCCESS);
        EXPECT_EQ(ConnUpgradeSecurity(event.handle, properties, 1, nullptr, 0), CONN_SUCCESS);
    };
    const int port = serve();
    Program peer("openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(port), "hello\n");
    EXPECT_TRUE(poll_until([&] { return heard[accepted].input == "hello\n"; })) << peer.said();
}

// The first message may have come with the end of the handshake.
TEST_P(Tls, AProtocolMayBeChosenWhenAConnectionIsAnnounced) {
    react = [&](CONN_EVENT& event) {
        protocol* table = &conn_simple_protocol;
        if (event.event == CONN_EVENT_CONNECTED) ConnWrite(event.handle, "hello", 5, nullptr);
        if (event.event != CONN_EVENT_ACCEPTED) return;
        EXPECT_EQ(ConnIoCtl(event.handle, CONNLIB_SET_PROTOCOL, &table, sizeof table), CONN_SUCCESS);
    };
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve();
    use("tls=1");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_SIMPLE), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return accepted && heard[accepted].events.size() > 2; }));
    // One whole message and without its length, which shows that the chosen protocol has read it.
    EXPECT_THAT(heard[accepted].messages, ElementsAre("hello"));
}

// Also when the application hears of several at once.
TEST_P(Tls, EachConnectionShowsItsOwnPeersCertificate) {
    std::vector<string> subjects;
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_ACCEPTED) return;
        const auto* info = static_cast<const _CONN_SECURE_CONNECTION_INFO*>(event.data);
        // Mutual TLS gives certificates on both sides: the peer's is different for each client,
        // and the own one is the server's for both.
        ASSERT_TRUE(info && info->rCertInfo && info->lCertInfo);
        subjects.push_back(info->rCertInfo->subject);
        EXPECT_THAT(info->lCertInfo->subject, testing::HasSubstr("server"));
        EXPECT_GT(info->rCertInfo->nExtensions, 0);
    };
    use("tls=1;certificate=server.pem;certificate-key=server.key;trusted-ca=ca.pem;tls-mutual=1");
    const string call = "openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(serve());
    Program alice(call + " -cert client.pem -key client.key");
    // Revoked, but welcome here, as the server is given no revocation list. It serves just as a
    // second name.
    Program mallory(call + " -cert revoked.pem -key revoked.key");
    CONNLIB_STATISTICS now{};
    // Waits by the library's count and not by events. With a network thread nobody polls here, so
    // that both connections are ready before the application hears of the first.
    for (Patience patience(30'000); now.accepted < 2 && !patience.is_over();) {
        if (GetParam() != CONN_NETWORK_THREAD) ConnPoll(CONN_POLL_ALL, 1, nullptr);
        ConnIoCtl(nullptr, CONNLIB_GET_STATISTICS, &now, sizeof now);
    }
    // Either of the two may have finished its handshake first, so the order is left open below.
    ASSERT_TRUE(poll_until([&] { return subjects.size() == 2; }));
    EXPECT_THAT(subjects,
                testing::UnorderedElementsAre(testing::HasSubstr("client"), testing::HasSubstr("revoked")));
}

// It can't be read yet, but nothing else is so short, except for what others say who don't speak ADDP.
TEST_P(Tls, AddpAnswersAPollThatWaitsBehindWhatIsWorkedOn) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which lets none wait
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const string call =
        "openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(serve(CONN_PROTO_ADDP));
    // A client that never speaks ADDP: it sends a length of 4 and 'work', and no greeting before
    // it.
    Program other(call, "\0\0\0\4work"s);
    ASSERT_TRUE(poll_until([&] { return accepted && !heard[accepted].messages.empty(); })) << other.said();
    CONN_HANDLE* const of_other = accepted;
    // The length of the protected poll differs with version and cipher. With its header of five
    // bytes, a record of six bytes is 28 long in TLS 1.3, 35 in TLS 1.2 with AES-GCM and 27 with
    // ChaCha20.
    for (const char* version : {" -tls1_3", " -tls1_2", " -tls1_2 -cipher ECDHE-ECDSA-CHACHA20-POLY1305"}) {
        SCOPED_TRACE(version);
        accepted = nullptr;
        // Six bytes that begin with 'p2I' introduce the client to ADDP, and a message 'work'
        // follows at once.
        Program peer(call + version, "p2I\0\0\0\0\0\0\4work"s);
        react = [&](CONN_EVENT& event) {
            if (event.event != CONN_EVENT_REQUEST || event.handle == of_other) return;
            // With its length this message has six bytes as well, just like a poll. Whoever went
            // by the size alone would answer it.
            other.tell("\0\0\0\2hi"s);
            peer.tell("p2P\0\0\1"s);
            // The callback doesn't return until the answer is out, but looks at both connections
            // meanwhile, as an application with long work might.
            for (Patience patience(30'000); !peer.said("p2p") && !patience.is_over();)
                for (CONN_HANDLE* each : {of_other, event.handle})
                    ConnPollConnection(each, CONN_POLL_CONNECTION | CONN_POLL_LOOK, 5, nullptr);
            EXPECT_TRUE(peer.said("p2p"));
        };
        EXPECT_TRUE(poll_until([&] { return accepted && !heard[accepted].messages.empty(); })) << peer.said();
    }
    // The client that has not spoken ADDP must not have received an answer to its six bytes.
    EXPECT_FALSE(other.said("p2p"));
}

// What the server has said of itself is still unread then.
TEST_P(Tls, AddpClientsMayWorkAsSoonAsTheyAreConnected) {
    if (GetParam() == CONN_NETWORK_THREAD) return;
    Program peer("openssl s_server -4 -accept 0 -cert server.pem -key server.key");
    const int port = port_of(peer);
    use("tls=1");
    XKVListAddString(properties, "protocol", "addp");
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_CONNECTED) return;
        // Sent from within the callback, so that the poll can't have been read before the
        // application began its work.
        peer.tell("p2P\0\0\1"s);
        for (Patience patience(30'000); !peer.said("p2p") && !patience.is_over();)
            ConnPollConnection(event.handle, CONN_POLL_CONNECTION | CONN_POLL_LOOK, 5, nullptr);
        EXPECT_TRUE(peer.said("p2p"));
    };
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_ADDP), CONN_SUCCESS);
    EXPECT_TRUE(poll_until([&] { return heard[client].events.size() > 1; })) << peer.said();
}

// All of it is protected only while the connection closes.
TEST_P(Tls, AClosingConnectionDeliversALongMessageFirst) {
    const string message(16'000'000, 'x');
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_ACCEPTED) return;
        EXPECT_EQ(ConnWrite(event.handle, message.data(), message.size(), nullptr), CONN_SUCCESS);
        // Below CONN_ERROR_INIT are success and 'pending', and both are right here.
        EXPECT_LT(ConnClose(event.handle, 1), CONN_ERROR_INIT);  // a network thread may have sent it all
    };
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve(CONN_PROTO_SIMPLE);
    use("tls=1;trusted-ca=ca.pem");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client, CONN_PROTO_SIMPLE), CONN_SUCCESS);
    // Waits for the end of the connection, so that a message that was cut short would show as
    // missing and not as late.
    ASSERT_TRUE(poll_until([&] { return heard[client].failure.perr != 0; }));
    EXPECT_THAT(heard[client].messages, ElementsAre(message));
}

// The client sends one byte and ends its sending half. The server reads that end while most of its
// answer of 8,000,000 bytes is still unsent, and must not take it for a reason to drop the rest.
TEST_P(Tls, WhoHasClosedHisHalfGetsALongAnswer) {
    const string answer(8'000'000, 'y');
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    // Null until connect() has stored the handle, since the callback compares it with that of each
    // event.
    CONN_HANDLE* client = nullptr;
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_CONNECTED) ConnWrite(event.handle, "x", 1, nullptr);
        // Once the output is empty the byte has left. The shutdown goes past TLS straight to the
        // socket, so the server sees TCP end without a farewell.
        if (event.event == CONN_EVENT_OUTPUT_EMPTY && event.handle == client)
            shutdown(quorvane::number_of(client), SHUT_WR);
        if (event.handle != accepted) return;
        if (event.event == CONN_EVENT_INPUT) ConnWrite(event.handle, answer.data(), answer.size(), nullptr);
        // The server hears of the end as an exception and closes at once, but in the way that
        // still lets its output leave.
        if (event.event == CONN_EVENT_EXCEPTION) ConnClose(event.handle, 1);
    };
    ASSERT_EQ(connect(serve(), CONN_ASYNC, &client), CONN_SUCCESS);
    EXPECT_TRUE(poll_until([&] { return heard[client].failure.perr != 0; }));
    EXPECT_EQ(heard[client].input.size(), answer.size());
}

// Whether it has yet to hear of the client, or works on its first message.
TEST_P(Tls, KeepAlivesAreAnsweredWhileTheApplicationWorks) {
    if (GetParam() != CONN_NETWORK_THREAD) return;  // others answer when the application polls
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve(CONN_PROTO_ADDP);
    Program peer("openssl s_client -quiet -connect 127.0.0.1:" + std::to_string(port));
    char number = 0;
    const auto expect_answer = [&] {
        // The last byte is a counter, which the answer has to repeat: 1 and 2 before the
        // application has heard of the client, 3 from within the callback of its first message. So
        // no earlier answer can pass for a later one.
        peer.tell("p2P\0\0"s + ++number);
        for (Patience patience(30'000); !peer.said("p2p\0\0"s + number); ConnSleep(1))
            ASSERT_FALSE(patience.is_over()) << "to " << int{number};
    };
    expect_answer();
    expect_answer();
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_REQUEST) expect_answer();
    };
    peer.tell("\0\0\0\5hello"s);
    ASSERT_TRUE(poll_until([&] { return !heard[accepted].messages.empty(); }));
    // The keep-alives belong to the protocol, and the application must not see them as messages.
    EXPECT_THAT(heard[accepted].messages, ElementsAre("hello"));
}

// The callback for input waits for more input, whose callback does the same, up to three deep.
// Each part has to be delivered once and in order, although the delivery of the one before hasn't
// returned yet.
TEST_P(Tls, CallbacksMayWaitForMoreWithinOneAnother) {
    string much;
    // The numbers from 0 to 299999, each with a space, are 1,988,890 bytes. As no stretch of them
    // repeats for long, parts that were swapped, lost or doubled would show.
    for (int i = 0; i < 300'000; ++i) much += std::to_string(i) + ' ';
    int depth = 0;
    react = [&](CONN_EVENT& event) {
        // The fourth level returns at once, which ends the nesting and lets the others see that
        // something has come.
        if (event.event != CONN_EVENT_INPUT || depth == 3) return;
        ++depth;
        // Taken before the wait, to tell new input from what is there. If all has come already,
        // nothing more will, and the wait has to end by that.
        const size_t before = heard[accepted].input.size();
        EXPECT_TRUE(
            poll_until([&] { return heard[accepted].input.size() > before || before == much.size(); }));
        --depth;
    };
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve();
    use("tls=1");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
    EXPECT_EQ(ConnWrite(client, much.data(), much.size(), nullptr), CONN_SUCCESS);
    EXPECT_TRUE(poll_until([&] { return heard[accepted].input.size() >= much.size(); }));
    // Compared outside of EXPECT_EQ, which would print two megabytes on failure.
    EXPECT_TRUE(heard[accepted].input == much);
}

// The application closes it, and then again, at once: it hears no more, but what it has written leaves.
TEST_P(Tls, APeerMayGoOnWhileTheLastOutputLeaves) {
    const string much(16'000'000, 'x');
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve();
    use("tls=1");
    CONN_HANDLE* client;
    ASSERT_EQ(connect(port, CONN_ASYNC, &client), CONN_SUCCESS);
    react = [&](CONN_EVENT& event) {
        if (event.event != CONN_EVENT_INPUT) return;
        if (event.handle == client) {
            ConnWrite(client, much.data(), 100'000, nullptr);
            return;
        }
        // The first input is enough: the server answers, closes, and must not be called for this
        // connection again.
        EXPECT_EQ(ConnWrite(event.handle, much.data(), much.size(), nullptr), CONN_SUCCESS);
        EXPECT_EQ(ConnClose(event.handle, 1), CONN_PENDING);
        // The second close finds the connection already closing. It is refused, and the output
        // that still waits isn't thrown away, as the size at the end shows.
        EXPECT_EQ(ConnClose(event.handle, 0), CONN_ERROR_STATE);
    };
    ASSERT_TRUE(poll_until([&] { return accepted != nullptr; }));
    EXPECT_EQ(ConnWrite(client, much.data(), 100'000, nullptr), CONN_SUCCESS);
    ASSERT_TRUE(poll_until([&] { return heard[client].failure.perr != 0; }));
    EXPECT_EQ(heard[client].input.size(), much.size());
}

// An answer to him costs as much as one to somebody who waits, and who would then give up, too.
TEST_P(Tls, WhoHasGivenUpGetsNoAnswer) {
    if (GetParam() == CONN_NETWORK_THREAD) return;  // which may read before he has
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const auto peer = Peer::connected(serve());
    peer->write("\x16\x3\x1\0\x4\x1\0\0\0"s);  // a greeting
    shutdown(peer->fd(), SHUT_WR);
    tcp_info state{};
    socklen_t size = sizeof state;
    // TCP gets to this state when the other side has acknowledged the end. Polling the server
    // earlier could let it see the greeting without the end behind it.
    for (; state.tcpi_state != TCP_FIN_WAIT2; ConnSleep(1))  // until the server's system knows
        ASSERT_EQ(getsockopt(peer->fd(), IPPROTO_TCP, TCP_INFO, &state, &size), 0);
    // The peer finds the end of the stream.
    EXPECT_TRUE(poll_until([&] { return peer->at_end(); }));
}

// As those of logs do, whose threads go on during exit().
TEST_P(Tls, ConnectionsAreMadeUntilTheProcessIsGone) {
    if (GetParam() != CONN_SINGLE_THREADED) return;
    // Client and server are both in this process. The server's side is announced after the
    // handshake, so 'accepted' says that TLS has worked on both ends.
    const auto shake_hands = [this] {
        use("tls=1;certificate=server.pem;certificate-key=server.key");
        accepted = nullptr;
        CONN_HANDLE* client;
        return connect(serve(), CONN_ASYNC, &client) == CONN_SUCCESS &&
               poll_until([&] { return accepted != nullptr; });
    };
    // Runs in the child process of EXPECT_EXIT. exit() doesn't unwind the stack, so the lambdas
    // that last_work refers to are still there when it runs. Its _exit replaces the code given to
    // exit(), with 0 if the late handshake has worked and 1 if not. So 2 or 3 would mean that
    // last_work was never called.
    const auto shake_hands_and_leave = [&] {
        TearDown();  // of the parent
        SetUp();
        last_work = [&] { _exit(shake_hands() ? 0 : 1); };
        std::exit(shake_hands() ? 2 : 3);
    };
    EXPECT_EXIT(shake_hands_and_leave(), testing::ExitedWithCode(0), "");
}

// Eight bytes arrive in clear text: a length of 1 with 'x', then three of the four bytes of the
// next length. The first message is delivered, the rest stays behind in the library.
TEST_P(Tls, ClearTextIsNotTakenForProtected) {
    const auto peer = peer_of_server(CONN_PROTO_SIMPLE);
    peer->write(string("\0\0\0\1x\0\0\0", 8));  // a message, and the start of another
    ASSERT_TRUE(poll_until([&] { return !heard[accepted].messages.empty(); }));
    use("certificate=server.pem;certificate-key=server.key");
    // The three bytes came without protection. If the upgrade went ahead, they could be joined to
    // what is protected later, so it is refused.
    EXPECT_EQ(ConnUpgradeSecurity(accepted, properties, 1, nullptr, 0), CONN_ERROR_STATE);
}

// Long and short messages of both at once. Short ones are forwarded in the packets in which they came.
TEST_P(Tls, ForwardersServeClearAndProtectedConnections) {
    if (GetParam() != CONN_SINGLE_THREADED) return;  // others have no messages in place
    std::vector<CONN_HANDLE*> all;
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_ACCEPTED) {
            // Asks for messages where they lie in the buffer, several to an event, instead of one
            // request each.
            EXPECT_EQ(ConnIoCtl(event.handle, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0), CONN_SUCCESS);
            all.push_back(event.handle);
        }
        if (event.event != CONN_EVENT_MESSAGES) return;
        auto& messages = *static_cast<ConnMessages*>(const_cast<void*>(event.data));
        // A message that comes with its packet is passed on with it; others are written anew from
        // their bytes.
        for (ConnMessage message; messages.next(message);)
            if (message.packet)
                ConnWritePackets(all.data(), 2, message.packet, message.data + message.size);
            else
                ConnWriteAll(all.data(), 2, message.data, message.size);
    };
    CONN_HANDLE *clear, *secured;
    ASSERT_EQ(connect(serve(CONN_PROTO_SIMPLE), CONN_ASYNC, &clear, CONN_PROTO_SIMPLE), CONN_SUCCESS);
    use("tls=1;certificate=server.pem;certificate-key=server.key");
    const int port = serve(CONN_PROTO_SIMPLE);
    use("tls=1;trusted-ca=ca.pem");
    ASSERT_EQ(connect(port, CONN_ASYNC, &secured, CONN_PROTO_SIMPLE), CONN_SUCCESS);
    // The callback writes to the first two handles of the list, so both must be there before
    // anything is sent.
    ASSERT_TRUE(poll_until([&] { return all.size() == 2; }));

    std::map<char, std::vector<string>> sent;  // by sender, as each message begins with it
    // Short and long ones alternate, so that one way of forwarding could overtake the other.
    // 16,380 and 16,381 lie close to the 16,384 bytes that a TLS record can hold.
    for (const size_t size : {3, 20, 16'380, 40, 16'381, 1'000'000, 5, 300'000, 1})
        for (const auto& [name, sender] : {std::pair('c', clear), std::pair('s', secured)}) {
            // The name of the sender, then a digit that counts its messages: the first from 'c' is
            // 'c000', the second 'c' and twenty times '1'. So a message that is mixed up with
            // another can be told from it.
            const string& text = sent[name].emplace_back(name + string(size, char('0' + sent[name].size())));
            ConnWrite(sender, text.data(), text.size(), nullptr);
        }
    for (CONN_HANDLE* each : {clear, secured}) {
        // Nine messages from each of the two senders make 18 for each receiver.
        EXPECT_TRUE(poll_until([&] { return heard[each].messages.size() == 2 * sent['c'].size(); }));
        // How the two senders' messages interleave is open, but those of one sender must keep
        // their order. So they are sorted by sender before they are compared.
        std::map<char, std::vector<string>> got;
        for (const string& text : heard[each].messages) got[text[0]].push_back(text);
        EXPECT_TRUE(got == sent);
    }
}

// As the program that renews them leaves them: the names stay, and lead to other files.
TEST_P(Tls, ARenewedCertificateIsServedOnceItsKeyIsThere) {
    // Certificate and key are renewed one after the other, and in between they don't match. During
    // that time the server has to go on with the old pair.
    if (GetParam() != CONN_SINGLE_THREADED) return;  // the module knows no modes
    const auto renew = [](const string& name, const string& target) {
        std::filesystem::remove(name);
        std::filesystem::create_symlink(target, name);
    };
    renew("live.pem", "server.pem");
    renew("live.key", "server.key");
    use("tls=1;certificate=live.pem;certificate-key=live.key");
    const string at = "127.0.0.1:" + std::to_string(serve());
    // Makes a new connection each time and reads from s_client's output whose certificate was
    // shown. The line about the verification comes after the subject, so the subject is complete
    // by then.
    const auto serves = [&](const string& owner) {
        Program peer("openssl s_client -nameopt RFC2253 -connect " + at, "\n");
        EXPECT_TRUE(poll_until([&] { return peer.said("Verification") || peer.ended(); })) << peer.said();
        return peer.said("subject=CN=" + owner);
    };
    EXPECT_TRUE(serves("server"));

    testing::internal::CaptureStderr();
    string log;
    // The new certificate is there, but its key isn't. Loading fails at the comparison of the two.
    renew("live.pem", "client.pem");
    // The files are looked at once a second at most, so it can take several connections until the
    // change is noticed. Each of them must still get the old certificate. The captured log is
    // collected piece by piece, since reading it ends the capture.
    EXPECT_TRUE(poll_until([&] {
        EXPECT_TRUE(serves("server"));
        log += testing::internal::GetCapturedStderr();
        testing::internal::CaptureStderr();
        return log.find("have changed and can't be used") != string::npos;
    }));
    renew("live.key", "client.key");
    // Again it may take a second until the key is noticed, so this asks repeatedly, too.
    EXPECT_TRUE(poll_until([&] { return serves("client"); }));
    log += testing::internal::GetCapturedStderr();
    // The first and the last place are the same, so the warning was given once and not with every
    // look at the files.
    EXPECT_EQ(log.find("can't be used"), log.rfind("can't be used")) << log;
}

// While one thread loads a new certificate, a second one asks for it. It has to wait for the new
// one instead of getting the old. A pipe in the place of the file holds the first in the middle of
// its reading for as long as the test needs.
TEST_P(Tls, WhoeverComesWhileARenewedCertificateIsReadHasItToo) {
    if (GetParam() != CONN_SINGLE_THREADED) return;
    CONN_SC_CONFIG config{};
    config.certificate = "read.pem";
    config.certificate_key = "server.key";
    const auto listen = [&] {  // which tells of a certificate that has expired
        // A connection that does nothing: the channel is asked only to listen, so no data passes
        // through it.
        struct : ISecuredConnection {
            int Write(const void*, int) override { return 0; }
            int HandleInput(const void*, int, void*) override { return 0; }
            int OnConnected(const _CONN_SECURE_CONNECTION_INFO*) override { return 0; }
            int OnException(const SCHANNEL_ERROR_INFO*) override { return 0; }
        } connection;
        ISChannel* channel;
        ASSERT_EQ(ISChannel_Create(&connection, &config, &channel), CONN_SUCCESS);
        channel->Listen(0, "");
        channel->Release();
    };
    std::filesystem::copy("server.pem", config.certificate);
    // Loads the good certificate first, so that there is an old one that could be handed out
    // wrongly.
    listen();

    testing::internal::CaptureStderr();
    ASSERT_EQ(mkfifo("pipe", 0600), 0);
    // A rename puts the pipe in the place of the file in one step, so there is no moment without a
    // file of that name.
    std::filesystem::rename("pipe", config.certificate);
    std::atomic<bool> is_reading = false;
    std::thread first([&] {
        // Goes on until a look at the files finds the pipe, since looks are at least a second
        // apart. The call that finds it doesn't return before the pipe has been filled and closed.
        for (; !is_reading; usleep(5000)) listen();
    });
    // Opening a pipe for writing waits for a reader, so past this line the first thread is known
    // to be inside the loading.
    std::ofstream pipe(config.certificate);  // opens when the first reads from it
    is_reading = true;
    std::filesystem::copy("expired.pem", "renewed.pem");
    // Now the name leads to an ordinary file again, while the first thread still reads from the
    // pipe, which lives on without a name. A second reader would thus not get stuck.
    std::filesystem::rename("renewed.pem", config.certificate);
    std::promise<void> is_coming;
    std::thread second([&] {
        is_coming.set_value();
        listen();
    });
    // Gives the second thread time to arrive before the first is let go.
    is_coming.get_future().wait();
    pipe << std::ifstream("expired.pem").rdbuf();
    pipe.close();
    first.join();
    second.join();
    const string log = testing::internal::GetCapturedStderr(), expired = "'read.pem' expired";
    // Different places mean that the text is there at least twice, once from each thread. The old
    // certificate hasn't expired and would leave no such line.
    EXPECT_NE(log.find(expired), log.rfind(expired)) << "one of them has the old one: " << log;
}

// The server's certificate stays the same and is believed at first. Only the list of what is
// revoked changes.
TEST_P(Tls, ARenewedRevocationListCountsForTheNextConnection) {
    if (GetParam() != CONN_SINGLE_THREADED) return;
    // In a folder OpenSSL finds a list by the hash of its issuer's name, with '.r0' for the first
    // one. The list from before the revocation is put there, which names nobody.
    const string make = "mkdir -p lists && cp before.pem lists/$(openssl crl -hash -noout -in before.pem).r0";
    ASSERT_EQ(system(make.c_str()), 0);
    Program peer("openssl s_server -4 -accept 0 -rev -cert revoked.pem -key revoked.key");
    const int port = port_of(peer);
    use("tls=1;trusted-ca=ca.pem;crl=lists");
    const auto result = [&] {
        CONN_HANDLE* client;
        EXPECT_EQ(connect(port, CONN_ASYNC, &client), CONN_SUCCESS);
        EXPECT_TRUE(poll_until([&] { return heard[client].events.size() > 1; }));
        const int failure = heard[client].failure.perr;
        ConnClose(client, 0);
        heard.clear();
        return failure;
    };
    // The list is found and has nothing against the server. Without any list the handshake would
    // fail already here.
    EXPECT_EQ(result(), 0);
    // Overwrites the file under its hashed name, the only one in the folder, so the name of the
    // file doesn't change.
    ASSERT_EQ(system("cat crl.pem >$(echo lists/*)"), 0);
    // Connections may still succeed until the folder is looked at again, so this repeats until one
    // is refused.
    EXPECT_TRUE(poll_until([&] {
        peer.said();  // or it waits until somebody reads that
        return result() == CONN_ERROR_SECURITY;
    }));
}

// No client is needed to hear of it, and the port opens all the same. The certificate was made
// with an end of 200102000000Z, midnight on 2 January 2020, which is the day in the log. It was
// signed for the server's key, hence that file.
TEST_P(Tls, AnExpiredCertificateIsToldWhenThePortOpens) {
    use("tls=1;certificate=expired.pem;certificate-key=server.key");
    testing::internal::CaptureStderr();
    serve();
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::HasSubstr("Certificate 'expired.pem' expired on 2020-01-02"));
}
