// An application of the platform: it reads an option and hears of changes, logs an event of its own, and
// tells of each message that the hub forwards, until it is told to end.
#include <atomic>
#include <csignal>
#include <cstdio>
#include <string>
#include <utility>

#include "connection/loop.h"
#include "foundation/files/command_line.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/process_end.h"
#include "logging/catalogue.h"
#include "logging/log_server.h"
#include "peers/hub_client.h"
#include "peers/own_application.h"
#include "peers/startup.h"

CGLogServer own_log;
std::atomic<bool> is_log_open = false;
constexpr char events[] = "\nLMS|Example|1.0\n20100|4|EX_20100|Example has started: %s\n";
volatile std::sig_atomic_t is_running = 1;

struct Subscriber : TQVBaseConsumer {
    QVServerPair* hub = nullptr;
    bool has_subscribed = false;
    void OnLoss(size_t) override { has_subscribed = false; }
    void OnMessage(_TQVMessage* form) override {
        own_log.printf("A message of type %d has come\n", form->msgType);
        if (form->msgType != QVMSG_REGISTERED || std::exchange(has_subscribed, true)) return;
        const QVMessageOwner subscription(qvAllocMessage());
        subscription->msgType = QVMSG_SUBSCRIBE_ALL;
        hub->send(subscription.get());
    }
};

// One attribute, as logging/log_record.h describes them.
std::string attribute(const std::string& name, const std::string& value) {
    const auto number = [](size_t n) { return std::string{char(n >> 8), char(n)}; };
    const std::string packed = '\0' + number(name.size()) + name + number(value.size()) + value;
    return number(packed.size() + 4) + number(1) + packed;
}

int g_run_app(int, char**, _TGStartupInfo* start) {
    if (start->ParseResult != CMDLPR_START) print_usage("example");
    quorvane::Loop loop;                      // serves all that is made below, on this thread
    quorvane::OwnApplication own(*start, 1);  // `type` of the object
    if (!own.get()) return 1;                 // an event has told why
    const KVListOwner hubs = own.hubs();      // it goes on without any
    const char* greeting =
        TKVListGetStringValueU(TKVListGetListValueU(own.get()->options, "example"), "greeting");

    own_log.open(own.get(), hubs.get(), "Example.lms", nullptr, nullptr, events);
    is_log_open = true;
    own_log.configure(own.get(), hubs.get());
    own.on_change([&] {
        own_log.configure(own.get(), hubs.get());
        own_log.printf("Options have changed\n");
    });
    const std::string data = attribute("started by", "hand");
    own_log.message_data(20100, int(data.size()), data.data(), LOG_DATA_FMT_ATTRIBUTES,
                         greeting ? greeting : "hello");
    {
        Subscriber subscriber;
        QVServerPair hub(hubs.get(), &subscriber);
        subscriber.hub = &hub;
        while (is_running) loop.poll(100);
    }
    is_log_open = false;
    own_log.disconnect();
    return 0;
}

void g_shutdown_app() {
    quorvane::begin_process_end();
    is_running = 0;
}
void g_print_version() {
    print_version("1.0", "");
}

// The events of the libraries, on standard error while the log isn't open: standard output may be a report.
int log_event(int id, va_list arguments) {
    if (is_log_open) return int(own_log.messageV(id, arguments));
    const auto* event = quorvane::LogCatalogue::built_in().find(id);
    return event ? std::vfprintf(stderr, (event->format + '\n').c_str(), arguments) : 0;
}
extern "C" int logMessageL(int id, ...) {
    va_list arguments;
    va_start(arguments, id);
    log_event(id, arguments);
    va_end(arguments);
    return 0;
}

int main(int argc, char** argv) {
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, [](int) { g_shutdown(); });
    // What the libraries print: their events belong into the log, and the rest is for those who mend them.
    comlib_set_print_func(nullptr, [](void*, int event, const char* format, va_list arguments) {
        return logFormatFits(event, format) ? log_event(event, arguments) : 0;
    });
    return g_startup(10000, 20000, argc, argv);
}
