#include "server/configuration/known_objects.h"

#include <gmock/gmock.h>

#include "configuration/scripted_kestrin.h"
#include "connection/testing/polling.h"
#include "foundation/lists/xkvlist.h"

namespace {

Item host(const char* name) {
    auto* made = static_cast<CfgHost*>(ConfAllocObject(CFGHost, 0));
    made->DBID = 7;
    made->name = StringCreate(name);
    return own(*type_of<CfgHost>.record, made);
}

KnownObjects* listener;

// A Kestrin of several threads may tell a change before the answer that doesn't contain it.
TEST(KnownObjects, FollowAChangeThatOvertakesAnAnswer) {
    const Loop loop;
    ScriptedKestrin kestrin;
    kestrin.objects[{CFGHost, 7}] = host("old");
    bool has_changed = false;
    kestrin.before_answers([&](const cfg_message& request) {
        if (request.id() != MSGCFG_GETOBJECTINFO) return true;
        if (has_changed) {
            kestrin.objects[{CFGHost, 7}] = host("new");
            return true;
        }
        void* delta = nullptr;
        ConfDiffObject(CFGHost, host("old").get(), host("new").get(), &delta);
        kestrin.send(kestrin.change(CFGHost, 11, delta));
        ConfFreeObject(CFGHost, delta, 1);
        return has_changed = true;
    });

    const XKVListOwner parameters(XKVListCreate());
    XKVListAddString(parameters.get(), "host", "127.0.0.1");
    XKVListAddString(parameters.get(), "port", kestrin.port.c_str());
    unsigned long error = 0;
    const int handle = ConfOpenServerX(0, parameters.get(), &error);
    ASSERT_GT(handle, 0) << error;
    KnownObjects objects([] {});
    listener = &objects;
    ConfSetDispatchFunction(handle, [](_CfgEvent* event) { listener->take(*event); });
    conn_set_input_handler(handle, ConfDispatch);
    objects.follow(handle, false);
    EXPECT_TRUE(poll_until([&] {
        const SharedHost known = objects.host(7);
        return known && std::string(known->name) == "new";
    }));
    ConfCleanup();
}

}  // namespace
