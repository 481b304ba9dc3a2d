#include "database/thread.h"

#include <cstdlib>
#include <cstring>

#include "connection/thrown.h"
#include "foundation/threads/process_end.h"
#include "peers/agent_client.h"

using namespace quorvane;

namespace {

// For an application without one. It outlives the poll in which a callback stops the thread, and serves on
// when the callback starts it again.
std::shared_ptr<Loop> own_loop() {
    static std::weak_ptr<Loop> last;
    std::shared_ptr<Loop> loop = last.lock();
    if (!loop && !Loop::current()) last = loop = std::make_shared<Loop>();
    return loop;
}

struct ServingThread {
    const std::shared_ptr<Loop> loop = own_loop();
    DatabaseServer server;
    std::unique_ptr<SignsOfLife> signs_of_life;

    explicit ServingThread(TLogServerHandle log) : server(*Loop::current(), log) {}
};
ServingThread* serving = nullptr;

void poll(int milliseconds) {
    const std::shared_ptr<Loop> polled = serving ? serving->loop : nullptr;
    Loop::current()->poll(milliseconds);
}

class SessionLink : public ServerLink {
    using Clock = std::chrono::steady_clock;

public:
    explicit SessionLink(std::shared_ptr<Session> session) : session_(std::move(session)) {}
    ~SessionLink() override { session_->close(); }

    int number() const override { return session_->id(); }
    bool send(const void* data, size_t size) override {
        sent_ = Clock::now();
        return session_->ask(data, size);
    }
    // Who asks in a callback, as at each message that comes, isn't called again meanwhile. If it takes long,
    // the others have to go on, or somebody takes the application for dead.
    bool wait(int milliseconds) override {
        const bool may_hold_up =
            Loop::current()->is_polling() && Clock::now() - sent_ < std::chrono::seconds(5);
        keep_exceptions([&] {
            if (!may_hold_up || !session_->serve_first_worker(milliseconds)) poll(milliseconds);
        });
        return true;  // a lost session says so in a reply
    }
    bool is_asked_to_open() const override { return session_->is_asked_to_open(); }
    void lose() {
        const auto session = session_;  // an event may close the handle
        session->lose();
        session->tell_now();
    }

private:
    const std::shared_ptr<Session> session_;
    Clock::time_point sent_;
};

}  // namespace

int DBLibThreadPollMode = -1;

DatabaseServer* quorvane::own_server() {
    return serving ? &serving->server : nullptr;
}

void quorvane::link_to_session(const HandleOwner& handle, int workers) {
    const std::weak_ptr<Handle> owner = handle;
    handle->link = std::make_unique<SessionLink>(
        std::make_shared<Session>(serving->server, handle->access, workers, [owner](const Packet& reply) {
            if (const HandleOwner still = owner.lock()) receive(still, reply);
        }));
}

int DInitTarnwickThread(TLogServerHandle log, const TKVList* options) {
    if (serving)
        return fail(database_error::DBLInvalidParam, "The thread that serves database workers is there");
    serving = new ServingThread(log);
    serving->server.options.load(options);
    const TKVList* section = TKVListGetListValueU(options, "TarnwickThread");
    const auto option = [section](const char* name, const char* otherwise) {
        const char* value = TKVListGetStringValueU(section, name);
        return value ? value : otherwise;
    };
    if (!std::strcmp(option("hangup_enabled", ""), "true")) {
        const _ThreadRegistrationParams_T thread{
            option("hangup_id", "TarnwickThread"),
            std::strtoul(option("hangup_thread_class", "1"), nullptr, 10), 0};
        serving->signs_of_life = std::make_unique<SignsOfLife>(serving->server.loop, thread);
    }
    if (DBLibThreadPollMode < 0) DBLibThreadPollMode = option("polldbthread", nullptr) ? 1 : 0;
    return 1;
}

// What was asked before a handle's close. A worker that takes too long for it is stopped by its own deadline.
// There is no instance after ConnCleanup, nor in a forked child that ends.
static void finish_closed_handles() {
    while (serving && ConnGetInstance(nullptr) == CONN_SUCCESS && Loop::current() &&
           serving->server.is_finishing() && std::chrono::steady_clock::now() < end_deadline())
        keep_exceptions([] { poll(100); });
}

void DStopTarnwickThread(int abandon) {
    if (!abandon) finish_closed_handles();
    const std::unique_ptr<ServingThread> stopping(std::exchange(serving, nullptr));  // for no new handles
    if (!stopping) return;
    DBLibThreadPollMode = -1;
    for (const HandleOwner& handle : open_handles()) {
        auto* link = dynamic_cast<SessionLink*>(handle->link.get());
        if (!link) continue;
        handle->rows.clear();  // whose callback stops the thread gets no more of them
        if (!abandon) link->lose();
        handle->link.reset();  // what it is asked now fails, until it is closed
    }
    end_delay(abandon != 0);
}

static int load_options(const TKVList* options, bool is_default) {
    if (!serving) return -1;
    serving->server.options.load(options, is_default);
    return 1;
}

int DUpdateThreadOptions(const TKVList* options) {
    return load_options(options, false);
}

int DResetThreadOptions(const TKVList* options) {
    return load_options(options, true);
}

int DSetThreadOption(const char* section, const char* key, const char* value) {
    if (!serving || !key || !value) return -1;
    const std::string path = section ? std::string(section) + '/' + key : key;
    return serving->server.options.set(path, value) ? 1 : -1;
}

int DPollTarnwickThread(int /*reserved*/) {
    if (!serving) return -1;
    poll(0);
    return 0;
}
