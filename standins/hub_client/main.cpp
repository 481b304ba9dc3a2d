// A small client of the hub, to see it work: watches what arrives, sends log events, or floods the hub with
// them.
#include <unistd.h>

#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <sstream>
#include <string>

#include "connection/connlib.h"
#include "connection/properties.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/timestr.h"
#include "foundation/threads/process_end.h"
#include "logging/catalogue.h"
#include "logging/log_lines.h"
#include "peers/hub_client.h"
#include "peers/startup.h"

using quorvane::append_log_lines;
using quorvane::end_at_signal;
using quorvane::LogCatalogue;

namespace {

constexpr char help[] =
    "hub_client HOST:PORT[,HOST:PORT] COMMAND      the second hub is the first one's backup\n\n"
    "  watch [TYPE]   shows the messages that arrive, of one type or all\n"
    "  send TEXT      sends a log event\n"
    "  flood COUNT    sends so many of them, as fast as the hub takes them\n\n"
    "Behind them stand the transport parameters of the connection, if it has any:\n\n"
    "  -transport-tls 1 -transport-trusted-ca ca.pem -transport-tls-target-name-check host\n";

constexpr int patience = 5000;  // milliseconds

void show(const _TQVMessage& form) {
    std::string text;
    TLogMessage record;
    if (form.msgType == QVMSG_LOG_RECORD &&
        logUnPackLogMessage(&record, form.pvData, static_cast<size_t>(form.lDataLength)) == 0) {
        quorvane::TLogOptions options;
        options.full_format = true;
        append_log_lines(text, record, options);
        logNetFreeMessageData(&record);
    } else {
        text = "message of type " + std::to_string(form.msgType) + " from " + std::to_string(form.msgOrigin) +
               ", " + std::to_string(form.lDataLength) + " bytes of data\n";
    }
    std::fputs(text.c_str(), stdout);
}

struct Consumer : TQVBaseConsumer {
    int confirmations = 0;
    void OnMessage(_TQVMessage* form) override {
        if (form->msgType == QVMSG_REGISTERED) confirmations++;
        if (form->msgType > 300) show(*form);  // the others are between clients and hub
    }
};

template <class F>
bool poll_until(F done, int interval = 50) {
    for (const int64_t end = g_clock64() + patience; !done();)
        if (g_clock64() > end || ConnPoll(CONN_POLL_ALL, interval, nullptr) >= CONN_ERROR_INIT) return false;
    return true;
}

void tell(QVServerPair& hub, int type, int about = 0) {
    const QVMessageOwner form(qvAllocMessage());
    form->msgType = type;
    form->mtSubscrType = about;
    hub.send(form.get());
}

int watch(QVServerPair& hub, int type) {
    for (bool subscribed = false; ConnPoll(CONN_POLL_ALL, 1000, nullptr) < CONN_ERROR_INIT;) {
        if (hub.is_registered() && !subscribed)
            tell(hub, type ? QVMSG_SUBSCRIBE_TYPE : QVMSG_SUBSCRIBE_ALL, type);
        subscribed = hub.is_registered();
    }
    return 1;
}

bool send_event(QVServerPair& hub, const std::string& text) {
    const timeval now = usectime();
    TLogMessage record{};
    record.timeGenerated = now.tv_sec;
    record.usec = static_cast<int>(now.tv_usec);
    record.priority = LOG_MSG_ERROR;
    log_copy_text(record.appname, "hub_client");
    gethostname(record.hostname, sizeof record.hostname - 1);
    log_copy_text(record.text, text);
    const QVMessageOwner form(qvAllocMessage());
    form->msgType = QVMSG_LOG_RECORD;
    form->pvData = log_pack_on_heap(record, &form->lDataLength);
    return hub.send(form.get()) == 0;
}

// The hub confirms another registration once it has dealt with all that came before.
bool send_events(QVServerPair& hub, const Consumer& consumer, int count, const std::string& text) {
    constexpr size_t most_unsent = 1 << 20;
    for (int i = 1; i <= count; i++) {
        if (!send_event(hub, count > 1 ? text + ' ' + std::to_string(i) : text)) return false;
        // No event tells that it has left.
        if (hub.unsent() > most_unsent && !poll_until([&] { return hub.unsent() == 0; }, 1)) return false;
    }
    const int before = consumer.confirmations;
    tell(hub, QVMSG_REGISTER);
    const auto confirmed = [&] { return consumer.confirmations > before; };
    // Another hub's confirmation, after this one is lost, says nothing about the events.
    return poll_until([&] { return confirmed() || !hub.is_registered(); }) && confirmed();
}

// HOST:PORT[,HOST:PORT]
KVListOwner hubs_in(const std::string& text) {
    std::string hosts[2];
    int ports[2] = {};
    std::istringstream in(text);
    for (int i = 0; i < 2 && std::getline(in, hosts[i], ','); i++) {
        const size_t colon = hosts[i].rfind(':');
        if (colon == std::string::npos) return nullptr;
        ports[i] = std::atoi(hosts[i].c_str() + colon + 1);
        hosts[i].resize(colon);
    }
    if (hosts[0].empty()) return nullptr;
    return KVListOwner(logCreateClusterEx(hosts[0].c_str(), ports[0], 1, "first",
                                          hosts[1].empty() ? nullptr : hosts[1].c_str(), ports[1], 2,
                                          "second"));
}

int run(const KVListOwner& hubs, const std::string& command, const std::string& argument) {
    Consumer consumer;
    QVServerPair hub(hubs.get(), &consumer, 500);
    if (command == "watch") return watch(hub, std::atoi(argument.c_str()));
    if (!poll_until([&] { return hub.is_registered(); })) return 1;
    const int count = command == "flood" ? std::atoi(argument.c_str()) : 1;
    const int64_t start = g_clock64();
    if (!send_events(hub, consumer, count, command == "flood" ? "Event" : argument)) {
        std::fputs("The hub has not taken all\n", stderr);
        return 1;
    }
    std::printf("Sent: %d in %d ms\n", count, static_cast<int>(g_clock64() - start));
    return 0;
}

}  // namespace

// How the connection goes.
extern "C" int logMessageL(int id, ...) {
    char line[1000];
    va_list args;
    va_start(args, id);
    const int length = vsnprintf(line, sizeof line, LogCatalogue::built_in().find(id)->format.c_str(), args);
    va_end(args);
    std::fprintf(stderr, "%s\n", line);
    return length;
}

int main(int argc, char** argv) {
    const std::string command = argc > 2 ? argv[2] : "", argument = argc > 3 ? argv[3] : "";
    const KVListOwner hubs = hubs_in(argc > 1 ? argv[1] : "");
    const bool sends = (command == "send" || command == "flood") && !argument.empty();
    if (!hubs || (command != "watch" && !sends)) {
        std::fputs(help, stderr);
        return 2;
    }
    const XKVListOwner properties(XKVListCreate());
    conn_cfg_configure_properties(argc, argv, properties.get());
    for (const char* each : {"primary", "backup"})
        add_transport(TKVListGetListValue(hubs.get(), each), properties.get());
    for (const int signal : {SIGINT, SIGTERM}) end_at_signal(signal);
    setvbuf(stdout, nullptr, _IOLBF, 0);
    comlib_set_print_func(nullptr, [](void*, int event, const char* format, va_list values) {
        return event ? std::vfprintf(stderr, format, values) : 0;  // no traces
    });
    ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
    const int result = run(hubs, command, argument);
    ConnCleanup(nullptr);
    return result;
}
