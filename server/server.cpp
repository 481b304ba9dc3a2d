#include "server/server.h"

#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <set>
#include <string>

#include "configuration/cfgobject.h"
#include "connection/connlib.h"
#include "foundation/containers/support_list.h"
#include "peers/hub_client.h"
#include "peers/startup.h"
#include "server/access_server.h"
#include "server/events.h"
#include "server/log_database.h"
#include "server/program.h"

namespace {

constexpr int service_period = 50;       // milliseconds in which stops are seen and new timers armed
constexpr int configuration_retry = 10;  // seconds between attempts to read the configuration
constexpr int listen_backlog = 1024;     // after a restart all clients come back at once

std::atomic<int> arrived_signal = 0;

void signal_handler(int signal) {
    arrived_signal = signal;
    g_shutdown();
}

}  // namespace

void CGTimerCallback::RegisterTimer(unsigned long msec, unsigned long arg) {
    CGServerManager::instance()->register_timer(msec, arg, this);
}

CGServerManager* CGServerManager::instance() {
    static auto* server = new CGServerManager;  // lives until the process ends
    return server;
}

// ---- start, main loop, stop -----------------------------------------------------------------------------

int CGServerManager::run(const TGCfgConnectInfo& info) {
    std::signal(SIGINT, signal_handler);
    std::signal(SIGTERM, signal_handler);
    is_started_ = true;
    ConfSetPatienceFunction([] { return instance()->is_started(); });
    handle_service_timer();

    const bool running = read_configuration(info) && start();
    while (running && is_started_) conn_multi_scan(nullptr, -1, CONN_POLL_ALL);
    tell_signal();
    if (!running) return -1;
    stop();
    events().message(4004, info.appName.c_str());
    return 0;
}

bool CGServerManager::read_configuration(const TGCfgConnectInfo& info) {
    while (is_started_ && GetConfiguration(info) != 0)
        for (int second = 0; second < configuration_retry && is_started_; second++) sleep(1);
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
    if (CfgConnected())
        mode_ = MODE_PRIMARY;
    else
        _traceHigh("Not connected. Leawing work mode unchanged\n");
    events().message(mode_ == MODE_PRIMARY ? 4562 : 4560);
    SetupSVKLayer(mode_ == MODE_PRIMARY ? APP_RUNMODE_PRIMARY : APP_RUNMODE_BACKUP,
                  ODW_APP_STATUS_INITIALIZING);
    if (is_port_taken()) return false;

    _traceHigh("Network Threading Mode: %s\n",
               g_conn_startup_mode == CONN_NETWORK_THREAD ? "Enabled" : "Disabled");
    events().message(5061);
    _traceHigh("Starting Quorvane: compiled %s\n", build);
    follow_log_database();

    if (listener_.create(GetThisCfgHost(), application_.get(), listen_backlog) != 0) {
        _traceHigh("Unable to create NetListener\n");
        events().message(4526, 0, "the application has no host");
        return false;
    }
    listener_.set_mode(mode_);
    if (listener_.start() != 0) {
        _traceHigh("Unable to start NetListener\n");
        return false;
    }
    _traceHigh("Startup complete\n");
    SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_RUNNING);
    events().message(5060);
    return true;
}

// Whether another instance answers on one of our ports.
bool CGServerManager::is_port_taken() {
    bool taken = false;
    void* iterator = nullptr;
    for (CfgPortInfo* port = ConfGetFirstServerPortInfo(application_.get(), &iterator); port;
         port = ConfGetNextServerPortInfo(application_.get(), &iterator)) {
        const int number = port_number(port->port);
        ConfFreeServerPortInfo(port);
        const int other = taken ? -1
                                : qvOpenServer(
                                      "localhost", number, [](_TQVMessage*) {}, QV_OPENMODE_SYNC);
        if (other == -1) continue;
        qvCloseServer(other);
        events().message(4526, number, "'port already open'");
        taken = true;
    }
    return taken;
}

void CGServerManager::stop() {
    _traceHigh("Stopping subsystems:\n");
    listener_.stop();
    log_database().stop();
}

void CGServerManager::tell_signal() {
    if (arrived_signal) events().message(2024, arrived_signal == SIGINT ? "SIGINT" : "SIGTERM");
}

void CGServerManager::set_current_mode(TGWorkMode mode) {
    if (mode == mode_) return;
    mode_ = mode;
    listener_.set_mode(mode);
    _traceHigh(mode == MODE_PRIMARY ? "Working in PRIMARY mode\n" : "Working in BACKUP mode\n");
    events().message(mode == MODE_PRIMARY ? 4562 : 4560);
}

// ---- timers ---------------------------------------------------------------------------------------------

void CGServerManager::register_timer(unsigned long msec, unsigned long arg, CGTimerCallback* callback) {
    if (callback) timer_requests_.post({msec, arg, callback});
}

// Ends the main loop's wait once a stop was asked for, and arms the timers that other threads want.
void CGServerManager::handle_service_timer() {
    if (!is_started_) conn_shutdown();
    for (const TimerRequest& request : timer_requests_.take_all()) {
        timers_[++last_timer_] = request;
        const auto fire = [](unsigned long id) {
            const auto entry = instance()->timers_.extract(id);
            if (entry) entry.mapped().callback->HandleTimer(entry.mapped().arg);
        };
        conn_add_timer(request.milliseconds, fire, last_timer_);
    }
    conn_add_timer(
        service_period, [](unsigned long) { instance()->handle_service_timer(); }, 0);
}

// ---- the log database ------------------------------------------------------------------------------------

void CGServerManager::other_application_changed(unsigned long dbid) {
    if (dbid == 0 || database_servers_.contains(dbid)) follow_log_database();
}

void CGServerManager::follow_log_database() {
    LogDatabaseSettings now = find_access_server(*this, application_.get(), host_.get());
    database_servers_.clear();
    if (now.access_point) database_servers_.insert(now.access_point->DBID);
    for (const auto& server : now.servers) database_servers_.insert(server.application->DBID);
    log_database().follow(std::move(now));
}
