// A burst at a running hub, as after its return when all applications send what they have kept:
//
//   hub_burst PORT [SENDERS [MEGABYTES [SLOW [FROZEN [PACE]]]]]      100 senders with 1200 MB together
//
// Tells whether two subscribers got all of it, how long it took, and how long the round trips of another
// client were meanwhile. SLOW further subscribers take 1 MB a second, FROZEN ones nothing.
// With PACE, the two take no more than so many MB a second each.
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "connection/framing/packets.h"
#include "foundation/messages/GCMessage.h"
#include "peers/hub_message.h"

using namespace quorvane;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

// Two types, so that the round trips and the burst have separate subscribers.
constexpr int burst_type = 500, ping_type = 501;

// Builds a message and returns it as the bytes that go over the connection, headers included, so
// that they can be sent again and again without being rebuilt. The buffer has 200 bytes to spare
// for what surrounds the data.
std::string packets_of(int type, int about, size_t size) {
    const std::string text(size, 'x');
    std::vector<char> room(size + 200);
    GCMessage form(type, room.data(), room.size());
    form.add_int_attrib(QVATTR_TYPE, type);
    form.add_int_attrib(QVATTR_SUBSCRIBED_TYPE, about);
    form.add_binary_attrib(QVATTR_DATA, text.data(), text.size());
    const _CBUFFER whole{form.get_buffer(), form.get_size()};
    const Packets packets(&whole, 1);
    std::string bytes;
    for (int i = 0; i < packets.count(); ++i)
        bytes.append(static_cast<const char*>(packets.pieces()[i].data), packets.pieces()[i].size);
    return bytes;
}

// A blocking connection to the hub on this machine. It owns its descriptor and closes it when
// destroyed, so it cannot be copied.
class Client {
public:
    explicit Client(int port, int subscribes_to = 0) : fd_(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in to{};
        to.sin_family = AF_INET;
        to.sin_port = htons(static_cast<uint16_t>(port));
        to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int on = 1;
        setsockopt(fd_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (connect(fd_, reinterpret_cast<const sockaddr*>(&to), sizeof to) != 0) {
            perror("connect");
            exit(1);
        }
        // 0 stands for no subscription, as for the clients that only send.
        if (subscribes_to) write(packets_of(QVMSG_SUBSCRIBE_TYPE, subscribes_to, 0));
    }
    ~Client() { close(fd_); }
    Client(const Client&) = delete;
    // True only if all bytes were taken. MSG_NOSIGNAL turns a connection closed by the hub into a
    // failed result instead of a signal that would end the program.
    bool write(const std::string& bytes) const {
        return send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
    }
    size_t read(size_t most) {  // 0: the hub has closed the connection
        buffer_.resize(most);
        // An error is raised from -1 to 0 and so looks the same to the caller as the end of the
        // connection.
        return static_cast<size_t>(std::max<ssize_t>(recv(fd_, buffer_.data(), most, 0), 0));
    }
    int fd() const { return fd_; }
    // Wakes a thread that is blocked in read, which then gets 0. The descriptor stays valid until
    // the destructor runs, so that thread never uses a closed one.
    void end() const { shutdown(fd_, SHUT_RDWR); }

private:
    const int fd_;
    std::string buffer_;
};

// From one thread, or the senders here would take the processors from the hub. Returns how many failed.
int send_all(int port, int senders, const std::string& message, size_t messages) {
    // Two hundred messages in a row, shared by all senders, so that one call can hand over many
    // small messages.
    std::string block;
    for (int i = 0; i < 200; ++i) block += message;
    const size_t all = messages * message.size();
    std::vector<std::unique_ptr<Client>> clients;
    std::vector<pollfd> waits;
    std::vector<size_t> sent;
    for (int i = 0; i < senders; ++i) {
        clients.push_back(std::make_unique<Client>(port));
        waits.push_back({clients.back()->fd(), POLLOUT, 0});
        sent.push_back(0);
    }
    int failed = 0;
    // Waits without a time limit until some connection can take more, and ends when each sender is
    // finished or has failed.
    for (int left = senders; left && poll(waits.data(), waits.size(), -1) > 0;)
        for (size_t i = 0; i < waits.size(); ++i) {
            // poll skips negative descriptors, which is how finished senders are marked below.
            if (waits[i].fd < 0 || !waits[i].revents) continue;
            // Goes on in the block where the last send stopped, even in the middle of a message.
            // With messages of 400 bytes a block has 80,000; after 90,000 sent bytes it continues
            // at 10,000 with up to 70,000.
            const size_t at = sent[i] % block.size(), size = std::min(block.size() - at, all - sent[i]);
            // Must not wait, or one sender the hub does not read from would stop all the others.
            const ssize_t taken = send(waits[i].fd, block.data() + at, size, MSG_NOSIGNAL | MSG_DONTWAIT);
            if (taken > 0) sent[i] += static_cast<size_t>(taken);
            // EAGAIN only means that there is no room at the moment; the sender stays in the list
            // and is tried again.
            const bool has_failed = taken < 0 && errno != EAGAIN;
            failed += has_failed;
            if (!has_failed && sent[i] < all) continue;
            waits[i].fd = -1;
            --left;
        }
    // The connections stay open until here, also those of senders that finished early, and close
    // together on return.
    return failed;
}

double seconds(Clock::duration time) {
    return std::chrono::duration<double>(time).count();
}

}  // namespace

int main(int count, char** arguments) {
    const auto argument = [&](int place, int otherwise) {
        return count > place ? atoi(arguments[place]) : otherwise;
    };
    const int port = argument(1, 4100), senders = argument(2, 100), megabytes = argument(3, 1200);
    const int slow = argument(4, 0), frozen = argument(5, 0), pace = argument(6, 0);
    const std::string sent = packets_of(burst_type, 0, 250);
    // Divided from left to right and rounded down: 1200 MB from 100 senders are 12,000,000 bytes
    // each, then divided by the size of one message. What the readers expect is computed from this
    // rounded number.
    const size_t messages =
        size_t{1'000'000} * static_cast<size_t>(megabytes) / static_cast<size_t>(senders) / sent.size();
    const size_t expected = messages * sent.size() * static_cast<size_t>(senders);

    std::atomic<bool> is_over = false;
    std::vector<double> trips;  // milliseconds
    // Subscribes to the type that it sends itself, so the hub returns its own messages to it.
    Client pinger(port, ping_type);
    std::thread pings([&] {
        const std::string ping = packets_of(ping_type, 0, 50);
        while (!is_over) {
            const auto begin = Clock::now();
            if (!pinger.write(ping)) return;
            // A reply can arrive in pieces, so the trip is over only when as many bytes have come
            // back as were sent.
            for (size_t left = ping.size(); left;) {
                const size_t size = pinger.read(left);
                if (!size) return;
                left -= size;
            }
            trips.push_back(1000 * seconds(Clock::now() - begin));
            std::this_thread::sleep_for(1ms);
        }
    });

    std::vector<std::unique_ptr<Client>> idle;
    // Subscribed, but never read from, so what the hub sends them piles up.
    for (int i = 0; i < frozen; ++i) idle.push_back(std::make_unique<Client>(port, burst_type));
    std::vector<std::unique_ptr<Client>> slow_ones;
    std::vector<std::thread> slow_threads;
    for (int i = 0; i < slow; ++i) {
        slow_ones.push_back(std::make_unique<Client>(port, burst_type));
        // Captures the client itself, not its place in the vector, which may move when the next
        // one is added. Reading at most 10,000 bytes every 10 ms gives the 1 MB a second.
        slow_threads.emplace_back([&, &client = *slow_ones.back()] {
            while (client.read(10'000)) std::this_thread::sleep_for(10ms);
        });
    }

    std::unique_ptr<Client> readers[] = {std::make_unique<Client>(port, burst_type),
                                         std::make_unique<Client>(port, burst_type)};
    std::this_thread::sleep_for(300ms);  // until all have subscribed
    const auto begin = Clock::now();
    double read_time[2];
    size_t missing[2];
    std::vector<std::thread> reading;
    for (int i = 0; i < 2; ++i)
        reading.emplace_back([&, i] {
            size_t left = expected;
            // Stops when everything has come or the hub closes the connection; what is still left
            // then counts as missing.
            for (size_t size; left && (size = readers[i]->read(std::min<size_t>(left, 1 << 18)));) {
                left -= size;
                const double read = static_cast<double>(expected - left) / 1e6;
                // Sleeps until the moment at which this amount is due: with a pace of 50, after
                // 100 MB, until 2 s after the begin. Time lost earlier is made up, as the due time
                // counts from the begin.
                if (pace) std::this_thread::sleep_until(begin + std::chrono::duration<double>(read / pace));
            }
            missing[i] = left;
            read_time[i] = seconds(Clock::now() - begin);
        });
    const int failed = send_all(port, senders, sent, messages);
    const double sent_time = seconds(Clock::now() - begin);
    for (std::thread& each : reading) each.join();
    // Set only after both readers are through, so the round trips cover the whole burst. The times
    // may be used once the thread has been joined.
    is_over = true;
    pings.join();
    // The slow ones may still have much to read or be waiting for more. They are woken first, then
    // joined, and their clients are destroyed only after that.
    for (auto& each : slow_ones) each->end();
    for (std::thread& each : slow_threads) each.join();

    // Sorted, the middle element is the median and the last one the longest; without any round
    // trip both are printed as 0.
    std::sort(trips.begin(), trips.end());
    const double all = std::max(read_time[0], read_time[1]);
    printf(
        "%.0f MB sent in %.2f s, read in %.2f s (%.0f MB/s), missing %zu and %zu bytes, %d senders failed; "
        "%zu round trips: median %.2f, longest %.2f ms\n",
        static_cast<double>(expected) / 1e6, sent_time, all, static_cast<double>(expected) / 1e6 / all,
        missing[0], missing[1], failed, trips.size(), trips.empty() ? 0 : trips[trips.size() / 2],
        trips.empty() ? 0 : trips.back());
    // The exit status is 0 only if both readers got everything and no sender failed.
    return missing[0] || missing[1] || failed;
}
