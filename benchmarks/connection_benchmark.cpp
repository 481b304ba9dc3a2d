// What the connection library costs.
// - Fan-out: how fast one stream of 300-byte messages reaches its subscribers through the library, beside
//   a bare relay, which reads a block once and writes it to each.
// - Echo: a round trip of a few bytes, while few or many other connections are open.
//
//     connection_benchmark [subscribers...]
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "connection/connlib.h"
#include "foundation/text/print_hook.h"

namespace {

// A message is 304 bytes with its 4-byte header. 65,536 / 304 is 215 whole messages, so a block is
// 215 * 304 = 65,360 bytes and ends exactly where a message ends.
constexpr size_t payload = 300, message = payload + 4, block = 64 * 1024 / message * message;

// Ends the whole process on failure, whichever thread calls it. The text after the name comes from
// errno, so it only fits right after a failed system call.
void require(bool good, const char* what) {
    if (good) return;
    perror(what);
    exit(1);
}

int connect_to(int port) {
    const int fd = socket(AF_INET, SOCK_STREAM, 0), on = 1;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    require(connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connect");
    // Without this, small writes could be held back until earlier ones are acknowledged, which
    // would show up in the echo times.
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return fd;
}

// ---- the two that forward -----------------------------------------------------------------------
// Each accepts the subscribers, then the sender, and runs until the sender leaves.

void relay(int listener, size_t subscribers, const std::function<void()>& ready) {
    // The size is fixed up front, and accepted() fills the places in the order in which the
    // connections arrive.
    std::vector<int> to(subscribers);
    const auto accepted = [&] {
        const int fd = accept(listener, nullptr, nullptr), on = 1;
        setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        return fd;
    };
    // The order of the connections is the only thing that tells subscribers from the sender. It
    // holds because run connects the subscribers one after the other and the sender last.
    for (int& fd : to) fd = accepted();
    const int from = accepted();
    ready();
    std::vector<char> data(64 * 1024);
    // Ends when recv returns 0, after the sender has shut down its side. A send may take only part
    // of the block, so the inner loop goes on from where it stopped before the next subscriber has
    // its turn.
    for (ssize_t size; (size = recv(from, data.data(), data.size(), 0)) > 0;)
        for (const int fd : to)
            for (ssize_t sent = 0; sent < size;)
                sent += send(fd, data.data() + sent, static_cast<size_t>(size - sent), 0);
    // Closing gives the subscribers their end of stream, without which receive would go on
    // waiting.
    for (const int fd : to) close(fd);
    close(from);
}

// What on_event and library share. It travels as the cookie of the server, and on_event finds it
// again in each event.
struct Hub {
    size_t subscribers;
    std::function<void()> ready;
    std::vector<CONN_HANDLE*> to;
    bool done = false;
};

int on_event(CONN_EVENT* event) {
    Hub& hub = *static_cast<Hub*>(event->cookie);
    switch (event->event) {
        case CONN_EVENT_ACCEPTED:
            ConnIoCtl(event->handle, CONNLIB_MESSAGES_IN_PLACE, nullptr, 0);
            // With two subscribers the first two accepted connections go into the list, and the
            // third is the sender. Its arrival means that everyone is there, so the load may
            // start.
            if (hub.to.size() < hub.subscribers)
                hub.to.push_back(event->handle);
            else
                hub.ready();
            break;
        case CONN_EVENT_MESSAGES: {  // all of them single packets, one behind the other
            auto& messages = *static_cast<ConnMessages*>(const_cast<void*>(event->data));
            ConnMessage each;
            // The messages lie next to each other, so the range from the first packet to the end
            // of the last one's data covers them all, headers included. Three messages of 304
            // bytes become a single write of 912 bytes to each subscriber instead of three.
            const char *begin = nullptr, *end = nullptr;
            for (; messages.next(each); end = each.data + each.size)
                if (!begin) begin = each.packet;
            ConnWritePackets(hub.to.data(), static_cast<int>(hub.to.size()), begin, end);
            break;
        }
        case CONN_EVENT_EXCEPTION:
            // A connection that is not in the list is the sender, and its end finishes the loop in
            // library. A subscriber that leaves is closed without ending the run.
            if (std::find(hub.to.begin(), hub.to.end(), event->handle) == hub.to.end()) hub.done = true;
            ConnClose(event->handle, 0);
            break;
        default:
            break;
    }
    return 0;
}

// Runs the server on the calling thread until the hub is done. The port must be filled in before
// listening is called, because the callback passes it on to the thread that connects.
void library(Hub& hub, int& port, const std::function<void()>& listening) {
    require(ConnStartup(0, CONN_SINGLE_THREADED, nullptr) == 0, "ConnStartup");
    CONN_CREATE info{};
    info.protoid = CONN_PROTO_SIMPLE;
    info.cookie = &hub;
    CONN_ADDRESS any;
    // Port 0 leaves the choice to the system; the real one is asked for once the server exists.
    ConnInitPortAddress(&any, 0);
    CONN_HANDLE* server;
    require(ConnCreateServer(&info, on_event, &any, 4096, &server) == 0, "ConnCreateServer");
    ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);
    listening();
    while (!hub.done) ConnPoll(CONN_POLL_ALL, 1000, nullptr);
    // The subscribers are closed first and polled until none counts as open any more, and only
    // then is the library cleaned up. The run compares the number of bytes received, so nothing
    // may be cut off here.
    for (CONN_HANDLE* each : hub.to) ConnClose(each, 1);
    const auto is_open = [](CONN_HANDLE* each) { return ConnIsValidConnection(each) == 0; };
    while (std::any_of(hub.to.begin(), hub.to.end(), is_open)) ConnPoll(CONN_POLL_ALL, 1000, nullptr);
    ConnCleanup(nullptr);
}

// ---- the load -----------------------------------------------------------------------------------

void receive(const std::vector<int>& sockets, size_t& bytes) {
    // Reads from all its sockets until each has been closed by the other side, and adds up the
    // bytes. What arrives is only counted, not looked at.
    const int poll = epoll_create1(0);
    for (const int fd : sockets) {
        epoll_event event{EPOLLIN, {.fd = fd}};
        epoll_ctl(poll, EPOLL_CTL_ADD, fd, &event);
    }
    std::vector<char> data(256 * 1024);
    for (size_t open = sockets.size(); open;) {
        epoll_event events[256];
        const int ready = epoll_wait(poll, events, 256, 10000);
        // Ten seconds without any event end the program, so a forwarder that hangs does not hang
        // the benchmark.
        require(ready > 0, "nothing arrives");
        for (int i = 0; i < ready; ++i) {
            // The sockets are blocking, and MSG_DONTWAIT keeps one of them from holding up the
            // others. What does not fit into the buffer is reported again by the next epoll_wait.
            const ssize_t size = recv(events[i].data.fd, data.data(), data.size(), MSG_DONTWAIT);
            if (size > 0) {
                bytes += static_cast<size_t>(size);
            } else if (size == 0 || errno != EAGAIN) {
                // Closing the descriptor also takes it out of the epoll set. An error other than
                // EAGAIN counts as the end of the connection, too; the missing bytes are then
                // noticed in run.
                close(events[i].data.fd);
                --open;
            }
        }
        // During the pause more data gathers in the sockets, so that a wake-up finds larger
        // pieces.
        std::this_thread::sleep_for(std::chrono::microseconds(20));
    }
    close(poll);
}

struct Result {
    double rate;  // messages a second
    double cpu;   // microseconds of the forwarding thread a message
};

// Microseconds of processor time used by the calling thread alone: 2 s and 500,000 ns give
// 2,000,500. Two readings can only be subtracted if the same thread took both.
double thread_cpu() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
}

// One measurement: a server thread forwards, up to two threads receive, and this thread sends. The
// port and the ready flag, both atomic, are the signals between them: connecting waits for the
// first, sending for the second.
Result run(size_t subscribers, size_t messages, bool through_library) {
    std::atomic<int> port{0};
    std::atomic<bool> ready{false};
    double cpu = 0;
    std::thread server([&] {
        const auto mark_ready = [&] {
            // Stored as a negative start value, so adding the reading at the end leaves the
            // difference. Accepting the connections is thereby not counted.
            cpu = -thread_cpu();
            ready = true;
        };
        if (through_library) {
            Hub hub{subscribers, mark_ready, {}};
            // The library writes into a plain int, and the atomic port is set only when that value
            // is complete, as anything but 0 releases the waiting thread.
            int bound = 0;
            library(hub, bound, [&] { port = bound; });
            cpu += thread_cpu();
            return;
        }
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        socklen_t length = sizeof address;
        address.sin_family = AF_INET;
        // Listening on a socket that was never bound makes the system pick a free port, which
        // getsockname then tells.
        listen(listener, 4096);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
        relay(listener, subscribers, mark_ready);
        cpu += thread_cpu();
        close(listener);
    });
    while (!port) std::this_thread::yield();
    // Five subscribers are split into three and two; a single one gets a single thread.
    std::vector<std::vector<int>> sockets(std::min<size_t>(2, subscribers));
    for (size_t i = 0; i < subscribers; ++i) sockets[i % sockets.size()].push_back(connect_to(port));
    const int sender = connect_to(port);
    while (!ready) std::this_thread::yield();

    const auto start = std::chrono::steady_clock::now();
    // Sized before the threads start, as each of them keeps a reference to its own element.
    std::vector<size_t> bytes(sockets.size());
    std::vector<std::thread> receivers;
    for (size_t i = 0; i < sockets.size(); ++i)
        receivers.emplace_back([&, i] { receive(sockets[i], bytes[i]); });
    // Each message begins with its length in four bytes, highest first: 1 * 256 + 44 (octal 54) =
    // 300. The explicit size of 4 is needed because the text starts with zero bytes.
    std::string data;
    while (data.size() < block) data += std::string("\0\0\1\54", 4) + std::string(payload, 'x');
    // Each send starts at the beginning of the block again. This keeps the messages whole only
    // because a block ends at a message boundary and a send that takes less than asked ends the
    // program.
    for (size_t left = messages * message; left;) {
        const ssize_t sent = send(sender, data.data(), std::min(left, data.size()), 0);
        require(sent == static_cast<ssize_t>(std::min(left, data.size())), "send");
        left -= static_cast<size_t>(sent);
    }
    // Tells the forwarder that nothing more will come, which sets off the closing of the
    // subscribers and so the end of the receivers.
    shutdown(sender, SHUT_WR);
    for (std::thread& each : receivers) each.join();
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    // The thread has to be finished before cpu is read, as it adds its last reading at its very
    // end.
    server.join();
    close(sender);
    size_t total = 0;
    for (const size_t each : bytes) total += each;
    // A rate counts only if every subscriber got every byte, headers included.
    if (total != messages * message * subscribers) {
        fprintf(stderr, "%zu bytes arrived instead of %zu\n", total, messages * message * subscribers);
        exit(1);
    }
    return {static_cast<double>(messages) / took.count(), cpu / static_cast<double>(messages)};
}

// More subscribers get fewer messages, to keep the total work alike: 1 subscriber gets 20,000,000
// / 10 = 2,000,000 messages, 1000 get 19,821. Above 3,991 subscribers the lower limit of 5,000
// applies.
void compare_fan_out(size_t subscribers) {
    const size_t messages = std::max<size_t>(20'000'000 / (subscribers + 9), 5000);
    // The worst possible values, so that the first round replaces them.
    Result relay{0, 1e9}, library{0, 1e9};
    // Rate and CPU time are chosen separately and may come from different rounds.
    const auto keep_best = [](Result& best, const Result& now) {
        best = {std::max(best.rate, now.rate), std::min(best.cpu, now.cpu)};
    };
    for (int round = 0; round < 3; ++round) {
        keep_best(relay, run(subscribers, messages, false));
        keep_best(library, run(subscribers, messages, true));
    }
    printf(
        "%4zu subscribers: relay %7.0f, library %7.0f messages/s, ratio %.2f; CPU %6.2f and %6.2f us a "
        "message\n",
        subscribers, relay.rate, library.rate, library.rate / relay.rate, relay.cpu, library.cpu);
    fflush(stdout);
}

// ---- echo ---------------------------------------------------------------------------------------

int echo(CONN_EVENT* event) {
    if (event->event == CONN_EVENT_INPUT)
        ConnWrite(event->handle, event->data, static_cast<unsigned long>(event->size), nullptr);
    if (event->event == CONN_EVENT_EXCEPTION) ConnClose(event->handle, 0);
    return 0;
}

// One client sends 16 bytes and waits for them to return before it sends again, so the average is
// the plain delay of one round trip while the idle connections stay open.
void measure_echo(size_t idle) {
    constexpr int round_trips = 50'000;
    std::atomic<int> port{0};
    std::atomic<bool> done{false};
    std::thread server([&] {
        require(ConnStartup(0, CONN_SINGLE_THREADED, nullptr) == 0, "ConnStartup");
        CONN_CREATE info{};
        info.protoid = CONN_PROTO_TCP;
        CONN_ADDRESS any;
        ConnInitPortAddress(&any, 0);
        CONN_HANDLE* handle;
        int bound = 0;
        require(ConnCreateServer(&info, echo, &any, 4096, &handle) == 0, "ConnCreateServer");
        ConnIoCtl(handle, PORT_GET_SOCKPORT, &bound, sizeof bound);
        port = bound;
        while (!done) ConnPoll(CONN_POLL_ALL, 100, nullptr);
        ConnCleanup(nullptr);
    });
    while (!port) std::this_thread::yield();
    std::vector<int> others(idle);
    // Connected before the client and closed only after the server has ended, so they are open
    // during the whole timing.
    for (int& each : others) each = connect_to(port);
    const int client = connect_to(port);
    char bytes[16] = {};
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < round_trips; ++i)
        require(send(client, bytes, sizeof bytes, 0) > 0 && recv(client, bytes, sizeof bytes, 0) > 0, "echo");
    const std::chrono::duration<double, std::micro> took = std::chrono::steady_clock::now() - start;
    // The server looks at this flag between polls and may need up to 100 ms to see it; the time
    // has been taken before.
    done = true;
    server.join();
    close(client);
    for (const int each : others) close(each);
    printf("echo with %4zu idle connections: %.1f us a round trip\n", idle, took.count() / round_trips);
}

}  // namespace

int main(int count, char** arguments) {
    // Both ends of each connection are in this process, so 8,000 idle ones take over 16,000
    // descriptors. The soft limit is therefore raised to the hard one.
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
    comlib_set_print_func(nullptr, nullptr);  // no lines of the library between the results
    std::vector<size_t> sizes;
    for (int i = 1; i < count; ++i) sizes.push_back(strtoul(arguments[i], nullptr, 10));
    if (sizes.empty()) sizes = {1, 10, 200, 1000};
    for (const size_t subscribers : sizes) compare_fan_out(subscribers);
    for (const size_t idle : {10, 8000}) measure_echo(idle);
}
