// For tests: a peer that knows nothing of the library, and an application that remembers what it heard.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "connection/connlib.h"
#include "connection/testing/polling.h"

// Owns one socket and closes it when it goes. The socket itself blocks; only the reading methods
// ask not to wait, so a test can look for data between two polls of the library.
class Peer {
public:
    explicit Peer(int fd) : fd_(fd) {}
    ~Peer() { leave(); }
    // A copy would close the same descriptor a second time, when that number may already belong to
    // another socket.
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    static sockaddr_in address(int port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        return address;
    }
    static std::unique_ptr<Peer> connected(int port) {
        auto peer = std::make_unique<Peer>(socket(AF_INET, SOCK_STREAM, 0));
        peer->connect_to(port);
        return peer;
    }
    // Returns once the system has made the connection, for which the listener's backlog is enough.
    // Nobody needs to have accepted it, so a test can connect on the same thread that polls the
    // server afterwards.
    void connect_to(int port) const {
        const sockaddr_in to = address(port);
        EXPECT_EQ(connect(fd_, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    }
    static std::unique_ptr<Peer> listening(int backlog = 5) {
        auto peer = std::make_unique<Peer>(socket(AF_INET, SOCK_STREAM, 0));
        // Port 0 lets the system choose a free one; port() tells which.
        const sockaddr_in at = address(0);
        EXPECT_EQ(bind(peer->fd_, reinterpret_cast<const sockaddr*>(&at), sizeof at), 0);
        EXPECT_EQ(listen(peer->fd_, backlog), 0);
        return peer;
    }
    // On a port that the system doesn't give to whoever asks for any: it stays free when this one leaves.
    static std::unique_ptr<Peer> listening_apart() {
        auto peer = std::make_unique<Peer>(socket(AF_INET, SOCK_STREAM, 0));
        const int on = 1;  // where a connection has just ended, too
        setsockopt(peer->fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        // Each process begins at a block of 20 ports: process 4321 gives 321 * 20, so 16420. The
        // highest start is 29980, below 32768, where Linux by default begins to hand out ports by
        // itself.
        int port = 10'000 + getpid() % 1000 * 20;  // some for each process
        // Goes up by one port until a bind succeeds.
        for (sockaddr_in at = address(port);
             bind(peer->fd_, reinterpret_cast<const sockaddr*>(&at), sizeof at) != 0;)
            at = address(++port);
        EXPECT_EQ(listen(peer->fd_, 5), 0);
        return peer;
    }
    static constexpr int nobody = 1;  // a port on which no program listens

    int port() const {
        sockaddr_in at{};
        socklen_t size = sizeof at;
        getsockname(fd_, reinterpret_cast<sockaddr*>(&at), &size);
        return ntohs(at.sin_port);
    }
    // Waits when no connection is there yet, so connect first.
    std::unique_ptr<Peer> accepted() const { return std::make_unique<Peer>(accept(fd_, nullptr, nullptr)); }
    void write(const std::string& text) const {
        // The socket blocks, so send returns the full size unless it fails; a text larger than the
        // buffers waits until the other side reads.
        EXPECT_EQ(send(fd_, text.data(), text.size(), 0), ssize_t(text.size()));
    }
    size_t read(size_t most) const { return read_text(most).size(); }  // without waiting
    std::string read_text(size_t most = 65536) const {
        std::string data(most, '\0');
        // recv gives -1 when nothing has come, and max() turns that into an empty text. The end of
        // the connection looks the same here; at_end() tells the two apart.
        data.resize(static_cast<size_t>(std::max<ssize_t>(recv(fd_, data.data(), most, MSG_DONTWAIT), 0)));
        return data;
    }
    bool at_end() const {
        char byte;
        // 0 means that the other side has closed and all its data has been read; -1 means that
        // nothing has come yet. MSG_PEEK leaves a byte that is there for the next read.
        return recv(fd_, &byte, 1, MSG_DONTWAIT | MSG_PEEK) == 0;
    }
    void leave() {
        if (fd_ >= 0) close(fd_);
        // Makes a second call do nothing, such as the destructor's after an explicit leave().
        fd_ = -1;
    }
    void reset() {
        // Lingering for zero seconds makes close() drop unsent data and send a reset instead of an
        // orderly end, so the other side sees an error.
        const linger now{1, 0};
        setsockopt(fd_, SOL_SOCKET, SO_LINGER, &now, sizeof now);
        leave();
    }
    int fd() const { return fd_; }

private:
    int fd_;
};

struct Heard {
    std::vector<int> events;
    std::string input;
    std::vector<std::string> messages;
    PORT_ERROR_INFO failure{};
    // The size that came with CONN_EVENT_CLOSED.
    int given_up = 0;  // bytes
};

// The base of a fixture: starts no instance by itself.
class Application {
protected:
    // Static, as the library takes a plain function; the cookie that info() sets leads back to the
    // fixture. Each event is filed under its handle before `react` runs, so `react` can already
    // rely on the record.
    static int on_event(CONN_EVENT* event) {
        auto& test = *static_cast<Application*>(event->cookie);
        // Makes the record at the handle's first event. The reference stays good while others are
        // added, since a std::map doesn't move its elements.
        Heard& heard = test.heard[event->handle];
        heard.events.push_back(event->event);
        if (event->event == CONN_EVENT_INPUT)
            heard.input.append(static_cast<const char*>(event->data), size_t(event->size));
        if (event->event == CONN_EVENT_REQUEST) {
            auto* queue = static_cast<conn_queue*>(const_cast<void*>(event->data));
            // Takes requests until the queue is empty, so one event may add several messages.
            while (const RequestOwner message = next_request(queue))
                heard.messages.emplace_back(reinterpret_cast<char*>(message->req_data),
                                            size_t(message->req_length));
        }
        if (event->event == CONN_EVENT_EXCEPTION)
            heard.failure = *static_cast<const PORT_ERROR_INFO*>(event->data);
        if (event->event == CONN_EVENT_CLOSED) heard.given_up = event->size;
        if (event->event == CONN_EVENT_ACCEPTED) test.accepted = event->handle;
        if (test.react) test.react(*event);
        return 0;
    }

    CONN_CREATE info(int flags = 0, int protocol = CONN_PROTO_TCP) {
        CONN_CREATE info{};
        info.protoid = protocol;
        info.flags = flags;
        // on_event casts this back to an Application, so info for that procedure must keep it.
        info.cookie = this;
        info.proto_params = properties;
        return info;
    }
    // A server, and the port that it got.
    int serve(int protocol = CONN_PROTO_TCP, CONN_EVENT_PROC proc = on_event) {
        const CONN_CREATE how = info(0, protocol);
        CONN_ADDRESS any;
        // Port 0 again: the system picks one, and the server is asked for it below.
        ConnInitPortAddress(&any, 0);
        EXPECT_EQ(ConnCreateServer(&how, proc, &any, 100, &server), CONN_SUCCESS);
        int port = 0;
        EXPECT_EQ(ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port), CONN_SUCCESS);
        return port;
    }
    int connect(int port, int flags, CONN_HANDLE** out, int protocol = CONN_PROTO_TCP,
                const char* host = "127.0.0.1") {
        const CONN_CREATE how = info(flags, protocol);
        CONN_ADDRESS to;
        ConnInitHostPortAddress(&to, host, port);
        // The result goes back unchecked, so that a test can also expect a failure.
        return ConnConnect(&how, on_event, &to, out);
    }
    // The other end of a new connection to the server, which `accepted` names.
    std::unique_ptr<Peer> peer_of_server(int protocol = CONN_PROTO_TCP) {
        // Cleared first, or the wait below would end at once with the connection of an earlier
        // call.
        accepted = nullptr;
        auto peer = Peer::connected(serve(protocol));
        // The peer is connected by now, but the server accepts it only while the library is
        // polled.
        EXPECT_TRUE(poll_until([&] { return accepted != nullptr; }));
        return peer;
    }

    // By handle, and kept after the connection has closed, so a test can look at it then.
    std::map<CONN_HANDLE*, Heard> heard;
    std::function<void(CONN_EVENT&)> react;
    xkv_list_tag* properties = nullptr;  // of what is made next
    CONN_HANDLE* server = nullptr;
    CONN_HANDLE* accepted = nullptr;
};

// An instance of the library for each test, in one threading mode after the other.
class EveryMode : public testing::TestWithParam<ConnStartMode>, protected Application {
protected:
    void SetUp() override {
        // ASSERT rather than EXPECT: without an instance the test body isn't run.
        ASSERT_EQ(ConnStartup(CONN_PROVIDER_DEFAULT, GetParam(), nullptr), CONN_SUCCESS);
    }
    void TearDown() override { EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS); }
};
inline const auto every_mode =
    testing::Values(CONN_SINGLE_THREADED, CONN_MULTI_THREADED, CONN_NETWORK_THREAD);
// GoogleTest puts this into the test's name, where only letters, digits and underscores may stand.
inline std::string mode_name(const testing::TestParamInfo<ConnStartMode>& of) {
    return of.param == CONN_SINGLE_THREADED  ? "single"
           : of.param == CONN_MULTI_THREADED ? "multi"
                                             : "network";
}

// Every way to wait in every threading mode, the single-threaded ones first.
struct Way {
    // Also the test's name, so it must be unique among the ways and free of hyphens and spaces.
    const char* name;
    int provider;
    int mode;
};
constexpr Way ways[] = {
    {"epoll", CONN_PROVIDER_EPOLL, CONN_SINGLE_THREADED},
    {"poll", CONN_PROVIDER_POLL, CONN_SINGLE_THREADED},
    {"select", CONN_PROVIDER_SELECT, CONN_SINGLE_THREADED},
    {"epoll_threads", CONN_PROVIDER_EPOLL, CONN_MULTI_THREADED},
    {"poll_threads", CONN_PROVIDER_POLL, CONN_MULTI_THREADED},
    {"select_threads", CONN_PROVIDER_SELECT, CONN_MULTI_THREADED},
    {"epoll_network", CONN_PROVIDER_EPOLL, CONN_NETWORK_THREAD},
    {"poll_network", CONN_PROVIDER_POLL, CONN_NETWORK_THREAD},
    {"select_network", CONN_PROVIDER_SELECT, CONN_NETWORK_THREAD},
};
inline std::string way_name(const testing::TestParamInfo<Way>& of) {
    return of.param.name;
}
// GoogleTest finds this by the type of its argument; otherwise it would print the bytes of the
// struct when a test fails.
inline void PrintTo(const Way& way, std::ostream* out) {
    *out << way.name;
}
