// Ten thousand clients, from another process. While nobody says
// anything, they cost nothing; when they leave, nothing of them stays.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <net/if.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>

#include "connection/connlib.h"
#include "connection/testing/polling.h"

namespace {

// Counts this thread's work only; time asleep in a poll and the clients' process stay out of it.
int64_t cpu_milliseconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * int64_t{1000} + time.tv_nsec / 1'000'000;
}

// Connects so many times, and leaves when told.
class Clients {
public:
    explicit Clients(int count) {
        EXPECT_EQ(pipe(port_), 0);
        // Only the parent returns from this constructor; the child ends in _exit().
        process_ = fork();
        if (process_ != 0) return;
        // Otherwise the last read would never see the end of file, as the child would hold the
        // writing end open itself.
        close(port_[1]);
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        char byte;
        // connect_to() sends the port in network order, so it goes into the address as it is.
        if (read(port_[0], &to.sin_port, sizeof to.sin_port) != sizeof to.sin_port) _exit(1);
        while (count--)
            if (connect(socket(AF_INET, SOCK_STREAM, 0), reinterpret_cast<sockaddr*>(&to), sizeof to) != 0)
                _exit(2);
        // 0 means that all connected and the pipe was closed; 1, 2 and 3 tell a missing port, a
        // failed connection and an unexpected byte apart. Ending the process closes the sockets,
        // whose descriptors aren't kept anywhere.
        _exit(read(port_[0], &byte, 1) == 0 ? 0 : 3);
    }
    void connect_to(int port) const {
        const auto number = htons(static_cast<uint16_t>(port));
        EXPECT_EQ(write(port_[1], &number, sizeof number), ssize_t{sizeof number});
    }
    int leave() {
        int status = 0;
        // Closing the pipe is the signal to leave, so it must come before the wait.
        close(port_[1]);
        waitpid(process_, &status, 0);
        close(port_[0]);
        return status;
    }

private:
    int port_[2];
    pid_t process_;
};

int on_event(CONN_EVENT* event) {
    if (event->event == CONN_EVENT_EXCEPTION) ConnClose(event->handle, 0);
    return 0;
}

CONNLIB_STATISTICS statistics() {
    CONNLIB_STATISTICS now{};
    ConnIoCtl(nullptr, CONNLIB_GET_STATISTICS, &now, sizeof now);
    return now;
}

TEST(ManyConnections, AreFreeWhileIdleAndLeaveNothingBehind) {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    const rlimit most{files.rlim_max, files.rlim_max};
    // Comes before the clients are forked, so that they inherit the raised limit.
    setrlimit(RLIMIT_NOFILE, &most);
    // A hundred descriptors stay for other uses: a limit of 4096 gives 3996 clients.
    const int count = static_cast<int>(std::min<rlim_t>(10'000, files.rlim_max - 100));
    Clients clients(count);

    ASSERT_EQ(ConnStartup(CONN_PROVIDER_EPOLL, CONN_SINGLE_THREADED, nullptr), CONN_SUCCESS);
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_ADDP;
    CONN_ADDRESS any;
    ConnInitPortAddress(&any, 0);
    CONN_HANDLE* server = nullptr;
    int port = 0;
    ASSERT_EQ(ConnCreateServer(&info, on_event, &any, 1000, &server), CONN_SUCCESS);
    ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
    clients.connect_to(port);
    const auto reach = [](auto done) {
        for (Patience patience(60'000); !done(statistics()) && !patience.is_over();)
            ConnPoll(CONN_POLL_ALL, 100, nullptr);
        // Asked once more, so running out of patience shows as false.
        return done(statistics());
    };
    ASSERT_TRUE(reach([&](const auto& now) { return now.accepted >= count; }));

    const int64_t begin = cpu_milliseconds();
    // Some five polls of 100 ms; a tenth of the half second may be used for work.
    for (const int64_t end = g_clock64() + 500; g_clock64() < end;) ConnPoll(CONN_POLL_ALL, 100, nullptr);
    EXPECT_LE(cpu_milliseconds() - begin, 50);

    EXPECT_EQ(clients.leave(), 0);
    EXPECT_TRUE(reach([&](const auto& now) { return now.deleted >= count; }));
    EXPECT_EQ(ConnCleanup(nullptr), CONN_SUCCESS);
    setrlimit(RLIMIT_NOFILE, &files);
}

// In a network that has two ports for those who connect.
TEST(ManyConnections, ToOneServerLeaveAllPortsToTheNext) {
    constexpr int not_allowed = 77;
    const pid_t process = fork();
    if (process == 0) {
        // The second attempt makes a user namespace as well, which may give the right to make the
        // network one.
        if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) _exit(not_allowed);
        ifreq loopback{};
        strcpy(loopback.ifr_name, "lo");
        loopback.ifr_flags = IFF_UP;
        std::ofstream range("/proc/sys/net/ipv4/ip_local_port_range");
        if (ioctl(socket(AF_INET, SOCK_DGRAM, 0), SIOCSIFFLAGS, &loopback) != 0 ||
            !(range << "40000 40001" << std::flush))
            _exit(not_allowed);
        ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
        int refused = 0;
        // Two connections to port 5000 take both local ports, 40000 and 40001. The two to 5001
        // then succeed only if a local port can serve again for another destination.
        for (const int port : {5000, 5001}) {
            CONN_CREATE info{};
            CONN_ADDRESS address;
            CONN_HANDLE* handle;
            ConnInitPortAddress(&address, port);
            refused += ConnCreateServer(&info, on_event, &address, 0, &handle) != CONN_SUCCESS;
            info.flags = CONN_ASYNC;
            ConnInitHostPortAddress(&address, "127.0.0.1", port);
            for (int i = 0; i < 2; ++i)
                refused += ConnConnect(&info, on_event, &address, &handle) != CONN_SUCCESS;
        }
        // Counts up to 6 failures: two servers and four connections.
        _exit(refused);
    }
    int status = -1;
    waitpid(process, &status, 0);
    if (WEXITSTATUS(status) == not_allowed) GTEST_SKIP() << "no right to make a network";
    EXPECT_EQ(status, 0);
}

}  // namespace
