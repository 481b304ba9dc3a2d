/*
 * Connects the server to Kestrin, settles its own application and host at the start, and later
 * applies their changes in rounds. GetConfiguration blocks until both are known; follow_changes
 * then switches on the full hand_out, which takes the own objects, looks for the log hub and ends
 * with objects_changed. A look-up may return nothing because the object is still awaited, and
 * take_lack tells so afterwards. It is also called ahead of a group of look-ups, with the result
 * dropped, so that the next answer concerns that group alone.
 */
#include "server/configuration/configuration.h"

#include "connection/connlib.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/list_text.h"
#include "foundation/text/text.h"
#include "foundation/threads/process_end.h"
#include "peers/named_hubs.h"
#include "server/events.h"

using quorvane::is_process_ending;
using quorvane::kvlist_text;
using quorvane::Loop;
using quorvane::text;
using quorvane::Timer;

namespace {

constexpr int cluster_id = 18;
constexpr int retry_delay = 10'000;     // milliseconds between attempts to connect
constexpr int time_for_objects = 1000;  // of those that the start can do without
constexpr unsigned long no_application_name = 0xAAAA;
constexpr int agent_check_interval = 10;  // seconds

void trace_error(const char* message, unsigned long error) {
    int type = 0;
    ConfGetErrorInfo(error, &type, nullptr, nullptr);
    _traceHigh("[logCfgError] %s, error code='%d' type='%d'\n", message, static_cast<int>(error), type);
}

}  // namespace

// policy_ and factory_ are handed over by address, so they have to be constructed before cluster_
// and must last as long as the cluster.
CGCfgConnection::CGCfgConnection()
    : cluster_(static_cast<CGCfgCluster*>(CGClusterManager::instance()->create_cluster(
          &policy_, GSTL_TYPE_PRIMARY_BACKUP, cluster_id, cluster_id, &factory_))) {
    cluster_->set_consumer(this);
}
// Runs before the members are destroyed, so the cluster is gone before the policy and factory that
// it points to.
CGCfgConnection::~CGCfgConnection() {
    CGClusterManager::instance()->remove_cluster(cluster_id);
}

bool CGCfgConnection::CfgConnected() const {
    return cluster_->get_state() != GSTL_CSTATE_DISCONNECTED;
}

int CGCfgConnection::GetHandle() const {
    const CGClusterServer* server = cluster_->get_current_server();
    return server && server->get_conn_state() != GSTL_CONNSTATE_DISCONNECTED
               ? static_cast<int>(server->get_socket())
               : 0;
}

// Null may mean that no connection has this type or that an application is still awaited. Those
// without an object are passed over, so a later one of the same type can be returned meanwhile:
// the result is final only if take_lack does not say awaited.
SharedApplication CGCfgConnection::GetCfgConnection(const CfgApplication* application, int type) {
    const LIST* connections = application ? application->appServerDBIDs : nullptr;
    for (const NODE* node = connections ? connections->pNodeHead : nullptr; node; node = node->pNodeNext) {
        SharedApplication found = GetCfgApplication(static_cast<CfgConnInfo*>(node->pObject)->appServerDBID);
        if (found && found->type == type) return found;
    }
    return nullptr;
}

// Runs `look_up` at least once and again after every poll, so it must bear repetition and replace
// its earlier result. True means that nothing is awaited any more, not that everything was found.
// After false the last result may be incomplete, and the caller has to discard it.
bool CGCfgConnection::wait_for_objects(const std::function<void()>& look_up) {
    // Does nothing when it fires: only whether it still runs is asked. As that comes after the
    // look-up, what arrived during the last poll still counts.
    const Timer end = Loop::after(time_for_objects, [] {});
    for (take_lack();; Loop::current()->poll(time_for_objects)) {
        look_up();
        if (take_lack() != KnownObjects::awaited) return true;
        if (!end.is_running() || is_process_ending()) return false;
    }
}

// ---- connecting -----------------------------------------------------------------------------------------

unsigned long CGCfgConnection::connection_error() const {
    auto* server = static_cast<CGCfgClusterServer*>(cluster_->get_current_server());
    // Not 0 when there is no server, because 0 would pass for a connection.
    return server ? server->get_connection_error() : static_cast<unsigned long>(-1);
}

unsigned long CGCfgConnection::ConnectToConfiguration() {
    if (CfgConnected()) return 0;
    if (info_.appName.empty()) {
        events().message(4502, "Kestrin", "", info_.host.c_str(), info_.port, "Application name is NULL");
        return no_application_name;
    }
    if (!cluster_->get_first_server())
        cluster_->set_bootstrap_server(info_.host.c_str(), info_.port, &factory_);
    cluster_->connect(GC_CONN_SYNC);
    return CfgConnected() ? 0 : connection_error();
}

unsigned long CGCfgConnection::GetConfiguration(const TGCfgConnectInfo& info) {
    info_ = info;
    if (const unsigned long error = ConnectToConfiguration()) {
        trace_error("Cannot connect to Kestrin", error);
        return error;
    }
    _traceHigh("Getting the main application info...\n");
    take_lack();
    // Each pass looks up both objects anew, as the application may name another host by then.
    // There is no time limit: only an answer or the end of the process leads out.
    for (bool is_told = false;;) {  // a refusal may end, and a lost connection come back
        application_ = objects_.application(info_.appName, info_.type);
        const ZuvIzaver* own = application_ ? application_->serverInfo : nullptr;
        const unsigned long host = own ? own->hostDBID : 0;
        host_ = GetCfgHost(host);
        if (take_lack() == KnownObjects::nothing) {
            // Settled when the host is found or none is named. An application that does not exist
            // ends here too, as its host counts as 0. A host that is named but not found is told
            // once, and the loop goes on waiting for it.
            if (host_ || !host) break;
            if (!std::exchange(is_told, true))
                events().message(
                    10055, ("host " + std::to_string(host)).c_str(),
                    ("there is none, or application '" + info_.appName + "' may not see it").c_str());
        }
        if (is_process_ending()) return CFGConnReadError;
        Loop::current()->poll(retry_delay);
    }
    if (!application_) events().message(10054, info_.appName.c_str(), info_.type);
    if (!host_) _traceHigh("Application is not assigned to host. Used default falue %s\n", "Unknown");
    main_ = CGCfgApplication(application_.get(), host_.get());
    // The hub above hears of the start, too, if it can be found now.
    if (!wait_for_objects([this] { log_cluster_ = find_log_cluster(); })) log_cluster_ = nullptr;
    // log_cluster_ may be null here because its objects came too late; hand_out looks for the hub
    // again once changes are followed.
    events().configure(application_.get(), log_cluster_.get());
    events().message(20055);
    return 0;
}

// The hub above this one, if there is any: the own log goes there.
KVListOwner CGCfgConnection::find_log_cluster() {
    return quorvane::hubs_of(application_.get(), host_.get(),
                             {[this](unsigned long dbid) { return GetCfgApplication(dbid); },
                              [this](unsigned long dbid) { return GetCfgHost(dbid); }});
}

void CGCfgConnection::OnConnect() {
    const int handle = GetHandle();
    const bool restored = ConfGetConnectionFlag(handle, CFGConnectionRestored) != 0;
    _traceHigh(restored ? "...Session looks restored, No registration needed.\n"
                        : "...Session wasn't restored, just reconnected.\n");
    objects_.follow(handle, restored);
}

// At once, after the server's own time-out, and then every ten seconds, until it works.
void CGCfgConnection::OnClusterDisconnect() {
    const CGClusterServer* server = cluster_->get_first_server();
    ReConnect(server && server->get_timeout() > 0 ? server->get_timeout() : retry_delay);
}

// Tries first and waits afterwards. `delay` holds for the first pause only; each later one is
// retry_delay.
void CGCfgConnection::ReConnect(int delay) {
    if (cluster_->get_state() == GSTL_CSTATE_CONNECTED) return;
    cluster_->connect(GC_CONN_SYNC);
    if (cluster_->get_state() != GSTL_CSTATE_CONNECTED)
        reconnect_ = Loop::after(delay, [this] { ReConnect(retry_delay); });
}

// ---- changes --------------------------------------------------------------------------------------------

void CGCfgConnection::follow_changes() {
    // Needs both application_ and host_, since take_own_objects reads their DBIDs. The flag must
    // be set before the call, or hand_out would stop after learn_pair.
    follows_changes_ = true;
    hand_out();
}

// The one place where a change takes effect: everybody gets the same objects. What Kestrin hasn't told yet
// leaves things as they are.
void CGCfgConnection::hand_out() {
    if (!follows_changes_) return cluster_->learn_pair();
    objects_.begin_round();
    cluster_->learn_pair();
    // The own objects come first because the search for the hub starts from them. What they lack
    // is then dropped, so that only the hub's own look-ups decide below.
    take_own_objects();
    take_lack();
    KVListOwner hubs = find_log_cluster();
    // While an object is awaited the hub may merely seem to be absent, so the old cluster stays
    // until a later round.
    if (take_lack() != KnownObjects::awaited && kvlist_text(hubs.get()) != kvlist_text(log_cluster_.get())) {
        log_cluster_ = std::move(hubs);
        events().configure(application_.get(), log_cluster_.get());
    }
    objects_changed();
}

// Those that are gone count as they were: the server works on.
void CGCfgConnection::take_own_objects() {
    // Looked up by the DBIDs in use and not by the host that the application names now, so a new
    // assignment is traced but does not move the server.
    SharedApplication application = GetCfgApplication(application_->DBID);
    SharedHost host = GetCfgHost(host_->DBID);
    if (!application) application = application_;
    if (!host) host = host_;
    // Compares pointers, not contents: the same two objects mean that there is nothing to apply,
    // and the round goes on with the hub.
    if (application == application_ && host == host_) return;
    const unsigned long assigned = application->serverInfo ? application->serverInfo->hostDBID : 0;
    if (application != application_ && assigned && assigned != host->DBID)
        _traceHigh(
            "Attempt of reassigning of the application from host '%s' (dbid=%d) to host with dbid=%d has "
            "been ignored.\n",
            text(host->name), static_cast<int>(host->DBID), static_cast<int>(assigned));
    // Has to be read before host_ is replaced, as agent_port goes by that member.
    const int agent_port_before = agent_port();
    application_ = std::move(application);
    host_ = std::move(host);
    main_ = CGCfgApplication(application_.get(), host_.get());

    if (agent_port() != agent_port_before) SVKLayer_ChangePort(host_->name, agent_port(), 0);
    events().configure(application_.get(), log_cluster_.get());  // the options, of which ports heed some
    // Comes last, so that it finds the new objects, main_, the agent's port and the options in
    // place.
    own_objects_changed();
}

// ---- the agent ------------------------------------------------------------------------------------------

int CGCfgConnection::agent_port() const {
    return host_ ? port_number(host_->SVKPort) : 0;
}

void CGCfgConnection::SetupSVKLayer(TAppRunMode runMode, TAppLiveStatus status, int (*change_run_mode)(int)) {
    const int port = agent_port();
    if (!port) _traceHigh("The host names no port of a control agent\n");
    // A shallow copy: only its direct fields may be changed, as all that it points to still
    // belongs to application_, which has to outlive it.
    CfgApplication told = *application_;  // whose texts and lists it shares
    told.autoRestart = CFGTrue;
    const int handle =
        Open_SVKLayerCfg(port, &told, agent_check_interval, runMode, status, change_run_mode, 0);
    if (handle > 0)
        events().message(24001, handle);
    else if (port)  // it may have none
        events().message(14000, port);
}
