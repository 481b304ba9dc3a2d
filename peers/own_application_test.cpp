/*
 * Runs an OwnApplication against a scripted Kestrin over connections to 127.0.0.1. put() decides
 * what the next read finds, change() also sends the notice that makes it read, and the versions
 * that the object's function hears are strung together in `heard`, for which comes_to() polls. The
 * fixture starts and cleans up the connection library, so each OwnApplication has to end before
 * it, as the tests' locals do. Pauses that would take minutes are skipped by setting the clock
 * ahead.
 */
#include "peers/own_application.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <string>

#include "configuration/cfgoper.h"
#include "configuration/scripted_kestrin.h"
#include "connection/testing/polling.h"
#include "peers/testing.h"

// The libraries' clock, which a test can set ahead: the linker leads their calls here.
static std::atomic<int64_t> time_ahead = 0;
extern "C" int64_t __real_g_clock64();
// With the linker's --wrap option, calls of g_clock64() arrive here, and __real_g_clock64() is the
// library's own.
extern "C" int64_t __wrap_g_clock64() {
    return __real_g_clock64() + time_ahead;
}

namespace {

struct OwnApplicationTest : testing::Test {
    OwnApplicationTest() { ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr); }
    ~OwnApplicationTest() override { ConnCleanup(nullptr); }

    static Owned<CfgApplication> application(unsigned long dbid, const std::string& version) {
        Owned<CfgApplication> made(ConfAllocObject(CFGApplication, 0));
        made->DBID = dbid;
        made->version = StringCreate(version.c_str());
        return made;
    }
    // What Kestrin has from now on, also while it answers.
    static void put(ScriptedKestrin& kestrin, const std::string& version, int dbid = 104) {
        // The object is stored anew before each answer, so even a request that is already under
        // way finds it. True lets the answer go out.
        kestrin.before_answers([&kestrin, version, dbid](const cfg_message&) {
            kestrin.objects[{CFGApplication, dbid}] = application(dbid, version);
            return true;
        });
    }
    static void change(ScriptedKestrin& kestrin, const std::string& version) {
        // The notice only makes OwnApplication read the object again, so the new version has to be
        // in place before it is sent.
        put(kestrin, version);
        void* delta = nullptr;
        ConfDiffObject(CFGApplication, application(104, "").get(), application(104, version).get(), &delta);
        kestrin.send(kestrin.change(CFGApplication, 11, delta));
        ConfFreeObject(CFGApplication, delta, 1);
    }
    // It heard of a change that brought this version.
    bool comes_to(const std::string& version) {
        // Only the end is compared, as `heard` keeps the earlier versions: after 1 and 2 it is
        // "12".
        return poll_until([&] { return heard.ends_with(version); });
    }
    std::unique_ptr<OwnApplication> open(const ScriptedKestrin& kestrin, const char* name = "Example") {
        std::string arguments[] = {"example", "-host", "127.0.0.1", "-port", kestrin.port, "-app", name};
        char* argv[std::size(arguments)];
        for (size_t i = 0; i < std::size(arguments); i++) argv[i] = arguments[i].data();
        _TGStartupInfo start{};
        std::snprintf(start.szKestrinHost, sizeof start.szKestrinHost, "127.0.0.1");
        std::snprintf(start.szKestrinAppName, sizeof start.szKestrinAppName, "%s", name);
        start.iKestrinPort = std::atoi(kestrin.port.c_str());
        start.argc = std::size(arguments);
        start.argv = argv;
        auto own = std::make_unique<OwnApplication>(start, 1);
        // Set after the constructor has read once, so a version found at the start isn't heard.
        // The capture names the object and not the local pointer, which is moved out on return.
        own->on_change([this, &own = *own] { heard += own.get()->version; });
        return own;
    }

    std::string heard;
};

TEST_F(OwnApplicationTest, FollowsChangesWhateverBecomesOfTheConnection) {
    ScriptedKestrin kestrin;
    const auto own = open(kestrin);
    EXPECT_EQ(own->get(), nullptr) << "not known yet";
    put(kestrin, "1");
    // No notice is needed: follow() tries again by itself, a second or a little more after the
    // failed read.
    EXPECT_TRUE(comes_to("1"));
    EXPECT_EQ(ConfGetKestrinDBID(own->connection(), nullptr), 100u);
    change(kestrin, "2");
    EXPECT_TRUE(comes_to("2"));
    put(kestrin, "3");
    kestrin.cut();
    EXPECT_TRUE(comes_to("3"));
    kestrin.cut();
    // Both steps are awaited, since connection() still shows the old number until the loss is
    // noticed.
    EXPECT_TRUE(poll_until([&] { return !own->connection(); }));
    EXPECT_TRUE(poll_until([&] { return own->connection() != 0; }));
    change(kestrin, "4");
    EXPECT_TRUE(comes_to("4"));

    put(kestrin, "5");
    cfg_message notice(MSGCFG_OBJECTCHANGED);
    notice.set_int(IATRCFG_OBJECTTYPE, CFGApplication);
    // For a CFGError event take() doesn't compare the DBID, but reads again in case the object is
    // its own.
    notice.set_string(SATRCFG_OBJECT, "unreadable");
    kestrin.send(notice);
    EXPECT_TRUE(comes_to("5"));
    // read() asks by name and not by DBID, so after 104 is deleted its successor 105 can take its
    // place.
    put(kestrin, "6", 105);
    notice = cfg_message(MSGCFG_OBJECTDELETED);
    notice.set_int(IATRCFG_OBJECTTYPE, CFGApplication);
    notice.set_int(IATRCFG_DBID, 104);
    kestrin.send(notice);
    EXPECT_TRUE(comes_to("6"));
    EXPECT_EQ(heard, "123456") << "each change once";
}

TEST_F(OwnApplicationTest, ComesBackSoonToAKestrinThatHungUnlessItGoesOnSo) {
    ScriptedKestrin kestrin;
    put(kestrin, "1");
    const auto own = open(kestrin);
    auto* const settings = cfg_lib_manager::instance()->get_connection_manager();
    std::atomic<int> looks = 0;
    const auto hang = [&] {
        settings->set_request_timeout(50);
        kestrin.before_answers([&looks](const cfg_message& request) {
            // These two are answered, so that a connection still opens and the requests after it
            // hang.
            const bool registers =
                request.id() == MSGCFG_GETSERVERPROTOCOL || request.id() == MSGCFG_CLIENTREGISTER;
            // The request times out after 50 real milliseconds, but on the wrapped clock a minute
            // has gone by.
            if (!registers) looks++, time_ahead += 60'000;
            return registers;
        });
        cfg_message notice(MSGCFG_OBJECTDELETED);  // it looks what there is now
        notice.set_int(IATRCFG_OBJECTTYPE, CFGApplication);
        notice.set_int(IATRCFG_DBID, 104);
        kestrin.send(notice);
        EXPECT_TRUE(poll_until([&] { return !own->connection(); }));
    };
    const auto comes_back_with = [&](const std::string& version) {
        settings->set_request_timeout(60'000);
        put(kestrin, version);
        time_ahead += 100'000;
        return comes_to(version);
    };
    hang();
    // The first wait of 60 seconds counts as ten, so the pause is 1 + 9 * 10 = 91 seconds, and 100
    // are enough to reach the second look.
    time_ahead += 100'000;
    EXPECT_TRUE(poll_until([&] { return looks == 2; }));
    // The second wait counts in full, as one of 60 seconds came before it: the pause is 1 + 9 * 60
    // = 541 seconds. After 450 it isn't over; the 100 more in comes_back_with() end it.
    time_ahead += 450'000;
    ConnPoll(CONN_POLL_ALL, 5, nullptr);
    EXPECT_EQ(looks, 2);
    EXPECT_TRUE(comes_back_with("2"));
    // The answered read has set longest_wait_ back to 0, so this hang again costs 91 seconds and
    // not 541.
    hang();
    EXPECT_TRUE(comes_back_with("3"));
}

TEST_F(OwnApplicationTest, EndsInItsOwnFunction) {
    ScriptedKestrin kestrin;
    put(kestrin, "1");
    auto own = open(kestrin);
    // The reset destroys on_change_ during the call. read() calls a copy of it, which keeps `end`
    // alive until the function returns.
    own->on_change([&, end = std::string("which doesn't fit into the function itself")] {
        own.reset();
        heard = end;
    });
    change(kestrin, "2");
    EXPECT_TRUE(comes_to("which doesn't fit into the function itself"));
}

TEST_F(OwnApplicationTest, GoesOnWhenItsFunctionHasThrown) {
    ScriptedKestrin kestrin;
    put(kestrin, "1");
    const auto own = open(kestrin);
    own->on_change([&] {
        heard += own->get()->version;
        if (heard == "2") throw std::out_of_range("no such option");
    });
    change(kestrin, "2");
    EXPECT_THROW(comes_to("never"), std::out_of_range);
    // Version 2 was stored before the function ran, so the exception undoes nothing and only 3 is
    // still to be heard.
    change(kestrin, "3");
    EXPECT_TRUE(comes_to("23"));
}

TEST_F(OwnApplicationTest, TakesThePlaceOfAnother) {
    ScriptedKestrin kestrin, other;
    put(kestrin, "1");
    put(other, "2");
    auto own = open(kestrin);
    // The new one is made before the old one ends, so for a moment there are two. Events go to
    // `receiver`, the last one made, and the destructor of the first leaves that alone.
    own = open(other);
    change(other, "3");
    EXPECT_TRUE(comes_to("3"));
}

TEST_F(OwnApplicationTest, IsReadWhereNobodyTellsItsChanges) {
    ScriptedKestrin kestrin;
    put(kestrin, "1");
    kestrin.refusals[MSGCFG_REGISTEROBJECTTYPE] = CFGNoPermission;
    // connect() only prints the refusal and goes on, so the constructor still reads the object.
    EXPECT_TRUE(open(kestrin)->get());
}

TEST_F(OwnApplicationTest, WithoutTheKeyItSaysSo) {
    ScriptedKestrin kestrin;
    kestrin.refusals[MSGCFG_GETOBJECTINFO] = CFGObjectPackingError;
    EXPECT_FALSE(open(kestrin)->get());
    EXPECT_NE(logged_reason.find("VTRX_CFG_KEY"), std::string::npos) << logged_reason;
}

TEST_F(OwnApplicationTest, SpeaksUtf8WithAKestrinThatTakesNothingElse) {
    setenv("VTRX_TRANSLOCALCP", "de_DE.ISO-8859-1", 1);
    ScriptedKestrin kestrin;
    std::string login, object;
    kestrin.before_answers([&](const cfg_message& request) {
        if (request.id() == MSGCFG_CLIENTREGISTER) {
            login = request.get_string(SATRCFG_APPNAME);
            // Each registration is judged afresh: one in another encoding is refused, one in UTF-8
            // goes through.
            kestrin.refusals.clear();
            if (request.get_int(IATRCFG_CLIENTENCODING) != CFGUTF8Encoding)
                kestrin.refusals[MSGCFG_CLIENTREGISTER] = CFGUnsupportedEncoding;
        }
        if (request.id() == MSGCFG_GETOBJECTINFO)
            object = TKVListGetStringValue(request.get_list(BATRCFG_FILTER), "name");
        kestrin.objects[{CFGApplication, 104}] = application(104, "1");
        return true;
    });
    EXPECT_TRUE(open(kestrin, "B\xFCro")->get());
    // The Latin-1 byte FC becomes C3 BC in UTF-8.
    EXPECT_EQ(login, "B\xC3\xBCro");
    EXPECT_EQ(object, login);
}

TEST_F(OwnApplicationTest, GoesToTheOtherKestrinOfAPair) {
    auto first = std::make_unique<ScriptedKestrin>();
    ScriptedKestrin second;
    Owned<CfgApplication> backup = application(90, "");
    backup->serverInfo->hostDBID = 201;
    backup->serverInfo->port = StringCreate(second.port.c_str());
    Owned<CfgHost> host(ConfAllocObject(CFGHost, 0));
    host->DBID = 201;
    host->name = StringCreate("127.0.0.1");
    // Application 90 and its host 201 together give the address of `second`. connect() keeps it as
    // other_, and lose() swaps to it once `first` is gone.
    first->backup = 90;
    first->objects[{CFGApplication, 90}] = std::move(backup);
    first->objects[{CFGHost, 201}] = std::move(host);
    put(*first, "1");
    const auto own = open(*first);
    ASSERT_TRUE(own->get());
    EXPECT_STREQ(own->get()->version, "1");
    put(second, "2");
    first.reset();
    EXPECT_TRUE(comes_to("2"));
}

}  // namespace
