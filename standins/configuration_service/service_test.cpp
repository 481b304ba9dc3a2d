// The bytes on the wire, from a plain socket: what the clients of others may rely on.
#include <gmock/gmock.h>

#include <algorithm>
#include <string_view>

#include "configuration/codec/cfgpack.h"
#include "connection/testing/message_client.h"
#include "foundation/bytes.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist_packed.h"
#include "foundation/text/heap_strings.h"
#include "standins/configuration_service/testing.h"

using namespace quorvane;

using namespace std::string_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// A message written as "6|2i=5|10i=9": its id, and attributes with their letters and values.
std::string bytes(std::string_view text) {
    const auto take = [&text](char mark) {
        const std::string part(text.substr(0, text.find(mark)));
        text.remove_prefix(std::min(part.size() + 1, text.size()));
        return part;
    };
    const size_t id = std::stoul(take('|'));
    std::string attributes;
    size_t count = 0;
    for (; !text.empty(); count++) {
        const std::string name = take('='), value = take('|');
        attributes += big_endian(4, std::stoul(name)) + name.back();
        if (name.back() == 'i') {
            attributes += big_endian(4, std::stoul(value));
        } else if (name.back() == 's') {
            attributes += big_endian(2, value.size()) + value;
        } else {
            KVListOwner list(TKVListFromString(value.c_str()));
            std::string packed(1000, '\0');
            packed.resize(static_cast<size_t>(pack_kv_list_to_buf(list.get(), packed.data(), 1000)));
            attributes += packed;
        }
    }
    return big_endian(1, count) + big_endian(4, id) + attributes;
}

// The other way. The control characters between the parts of an object show as what they stand for.
std::string text(std::string_view message) {
    ByteReader in(message.data(), message.size());
    in.u8();
    std::string result = std::to_string(in.u32());
    while (in.left() > 0 && !in.failed()) {
        const unsigned id = in.u32();
        const char letter = static_cast<char>(in.u8());
        result += "|" + std::to_string(id) + letter + "=";
        if (letter != 'i') {
            result += in.text(letter == 'S' ? in.u32() : in.u16());
            continue;
        }
        const unsigned value = in.u32();
        const bool is_now = id == 26 && std::abs(time(nullptr) - static_cast<time_t>(value)) < 60;
        result += is_now ? "now" : std::to_string(value);
    }
    for (char& c : result)
        if (c >= 0x17 && c <= 0x1F) c = "\",()[]{}'"[c - 0x17];
    return in.failed() ? "no message" : result;
}

class Peer : MessageClient {
public:
    explicit Peer(int port) : MessageClient(port) { EXPECT_TRUE(is_connected()); }
    explicit Peer(const RunningService& service) : Peer(service.port()) {}
    void send_bytes(const std::string& all) { EXPECT_TRUE(write(all)); }
    void tell(const std::string& message) { EXPECT_TRUE(send(message)); }
    std::string hear() {  // "" when the service has closed the connection
        const std::string message = read();
        return message.empty() ? "" : text(message);
    }
    std::string ask(std::string_view message) {
        tell(bytes(message));
        return hear();
    }
};

constexpr char example[] = R"([settings]
version=8.5.1.7
key=000102030405060708090A0B0C0D0E0F
[users]
admin=secret
[Packages]
8.5.1=1 2024-05-01
[refuse]
7=9
[host 201]
name=localhost
[application 100]
name=Kestrin
type=21
serverInfo#hostDBID=201
serverInfo#backupServerDBID=102
[application 101]
name=Quorvane
type=42
version=1
[application 102]
name=Backup
type=21
[application 103]
name=brislet
type=53
)";

std::string replaced(std::string text, const std::string& part, const std::string& by) {
    const size_t at = text.find(part);
    EXPECT_NE(at, text.npos) << part << " in " << text;
    return at == text.npos ? text : text.replace(at, part.size(), by);
}

// The number of the new session.
std::string log_in(Peer& peer, const std::string& application, int protocol = CFGProtocolLatest) {
    const std::string speaks = "CfgProtocol 5.1.3." + std::to_string(protocol - 300);
    const std::string answer = peer.ask("3|2i=1|" + application + "|1s=" + speaks + "|41s=" + speaks);
    EXPECT_THAT(answer, StartsWith("19|2i=1|22i="));
    return std::to_string(std::atoi(answer.substr(std::min<size_t>(12, answer.size())).c_str()));
}
constexpr char hub[] = "13i=42|5s=Quorvane", utility[] = "13i=53|5s=brislet";

// Gives the hub another version, and a connection when there is one.
std::string change(Peer& peer, const std::string& version, unsigned long dbid = 101,
                   CfgConnInfo* connection = nullptr) {
    auto* delta = static_cast<CfgDeltaApplication*>(ConfAllocObject(CFGApplication, 1));
    delta->deltaApplication->DBID = dbid;
    delta->deltaApplication->version = StringCreate(version.c_str());
    if (connection) ListAddTail(delta->deltaApplication->appServerDBIDs = ListCreate(), connection);
    char* packed = PackCfgObjectToStringNew(delta, CFGApplication, 1);
    const std::string answer = peer.ask("8|2i=77|10i=9|9s=" + std::string(packed));
    free(packed);
    ConfFreeObject(CFGApplication, delta, 1);
    return answer;
}

// A change of the hub's version, as it is told.
auto tells_version(const std::string& version, int request, int number) {
    return AllOf(StartsWith("15|2i=" + std::to_string(request) +
                            "|10i=9|9s=CfgDeltaApplication={deltaApplication={DBID=101,"),
                 HasSubstr("version='" + version + "'"),
                 EndsWith("|21i=" + std::to_string(number) + "|26i=now"));
}

}  // namespace

TEST(Service, TakesTheRegistrationThatPeersKnow) {
    constexpr std::string_view registration =
        "00000097"
        "0800000003"
        "000000026900000002"
        "0000000D6900000035"
        "00000005730007627269736C6574"
        "0000000373000561646D696E"
        "000000047300204133393835394246463538453330454231333233413442453141373144393532"
        "0000000173001443666750726F746F636F6C20352E312E332E3830"
        "0000002973001443666750726F746F636F6C20352E312E332E3830"
        "000000496900000000";
    const RunningService service(example);
    Peer peer(service);
    std::string sent;
    for (size_t i = 0; i < registration.size(); i += 2)
        sent += static_cast<char>(std::stoi(std::string(registration.substr(i, 2)), nullptr, 16));
    peer.send_bytes(sent);
    EXPECT_THAT(peer.hear(), StartsWith("19|2i=2|22i="));
    EXPECT_THAT(service.output(), Not(HasSubstr("secret")));
}

TEST(Service, AnswersWhatClientsAsk) {
    const RunningService service(example);
    Peer peer(service);
    const std::string session = "22i=" + log_in(peer, utility, 380);
    const struct {
        const char* request;
        std::vector<std::string> answers;
    } cases[] = {
        {"49|2i=3|65i=1|5s=brislet|41s=CfgProtocol 5.1.3.79", {"50|2i=3|1s=CfgProtocol 5.1.3.79|71i=0"}},
        {"43|2i=5",
         {"44|2i=5|1s=CfgProtocol 5.1.3.80|27s=CfgLibSchema={protocol='CfgProtocol 5.1.3.80',protocolID=354,"
          "errorPackCode=2,packCodeSet=1,serverVersion={majorVersion=8,minorVersion=5,buildNumber=1,"
          "buildIndex=7,"
          "version='8.5.1.7',structureVersion=0},serverHostID={hostName='localhost',hostAddress='127.0.0.1',"
          "port='" +
          std::to_string(service.port()) + "'},itemsNumber=0}"}},
        {"94|2i=4", {"95|2i=4|16i=1|61s=\"'\"[8.5.1,\"(1,\"[2024-05-01,,"}},
        {"6|2i=6|10i=10|11i=0", {"13|2i=6|10i=10"}},
        {"10|2i=7|10i=10|15b=()",
         {"17|2i=7|10i=10|16i=1|9s=CfgHost={DBID=201,name='localhost',HWID=NIL,IPaddress=NIL,OSinfo=NIL,type="
          "0,"
          "address=NIL,contactPersonDBID=0,comment=NIL,state=1,userProperties=NIL,SVKPort=NIL,ODWDBID=0,"
          "resources=NIL}",
          "20|2i=7|10i=10"}},
        {"10|2i=8|10i=10|15b=(\"dbid\"=202)", {"20|2i=8|10i=10"}},
        {"41|2i=9|21i=0|SESSION", {"42|2i=9"}},
    };
    for (const auto& [request, answers] : cases) {
        const bool has_session = std::string_view(request).find("SESSION") != std::string_view::npos;
        peer.tell(bytes(has_session ? replaced(request, "SESSION", session) : request));
        for (const std::string& answer : answers) EXPECT_EQ(peer.hear(), answer);
    }
}

TEST(Service, NamesTheOtherOneOfItsPair) {
    const RunningService first(example, 100), second(example, 102);
    const std::string login = std::string("3|") + hub + "|1s=CfgProtocol 5.1.3.80";
    EXPECT_THAT(Peer(first).ask(login), HasSubstr("|34i=100|35i=102|"));
    EXPECT_THAT(Peer(second).ask(login), HasSubstr("|34i=102|35i=100|"));
}

TEST(Service, FindsObjectsByWhatIsAskedFor) {
    const RunningService service(std::string(example) +
                                 "[person 301]\nuserName=anna\n[person 302]\nuserName=bert\n");
    Peer peer(service);
    log_in(peer, utility);
    const struct {
        const char* filter;
        std::vector<std::string> names;
    } cases[] = {
        {"()", {"Kestrin", "Quorvane", "Backup", "brislet"}},
        {"(\"name\"=\"Quorvane\",\"app_type\"=42,\"state\"=1)", {"Quorvane"}},
        {"(\"name\"=\"quorvane\")", {}},
        {"(\"name\"=\"Quorvane\",\"app_type\"=53)", {}},
        {"(\"backup_server_dbid\"=102)", {"Kestrin"}},
    };
    for (const auto& [filter, names] : cases) {
        peer.tell(bytes(std::string("10|2i=1|10i=9|15b=") + filter));
        for (const std::string& name : names)
            EXPECT_THAT(peer.hear(), HasSubstr(",name='" + name + "',")) << filter;
        EXPECT_EQ(peer.hear(), "20|2i=1|10i=9") << filter;
    }
    EXPECT_THAT(peer.ask("10|2i=1|10i=3|15b=(\"user_name\"=\"bert\")"), HasSubstr("userName='bert'"));
    EXPECT_EQ(peer.hear(), "20|2i=1|10i=3");
}

TEST(Service, AnswersInTheFormThatTheFileChooses) {
    std::string file = replaced(example, "[users]", "tagged=1\nencoding=2\n[users]");
    for (int host = 300; host < 400; host++) file += "[host " + std::to_string(host) + "]\n";
    const RunningService service(file);
    Peer peer(service), old(service);
    const std::string login = "3|2i=1|13i=53|5s=brislet|1s=CfgProtocol 5.1.3.80";
    EXPECT_THAT(peer.ask(login), StartsWith("2|2i=1|0i=41|"));
    EXPECT_THAT(peer.ask(login + "|73i=1"), AllOf(StartsWith("19|2i=1|"), EndsWith("|71i=1")));
    EXPECT_THAT(peer.ask("10|2i=2|10i=10"),
                AllOf(StartsWith("73|2i=2|40s="), HasSubstr("|10i=10|16i=100|"), EndsWith("|50i=101")));
    EXPECT_THAT(peer.hear(), AllOf(HasSubstr("|10i=10|16i=1|"), EndsWith("|50i=101")));
    EXPECT_EQ(peer.hear(), "20|2i=2|10i=10");

    // Long ago passwords travelled as they are, and a description had the whole dictionary.
    EXPECT_THAT(old.ask("3|2i=1|13i=53|5s=brislet|3s=admin|4s=secret|1s=CfgProtocol 5.1.3.54|73i=1"),
                StartsWith("19|"));
    EXPECT_THAT(old.ask("43|2i=2"), AllOf(StartsWith("44|2i=2|1s=CfgProtocol 5.1.3.54|27S=CfgLibSchema={"),
                                          HasSubstr("syntaxTable")));
}

TEST(Service, RefusesWithAReason) {
    const RunningService service(example);
    const std::string speaks = "|1s=CfgProtocol 5.1.3.80";
    const struct {
        std::string request;
        unsigned error;
        bool has_session = true;
    } cases[] = {
        {"49|41s=CfgProtocol 6", 2, false},
        {"3|13i=53|5s=brislet|1s=HTTP/1.1", 2, false},
        {"3|13i=53|5s=Brislet" + speaks, 0x590907, false},
        {"3|13i=42|5s=brislet" + speaks, 0x590907, false},
        {"3|13i=53|5s=brislet|3s=admin|4s=secret" + speaks, 4, false},
        {"3|13i=53|5s=brislet|3s=admin" + speaks, 4, false},
        {"3|13i=53|5s=brislet|3s=nobody" + speaks, 4, false},
        {"40|13i=53|5s=brislet|3s=admin|22i=1" + speaks, 4, false},
        {"40|13i=53|5s=brislet|22i=1" + speaks, 27, false},
        {"10|10i=9", 8, false},
        {"5|10i=9", 3, false},
        {"12345", 3},
        {"7", 9},
        {"6|10i=45", 32},
        {"10|10i=0", 32},
        {"10|10i=9|15b=(\"folder_dbid\"=1)", 31},
        {"10|10i=10|15b=(\"app_type\"=1)", 31},
        {"8|10i=9|9s=nonsense", 14},
        {"8|10i=9", 14},
        {"41|21i=0|22i=1", 27},
    };
    for (const auto& [request, error, has_session] : cases) {
        Peer peer(service);
        if (has_session) log_in(peer, utility);
        EXPECT_THAT(peer.ask(request), StartsWith("2|2i=0|0i=" + std::to_string(error) + "|45s=")) << request;
    }
    Peer peer(service);
    log_in(peer, utility);
    EXPECT_THAT(change(peer, "2", 999), StartsWith("2|2i=77|0i=10|"));
}

TEST(Service, ClosesTheConnectionOfAMalformedMessage) {
    const RunningService service(example);
    const std::string good = bytes("43|2i=1");
    const std::string cases[] = {
        big_endian(4, 1) + "\0"s,
        big_endian(4, good.size() - 1) + good.substr(0, good.size() - 1),
        big_endian(4, 14) + replaced(good, "i", "x"),
        big_endian(4, 14) + replaced(good, "i", "s"),
        big_endian(4, 14) + replaced(good, "i", "S"),
        big_endian(4, 0x7FFFFFFF),
        big_endian(4, 0xFFFFFFFF),
        "GET / HTTP/1.1\r\n\r\n",
    };
    Peer witness(service);
    log_in(witness, utility);
    for (const std::string& sent : cases) {
        Peer peer(service);
        peer.send_bytes(sent);
        EXPECT_EQ(peer.hear(), "") << sent;
    }
    Peer peer(service);  // a zero in a text
    peer.tell(replaced(bytes("49|2i=1|5s=brislet|41s=CfgProtocol 5.1.3.80"), "sle", "s\0e"s));
    EXPECT_EQ(peer.hear(), "");
    EXPECT_EQ(witness.ask("6|2i=2|10i=9"), "13|2i=2|10i=9");
}

TEST(Service, TellsEachSubscriberOfAChangeOnce) {
    RunningService service(example);
    Peer author(service), subscriber(service), stranger(service);
    log_in(author, utility);
    log_in(stranger, hub);
    log_in(subscriber, hub);
    for (Peer* each : {&author, &subscriber}) each->ask("6|2i=2|10i=9");
    EXPECT_THAT(change(author, "2"), tells_version("2", 77, 1));
    EXPECT_THAT(change(author, "2"), tells_version("2", 77, 1));  // nothing new: not told
    EXPECT_THAT(subscriber.hear(), tells_version("2", 0, 1));

    subscriber.ask("6|2i=2|10i=10");
    service.reload(replaced(example, "name=local", "nam=local"));
    EXPECT_TRUE(service.says("line 11, [host 201] nam: no field \"nam\""));
    std::filesystem::remove(service.changes());
    std::string file =
        replaced(example, "[application 103]\nname=brislet\ntype=53\n", "[host 202]\nname=other\n");
    service.reload(replaced(file, "version=1", "version=3"));
    EXPECT_EQ(subscriber.hear(), "16|2i=0|10i=9|12i=103|21i=2|26i=now");
    EXPECT_THAT(subscriber.hear(), tells_version("3", 0, 3));
    EXPECT_THAT(subscriber.hear(), AllOf(StartsWith("14|2i=0|10i=10|9s=CfgHost={DBID=202,name='other',"),
                                         EndsWith("|21i=4|26i=now")));
    EXPECT_TRUE(service.says("CfgHost 202 added, clients told: 1"));

    service.reload(replaced(file, "version=1", "version=3"));
    EXPECT_TRUE(service.says("no changes to tell"));

    // Nothing else was told.
    for (Peer* each : {&subscriber, &stranger}) EXPECT_EQ(each->ask("6|2i=3|10i=9"), "13|2i=3|10i=9");
}

TEST(Service, KeepsWhatClientsChange) {
    RunningService service(example);
    const auto version = [&] {
        Peer peer(service);
        log_in(peer, hub);
        const std::string all = peer.ask("10|2i=1|10i=9|15b=(\"dbid\"=101)");
        const size_t at = all.find("version='");
        return all.substr(at, all.find(',', at) - at);
    };
    const auto rights = [&] { return std::filesystem::status(service.changes()).permissions(); };
    constexpr auto for_its_owner = std::filesystem::perms(0600);
    {
        Peer author(service);
        log_in(author, utility);
        EXPECT_THAT(change(author, "secret 1"), HasSubstr("version='secret 1'"));
        EXPECT_EQ(rights(), for_its_owner);
        std::filesystem::permissions(service.changes(), std::filesystem::perms(0644));
        EXPECT_THAT(change(author, "secret 2"), HasSubstr("version='secret 2'"));
        EXPECT_EQ(rights(), for_its_owner);
    }
    service.crash();
    EXPECT_EQ(version(), "version='secret 2'");
    EXPECT_TRUE(service.says("file: the changed [application 101] version counts"));
    EXPECT_THAT(service.output(), Not(HasSubstr("secret 2")));

    Peer author(service), subscriber(service);
    log_in(author, utility);
    log_in(subscriber, hub);
    subscriber.ask("6|2i=2|10i=9");
    service.reload(example);
    EXPECT_TRUE(service.says("no changes to tell"));
    std::filesystem::remove(service.changes());
    service.reload(example);
    EXPECT_THAT(subscriber.hear(), tells_version("1", 0, 1));

    // What can't be kept isn't done.
    std::filesystem::create_directory(service.changes());
    EXPECT_THAT(change(author, "3"), StartsWith("2|2i=77|0i=6|"));
    EXPECT_TRUE(service.says("which is refused: Is a directory"));
    EXPECT_EQ(version(), "version='1'");
}

TEST(Service, TakesAConnectionWithoutAnId) {
    const RunningService service(example);
    Peer author(service);
    log_in(author, utility);
    auto* connection = static_cast<CfgConnInfo*>(ConfAllocStruct(1038, 0));
    connection->appServerDBID = 102;
    StringDelete(connection->id);
    EXPECT_THAT(change(author, "2", 101, connection), HasSubstr("id='default'"));
}

TEST(Service, RefusesSingleObjects) {
    const RunningService service(
        replaced(example, "7=9\n", "7=9\nhost 201=9\napplication 101=0\napplication 102=10\n"));
    Peer peer(service);
    log_in(peer, utility);
    EXPECT_THAT(peer.ask("10|2i=1|10i=10|15b=()"), StartsWith("2|2i=1|0i=9|"));
    peer.tell(bytes("10|2i=2|10i=9|15b=(\"dbid\"=101)"));
    EXPECT_EQ(peer.ask("10|2i=3|10i=9|15b=(\"dbid\"=102)"), "20|2i=3|10i=9")
        << "the one before has no answer";
}

TEST(Service, AnswersWhileNobodyReadsItsOutput) {
    Program service(CONFIGURATION_SERVICE " '" EXAMPLE "' 100 0");
    const std::string ready = "listening on ";
    ASSERT_TRUE(wait_until([&] { return service.said(ready); }));
    Peer peer(std::atoi(service.said().substr(service.said().find(ready) + ready.size()).c_str()));
    log_in(peer, utility);
    for (int i = 0; i < 3000; i++) ASSERT_EQ(peer.ask("6|2i=2|10i=9"), "13|2i=2|10i=9") << i;
}

TEST(Service, TakesUpASessionAfterALoss) {
    std::optional<RunningService> service(replaced(example, "[users]", "tagged=1\n[users]"));
    Peer author(*service), lost(*service), other(*service);
    log_in(author, utility);
    const std::string session = "22i=" + log_in(lost, hub);
    change(author, "2");  // before the subscription
    lost.ask("6|2i=2|10i=9");
    change(author, "3");
    lost.hear();

    const std::string speaks = "|1s=CfgProtocol 5.1.3." + std::to_string(CFGProtocolLatest - 300) + "|";
    EXPECT_THAT(other.ask(std::string("40|2i=3|") + utility + speaks + session), StartsWith("2|2i=3|0i=27|"));
    EXPECT_THAT(other.ask(std::string("40|2i=3|") + hub + speaks + session),
                StartsWith("19|2i=3|" + session + "|"));
    EXPECT_EQ(lost.hear(), "4|2i=0|0i=28|21i=2");
    EXPECT_EQ(lost.hear(), "");

    change(author, "4");  // is told with those that were missed
    other.tell(bytes("41|2i=4|21i=0|" + session));
    for (const char* number : {"2", "3"})
        EXPECT_THAT(other.hear(), AllOf(StartsWith("75|2i=0|10i=9|9s="),
                                        EndsWith(std::string("|21i=") + number + "|26i=now|52i=1")));
    EXPECT_EQ(other.hear(), "42|2i=4");
    change(author, "5");
    EXPECT_THAT(other.hear(), EndsWith("|21i=4|26i=now"));

    for (int i = 0; i < 1000; i++) change(author, std::to_string(i));
    for (int i = 0; i < 1000; i++) other.hear();
    EXPECT_THAT(other.ask("41|2i=5|21i=3|" + session), StartsWith("2|2i=5|0i=27|"));

    service.reset();
    EXPECT_EQ(other.hear(), "4|2i=0|0i=28|21i=1004");
    EXPECT_EQ(other.hear(), "");
}

TEST(Service, DemandsTls) {
    const RunningService service(replaced(example, "[users]", "secure=1\n[users]"));
    EXPECT_TRUE(service.says("secure=1 shuts out every client"));
    Peer peer(service);
    EXPECT_THAT(peer.ask("49|2i=1|65i=0|5s=brislet|41s=CfgProtocol 5.1.3.80"), StartsWith("2|2i=1|0i=38|"));
    EXPECT_THAT(peer.ask(std::string("3|2i=2|") + utility + "|1s=CfgProtocol 5.1.3.80"),
                StartsWith("2|2i=2|0i=38|"));
}

TEST(Service, ListensOnItsOwnAddressOnly) {
    const RunningService service(example);
    sockaddr_in other{};
    other.sin_family = AF_INET;
    other.sin_port = htons(static_cast<uint16_t>(service.port()));
    other.sin_addr.s_addr = htonl(INADDR_LOOPBACK + 1);
    const int client = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(connect(client, reinterpret_cast<const sockaddr*>(&other), sizeof other), -1);
    close(client);
}

TEST(Service, DoesNotStartWithoutAPortOrItself) {
    const RunningService first(example);
    EXPECT_NE(first.port(), 0);
    const RunningService second(example, 100, first.port()), nobody(example, 999), wrong("name=x\n");
    EXPECT_THAT(second.output(), HasSubstr("can't listen on port"));
    EXPECT_THAT(nobody.output(), HasSubstr("no [application 999]"));
    EXPECT_THAT(wrong.output(), HasSubstr("line 1: a section must stand here"));
    for (const RunningService* each : {&second, &nobody, &wrong}) EXPECT_EQ(each->port(), 0);
}
