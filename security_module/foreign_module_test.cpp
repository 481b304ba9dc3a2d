// What the library may ask of any module.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include "connection/security/module_loader.h"
#include "connection/testing/application.h"
#include "foundation/lists/xkvlist.h"

namespace {

// Puts another module in the place of the usual one, to see that the library keeps to the
// interface alone.
class AForeignModule : public EveryMode {
protected:
    // It has the name of the one that is tried first.
    void SetUp() override {
        // Whatever module an earlier test has loaded must go first, or it would be used again.
        ISChannel_Close();
        ASSERT_TRUE(file_) << dlerror();
        EveryMode::SetUp();
    }
    void TearDown() override {
        EveryMode::TearDown();
        ISChannel_Close();
        dlclose(file_);
        XKVListFree(properties);
    }

private:
    // Opened as the fixture is constructed, so SetUp can check the result.
    void* const file_ = dlopen(FOREIGN_MODULE, RTLD_NOW);
};

// The first byte, '?', is the peer's handshake. When 'one' is complete, the callback itself waits
// for 'two'. The module fails if it's entered again meanwhile, so 'onetwo' shows that it wasn't.
TEST_P(AForeignModule, IsNotCalledWhileItIsAtWork) {
    properties = XKVListCreate();
    conn_cfg_parse_properties("tls=1", XKVListCreateList(properties, "transport"));
    const auto hear = [&](size_t size) {
        for (Patience patience(30'000); heard[accepted].input.size() < size && !patience.is_over();)
            ConnPollConnection(accepted, CONN_POLL_CONNECTION, 100, nullptr);
    };
    std::unique_ptr<Peer> peer;
    react = [&](CONN_EVENT& event) {
        if (event.event == CONN_EVENT_ACCEPTED) hear(3);
        if (event.event != CONN_EVENT_INPUT || heard[accepted].input != "one") return;
        peer->write("two");
        hear(6);
    };
    peer = Peer::connected(serve());
    peer->write("?one");
    EXPECT_TRUE(poll_until([&] { return heard[accepted].input == "onetwo"; }));
}

INSTANTIATE_TEST_SUITE_P(Modes, AForeignModule, every_mode, mode_name);

}  // namespace
