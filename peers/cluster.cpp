/*
 * Keeps clusters of servers that stand in for each other, and chooses which to connect next. The
 * manager finds a cluster by id or socket and passes on what happened to a connection; the cluster
 * lets the server concerned handle it, then asks its policy for a successor if none is connected.
 * Definitions are linked by the DBID of their backup, and these chains decide both who becomes a
 * member and who is tried next. Attempts limit the search: they are refilled by a new connect(),
 * by a confirmed connection, or by a server's update.
 */
#include "peers/cluster.h"

#include <algorithm>
#include <cstdio>
#include <set>

void TGClusterServerDef::set_host(const char* name) {
    std::snprintf(HostName, sizeof HostName, "%s", name ? name : "");
}

int CGClusterDescriptor::add_server(const TGClusterServerDef& def) {
    // Chains find their links by DBID, so a second definition with the same one is refused.
    if (find_server(def.DBID)) return -1;
    servers_.push_back(def);
    return 0;
}

const TGClusterServerDef* CGClusterDescriptor::find_server(unsigned long dbid) const {
    auto found = std::find_if(servers_.begin(), servers_.end(), [&](auto& def) { return def.DBID == dbid; });
    return found == servers_.end() ? nullptr : &*found;
}

void CGClusterServer::update(const TGClusterServerDef& def) {
    def_ = def;
    reset_attempts();
}

void CGClusterServer::reset_attempts() {
    // At least one, so that a definition with 0 or less is tried, too.
    attempts_left_ = std::max(def_.Attempts, 1);
}

CGClusterServer* CGClusterPolicy::next_server(const CGCluster& cluster) {
    if (cluster.has_connected_server()) return nullptr;

    CGClusterServer* const first = cluster.get_first_server();
    CGClusterServer* candidate = nullptr;
    // Goes on with the backup of the server tried last. Without one, as after connect(), it begins
    // with the first primary.
    if (CGClusterServer* tried = cluster.get_current_server()) {
        candidate = cluster.find_server(tried->get_backup_dbid());
    } else {
        for (candidate = first; candidate && candidate->get_role() != GSTL_ROLE_PRIMARY;)
            candidate = cluster.get_next_server(candidate);
    }
    // Along the chain; where it ends or comes back to itself, through all members in order.
    std::set<CGClusterServer*> seen;
    // A second visit fails to insert and ends the loop. If A and B back each other, A was tried
    // last and only A has attempts left, it passes B and returns A.
    for (; candidate && seen.insert(candidate).second;
         candidate = cluster.find_server(candidate->get_backup_dbid()))
        if (candidate->get_attempts_left() > 0) return candidate;
    // Reaches members that no chain leads to, and serves clusters without a primary.
    for (candidate = first; candidate; candidate = cluster.get_next_server(candidate))
        if (candidate->get_attempts_left() > 0) return candidate;
    return nullptr;
}

int CGCluster::handle_server_action() {
    CGClusterServer* server = policy_ ? policy_->next_server(*this) : nullptr;
    if (!server) return -1;
    // Set before on_connect(), since a failure within it asks the policy again, which must go on
    // from this server.
    current_ = server;
    state_ = GSTL_CSTATE_PENDING;
    server->use_attempt();  // first: a failing connect() comes back here through handle_exception()
    const int result = on_connect(server);
    // If the attempt failed at once and left no server connecting, pending would be wrong.
    settle();
    return result;
}

int CGCluster::connect(TGConnectionMode mode) {
    mode_ = mode;
    // Forgotten so that the policy starts at a primary again, not behind the server tried last.
    current_ = nullptr;
    reset_connection_attempts();
    return handle_server_action();
}

int CGCluster::disconnect() {
    // on_disconnect() must not add or remove members while this loop runs over them.
    for (auto& server : servers_)
        if (server->get_conn_state() != GSTL_CONNSTATE_DISCONNECTED) on_disconnect(server.get());
    state_ = GSTL_CSTATE_DISCONNECTED;
    return 0;
}

int CGCluster::handle_connection_confirmation(CGClusterServer& server) {
    const int result = server.handle_connection_confirmation();
    // Asks the whole cluster: one connected member is enough, whatever this server's result. The
    // refill gives a later loss the full number of attempts again.
    if (has_connected_server()) {
        state_ = GSTL_CSTATE_CONNECTED;
        reset_connection_attempts();
        return 0;
    }
    // Only a negative result moves on to another server; otherwise this one is still being
    // connected.
    return result < 0 ? handle_server_action() : result;
}

int CGCluster::handle_exception(CGClusterServer& server) {
    // The server goes first, so that its new state counts below. While another member is
    // connected, no successor is needed.
    server.handle_exception();
    if (has_connected_server()) return 0;
    state_ = GSTL_CSTATE_DISCONNECTED;
    return handle_server_action();
}

int CGCluster::handle_connection_confirmation(long socket) {
    CGClusterServer* server = server_with_socket(socket);
    // A socket that no member uses is ignored with 0, not reported as an error.
    return server ? handle_connection_confirmation(*server) : 0;
}

int CGCluster::handle_exception(long socket) {
    CGClusterServer* server = server_with_socket(socket);
    return server ? handle_exception(*server) : 0;
}

void CGCluster::reset_connection_attempts() {
    for (auto& server : servers_) server->reset_attempts();
}

int CGCluster::add_server(std::unique_ptr<CGClusterServer> server) {
    // The cluster owns what it is given: a refused server is destroyed on return.
    if (!server || find_server(server->get_dbid())) return -1;
    servers_.push_back(std::move(server));
    register_server(servers_.back().get());
    return 0;
}

int CGCluster::remove_server(unsigned long dbid) {
    auto found = std::find_if(servers_.begin(), servers_.end(),
                              [&](auto& server) { return server->get_dbid() == dbid; });
    if (found == servers_.end()) return -1;
    // Disconnected and unregistered while it still exists; erasing destroys it.
    if ((*found)->get_conn_state() != GSTL_CONNSTATE_DISCONNECTED) on_disconnect(found->get());
    unregister_server(found->get());
    // Would otherwise point to a destroyed server. The policy then begins at a primary again.
    if (current_ == found->get()) current_ = nullptr;
    servers_.erase(found);
    // The removed server may have been the last one not disconnected; an empty cluster counts as
    // disconnected as well.
    settle();
    return 0;
}

CGClusterServer* CGCluster::get_first_server() const {
    return servers_.empty() ? nullptr : servers_[0].get();
}

CGClusterServer* CGCluster::get_next_server(const CGClusterServer* server) const {
    // Written as i + 1 because size() - 1 would wrap around in an empty cluster. The last member
    // and a stranger both give null.
    for (size_t i = 0; i + 1 < servers_.size(); i++)
        if (servers_[i].get() == server) return servers_[i + 1].get();
    return nullptr;
}

CGClusterServer* CGCluster::find_server(unsigned long dbid) const {
    for (auto& server : servers_)
        if (server->get_dbid() == dbid) return server.get();
    return nullptr;
}

CGClusterServer* CGCluster::server_with_socket(long socket) const {
    // Disconnected members are passed over, so a socket number they still hold matches nothing.
    for (auto& server : servers_)
        if (server->get_conn_state() != GSTL_CONNSTATE_DISCONNECTED && server->get_socket() == socket)
            return server.get();
    return nullptr;
}

bool CGCluster::has_connected_server() const {
    return std::any_of(servers_.begin(), servers_.end(),
                       [](auto& server) { return server->get_conn_state() == GSTL_CONNSTATE_CONNECTED; });
}

// Leads only to disconnected; pending and connected are set where they come about.
void CGCluster::settle() {
    if (std::all_of(servers_.begin(), servers_.end(),
                    [](auto& server) { return server->get_conn_state() == GSTL_CONNSTATE_DISCONNECTED; }))
        state_ = GSTL_CSTATE_DISCONNECTED;
}

CGClusterManager* CGClusterManager::instance() {
    static CGClusterManager manager;
    return &manager;
}

CGCluster* CGClusterManager::get_cluster(int id) const {
    for (auto& [known, cluster] : clusters_)
        if (known == id) return cluster.get();
    return nullptr;
}

CGCluster* CGClusterManager::get_cluster_by_socket(long socket) const {
    for (auto& [id, cluster] : clusters_)
        if (cluster->exist_server_with_socket(socket)) return cluster.get();
    return nullptr;
}

CGCluster* CGClusterManager::create_cluster(CGClusterPolicy* policy, TClusterType type, int server_type,
                                            int id, CGClusterFactory* factory) {
    // An id in use is refused, and its cluster stays as it is.
    if (!factory || exist_cluster(id)) return nullptr;
    auto cluster = factory->make_cluster(policy, type, server_type);
    return cluster ? clusters_.emplace_back(id, std::move(cluster)).second.get() : nullptr;
}

// Adds the definitions of a chain of backups; it ends where a DBID is missing or comes up again.
static void add_chain(CGCluster& cluster, const CGClusterDescriptor& descriptor, unsigned long dbid,
                      CGClusterFactory& factory) {
    // In a ring 1, 2, 1 the third definition is refused by add_server() as a duplicate, which ends
    // the loop. A factory that returns null ends it, too.
    for (auto* def = descriptor.find_server(dbid); def; def = descriptor.find_server(def->BackupDBID))
        if (cluster.add_server(factory.make_server(*def)) != 0) return;
}

CGCluster* CGClusterManager::create_cluster(CGClusterPolicy* policy, TClusterType type, int server_type,
                                            int id, const CGClusterDescriptor* descriptor,
                                            CGClusterFactory* factory) {
    CGCluster* cluster = descriptor ? create_cluster(policy, type, server_type, id, factory) : nullptr;
    // Definitions that the first one's chain doesn't reach are left out. An empty descriptor gives
    // a cluster without servers.
    if (cluster && descriptor->get_first_server())
        add_chain(*cluster, *descriptor, descriptor->get_first_server()->DBID, *factory);
    return cluster;
}

void CGClusterManager::remove_cluster(int id) {
    // Destroys the cluster, so pointers to it and its servers end here. An unknown id changes
    // nothing.
    std::erase_if(clusters_, [id](auto& entry) { return entry.first == id; });
}

int CGClusterManager::update_cluster(const CGClusterDescriptor& descriptor, CGClusterFactory* factory) {
    const TGClusterServerDef* first = descriptor.get_first_server();
    if (!first || !factory) return -1;
    // The cluster is known by the first definition's DBID, which has to be a member already.
    const auto found = std::find_if(clusters_.begin(), clusters_.end(),
                                    [&](auto& entry) { return entry.second->find_server(first->DBID); });
    if (found == clusters_.end()) return -1;
    CGCluster& cluster = *found->second;
    CGClusterServer* server = cluster.find_server(first->DBID);

    // Noted before backups go, since one of them may hold the connection.
    const bool was_connected = cluster.has_connected_server();
    unsigned long next = server->get_backup_dbid();
    // Removes the old chain behind the server. The next DBID is read before the removal destroys
    // its holder. A ring 1, 2, 3, 1 ends at the server itself; in 1, 2, 3, 2 the second 2 is no
    // longer found.
    for (CGClusterServer* backup; (backup = cluster.find_server(next)) && backup != server;) {
        next = backup->get_backup_dbid();
        cluster.remove_server(backup->get_dbid());
    }
    // Comes after the walk, which needed the old backup's DBID.
    server->update(*first);
    add_chain(cluster, descriptor, first->BackupDBID, *factory);
    // Connects anew only if the update itself cost the connection. A cluster that had none before
    // is left alone.
    return was_connected && !cluster.has_connected_server() ? cluster.handle_server_action() : 0;
}

int CGClusterManager::handle_connection_confirmation(long socket) {
    CGCluster* cluster = get_cluster_by_socket(socket);
    return cluster ? cluster->handle_connection_confirmation(socket) : 0;
}

int CGClusterManager::handle_exception(long socket) {
    CGCluster* cluster = get_cluster_by_socket(socket);
    return cluster ? cluster->handle_exception(socket) : 0;
}
