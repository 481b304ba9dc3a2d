/*
 * Keeps the worker's one connection to the hub in shared state that the library's callbacks and
 * the functions here both use. Incoming packets land in a queue that collect unpacks into
 * requests, and replies are packed and written out. Polling drives the waiting, and once the link
 * is lost the waits end and replies are dropped.
 */
#include "workers/framework/hub_link.h"

#include <memory>

#include "connection/connlib.h"
#include "workers/framework/log.h"

namespace {

constexpr int most_output = 4 << 20;  // bytes that wait for the hub to read them
constexpr int day = 24 * 60 * 60 * 1000;

int hub = -1;
// None of these is ever reset, so a process gets one link.
bool connected = false, lost = false, failed = false;
conn_queue packets;

int handle_connection(int) {
    connected = true;
    return 0;
}

int handle_exception(int socket) {
    constexpr int reads_too_slowly = 1;
    if (*conn_get_exception_cause() == reads_too_slowly) return 0;  // the application is busy
    lost = true;
    conn_close(socket);
    // Before the connection is made a loss isn't fatal here: connect_to_hub answers -1 instead.
    if (connected && Verbose <= 4) fatalerror("Sock %u exit...\n", static_cast<unsigned>(socket));
    return 0;
}

void poll_hub(int milliseconds) {
    // Tested again after the scan, since a handler may have closed the socket meanwhile; the -1 is
    // then no new error.
    if (lost || conn_scan_socket_msec(hub, milliseconds, CONN_POLL_ALL) != -1 || lost) return;
    fatalerror("socket error.\n");
    conn_close(hub);
    lost = failed = true;
}

int waiting_output() {
    // Zero after a loss ends the loops that wait for output to drain.
    return lost ? 0 : conn_output_queue_length(hub);
}

}  // namespace

int connect_to_hub(const std::string& host, int port) {
    // A connection that is made in the background also writes there, many replies at once.
    hub = conn_async_connect_to_server(host.c_str(), port, handle_connection, handle_exception, &packets);
    while (hub >= 0 && !connected && !lost) poll_hub(day);
    if (!connected) return -1;
    conn_set_nodelay(hub, 1);
    return hub;
}

void collect(std::deque<MessageOwner>& requests) {
    while (const RequestOwner packet = next_request(&packets))
        requests.emplace_back(msg_unpack0(packet->req_data, static_cast<size_t>(packet->req_length)));
}

bool receive(std::deque<MessageOwner>& requests) {
    // Replies must be on their way before a wait that can last a day.
    send_at_once();
    while (requests.empty() && conn_queue_is_empty(&packets) && !lost) poll_hub(day);
    collect(requests);
    // Requests that came before a loss are still delivered; false follows once they are used up.
    return !requests.empty();
}

void fnSendToClient(MessageOwner reply) {
    if (lost) return;
    const int size = msg_get_packed_size(reply.get());
    const auto packed = std::make_unique_for_overwrite<unsigned char[]>(static_cast<size_t>(size));
    if (const int written = msg_pack(reply.get(), packed.get(), size); written > 0)
        conn_write(hub, packed.get(), written);
    while (waiting_output() > most_output) poll_hub(10);
}

void send_at_once() {
    poll_hub(0);
}

bool hub_is_gone() {
    return lost;
}

bool hub_failed() {
    return failed;
}

void close_hub_link() {
    // Gives waiting replies about five seconds at most, 50 polls of 100 ms.
    for (int tries = 50; tries > 0 && waiting_output() > 0; tries--) poll_hub(100);
    if (!lost && hub >= 0) conn_close(hub);
    lost = true;
}
