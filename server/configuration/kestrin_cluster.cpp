/*
 * Connects to the configuration service, passes its events on to the consumer, and keeps the
 * cluster's members in step with what the service says about itself. A member's connect() opens
 * the connection and, through the cluster, ends in handle_connection_confirmation() or
 * handle_exception(), which tell the consumer. After a confirmed connection, and when the consumer
 * sees a change, learn_pair() reads the server's and its partner's objects through the consumer
 * and updates the cluster where they differ. The session of the connection opened last outlives
 * its member's state, so that the next attempt can restore it, unless connections keep breaking
 * off early.
 */
#include "server/configuration/kestrin_cluster.h"

#include "connection/connlib.h"
#include "connection/failures.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/text.h"
#include "foundation/threads/process_end.h"
#include "server/application.h"
#include "server/events.h"
#include "server/versions.h"

using quorvane::is_process_ending;
using quorvane::Loop;
using quorvane::text;

namespace {

constexpr char service_name[] = "Kestrin";
constexpr int brief_time = 10'000, pause_time = 10'000;  // milliseconds

// The members' numbers in their cluster; their own DBIDs are known only later.
constexpr unsigned long primary = 2, backup = 3;

// The connection opened last, whose session the next one may take over. It stays until another open succeeds.
int last_valid_socket = 0;

void on_event(_CfgEvent* event) {
    // The library hands over nothing but the event, so its socket has to lead to the cluster.
    // Events for which no cluster or consumer is found are dropped.
    const int handle = event->zuvIzaver;
    auto* cluster = dynamic_cast<CGCfgCluster*>(CGClusterManager::instance()->get_cluster_by_socket(handle));
    CGCfgBaseConsumer* consumer = cluster ? cluster->get_consumer() : nullptr;
    if (!consumer) return;
    switch (event->cfgEventType) {
        case CFGServerDisconnected: {
            const char *host = "", *port = "";
            ConfGetFirstConnectionInfo(handle, &host, &port);
            _traceHigh("....First: %s:%s\n", host, port);
            ConfGetNextConnectionInfo(handle, &host, &port);
            _traceHigh("....Next : %s:%s\n", host, port);
            // The member has told the consumer OnDisconnect() by then, if it was connected; -1
            // means that no other could take over either.
            if (cluster->handle_exception(handle) == -1) consumer->OnClusterDisconnect();
            break;
        }
        case CFGEndHistoryLog:
            _traceHigh(".....History Log is fully restored\n");
            break;
        // Refusals come as errors with the number of their request, and the consumer needs them to
        // stop waiting for an answer.
        case CFGError:
            _traceHigh("...Event CFGError\n");
            [[fallthrough]];
        default:
            consumer->OnEvent(event);
    }
}

// What to look at when a connection fails; the first row that fits. A result of the connection library counts
// when Kestrin wasn't even reached.
constexpr struct {
    // A result of 0 fits any result, so the general row for an error has to stand after its
    // special ones. An unresolved host gives "check -host"; put first, the general row would hide
    // that.
    int error, result;
    const char* advice;
} advices[] = {
    {ZUVIzaverNotFound, CONN_ERROR_RESOLVE, "check -host"},
    {ZUVIzaverNotFound, CONN_ERROR_SECURITY, "check the certificates and the options -transport-..."},
    {ZUVIzaverNotFound, CONN_ERROR_NO_SECURITY_MODULE, "TLS needs this library"},
    {ZUVIzaverNotFound, 0, "check -host and -port, and that Kestrin runs there"},
    {CFGAppSecurityViolation, 0, "check -app"},
    {CFGConnReadError, 0, "check that this is Kestrin's port, and whether it wants TLS"},
    {CFGUnsecureConnectionDenied, 0, "use -transport-tls 1"},
};

std::string reason_of(unsigned long error) {
    int type = 0;
    char text[200];
    if (ConfGetErrorInfo(error, &type, nullptr, nullptr) != 1) {
        std::snprintf(text, sizeof text, "Unknown Error (error code 0x%lX)", error);
        return text;
    }
    std::snprintf(text, sizeof text, "Error \"%s\" (error code 0x%lX)", ConfGetErrorName(type), error);
    const quorvane::ConnFailure& failure = ConnLastFailure();
    std::string reason = type == ZUVIzaverNotFound ? failure.reason : ConfGetErrorDesc(type);
    // Cuts full stops and spaces off the end, as advice may follow after a semicolon: "Timed out.
    // " becomes "Timed out". If nothing else is in the text, npos + 1 is 0 and all of it goes.
    reason.erase(reason.find_last_not_of(". ") + 1);
    reason = std::string(text) + ": " + reason;
    for (const auto& each : advices)
        if (each.error == type && (!each.result || each.result == failure.result))
            return reason + "; " + each.advice;
    return reason;
}

}  // namespace

int CGCfgClusterServer::open(const KestrinAddress& place) {
    events().message(4500, service_name, report_.name().c_str(), place.host.c_str(), place.port);
    const XKVListOwner parameters(XKVListCreate());
    XKVListAddString(parameters.get(), "host", place.host.c_str());
    XKVListAddString(parameters.get(), "port", std::to_string(place.port).c_str());
    XKVList* login = XKVListCreate();
    XKVListAddString(login, "app-name", info_.appName.c_str());
    XKVListAddInt(login, "app-type", info_.type);
    XKVListAddListPtr(parameters.get(), "kestrin", login);
    if (const char* protocol = conn_cfg_get_arg_option(info_.argc, info_.argv, "-protocol", nullptr))
        XKVListAddString(parameters.get(), "protocol", protocol);
    // A failure here doesn't stop the attempt, which goes on with the properties that were
    // accepted.
    if (conn_cfg_configure_properties(info_.argc, info_.argv, parameters.get()) != 0)
        _traceHigh("Some connection properties of the command line are not applied\n");
    // With last_valid_socket at 0 there is no old session to take over, and a new one begins.
    return ConfOpenServerX(last_valid_socket, parameters.get(), &error_);
}

// Tries the configured address and then, if that fails, the one where this member was last
// reached. Either way the result goes through the cluster, which may try the next member before
// this returns. Refused with -1 unless the member is disconnected; the mode makes no difference.
int CGCfgClusterServer::connect(TGConnectionMode) {
    if (get_conn_state() != GSTL_CONNSTATE_DISCONNECTED) return -1;
    // The first attempt after a loss fails without a report, as the server may just be ending. The
    // flag is cleared at once, so the second attempt is reported.
    const bool is_told = !std::exchange(was_just_lost_, false);
    // A reference into the cluster's map: the assignment after a success is what the next attempt
    // finds. A port of 0 means that this member was never reached.
    KestrinAddress& last = cluster_->last_address(get_dbid());
    KestrinAddress place{get_host(), get_port()};
    int handle = open(place);
    if (handle <= 0 && last.port && last != place && !is_process_ending()) {
        // Has to be put together before the second open(), which overwrites both error_ and the
        // library's last failure.
        const std::string reason = reason_of(error_) +
                                   "; the configuration names that place, and Kestrin is at " + last.host +
                                   ", port " + std::to_string(last.port);
        handle = open(last);
        if (handle > 0)
            events().message(4502, service_name, report_.name().c_str(), place.host.c_str(), place.port,
                             reason.c_str());
        place = last;
    }
    // Not yet connected: if the attempt failed, handle_exception() sees by this state that there
    // is no loss to report.
    set_conn_state(GSTL_CONNSTATE_PENDING);
    if (handle > 0) {
        // Comes before the confirmation, which reads the address back from the cluster for its
        // report.
        last = place;
        error_ = 0;
        last_valid_socket = handle;
        set_socket(handle);
        return cluster_->handle_connection_confirmation(*this);
    }
    if (is_told && !is_process_ending())
        report_.failed(place.host.c_str(), place.port, reason_of(error_).c_str());
    return cluster_->handle_exception(*this);
}

int CGCfgClusterServer::handle_connection_confirmation() {
    const int handle = static_cast<int>(get_socket());
    // Without a dispatch function no event would reach the consumer, so the member doesn't count
    // as connected and the cluster gets -1.
    if (ConfSetDispatchFunction(handle, on_event) <= 0) return -1;
    conn_set_input_handler(handle, ConfDispatch);
    set_conn_state(GSTL_CONNSTATE_CONNECTED);
    // Only for the first connection, before any object has been read. Later the name comes from
    // the object, through learn_pair() or register_server().
    if (report_.name().empty()) setServerName(ConfGetKestrinName(handle));
    const KestrinAddress& place = cluster_->last_address(get_dbid());
    report_.connected(place.host.c_str(), place.port);
    events().message(4501, report_.name().c_str(), handle);
    // A secure connection may have loaded the security module, whose version stands in the header.
    static const bool header_updated = (InitLogHeader(), true);
    (void)header_updated;
    // Before OnConnect(), so that a connection which breaks over the consumer's first requests
    // still counts as brief.
    cluster_->note_connection();
    cluster_->get_consumer()->OnConnect();
    return 0;
}

int CGCfgClusterServer::handle_exception() {
    // Has to be read first, as disconnect() resets the state. An attempt that failed was never
    // connected: connect() has reported it, and the consumer had no connection to lose.
    const bool was_connected = get_conn_state() == GSTL_CONNSTATE_CONNECTED;
    disconnect();
    if (!was_connected) return 0;
    was_just_lost_ = true;
    const KestrinAddress& place = cluster_->last_address(get_dbid());
    // note_loss() counts, so it may be called just once for each loss. A reason is given only when
    // it orders a pause.
    report_.failed(place.host.c_str(), place.port,
                   cluster_->note_loss() ? "" : "it ends each connection after a moment");
    cluster_->get_consumer()->OnDisconnect();
    return 0;
}

// The client's connection stays, so that its session can be restored.
int CGCfgClusterServer::disconnect() {
    if (get_conn_state() == GSTL_CONNSTATE_CONNECTED && report_.is_told_connected())
        events().message(4505, service_name, report_.name().c_str());
    set_conn_state(GSTL_CONNSTATE_DISCONNECTED);
    set_socket(0);
    return 0;
}

void CGCfgCluster::register_server(CGClusterServer* server) {
    auto* member = static_cast<CGCfgClusterServer*>(server);
    // connect() and the handlers use the cluster without checking for it, so it is set before the
    // member can be used.
    member->set_cluster(this);
    // A member that an update makes anew gets its name back here.
    const auto name = names_.find(server->get_dbid());
    if (name != names_.end()) member->setServerName(name->second);
}

int CGCfgCluster::set_bootstrap_server(const char* host, int port, CGClusterFactory* factory) {
    if (!host || !port || !factory || get_state() == GSTL_CSTATE_CONNECTED) return -1;
    while (CGClusterServer* server = get_first_server()) remove_server(server->get_dbid());
    // They belong to the members just removed; register_server() would give the new one a stale
    // name.
    names_.clear();
    TGClusterServerDef def;
    // Whichever server answers here is number 2, even if it turns out to be the backup of its
    // pair. The numbers only tell the two apart.
    def.DBID = primary;
    def.set_host(host);
    def.Port = port;
    def.Timeout = 10;
    factory_ = factory;
    return add_server(factory->make_server(def));
}

int CGCfgCluster::on_connect(CGClusterServer* server) {
    // Kept because the base class may move on to another member; comparing afterwards tells
    // whether this one is still current.
    const unsigned long dbid = server->get_dbid();
    const int result = CGCluster::on_connect(server);
    // When it failed, the next one has been tried from in there, and has learnt it.
    if (get_current_server()->get_dbid() == dbid) learn_pair();
    return result;
}

void CGCfgCluster::note_connection() {
    // The timer does nothing when it ends. Only whether it still runs counts, in note_loss().
    is_fresh_ = Loop::after(brief_time, [] {});
}

// Whoever ends a connection so soon will do so again. Once each member has, they get a pause. The session may
// be the reason, as with a missed change that can't be read: the next one is new.
bool CGCfgCluster::note_loss() {
    // A connection that lasted longer than brief_time sets the count back to 0. With one member
    // the second brief loss in a row brings the pause, with two members the third.
    brief_connections_ = is_fresh_.is_running() ? brief_connections_ + 1 : 0;
    if (brief_connections_ > 0) ConfCloseServer(std::exchange(last_valid_socket, 0));
    if (brief_connections_ <= get_count()) return true;
    brief_connections_ = 0;
    // While it runs, handle_server_action() answers -1 and no member is tried.
    pause_ = Loop::after(pause_time, [] {});
    return false;
}

// Can be called at any time and repeatedly. What isn't known yet is asked for by looking it up,
// and the consumer calls again once the answer has come.
void CGCfgCluster::learn_pair() {
    if (!has_connected_server()) return;
    const CGClusterServer& connected = *get_current_server();
    const int handle = static_cast<int>(connected.get_socket());
    const auto define = [](unsigned long number) {
        TGClusterServerDef def;
        def.DBID = number;
        def.BackupDBID = primary + backup - number;
        def.Role = number == primary ? GSTL_ROLE_PRIMARY : GSTL_ROLE_WARM;
        return def;
    };
    // Number 2 gets 2 + 3 - 2 = 3 as its backup and is primary; number 3 gets 2 and is warm.
    TGClusterServerDef own = define(connected.get_dbid()), other = define(own.BackupDBID);
    unsigned long error = 0;
    const SharedApplication application = load_server_info(ConfGetKestrinDBID(handle, &error), own);
    if (!application) return;
    CGClusterDescriptor pair;
    pair.add_server(own);
    // The object is newer than what the server said when it was connected, but a backup's names no other.
    unsigned long partner = application->serverInfo->backupServerDBID;
    if (!partner) partner = ConfGetKestrinBackupDBID(handle, &error);
    // A partner that can be read joins the pair. One that is named but can't be read leaves an
    // existing member alone, as dropping it would lose a usable address. If none is named, the
    // pair has one server, and the update drops the other.
    if (partner && load_server_info(partner, other))
        pair.add_server(other);
    else if (partner && find_server(other.DBID))
        return;
    // An update makes the backup's member anew, which forgets what it has told the log.
    if (!is_as_told(own.DBID, pair) || !is_as_told(other.DBID, pair)) {
        for (unsigned long number : {own.DBID, other.DBID})
            if (const TGClusterServerDef* def = pair.find_server(number))
                _traceHigh("Connections: Kestrin '%s' - %s:%d\n", names_[number].c_str(), def->HostName,
                           def->Port);
        CGClusterManager::instance()->update_cluster(pair, factory_);
    }
    // is_as_told() doesn't compare names, so a server that was merely renamed gets its new name
    // here, without an update.
    for (auto* member = get_first_server(); member; member = get_next_server(member))
        static_cast<CGCfgClusterServer*>(member)->setServerName(names_[member->get_dbid()]);
}

bool CGCfgCluster::is_as_told(unsigned long number, const CGClusterDescriptor& pair) const {
    const CGClusterServer* const member = find_server(number);
    const TGClusterServerDef* const told = pair.find_server(number);
    // A number that is missing on both sides is as told; missing on one side only, it calls for an
    // update.
    if (!member || !told) return !member && !told;
    return std::string(member->get_host()) == told->HostName && member->get_port() == told->Port &&
           member->get_timeout() == told->Timeout && member->get_backup_dbid() == told->BackupDBID;
}

// Nothing when it can't be read, or is no server.
SharedApplication CGCfgCluster::load_server_info(unsigned long dbid, TGClusterServerDef& def) {
    // The definition and the name are written only after all checks have passed, so nullptr leaves
    // both as they were.
    SharedApplication application = consumer_->GetCfgApplication(dbid);
    const ZuvIzaver* server =
        application && application->isServer != CFGNoFlag ? application->serverInfo : nullptr;
    const SharedHost host = server ? consumer_->GetCfgHost(server->hostDBID) : nullptr;
    // A server without a host name or a usable port can't be connected to, so it counts as not
    // known.
    if (!host || !*text(host->name) || !port_number(server->port)) return nullptr;
    names_[def.DBID] = application->name ? application->name : "";
    def.set_host(host->name);
    def.Port = port_number(server->port);
    def.Timeout = static_cast<int>(server->timeout);
    return application;
}
