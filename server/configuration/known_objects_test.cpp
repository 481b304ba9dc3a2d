/*
 * Checks that KnownObjects ends up with the objects as the scripted Kestrin holds them, however
 * change notices and answers are interleaved. The fixture opens a client connection to
 * ScriptedKestrin on the local machine, and what arrives there goes through the static `listener`
 * into take(). A hook that runs before the answers edits the server's objects and sends notices,
 * which sets their order. The tests then poll look-ups, which return what is known so far, until
 * that matches.
 */
#include "server/configuration/known_objects.h"

#include <gmock/gmock.h>

#include <random>
#include <set>

#include "configuration/scripted_kestrin.h"
#include "connection/testing/polling.h"
#include "foundation/lists/xkvlist.h"

namespace {

Item host(int dbid, const char* name, int number = 0) {
    auto* made = static_cast<CfgHost*>(ConfAllocObject(CFGHost, 0));
    made->DBID = dbid;
    made->name = StringCreate(name);
    made->ODWDBID = number;
    return own(*type_of<CfgHost>.record, made);
}

Item application(const char* version) {
    auto* made = static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0));
    made->DBID = 7;
    made->version = StringCreate(version);
    return own(*type_of<CfgApplication>.record, made);
}

class KnownObjectsTest : public testing::Test {
protected:
    ~KnownObjectsTest() override { ConfCleanup(); }

    // The dispatch function captures nothing, so it finds the object under test through
    // `listener`, which has to be set before events are dispatched.
    void follow() {
        const XKVListOwner parameters(XKVListCreate());
        XKVListAddString(parameters.get(), "host", "127.0.0.1");
        XKVListAddString(parameters.get(), "port", kestrin.port.c_str());
        unsigned long error = 0;
        const int handle = ConfOpenServerX(0, parameters.get(), &error);
        ASSERT_GT(handle, 0) << error;
        listener = &objects;
        ConfSetDispatchFunction(handle, [](_CfgEvent* event) { listener->take(*event); });
        conn_set_input_handler(handle, ConfDispatch);
        objects.follow(handle, false);
    }
    // The notice holds what turns `before` into `after`, not the whole object. Numbers rise by one
    // with each notice, and the first is 11.
    cfg_message change(int type, const Item& before, const Item& after) {
        void* delta = nullptr;
        ConfDiffObject(type, before.get(), after.get(), &delta);
        const Item owner = own(*find_record(Family::delta, type), delta);
        return kestrin.change(type, ++last_event, delta);
    }

    static inline KnownObjects* listener;
    const Loop loop;
    int last_event = 10;
    KnownObjects objects{[] {}};
    ScriptedKestrin kestrin;
};

// A Kestrin of several threads may tell a change before the answer that doesn't contain it.
TEST_F(KnownObjectsTest, FollowAChangeThatOvertakesAnAnswer) {
    kestrin.objects[{CFGHost, 7}] = host(7, "old");
    kestrin.objects[{CFGApplication, 7}] = application("old");
    std::set<int> changed;
    kestrin.before_answers([&](const cfg_message& request) {
        if (request.id() != MSGCFG_GETOBJECTINFO) return true;
        const int type = request.get_int(IATRCFG_OBJECTTYPE);
        Item& item = kestrin.objects[{type, 7}];
        Item after = type == CFGHost ? host(7, "new") : application("new");
        // The first question for a type sends the notice and leaves the item old, so the answer
        // behind it is out of date. A second question finds "new". Either applying the notice to
        // the late answer or asking again can satisfy the test.
        if (changed.insert(type).second)
            kestrin.send(change(type, item, after));
        else
            item = std::move(after);
        return true;
    });
    follow();
    EXPECT_TRUE(poll_until([&] {
        const SharedHost known = objects.host(7);
        return known && std::string(known->name) == "new";
    }));
    EXPECT_TRUE(poll_until([&] {
        const SharedApplication known = objects.application("our own, whose DBID isn't known", 42);
        return known && std::string(known->version) == "new";
    }));
}

// Or after one that does. Here each host changes around the first question for it.
TEST_F(KnownObjectsTest, EndAsKestrinHasThemWhateverComesFirst) {
    constexpr int last = 200;
    for (int dbid = 1; dbid <= last; dbid++) kestrin.objects[{CFGHost, dbid}] = host(dbid, "old");
    std::vector<cfg_message> late;              // notices of what was answered already
    std::map<std::pair<int, int>, Item> early;  // hosts as notices told them, to be answered from now on
    std::minstd_rand random;
    int newest = 0;
    const auto tell_late = [&] {
        for (const cfg_message& notice : std::exchange(late, {})) kestrin.send(notice);
    };
    kestrin.before_answers([&](const cfg_message& request) {
        if (request.id() != MSGCFG_GETOBJECTINFO) return true;
        // Leftovers of the previous question come first: early hosts become the server's state,
        // and held notices go out behind the answer that contained them.
        for (auto& [key, item] : std::exchange(early, {})) kestrin.objects[key] = std::move(item);
        tell_late();
        const int dbid = TKVListGetIntValue(request.get_list(BATRCFG_FILTER), "dbid");
        // A repeated question makes no further change, so the hosts settle. The last host stays as
        // it is: its question only flushes what is left over.
        if (dbid <= newest || dbid == last) return true;
        newest = dbid;
        Item& item = kestrin.objects[{CFGHost, dbid}];
        const auto change_it = [&] {
            Item after = host(dbid, std::to_string(last_event).c_str(), random() % 3);
            late.push_back(change(CFGHost, item, after));
            return after;
        };
        // Take two changes here and a third below: the answer holds the first two, and all three
        // notices precede it. Without the third, both notices wait for the next question and so
        // follow the answer.
        for (unsigned changes = random() % 3; changes > 0; changes--) item = change_it();
        if (random() % 2) {
            early[{CFGHost, dbid}] = change_it();
            tell_late();
        }
        return true;
    });
    follow();
    for (int dbid = 1; dbid <= last; dbid++) objects.host(dbid);
    EXPECT_TRUE(poll_until([&] { return objects.host(last) != nullptr; }));
    kestrin.before_answers();
    std::vector<int> different;
    // The result of polling isn't checked itself: `different` keeps the DBIDs of the final try, so
    // a failure names the hosts that are wrong.
    poll_until([&] {
        different.clear();
        for (int dbid = 1; dbid < last; dbid++) {
            const auto* told = static_cast<const CfgHost*>(kestrin.objects.at({CFGHost, dbid}).get());
            const SharedHost known = objects.host(dbid);
            if (!known || std::string(known->name) != told->name || known->ODWDBID != told->ODWDBID)
                different.push_back(dbid);
        }
        return different.empty();
    });
    EXPECT_THAT(different, testing::IsEmpty());
}

}  // namespace
