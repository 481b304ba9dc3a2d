/*
 * Keeps the server's own application and host as Kestrin has them, and passes on what changes.
 * GetConfiguration connects and reads both, along with the hub for the log. After that an event, a
 * reconnection or a retry timer leads to hand_out, by way of take where the own objects are
 * concerned, and hand_out applies the options and calls the derived class. Reads by DBID go
 * through read, which notes the object as one that counts and clears has_read_all_ on failure, so
 * that read_objects tries again later. Without host_ no change is followed.
 */
#include "server/configuration.h"

#include <cstdlib>

#include "configuration/cfgobject.h"
#include "connection/connlib.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/text.h"
#include "logging/log_record.h"
#include "peers/hub_client.h"
#include "peers/startup.h"
#include "server/events.h"

namespace {

constexpr int cluster_id = 18;
constexpr int retry_delay = 10000;  // milliseconds between attempts to connect, and to read
constexpr int pulse = 60'000;       // milliseconds between questions to a Kestrin that has nothing to tell
constexpr unsigned long no_application_name = 0xAAAA;
constexpr int agent_check_interval = 10;  // seconds

// Takes the first object out of the list before the list is freed, so that it outlives the others.
// Null means that nothing matched or that the read failed; only `error`, if given, tells which.
template <class Owner>
Owner read_first(int handle, int type, const TKVList* filter, unsigned long* error = nullptr) {
    LIST* found = ListCreate();
    ConfGetObjectInfo(handle, type, const_cast<TKVList*>(filter), error, found);
    Owner first;
    if (found->pNodeHead) {
        first.reset(static_cast<typename Owner::pointer>(found->pNodeHead->pObject));
        ListRemoveNode(found, found->pNodeHead);
    }
    ConfFreeObjectList(type, found);
    ListDelete(found);
    return first;
}

// Without a handle, or with a DBID of 0, this gives null and leaves `error` alone. A lost
// connection therefore does not show there, and callers have to look at the handle themselves.
template <class Owner>
Owner read_by_dbid(int handle, int type, unsigned long dbid, unsigned long* error = nullptr) {
    const KVListOwner filter(TKVListCreate());
    TKVListAddInt(filter.get(), "dbid", static_cast<int>(dbid));
    return handle && dbid ? read_first<Owner>(handle, type, filter.get(), error) : nullptr;
}

// The object as it is after the change.
template <class Owner>
Owner changed(int type, const typename Owner::element_type* object, void* delta) {
    // The change goes into a copy, so whoever still holds the old object sees it unchanged, and
    // take can tell old from new by comparing pointers.
    Owner copy = copy_of(object);
    ConfUpdateObject(type, copy.get(), delta);
    return copy;
}

// Of copies, as comparing sorts lists whose order counts.
template <class Object>
bool is_same(int type, const Object* one, const Object* other) {
    // The delta is a by-product here: only the verdict counts, so it is freed at once.
    void* delta = nullptr;
    const bool differs = ConfDiffObject(type, copy_of(one).get(), copy_of(other).get(), &delta) != 0;
    ConfFreeObject(type, delta, true);
    return !differs;
}

std::string text_of(const TKVList* list) {
    const std::unique_ptr<char, decltype(&free)> text(TKVListToString(list), free);
    return text ? text.get() : "";
}

void trace_error(const char* message, unsigned long error) {
    int type = 0;
    ConfGetErrorInfo(error, &type, nullptr, nullptr);
    _traceHigh("[logCfgError] %s, error code='%d' type='%d'\n", message, static_cast<int>(error), type);
}

}  // namespace

// The cluster gets pointers to policy_, factory_ and this object. The first two are declared
// before cluster_, so they exist by the time they are handed over.
CGCfgConnection::CGCfgConnection()
    : cluster_(static_cast<CGCfgCluster*>(CGClusterManager::instance()->create_cluster(
          &policy_, GSTL_TYPE_PRIMARY_BACKUP, cluster_id, cluster_id, &factory_))) {
    cluster_->set_consumer(this);
}
// The manager has to drop the cluster here, while the policy, the factory and the consumer it was
// given are still there: members are destroyed only after this body.
CGCfgConnection::~CGCfgConnection() {
    CGClusterManager::instance()->remove_cluster(cluster_id);
}

// Any state but disconnected counts, even one on the way to a connection. ReConnect is stricter
// and accepts only the connected state.
bool CGCfgConnection::CfgConnected() const {
    return cluster_->get_state() != GSTL_CSTATE_DISCONNECTED;
}

// Goes by the state of the current server and not of the cluster, so it can be 0 while
// CfgConnected is true.
int CGCfgConnection::GetHandle() const {
    const CGClusterServer* server = cluster_->get_current_server();
    return server && server->get_conn_state() != GSTL_CONNSTATE_DISCONNECTED
               ? static_cast<int>(server->get_socket())
               : 0;
}

template <class Owner>
Owner CGCfgConnection::read(int type, unsigned long dbid) {
    // Zero names no object, so it is neither noted nor counted as a failed read.
    if (!dbid) return nullptr;
    // Noted before the read, so that a later change of an object that could not be read, or was
    // not there, still leads to hand_out.
    read_.emplace(type, dbid);
    unsigned long error = 0;
    Owner object = read_by_dbid<Owner>(GetHandle(), type, dbid, &error);
    tell_wrong_key(error);
    // An object that does not exist gives null without an error and leaves has_read_all_ alone.
    // The handle is checked as well, because read_by_dbid reports no error when there is none.
    if (error || !GetHandle()) has_read_all_ = false;
    return object;
}

// An object that can't be read has a password that we can't.
void CGCfgConnection::tell_wrong_key(unsigned long error) const {
    const auto* server = static_cast<const CGCfgClusterServer*>(cluster_->get_current_server());
    if (error == CFGObjectPackingError && server)
        events().message(4502, "Kestrin", server->name(), server->get_host(), server->get_port(),
                         "its objects cannot be read; is VTRX_CFG_KEY its key?");
}

ApplicationOwner CGCfgConnection::GetCfgApplication(unsigned long dbid) {
    return read<ApplicationOwner>(CFGApplication, dbid);
}
HostOwner CGCfgConnection::GetCfgHost(unsigned long dbid) {
    return read<HostOwner>(CFGHost, dbid);
}

// Reads the named applications in the order of the list until the type fits, and passes over those
// that give no object. Each one tried is noted by read, so a change of it later starts the search
// anew.
ApplicationOwner CGCfgConnection::GetCfgConnection(const CfgApplication* application, int type) {
    const LIST* connections = application ? application->appServerDBIDs : nullptr;
    for (const NODE* node = connections ? connections->pNodeHead : nullptr; node; node = node->pNodeNext) {
        ApplicationOwner found = GetCfgApplication(static_cast<CfgConnInfo*>(node->pObject)->appServerDBID);
        if (found && found->type == type) return found;
    }
    return nullptr;
}

// ---- connecting -----------------------------------------------------------------------------------------

unsigned long CGCfgConnection::connection_error() const {
    auto* server = static_cast<CGCfgClusterServer*>(cluster_->get_current_server());
    // Without a current server there is no code to fetch. The value is then one that callers
    // cannot take for 0, which means success.
    return server ? server->get_connection_error() : static_cast<unsigned long>(-1);
}

unsigned long CGCfgConnection::ConnectToConfiguration() {
    if (CfgConnected()) return 0;
    if (info_.appName.empty()) {
        events().message(4502, "Kestrin", "", info_.host.c_str(), info_.port, "Application name is NULL");
        return no_application_name;
    }
    // The address from info_ only gets the cluster going: once it has servers, this step is left
    // out.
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
    host_ = nullptr;  // until all is read, no change counts
    _traceHigh("Getting the main application info...\n");
    const KVListOwner filter(TKVListCreate());
    TKVListAddString(filter.get(), "name", info_.appName.c_str());
    TKVListAddInt(filter.get(), "app_type", info_.type);
    unsigned long error = 0;
    // Asked for by name and type, as the DBID is not known yet. This goes past read, so the error
    // has to be handled here and does not show in has_read_all_.
    application_ = read_first<ApplicationOwner>(GetHandle(), CFGApplication, filter.get(), &error);
    tell_wrong_key(error);
    if (!application_ && !error) events().message(10054, info_.appName.c_str(), info_.type);
    if (error) {
        trace_error("Cannot read the application", error);
        cluster_->disconnect();
        return error;
    }
    // From here on every read may clear it. A host or hub whose read fails makes the whole start
    // fail, while one that does not exist is accepted.
    has_read_all_ = true;
    if (application_) {
        if (const ZuvIzaver* own = application_->serverInfo) host_ = GetCfgHost(own->hostDBID);
        if (!host_) _traceHigh("Application is not assigned to host. Used default falue %s\n", "Unknown");
        main_ = CGCfgApplication(application_.get(), host_.get());
        log_cluster_ = find_log_cluster();
    }
    // With host_ back at null, events and the pulse have no effect until a later call succeeds.
    if (!has_read_all_) {
        host_ = nullptr;
        cluster_->disconnect();
        return CFGConnReadError;
    }
    events().configure(application_.get(), log_cluster_.get());
    events().message(20055);
    return 0;
}

// The hub above this one, if there is any: the own log goes there.
KVListOwner CGCfgConnection::find_log_cluster() {
    // The hub is the first CFGQuorvane application among the own connections; without it or its
    // host there is no log cluster. A backup is optional: when it or its host is missing, that is
    // traced and the cluster is made with the primary alone.
    const ApplicationOwner primary = GetCfgConnection(application_.get(), CFGQuorvane);
    const ZuvIzaver* server = primary ? primary->serverInfo : nullptr;
    const HostOwner host = server ? GetCfgHost(server->hostDBID) : nullptr;
    if (!host) return nullptr;
    _traceHigh("Connections: Quorvane Primary - %s:%s\n", text(host->name), text(server->port));

    const ApplicationOwner backup = GetCfgApplication(server->backupServerDBID);
    const ZuvIzaver* backup_server = backup ? backup->serverInfo : nullptr;
    const HostOwner backup_host = backup_server ? GetCfgHost(backup_server->hostDBID) : nullptr;
    if (backup_host)
        _traceHigh("Connections: Quorvane Backup - %s:%s\n", text(backup_host->name),
                   text(backup_server->port));
    else if (server->backupServerDBID)
        _traceHigh("Connections: Unable to retrieve backup Quorvane DBID %d\n",
                   static_cast<int>(server->backupServerDBID));
    else
        _traceHigh("Connections: No backup Quorvane\n");

    const XKVListOwner parameters(XKVListCreate());
    if (ConfPrepareClient(application_.get(), host_.get(), connection_to(application_.get(), primary->DBID),
                          primary.get(), host.get(), 0, nullptr, parameters.get()) != CFGNoError) {
        // Without them it might speak in clear to whoever answers.
        events().message(4502, "hub", text(primary->name), text(host->name), port_number(server->port),
                         "its port or the parameters of the connection are malformed");
        return nullptr;
    }
    KVListOwner hubs(logCreateClusterEx(
        host->name, port_number(server->port), primary->DBID, primary->name,
        backup_host ? backup_host->name : nullptr, backup_host ? port_number(backup_server->port) : 0,
        backup_host ? backup->DBID : 0, backup_host ? backup->name : nullptr));
    for (const char* each : {"primary", "backup"})
        add_transport(TKVListGetListValue(hubs.get(), each), parameters.get());
    return hubs;
}

// A failure is told as an event and nowhere else, so OnConnect carries on with the next type.
void CGCfgConnection::subscribe(int type) {
    unsigned long error = 0;
    ConfRegisterObjectType(GetHandle(), type, 0, &error);
    events().message(error ? 10053 : 20054);
}

void CGCfgConnection::OnConnect() {
    const CGClusterServer* server = cluster_->get_current_server();
    const bool restored = ConfGetConnectionFlag(GetHandle(), CFGConnectionRestored) != 0;
    _traceHigh(restored ? "...Session looks restored, No registration needed.\n"
                        : "...Session wasn't restored, just reconnected.\n");
    // From now on info_ names the server that answered, which need not be the one first
    // configured.
    info_.host = server->get_host();
    info_.port = server->get_port();

    subscribe(CFGApplication);
    subscribe(CFGHost);
    // Before the first full read there is no host_, and so nothing to miss. The flag outlives a
    // connection: a restored session does not clear it, and what an earlier attempt left unread is
    // fetched now.
    if (!restored && host_) misses_changes_ = true;
    if (misses_changes_) take_missed_changes();
    pulse_ = Loop::every(pulse, [this] { ask_for_life(); });
}

// A Kestrin that hangs keeps its connections. It loses this one by not answering; what it answers is known.
void CGCfgConnection::ask_for_life() {
    const int handle = GetHandle();
    if (!handle || !host_) return;
    // Asynchronous, so that a server that hangs does not hold up the main thread; the object is
    // not wanted. The mode has to go back right after, as read_first otherwise expects its object
    // in the list when the call returns.
    ConfSetCallMode(handle, CFGAsync);
    read_by_dbid<HostOwner>(handle, CFGHost, host_->DBID);
    ConfSetCallMode(handle, CFGSync);
}

// What changed while nobody told us.
void CGCfgConnection::take_missed_changes() {
    has_read_all_ = true;
    SharedApplication application = GetCfgApplication(application_->DBID);
    SharedHost host = GetCfgHost(host_->DBID);
    // Kept apart from has_read_all_, which hand_out sets anew at the end of take. This way
    // read_objects still knows that the own objects are to be read again.
    misses_changes_ = !has_read_all_;
    // An object that is missing or has not changed is replaced by the pointer already in use, so
    // take sees no change in it.
    if (!application || is_same(CFGApplication, application.get(), application_.get()))
        application = application_;
    if (!host || is_same(CFGHost, host.get(), host_.get())) host = host_;
    take(std::move(application), std::move(host));
}

// At once, after the server's own time-out, and then every ten seconds, until it works.
void CGCfgConnection::OnClusterDisconnect() {
    const CGClusterServer* server = cluster_->get_first_server();
    ReConnect(server && server->get_timeout() > 0 ? server->get_timeout() : retry_delay);
}

// With a first delay of 3000 the attempts come at once, some 3 seconds later and then 10 seconds
// apart. The state is checked first, as the connection may have been made in another way while the
// timer ran.
void CGCfgConnection::ReConnect(int delay) {
    if (cluster_->get_state() == GSTL_CSTATE_CONNECTED) return;
    cluster_->connect(GC_CONN_SYNC);
    if (cluster_->get_state() != GSTL_CSTATE_CONNECTED)
        reconnect_ = Loop::after(delay, [this] { ReConnect(retry_delay); });
}

// ---- changes --------------------------------------------------------------------------------------------

void CGCfgConnection::OnEvent(_CfgEvent* event) {
    if (event->cfgEventType != CFGObjectInfoChanged || !event->cfgObject || !host_) return;
    if (misses_changes_) return take_missed_changes();  // this one builds on them
    if (event->cfgObjectType == CFGApplication) {
        const auto* delta = static_cast<CfgDeltaApplication*>(event->cfgObject);
        // A delta without its object gives 0, which read_ never holds.
        const unsigned long dbid = delta->deltaApplication ? delta->deltaApplication->DBID : 0;
        if (dbid == application_->DBID)
            take(changed<ApplicationOwner>(CFGApplication, application_.get(), event->cfgObject), host_);
        else if (read_.contains({CFGApplication, dbid}))
            hand_out();
    } else if (event->cfgObjectType == CFGHost) {
        const auto* delta = static_cast<CfgDeltaHost*>(event->cfgObject);
        const unsigned long dbid = delta->deltaHost ? delta->deltaHost->DBID : 0;
        // The own host has to be tested first. It is in read_ too, since GetCfgHost read it, and
        // the other branch would hand out the old object without applying the delta.
        if (dbid == host_->DBID)
            take(application_, changed<HostOwner>(CFGHost, host_.get(), event->cfgObject));
        else if (read_.contains({CFGHost, dbid}))
            hand_out();
    }
}

void CGCfgConnection::take(SharedApplication application, SharedHost host) {
    // The host in use stays even if the application now names another: with 101 in use and 102
    // assigned, the attempt is traced and 101 remains. Comparing the application pointers keeps a
    // change of the host alone from tracing it again.
    const unsigned long assigned = application->serverInfo ? application->serverInfo->hostDBID : 0;
    if (application != application_ && assigned && assigned != host->DBID)
        _traceHigh(
            "Attempt of reassigning of the application from host '%s' (dbid=%d) to host with dbid=%d has "
            "been ignored.\n",
            text(host->name), static_cast<int>(host->DBID), static_cast<int>(assigned));
    // agent_port reads host_, so the old port must be fetched before the members are replaced.
    const int agent_port_before = agent_port();
    application_ = std::move(application);
    host_ = std::move(host);
    // Built from the plain pointers of both objects, so it has to be built anew whenever one of
    // them is replaced.
    main_ = CGCfgApplication(application_.get(), host_.get());

    if (agent_port() != agent_port_before) SVKLayer_ChangePort(host_->name, agent_port(), 0);
    hand_out();
}

// The one place where a change takes effect: everybody gets the same objects. What Kestrin doesn't tell now
// stays as it was, and is asked for again.
void CGCfgConnection::hand_out() {
    events().configure(application_.get(), log_cluster_.get());  // the options, of which ports heed some
    own_objects_changed();
    cluster_->learn_pair();
    // Starts the count for this round. The search for the hub and objects_changed may both clear
    // it, and read_objects then arranges another round.
    has_read_all_ = true;
    KVListOwner hubs = find_log_cluster();  // may take long
    // Only a complete search may replace the log cluster, since after a failed read a missing hub
    // proves nothing. Equal texts mean the same hubs and spare the events another configuration.
    if (has_read_all_ && text_of(hubs.get()) != text_of(log_cluster_.get())) {
        log_cluster_ = std::move(hubs);
        events().configure(application_.get(), log_cluster_.get());
    }
    read_objects();
}

void CGCfgConnection::read_objects() {
    objects_changed();
    // Which of the two is needed is decided when the timer fires, as misses_changes_ may have
    // changed by then. Once all is read, an empty Timer takes the place of a retry that is still
    // pending.
    const auto read_again = [this] { misses_changes_ ? take_missed_changes() : hand_out(); };
    const bool is_done = has_read_all_ && !misses_changes_;
    read_again_ = is_done ? Timer() : Loop::after(retry_delay, read_again);
}

// ---- the agent ------------------------------------------------------------------------------------------

int CGCfgConnection::agent_port() const {
    return host_ ? port_number(host_->SVKPort) : 0;
}

void CGCfgConnection::SetupSVKLayer(TAppRunMode runMode, TAppLiveStatus status, int (*change_run_mode)(int)) {
    const int port = agent_port();
    if (!port) _traceHigh("The host names no port of a control agent\n");
    // A copy, so that the autoRestart meant for the agent does not show in the application_ that
    // others share. The own application must have been read before.
    const ApplicationOwner told = copy_of(application_.get());
    told->autoRestart = CFGTrue;
    const int handle =
        Open_SVKLayerCfg(port, told.get(), agent_check_interval, runMode, status, change_run_mode, 0);
    // The agent layer is opened even with port 0, but then a failure is not worth an event.
    if (handle > 0)
        events().message(24001, handle);
    else if (port)  // it may have none
        events().message(14000, port);
}
