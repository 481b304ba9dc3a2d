// Long load on a running hub: thousands of clients, a thousand of them subscribed, some coming and going, one
// that has stopped reading. Tells every ten seconds what was delivered, lost or doubled, and the hub's
// memory.
//
//   hub_soak PORT PID [MINUTES [MESSAGES_A_SECOND]]
#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <string>
#include <vector>

#include "foundation/bytes.h"
#include "peers/hub_message.h"

using namespace quorvane;

namespace {

constexpr int subscribers = 1000, idle_clients = 4000, coming_and_going = 25;  // the last: each second
constexpr int type = 5000;
using Clock = std::chrono::steady_clock;

int port;

std::string framed(int message_type, int about, int number) {
    const QVMessageOwner form(qvAllocMessage());
    form->msgType = message_type;
    form->mtSubscrType = about;
    form->msgKey.iFlags = QVKEY_INT;
    form->msgKey.iKeyValue = number;
    std::string text(200, 'x');
    form->lDataLength = static_cast<long>(text.size());
    form->pvData = reinterpret_cast<unsigned char*>(strdup(text.c_str()));
    const std::string packed = pack_hub_message(form.get());
    char length[4];
    ByteWriter(length, 4).u32(static_cast<uint32_t>(packed.size()));
    return std::string(length, 4) + packed;
}

[[noreturn]] void give_up(const char* what) {
    std::perror(what);
    std::exit(1);
}

void write_all(int socket, const std::string& data) {
    for (size_t at = 0; at < data.size();) {
        const ssize_t written = write(socket, data.data() + at, data.size() - at);
        if (written <= 0) give_up("cannot write");
        at += static_cast<size_t>(written);
    }
}

void read_confirmation(int socket) {
    char length[4];
    if (recv(socket, length, 4, MSG_WAITALL) != 4) give_up("no answer");
    std::string rest(ByteReader(length, 4).u32(), '\0');
    if (recv(socket, rest.data(), rest.size(), MSG_WAITALL) != static_cast<ssize_t>(rest.size()))
        give_up("no answer");
}

// A registered client. The second registration is answered when the subscription stands.
int join(bool subscribed) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    if (connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address)) give_up("cannot connect");
    write_all(socket, framed(QVMSG_REGISTER, 0, 0));
    read_confirmation(socket);
    if (subscribed) {
        write_all(socket, framed(QVMSG_SUBSCRIBE_TYPE, type, 0) + framed(QVMSG_REGISTER, 0, 0));
        read_confirmation(socket);
    }
    return socket;
}

// Each message has the same size; its number stands where two of them differ.
struct Subscriber {
    int socket = -1;
    std::string unread;
    uint32_t next = 0;
};
const size_t frame_size = framed(type, 0, 0).size();
size_t number_offset() {
    std::string frame = framed(type, 0, 0x11223344);
    return frame.find("\x11\x22\x33\x44");
}

struct Counts {
    uint64_t delivered = 0, lost = 0, doubled = 0;
};

void take_input(Subscriber& subscriber, Counts& counts) {
    static const size_t offset = number_offset();
    static char block[1 << 16];
    const ssize_t size = read(subscriber.socket, block, sizeof block);
    if (size <= 0) give_up("a healthy subscriber was disconnected");
    subscriber.unread.append(block, static_cast<size_t>(size));
    size_t at = 0;
    for (; at + frame_size <= subscriber.unread.size(); at += frame_size) {
        const uint32_t number = ByteReader(subscriber.unread.data() + at + offset, 4).u32();
        if (number < subscriber.next)
            counts.doubled++;
        else
            counts.lost += number - subscriber.next, subscriber.next = number + 1;
        counts.delivered++;
    }
    subscriber.unread.erase(0, at);
}

long memory_of(const std::string& pid) {  // KB
    std::ifstream status("/proc/" + pid + "/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::atol(line.c_str() + 6);
    return 0;
}

pid_t start_stuck_subscriber() {
    const pid_t child = fork();
    if (child == 0) {
        join(true);
        raise(SIGSTOP);
        _exit(0);
    }
    waitpid(child, nullptr, WUNTRACED);
    return child;
}

int run(const std::string& hub, int minutes, int rate) {
    const pid_t stuck = start_stuck_subscriber();
    const int events = epoll_create1(0);
    std::vector<Subscriber> readers(subscribers);
    for (size_t i = 0; i < readers.size(); i++) {
        readers[i].socket = join(true);
        epoll_event event{EPOLLIN, {.u64 = i}};
        epoll_ctl(events, EPOLL_CTL_ADD, readers[i].socket, &event);
    }
    std::deque<int> others;
    int visitors[coming_and_going] = {};
    for (int i = 0; i < idle_clients; i++) others.push_back(join(false));
    const int sender = join(false);
    std::printf("%d clients, %d of them subscribed, memory %ld KB\n", subscribers + idle_clients + 2,
                subscribers + 1, memory_of(hub));

    Counts counts;
    uint32_t sent = 0;
    const auto start = Clock::now();
    auto next_change = start, next_report = start + std::chrono::seconds(10);
    const auto end = start + std::chrono::minutes(minutes);
    const auto serve = [&](int wait) {
        epoll_event ready[256];
        const int count = epoll_wait(events, ready, 256, wait);
        for (int i = 0; i < count; i++) take_input(readers[ready[i].data.u64], counts);
        return count;
    };
    for (auto now = start; now < end; now = Clock::now()) {
        const auto due = static_cast<uint32_t>(std::chrono::duration<double>(now - start).count() * rate);
        const bool keeping_up = uint64_t{sent} * subscribers - counts.delivered < 200'000;
        for (int burst = 0; burst < 16 && sent < due && keeping_up; burst++)
            write_all(sender, framed(type, 0, static_cast<int>(sent++)));
        serve(1);
        if (now >= next_change) {
            next_change += std::chrono::seconds(1);
            for (int& visitor :
                 visitors) {  // subscribes and is gone a second later, in the middle of a message
                if (visitor) close(visitor);
                visitor = join(true);
            }
            for (int i = 0; i < coming_and_going; i++) {
                close(others.front());
                others.pop_front();
                others.push_back(join(false));
            }
        }
        if (now >= next_report) {
            next_report += std::chrono::seconds(10);
            std::printf(
                "%lld s: %u sent, %llu delivered, %llu lost, %llu doubled; memory %ld KB\n",
                static_cast<long long>(std::chrono::duration_cast<std::chrono::seconds>(now - start).count()),
                sent, static_cast<unsigned long long>(counts.delivered),
                static_cast<unsigned long long>(counts.lost), static_cast<unsigned long long>(counts.doubled),
                memory_of(hub));
        }
    }
    while (counts.delivered < uint64_t{sent} * subscribers && serve(5000) > 0) {
    }
    kill(stuck, SIGKILL);
    const uint64_t missing = uint64_t{sent} * subscribers - counts.delivered;
    std::printf("At the end: %llu missing, %llu doubled\n", static_cast<unsigned long long>(missing),
                static_cast<unsigned long long>(counts.doubled));
    return missing || counts.doubled ? 1 : 0;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 3) {
        std::fputs("hub_soak PORT PID [MINUTES [MESSAGES_A_SECOND]]\n", stderr);
        return 2;
    }
    std::signal(SIGPIPE, SIG_IGN);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    const rlimit most{16384, 16384};
    setrlimit(RLIMIT_NOFILE, &most);
    port = std::atoi(argv[1]);
    return run(argv[2], argc > 3 ? std::atoi(argv[3]) : 10, argc > 4 ? std::atoi(argv[4]) : 200);
}
