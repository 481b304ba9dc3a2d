// The client of Kestrin against the service: what each test of its own end can't show.
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <functional>
#include <optional>

#include "configuration/cfgoper.h"
#include "configuration/codec/cfgpackutil.h"
#include "connection/connlib.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/heap_strings.h"
#include "foundation/text/print_hook.h"
#include "standins/configuration_service/testing.h"

using testing::ElementsAre;

namespace {

// Goes to the service through file() and to the client through aes_crypter; both need the same one
// for the password to arrive readable.
constexpr char key[] = "000102030405060708090A0B0C0D0E0F";

// Collects the events of both connections in the order they come. It is global because dispatch is
// a plain function without an object.
std::vector<std::string> heard;
// Notes a change by the new version and other events by their number. The cast holds because the
// test subscribes to applications and to no other type.
void dispatch(_CfgEvent* event) {
    if (event->cfgEventType == CFGObjectInfoChanged)
        heard.emplace_back(static_cast<CfgDeltaApplication*>(event->cfgObject)->deltaApplication->version);
    else
        heard.push_back("event " + std::to_string(event->cfgEventType));
}

// One way to run the test: its name, the mode in which the connection library starts, further
// lines for [settings], and whether a certificate has to be made.
struct Way {
    const char* name;
    int mode;
    const char* settings;
    bool has_certificate = false;
};

// Starts the client libraries afresh for each way and takes them down again. The helpers put their
// failures into expectations, so the test itself reads as a sequence of steps.
struct ServiceClient : testing::TestWithParam<Way> {
    ServiceClient() {
        // The list outlives a single test, so what the way before has heard must go.
        heard.clear();
        // Swallows what the library prints, to keep it out of the test's output.
        comlib_set_print_func(nullptr, [](void*, int, const char*, va_list) { return 0; });
        aes_crypter = cfg_aes_crypter(key);
        conn_startup_ex(0, nullptr, CONN_PROVIDER_DEFAULT, GetParam().mode);
        if (!GetParam().has_certificate) return;
        // The key and the certificate go into the same file, which is why file() names one path
        // for both.
        const std::string make =
            "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=it -keyout ";
        EXPECT_EQ(system((make + certificate_ + " -out " + certificate_ + " 2>/dev/null").c_str()), 0);
    }
    ~ServiceClient() override {
        // The configuration client goes first, as it works over the connections that conn_cleanup
        // takes down.
        ConfCleanup();
        conn_cleanup();
        std::filesystem::remove(certificate_);
    }

    // The extra settings land inside [settings], before the next section starts, so each of them
    // must bring its own line end.
    std::string file(const std::string& version) const {
        return std::string("[settings]\nkey=") + key + "\n" + GetParam().settings +
               "[transport]\ncertificate=" + certificate_ + "\ncertificate-key=" + certificate_ +
               "\n"
               "[users]\nadmin=secret\n[application 100]\nname=Kestrin\ntype=21\n"
               "[application 101]\nname=Quorvane\ntype=42\nversion=" +
               version + "\npassword=hidden\n";
    }
    // With 0 it opens a new connection; with a former handle it asks to take that one up again.
    // The caller goes on with the handle returned.
    int open(int port, int previous = 0) {
        const XKVListOwner list(XKVListCreate());
        XKVListAddString(list.get(), "host", "127.0.0.1");
        XKVListAddString(list.get(), "port", std::to_string(port).c_str());
        XKVList* login = XKVListCreate();
        XKVListAddString(login, "app-name", "Quorvane");
        XKVListAddInt(login, "app-type", CFGQuorvane);
        XKVListAddString(login, "user-name", "admin");
        XKVListAddString(login, "user-password", "secret");
        XKVListAddListPtr(list.get(), "kestrin", login);
        const int handle = ConfOpenServerX(previous, list.get(), &error);
        EXPECT_GT(handle, 0) << error;
        // Both are needed: the input handler passes arriving data to ConfDispatch, which turns it
        // into events for dispatch.
        ConfSetDispatchFunction(handle, dispatch);
        conn_set_input_handler(handle, ConfDispatch);
        return handle;
    }
    // Joins version and password, so that "1hidden" shows in one comparison that the object is
    // current and its password came through.
    std::string read_hub(int handle) {
        LIST* list = ListCreate();
        const KVListOwner filter(TKVListCreate());
        TKVListAddInt(filter.get(), "dbid", 101);
        EXPECT_EQ(ConfGetObjectInfo(handle, CFGApplication, filter.get(), &error, list), 1) << error;
        std::string text;
        for (NODE* node = list->pNodeHead; node; node = node->pNodeNext) {
            const auto* hub = static_cast<CfgApplication*>(node->pObject);
            text += std::string(hub->version) + hub->password;
        }
        ConfFreeObjectList(CFGApplication, list);
        ListDelete(list);
        return text;
    }
    // Sets nothing in the delta but the DBID and the version, so the password and the rest of the
    // object stay as they are.
    void change_hub(int handle, const char* version) {
        auto* delta = static_cast<CfgDeltaApplication*>(ConfAllocObject(CFGApplication, 1));
        delta->deltaApplication->DBID = 101;
        delta->deltaApplication->version = StringCreate(version);
        EXPECT_EQ(ConfChangeObjectInfo(handle, CFGApplication, delta, &error), 1) << error;
        ConfFreeObject(CFGApplication, delta, 1);
    }
    static void wait_for(size_t events) {
        // Waits for 500 rounds of 10 ms, about 5 seconds, and then gives up silently; the
        // expectation that follows shows what is missing.
        for (int i = 0; i < 500 && heard.size() < events; i++) conn_multi_scan(nullptr, 10, CONN_POLL_ALL);
    }

    unsigned long error = 0;

private:
    // The process number keeps test processes that run side by side from sharing a file.
    const std::string certificate_ = testing::TempDir() + "certificate" + std::to_string(getpid());
};

}  // namespace

// The names become part of the test names, so they may hold letters, digits and underscores but no
// blanks.
INSTANTIATE_TEST_SUITE_P(Ways, ServiceClient,
                         testing::Values(Way{"Plain", 1, ""}, Way{"Tagged", 1, "tagged=1\n"},
                                         Way{"PlainWithNetworkThread", 4, ""},
                                         Way{"TaggedWithNetworkThread", 4, "tagged=1\n"},
                                         Way{"Tls", 1, "secure=1\n", true}),
                         [](const auto& info) { return info.param.name; });

// The author makes changes and doesn't subscribe; the subscriber is first cut off and later loses
// the whole service. Each version must be heard exactly once in spite of that.
TEST_P(ServiceClient, HearsOfEachChangeOnceWhateverIsCutOrRestarted) {
    std::optional<RunningService> service(file("1"));
    const int port = service->port(), author = open(port);
    int subscriber = open(port);
    EXPECT_EQ(ConfRegisterObjectType(subscriber, CFGApplication, 0, &error), 1);
    EXPECT_EQ(read_hub(subscriber), "1hidden");
    change_hub(author, "2");
    wait_for(1);
    // The change to 2 was kept in this file; it goes, so that the reload has just the text with
    // version 3 to follow.
    std::filesystem::remove(service->changes());
    service->reload(file("3"));
    wait_for(2);

    // Cuts the socket beneath the library, so version 4 is made while the subscriber is away. The
    // third event is therefore the loss, "event 11", and not the change.
    shutdown(subscriber, SHUT_RDWR);
    change_hub(author, "4");
    wait_for(3);
    // Taking up the old handle brings the missed "4", followed by "event 20", which makes five.
    subscriber = open(port, subscriber);
    EXPECT_NE(ConfGetConnectionFlag(subscriber, CFGConnectionRestored), 0);
    wait_for(5);
    EXPECT_THAT(heard, ElementsAre("2", "3", "event 11", "4", "event 20"));

    heard.clear();
    service.reset();
    // Takes the same port again, as both clients lost their connection to it: one "event 11" for
    // each.
    service.emplace(file("5"), 100, port);
    wait_for(2);
    EXPECT_THAT(heard, ElementsAre("event 11", "event 11"));
    // The new service can't continue the count of the former one, so nothing is restored and the
    // client has to read the object again to see version 5.
    subscriber = open(port, subscriber);
    EXPECT_EQ(ConfGetConnectionFlag(subscriber, CFGConnectionRestored), 0);
    EXPECT_EQ(read_hub(subscriber), "5hidden");
    // Leaves 50 ms for a surplus event to arrive before the count is checked.
    conn_multi_scan(nullptr, 50, CONN_POLL_ALL);
    EXPECT_EQ(heard.size(), 2u);
}
