#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

#include <cstring>
#include <string>

#include "connection/connlib.h"

namespace {

// A socket address, by way of the system's own types.
CONN_ADDRESS ip(const char* text, int port) {
    sockaddr_in ipv4 = {AF_INET, htons(static_cast<uint16_t>(port)), {}, {}};
    sockaddr_in6 ipv6 = {AF_INET6, ipv4.sin_port, 0, {}, 0};
    CONN_ADDRESS made;
    const bool is_ipv4 = inet_pton(AF_INET, text, &ipv4.sin_addr) == 1;
    if (!is_ipv4) inet_pton(AF_INET6, text, &ipv6.sin6_addr);
    EXPECT_EQ(is_ipv4 ? ConnInitSocketAddress(&made, &ipv4, sizeof ipv4)
                      : ConnInitSocketAddress(&made, &ipv6, sizeof ipv6),
              0);
    return made;
}

CONN_ADDRESS host(const std::string& name, int port) {
    CONN_ADDRESS made;
    ConnInitHostPortAddress(&made, name.c_str(), port);
    return made;
}

CONN_ADDRESS port(int number) {
    CONN_ADDRESS made;
    ConnInitPortAddress(&made, number);
    return made;
}

std::string text(const CONN_ADDRESS& address) {
    char buffer[300];
    return ConnAddressToStringDebug(&address, buffer, sizeof buffer);
}

}  // namespace

TEST(Address, IsBuiltOrLeftUnset) {
    CONN_ADDRESS address;
    EXPECT_EQ(ConnInitHostPortAddress(&address, std::string(255, 'h').c_str(), 65535), 0);
    for (const auto& [name, port] : {std::pair{std::string(256, 'h'), 1}, {"h", 65536}, {"h", -1}}) {
        EXPECT_EQ(ConnInitHostPortAddress(&address, name.c_str(), port), CONN_ERROR_ARG);
        EXPECT_EQ(address.ca_family, CA_NONE);
    }
    EXPECT_EQ(ConnInitPortAddress(&address, 0), 0);
    EXPECT_EQ(ConnInitAddress(&address, 9, 0, "x", 0), CONN_ERROR_ARG);
    EXPECT_EQ(ConnInitHostPortAddress(&address, nullptr, 1), CONN_ERROR_ARG);
    EXPECT_EQ(ConnInitHostPortAddress(nullptr, "h", 1), CONN_ERROR_ARG);

    const sockaddr unix_address = {AF_UNIX, ""};
    EXPECT_EQ(ConnInitSocketAddress(&address, &unix_address, sizeof unix_address), CONN_ERROR_ARG);
    EXPECT_EQ(ip("10.0.0.1", 1).ca_size, 16);
    EXPECT_EQ(ip("::1", 1).ca_size, 28);
}

TEST(Address, HasATextForm) {
    EXPECT_EQ(text(host("db1", 5000)), "db1[5000]");
    EXPECT_EQ(text(port(80)), "80");
    EXPECT_EQ(text(ip("10.0.0.1", 2020)), "10.0.0.1:2020");
    EXPECT_EQ(text(ip("::1", 7)), "[::1]:7");
    EXPECT_EQ(text({}), "(InvalidAddr)");

    const CONN_ADDRESS address = ip("10.0.0.1", 2020);
    char buffer[64];
    EXPECT_EQ(ConnAddressPrint(&address, "peer %a", buffer, sizeof buffer), 0);
    EXPECT_STREQ(buffer, "peer 10.0.0.1");
    EXPECT_EQ(ConnAddressPrint(&address, "peer %a", buffer, 13), CONN_ERROR_ARG);
    EXPECT_EQ(ConnAddressPrint(&address, "%x", buffer, sizeof buffer), CONN_ERROR_ARG);
    EXPECT_EQ(ConnAddressPrint(&address, "%", buffer, sizeof buffer), CONN_ERROR_ARG);
    EXPECT_EQ(ConnAddressToString(&address, buffer, 22), CONN_ERROR_ARG);
    EXPECT_EQ(ConnAddressGetHost(&address, buffer, sizeof buffer), 0);
    EXPECT_STREQ(buffer, "10.0.0.1");
}

TEST(Address, TellsItsPort) {
    for (const CONN_ADDRESS& address : {host("h", 81), port(81), ip("1.2.3.4", 81), ip("::1", 81)}) {
        int found = 0;
        EXPECT_EQ(ConnAddressGetPort(&address, &found), 0);
        EXPECT_EQ(found, 81);
    }
    int found;
    const CONN_ADDRESS unset = {};
    EXPECT_EQ(ConnAddressGetPort(&unset, &found), CONN_ERROR_ARG);
    EXPECT_EQ(ConnIsValidDestinationPort(0), CONN_ERROR_ARG);
    EXPECT_EQ(ConnIsValidListenerPort(0), 0);
    EXPECT_EQ(ConnIsValidListenerPort(65536), CONN_ERROR_ARG);
}

TEST(Address, BecomesASocketAddressWithoutALookUp) {
    const std::pair<CONN_ADDRESS, const char*> cases[] = {{{}, "0.0.0.0:0"},
                                                          {port(80), "0.0.0.0:80"},
                                                          {host("127.0.0.1", 5), "127.0.0.1:5"},
                                                          {ip("::1", 7), "[::1]:7"}};
    for (const auto& [address, expected] : cases) {
        CONN_ADDRESS converted = address;
        EXPECT_EQ(ConnAddressGetSockAddrLocal(&converted, &converted), 0);  // in its own place
        EXPECT_EQ(text(converted), expected);
    }
    const CONN_ADDRESS name = host("localhost", 5);
    CONN_ADDRESS converted;
    EXPECT_EQ(ConnAddressGetSockAddrLocal(&name, &converted), CONN_ERROR_RESOLVE);
    EXPECT_EQ(converted.ca_family, CA_NONE);
    CONN_ADDRINFO info = {};
    EXPECT_EQ(ConnGetAddressInfo(&name, 1, info, RES_IPV4_V6), CONN_ERROR_RESOLVE);
}

TEST(Address, IsReadFromIPv6Text) {
    const std::pair<const char*, const char*> cases[] = {{"10.1.2.3", "::ffff:10.1.2.3"},
                                                         {"[::1]", "::1"},
                                                         {"::1", "::1"},
                                                         {"[::1", nullptr},
                                                         {"[]", nullptr},
                                                         {"h", nullptr}};
    for (const auto& [from, expected] : cases) {
        in6_addr read;
        char back[INET6_ADDRSTRLEN];
        ASSERT_EQ(conn_ipv6_aton(from, &read), expected != nullptr) << from;
        if (expected) {
            EXPECT_STREQ(inet_ntop(AF_INET6, &read, back, sizeof back), expected);
        }
    }
}

TEST(NameLookUp, AsksTheSystem) {
    const CONN_ADDRESS name = host("localhost", 5);
    CONN_ADDRESS converted;
    EXPECT_EQ(ConnAddressGetSockAddr(&name, &converted), 0);
    EXPECT_EQ(text(converted), "127.0.0.1:5");
    CONN_ADDRESS canonical;
    EXPECT_EQ(conn_ipv6_getaddrinfo("localhost", 7, &canonical, &converted, RES_IPV4_V6), 0);
    EXPECT_EQ(text(converted), "[::ffff:127.0.0.1]:7");
    EXPECT_EQ(text(canonical), "localhost[7]");

    // A name under a domain that exists nowhere.
    const CONN_ADDRESS unknown = host("no.such.host.invalid", 5);
    EXPECT_EQ(ConnAddressGetSockAddr(&unknown, &converted), CONN_ERROR_RESOLVE);
}
