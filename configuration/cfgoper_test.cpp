#include "configuration/cfgoper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "configuration/scripted_kestrin.h"
#include "connection/connlib.h"
#include "connection/options.h"
#include "connection/properties.h"
#include "connection/sockets.h"
#include "connection/testing/application.h"
#include "connection/testing/keep_alive.h"
#include "connection/testing/polling.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string printed;
int print_to_text(void*, int, const char* format, va_list args) {
    char line[2000];
    vsnprintf(line, sizeof line, format, args);
    printed += line;
    return 0;
}

// What the application hears, a word for each event.
std::vector<std::string> heard;
std::function<void(_CfgEvent&)> on_event;

void dispatch(_CfgEvent* event) {
    std::string text;
    switch (event->cfgEventType) {
        case CFGObjectInfoChanged: {
            const auto* delta = static_cast<const CfgDeltaHost*>(event->cfgObject);
            text = "host " + std::to_string(delta->deltaHost->DBID) + ' ' + delta->deltaHost->name;
            break;
        }
        case CFGError:
            text = "error " + std::to_string(event->cfgErrorCode);
            break;
        default:
            text = "event " + std::to_string(event->cfgEventType);
    }
    if (event->cfgRequestID) text += " for " + std::to_string(event->cfgRequestID);
    heard.push_back(text);
    if (on_event) on_event(*event);
}

struct Client : testing::TestWithParam<int> {
    Client() {
        comlib_set_print_func(nullptr, print_to_text);
        printed.clear();
        heard.clear();
        on_event = nullptr;
        aes_crypter = cfg_aes_crypter("000102030405060708090A0B0C0D0E0F");
        conn_startup_ex(0, nullptr, 5, GetParam());
        for (const int dbid : {201, 202, 203}) kestrin.objects[{CFGHost, dbid}] = host(dbid, "one");
    }
    ~Client() override {
        ConfCleanup();
        conn_cleanup();
        cfg_lib_manager::instance()->get_connection_manager()->set_request_timeout(60000);
        aes_crypter = cfg_aes_crypter(nullptr);
        comlib_set_print_func(nullptr, nullptr);
    }

    static Item host(unsigned long dbid, const char* name) {
        auto* made = static_cast<CfgHost*>(ConfAllocObject(CFGHost, 0));
        made->DBID = dbid;
        made->name = StringCreate(name);
        return own(*type_of<CfgHost>.record, made);
    }
    cfg_message change(int dbid, const char* name, int event) const {
        void* delta = nullptr;
        ConfDiffObject(CFGHost, host(dbid, "one").get(), host(dbid, name).get(), &delta);
        cfg_message message = kestrin.change(CFGHost, event, delta);
        ConfFreeObject(CFGHost, delta, 1);
        return message;
    }

    int open(int previous = 0) {
        const XKVListOwner list(XKVListCreate());
        XKVListAddString(list.get(), "host", "127.0.0.1");
        XKVListAddString(list.get(), "port", kestrin.port.c_str());
        XKVList* login = XKVListCreate();
        XKVListAddString(login, "app-name", "brislet");
        XKVListAddInt(login, "app-type", CFGDorvex);
        XKVListAddString(login, "user-name", "admin");
        XKVListAddString(login, "user-password", "secret");
        XKVListAddListPtr(list.get(), "kestrin", login);
        if (timeout) XKVListAddString(XKVListCreateList(list.get(), "transport"), "timeout", timeout);
        const int handle = ConfOpenServerX(previous, list.get(), &error);
        if (handle > 0) {
            ConfSetDispatchFunction(handle, dispatch);
            conn_set_input_handler(handle, ConfDispatch);
        }
        return handle;
    }
    // The names of the hosts with a DBID, or of all.
    std::string read_hosts(int handle, int dbid = 0) {
        const KVListOwner filter(TKVListCreate());
        if (dbid) TKVListAddInt(filter.get(), "dbid", dbid);
        LIST* list = ListCreate();
        const int result = ConfGetObjectInfo(handle, CFGHost, filter.get(), &error, list);
        std::string names = result == 1 ? "" : "failed ";
        for (NODE* node = list->pNodeHead; node; node = node->pNodeNext)
            names += std::string(static_cast<CfgHost*>(node->pObject)->name) + ' ';
        ConfFreeObjectList(CFGHost, list);
        ListDelete(list);
        return names;
    }
    static void poll_until(const std::function<bool()>& done) {
        for (int i = 0; i < 300 && !done(); i++) conn_multi_scan(nullptr, 10, CONN_POLL_ALL);
    }

    ScriptedKestrin kestrin;
    const char* timeout = nullptr;  // among the transport parameters
    unsigned long error = 0;
};
// The threading models: callbacks within the poll, and a thread that does the network's work.
INSTANTIATE_TEST_SUITE_P(Modes, Client, testing::Values(1, 4),
                         [](const auto& info) { return info.param == 1 ? "Polled" : "NetworkThread"; });

TEST_P(Client, LearnsWhatKestrinSaysOfItself) {
    Owned<CfgApplication> backup(ConfAllocObject(CFGApplication, 0));
    backup->DBID = 110;
    backup->serverInfo->hostDBID = 202;
    backup->serverInfo->port = StringCreate("2021");
    kestrin.objects[{CFGApplication, 110}] = std::move(backup);
    kestrin.backup = 110;
    const int handle = open();
    ASSERT_GT(handle, 0) << error;
    EXPECT_TRUE(has_keep_alive(handle));
    EXPECT_EQ(kestrin.user, "admin");
    EXPECT_EQ(kestrin.password, "A39859BFF58E30EB1323A4BE1A71D952");
    EXPECT_EQ(ConfGetKestrinDBID(handle, &error), 100);
    EXPECT_EQ(ConfGetKestrinBackupDBID(handle, &error), 110);
    EXPECT_STREQ(ConfGetServerVersion(handle)->szVersion, "8.5.1.0");
    EXPECT_STREQ(ConfGetServerSchemaVersion(handle), "8.5.0");
    EXPECT_STREQ(ConfGetLocaleVersion(handle), "8.5.1");
    EXPECT_TRUE(ConfGetMultiLanguageMode(handle));
    EXPECT_FALSE(ConfGetConnectionFlag(handle, CFGConnectionRestored));
    const char *host, *port;
    EXPECT_EQ(ConfGetFirstConnectionInfo(handle, &host, &port), 1);
    EXPECT_EQ(port, kestrin.port);
    EXPECT_EQ(ConfGetNextConnectionInfo(handle, &host, &port), 1);
    EXPECT_STREQ(host, "one");
    EXPECT_STREQ(port, "2021");
    EXPECT_THAT(kestrin.requests,
                ElementsAre("MSGCFG_GETSERVERPROTOCOL", "MSGCFG_CLIENTREGISTER", "MSGCFG_GETSCHEMAINFO",
                            "MSGCFG_GETOBJECTINFO", "MSGCFG_GETOBJECTINFO"));
    EXPECT_THAT(printed, Not(HasSubstr("error:")));

    EXPECT_EQ(ConfCloseServer(handle), 1);
    EXPECT_EQ(ConfCloseServer(handle), -1);
    EXPECT_EQ(ConfGetServerVersion(handle), nullptr);
    EXPECT_EQ(read_hosts(handle), "failed ");
    EXPECT_EQ(error, ZUVIzaverNotFound);
}

TEST_P(Client, HearsOfAChangeOnceAndWithoutAFurtherMessage) {
    for (const bool is_tagged : {false, true}) {
        kestrin.is_tagged = is_tagged;
        heard.clear();
        const int handle = open();
        ASSERT_GT(handle, 0);
        EXPECT_EQ(ConfRegisterObjectType(handle, CFGHost, 0, &error), 1);
        // Both come while the call waits. What the first one tells is in the object already.
        kestrin.before_answers([&](const cfg_message& request) {
            if (request.id() != MSGCFG_GETOBJECTINFO) return true;
            kestrin.send(change(201, "two", 11));
            kestrin.send(change(202, "two", 12));
            return true;
        });
        EXPECT_EQ(read_hosts(handle, 201), "one ");
        EXPECT_THAT(heard, ElementsAre());
        poll_until([] { return !heard.empty(); });
        EXPECT_THAT(heard, ElementsAre("host 202 two"));

        // The application has the object now: a second copy takes nothing away.
        EXPECT_EQ(read_hosts(handle, 201), "one ");
        poll_until([] { return heard.size() == 3; });
        EXPECT_THAT(heard, ElementsAre("host 202 two", "host 201 two", "host 202 two"));
        EXPECT_EQ(read_hosts(handle), "one one one ");
        kestrin.before_answers();
        ConfCloseServer(handle);  // while changes wait
        conn_cleanup();
        conn_startup_ex(0, nullptr, 5, GetParam());
    }
}

TEST_P(Client, HearsOfChangesToAnObjectThatAnEventBrought) {
    const int handle = open();
    ASSERT_GT(handle, 0);
    cfg_message added(MSGCFG_OBJECTADDED);
    added.set_int(IATRCFG_OBJECTTYPE, CFGHost);
    const void* const object = kestrin.objects[{CFGHost, 201}].get();
    ASSERT_TRUE(pack_items(added, SATRCFG_OBJECT, kestrin.protocol, {&object, 1}));
    kestrin.send(added);
    poll_until([] { return !heard.empty(); });
    kestrin.before_answers([&](const cfg_message&) {
        kestrin.send(change(201, "two", 12));
        return true;
    });
    EXPECT_EQ(read_hosts(handle, 201), "one ");  // to look something up: the application keeps what it has
    poll_until([] { return heard.size() == 2; });
    EXPECT_THAT(heard, ElementsAre("event 3", "host 201 two"));
}

TEST_P(Client, TakesUpALostSession) {
    const int lost = open();
    ASSERT_GT(lost, 0);
    kestrin.send(change(201, "two", 11));
    poll_until([] { return !heard.empty(); });
    kestrin.before_answers([&](const cfg_message&) {
        kestrin.send(change(202, "two", 12));
        kestrin.cut();
        return false;
    });
    EXPECT_EQ(read_hosts(lost), "failed ");
    EXPECT_EQ(error, CFGConnReadError);
    EXPECT_EQ(read_hosts(lost), "failed ");  // at once
    poll_until([] { return heard.size() == 3; });
    EXPECT_THAT(heard, ElementsAre("host 201 two", "host 202 two", "event 11"));

    // It missed 13, and hears of 14 before that.
    heard.clear();
    kestrin.before_answers([&](const cfg_message& request) {
        if (request.id() == MSGCFG_GETHISTORYLOG) kestrin.send(change(203, "fourteen", 14));
        return true;
    });
    for (const int event : {12, 13, 14})
        kestrin.history.push_back(change(203, event == 13 ? "thirteen" : "fourteen", event));
    const int restored = open(lost);
    ASSERT_GT(restored, 0);
    EXPECT_TRUE(ConfGetConnectionFlag(restored, CFGConnectionRestored));
    poll_until([] { return heard.size() == 3; });
    EXPECT_THAT(heard, ElementsAre("host 203 thirteen", "host 203 fourteen", "event 20"));

    // A restarted Kestrin knows no sessions.
    heard.clear();
    kestrin.session = 78;
    const int fresh = open(restored);
    ASSERT_GT(fresh, 0);
    EXPECT_FALSE(ConfGetConnectionFlag(fresh, CFGConnectionRestored));
    EXPECT_EQ(read_hosts(fresh, 202), "one ");
    EXPECT_THAT(heard, ElementsAre());
}

TEST_P(Client, KeepsALostSessionUntilAnAttemptSucceeds) {
    const int lost = open();
    ASSERT_GT(lost, 0);
    kestrin.cut();
    poll_until([] { return !heard.empty(); });
    kestrin.refusals[MSGCFG_GETSCHEMAINFO] = CFGNoDBAccess;
    EXPECT_EQ(open(lost), -1);
    EXPECT_EQ(error, CFGNoDBAccess);
    kestrin.refusals.clear();
    const int restored = open(lost);
    EXPECT_TRUE(ConfGetConnectionFlag(restored, CFGConnectionRestored));
    poll_until([] { return heard.size() == 2; });
    EXPECT_THAT(heard, ElementsAre("event 11", "event 20"));
}

TEST_P(Client, BeginsAnewWhateverKestrinHasAgainstTheOldSession) {
    int handle = open();
    for (const int request : {MSGCFG_RESTORESESSION, MSGCFG_GETHISTORYLOG}) {
        ASSERT_GT(handle, 0) << error;
        heard.clear();
        kestrin.cut();
        poll_until([] { return !heard.empty(); });
        kestrin.refusals = {{request, CFGDBError}};
        handle = open(handle);
        EXPECT_FALSE(ConfGetConnectionFlag(handle, CFGConnectionRestored));
        EXPECT_EQ(read_hosts(handle, 201), "one ");
    }
}

// As the server does when it hears of the loss.
TEST_P(Client, LetsADispatchFunctionDoAnything) {
    int handle = open(), reopened = 0;
    ASSERT_GT(handle, 0);
    on_event = [&](_CfgEvent& event) {
        if (event.cfgEventType != CFGServerDisconnected) return;
        EXPECT_EQ(event.zuvIzaver, handle);
        reopened = open(handle);
        EXPECT_NE(reopened, handle);
        EXPECT_EQ(read_hosts(reopened, 201), "one ");
        EXPECT_EQ(ConfCloseServer(handle), -1);
    };
    kestrin.cut();
    poll_until([&] { return heard.size() == 2; });
    EXPECT_THAT(heard, ElementsAre("event 11", "event 20"));
    EXPECT_EQ(read_hosts(reopened, 202), "one ");
    on_event = [&](_CfgEvent&) { ConfCleanup(); };
    kestrin.send(change(201, "two", 11));
    kestrin.send(change(201, "two", 12));
    poll_until([&] { return heard.size() == 3; });
    EXPECT_EQ(read_hosts(reopened), "failed ");
}

TEST_P(Client, GetsAsynchronousAnswersAsEvents) {
    kestrin.refusals[MSGCFG_GETUPDATEPACKAGES] = CFGNoPermission;
    const int handle = open();
    ASSERT_GT(handle, 0);
    EXPECT_EQ(ConfSetCallMode(handle, CFGAsync), 1);
    const int subscribed = ConfRegisterObjectType(handle, CFGHost, 0, &error);
    const int refused = ConfGetUpdatePackages(handle, &error, nullptr);
    const int read = ConfGetObjectInfo(handle, CFGHost, nullptr, &error, nullptr);
    EXPECT_EQ(error, 0);
    EXPECT_THAT(heard, ElementsAre());
    poll_until([] { return heard.size() == 6; });
    const auto for_call = [](const char* event, int id) { return event + (" for " + std::to_string(id)); };
    EXPECT_THAT(heard, ElementsAre(for_call("event 1", subscribed), for_call("error 9", refused),
                                   for_call("event 6", read), for_call("event 6", read),
                                   for_call("event 6", read), for_call("event 8", read)));
}

TEST_P(Client, LeavesAKestrinThatDoesNotAnswer) {
    auto* const settings = cfg_lib_manager::instance()->get_connection_manager();
    for (const CfgCallMode mode : {CFGSync, CFGAsync}) {
        heard.clear();
        const int handle = open();
        ASSERT_GT(handle, 0);
        kestrin.before_answers([](const cfg_message&) { return false; });
        settings->set_request_timeout(50);
        ConfSetCallMode(handle, mode);
        EXPECT_EQ(ConfGetObjectInfo(handle, CFGHost, nullptr, &error, nullptr) > 0, mode == CFGAsync);
        poll_until([] { return !heard.empty(); });
        EXPECT_THAT(heard, ElementsAre("event 11"));
        kestrin.before_answers();
        settings->set_request_timeout(60000);
    }
}

TEST_P(Client, LeavesAKestrinThatHangsWhileItIsAsked) {
    const int handle = open();
    ASSERT_GT(handle, 0);
    const XKVListOwner keep_alive(XKVListCreate());
    XKVListAddString(keep_alive.get(), "protocol", "addp");
    XKVListAddString(keep_alive.get(), "addp-timeout", "0.02");
    EXPECT_EQ(conn_set_protocol(handle, &addp_protocol), 0);
    EXPECT_EQ(conn_protocol_reconfig(handle, keep_alive.get()), 0);
    kestrin.before_answers([](const cfg_message&) { return false; });
    EXPECT_EQ(read_hosts(handle), "failed ");
    EXPECT_THAT(printed, HasSubstr("ADDP: closing")) << "it was given all the time that a request has";
    poll_until([] { return !heard.empty(); });
    EXPECT_THAT(heard, ElementsAre("event 11"));
}

// A Kestrin that answers one after the other. What isn't an answer doesn't count, or one that never comes
// would be waited for without end.
TEST_P(Client, GivesARequestTimeWhileAnotherIsAnswered) {
    const int handle = open();
    ASSERT_GT(handle, 0);
    ConfSetCallMode(handle, CFGAsync);
    kestrin.before_answers([](const cfg_message&) { return false; });
    constexpr int limit = 100;
    cfg_lib_manager::instance()->get_connection_manager()->set_request_timeout(limit);
    cfg_message part(MSGCFG_OBJECTINFO);
    part.set_int(IATRCFG_REQUESTID, ConfGetObjectInfo(handle, CFGHost, nullptr, &error, nullptr));
    part.set_int(IATRCFG_OBJECTTYPE, CFGHost);
    const void* const object = kestrin.objects[{CFGHost, 201}].get();
    ASSERT_TRUE(pack_items(part, SATRCFG_OBJECT, kestrin.protocol, {&object, 1}));
    ConfGetObjectInfo(handle, CFGHost, nullptr, &error, nullptr);
    if (GetParam() == 1)  // no thread of the library's that this one might overtake
        for (const int64_t begin = g_clock64(); g_clock64() - begin < 3 * limit;) {
            kestrin.send(part);
            conn_multi_scan(nullptr, 1, CONN_POLL_ALL);
        }
    EXPECT_THAT(heard, Each(StartsWith("event 6 ")));
    EXPECT_TRUE(::poll_until([&] {
        kestrin.send(change(203, "two", 11));
        return !heard.empty() && heard.back() == "event 11";
    }));
}

TEST_P(Client, RefusesWhatItCannotUse) {
    const int handle = open();
    ASSERT_GT(handle, 0);
    EXPECT_EQ(ConfGetObjectInfo(handle, 45, nullptr, &error, nullptr), -1);
    EXPECT_EQ(error, CFGUnsupportedObject);
    EXPECT_EQ(ConfChangeObjectInfo(handle, CFGHost, nullptr, &error), -1);
    EXPECT_EQ(error, CFGObjectPackingError);

    // An object of another type than the caller asked for, and one that is none.
    for (const int type : {CFGApplication, CFGHost}) {
        kestrin.before_answers([&](const cfg_message& request) {
            cfg_message message(MSGCFG_OBJECTINFO);
            message.set_int(IATRCFG_REQUESTID, request.get_int(IATRCFG_REQUESTID));
            message.set_int(IATRCFG_OBJECTTYPE, type);
            message.set_string(SATRCFG_OBJECT, "damaged");
            kestrin.send(message);
            return true;
        });
        EXPECT_EQ(read_hosts(handle), "failed ");
        EXPECT_EQ(error, CFGObjectPackingError);
    }
    kestrin.before_answers([&](const cfg_message&) {
        kestrin.send_bytes("no message");
        return true;
    });
    EXPECT_EQ(read_hosts(handle), "failed ");
    EXPECT_EQ(error, CFGConnReadError);
    poll_until([] { return !heard.empty(); });
    EXPECT_THAT(heard, ElementsAre("event 11"));
}

TEST_P(Client, TellsWhyItCannotOpenAndNoPassword) {
    ConfVerboseOn();
    const unsigned traced = conn_trace_flags.exchange(~0);
    kestrin.refusals[MSGCFG_CLIENTREGISTER] = CFGLoginIncorrect;
    EXPECT_EQ(open(), -1);
    EXPECT_EQ(error, CFGLoginIncorrect);
    aes_crypter = cfg_aes_crypter(nullptr);
    EXPECT_EQ(open(), -1);
    EXPECT_EQ(error, CFGObjectPackingError);
    EXPECT_THAT(printed, HasSubstr("[CFGLIB]: a password can't be sent without the key in VTRX_CFG_KEY\n"));
    kestrin.protocol = 0;
    EXPECT_EQ(open(), -1);
    EXPECT_EQ(error, CFGWrongProtocol);
    kestrin.port = "1";
    EXPECT_EQ(open(), -1);
    EXPECT_EQ(error, ZUVIzaverNotFound);
    conn_trace_flags = traced;
    EXPECT_THAT(printed, Not(HasSubstr("secret")));
    EXPECT_THAT(printed, Not(HasSubstr("A39859BF")));
    poll_until([i = 0]() mutable { return ++i > 3; });
    EXPECT_THAT(heard, ElementsAre());
}

TEST_P(Client, GivesUpAConnectWhenTheTransportParametersTellIt) {
    const auto full = Peer::listening(0);
    const auto first = Peer::connected(full->port());  // fills the queue: the next one gets no answer
    kestrin.port = std::to_string(full->port());
    timeout = "1";
    const auto is_soon = [&] {
        const int64_t start = g_clock64();
        EXPECT_EQ(open(), -1);
        return g_clock64() - start < 5000;  // which it has by default
    };
    EXPECT_TRUE(is_soon() || is_soon()) << "a machine may stand still once";

    kestrin.port = std::to_string(Peer::nobody);
    timeout = "0";  // which would be for ever
    conn_debug_open = 1;
    open();
    conn_debug_open = 0;
    char mode[20];
    snprintf(mode, sizeof mode, "(%x,", conn_connect_timeout(5000));
    EXPECT_THAT(printed, HasSubstr(mode));
}

TEST(ErrorWord, NamesItsParts) {
    int type, object, property;
    EXPECT_EQ(ConfGetErrorInfo(0x590907, &type, &object, &property), 1);
    EXPECT_EQ(type, CFGAppSecurityViolation);
    EXPECT_EQ(object, CFGApplication);
    EXPECT_EQ(property, 89);
    EXPECT_EQ(cfg_error(type, object, property), 0x590907u);
    EXPECT_EQ(ConfGetErrorInfo(42, nullptr, nullptr, nullptr), 0);
    EXPECT_STREQ(ConfGetErrorName(4), "CFGLoginIncorrect");
    EXPECT_STREQ(ConfGetErrorName(99), "");
}

}  // namespace
