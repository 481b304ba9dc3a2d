// How fast requests with 300-byte statements reach a database worker and come back answered: through the
// access layer, and over a bare connection with the same worker and the same bytes. Up to 1,000 are under
// way.
//
//     database_benchmark [requests]
#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "connection/loop.h"
#include "database/database.h"
#include "database/protocol/packet.h"
#include "foundation/text/print_hook.h"
#include "peers/silent_program.h"

using namespace quorvane;

namespace {

// Both ways keep to this limit, so that they are compared under the same load.
constexpr int most_under_way = 1000;
const std::string statement(300, 'x');

// Puts the length in front, in four bytes in network order. receive takes the stream apart by the
// same rule, and the length does not count these four bytes.
std::string framed(const GCMessage& message) {
    const uint32_t length = htonl(uint32_t(message.get_size()));
    return std::string(reinterpret_cast<const char*>(&length), 4)
        .append(message.get_buffer(), message.get_size());
}

// Goes on after a partial send. If the other side is gone the process ends at once with 0, which
// is the normal way out for a worker; _exit leaves the output buffers inherited through the fork
// unwritten.
void send_all(int fd, const std::string& bytes) {
    for (size_t sent = 0; sent < bytes.size();) {
        const ssize_t size = send(fd, bytes.data() + sent, bytes.size() - sent, 0);
        if (size <= 0) _exit(0);
        sent += size_t(size);
    }
}

// Reads what is there, and hands on each whole message.
template <class Take>
void receive(int fd, std::string& input, Take take) {
    char block[64 * 1024];
    const ssize_t size = recv(fd, block, sizeof block, 0);
    if (size <= 0) _exit(0);
    input.append(block, size_t(size));
    // Start of the first message not yet handed on. An incomplete one stays in the input: with 4 +
    // 300 bytes announced and 200 there, the loop stops, and the next call appends the rest.
    size_t at = 0;
    for (uint32_t length; input.size() - at >= 4; at += 4 + length) {
        // Copied, as a message can start at any address, aligned or not.
        memcpy(&length, input.data() + at, 4);
        length = ntohl(length);
        if (input.size() - at < 4 + length) break;
        take(input.data() + at + 4, size_t(length));
    }
    // Removed once for the whole batch. The pointers given to take point into this string and are
    // not valid beyond that call.
    input.erase(0, at);
}

int at_once(int fd) {
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return fd;
}

// With port 0 this is an address to bind to where the system chooses the port; otherwise it is one
// to connect to.
sockaddr_in local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// The worker: answers each request at once.
int work(int port, int number) {
    const int fd = at_once(socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in address = local(port);
    if (connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return 1;
    // The worker speaks first: its registration and the start message go out together before it
    // reads anything. The number given at the start returns in each of its answers.
    GCMessage registration(MSG_REGISTER, nullptr, 0);
    registration.add_string_attrib(SATR_PROTOCOL, database_protocol_name);
    registration.add_int_attrib(IATR_PROTOCOL_VERSION, database_protocol_version);
    registration.add_int_attrib(IATR_NCLIENT, number);
    send_all(fd, framed(registration) + framed(GCMessage(MSG_STARTDB, nullptr, 0)));
    // Goes ahead of each answer. It is the same every time, so it is built only once.
    const std::string taken = framed(GCMessage(MSG_SETLIMIT, nullptr, 0));
    // Has no end of its own: the process leaves through _exit when the connection ends or a
    // disconnect message comes. Answers to all requests of one read are collected and sent
    // together.
    for (std::string input, output;; output.clear()) {
        receive(fd, input, [&](const char* data, size_t size) {
            const Packet request(data, size);
            if (request.id() == MSG_DISCONNECTED) _exit(0);
            char buffer[200];
            // Anything but a request to open the database is answered as an executed statement.
            GCMessage answer(request.id() == MSG_OPENDB ? MSG_DBOPENED : MSG_SQLEXECUTED, buffer,
                             sizeof buffer);
            answer.add_int_attrib(IATR_PROFILE_TIME, 0);
            answer.add_int_attrib(IATR_NCLIENT, number);
            answer.add_int_attrib(IATR_ERRORCODE, 1);
            // The number of the request goes back unchanged, so that the asker can tell which one
            // is answered.
            answer.add_int_attrib(IATR_REQUESTID, request.request());
            output += taken + framed(answer);
        });
        send_all(fd, output);
    }
}

using Clock = std::chrono::steady_clock;
void report(const char* way, int requests, Clock::time_point start) {
    const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
    std::printf("%-20s %8.0f requests a second\n", way, requests / seconds);
    std::fflush(stdout);
}

// The measure for the access layer: the forked child runs the same work function, and this side
// writes the requests itself, without any layer between.
void over_a_bare_connection(int requests) {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = local(0);
    socklen_t size = sizeof address;
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener, 1) != 0) return;
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    // The socket is already listening, so the child can connect before accept is called. It must
    // never return into this function, hence the _exit around its result.
    if (fork() == 0) _exit(work(ntohs(address.sin_port), 0));
    const int fd = at_once(accept(listener, nullptr, nullptr));
    close(listener);

    const auto start = Clock::now();
    std::string input;
    // Tops up to 1,000 unanswered requests, then reads. The first pass sends 1,000; if 40 answers
    // come in, the next one sends 40.
    for (int sent = 0, answered = 0; answered < requests;) {
        std::string output;
        for (; sent < requests && sent - answered < most_under_way; ++sent) {
            char buffer[400];
            GCMessage request(MSG_EXECSQL, buffer, sizeof buffer);
            request.add_int_attrib(IATR_REQUESTID, sent);
            request.add_string_attrib(SATR_SQLCMD, statement.c_str());
            request.add_int_attrib(IATR_ROWS, -2);
            output += framed(request);
        }
        // Nothing is left to send once all requests are out, and only answers are awaited.
        if (!output.empty()) send_all(fd, output);
        receive(fd, input, [&](const char* data, size_t length) {
            // Adds 1 for an executed statement and 0 for the other messages, such as the
            // registration and the one ahead of each answer.
            answered += Packet(data, length).id() == MSG_SQLEXECUTED;
        });
    }
    report("bare connection", requests, start);
    // The worker's next read returns 0, and that ends it.
    close(fd);
}

// The progress of one run. The event handler counts up the answers and send makes up for them, by
// the same rule as on the bare connection.
struct Load {
    int requests;
    int sent = 0;
    int answered = 0;
    bool is_open = false;

    void send(int handle) {
        for (; sent < requests && sent - answered < most_under_way; ++sent)
            DExecSQL(handle, statement.c_str());
    }
};

// The same requests through the database interface. The worker is again this program, but here the
// access layer starts it.
void through_the_access_layer(int requests) {
    Loop loop;
    DInitTarnwickThread(nullptr, nullptr);
    // Names this very executable as the program for the engine chosen in the access point's
    // properties below. The new process is recognized in main by its number of arguments.
    DSetThreadOption("tarnwick", "postgre_name", "/proc/self/exe");
    auto* application = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    auto* access_point = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    access_point->userProperties = TKVListFromString("(\"default\"=(\"dbengine\"=\"postgre\"))");
    Load load{requests};
    DOPENSERVERPARAM how{};
    how.size = sizeof how;
    how.mode = DB_ASYNC;
    how.flags = DB_CONFIGURE;
    how.nclients = 1;
    how.application = application;
    how.db_access_point = access_point;
    // The handler has no captures, as it must be a plain function pointer, so it reaches the load
    // through this pointer. The load has to outlive the polling.
    how.app_data = &load;
    how.fnDispatch = [](DEvent* event) {
        auto& load = *static_cast<Load*>(event->app_data);
        load.is_open = load.is_open || event->nMsgID == MSG_DBOPENED;
        load.answered += event->nMsgID == MSG_SQLEXECUTED;
        return 0L;
    };
    // With DB_ASYNC the call comes back before the database is open. Polling until the opening
    // event keeps the start of the worker out of the measured time.
    const int handle = DOpenServerX(&how);
    while (!load.is_open) loop.poll(1000);

    const auto start = Clock::now();
    // Each turn first fills up to the limit and then polls, where the handler counts the answers
    // that make room for the next turn.
    while (load.answered < requests) {
        load.send(handle);
        loop.poll(1000);
    }
    report("access layer", requests, start);
    // The server is closed and the thread stopped before the two objects that were passed at the
    // opening are freed.
    DCloseServer(handle);
    DStopTarnwickThread(0);
    ConfFreeObject(CFGApplication, application, 0);
    ConfFreeObject(CFGApplication, access_point, 0);
}

}  // namespace

// Decides which of the two roles the process has. A worker is started with at least twelve
// arguments, of which the third is the port and the twelfth its number; the benchmark itself takes
// one at most.
int main(int argc, char** argv) {
    if (argc > 12) return work(std::atoi(argv[3]), std::atoi(argv[12]));  // as a worker is started
    comlib_set_print_func(nullptr, nullptr);
    const int requests = argc > 1 ? std::atoi(argv[1]) : 1'000'000;
    for (int round = 0; round < 2; ++round) {
        over_a_bare_connection(requests);
        through_the_access_layer(requests);
    }
}
