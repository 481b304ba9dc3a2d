// Starting an instance, finding the current one, and ending it.
#include <pthread.h>

#include <cstdlib>
#include <cstring>
#include <utility>

#include "connection/core/engine.h"
#include "connection/forks.h"
#include "connection/of_this_thread.h"
#include "foundation/text/names.h"

using namespace quorvane;

namespace {

thread_local ConnLib* thread_instance = nullptr;  // one reference each
std::atomic<ConnLib*> global_instance{nullptr};   // none

// The new instance is counted before the old one is let go, so binding a thread to the instance it
// already has can't take the count to zero. Each Entered lives until the end of its statement, so
// threads changes under the lock, and the second one deletes the old instance if this was its last
// thread after a cleanup.
void bind(ConnLib* lib) {
    if (lib) ++Entered(*lib)->threads;
    if (ConnLib* before = std::exchange(thread_instance, lib)) --Entered(*before)->threads;
}

struct ThreadEnd {
    ~ThreadEnd() { bind(nullptr); }
};

// The fork handler raises forks in the child: an instance whose polled_after is still 0 there
// differs from forks at 1, until the child polls it.
bool is_parents(const ConnLib* lib) {
    return lib && lib->polled_after != forks;
}

// Static objects, which end later, may still poll. Those of a child may not, unless it has polled that
// instance itself: they would take its parent's input.
struct ChildExit {
    // Only the pointers are cleared, without bind(), so the parent's instance is neither locked
    // nor deleted; a later ConnLibInstance() finds nothing.
    ~ChildExit() {
        if (is_parents(thread_instance)) thread_instance = nullptr;
        if (is_parents(global_instance)) global_instance = nullptr;
    }
};

const int told_of_forks = pthread_atfork(nullptr, nullptr, [] {
    ++forks;
    // The handler runs in the thread that forked, the only one the child has, and exit() ends this
    // object before static ones.
    thread_local const ChildExit exit;
});

// Until ConnCleanup, or the thread's end.
void join(ConnLib* lib) {
    of_this_thread<ThreadEnd>();
    bind(lib);
}

struct ProviderName {
    const char* name;
    int id;
};
constexpr ProviderName providers[] = {{"default", CONN_PROVIDER_DEFAULT},
                                      {"select", CONN_PROVIDER_SELECT},
                                      {"poll", CONN_PROVIDER_POLL},
                                      {"queue", 3},
                                      {"asyncselect", 4},
                                      {"pollset", 6},
                                      {"epoll", CONN_PROVIDER_EPOLL}};

}  // namespace

int conn_global_exit = 0;
int conn_threaded_fast_poll_enabled = 0;

Entered::Entered(ConnLib& lib) : lib_(lib) {
    lib_.lock.lock();
    ++lib_.entered;
    ++by_this_thread;
}

Entered::~Entered() {
    --by_this_thread;
    // Decided under the lock but acted on after its release, because the lock is a member of the
    // instance. With another Entered further up the stack, entered falls from 2 to 1 here and the
    // deletion is left to that one.
    const bool last = --lib_.entered == 0 && lib_.threads == 0 && lib_.cleaned_up();
    lib_.lock.unlock();
    if (last) delete &lib_;
}

ConnLib* quorvane::ConnLibInstance() {
    return thread_instance ? thread_instance : global_instance.load();
}

bool quorvane::ConnThreadHasInstance() {
    return thread_instance != nullptr;
}

void quorvane::ConnBindNetworkThread(ConnLib* lib) {
    // Not counted in threads: the network thread would otherwise keep the instance from being
    // deleted for as long as it runs.
    thread_instance = lib;
}

void quorvane::ConnSetGlobalInstance() {
    if (ConnLib* lib = ConnLibInstance()) global_instance = lib;
}
void quorvane::ConnClrGlobalInstance() {
    global_instance = nullptr;
}

int ConnGetInstance(CONN_INSTANCE** out) {
    ConnLib* lib = ConnLibInstance();
    if (!lib) return CONN_ERROR_INIT;
    if (out) *out = reinterpret_cast<CONN_INSTANCE*>(lib);
    return CONN_SUCCESS;
}

const char* ConnGetOption(const CONN_CREATE* info, const char* name, const char* dflt) {
    const auto* arguments = info ? static_cast<const _CONN_ARGS*>(info->proto_params) : nullptr;
    return arguments ? conn_cfg_get_arg_option(arguments->argc, arguments->argv, name, dflt) : dflt;
}

int ConnProviderByName(const char* name) {
    for (const ProviderName& each : providers)
        if (name && same_name(name, each.name)) return each.id;
    return CONN_PROVIDER_DEFAULT;
}

int quorvane::ConnGetProvider(const CONN_CREATE* info) {
    constexpr int deprecated_default = 5;
    // The option goes before the environment. Names must match exactly, and "default" or an
    // unknown one gives an error line and leaves the choice to protoid.
    if (const char* name = ConnGetOption(info, "-conn-provider", getenv("VTRX_CONN_PROVIDER"))) {
        for (const ProviderName& each : providers)
            if (each.id != CONN_PROVIDER_DEFAULT && strcmp(name, each.name) == 0) return each.id;
        conn_error_line(
            "Incorrect value '%s' for option -conn-provider / environment value VTRX_CONN_PROVIDER\n", name);
    }
    return info && info->protoid != deprecated_default ? info->protoid : int{CONN_PROVIDER_DEFAULT};
}

int ConnStartupEx(const CONN_CREATE* info, CONN_EVENT_PROC, CONN_INSTANCE** result) {
    if (thread_instance) {
        conn_error_line("ConnStartup: instance already initialized\n");
        return CONN_ERROR_INIT;
    }
    constexpr int thread_queue = 3;  // a mode that was never supported
    // The low five bits are the mode: flags 0x21 gives mode 1. Without info the mode is
    // single-threaded, so info isn't null in the branch for joining.
    const int mode = info ? info->flags & 0x1F : int{CONN_SINGLE_THREADED};
    if (mode > CONN_NETWORK_THREAD) return CONN_ERROR_MEMORY;
    if (mode == CONN_JOIN || mode == thread_queue) {
        auto* base = static_cast<ConnLib*>(info->init_ex);
        if (!base) return conn_null_argument("base");
        if (!base->lock.multi_threaded()) {
            conn_error_line("ConnStartup: Invalid thread model '%d' of base instance\n", 1);
            return CONN_ERROR_INIT;
        }
        if (mode == thread_queue)
            return conn_traced("ConnCreateThreadQueue(lib,provider)", CONN_ERROR_INTERNAL);
        join(base);
        return CONN_SUCCESS;
    }
    auto lib = std::make_unique<ConnLib>(mode != CONN_SINGLE_THREADED, mode == CONN_NETWORK_THREAD);
    // Results below CONN_ERROR_INIT count as success. On failure lib is destroyed here, and the
    // thread stays without an instance because join() comes after.
    if (const int started = lib->Init(info); started >= CONN_ERROR_INIT)
        return conn_traced("lib->Init(info)", started);
    join(lib.release());
    if (result) ConnGetInstance(result);
    return CONN_SUCCESS;
}

int ConnStartup(int provider, int mode, CONN_INSTANCE* base) {
    CONN_CREATE info{};
    info.protoid = provider;
    info.flags = mode;
    info.init_ex = base;
    return ConnStartupEx(&info, nullptr, nullptr);
}

int ConnCleanup(const void*) {
    ConnLib* lib = ConnLibInstance();
    if (!lib) return conn_traced("ConnLibInstance().Cleanup()", CONN_ERROR_INIT);
    {
        const Entered entered(*lib);
        entered->Cleanup();
        // Clears the global pointer only if it is this instance; a failed exchange overwrites lib,
        // which isn't read again.
        global_instance.compare_exchange_strong(lib, nullptr);
    }
    // Gives up this thread's reference. Others that joined keep the cleaned-up instance in memory
    // until they unbind too.
    bind(nullptr);
    return CONN_SUCCESS;
}

int ConnShutDown() {
    ConnLib* lib = ConnLibInstance();
    return lib ? lib->ShutDown() : conn_traced("ConnLibInstance().ShutDown()", CONN_ERROR_INIT);
}

void ConnDLLCleanup() {
    conn_global_exit = 1;
}
