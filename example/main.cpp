// An application of the platform: it reads an option and hears of changes, logs an event of its own, and
// tells of each message that the hub forwards, until it is told to end.
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "configuration/cfgoper.h"
#include "connection/connlib.h"
#include "foundation/containers/support_list.h"
#include "foundation/files/command_line.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/threads/process_end.h"
#include "logging/log_server.h"
#include "peers/hub_client.h"
#include "peers/startup.h"

CGLogServer own_log;
constexpr char events[] = "\nLMS|Example|1.0\n20100|4|EX_20100|Subscribes at the hub on port %d\n";
volatile std::sig_atomic_t is_running = 1;
unsigned long own_dbid = 0;

void on_change(_CfgEvent* event) {
    if (event->cfgEventType != CFGObjectInfoChanged) return;
    const auto* change = static_cast<CfgDeltaApplication*>(event->cfgObject);
    if (change->deltaApplication->DBID != own_dbid) return;
    own_log.reconfigure(change);
    own_log.printf("Options have changed\n");
}

struct Subscriber : TQVBaseConsumer {
    QVServerPair* hub = nullptr;
    void OnMessage(_TQVMessage* form) override {
        own_log.printf("A message of type %d has come\n", form->msgType);
        if (form->msgType != QVMSG_REGISTERED) return;
        const QVMessageOwner subscription(qvAllocMessage());  // again after each loss of the hub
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

int g_run_app(int argc, char** argv, _TGStartupInfo* start) {
    if (start->ParseResult != CMDLPR_START) print_usage("example");
    ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);

    const XKVListOwner kestrin(XKVListCreate());
    conn_cfg_configure_client(argc, argv, kestrin.get());
    XKVList* login = XKVListCreateList(kestrin.get(), "kestrin");
    XKVListAddString(login, "app-name", start->szKestrinAppName);
    XKVListAddInt(login, "app-type", 1);  // as the application's object says
    const KVListOwner filter(TKVListCreate());
    TKVListAddString(filter.get(), "name", start->szKestrinAppName);
    LIST found{};
    unsigned long error = 0;
    const int connection = ConfOpenServerX(0, kestrin.get(), &error);
    ConfGetObjectInfo(connection, CFGApplication, filter.get(), &error, &found);
    if (!found.pNodeHead) {
        std::fprintf(stderr, "%s is unknown, or Kestrin can't be reached\n", start->szKestrinAppName);
        return 1;
    }
    const auto* application = static_cast<CfgApplication*>(found.pNodeHead->pObject);
    own_dbid = application->DBID;
    ConfSetDispatchFunction(connection, on_change);
    conn_set_input_handler(connection, ConfDispatch);
    ConfRegisterObjectType(connection, CFGApplication, 0, &error);

    const char* option = TKVListGetStringValueU(TKVListGetListValueU(application->options, "hub"), "port");
    const int port = option ? std::atoi(option) : 4100;
    const KVListOwner hubs(logCreateClusterEx("localhost", port, 1, "hub", nullptr, 0, 0, nullptr));

    own_log.open(application, hubs.get(), "Example.lms", nullptr, nullptr, events);
    own_log.configure(application, hubs.get());
    const std::string data = attribute("started by", "hand");
    own_log.message_data(20100, int(data.size()), data.data(), LOG_DATA_FMT_ATTRIBUTES, port);
    {
        Subscriber subscriber;
        QVServerPair hub(hubs.get(), &subscriber);
        subscriber.hub = &hub;
        while (is_running) ConnPoll(CONN_POLL_ALL, 100, nullptr);
    }
    own_log.disconnect();
    ConfFreeObjectList(CFGApplication, &found);
    ListRemoveAllNodes(&found);
    ConfCleanup();
    return ConnCleanup(nullptr);
}

void g_shutdown_app() {
    quorvane::begin_process_end();
    is_running = 0;
}
void g_print_version() {
    print_version("1.0", "");
}

extern "C" int logMessageL(int id, ...) {  // the events of the libraries
    va_list arguments;
    va_start(arguments, id);
    own_log.messageV(id, arguments);
    va_end(arguments);
    return 0;
}

int main(int argc, char** argv) {
    std::signal(SIGTERM, [](int) { g_shutdown(); });
    return g_startup(10000, 20000, argc, argv);
}
