/*
 * Plays the network for gdns_queries: a test asks, takes the message that would be sent, builds a
 * response out of its bytes and hands that back. The outcome is then read from the notifications
 * and from the cache. Time stands still unless a test advances the fixture's clock, so time-outs
 * need no waiting. asked() has to come before answer() or receive(), because it stores the message
 * whose bytes and server these use. The last test drives the cache alone, with times of its own.
 */
#include "connection/resolver/queries.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

#include "connection/connlib.h"
#include "foundation/bytes.h"

using namespace quorvane;

using testing::ElementsAre;

namespace {

CONN_SOCKADDR server(const char* ip, int port = 53) {
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, ip, port);
    ConnAddressGetSockAddrLocal(&address, &address);
    return address.addr.saddr;
}

struct Record {
    std::string owner;
    int type;
    std::string data;  // a dotted address, or a name
    uint32_t time_to_live = 300;
};

// Without tables of earlier names, ns_name_compress writes the name in full, so no reference
// depends on where the record lies: "host" takes 6 bytes, a length, four letters and the closing
// zero.
void put_name(ByteWriter& out, const std::string& name) {
    uint8_t encoded[NS_MAXCDNAME];
    const int length = ns_name_compress(name.c_str(), encoded, sizeof encoded, nullptr, nullptr);
    out.bytes(encoded, static_cast<size_t>(length));
}

// The response to a query with these records.
std::vector<uint8_t> response_to(const std::vector<uint8_t>& query, const std::vector<Record>& answers,
                                 int code = 0, const std::vector<Record>& additional = {}) {
    // Starting from a copy of the query keeps its id and its question, which a response must
    // repeat to be accepted. Just the ten header bytes after the id are written anew, and the
    // records follow the question.
    std::vector<uint8_t> response = query;
    response.resize(4096);
    ByteWriter header(&response[2], 10);
    // The upper bits mark a response with recursion desired and available. The low four bits hold
    // the result code, so code 3 gives 0x8183.
    header.u16(static_cast<uint16_t>(0x8180 | code));
    header.u16(1);
    header.u16(static_cast<uint16_t>(answers.size()));
    header.u16(0);
    header.u16(static_cast<uint16_t>(additional.size()));
    ByteWriter out(&response[query.size()], response.size() - query.size());
    for (const auto* section : {&answers, &additional})
        for (const Record& record : *section) {
            put_name(out, record.owner);
            out.u16(static_cast<uint16_t>(record.type));
            out.u16(ns_c_in);
            out.u32(record.time_to_live);
            // The length precedes the data but is known only afterwards, so its two bytes are set
            // aside here and filled in once the data is written: 4 for an IPv4 address.
            ByteWriter length(out.skip(2), 2);
            const size_t begin = out.size();
            if (record.type == ns_t_a) {
                in_addr ip;
                inet_pton(AF_INET, record.data.c_str(), &ip);
                out.bytes(&ip, sizeof ip);
            } else if (record.type == ns_t_aaaa) {
                in6_addr ip;
                inet_pton(AF_INET6, record.data.c_str(), &ip);
                out.bytes(&ip, sizeof ip);
            } else {
                // Priority 1, weight 2 and port 3, each in two bytes with the high one first,
                // before the target's name.
                if (record.type == ns_t_srv) out.bytes("\0\1\0\2\0\3", 6);
                put_name(out, record.data);
            }
            length.u16(static_cast<uint16_t>(out.size() - begin));
        }
    response.resize(query.size() + out.size());
    return response;
}

class QueriesTest : public testing::Test {
protected:
    int ask(const std::string& name, int type = ns_t_a, int client = 1) {
        return queries.gdns_resolve(type, name, client, nullptr, now);
    }

    // What the next message asks for, which is then the one to be answered.
    std::string asked() {
        // Taking the messages empties the queue, so a second call sees only what was queued since.
        // With nothing queued the result is empty, and message and copies keep their earlier
        // values.
        const auto messages = queries.take_messages();
        if (messages.empty()) return "";
        message = messages.back();
        copies = messages.size();
        gdns_response parsed;
        gdns_parse(message.bytes.data(), message.bytes.size(), &parsed);
        return parsed.query.q_name;
    }

    // The datagram seems to come from message.server, so a test that changes this field speaks for
    // another server.
    void receive(const std::vector<uint8_t>& datagram) {
        queries.gdns_process_result(message.server, datagram.data(), datagram.size(), now);
    }
    void answer(const std::vector<Record>& answers, int code = 0) {
        receive(response_to(message.bytes, answers, code));
    }

    // The cache is asked in seconds while the fixture's clock runs in milliseconds: 1000 becomes
    // 1. The result is the cached object itself, not a copy, so a test can compare it by address
    // with what a client was given.
    const hostent* known_host(const std::string& name) {
        const auto* entry = cache.find(ns_t_a, name, now / 1000);
        return entry ? static_cast<const hostent*>(entry->data.get()) : nullptr;
    }

    // gdns_queries keeps references to the configuration and the cache, so both must be declared
    // before it. A test may change the configuration between two requests.
    gdns_config config = {{server("10.0.0.1"), server("10.0.0.2")}, {"one.test", "two.test"}};
    gdns_cache cache;
    gdns_queries queries{config, cache};
    int64_t now = 1000;
    gdns_queries::Message message;
    size_t copies = 0;
};

constexpr int no_such_name = 3;

}  // namespace

// The waits of about 1, 2, 4 and 8 seconds add up to 15000 ms, and the upper limit allows 30 %
// more: 19500.
TEST_F(QueriesTest, AsksThePrimaryServerThenAllThenGivesUp) {
    ask("host.");
    EXPECT_EQ(asked(), "host");
    EXPECT_EQ(copies, 1u);
    const int64_t begin = now;
    int attempts = 1;
    // The condition itself takes the notifications, so the loop stops as soon as the failure is
    // told. The limit of 60 seconds ends it if that never happens.
    for (; !queries.idle() && now < begin + 60000 && queries.take_notifications().empty(); now += 100) {
        queries.gdns_timer(now);
        if (!asked().empty()) {
            attempts++;
            EXPECT_EQ(copies, 2u);
        }
    }
    EXPECT_EQ(attempts, 4);
    EXPECT_GE(now - begin, 15000);
    EXPECT_LE(now - begin, 19500);
}

TEST_F(QueriesTest, LeavesAServerThatDoesNotAnswer) {
    for (int i = 0; i < 4; i++) {
        ask("host" + std::to_string(i) + ".");
        // In an IPv4 socket address sa_data holds two bytes of port and then the address, so index
        // 5 is its last number: 1 for 10.0.0.1.
        EXPECT_EQ(queries.take_messages().front().server.sa_data[5], 1);
        // Two seconds exceed the first wait of about one, so the new question times out at the
        // primary server in each round. The fourth round makes the resolver change servers.
        now += 2000;
        queries.gdns_timer(now);
        // The repeats are dropped so that front() in the next round is the new question.
        queries.take_messages();
    }
    ask("other.");
    EXPECT_EQ(queries.take_messages().front().server.sa_data[5], 2);
}

TEST_F(QueriesTest, AsksTheOthersWhenAServerCannotAnswer) {
    constexpr int server_failure = 2, refused = 5;
    for (const bool is_known : {true, false}) {
        // In the second round the name may be in the cache from the first one, yet a message must
        // go out again: gdns_resolve doesn't answer from the cache.
        ask("host.");
        asked();
        answer({}, server_failure);
        EXPECT_EQ(asked(), "host");
        EXPECT_EQ(copies, 2u);
        // If a repeated refusal counted as another server's, the query would end here, before the
        // second server has spoken.
        for (int i = 0; i < 2; i++) {  // which counts once
            message.server = config.gdns_server[0];
            answer({}, refused);
        }
        EXPECT_TRUE(queries.take_notifications().empty());
        message.server = config.gdns_server[1];
        answer({{"host", ns_t_a, "1.2.3.4"}}, is_known ? 0 : server_failure);
        const auto told = queries.take_notifications();
        ASSERT_EQ(told.size(), 1u);
        EXPECT_EQ(told[0].status, is_known ? 0 : -1);
    }
}

// A name without a dot is tried only with the search domains, one with an inner dot first as it
// stands, and one with a final dot only as it stands.
TEST_F(QueriesTest, CompletesNamesWithTheSearchList) {
    const struct {
        const char* name;
        std::vector<std::string> tried;
    } cases[] = {{"host", {"host.one.test", "host.two.test"}},
                 {"a.host", {"a.host", "a.host.one.test", "a.host.two.test"}},
                 {"host.", {"host"}}};
    for (const auto& [name, tried] : cases) {
        ASSERT_GT(ask(name), 0);
        for (const std::string& attempt : tried) {
            EXPECT_EQ(asked(), attempt);
            answer({}, no_such_name);
        }
        const auto told = queries.take_notifications();
        ASSERT_EQ(told.size(), 1u) << name;
        EXPECT_EQ(told[0].status, -1);
    }
    config.domains.clear();
    // With no search domain left, there is no way to complete a name without a dot.
    EXPECT_EQ(ask("host"), GDNS_INVALID_ARGUMENT);
    // A label may have 63 bytes at most, so one of 64 is refused at once. Neither refusal may
    // leave a query behind, which idle() shows.
    EXPECT_EQ(ask(std::string(64, 'x') + ".test"), GDNS_INVALID_NAME);
    EXPECT_TRUE(queries.idle());
}

// Equal requests differ by multiples of 65536 and share the low 16 bits, the message id: if the
// first is 1234, the next ones are 66770 and 132306. Case doesn't make names different.
TEST_F(QueriesTest, SharesOneQueryAmongEqualRequests) {
    const int first = ask("host.", ns_t_a, 1);
    EXPECT_EQ(ask("HOST.", ns_t_a, 2), first + 65536);
    EXPECT_EQ(ask("host.", ns_t_a, 3), first + 2 * 65536);
    EXPECT_EQ(ask("host.", ns_t_a, 4), first + 3 * 65536);
    EXPECT_EQ(queries.gdns_abandon_request(first + 65536), 0);
    EXPECT_EQ(queries.gdns_abandon_request(first + 4 * 65536), GDNS_INVALID_HANDLE);
    asked();
    EXPECT_EQ(copies, 1u);
    answer({{"host", ns_t_a, "1.2.3.4"}});
    std::vector<int> told;
    for (const auto& notification : queries.take_notifications()) {
        EXPECT_EQ(notification.status, 0);
        told.push_back(notification.client);
    }
    // The first requester is told first and the others from the newest to the oldest, without the
    // abandoned client 2.
    EXPECT_THAT(told, ElementsAre(1, 4, 3));
    EXPECT_TRUE(queries.idle());
}

TEST_F(QueriesTest, BelievesOnlyTheAnswerToItsQuestion) {
    ask("host.test");
    asked();
    const std::vector<Record> records = {{"host.test", ns_t_a, "6.6.6.6"}};
    const std::vector<uint8_t> right = response_to(message.bytes, records);
    const gdns_queries::Message sent = message;

    std::vector<uint8_t> forged = right;
    forged[0] ^= 1;  // the id
    receive(forged);
    forged = right;
    // The header has 12 bytes and the next one is the length of the first label, so byte 13 is the
    // first letter: "host" turns into "cost".
    forged[13] = 'c';  // the name
    receive(forged);
    forged = right;
    // The question ends with two bytes of type and two of class, so the third byte from the end is
    // the low one of the type.
    forged[sent.bytes.size() - 3] = ns_t_ptr;
    receive(forged);
    receive(sent.bytes);  // no response
    // One byte less than a header, and then a response whose last address lacks a byte.
    receive({right.begin(), right.begin() + 11});
    receive({right.begin(), right.end() - 1});
    for (const CONN_SOCKADDR& sender : {server("10.0.0.2"), server("10.0.0.1", 54)}) {
        message.server = sender;
        receive(right);
    }
    EXPECT_FALSE(queries.idle());
    EXPECT_TRUE(queries.take_notifications().empty());

    // The query must have outlived all the false responses, so that the right one can still end
    // it.
    message.server = sent.server;
    receive(right);
    EXPECT_EQ(queries.take_notifications().size(), 1u);
}

TEST_F(QueriesTest, FilesNothingThatWasNotAskedFor) {
    cache.add_from_hosts_file(ns_t_a, "fixed.test", gdns_alloc_hostent("fixed.test", {}, {{0x01010101}}));
    ask("www.test");
    asked();
    // The alias comes after one address of its target and before the other, so both must be found
    // whatever the order of the records.
    receive(response_to(message.bytes,
                        {{"bank.test", ns_t_a, "6.6.6.6"},
                         {"real.test", ns_t_a, "1.2.3.4"},
                         {"www.test", ns_t_cname, "real.test"},
                         {"real.test", ns_t_a, "1.2.3.5"}},
                        0, {{"shop.test", ns_t_a, "6.6.6.6"}}));
    const auto told = queries.take_notifications();
    ASSERT_EQ(told.size(), 1u);
    const auto* host = static_cast<const hostent*>(told[0].data.get());
    EXPECT_STREQ(host->h_name, "real.test");
    EXPECT_STREQ(host->h_aliases[0], "www.test");
    EXPECT_EQ(std::memcmp(host->h_addr_list[1], "\1\2\3\5", 4), 0);
    EXPECT_EQ(host->h_addr_list[2], nullptr);
    // One object is filed under the alias and under the real name, hence the comparison of
    // pointers.
    EXPECT_EQ(known_host("WWW.test"), host);
    EXPECT_EQ(known_host("real.test"), host);
    EXPECT_EQ(known_host("bank.test"), nullptr);
    EXPECT_EQ(known_host("shop.test"), nullptr);

    // A reverse answer doesn't make the name that it claims resolvable.
    ask("4.3.2.1.in-addr.arpa", ns_t_ptr);
    asked();
    answer({{"4.3.2.1.in-addr.arpa", ns_t_ptr, "bank.test"}});
    const auto reversed = queries.take_notifications();
    ASSERT_EQ(reversed.size(), 1u);
    host = static_cast<const hostent*>(reversed[0].data.get());
    EXPECT_STREQ(host->h_name, "bank.test");
    // The address comes from the question, read backwards: 4.3.2.1.in-addr.arpa stands for
    // 1.2.3.4.
    EXPECT_EQ(std::memcmp(host->h_addr_list[0], "\1\2\3\4", 4), 0);
    EXPECT_EQ(known_host("bank.test"), nullptr);

    // Additional records count for the targets of an answer, and never against the hosts file.
    ask("_log._tcp.test", ns_t_srv);
    asked();
    receive(response_to(
        message.bytes,
        {{"_log._tcp.test", ns_t_srv, "node.test"}, {"_log._tcp.test", ns_t_srv, "fixed.test"}}, 0,
        {{"node.test", ns_t_a, "1.2.3.6"},
         {"fixed.test", ns_t_a, "6.6.6.6"},
         {"bank.test", ns_t_a, "6.6.6.6"}}));
    const auto services = queries.take_notifications();
    ASSERT_EQ(services.size(), 1u);
    const auto* service = static_cast<const rd_srv*>(services[0].data.get());
    EXPECT_STREQ(service->target, "node.test");
    EXPECT_EQ(service->port, 3);
    EXPECT_STREQ(service->next->target, "fixed.test");
    EXPECT_EQ(service->next->next, nullptr);
    EXPECT_NE(known_host("node.test"), nullptr);
    EXPECT_EQ(known_host("bank.test"), nullptr);
    EXPECT_EQ(std::memcmp(known_host("fixed.test")->h_addr_list[0], "\1\1\1\1", 4), 0);
}

TEST_F(QueriesTest, EndsWhenAnAnswerHoldsNothingUsable) {
    for (const int type : {ns_t_a, ns_t_aaaa, ns_t_ptr, ns_t_srv, ns_t_naptr}) {
        ask("host.test", type);
        asked();
        // The alias leads back to itself, so following it must come to an end, and it holds no
        // record of any type asked for here.
        answer({{"host.test", ns_t_cname, "host.test"}});
        const auto told = queries.take_notifications();
        ASSERT_EQ(told.size(), 1u) << type;
        EXPECT_EQ(told[0].status, -1);
        // A failure must not carry an expiration time in the future.
        EXPECT_LE(told[0].expiration_time, std::time(nullptr));
    }
    EXPECT_EQ(cache.size(), 0u);
}

// IPv6 can't be switched off again, so these run in a process of their own.
TEST_F(QueriesTest, CollectsOneAddressOfEachFamily) {
    const auto collect = [this] {
        conn_enable_ipv6();
        const int request = ask("host.", ns_t_aaaa);
        asked();
        answer({{"host", ns_t_aaaa, "2001:db8::1"}, {"host", ns_t_aaaa, "2001:db8::2"}});
        EXPECT_TRUE(queries.take_notifications().empty());
        // A request that arrives between the two halves joins the running query, so both clients
        // get the complete list.
        EXPECT_EQ(ask("host.", ns_t_aaaa, 2), request + 65536);
        asked();
        answer({{"host", ns_t_a, "1.2.3.4"}, {"host", ns_t_a, "1.2.3.5"}});
        const auto told = queries.take_notifications();
        ASSERT_EQ(told.size(), 2u);
        auto* list = static_cast<rd_aaaa*>(told[0].data.get());
        // Each family offered two addresses, and only the first of each stays: 2001:db8::1 and
        // 1.2.3.4.
        ASSERT_TRUE(list && list->next && !list->next->next);
        for (const auto& [mode, expected] :
             {std::pair{RES_IPV4_V6, "[::ffff:1.2.3.4]:0"}, {RES_IPV6_V4, "[2001:db8::1]:0"}}) {
            char text[64];
            EXPECT_EQ(ConnAddressToString(&gdns_get_best_result(list, mode)->addr, text, sizeof text), 0);
            EXPECT_STREQ(text, expected);
        }
    };
    // Expectations that fail in the child process don't reach the parent, so they are passed on as
    // its exit code: 0 only if none failed.
    EXPECT_EXIT((collect(), std::exit(HasFailure())), testing::ExitedWithCode(0), "");
}

TEST(CacheTest, KeepsAnswersUntilTheyExpireAndTheirDataALittleLonger) {
    gdns_cache cache;
    auto data = std::make_shared<int>(1);
    // Watches the data without owning it, and so shows when the cache lets go of its share.
    const std::weak_ptr<int> held_by_a_caller = data;
    cache.add(ns_t_a, "host", std::make_shared<int>(2), 300, 1000);
    // Replaces the entry above, as the names differ only in case. Times are in seconds: 1000 + 300
    // is 1300, the first moment at which the entry is no longer found.
    EXPECT_EQ(cache.add(ns_t_a, "Host", std::move(data), 300, 1000), 1300);
    EXPECT_TRUE(cache.find(ns_t_a, "hOST", 1299));
    EXPECT_FALSE(cache.find(ns_t_a, "host", 1300));
    EXPECT_FALSE(cache.find(ns_t_srv, "host", 1000));
    // A longer life is cut to a week: 1000 + 604800 gives 605800.
    EXPECT_EQ(cache.add(ns_t_a, "forever", nullptr, UINT32_MAX, 1000), 1000 + 7 * 24 * 3600);
    // The expired entry goes and only "forever" remains, but the data must survive this sweep for
    // callers that still use it. Later sweeps release it.
    cache.sweep(1300);
    EXPECT_EQ(cache.size(), 1u);
    EXPECT_FALSE(held_by_a_caller.expired());
    cache.sweep(1310);
    cache.sweep(1320);
    EXPECT_TRUE(held_by_a_caller.expired());
}
