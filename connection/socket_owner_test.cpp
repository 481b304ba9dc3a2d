#include "connection/socket_owner.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "connection/loop.h"
#include "connection/options.h"
#include "connection/testing/application.h"

using namespace quorvane;

namespace {

int accepted = 0, accepted_as_own = 0;
int on_event(CONN_EVENT* event) {
    if (event->event != CONN_EVENT_ACCEPTED) return 0;
    accepted++;
    accepted_as_own += is_our_own(event->handle, false);
    return 0;
}

// Gives how many connections count as our own.
int connect_from_everywhere() {
    conn_enable_ipv6();
    Loop loop;
    CONN_ADDRESS any;
    ConnInitHostPortAddress(&any, "::", 0);
    CONN_CREATE how{};
    how.protoid = CONN_PROTO_SIMPLE;
    CONN_HANDLE* server = nullptr;
    int port = 0;
    ConnCreateServer(&how, on_event, &any, 0, &server);
    ConnIoCtl(server, PORT_GET_SOCKPORT, &port, sizeof port);

    const auto ipv4 = Peer::connected(port);
    while (!accepted) loop.poll(100);
    for (const char* address : {"::1", "::ffff:127.0.0.1"}) {
        sockaddr_in6 to{AF_INET6, htons(uint16_t(port)), 0, {}, 0};
        inet_pton(AF_INET6, address, &to.sin6_addr);
        const Peer ipv6(socket(AF_INET6, SOCK_STREAM, 0));
        connect(ipv6.fd(), reinterpret_cast<const sockaddr*>(&to), sizeof to);
        for (const int before = accepted; accepted == before;) loop.poll(100);
    }
    return accepted_as_own;
}

}  // namespace

// In a process of its own, since nothing turns IPv6 off again.
TEST(SocketOwner, IsKnownWhereIpv6CarriesIpv4) {
    EXPECT_EXIT(std::exit(connect_from_everywhere()), testing::ExitedWithCode(3), "");
}
