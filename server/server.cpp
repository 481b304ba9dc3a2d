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
#include "server/database_links.h"
#include "server/events.h"
#include "server/program.h"

namespace {

constexpr int service_period = 50;       // milliseconds in which stops are seen and new timers armed
constexpr int configuration_retry = 10;  // seconds between attempts to read the configuration
constexpr int listen_backlog = 1024;     // after a restart all clients come back at once

// The options of section "messages" that are numbers or switches. What is absent or out of range counts as
// the default.
constexpr struct {
    const char* name;
    int ServerOptions::*value;
    int otherwise, lowest, highest;
    bool is_switch;
} settings[] = {
    {"db_storage", &ServerOptions::db_storage, 0, 0, 1, true},
    {"dbthread", &ServerOptions::dbthread, 1, 0, 1, true},
    {"polldbthread", &ServerOptions::polldbthread, 1, 0, 1, true},
    {"db_binding", &ServerOptions::db_binding, 0, 0, 1, true},
    {"lmid-range", &ServerOptions::id_range, 2500, 1, 10000, false},
    {"lmid-range-delta", &ServerOptions::id_range_growth, 10, 0, 200, false},
    {"request_queue_size", &ServerOptions::request_queue_size, 300, 1, 10000, false},
};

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
    while (running && is_started_) {
        conn_multi_scan(nullptr, -1, CONN_POLL_ALL);
        if (options_.polldbthread) log_storage().poll();
    }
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

    options_ = read_options();
    find_access_server();
    _traceHigh("Network Threading Mode: %s\n",
               g_conn_startup_mode == CONN_NETWORK_THREAD ? "Enabled" : "Disabled");
    _traceHigh("Quorvane Options:\n\trequest_queue_size=%d\n\tdb_storage=%d\n", options_.request_queue_size,
               options_.db_storage);
    _traceHigh("\tlog-queue-size=%lu\n\tlog-queue-exp-time=%lu\n\tlog-queue-response=%lu\n",
               options_.log_queue_size, options_.log_queue_exp_time, options_.log_queue_response);
    events().message(5061);
    _traceHigh("Starting Quorvane: compiled %s\n", build);
    if (options_.db_storage && !open_storage()) return false;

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
    log_storage().close();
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

// ---- options --------------------------------------------------------------------------------------------

ServerOptions CGServerManager::read_options() const {
    const CGCfgApplication& application = *GetMainCfgApp();
    ServerOptions options{};
    for (const auto& setting : settings) {
        const int value = setting.is_switch ? application.GetCfgOptionBool("messages", setting.name)
                                            : application.GetCfgOptionInt("messages", setting.name);
        const bool fits = value >= setting.lowest && value <= setting.highest;
        options.*setting.value = fits ? value : setting.otherwise;
    }
    options.log_queue_size = application.GetCfgOptionULong("messages", "log-queue-size");
    options.log_queue_exp_time = application.GetCfgOptionULong("messages", "log-queue-exp-time");
    options.log_queue_response = application.GetCfgOptionULong("messages", "log-queue-response");
    return options;
}

// Whether records are stored and how they queue follows the configuration; the other options wait for the
// next start.
void CGServerManager::application_changed() {
    const ServerOptions fresh = read_options();
    options_.log_queue_size = fresh.log_queue_size;
    options_.log_queue_exp_time = fresh.log_queue_exp_time;
    options_.log_queue_response = fresh.log_queue_response;
    log_storage().options_changed(application_.get());

    if (fresh.db_storage != options_.db_storage) {
        options_.db_storage = fresh.db_storage;
        const char* text = GetMainCfgApp()->GetCfgOptionStr("messages", "db_storage");
        _traceHigh("Option 'db_storage' was changed to '%s'\n", text ? text : "");
        if (!fresh.db_storage) return log_storage().close();
        find_access_server();
        open_storage();
    } else if (options_.db_storage &&
               !(access_server_ && connection_to(application_.get(), access_server_->DBID))) {
        log_storage().disconnect();
        find_access_server();
        if (access_server_) log_storage().connect(database_servers_, database_);
    }
}

// ---- the way to the log database ------------------------------------------------------------------------

void CGServerManager::find_access_server() {
    database_servers_.clear();
    CGDServerLinks.RemoveConnection();
    access_server_ = GetCfgConnection(application_.get(), CFGTarnwick);
    if (access_server_ && !access_server_->serverInfo) access_server_.reset();
    if (!access_server_) return;

    const CGCfgApplication access(access_server_.get());
    CGDServerLinks.SetDAP(copy_of(access_server_.get()));
    _traceHigh("Found Tarnwick: \"%s\"\n", access.GetName());
    access.DumpUserPoperties("Tarnwick user properties");
    const auto setting = [&access](const char* name) {
        const char* value = access.GetCfgUserPropertiesStr("default", name);
        return std::string(value ? value : "");
    };
    database_ = {setting("dbengine"), setting("tarnwick"),
                 setting("dbname"),   setting("username"),
                 setting("password"), access.GetCfgUserPropertiesBool("dravel", "utf8-ucs2") == 1};

    const LIST* behind = access.GetConnections();
    if (behind && behind->pNodeHead)
        return GetClusterInfo(static_cast<CfgConnInfo*>(behind->pNodeHead->pObject)->appServerDBID);
    HostOwner host = GetCfgHost(access_server_->serverInfo->hostDBID);
    if (!host) host = copy_of(GetThisCfgHost());
    if (host) add_database_server(copy_of(access_server_.get()), std::move(host), GSTL_ROLE_PRIMARY);
}

// The chain of a database server and its backups; it ends at a server that names none, is unknown, or was
// there.
void CGServerManager::GetClusterInfo(unsigned long primaryDBID) {
    std::set<unsigned long> seen;
    for (unsigned long dbid = primaryDBID; dbid && seen.insert(dbid).second;) {
        ApplicationOwner application = GetCfgApplication(dbid);
        if (!application || application->isServer == CFGNoFlag || !application->serverInfo) return;
        HostOwner host = GetCfgHost(application->serverInfo->hostDBID);
        const TGServerRole role = dbid == primaryDBID ? GSTL_ROLE_PRIMARY : GSTL_ROLE_WARM;
        dbid = application->serverInfo->backupServerDBID;
        if (host) add_database_server(std::move(application), std::move(host), role);
    }
}

void CGServerManager::add_database_server(ApplicationOwner application, HostOwner host, TGServerRole role) {
    const ZuvIzaver& server = *application->serverInfo;
    TGClusterServerDef def;
    def.DBID = application->DBID;
    def.set_host(host->name);
    def.Port = port_number(server.port);
    def.Attempts = server.attempts;
    def.Timeout = server.timeout;
    def.Role = role;
    def.BackupDBID = server.backupServerDBID;
    database_servers_.add_server(def);
    CGDServerLinks.SetServer(std::move(application), std::move(host));
}

// What the in-process database server needs and the configuration doesn't say.
static void SetDefaultTarnwickThreadOptions(TKVList* options, bool polled) {
    TKVList* section = TKVListGetListValueU(options, "TarnwickThread");
    if (!section) {
        section = TKVListCreate();
        TKVListInsertList(options, "TarnwickThread", section);
    }
    const auto preset = [section](const char* name, const char* value) {
        if (!TKVListGetPairIC(section, name)) TKVListAddString(section, name, value);
    };
    preset("hangup_id", "dbthread");
    preset("hangup_enabled", "true");
    preset("hangup_thread_class", "1");
    if (polled) preset("polldbthread", "true");
}

bool CGServerManager::open_storage() {
    const ApplicationOwner application = copy_of(application_.get());
    if (!application->options) application->options = TKVListCreate();
    SetDefaultTarnwickThreadOptions(application->options, options_.polldbthread);
    if (!log_storage().open(application.get())) return false;
    return !access_server_ || log_storage().connect(database_servers_, database_);
}
