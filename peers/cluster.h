// Groups of redundant servers, of which one is to be connected: the members, the rule that picks the next one
// to try, and the process's clusters by id. A member knows how to connect itself; the cluster knows when.
//
// The life of a connection: connect() picks a member; its connect() starts or makes the connection and
// reports the outcome, at once or later, through handle_connection_confirmation() or handle_exception() with
// itself. Whoever has only the member's socket gives that.
#pragma once

#include <memory>
#include <utility>
#include <vector>

enum TClusterType : int { GSTL_TYPE_PRIMARY_BACKUP = 1 };
enum TGServerRole : int { GSTL_ROLE_PRIMARY = 1, GSTL_ROLE_WARM = 3 };
enum TGConnState : int {
    GSTL_CONNSTATE_DISCONNECTED = 0,
    GSTL_CONNSTATE_PENDING = 1,
    GSTL_CONNSTATE_CONNECTED = 2
};
enum TGClusterState : int {
    GSTL_CSTATE_CONNECTED = 0,
    GSTL_CSTATE_PENDING = 1,
    GSTL_CSTATE_DISCONNECTED = 2
};
enum TGConnectionMode : int { GC_CONN_SYNC = 0, GC_CONN_ASYNC = 1 };

struct TGClusterServerDef {
    unsigned long DBID = 0;
    char HostName[256] = "";
    int Port = 0;
    int Timeout = 0;
    int Attempts = 1;  // below 1 counts as 1
    TGServerRole Role = GSTL_ROLE_PRIMARY;
    unsigned long BackupDBID = 0;  // 0: none

    void set_host(const char* name);  // cuts what is too long
};

// What a cluster is to consist of. The first definition is the member that a chain of backups starts from.
class CGClusterDescriptor {
public:
    void clear() { servers_.clear(); }
    int add_server(const TGClusterServerDef& def);  // 0, or -1 when the DBID is there already
    int get_count() const { return static_cast<int>(servers_.size()); }
    const TGClusterServerDef* get_first_server() const { return servers_.empty() ? nullptr : &servers_[0]; }
    const TGClusterServerDef* find_server(unsigned long dbid) const;

private:
    std::vector<TGClusterServerDef> servers_;
};

class CGClusterServer {
public:
    explicit CGClusterServer(const TGClusterServerDef& def) { update(def); }
    virtual ~CGClusterServer() = default;
    CGClusterServer(const CGClusterServer&) = delete;
    CGClusterServer& operator=(const CGClusterServer&) = delete;

    // All answer 0, or more, on success and -1 on failure.
    virtual int connect(TGConnectionMode) { return 0; }
    virtual int disconnect() { return 0; }
    virtual int handle_connection_confirmation() { return 0; }
    virtual int handle_exception() { return 0; }

    void update(const TGClusterServerDef& def);  // keeps the connection
    const char* get_host() const { return def_.HostName; }
    int get_port() const { return def_.Port; }
    int get_timeout() const { return def_.Timeout; }
    unsigned long get_dbid() const { return def_.DBID; }
    unsigned long get_backup_dbid() const { return def_.BackupDBID; }
    TGServerRole get_role() const { return def_.Role; }

    long get_socket() const { return socket_; }
    void set_socket(long socket) { socket_ = socket; }
    long get_handler() const { return handler_; }
    void set_handler(long handler) { handler_ = handler; }
    TGConnState get_conn_state() const { return state_; }
    void set_conn_state(TGConnState state) { state_ = state; }

    int get_attempts_left() const { return attempts_left_; }
    void use_attempt() { attempts_left_--; }
    void reset_attempts();

private:
    TGClusterServerDef def_;
    int attempts_left_ = 0;
    long socket_ = 0;  // owned only while pending or connected
    long handler_ = 0;
    TGConnState state_ = GSTL_CONNSTATE_DISCONNECTED;
};

class CGCluster;

// Picks the member to connect: the primary first, then along the chain of backups and round again, passing
// over members without attempts left. Nobody while a member is connected or when all attempts are used up.
class CGClusterPolicy {
public:
    virtual ~CGClusterPolicy() = default;
    virtual CGClusterServer* next_server(const CGCluster& cluster);
};

class CGCluster {
public:
    CGCluster(CGClusterPolicy* policy, TClusterType type, int server_type)
        : policy_(policy), type_(type), server_type_(server_type) {}
    virtual ~CGCluster() = default;
    CGCluster(const CGCluster&) = delete;
    CGCluster& operator=(const CGCluster&) = delete;

    // Connects the member that the policy names; its result, or -1 when it names none.
    virtual int handle_server_action();
    virtual void register_server(CGClusterServer*) {}    // a member was added
    virtual void unregister_server(CGClusterServer*) {}  // a member is about to go
    virtual int on_connect(CGClusterServer* server) { return server->connect(mode_); }
    virtual int on_disconnect(CGClusterServer* server) { return server->disconnect(); }

    int connect(TGConnectionMode mode);  // with fresh attempts
    int disconnect();
    int handle_connection_confirmation(CGClusterServer& server);
    int handle_exception(CGClusterServer& server);    // goes on with the next member; -1 when none is left
    int handle_connection_confirmation(long socket);  // 0 when no member has the socket
    int handle_exception(long socket);
    void reset_connection_attempts();

    int add_server(std::unique_ptr<CGClusterServer> server);  // 0, or -1 for none or a DBID already there
    int remove_server(unsigned long dbid);
    CGClusterServer* get_first_server() const;
    CGClusterServer* get_next_server(const CGClusterServer* server) const;
    CGClusterServer* find_server(unsigned long dbid) const;
    CGClusterServer* get_current_server() const { return current_; }  // the one tried last
    bool exist_server_with_socket(long socket) const { return server_with_socket(socket) != nullptr; }
    bool has_connected_server() const;
    int get_count() const { return static_cast<int>(servers_.size()); }

    TGClusterState get_state() const { return state_; }
    TGConnectionMode get_mode() const { return mode_; }
    TClusterType get_type() const { return type_; }
    int get_server_type() const { return server_type_; }

private:
    CGClusterServer* server_with_socket(long socket) const;
    void settle();  // a cluster without a connected or pending member is disconnected

    CGClusterPolicy* policy_;  // not owned
    TClusterType type_;
    int server_type_;
    std::vector<std::unique_ptr<CGClusterServer>> servers_;
    CGClusterServer* current_ = nullptr;
    TGClusterState state_ = GSTL_CSTATE_DISCONNECTED;
    TGConnectionMode mode_ = GC_CONN_SYNC;
};

class CGClusterFactory {
public:
    virtual ~CGClusterFactory() = default;
    virtual std::unique_ptr<CGCluster> make_cluster(CGClusterPolicy* policy, TClusterType type,
                                                    int server_type) {
        return std::make_unique<CGCluster>(policy, type, server_type);
    }
    virtual std::unique_ptr<CGClusterServer> make_server(const TGClusterServerDef& def) = 0;
};

// The clusters of the main thread. Sockets of different clusters may be equal: they are searched in the order
// of creation, so whoever holds a cluster calls that instead.
class CGClusterManager {
public:
    static CGClusterManager* instance();

    bool exist_cluster(int id) const { return get_cluster(id) != nullptr; }
    CGCluster* get_cluster(int id) const;
    CGCluster* get_cluster_by_socket(long socket) const;

    // Nothing when the id exists. With a descriptor, its first server and the chain of its backups are added.
    CGCluster* create_cluster(CGClusterPolicy* policy, TClusterType type, int server_type, int id,
                              CGClusterFactory* factory);
    CGCluster* create_cluster(CGClusterPolicy* policy, TClusterType type, int server_type, int id,
                              const CGClusterDescriptor* descriptor, CGClusterFactory* factory);
    void remove_cluster(int id);

    // Gives the cluster that holds the descriptor's first server the members that the descriptor tells,
    // keeping that server's connection. -1 when there is no such cluster or no member could be connected
    // again.
    int update_cluster(const CGClusterDescriptor& descriptor, CGClusterFactory* factory);

    int handle_connection_confirmation(long socket);  // 0 when no cluster has the socket
    int handle_exception(long socket);

private:
    std::vector<std::pair<int, std::unique_ptr<CGCluster>>> clusters_;
};
