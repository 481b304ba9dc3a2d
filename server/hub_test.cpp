// The hub as its users meet it: a process of its own, and clients that know only the bytes on the wire.
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <thread>
#include <vector>

#include "connection/loop.h"
#include "connection/sockets.h"
#include "foundation/text/print_hook.h"
#include "peers/agent_client.h"
#include "peers/testing.h"
#include "standins/agent/agent.h"

#include "server/testing.h"  // last, as its message() hides a struct

namespace {

using testing::AllOf;
using testing::ContainsRegex;

// Makes one attempt to connect to the IPv6 loopback address and sends nothing, so true means only
// that something listens there. It doesn't wait for the port to open; ask only once the hub has
// told that it did.
bool answers_ipv6(int port) {
    sockaddr_in6 to{};
    to.sin6_family = AF_INET6;
    to.sin6_port = htons(static_cast<uint16_t>(port));
    to.sin6_addr = in6addr_loopback;
    const Peer peer(socket(AF_INET6, SOCK_STREAM, 0));
    return connect(peer.fd(), reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0;
}

// ---- what users rely on ---------------------------------------------------------------------------------

TEST_F(HubTest, EachSubscriberGetsExactlyWhatItAskedForInEachSendersOrder) {
    struct Event {
        uint32_t type, flags, int_key, ulong_key;
    };
    // The type is left out, as an event carries it in its head and a subscription in attribute 14.
    // The callers add it where it belongs.
    const auto keys = [](const Event& event) {
        return std::vector{number(7, event.flags), number(8, event.int_key), number(9, event.ulong_key)};
    };
    const auto subscribe = [&](uint32_t how, const Event& to) {
        std::vector<string> attributes = keys(to);
        attributes.push_back(number(14, to.type));
        return message(how, attributes);
    };
    // Pairs the bytes of a subscription with the rule for what it should bring. In flags, 1 makes
    // the int key count, 2 the ulong key and 4 a text key; a key whose bit is missing is ignored.
    // So {500, 1, 1, 9} takes an event of type 500 whose own flags have bit 1 and whose int key is
    // 1, whatever the 9 says.
    const struct {
        string subscription;
        bool (*wants)(const Event&);
    } cases[] = {
        {subscribe(202, {500, 0, 0, 0}), [](auto& e) { return e.type == 500; }},
        {subscribe(203, {500, 1, 1, 9}),
         [](auto& e) { return e.type == 500 && e.flags & 1 && e.int_key == 1; }},
        {subscribe(203, {500, 6, 9, 2}),  // with a text key, which takes no part
         [](auto& e) { return e.type == 500 && e.flags & 2 && e.ulong_key == 2; }},
        {subscribe(203, {500, 3, 1, 2}),
         [](auto& e) { return e.type == 500 && e.flags == 3 && e.int_key == 1 && e.ulong_key == 2; }},
        {subscribe(203, {500, 4, 1, 2}), [](auto&) { return false; }},
        {subscribe(201, {}),
         [](auto&) { return true; }},  // the last, so that it sees no other one's subscription
    };
    // The events below have only the types 500 and 501, so this one can mark the end for a
    // subscriber, also for the one that gets no event at all.
    constexpr uint32_t end_type = 999;
    const string end = message(end_type), wait_for_end = subscribe(202, {end_type, 0, 0, 0});

    Client senders[2]{Client(port), Client(port)};
    for (Client& sender : senders) {
        const string confirmation = sender.confirm();
        EXPECT_THAT(confirmation, HasSubstr(number(7, 1)));
        EXPECT_THAT(confirmation, HasSubstr(number(8, 0x10000)));
    }
    std::vector<std::unique_ptr<Client>> subscribers;
    for (const auto& each : cases) {
        subscribers.push_back(std::make_unique<Client>(port));
        subscribers.back()->send(wait_for_end);
        subscribers.back()->send(each.subscription);
        // The type stands in the four bytes after the first. This picks the subscription to
        // everything, which brings the client its own subscription message back before anything
        // else.
        if (each.subscription.substr(1, 4) == big_endian(4, 201)) {
            EXPECT_EQ(subscribers.back()->read(), each.subscription) << "its own messages, too";
        }
        subscribers.back()->confirm();
    }

    std::vector<std::pair<Event, string>> sent[2];
    for (uint32_t i = 0; i < 300; i++)
        for (uint32_t sender = 0; sender < 2; sender++) {
            // The keys change at different paces, so that many combinations come up. For i = 31
            // the type is 500 + 4 % 2 = 500, the flags are 3, the int key is 7 % 3 = 1 and the
            // ulong key is 2: that event is wanted by all cases but the one with the flags 4.
            const Event event{500 + i / 7 % 2, i % 4, i / 4 % 3, i / 12 % 3};
            std::vector<string> attributes = keys(event);
            attributes.insert(attributes.begin(), number(6, 7000 + sender));
            // No two events of one sender have the same data: the size is i, or 40000 for i = 50,
            // 150 and 250, which differ in their filling. So a lost, doubled or swapped event
            // shows in the comparison below. The first has no data at all.
            const string data(i % 100 == 50 ? 40000 : i, static_cast<char>(i));
            attributes.push_back(big_endian(4, 15) + 'B' + big_endian(4, data.size()) + data);
            sent[sender].emplace_back(event, message(event.type, attributes));
            senders[sender].send(sent[sender].back().second);
        }
    // Only the messages of one sender are sure to keep their order. Both must know that the hub
    // has taken theirs before the first one sends the end, or events of the second could come
    // behind it.
    for (Client& sender : senders) sender.confirm();
    senders[0].send(end);

    for (size_t i = 0; i < std::size(cases); i++) {
        const std::vector<string> received = subscribers[i]->read_until(end);
        for (uint32_t sender = 0; sender < 2; sender++) {
            // Compares one sender at a time, as the hub may mix the two in whatever way it likes.
            std::vector<string> expected, found;
            for (const auto& [event, bytes] : sent[sender])
                if (cases[i].wants(event)) expected.push_back(bytes);
            for (const string& each : received)  // the origin stands behind the head and the type
                if (each.size() > 23 && each.substr(14, 9) == number(6, 7000 + sender)) found.push_back(each);
            // Compared inside EXPECT_TRUE, so that a failure prints two counts and not the bytes
            // of hundreds of events.
            EXPECT_TRUE(found == expected) << cases[i].subscription << " from sender " << sender << ": "
                                           << found.size() << " in place of " << expected.size();
        }
    }
}

TEST_F(HubTest, BrokenAndHostileClientsHarmNobodyElse) {
    Client subscriber(port), sender(port);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();
    const string event = message(500, {big_endian(4, 10) + 's' + big_endian(2, 4) + "text"});
    // What is no message in a sound frame costs that message only.
    for (int i = 0; i < 50; i++) sender.send("x");
    // In turn: a lone byte, an event that lacks its last byte, one with bytes to spare, a binary
    // attribute that claims 0x80000000 bytes and has none, and attribute 10 as a number where the
    // good event has a text.
    for (const string& attack :
         {string("x"), event.substr(0, event.size() - 1), event + "more",
          message(500, {big_endian(4, 15) + 'B' + big_endian(4, 0x80000000)}), message(500, {number(10, 1)})})
        sender.send(attack);
    // Goes over the same connection as the broken ones. That it is the next thing the subscriber
    // reads shows both that the sender is still connected and that nothing broken was passed on.
    sender.send(event);
    EXPECT_EQ(subscriber.read(), event);
    EXPECT_FALSE(sender.confirm().empty());

    Client silent(port);
    // The length is given because the bytes contain a zero, where a plain literal would end. The
    // last two are 0x03E8 = 1000. This client must stay alive and quiet until the log is searched
    // for its missing sign of life.
    silent.write(string("p2I\0\x03\xe8", 6));  // promises a sign of life every second
    // These go out as raw bytes, not through send(), so that the framing itself is wrong: lengths
    // that are huge, zero or larger than what encloses them, frames that never get complete, and a
    // megabyte of zeros.
    const string attacks[] = {
        "GET / HTTP/1.1\r\n\r\n",
        extension + big_endian(4, 0xFFFFFFFF),
        extension + big_endian(4, 0),
        extension + big_endian(4, 100) + big_endian(4, 200) + string(200, 'x'),
        big_endian(4, 1000) + "the rest never comes",
        frame(event).substr(0, 20),
        "p2I\xFF\xFF\xFFp2P",
        string(1 << 20, '\0'),
    };
    for (const string& attack : attacks) {
        // The client is a temporary and is gone at the end of the statement, so the hub may still
        // be busy with the bytes when their sender has left. A good event must get through right
        // after it.
        Client(port).write(attack);
        sender.send(event);
        EXPECT_EQ(subscriber.read(), event);
    }
    for (const char* fault :
         {"sends a message of more than 16 MB", "sends what is no message", "gives no sign of life"})
        EXPECT_TRUE(hub_says(string("is dropped: it ") + fault));
    const string text = log();
    // More than fifty unreadable messages were sent above, but the log may hold just ten entries
    // with this number.
    int unreadable = 0;
    for (size_t at = 0; (at = text.find(" 12002 ", at)) != string::npos; at++) unreadable++;
    EXPECT_EQ(unreadable, 10) << "in a minute, however many there are";
}

TEST_F(HubTest, ChangesTakeEffectWhileItRuns) {
    Client client(port);
    client.send(message(202, {number(14, 500)}));
    client.confirm();
    const int second = free_port(), third = free_port();
    const auto second_port = [](int number) {
        return "portInfos#second#port=" + std::to_string(number) + '\n';
    };
    const auto listens_on = [](int number) {
        return wait_until([=] { return Client(number).is_connected(); });
    };

    // Both ports that have to fail use the number on which the configuration service listens. One
    // fails because it is in use, the other because its address belongs to no interface here, so
    // the two messages differ only in the reason.
    const string taken = std::to_string(service_port), verbose = "options#log#verbose=debug\n";
    configure(second_port(second) + "portInfos#taken#port=" + taken + "\nportInfos#away#port=" + taken +
              "\nportInfos#away#transportParams=address=192.0.2.1\n" + verbose +
              "options#messages#debug_level=low\noptions#common#pending-writes=5000\n"
              "options#common#enable-ipv6=1\n");
    // configure() comes first, then the signal that makes the running service take up the change
    // and pass it to the hub. The other tests follow the same order.
    service->signal(SIGHUP);
    const string refused = "Cannot open port " + taken + " for listening, reason '";
    EXPECT_TRUE(hub_says(refused + "another program has it"));
    EXPECT_TRUE(hub_says(refused + "this machine doesn't have its address"));
    EXPECT_TRUE(hub_says("Clients can connect on port " + std::to_string(second)));
    // Stands after the wait for the open port, as this check tries only once.
    EXPECT_TRUE(answers_ipv6(second)) << "an option of the same change";
    EXPECT_TRUE(hub_says("'debug_level' can't have the value 'low'"));
    EXPECT_TRUE(hub_says("pending-writes ignored"));
    EXPECT_TRUE(listens_on(second));
    EXPECT_TRUE(hub_says(" 04520 ")) << "the arrival of a client, at this level only";

    // While the service is away, as well, also when it can't tell of them at first.
    service->signal(SIGTERM);
    EXPECT_EQ(service->exit_code(20'000), 0);
    configure(second_port(third) + verbose + "[refuse]\n10=22\n");
    // Remembers how long the log is by now, so that the search below finds only what is written
    // after the service has come back.
    const size_t before = log().size();
    start_service();
    EXPECT_TRUE(wait_until([&] { return log().find(" 04503 ", before) != string::npos; }));
    // Leaves out the section that made the service refuse, and brings one more change to be told.
    // The second port is missing since the service came back, the third has taken its place.
    configure(second_port(third) + verbose + "options#any#other=change\n");
    service->signal(SIGHUP);
    EXPECT_TRUE(hub_says("Debug level has been set to the value 3")) << "the option went with its section";
    // The first and the last place being equal means that the text stands there once at most;
    // without any, both are npos and equal, too. Other tests count in the same way.
    EXPECT_EQ(log().find("Connection refused"), log().rfind("Connection refused")) << "not at each attempt";
    EXPECT_TRUE(listens_on(third));
    EXPECT_FALSE(Client(second).is_connected());

    // This client joined before the first change, on the port that was there from the start. It
    // has lived through two changes of the ports and a restart of the service.
    Client(third).send(message(500));
    EXPECT_EQ(client.read(), message(500)) << "those who are connected stay so";
}

TEST_F(HubTest, GoesToTheServicesBackupWhereverThatHasMoved) {
    service_backup = 4;
    // The lambda holds a reference to it, so each call writes the port that was chosen last.
    // Choose the port first, then configure.
    int at = 0;
    const auto configure_backup = [&](const string& more = "") {
        configure("options#log#verbose=debug\n" + more +
                  "[application 4]\nname=Backup\ntype=21\nisServer=2\nserverInfo#hostDBID=1\n"
                  "serverInfo#port=" +
                  std::to_string(at) + '\n');
    };
    // No backup runs yet. The hub has to follow the address twice, and only the second one is
    // where the backup will listen.
    for (int move = 0; move < 2; move++) {
        at = free_port();
        configure_backup();
        service->signal(SIGHUP);
        EXPECT_TRUE(hub_says("Kestrin 'Backup' - 127.0.0.1:" + std::to_string(at)));
    }
    // A second service on the same file, which finds its own port there under application 4. It
    // must accept connections before the first one ends, or the hub would have nowhere to go.
    Program backup(program(SERVICE " " + folder + "/objects.conf 4", "backup.log"));
    EXPECT_TRUE(wait_until([&] { return Client(at).is_connected(); }));
    service->signal(SIGTERM);
    EXPECT_TRUE(hub_says("Connected to Kestrin 'Backup' at host '127.0.0.1', port " + std::to_string(at)));

    const string open = "Clients can connect on port ";
    const int second = free_port();
    agent_port = free_port();  // the object of the host changes, too
    // From here on the backup is the one that serves the hub, so the change is signalled to it and
    // not to the service that has ended.
    configure_backup("portInfos#second#port=" + std::to_string(second) + '\n');
    backup.signal(SIGHUP);
    EXPECT_TRUE(hub_says(open + std::to_string(second)));
    const string first = open + std::to_string(port);
    EXPECT_EQ(log().find(first), log().rfind(first)) << "a port that stays the same stays open";
}

// Leaves the unencrypted key and its self-signed certificate together in one file, so that the
// same path can serve as a certificate with its key and as a trusted CA. The certificate is first
// written to a file of its own with the ending .2 and then appended. A failure leaves only this
// function: the test that called it goes on.
void make_key(const string& file) {
    const string command =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=hub -keyout " + file +
        " -out " + file + ".2 2>/dev/null; cat " + file + ".2 >>" + file;
    ASSERT_EQ(system(command.c_str()), 0);
}

// What is wrong with the options is told once, not again with each change of others.
TEST_F(HubTest, TellsOnceWhatIsWrongWithItsOptions) {
    const string key = folder + "/key.pem";
    make_key(key);
    // These lines stay the same in all rounds below. Each has its own mistake, such as a
    // misspelled name, an impossible value or a parameter that needs another one, and its
    // complaint is in the list that follows.
    const string wrong =
        "options#messages#db_storage=on\noptions#messages#db_bindin=on\noptions#log#buffering=maybe\n"
        "options#common#rebind-delay=abc\noptions#db-filter#block-messages=5,abc\n"
        "options#TarnwickThread#debug=much\n"
        "portInfos#second#transportParams=tls=1;tls-target-name-check=hots;TLS-Mutual=1;crl=none;"
        "certificate=" +
        key + '\n';
    const string told[] = {"'db_binding' may be meant",
                           "'buffering' can't have the value 'maybe'",
                           "'rebind-delay' can't have the value 'abc'",
                           "'block-messages' can't have the value '5,abc'; it counts as 5",
                           "'TarnwickThread':'debug' = 'much'",
                           "'tls-target-name-check' can't have the value 'hots'",
                           "'TLS-Mutual' is unknown",
                           "'crl' has no effect without 'trusted-ca'"};
    // Every round changes something next to the mistakes: an option in the section that has a
    // wrong one, and the number of the port that has wrong parameters. The hub must look at both
    // again without repeating itself.
    for (int change = 0; change < 3; change++) {
        const int second = free_port();
        configure(wrong + "options#TarnwickThread#any=" + std::to_string(change) +
                  "\nportInfos#second#port=" + std::to_string(second) + '\n');
        service->signal(SIGHUP);
        EXPECT_TRUE(hub_says("Clients can connect on port " + std::to_string(second) + ", over TLS only"));
        for (const string& each : told) EXPECT_TRUE(hub_says(each));
    }
    // Once the hub has ended, no late complaint can be added to the log while it is searched. As
    // each was found above, equal places now mean exactly once.
    end_hub();
    for (const string& each : told) EXPECT_EQ(log().find(each), log().rfind(each)) << each;
}

// Makes the application on the given port the hub to which the log goes. The text ends inside the
// section of application 3, so callers put further options in front of it, and the parameters of
// the connection have a place of their own before that section.
string with_log_to(int hub_port, const string& folder, const string& transport = "") {
    return "options#log#standard=stdout,network\noptions#log#spool=" + folder +
           "\nappServerDBIDs#3#id=default\n" + transport +
           "[application 3]\nname=Above\ntype=42\nisServer=2\nserverInfo#hostDBID=1\nserverInfo#port=" +
           std::to_string(hub_port) + '\n';
}

TEST_F(HubTest, ItsLogFollowsTheHubThatItIsConnectedTo) {
    // Both exist throughout, so the log's connection has to move to the second one because of the
    // configuration, not because the first has gone.
    StandInHub first, second;
    for (StandInHub* above : {&first, &second}) {
        configure(with_log_to(above->port(), folder));
        service->signal(SIGHUP);
        EXPECT_TRUE(above->admit()) << log();
    }
}

TEST_F(HubTest, ShowsItsLogToNobodyWhoseCertificateItDoesNotTrust) {
    const string key = folder + "/key.pem";
    make_key(key);
    // Has the same name in its certificate as the good key. Only the key tells the two apart, and
    // only the good one is named as trusted below.
    make_key(folder + "/impostor.pem");
    // Plays the hub above with a TLS server that prints what it is sent, so said() can look for
    // the registration in clear. It must be listening before the configuration names it, or the
    // first attempt would fail for another reason.
    const auto hub_with = [&](const string& certificate) {
        const int at = free_port();
        auto above = std::make_unique<Program>("openssl s_server -quiet -accept " + std::to_string(at) +
                                               " -cert " + certificate);
        EXPECT_TRUE(wait_until([&] { return Client(at).is_connected(); }));
        configure("options#log#verbose=trace\noptions#log#trace=stdout\n" +
                  with_log_to(at, folder, "appServerDBIDs#3#transportParams=tls=1;trusted-ca=" + key + '\n'));
        service->signal(SIGHUP);
        return above;
    };
    const auto impostor = hub_with(folder + "/impostor.pem");
    EXPECT_TRUE(hub_says("Cannot connect to hub 'Above'"));
    const string registration = big_endian(4, 101);
    const auto above = hub_with(key);
    EXPECT_TRUE(wait_until([&] { return above->said(registration); })) << log();
    // Asked only after the right server has got the registration. The impostor is still running,
    // so what it was sent can still be looked up.
    EXPECT_FALSE(impostor->said(registration));
    EXPECT_TRUE(hub_says(" 08103 ")) << "a numbered event, which tells who it is";
}

// A password that goes there in clear shouldn't do so any longer than it has to.
TEST_F(HubTest, ConnectsToItsDatabaseAnewWhenTheParametersChange) {
    const string outside = "options#messages#dbthread=off\n",
                 storage = outside + "options#messages#db_storage=on\n";
    // Storage is on, but no database is named yet, so the hub can only say that it needs one.
    configure(storage);
    service->signal(SIGHUP);
    EXPECT_TRUE(hub_says("the application needs a connection to one"));

    const string key = folder + "/key.pem";
    make_key(key);
    StandInHub access;
    const auto change = [&](const string& options) {
        configure(options +
                  "[application 3]\nname=Access\ntype=8\nisServer=2\nserverInfo#hostDBID=1\n"
                  "userProperties#default#dbengine=postgre\nserverInfo#port=" +
                  std::to_string(access.port()) + '\n');
        service->signal(SIGHUP);
    };
    const string link = "appServerDBIDs#3#id=default\n",
                 secure_link = "appServerDBIDs#3#transportParams=tls=1;trusted-ca=" + key + '\n';
    // Each entry differs from the one before: an option more, then TLS, then a certificate of its
    // own, then back to the first. So five connections are due. The last matters most, as it goes
    // from TLS to none.
    for (const string& options : {link, link + "options#messages#db_binding=on\n", secure_link,
                                  secure_link + "options#security#certificate=" + key + '\n', link}) {
        change(storage + options);
        ASSERT_TRUE(wait_until([&] { return access.has_visitor(); })) << options << log();
        // Takes the visitor away, so that the next round can be satisfied only by a new
        // connection.
        access.accept();
    }
    EXPECT_THAT(log(), Not(HasSubstr("DB Cluster lost"))) << "there was none";
    // The database stays linked and only the storage is switched off, which must be enough to make
    // the hub leave it.
    change(outside + "options#messages#db_storage=off\n" + link);
    EXPECT_TRUE(wait_until([&] { return access.was_left(); })) << log();
}

TEST_F(HubTest, ForwardsWhileItHasNoDescriptorLeftForAnythingNew) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer needs a pipe to look at an object";
#endif
    StandInHub above;
    Client subscriber(port), sender(port);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();
    // Both clients need an answer before the limit falls, as the hub could not accept a connection
    // afterwards.
    sender.confirm();
    rlimit before{};
    ASSERT_EQ(prlimit(hub->id(), RLIMIT_NOFILE, nullptr, &before), 0);
    const string descriptors = "/proc/" + std::to_string(hub->id()) + "/fd/";
    // A new descriptor gets the lowest free number, and the limit is one more than the highest
    // number allowed. So the lowest free number is the limit that forbids any new one and leaves
    // the open ones alone: with 0 to 11 in use it is 12. The entries are tested as links, since
    // what a socket's entry points to is no file. The hard limit stays, so that the old one can be
    // restored.
    rlimit none{0, before.rlim_max};
    while (std::filesystem::is_symlink(descriptors + std::to_string(none.rlim_cur))) none.rlim_cur++;
    ASSERT_EQ(prlimit(hub->id(), RLIMIT_NOFILE, &none, nullptr), 0);

    configure("options#messages#db_storage=true\n" + with_log_to(above.port(), folder));
    service->signal(SIGHUP);
    // Two threads of the hub want a connection of their own now. Both have to be waiting before
    // the message is sent, which must pass in spite of them.
    for (const char* thread : {"log network", "TarnwickThread"})
        EXPECT_TRUE(hub_says("Connections have to wait: " + string(thread)));
    sender.send(message(500));
    EXPECT_EQ(subscriber.read(), message(500));

    // Neither thread gets a new signal: with descriptors to be had again, they must go on by
    // themselves.
    ASSERT_EQ(prlimit(hub->id(), RLIMIT_NOFILE, &before, nullptr), 0);
    EXPECT_TRUE(above.admit());
    EXPECT_TRUE(hub_says("Cannot connect to Tarnwick"));
}

TEST_F(HubTest, AnOptionOfTheDatabaseWorkersEndsWhenItIsRemoved) {
    const string database =
        "options#messages#db_storage=true\nappServerDBIDs#3#id=default\n"
        "[application 3]\nname=LogDatabase\ntype=8\nisServer=2\nserverInfo#hostDBID=1\nserverInfo#port=4200\n"
        "userProperties#default#dbengine=postgre\n";
    const string option = "options#TarnwickThread#tarnwick/postgre_name=/nowhere/worker\n";
    // The order matters. The first round sets the path of the worker, the second is the same
    // configuration without that option, so the path must fall back to the default and not stay at
    // the last value.
    for (const auto& [given, program] :
         {std::pair{option, "/nowhere/worker"}, {string(), "./dravel_postgre_"}}) {
        configure(given + database);
        service->signal(SIGHUP);
        EXPECT_TRUE(hub_says("Can't start the database worker " + string(program)));
    }
}

TEST_F(HubTest, StrangersWhoSayNothingKeepNobodyOut) {
    end_hub();
    start_hub("-conn-max-files 100");
    EXPECT_TRUE(hub_says("Clients can connect"));
    std::vector<std::unique_ptr<Client>> silent, members;
    // The group owns the client and so keeps its connection open. What is returned is only a
    // pointer for use on the spot.
    const auto come_to = [this](auto& group) {
        return group.emplace_back(std::make_unique<Client>(port)).get();
    };
    while (silent.size() < 100) come_to(silent);
    EXPECT_TRUE(hub_says("had sent no message and gave its place to a new one"));
    // Stops at the first client that gets no answer, and at a hundred in any case. These have
    // spoken, so they may take the places of the silent ones, but not of each other.
    while (members.size() < 100 && !come_to(members)->confirm().empty()) {
    }
    members.pop_back();  // it was refused, as all places have gone to others like it
    EXPECT_TRUE(hub_says("Connections are refused"));
    EXPECT_FALSE(members.empty());
    for (const auto& member : members) EXPECT_FALSE(member->confirm().empty());
}

TEST_F(HubTest, ASubscriberThatStopsReadingHoldsUpNobodyAndMissesNothing) {
    Client stuck(port), healthy(port), sender(port);
    stuck.send(message(201));
    stuck.confirm();
    healthy.send(message(202, {number(14, 500)}));
    // The answer is kept because the stuck subscriber, who takes everything, is sent it as well.
    // It will mark where the events begin.
    const string healthy_joined = healthy.confirm();
    // With 5000 blocks of 16000 bytes, 80 MB pile up for the one who doesn't read, far more than
    // the buffers of its connection take. The hub has to keep the rest.
    const string block = big_endian(4, 15) + 'B' + big_endian(4, 16000) + string(16000, 'x');
    constexpr uint32_t count = 5000;
    for (uint32_t i = 0; i < count; i++) {
        ASSERT_TRUE(sender.send(message(501, {block})));
        ASSERT_TRUE(sender.send(message(500, {number(8, i)})));
        // Read in each round, so that the test fails at the first event that is held up, and the
        // healthy client never falls behind.
        ASSERT_EQ(healthy.read(), message(500, {number(8, i)}));
    }
    // Skips what came from the healthy client's joining. The sender has asked for no confirmation,
    // so from here on the stream must hold the two messages of each round in turn and nothing
    // between them.
    stuck.read_until(healthy_joined);
    for (uint32_t i = 0; i < count; i++) {
        ASSERT_EQ(stuck.read(), message(501, {block}));
        ASSERT_EQ(stuck.read(), message(500, {number(8, i)}));
    }
}

TEST_F(HubTest, EndsInOrderUnderLoad) {
    Client subscriber(port);
    subscriber.send(message(201));
    subscriber.confirm();
    // Reads until the connection ends, as no message is empty. It keeps the subscriber taking
    // messages while the hub shuts down.
    std::thread reader([&] { subscriber.read_until(""); });
    std::vector<std::thread> senders;
    for (int i = 0; i < 3; i++)
        senders.emplace_back([this] {
            string block;
            for (int count = 0; count < 500; count++) block += frame(message(500, {number(8, 1)}));
            // Writes the same 500 framed messages until the hub is gone and the write fails.
            // Nothing else ends these threads, so the hub must be ended before they are joined.
            for (Client sender(port); sender.write(block);) {
            }
        });
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    end_hub();
    for (std::thread& sender : senders) sender.join();
    reader.join();
}

TEST_F(HubTest, EndsWhileTheConfigurationServiceIsSilent) {
    end_hub();
    // A stopped process keeps its listening socket, and the system still completes connections to
    // it. So the hub gets a connection but never an answer, once in clear and once in the middle
    // of a TLS handshake.
    service->signal(SIGSTOP);
    for (const char* options : {"", "-transport-tls 1"}) {
        start_hub(options);
        EXPECT_TRUE(hub_says("started"));
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        end_hub();
    }
}

TEST_F(HubTest, AnOutputThatNobodyReadsHoldsUpNobody) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "this sanitizer itself waits for the output at the end";
#endif
    end_hub();
    // Started without start_hub(), as its debug log goes to stdout, which this test never reads.
    // For the same reason the start is awaited through a client and not through the log.
    hub.emplace(HUB " -host 127.0.0.1 -app Hub -log-verbose debug -log-debug stdout -port " +
                std::to_string(service_port));
    ASSERT_TRUE(wait_until([this] { return !Client(port).confirm().empty(); }));
    Client subscriber(port), sender(port);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();
    const string event = message(500);
    // The unread output grows with every round, and the event must still come through each time.
    for (int i = 0; i < 5000; i++) {  // each is told with several lines
        sender.send(event);
        ASSERT_EQ(subscriber.read(), event);
    }
    hub->signal(SIGTERM);
    EXPECT_EQ(hub->exit_code(20'000), 0);
    hub.reset();
}

// The agent has a thread, and asks the hub for a run mode when it registers.
class Agent {
public:
    // Everything that touches the agent, the connection to the hub or the mode runs on the thread
    // of the loop through call(). The work refers to variables of the caller, so call() must not
    // return before it is done; port() also counts on an agent that exists once the constructor
    // has ended.
    explicit Agent(int mode) : mode_(mode) {
        comlib_set_print_func(nullptr, nullptr);
        loop_.call([this] {
            agent_.emplace();
            agent_->on_message = [this](CONN_HANDLE* from, const ::message* told) {
                // No message means that the connection has ended. The status falls back to 0, so
                // that a test doesn't take the word of the last hub for that of the next.
                if (!told) {
                    status_ = 0;
                    return;
                }
                if (told->msg_id == SVK_REGISTER || told->msg_id == SVK_STATUS)
                    status_ = static_cast<int>(msg_get_int_attrib_value(told, SVKATTR_STATUS));
                if (told->msg_id != SVK_REGISTER) return;
                // Asked at each registration, so a hub that starts later is told the mode that was
                // wanted last.
                hub_ = from;
                agent_->ask(hub_, SVK_SET_RUN_MODE, mode_);
            };
        });
    }
    // The agent is taken down on the thread that made it, while that thread still runs.
    ~Agent() {
        loop_.call([this] { agent_.reset(); });
    }
    int port() const { return agent_->port(); }
    int status() const { return status_; }  // of the hub, as it told last
    // Without a hub it only notes the mode, which is then asked for at the registration.
    void ask_for(int mode) {
        loop_.call([&] {
            mode_ = mode;
            if (hub_) agent_->ask(hub_, SVK_SET_RUN_MODE, mode_);
        });
    }

private:
    // Declared before the agent, so that it is destroyed after it.
    Loop loop_{"agent"};
    std::optional<StandInAgent> agent_;
    CONN_HANDLE* hub_ = nullptr;
    int mode_;
    // Written by the thread of the loop and polled by the tests from their own, hence atomic.
    std::atomic<int> status_ = 0;  // it has left, or said nothing yet
};

TEST_F(HubTest, TheAgentSwitchesItAtAnyTime) {
    Agent agent(APP_RUNMODE_BACKUP);
    end_hub_for(agent.port(), "options#log#verbose=trace\n");
    // A new connection for each question. Only a hub that accepts it and answers counts as
    // serving, so an open port alone is not enough.
    const auto serves = [this] { return !Client(port).confirm().empty(); };
    start_hub();
    ASSERT_TRUE(hub_is_open());
    EXPECT_TRUE(wait_until([&] { return !serves(); })) << "the agent wanted a backup while it started";

    // The hub waits for an answer of a service that takes its connection and then says nothing.
    service->signal(SIGTERM);
    EXPECT_EQ(service->exit_code(20'000), 0);
    start_service();
    // The service has just come back and is stopped at once, so that the connection succeeds and
    // the answer stays out. The log is searched from here on for the entry that shows the hub at
    // this point.
    service->signal(SIGSTOP);
    const size_t before = log().size();
    ASSERT_TRUE(wait_until([&] { return log().find(" 04500 ", before) != string::npos; }));

    agent.ask_for(APP_RUNMODE_PRIMARY);
    EXPECT_TRUE(wait_until(serves));
    Client client(port);
    client.confirm();
    agent.ask_for(APP_RUNMODE_BACKUP);
    // An empty text stands for the end of the connection.
    EXPECT_EQ(client.read(), "") << "the connection ends";
    EXPECT_FALSE(serves());
}

// Their systems hold most of it until the hub has room, and one is far away.
TEST_F(HubTest, WhatClientsHadSentBeforeItEndsOrTurnsBackupArrives) {
    Agent agent(APP_RUNMODE_PRIMARY);
    end_hub_for(agent.port());
    const string event = message(500, {big_endian(4, 15) + 'B' + big_endian(4, 9000) + string(9000, 'x')});
    // Three senders with 100 events and the far one with 27 make the 327 that the subscriber must
    // get.
    constexpr size_t count = 100, far_count = 27;
    constexpr unsigned far_rate = 180'000;
    // The change to backup comes last, because the agent keeps that mode and would ask it of the
    // next hub, too.
    const std::function<void()> ends[] = {[&] { hub->signal(SIGTERM); },
                                          [&] { agent.ask_for(APP_RUNMODE_BACKUP); }};
    for (const auto& end : ends) {
        start_hub();
        ASSERT_TRUE(hub_is_open());
        ASSERT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_RUNNING; }));
        Client subscriber(port), stuck(port), senders[3]{Client(port), Client(port), Client(port)};
        Client far_sender(port, far_rate);
        for (Client* each : {&subscriber, &stuck}) {
            each->send(message(202, {number(14, 500)}));
            each->confirm();
        }
        for (Client& sender : senders) sender.confirm();
        far_sender.confirm();
        // While the hub is stopped it reads nothing, so the events wait in the buffers of both
        // systems. The request to end is made in this state as well, and the hub finds both when
        // it goes on.
        hub->signal(SIGSTOP);
        for (size_t i = 0; i < far_count; i++) ASSERT_TRUE(far_sender.send(event));
        for (Client& sender : senders)
            for (size_t i = 0; i < count; i++) ASSERT_TRUE(sender.send(event));
        end();
        hub->signal(SIGCONT);
        EXPECT_EQ(subscriber.read_until("").size(), count * std::size(senders) + far_count);
        end_hub();
        // The stuck client subscribed and never read its events. It must not keep the hub from
        // ending, but it has to be told.
        EXPECT_THAT(log(), HasSubstr("1 clients had not taken all their messages"));
    }
}

// They send elsewhere what the hub doesn't say that it has read.
TEST_F(HubTest, WhatClientsSendUntilTheyAreDisconnectedArrivesOrIsNotConfirmed) {
    Agent agent(APP_RUNMODE_PRIMARY);
    end_hub_for(agent.port());
    start_hub();
    ASSERT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_RUNNING; }));
    struct Sender {
        std::unique_ptr<Peer> peer;
        uint32_t sent = 0;
        string answers;
        void send() {
            // Sends an event and a request to confirm it in one go. Bit 23 makes the first of the
            // three bytes 0x80, and the other two hold the number of events so far: the first
            // request ends in 80 00 01. If the hub has left, MSG_NOSIGNAL turns the signal that
            // would kill the test into an error, which is of no interest, as such an event counts
            // as not confirmed.
            const string event = frame(message(500)) + "p2P" + big_endian(3, 1 << 23 | ++sent);
            ::send(peer->fd(), event.data(), event.size(), MSG_NOSIGNAL);
        }
        const string& all_answers() { return answers += peer->read_text(); }
    };
    constexpr size_t count = 900;
    std::vector<Sender> senders(count);
    for (Sender& sender : senders) {
        sender.peer = Peer::connected(port);
        sender.send();
    }
    // Each first event must be confirmed before the subscriber joins, so these 900 are surely not
    // among those it gets. They are added again at the end.
    for (Sender& sender : senders) ASSERT_TRUE(wait_until([&] { return !sender.all_answers().empty(); }));
    Client subscriber(port);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();

    agent.ask_for(APP_RUNMODE_BACKUP);
    size_t confirmed = 0;
    while (!senders.empty()) {
        std::erase_if(senders, [&](Sender& sender) {
            // Asks without waiting whether the hub has closed its side. Nothing yet means that
            // this sender stays, and sends once more in about one of 400 passes: with 900 senders
            // that makes some two events per pass.
            pollfd end{sender.peer->fd(), POLLRDHUP, 0};
            if (poll(&end, 1, 0) == 0) {
                if (std::rand() % 400 == 0) sender.send();  // some first speak when others are leaving
                return false;
            }
            // The answers end with the last number confirmed. For a sender with three events of
            // which two were confirmed, that is 2, whatever became of the third.
            const string& answers = sender.all_answers();
            confirmed += ByteReader(answers.data() + answers.size() - 2, 2).u16();
            return true;
        });
        std::this_thread::sleep_for(std::chrono::microseconds(500));
    }
    // Equal only if no event was confirmed and then lost, and none delivered without being
    // confirmed. The sum holds the first events, which the subscriber didn't see.
    EXPECT_EQ(subscriber.read_until("").size() + count, confirmed);
}

TEST_F(HubTest, KeepsItsClientsWhenItIsSoonPrimaryAgain) {
    Agent agent(APP_RUNMODE_PRIMARY);
    end_hub_for(agent.port());
    start_hub();
    ASSERT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_RUNNING; }));
    Client subscriber(port), far_sender(port, 180'000);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();
    far_sender.confirm();
    const string event = message(500, {big_endian(4, 15) + 'B' + big_endian(4, 9000) + string(9000, 'x')});
    for (int i = 0; i < 50; i++) ASSERT_TRUE(far_sender.send(event));  // so that it takes some seconds

    const auto sender = Peer::connected(port);
    string answers;
    // Collects what has come so far, as an answer may arrive in pieces or together with others.
    const auto gets = [&](const string& answer) {
        return wait_until([&] {
            answers += sender->read_text();
            return answers.find(answer) != string::npos;
        });
    };
    const string mark = "p2P\x80", answer = "p2p\x80";
    // Number 0, before any event, shows that the hub has accepted this connection. Without it the
    // change to backup could find a client that it doesn't know yet.
    sender->write(mark + big_endian(2, 0));
    ASSERT_TRUE(gets(answer + big_endian(2, 0))) << "it is accepted";
    agent.ask_for(APP_RUNMODE_BACKUP);
    ASSERT_TRUE(hub_says("(backup) mode activated"));
    // Both events and their requests go out in one write after the change. The second answer is
    // awaited only when the hub has been asked to be primary again.
    sender->write(frame(message(500)) + mark + big_endian(2, 1) + frame(message(500)) + mark +
                  big_endian(2, 2));
    EXPECT_TRUE(gets(answer + big_endian(2, 1)));
    agent.ask_for(APP_RUNMODE_PRIMARY);
    EXPECT_TRUE(gets(answer + big_endian(2, 2)));
    // The 50 from afar and the two sent as backup. They are read one by one and not up to the end,
    // since the connection is to stay open.
    for (int i = 0; i < 52; i++) EXPECT_FALSE(subscriber.read().empty());
}

TEST_F(HubTest, WhatNewClientsHadSentArrivesWhenItIsSoonBackupAgain) {
    Agent agent(APP_RUNMODE_PRIMARY);
    end_hub_for(agent.port());
    start_hub();
    ASSERT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_RUNNING; }));
    Client subscriber(port);
    subscriber.send(message(202, {number(14, 500)}));
    subscriber.confirm();
    const string event = message(500, {big_endian(4, 15) + 'B' + big_endian(4, 9000) + string(9000, 'x')});
    // The confirmation shows that the client is accepted before it sends its load, which then
    // arrives slowly.
    const auto send_from_afar = [&](Client& client, int count) {
        client.confirm();
        while (count-- > 0) ASSERT_TRUE(client.send(event));
    };
    Client old_client(port, 180'000);
    send_from_afar(old_client, 15);
    // The two requests follow each other directly, so the old client's events are still on their
    // way when the hub turns primary again.
    agent.ask_for(APP_RUNMODE_BACKUP);
    agent.ask_for(APP_RUNMODE_PRIMARY);
    ASSERT_TRUE(wait_until([this] {  // else the new client may still be one of before
        // The second search starts at the change to backup, so the activation at the start doesn't
        // count. As long as there is no such change, it starts at npos and finds nothing.
        const string said = log();
        return said.find("(Primary) mode activated", said.find("(backup) mode activated")) != said.npos;
    }));
    ASSERT_TRUE(wait_until([this] { return !Client(port).confirm().empty(); }));
    Client new_client(port, 180'000);
    send_from_afar(new_client, 35);
    agent.ask_for(APP_RUNMODE_BACKUP);
    // The 15 of the old client and the 35 of the new one, up to the end of the connection.
    EXPECT_EQ(subscriber.read_until("").size(), 50u);
}

TEST_F(HubTest, IsUnavailableUntilAPortOpens) {
    Agent agent(APP_RUNMODE_PRIMARY);
    const string key = folder + "/key.pem";
    // The key file doesn't exist yet and port 0 can't be opened, so the hub starts without a
    // single port.
    end_hub_for(agent.port(),
                "portInfos#default#transportParams=tls=1;certificate=" + key + "\nportInfos#zero#port=0\n");
    start_hub("-conn-rebind-delay 1");
    EXPECT_TRUE(
        hub_says("Cannot open port " + std::to_string(port) + " for listening, reason 'certificate '" + key));
    EXPECT_TRUE(hub_says("Cannot open port 0"));
    EXPECT_TRUE(hub_says("Application started"));
    // The ports are tried before the hub says that it has started.
    EXPECT_LT(log().find("Cannot open port 0"), log().find("Application started"));
    EXPECT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_SERVICE_UNAVAILABLE; }));

    // No change of the configuration goes with it: the hub finds the file at one of its next
    // attempts. One open port is enough to be running, though port 0 still can't be opened.
    make_key(key);
    EXPECT_TRUE(wait_until([&] { return agent.status() == ODW_APP_STATUS_RUNNING; }));
    EXPECT_EQ(Client(port).confirm(), "") << "it speaks no TLS";
    EXPECT_TRUE(hub_says("TLS connection with '127.0.0.1' failed"));
}

TEST_F(HubTest, AGoodStartWarnsOfNothingAndShowsNoSecret) {
    // The hub ends before the service and starts after it, so that it never finds the service
    // away, which would be worth a warning.
    end_hub();
    service->signal(SIGTERM);
    EXPECT_EQ(service->exit_code(20'000), 0);
    configure("options#any#api-key=1234\noptions#log-filter-data#api-key=hide\n");
    start_service();
    start_hub("-log-verbose debug");
    EXPECT_TRUE(hub_is_open());
    // The name of the secret option must be there with its value masked, while other options are
    // shown in full.
    EXPECT_THAT(
        log(), AllOf(HasSubstr("'api-key'='*"), HasSubstr("request_queue_size=300"), Not(HasSubstr("1234"))));
    EXPECT_THAT(log(), Not(ContainsRegex("[Ww]arning|[Cc]annot|Connected to Kestrin ''")));
}

// What follows its messages can't be decrypted, so that it fails while it is sent them.
TEST_F(HubTest, OutlivesAClientThatFailsWhileItGetsItsOwnMessages) {
    end_hub();
    make_key(folder + "/key.pem");
    configure("portInfos#default#transportParams=tls=1;certificate=" + folder + "/key.pem\n");
    service->signal(SIGHUP);
    start_hub();
    EXPECT_TRUE(hub_is_open());

    const auto relay = Peer::listening();
    // Subscribes to the type that it then sends twice, so the hub has its own messages to send
    // back. With TLS 1.2 the start of a record tells data from the handshake; in 1.3 encrypted
    // handshake records look like data.
    Program client("openssl s_client -tls1_2 -quiet -connect 127.0.0.1:" + std::to_string(relay->port()),
                   frame(message(202, {number(14, 500)})) + frame(message(500)) + frame(message(500)));
    const auto from = relay->accepted(), to = Peer::connected(port);
    // A record of data that is sound on the outside: its length 0x0030 is that of the 48 bytes
    // behind it, which no key will decrypt.
    const string data = "\x17\x03\x03", garbage = data + string("\0\x30", 2) + string(48, 'x');
    EXPECT_TRUE(wait_until([&] {
        from->write(to->read_text());
        const string bytes = from->read_text();
        // In TLS 1.2 the client waits for the server's last handshake message before it sends
        // data, so data begins a new read. The garbage follows it in the same write, and the hub
        // meets the failure close behind the messages.
        const bool is_last = bytes.starts_with(data);
        to->write(is_last ? bytes + garbage : bytes);
        return is_last;
    }));
    // Empties the connection until the hub closes it, as the end shows only behind what is still
    // unread.
    EXPECT_TRUE(wait_until([&] {
        to->read_text();
        return to->at_end();
    }));
    EXPECT_TRUE(hub_says("is dropped: it fails at TLS"));
    EXPECT_TRUE(Client(port).is_connected());
}

TEST_F(HubTest, SaysWhyItCannotReachTheConfigurationService) {
    end_hub();
    // Nobody listens on it, so the connection is refused at once.
    const string other_port = std::to_string(free_port());
    const struct {
        string options, reason;
    } cases[] = {
        {"-port " + other_port, "Connection refused; check -host and -port"},
        {"-app Hbu", "already started; check -app"},
        {"-transport-tls 1 -transport-trusted-ca /no/ca.pem", "trusted CA '/no/ca.pem'"},
    };
    for (const auto& each : cases) {
        start_hub(each.options);
        EXPECT_TRUE(hub_says(each.reason)) << each.options;
        // The hub is still without its configuration here, and has to end on this signal, too.
        end_hub(SIGHUP);
    }
}

}  // namespace
