/*
 * Checks the two file parsers against small texts that mix good lines with ones to be passed over.
 * Each test writes its text to a temporary file, loads it into a fresh configuration or cache, and
 * compares what arrived there.
 */
#include "connection/resolver/configuration.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

#include "connection/resolver.h"
#include "connection/resolver/messages.h"

using namespace quorvane;

using testing::ElementsAre;

namespace {

// The path depends on the process alone, so two of these must not live at once in a test. The
// stream is a temporary and closes within the statement, hence the text is on disk when the
// constructor ends.
struct File {
    explicit File(const char* text) { std::ofstream(path) << text; }
    ~File() { std::remove(path.c_str()); }
    const std::string path = testing::TempDir() + "resolver_configuration_" + std::to_string(getpid());
};

}  // namespace

TEST(ResolverConfiguration, ReadsServersAndSearchList) {
    const File file(
        "# nameserver 10.0.0.9\nnameserver 10.0.0.1 10.0.0.8\n  NameServer ::1\nnameserver host.test\n"
        "nameserver 0.0.0.0\noptions edns0\nsearch a.b.c x.y A.B.C\ndomain last.test.\n");
    gdns_config config;
    EXPECT_EQ(gdns_load_resolv_conf(file.path.c_str(), &config), 0);
    std::vector<std::string> servers;
    for (const CONN_SOCKADDR& server : config.gdns_server) {
        char text[64];
        servers.push_back(ConnSockAddrToStringDebug(&server, text, sizeof text));
    }
    EXPECT_THAT(servers, ElementsAre("10.0.0.1:53", "[::1]:53"));
    // "x.y" has no parent worth adding, "A.B.C" repeats the first, and "last.test." loses its dot.
    EXPECT_THAT(config.domains, ElementsAre("a.b.c", "b.c", "x.y", "last.test"));
    // Two servers are there already, so eight of these twenty fit.
    for (int i = 0; i < 20; i++) gdns_add_server("10.0.0.1", &config);
    EXPECT_EQ(config.gdns_server.size(), 10u);
    EXPECT_EQ(gdns_load_resolv_conf("/no/such/file", &config), -1);
}

TEST(ResolverConfiguration, ReadsTheHostsFile) {
    const File file(
        "# 10.0.0.9 comment\n10.0.0.1\tone.test one first # uno\n 10.0.0.2 blank.test\n::1 ipv6.test\n"
        "10.0.0.3\n10.0.0.4 four.test\n10.0.0.5 five.test One\n10.0.0.1 again.test");
    gdns_cache cache;
    gdns_load_hosts(file.path.c_str(), &cache);
    const auto host = [&](int type, const char* name) {
        // Time 0 will do, as entries of the hosts file don't expire.
        const auto* entry = cache.find(type, name, 0);
        return entry ? static_cast<const hostent*>(entry->data.get())->h_name : std::string();
    };
    for (const char* name : {"one.test", "ONE", "first"}) EXPECT_EQ(host(ns_t_a, name), "one.test");
    EXPECT_EQ(host(ns_t_ptr, "1.0.0.10.in-addr.arpa"), "one.test");
    EXPECT_EQ(host(ns_t_a, "four.test"), "four.test");
    // Three names and a reverse name from the first line, two entries each from four.test and
    // five.test, whose alias "One" is taken, and again.test, whose address already has its reverse
    // name.
    EXPECT_EQ(cache.size(), 9u);
}
