#include "server/server.h"

#include <csignal>
#include <string>

#include "configuration/cfgobject.h"
#include "connection/connlib.h"
#include "peers/hub_client.h"
#include "peers/startup.h"
#include "server/access_server.h"
#include "server/events.h"
#include "server/log_database.h"
#include "server/options.h"
#include "server/versions.h"

using quorvane::Timer;

namespace {

constexpr int configuration_retry = 10000;  // milliseconds between attempts to read the configuration
constexpr int longest_wait = 3'600'000;     // of the main loop, which events and signals end
constexpr int listen_backlog = 1024;        // after a restart all clients come back at once

constexpr struct {
    int number;
    const char* name;
} ending_signals[] = {{SIGINT, "SIGINT"}, {SIGTERM, "SIGTERM"}, {SIGHUP, "SIGHUP"}};

std::atomic<int> arrived_signal = 0;

void signal_handler(int signal) {
    arrived_signal = signal;
    g_shutdown();
}

void handle_signals() {
    struct sigaction hangup {};
    sigaction(SIGHUP, nullptr, &hangup);
    for (const auto& signal : ending_signals)
        if (signal.number != SIGHUP || hangup.sa_handler != SIG_IGN)  // as nohup asks for
            std::signal(signal.number, signal_handler);
}

}  // namespace

int g_conn_startup_mode = CONN_MULTI_THREADED;

void CGTimerCallback::RegisterTimer(unsigned long msec, unsigned long arg) {
    CGServerManager::instance()->register_timer(msec, arg, this);
}

CGServerManager* CGServerManager::instance() {
    static auto* server = new CGServerManager;  // lives until the process ends
    return server;
}

// ---- start, main loop, stop -----------------------------------------------------------------------------

int CGServerManager::run(const TGCfgConnectInfo& info) {
    events().send_own_events_with([this](int id, const char* text) { listener_.send_own_event(id, text); });
    is_started_ = true;  // first: a signal may come at once
    handle_signals();

    const bool running = read_configuration(info) && start();
    while (running && is_started_) loop_.poll(longest_wait);
    tell_signal();
    if (!running) return -1;
    stop();
    events().message(4004, info.appName.c_str());
    return 0;
}

bool CGServerManager::read_configuration(const TGCfgConnectInfo& info) {
    while (is_started_ && GetConfiguration(info) != 0) wait(configuration_retry);
    if (!is_started_) return false;
    PrintVersions();
    if (!GetMainCfgApp()) {
        events().message(3007, info.appName.c_str());
        return false;
    }
    events().message(6053);
    GetMainCfgApp()->DumpOptions("Application options");
    return true;
}

bool CGServerManager::start() {
    const std::pair created_for(host_, application_);
    if (listener_.create(host_, application_, listen_backlog) != 0) {
        _traceHigh("Unable to create NetListener\n");
        events().message(4526, 0, "the application has no host");
        return false;
    }
    listener_.set_mode(MODE_PRIMARY);  // before the agent can have its say, which then stands
    events().message(4562);
    SetupSVKLayer(APP_RUNMODE_PRIMARY, ODW_APP_STATUS_INITIALIZING,
                  [](int mode) { return instance()->SVKChangeRunmode(mode); });
    if (is_port_taken()) return false;

    _traceHigh("Network Threading Mode: %s\n",
               g_conn_startup_mode == CONN_NETWORK_THREAD ? "Enabled" : "Disabled");
    events().message(5061);
    _traceHigh("Starting Quorvane: compiled %s\n", build);
    tell_misspelt_options();
    // Log records are kept from now on. Kestrin may still have to tell the way to the database.
    log_database().follow({application_, host_, nullptr, {}, false});
    follow_changes();

    listener_.start();  // from here on it tells the agent how the server is
    if (created_for != std::pair(host_, application_)) own_objects_changed();
    _traceHigh("Startup complete\n");
    events().message(5060);
    return true;
}

// Whether another instance answers on one of our ports.
bool CGServerManager::is_port_taken() {
    void* iterator = nullptr;
    for (CfgPortInfo* port = ConfGetFirstServerPortInfo(application_.get(), &iterator); port;
         port = ConfGetNextServerPortInfo(application_.get(), &iterator)) {
        const int number = port_number(port->port);
        ConfFreeServerPortInfo(port);
        const int other = qvOpenServer("localhost", number, nullptr, QV_OPENMODE_SYNC);
        if (other == -1) continue;
        qvCloseServer(other);
        events().message(4526, number, "'port already open'");
        return true;
    }
    return false;
}

void CGServerManager::stop() {
    _traceHigh("Stopping subsystems:\n");
    listener_.stop();
    log_database().stop();
}

void CGServerManager::tell_signal() {
    for (const auto& signal : ending_signals)
        if (signal.number == arrived_signal) events().message(2024, signal.name);
}

// Polls until then, or until the server is to end.
void CGServerManager::wait(int milliseconds) {
    const Timer end = loop_.after(milliseconds, [] {});
    while (is_started_ && end.is_running()) loop_.poll(milliseconds);
}

void CGServerManager::shutdown() {
    is_started_ = false;
    loop_.wake();
}

void CGServerManager::register_timer(unsigned long msec, unsigned long arg, CGTimerCallback* callback) {
    if (!callback) return;
    loop_.post([=, this] {
        const auto timer = timers_.emplace(timers_.end());
        *timer = loop_.after(static_cast<int>(msec), [=, this] {
            timers_.erase(timer);
            callback->HandleTimer(arg);
        });
    });
}

void CGServerManager::tell_misspelt_options() {
    misspelt_options_.next_look();
    for (const std::string& fault : misspelt_options(application_->options))
        if (misspelt_options_.is_new(fault)) events().message(4106, fault.c_str());
}

void CGServerManager::own_objects_changed() {
    listener_.follow(host_, application_);
    tell_misspelt_options();
}

void CGServerManager::objects_changed() {
    LogDatabaseSettings now = find_access_server(*this, application_, host_);
    const KnownObjects::Lack lack = take_lack();
    if (lack == KnownObjects::awaited) return;  // the options change with the way to the database
    now.is_known = lack == KnownObjects::nothing;
    log_database().follow(std::move(now));
}

int CGServerManager::SVKChangeRunmode(int newmode) {
    const bool is_known = newmode == APP_RUNMODE_PRIMARY || newmode == APP_RUNMODE_BACKUP;
    const TGWorkMode mode = newmode == APP_RUNMODE_PRIMARY ? MODE_PRIMARY : MODE_BACKUP;
    const bool is_switched = is_known && listener_.set_mode(mode);  // first: the log may take its time
    if (newmode == APP_RUNMODE_EXIT) g_shutdown();
    events().message(24000, newmode);
    if (is_switched) {
        _traceHigh(mode == MODE_PRIMARY ? "Working in PRIMARY mode\n" : "Working in BACKUP mode\n");
        events().message(mode == MODE_PRIMARY ? HubEvent<>(4562) : HubEvent<>(4560));
    }
    return is_known || newmode == APP_RUNMODE_EXIT;
}
