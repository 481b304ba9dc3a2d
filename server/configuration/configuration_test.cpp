// What the hub makes of a configuration service that refuses, lacks or withholds some of what it asks for.

#include "configuration/cfgenum.h"
#include "configuration/scripted_kestrin.h"
#include "peers/testing.h"
#include "server/testing.h"

namespace {

// With db_storage on, the hub wants a database among its connections and logs "needs a connection
// to one" when Kestrin says that there is none. Some tests wait for that line, another forbids it.
constexpr char storage[] = "options#messages#db_storage=on\noptions#messages#dbthread=off\n";

// An application with a connection to it.
string connected(int dbid, int type, int port, const string& more = "", int host = 1) {
    const string number = std::to_string(dbid);
    return "[application " + number + "]\nname=A" + number + "\ntype=" + std::to_string(type) +
           "\nisServer=2\nserverInfo#hostDBID=" + std::to_string(host) +
           "\nserverInfo#port=" + std::to_string(port) + "\nuserProperties#default#dbengine=postgre\n" + more;
}
// Meant for the hub's own application, so the tests put these lines before the first section
// heading of their text. {3, 4} gives one line for appServerDBIDs#3 and one for appServerDBIDs#4.
string connections(std::initializer_list<int> dbids) {
    string lines;
    for (const int dbid : dbids) lines += "appServerDBIDs#" + std::to_string(dbid) + "#id=default\n";
    return lines;
}

size_t count(const string& text, const string& part) {
    size_t found = 0;
    // The search goes on one character after each hit, not after its end, so overlapping hits
    // count too: "aa" is found twice in "aaa".
    for (size_t at = 0; (at = text.find(part, at)) != string::npos; at++) found++;
    return found;
}

class ConfigurationTest : public HubTest {
protected:
    void reload(const string& more) {
        // The new text has to be in place before the signal, as SIGHUP makes the running service
        // read it.
        configure(more);
        service->signal(SIGHUP);
    }
    void start_anew(const string& more) {
        end_hub();
        reload(more);
        // Goes on only when nobody answers on the hub's port any more; otherwise a test could
        // mistake the old hub for the new one.
        EXPECT_TRUE(wait_until([&] { return !Client(port).is_connected(); }));
        start_hub();
    }
    string opened(int port) const { return "Clients can connect on port " + std::to_string(port); }
};

TEST_F(ConfigurationTest, WhatItMayNotReadStopsNothingElse) {
    StandInHub above, database;
    const string options = storage + connections({4, 3, 5}) + "options#log#standard=stdout,network\n",
                 others = connected(3, CFGQuorvane, above.port()) + connected(4, CFGDorvex, 1) +
                          connected(5, CFGTarnwick, database.port(), "serverInfo#backupServerDBID=6\n") +
                          connected(6, CFGTarnwick, 1);
    start_anew(options + others + "[refuse]\n6=9\napplication 3=9\napplication 4=25\napplication 6=10\n");
    EXPECT_TRUE(hub_says(opened(port)));
    EXPECT_TRUE(wait_until([&] { return database.has_visitor(); })) << log();
    // The numbers after the equals signs choose Kestrin's error: 9 comes back as CFGNoPermission,
    // 25 as CFGObjectPackingError.
    EXPECT_TRUE(hub_says("Kestrin's application 3 cannot be read: CFGNoPermission"));
    EXPECT_TRUE(hub_says("Kestrin's application 4 cannot be read: CFGObjectPackingError"));
    EXPECT_THAT(log(), Not(HasSubstr("VTRX_CFG_KEY"))) << "it is Kestrin's error";

    const int second = free_port();
    // With its subscriptions refused, the hub isn't told of this change. It finds out when
    // ask_for_the_missing() comes round, subscribes again and asks anew for what it knows.
    reload(options + "portInfos#second#port=" + std::to_string(second) + '\n' + others);
    EXPECT_TRUE(above.admit()) << log();
    EXPECT_TRUE(hub_says(opened(second)));
    // One line for application 3 and one for 4. go_on_without() logs a reason only when it differs
    // from the last one, so repeated questions add none.
    EXPECT_EQ(count(log(), " 10055 "), 2u) << log();
    EXPECT_EQ(count(log(), " 10053 "), 2u) << "each of its subscriptions";
}

TEST_F(ConfigurationTest, StartsWhenItMayReadItself) {
    start_anew("[refuse]\napplication 2=9\nhost 1=10\n");
    // The hub names itself by 'Hub' and not by DBID 2, because it learns its DBID only from the
    // first answer that it may read.
    EXPECT_TRUE(hub_says("application 'Hub' cannot be read: CFGNoPermission"));
    reload("[refuse]\nhost 1=10\n");
    EXPECT_TRUE(hub_says("host 1 cannot be read: there is none, or application 'Hub' may not see it"));
    reload("");
    EXPECT_TRUE(hub_is_open());
    // All three stages pass on one connection: a refusal makes the hub ask again, not connect
    // again.
    EXPECT_EQ(count(log(), "Connected to Kestrin"), 1u);
}

TEST_F(ConfigurationTest, WorksWhileKestrinKeepsSilentAboutTheDatabase) {
    // Here 0 means no answer at all, neither a refusal nor an empty list. Without an answer about
    // application 1 learn_pair() has nothing to go by, and the members stay as they were.
    start_anew(storage + connections({3}) + connected(3, CFGTarnwick, 1) +
               "[refuse]\napplication 3=0\napplication 1=0\n");  // and about itself
    EXPECT_TRUE(hub_says(opened(port)));
    const int second = free_port();
    reload(storage + connections({3}) + "portInfos#second#port=" + std::to_string(second) + '\n' +
           connected(3, CFGTarnwick, 1) + "[refuse]\napplication 3=0\n");
    EXPECT_TRUE(hub_says(opened(second)));
    // Appears when a round of ask_for_the_missing() finds the question at least five seconds old.
    // Rounds are ten seconds apart, so it can take longer than the five.
    EXPECT_TRUE(hub_says("Kestrin's application 3 cannot be read: there is no answer yet"));
    // An answer that is still awaited is no proof that the database is missing, so the hub mustn't
    // complain about its configuration.
    EXPECT_THAT(log(), Not(HasSubstr("needs a connection to one")));
}

TEST_F(ConfigurationTest, NoticesWhatAppearsAfterTheConnectionToIt) {
    StandInHub database;
    reload(storage + connections({3}));
    // Waiting for this line makes sure that the hub has taken note of the gap before the database
    // appears.
    EXPECT_TRUE(hub_says("needs a connection to one"));
    reload(storage + connections({3}) + connected(3, CFGTarnwick, database.port()));
    EXPECT_TRUE(wait_until([&] { return database.has_visitor(); })) << log();
}

TEST_F(ConfigurationTest, LooksForADatabaseOnlyWhereKestrinSaysThatItIs) {
    StandInHub elsewhere, first, second;
    reload(storage + connections({3}) + connected(3, CFGTarnwick, elsewhere.port(), "", 9) +
           "[host 9]\nname=127.0.0.1\n[refuse]\nhost 9=9\n");
    EXPECT_TRUE(
        hub_says("port " + std::to_string(elsewhere.port()) + ", reason 'Kestrin doesn't tell its host"));
    EXPECT_FALSE(elsewhere.has_visitor());

    const string others = connected(4, CFGTarnwick, first.port()) + connected(5, CFGTarnwick, second.port());
    // Both databases are present in both texts and only the hub's connection moves from 4 to 5, so
    // it's the hub's own object that has to bring about the switch.
    reload(storage + connections({4}) + others);
    EXPECT_TRUE(wait_until([&] { return first.has_visitor(); })) << log();
    reload(storage + connections({5}) + others);
    EXPECT_TRUE(wait_until([&] { return second.has_visitor(); })) << log();
    EXPECT_THAT(log(), Not(HasSubstr("malformed")));
}

// The new forms, in which passwords are encrypted, and a hub without the key.
TEST_F(ConfigurationTest, ReadsAnewWhatAChangeFailedToTell) {
    const int second = free_port(), third = free_port();
    const string settings = "[settings]\ntagged=1\nkey=000102030405060708090A0B0C0D0E0F\n",
                 ports = "portInfos#second#port=" + std::to_string(second) + '\n';
    end_hub();
    service->signal(SIGTERM);
    EXPECT_EQ(service->exit_code(20'000), 0);
    configure(settings);
    start_service();
    start_hub();
    EXPECT_TRUE(hub_is_open());
    // Neither the notice of this change nor the answer to the question that follows it can be read
    // without the key, so the hub keeps its old object and doesn't learn of the second port.
    reload("password=secret\n" + ports + settings);
    EXPECT_TRUE(hub_says("is VTRX_CFG_KEY the key of its passwords?"));
    reload(ports + "portInfos#third#port=" + std::to_string(third) + '\n' + settings);
    // The last change added only the third port. That the second opens as well shows that the
    // whole object was read again, not just the latest difference applied.
    EXPECT_TRUE(hub_says(opened(second)));
    EXPECT_TRUE(hub_says(opened(third)));
}

TEST_F(ConfigurationTest, ReturnsToWhereItFoundKestrinLast) {
    service_host = 9;
    const string elsewhere = "options#log#verbose=debug\n[host 9]\nname=127.0.0.9\n";
    reload(elsewhere);
    // learn_pair() traces this once it has taken the address from Kestrin's own object, though the
    // hub was connected through another. Only then does the restart below put connect() to the
    // test.
    EXPECT_TRUE(hub_says("Kestrin 'Kestrin' - 127.0.0.9"));
    service->signal(SIGTERM);
    EXPECT_EQ(service->exit_code(20'000), 0);
    configure(elsewhere + "[refuse]\n40=6\n");  // nor can it tell of the old session
    start_service();
    EXPECT_TRUE(hub_says("the configuration names that place, and Kestrin is at 127.0.0.1"));
    const int second = free_port();
    reload("portInfos#second#port=" + std::to_string(second) + '\n' + elsewhere);
    EXPECT_TRUE(hub_says(opened(second)));
}

TEST_F(ConfigurationTest, IsPatientWithAKestrinThatBreaksOff) {
    ScriptedKestrin kestrin;
    std::atomic<int> attempts = 0, old_sessions = 0;
    kestrin.before_answers([&](const cfg_message& request) {
        attempts += request.id() == MSGCFG_GETSERVERPROTOCOL;
        old_sessions += request.id() == MSGCFG_RESTORESESSION;
        // The hub subscribes as soon as its connection is confirmed, so each one is cut after it
        // counted as connected, and note_loss() sees it as brief.
        if (request.id() == MSGCFG_REGISTEROBJECTTYPE) kestrin.cut();
        return true;
    });
    end_hub();
    const time_t start = time(nullptr);
    hub.emplace(program(HUB " -host 127.0.0.1 -app Hub -port " + kestrin.port, "hub.log"));
    EXPECT_TRUE(wait_until([&] { return attempts >= 2; })) << log();
    sleep(1);
    // One member gets two attempts before each pause. After one second the bound is 2 + 4 / 10 =
    // 2, after fifteen it is 2 + 32 / 10 = 5, in whole numbers.
    EXPECT_LE(attempts, 2 + 2 * (time(nullptr) - start + 1) / 10) << "two, and a pause of ten seconds";
    EXPECT_EQ(old_sessions, 0) << "what broke off may be in it";
    EXPECT_TRUE(hub_says("reason 'it ends each connection after a moment'"));
    // The later losses are silent, because disconnect() logs only a connection that the log has
    // been told of.
    EXPECT_EQ(count(log(), " 04505 "), 1u) << log();
}

TEST_F(ConfigurationTest, AsksForNothingThatItKnows) {
    const string many = connections({3, 4, 5, 6, 7, 8, 9});
    const auto others = [](int version) {
        string text;
        for (int dbid = 3; dbid < 10; dbid++)
            text += connected(dbid, CFGDorvex, 1, "version=" + std::to_string(version) + '\n');
        return text;
    };
    const auto questions = [this] {
        return count(read_whole_file(folder + "/service.log").value_or(""), "MSGCFG_GETOBJECTINFO");
    };
    // Applications 3 to 9 are new to the hub, which makes seven questions, one for each.
    const size_t before = questions() + 7;
    reload(many + others(0));
    EXPECT_TRUE(wait_until([&] { return questions() >= before; }));
    for (int version = 1; version < 4; version++) {
        const int second = free_port();
        reload(many + "portInfos#second#port=" + std::to_string(second) + '\n' + others(version));
        EXPECT_TRUE(hub_says(opened(second)));
    }
    // Three rounds of changes to all seven and to the hub itself were applied from their notices.
    // The pulse asks once a minute, so the test has to be done before it adds a question.
    EXPECT_EQ(questions(), before);
}

}  // namespace
