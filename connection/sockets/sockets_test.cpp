// The socket-style calls as programs use them: one thread, handlers and queues.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdarg>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "connection/connlib.h"
#include "connection/testing/application.h"
#include "connection/testing/polling.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// What the handlers below have been called with.
std::vector<int> accepted, connected, failed;
std::vector<unsigned long> expired;
std::string printed;

void on_accepted(int fd) {
    accepted.push_back(fd);
}
int on_connected(int fd) {
    return connected.push_back(fd), 0;
}
int on_failed(int fd) {
    return failed.push_back(fd), 0;
}
void on_server_failed(int fd) {
    failed.push_back(fd);
}
void on_timer(unsigned long arg) {
    expired.push_back(arg);
}

int print(void*, int, const char* format, va_list args) {
    char text[1024];
    const int length = vsnprintf(text, sizeof text, format, args);
    printed += text;
    return length;
}

std::string take_message(conn_queue& queue) {
    const std::unique_ptr<request, void (*)(request*)> message(conn_get_request_from_queue(&queue),
                                                               conn_free_request);
    return message ? std::string(reinterpret_cast<char*>(message->req_data),
                                 static_cast<size_t>(message->req_length))
                   : "";
}

void write(int fd, std::string text) {
    EXPECT_EQ(conn_write(fd, reinterpret_cast<unsigned char*>(text.data()), static_cast<int>(text.size())),
              0);
}

struct FreeList {
    void operator()(XKVList* list) const { XKVListFree(list); }
};
using List = std::unique_ptr<XKVList, FreeList>;

class SocketsTest : public testing::Test {
protected:
    SocketsTest() {
        for (auto* calls : {&accepted, &connected, &failed}) calls->clear();
        expired.clear();
        printed.clear();
        comlib_set_print_func(nullptr, print);
        conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED);
    }
    ~SocketsTest() override {
        conn_cleanup();
        conn_free_queue(&at_server);
        conn_free_queue(&at_client);
        comlib_set_print_func(nullptr, [](void*, int, const char* format, va_list args) {
            return vfprintf(stderr, format, args);
        });
    }

    static bool poll_until(const std::function<bool()>& done) {
        for (Patience patience(30'000); !done() && !patience.is_over();)
            conn_multi_scan(nullptr, 100, CONN_POLL_ALL);
        return done();
    }

    int start_server() {
        const int server = conn_create_server(0, 5, on_accepted, on_server_failed, &at_server);
        EXPECT_EQ(conn_get_sock_name(server, &port), 0);
        return server;
    }

    conn_queue at_server{}, at_client{};
    int port = 0;
};

}  // namespace

TEST_F(SocketsTest, CarryMessagesBothWays) {
    const int server = start_server();
    const int client = conn_async_connect_to_server("127.0.0.1", port, on_connected, on_failed, &at_client);
    ASSERT_TRUE(poll_until([] { return !connected.empty(); }));
    EXPECT_THAT(connected, ElementsAre(client));
    write(client, "question");
    ASSERT_TRUE(poll_until([&] { return !conn_queue_is_empty(&at_server); }));
    EXPECT_EQ(conn_get_parent_sock(accepted.at(0)), server);
    EXPECT_EQ(conn_read(accepted[0]), 1);
    EXPECT_EQ(take_message(at_server), "question");
    write(accepted[0], "answer");
    ASSERT_TRUE(poll_until([&] { return !conn_queue_is_empty(&at_client); }));
    EXPECT_EQ(take_message(at_client), "answer");

    char host[256];
    int peer_port = 0;
    EXPECT_EQ(conn_get_peer_name(client, host, &peer_port), 0);
    EXPECT_STREQ(host, "127.0.0.1");
    EXPECT_EQ(peer_port, port);
    EXPECT_EQ(conn_find_no_lock(client)->conn_type, CONN_ASYNC_CLIENT);
    EXPECT_EQ(conn_output_queue_status(client), 0);

    // The other end hears of a close.
    EXPECT_EQ(conn_close(accepted[0]), 0);
    ASSERT_TRUE(poll_until([] { return !failed.empty(); }));
    EXPECT_THAT(failed, ElementsAre(client));
    EXPECT_EQ(conn_close(client), 0);
    EXPECT_EQ(conn_is_valid(client), 0);
    EXPECT_EQ(conn_alive(client), -1);
    EXPECT_EQ(conn_output_queue_status(client), -1);
    EXPECT_EQ(conn_close(client), -1);
}

TEST_F(SocketsTest, ConnectAsAParameterListSays) {
    start_server();
    const List numbers(XKVListCreate()), texts(XKVListCreate()), incomplete(XKVListCreate());
    conn_cfg_add_inet_addr(numbers.get(), "127.0.0.1", port);
    XKVListAddString(numbers.get(), "protocol", "DEFAULT");
    XKVListAddInt(numbers.get(), "timeout", 5000);
    conn_cfg_add_local_addr(numbers.get(), "127.0.0.2", 0);
    conn_cfg_parse_properties(("hostname = 127.0.0.1; port = " + std::to_string(port)).c_str(), texts.get());
    XKVListAddString(incomplete.get(), "host", "127.0.0.1");
    for (const int mode : {0, int{CONN_MODE_ASYNC}}) {
        for (const List* params : {&numbers, &texts}) {
            const int client = conn_connect(mode, params->get(), on_connected, on_failed, &at_client);
            ASSERT_GE(client, 0);
            EXPECT_TRUE(poll_until([&] { return conn_read(client) == 0 && !accepted.empty(); }));
            if (params == &numbers) {
                EXPECT_EQ(conn_find_no_lock(client)->conn_flags, mode + 5000 * 1024);
                char from[256];
                int any;
                EXPECT_EQ(conn_get_peer_name(accepted.at(0), from, &any), 0);
                EXPECT_STREQ(from, "127.0.0.2");
            }
            accepted.clear();
        }
        EXPECT_EQ(conn_connect(mode, incomplete.get(), on_connected, on_failed, &at_client), -1);
        EXPECT_EQ(conn_connect(mode, nullptr, on_connected, on_failed, &at_client), -1);
    }
}

TEST_F(SocketsTest, ServersRefuseWhatTheyCannotServe) {
    const List no_path(XKVListCreate()), high_port(XKVListCreate()), named(XKVListCreate());
    XKVListAddInt(high_port.get(), "port", 70000);
    const struct {
        int mode;
        const List& params;
        const char* reason;
    } cases[] = {{CONN_MODE_UNIX | CONN_MODE_UDP, no_path, "!(mode&C2K_PROTO_UDP)"},
                 {CONN_MODE_UNIX, no_path, "unix path is not specified\n"},
                 {0, high_port, "invalid port number 70000\n"}};
    for (const auto& [mode, params, reason] : cases) {
        printed.clear();
        EXPECT_EQ(conn_new_server(mode, params.get(), on_accepted, on_server_failed, nullptr), -1);
        EXPECT_THAT(printed, HasSubstr(reason));
    }
    conn_cfg_add_inet_socket(named.get(), 0, 7);
    XKVListAddString(named.get(), "name", "message server");
    const int server = conn_new_server(0, named.get(), on_accepted, on_server_failed, nullptr);
    ASSERT_GE(server, 0);
    EXPECT_STREQ(conn_find_no_lock(server)->server_description, "message server");
}

TEST_F(SocketsTest, DatagramsComeWithTheirSender) {
    const auto exchange = [this] {
        static conn_queue received;
        const auto handler = [](conn_queue* queue) { conn_append_queue(&received, queue); };
        const int one = conn_create_udp_connection(nullptr, nullptr, on_server_failed, handler, nullptr);
        ASSERT_EQ(conn_get_sock_name(one, &port), 0);
        sockaddr_in to = {AF_INET, htons(static_cast<uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
        const int other = conn_create_udp_connection(nullptr, &to, on_server_failed, handler, nullptr);
        EXPECT_EQ(conn_sendto(other, "there", 5, nullptr), 0);
        ASSERT_TRUE(poll_until([] { return received.q_head; }));
        sockaddr_in sender = {};
        EXPECT_EQ(conn_udp_get_addr(received.q_head, &sender), 0);
        EXPECT_EQ(take_message(received), "there");
        EXPECT_EQ(conn_sendto(one, "back", 4, &sender), 0);
        ASSERT_TRUE(poll_until([] { return received.q_head; }));
        EXPECT_EQ(received.q_head->req_socket, other);
        EXPECT_EQ(take_message(received), "back");
    };
    exchange();
    // In a process of its own, since nothing turns IPv6 off again.
    EXPECT_EXIT((conn_enable_ipv6(), exchange(), _exit(HasFailure())), testing::ExitedWithCode(0), "");

    request_ex from_ipv6{};
    from_ipv6.addr.sa_family = AF_INET6;
    sockaddr_in sender;
    EXPECT_EQ(conn_udp_get_addr(&from_ipv6, &sender), 1);
    EXPECT_EQ(sender.sin_family, 0) << "so that nobody answers to it";
}

TEST_F(SocketsTest, WatchADescriptorOfTheProgram) {
    static int readable;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    ASSERT_EQ(conn_register_input_handler(ends[0],
                                          [](int fd) {
                                              char byte;
                                              readable += static_cast<int>(read(fd, &byte, 1));
                                          }),
              0);
    ASSERT_EQ(::write(ends[1], "x", 1), 1);
    EXPECT_TRUE(poll_until([] { return readable == 1; }));
    EXPECT_EQ(conn_unregister_input_handler(ends[0]), 0);
    EXPECT_EQ(conn_is_valid(ends[0]), 0);
    EXPECT_EQ(conn_unregister_input_handler(ends[0]), -1);
    EXPECT_EQ(close(ends[0]), 0);
    EXPECT_EQ(close(ends[1]), 0);
}

TEST_F(SocketsTest, TimersCallTheirFunctionOnce) {
    EXPECT_EQ(conn_add_timer(1, nullptr, 0), 0u);
    EXPECT_NE(conn_add_timer(10, on_timer, 1), 0u);
    EXPECT_NE(conn_add_bkgnd_timer(on_timer, 3), 0u);
    const unsigned long deleted = conn_add_timer(20, on_timer, 2);
    conn_delete_timer(deleted);
    EXPECT_EQ(printed.find("timer not found"), std::string::npos);
    conn_delete_timer(deleted);
    EXPECT_THAT(printed, HasSubstr("timer not found\n"));
    for (int i = 0; i < 5; i++) conn_multi_scan(nullptr, 20, CONN_POLL_ALL);
    EXPECT_THAT(expired, testing::UnorderedElementsAre(1, 3));
}

TEST_F(SocketsTest, TheMainLoopEndsWhenToldTo) {
    conn_add_timer(
        50, [](unsigned long) { conn_shutdown(); }, 0);
    conn_main_loop();
    EXPECT_EQ(conn_multi_scan(nullptr, 0, CONN_POLL_ALL), -1);
}

TEST_F(SocketsTest, ATimerLeavesTheSetOfAScanAlone) {
    conn_cleanup();
    conn_startup_ex(0, nullptr, CONN_PROVIDER_SELECT, CONN_SINGLE_THREADED);
    const int server = start_server();
    fd_set set{};
    FD_SET(server, &set);
    conn_add_timer(1, on_timer, 1);
    while (expired.empty()) ASSERT_EQ(conn_multi_scan(&set, 5000, CONN_POLL_ALL), -2);
    EXPECT_TRUE(FD_ISSET(server, &set));
}

TEST_F(SocketsTest, NothingIsLeftAfterEitherCleanup) {
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
    EXPECT_EQ(conn_multi_scan(nullptr, 0, CONN_POLL_ALL), -1);
    EXPECT_EQ(ConnGetInstance(nullptr), CONN_ERROR_INIT);
}

// A thread of the library has the message, and the program looks for it after its own change.
TEST_F(SocketsTest, AMessageThatWaitedIsInTheQueueOfNow) {
    conn_cleanup();
    conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, CONN_NETWORK_THREAD);
    static conn_queue* named;
    named = nullptr;
    start_server();
    const int client = conn_connect_to_server("127.0.0.1", port, on_failed, &at_client);
    ASSERT_TRUE(poll_until([] { return !accepted.empty(); }));
    write(client, "question");
    while (conn_read(accepted[0]) == 0) usleep(1000);
    conn_queue next{};
    conn_change_request_handler(
        accepted[0], [](conn_queue* queue) { named = queue; }, &next);
    ASSERT_TRUE(poll_until([] { return named; }));
    EXPECT_EQ(named, &next);
    EXPECT_EQ(take_message(next), "question");
    conn_close(accepted[0]);
}

TEST_F(SocketsTest, ScansTellWhetherAnythingHappened) {
    const int server = start_server();
    EXPECT_EQ(conn_scan_socket_msec(-1, 0, CONN_POLL_ALL), -1);
    EXPECT_EQ(conn_scan_socket_msec(server, 10, CONN_POLL_ALL), -2);
    timeval past = {1, 0};
    EXPECT_EQ(conn_multi_scan_stv(nullptr, &past, CONN_POLL_ALL), -2);

    // A program that polls without handlers learns how many messages wait.
    const int client = conn_connect_to_server("127.0.0.1", port, on_failed, &at_client);
    write(client, "question");  // by which the server learns what the client speaks
    ASSERT_TRUE(poll_until([&] { return !conn_queue_is_empty(&at_server); }));
    write(accepted.at(0), "answer");
    conn_scan_socket_msec(accepted[0], 0, CONN_POLL_ALL);
    EXPECT_EQ(conn_scan_input(client, 1), 1);
    EXPECT_EQ(take_message(at_client), "answer");

    // The end of the connection is news first, and an error from then on.
    conn_close(accepted[0]);
    EXPECT_EQ(conn_scan_input(client, 1), 0);
    EXPECT_THAT(failed, ElementsAre(client));
    EXPECT_EQ(conn_scan_input(client, 1), -1);
}

TEST_F(SocketsTest, AScanEndsWhenTheOutputHasLeft) {
    start_server();
    const auto peer = Peer::connected(port);
    ASSERT_TRUE(poll_until([] { return !accepted.empty(); }));
    write(accepted[0], std::string(10'000'000, 'x'));
    std::thread reader([&] {
        for (std::string some(65536, '\0'); recv(peer->fd(), some.data(), some.size(), 0) > 0;) {
        }
    });
    while (conn_output_queue_length(accepted[0]) > 0)
        EXPECT_NE(conn_scan_socket(accepted[0], 8, CONN_POLL_ALL), -2);
    conn_close(accepted[0]);
    reader.join();
}

TEST(RequestQueueTest, MovesAndClearsTheMessagesOfOneConnection) {
    const auto contents = [](const conn_queue& queue) {
        std::string sockets;
        const request* last = nullptr;
        for (const request* each = queue.q_head; each; last = each, each = each->req_next) {
            EXPECT_EQ(each->req_prev, last);
            sockets += std::to_string(each->req_socket);
        }
        EXPECT_TRUE(!last || queue.q_tail == last);
        return sockets;
    };
    const auto fill = [](conn_queue& queue, std::initializer_list<int> sockets) {
        unsigned char byte = 'x';
        for (const int socket : sockets) conn_add_data_to_queue(&queue, &byte, 1, socket, 1);
    };
    conn_queue from{}, to{};
    fill(from, {1, 2, 1, 3, 1});
    fill(to, {4});
    conn_move_queue(&to, &from, 1);
    EXPECT_EQ(contents(from), "23");
    EXPECT_EQ(contents(to), "4111");
    conn_clear_queue(&to, 4);
    conn_clear_queue(&from, 3);
    conn_append_queue(&to, &from);
    EXPECT_EQ(contents(to), "1112");
    EXPECT_EQ(contents(from), "");
    EXPECT_EQ(conn_add_data_to_queue(&from, nullptr, 0, 5, 1)->req_data, nullptr);
    conn_free_queue(&from);
    conn_free_queue(&to);
    EXPECT_EQ(conn_get_request_from_queue(&to), nullptr);
    EXPECT_TRUE(conn_queue_is_empty(nullptr));
}

TEST(SocketHelpersTest, ChangeOnlyWhatTheyName) {
    const int fd = socket(AF_INET, SOCK_STREAM, 0);
    fcntl(fd, F_SETFL, O_APPEND);
    EXPECT_EQ(conn_set_non_blocking(fd, 1), 0);
    EXPECT_EQ(fcntl(fd, F_GETFL) & (O_NONBLOCK | O_APPEND), O_NONBLOCK | O_APPEND);
    EXPECT_EQ(conn_set_non_blocking(fd, 0), 0);
    EXPECT_EQ(fcntl(fd, F_GETFL) & (O_NONBLOCK | O_APPEND), O_APPEND);
    EXPECT_EQ(conn_set_nodelay(fd, 1), 0);
    EXPECT_EQ(conn_set_tos(fd, 0x10), 0);
    EXPECT_EQ(conn_set_tos(fd, 256), 0);
    EXPECT_EQ(conn_get_tos(fd), 0x10);
    int ready = 0;
    EXPECT_EQ(_ConnScanSocket(STDIN_FILENO, 0, 0, &ready), CONN_TIME_PASSED);
    close(fd);
    EXPECT_EQ(conn_set_non_blocking(fd, 1), -1);
    EXPECT_EQ(conn_hostcmp("localhost", "127.0.0.1"), 0);
    EXPECT_EQ(conn_hostcmp("127.0.0.1", "127.0.0.2"), -1);
    EXPECT_EQ(conn_hostcmp("127.0.0.2", "localhost"), 1);
}
