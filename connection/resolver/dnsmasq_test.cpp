// The resolver against a name server that nobody here wrote.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "connection/connlib.h"
#include "connection/resolver/queries.h"
#include "connection/testing/polling.h"

using namespace quorvane;

using testing::ElementsAre;
using testing::Pair;

namespace {

// no-resolv and no-hosts keep the machine's own settings out of the answers. Because of the local
// line, an unknown name under one.test gets "not found", whereas a name outside these domains,
// with no server to pass it on to, is refused. The address line answers for whatever name under
// many.test is asked. The empty field in the naptr line is the regexp, which a test expects as
// null.
constexpr char name_server_config[] = R"(
bind-interfaces
no-resolv
no-hosts
log-facility=/dev/null
local-ttl=300
host-record=host.one.test,10.1.2.3,2001:db8::1
cname=www.one.test,host.one.test
host-record=here.one.test,127.0.0.1
host-record=only.two.test,10.1.2.4
address=/many.test/10.1.2.5
srv-host=_log._tcp.test,host.one.test,7000,1,5
srv-host=_log._tcp.test,only.two.test,7001,2,6
naptr-record=pointer.test,100,10,S,SIP+D2U,,_log._tcp.test
local=/one.test/
)";

// A running dnsmasq with a loopback address of its own, so that tests may run side by side.
class NameServer {
public:
    explicit NameServer(int port) : port_(port) {
        // The stream is a temporary, so the file is complete and closed before dnsmasq reads it.
        // Started by root, the server stays root instead of changing to another user.
        std::ofstream(files_ + ".conf")
            << name_server_config << "listen-address=" << address() << "\nport=" << port
            << "\nuser=" << (getuid() == 0 ? "root" : "") << "\npid-file=" << files_ << ".pid\n";
        // It goes into the background as soon as it listens.
        EXPECT_EQ(std::system(("dnsmasq --conf-file=" + files_ + ".conf").c_str()), 0);
    }
    ~NameServer() {
        pid_t process = 0;
        // The daemon has detached itself, so its process number comes from its pid file. If that
        // can't be read, kill is skipped: with process 0 it would hit the test's own process
        // group.
        if (std::ifstream(files_ + ".pid") >> process) kill(process, SIGKILL);
        // A process ended by SIGKILL can't remove its pid file itself.
        for (const char* kind : {".conf", ".pid"}) std::remove((files_ + kind).c_str());
    }
    NameServer(const NameServer&) = delete;
    NameServer& operator=(const NameServer&) = delete;

    // The same in a process that a test forks off.
    static const std::string& address() {
        // Made once from the low 16 bits of the process number: 4660, or 0x1234, gives
        // 127.53.18.52. Being static, the text is inherited by a forked child, whose own number
        // would lead to an address where nobody listens.
        static const std::string own =
            "127.53." + std::to_string(getpid() >> 8 & 0xFF) + "." + std::to_string(getpid() & 0xFF);
        return own;
    }

    // Asker sends over an IPv4 socket with the size of a sockaddr_in, so this has to yield an IPv4
    // address.
    CONN_SOCKADDR socket_address() const {
        CONN_ADDRESS found;
        ConnInitHostPortAddress(&found, address().c_str(), port_);
        ConnAddressGetSockAddrLocal(&found, &found);
        return found.addr.saddr;
    }

private:
    const int port_;
    const std::string files_ = testing::TempDir() + "dnsmasq_" + address();
};

// Looks up one name after the other, over a socket of its own.
class Asker {
public:
    // The order of the domains matters: "only" fails in one.test before two.test knows it.
    explicit Asker(const CONN_SOCKADDR& server) : config_{{server}, {"one.test", "two.test"}} {}
    ~Asker() { close(socket_); }
    Asker(const Asker&) = delete;
    Asker& operator=(const Asker&) = delete;

    // Does by hand what the library does around gdns_queries: sends its messages, feeds it
    // datagrams, runs its timer and collects what it found. Null means that the name was not found
    // or that time ran out; the second also fails the test. Use the record before the next
    // look-up, which replaces last_.
    template <class Record>
    const Record* look_up(int type, const char* name) {
        queries_.gdns_resolve(type, name, 1, nullptr, g_clock64());
        for (const int64_t end = g_clock64() + 10000; g_clock64() < end;) {
            for (const auto& message : queries_.take_messages())
                sendto(socket_, message.bytes.data(), message.bytes.size(), 0,
                       reinterpret_cast<const sockaddr*>(&message.server), sizeof(sockaddr_in));
            receive();
            queries_.gdns_timer(g_clock64());
            for (const auto& found : queries_.take_notifications()) {
                // Holding the shared pointer keeps the record alive after the list of
                // notifications is gone.
                last_ = found.data;
                return static_cast<const Record*>(last_.get());
            }
        }
        ADD_FAILURE() << "no answer for " << name;
        return nullptr;
    }

private:
    void receive() {
        pollfd waited = {socket_, POLLIN, 0};
        // The wait ends after 100 ms even if nothing arrives, so that look_up gets on to the timer
        // and its own time limit.
        if (poll(&waited, 1, 100) <= 0) return;
        uint8_t datagram[4096];
        CONN_SOCKADDR sender = {};
        socklen_t size = sizeof sender;
        const ssize_t length =
            recvfrom(socket_, datagram, sizeof datagram, 0, reinterpret_cast<sockaddr*>(&sender), &size);
        // An error, -1, and an empty datagram are both dropped; the sender goes along with the
        // bytes.
        if (length > 0)
            queries_.gdns_process_result(sender, datagram, static_cast<size_t>(length), g_clock64());
    }

    const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
    const gdns_config config_;
    gdns_cache cache_;
    // Declared after config_ and cache_, because members are built in this order and this one is
    // built from those two.
    gdns_queries queries_{config_, cache_};
    std::shared_ptr<void> last_;
};

// A null host, as for a name not found, gives an empty text. The copy into a string matters, since
// inet_ntoa reuses its buffer on the next call. Just the first address is looked at.
std::string ip_of(const hostent* host) {
    return host ? inet_ntoa(*reinterpret_cast<in_addr*>(host->h_addr_list[0])) : "";
}

}  // namespace

TEST(DnsmasqTest, AnswersEveryKindOfQuestion) {
    // A port above 1023, so this test needs no root.
    const NameServer server(10053);
    Asker asker(server.socket_address());

    const hostent* host = asker.look_up<hostent>(ns_t_a, "www.one.test");
    EXPECT_EQ(ip_of(host), "10.1.2.3");
    // The name asked for is a CNAME: the host carries the name it leads to, and the one asked for
    // becomes an alias.
    EXPECT_STREQ(host->h_name, "host.one.test");
    EXPECT_STREQ(host->h_aliases[0], "www.one.test");
    host = asker.look_up<hostent>(ns_t_ptr, "3.2.1.10.in-addr.arpa");
    EXPECT_EQ(ip_of(host), "10.1.2.3");
    EXPECT_STREQ(host->h_name, "host.one.test");

    // With the search list: the second domain knows the name. A server that refuses a name ends it.
    EXPECT_EQ(ip_of(asker.look_up<hostent>(ns_t_a, "only")), "10.1.2.4");
    // The dot at the end marks the name as complete, so the search list is left out.
    EXPECT_EQ(asker.look_up<hostent>(ns_t_a, "unknown.one.test."), nullptr);
    EXPECT_EQ(asker.look_up<hostent>(ns_t_a, "refused.example."), nullptr);

    // Keyed by priority, so the test doesn't depend on the order of the records in the list.
    std::map<int, std::string> targets;
    for (auto* service = asker.look_up<rd_srv>(ns_t_srv, "_log._tcp.test"); service; service = service->next)
        targets[service->priority] = service->target + std::string(" ") + std::to_string(service->port) +
                                     " " + std::to_string(service->weight);
    EXPECT_THAT(targets, ElementsAre(Pair(1, "host.one.test 7000 5"), Pair(2, "only.two.test 7001 6")));

    const auto* pointer = asker.look_up<rd_naptr>(ns_t_naptr, "pointer.test");
    ASSERT_TRUE(pointer && !pointer->next);
    EXPECT_EQ(pointer->order, 100);
    EXPECT_EQ(pointer->preference, 10);
    EXPECT_STREQ(pointer->flags, "S");
    EXPECT_STREQ(pointer->service, "SIP+D2U");
    EXPECT_EQ(pointer->regexp, nullptr);
    EXPECT_STREQ(pointer->replacement, "_log._tcp.test");

    // A lambda of its own, as ASSERT_TRUE returns from the function around it. The search list
    // completes "host"; the IPv6 address comes first, the IPv4 one after it in its mapped form.
    const auto both_families = [&] {
        conn_enable_ipv6();
        const auto* list = asker.look_up<rd_aaaa>(ns_t_aaaa, "host");
        ASSERT_TRUE(list && list->next);
        char text[64];
        EXPECT_STREQ(ConnAddressToStringDebug(&list->addr, text, sizeof text), "[2001:db8::1]:0");
        EXPECT_STREQ(ConnAddressToStringDebug(&list->next->addr, text, sizeof text), "[::ffff:10.1.2.3]:0");
    };
    // Enabling IPv6 lasts for the life of a process, so this runs in a child. Its failed checks
    // reach the parent as exit code 1. std::exit doesn't destroy local objects, so the child
    // leaves the name server running.
    EXPECT_EXIT((both_families(), std::exit(testing::Test::HasFailure())), testing::ExitedWithCode(0), "");
}

// Through the library, whose resolver always asks port 53.
class LibraryDnsmasqTest : public testing::Test {
protected:
    void SetUp() override {
        gdns_config system;
        gdns_load_resolv_conf("/etc/resolv.conf", &system);
        // Binding port 53 takes root. The check precedes the start of the server, so a skipped
        // test leaves none behind.
        if (getuid() != 0 || system.gdns_server.empty())
            GTEST_SKIP() << "needs root, and a nameserver in resolv.conf";
        name_server_.emplace(53);
    }

private:
    std::optional<NameServer> name_server_;
};

std::vector<std::string> told;

void tell(int, void* user_data, int status, hostent* host, time_t) {
    told.push_back(static_cast<const char*>(user_data) + std::to_string(status) + ip_of(host));
}

// One full round in the given mode: start, look-ups through a client, connections by name,
// cleanup. It runs several times in one process, so it resets the globals that it uses.
void look_up_and_connect(int mode, bool enables_ipv6 = false) {
    told.clear();
    ASSERT_EQ(conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, mode), 0);
    if (enables_ipv6) conn_enable_ipv6();  // when the resolver has its socket, as section "common" does
    gdns_set_gdns_server(NameServer::address().c_str());

    char first[] = "first ", second[] = "second ";
    hostent* host = nullptr;
    const int client = gdns_open(tell, 0);
    const int request = gdns_gethostbyname(client, "www.one.test", &host, nullptr, first);
    ASSERT_GT(request, 0);
    // The same question while the first is still open: the request number differs above its low 16
    // bits, which are the message id, so request 5 would be followed by 65541. Each request still
    // gets its own callback with its own user data.
    EXPECT_EQ(gdns_gethostbyname(client, "www.one.test", &host, nullptr, second), request + 65536);
    EXPECT_GT(gdns_gethostbyname(client, "unknown.one.test.", &host, nullptr, first), 0);
    ASSERT_TRUE(poll_until([] { return told.size() == 3; }));
    EXPECT_THAT(told, testing::UnorderedElementsAre("first 010.1.2.3", "second 010.1.2.3", "first -1"));
    EXPECT_EQ(gdns_gethostbyname(client, "host.one.test", &host, nullptr, nullptr), 0);
    EXPECT_EQ(ip_of(host), "10.1.2.3");
    rd_aaaa* address = nullptr;
    EXPECT_EQ(gdns_getaddrinfo(client, "localhost", &address, nullptr, nullptr, 0, RES_IPV4_V6), 0);

    // A closed client's handle doesn't fit the next one in its slot.
    EXPECT_EQ(gdns_close(client), 0);
    EXPECT_EQ(gdns_close(client), GDNS_INVALID_HANDLE);
    EXPECT_NE(gdns_open(tell, 0), client);

    // From here on connections look names up through the resolver. here.one.test is known to the
    // test's name server alone, so a connection shows that it was asked.
    conn_gdns_enabled = 1;
    // Port 0 lets the system choose; conn_get_sock_name then tells which port it took.
    const int server = conn_create_server(0, 5, nullptr, nullptr, nullptr);
    int port = 0;
    conn_get_sock_name(server, &port);
    // Static, because a lambda passed as a plain function pointer can't capture. It is set to 0
    // separately, since the initialisation happens once but the function runs once per mode.
    static int connected;
    connected = 0;
    const auto on_connected = [](int) { return ++connected; };
    EXPECT_GE(conn_async_connect_to_server("here.one.test", port, on_connected, nullptr, nullptr), 0);
    EXPECT_TRUE(poll_until([] { return connected == 1; }));
    static int failed;
    failed = 0;
    const auto on_failed = [](int) { return ++failed; };
    // The call itself succeeds even for an unknown name: the failure comes later, through
    // on_failed.
    EXPECT_GE(conn_async_connect_to_server("unknown.one.test.", port, nullptr, on_failed, nullptr), 0);
    EXPECT_TRUE(poll_until([] { return failed == 1; }));
    // Global, so it is put back for the next round.
    conn_gdns_enabled = 0;
    conn_cleanup();
}

TEST_F(LibraryDnsmasqTest, ServesConnectionsInEveryMode) {
    // One after the other in the same process, so this also checks that the library starts again
    // after conn_cleanup.
    for (const int mode : {CONN_SINGLE_THREADED, CONN_MULTI_THREADED, CONN_NETWORK_THREAD})
        look_up_and_connect(mode);
    // IPv6 can't be switched off again: a process of its own.
    EXPECT_EXIT((conn_enable_ipv6(), look_up_and_connect(CONN_SINGLE_THREADED), std::exit(HasFailure())),
                testing::ExitedWithCode(0), "");
    // Here IPv6 is enabled after the start of the library, above before it.
    EXPECT_EXIT((look_up_and_connect(CONN_SINGLE_THREADED, true), std::exit(HasFailure())),
                testing::ExitedWithCode(0), "");
}

// Four threads ask for the same fifty names at once, each through its own client. An answer may
// come at once from the cache or later through the callback, perhaps on another thread, so the
// counters that callbacks touch are atomic.
TEST_F(LibraryDnsmasqTest, ServesSeveralThreads) {
    constexpr int threads = 4, names = 50;
    static std::atomic<int> right;
    right = 0;
    const auto tell = [](int, void* told, int, void* host, time_t) {
        // Counted before `told`: once the asking thread sees its last answer told, `right`
        // includes it, and the callback no longer needs that thread's counter.
        right += ip_of(static_cast<hostent*>(host)) == "10.1.2.5";
        ++*static_cast<std::atomic<int>*>(told);
    };
    ASSERT_EQ(conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, CONN_MULTI_THREADED), 0);
    gdns_set_gdns_server(NameServer::address().c_str());
    std::vector<std::thread> running;
    for (int i = 0; i < threads; i++)
        running.emplace_back([&] {
            const int client = gdns_open_2(tell, 0);
            int asked = 0;
            // Lives on this thread's stack while callbacks write to it through the user data,
            // which is why the thread waits for its answers before it leaves.
            std::atomic<int> told = 0;
            for (int name = 0; name < names; name++) {
                hostent* host = nullptr;
                const std::string text = "name" + std::to_string(name) + ".many.test";
                const int result = gdns_gethostbyname(client, text.c_str(), &host, nullptr, &told);
                if (result > 0)
                    ++asked;
                else
                    right += result == 0 && ip_of(host) == "10.1.2.5";
                // A short poll between questions lets answers in while others are still being
                // asked.
                ConnPoll(CONN_POLL_ALL, 1, nullptr);
            }
            // `told` may run ahead of `asked` for a moment, when an answer arrives before the call
            // that asked has returned. Compared after the last question, the two have to meet.
            for (Patience patience(20000); told < asked && !patience.is_over();)
                ConnPoll(CONN_POLL_ALL, 10, nullptr);
            EXPECT_EQ(told, asked);
            gdns_close(client);
        });
    for (std::thread& thread : running) thread.join();
    // 4 times 50 makes 200 right answers, whichever way each one came.
    EXPECT_EQ(right, threads * names);
    conn_cleanup();
}
