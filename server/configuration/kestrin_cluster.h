// The configuration service as a pair: it starts with the one address that the command line names, and
// becomes the real pair once a server has told who it and its backup are. That may change at any time.
#pragma once

#include <map>
#include <string>

#include "configuration/cfgoper.h"
#include "peers/cluster.h"
#include "peers/peer_report.h"
#include "server/application.h"

// How this server presents itself to the configuration service.
struct TGCfgConnectInfo {
    int type = 0;  // CfgAppType
    std::string host;
    int port = 0;
    std::string appName;
    int argc = 0;  // the command line, which may hold properties for the connection
    char** argv = nullptr;
};

// Who is told what becomes of the connection, and reads what is needed for it. Main thread.
class CGCfgBaseConsumer {
public:
    virtual void OnConnect() = 0;            // after each confirmed connection
    virtual void OnDisconnect() = 0;         // the current server was lost; another may follow at once
    virtual void OnClusterDisconnect() = 0;  // no server could be reached
    virtual void OnEvent(_CfgEvent* event) = 0;

    // What is known of them. When one of these changes, the consumer calls learn_pair().
    virtual SharedApplication GetCfgApplication(unsigned long dbid) = 0;
    virtual SharedHost GetCfgHost(unsigned long dbid) = 0;

protected:
    ~CGCfgBaseConsumer() = default;
};

class CGCfgCluster;

struct KestrinAddress {
    std::string host;
    int port = 0;
    bool operator==(const KestrinAddress&) const = default;
};

class CGCfgClusterServer : public CGClusterServer {
public:
    CGCfgClusterServer(const TGClusterServerDef& def, const TGCfgConnectInfo& info)
        : CGClusterServer(def), info_(info) {}

    int connect(TGConnectionMode mode) override;
    int disconnect() override;
    int handle_connection_confirmation() override;
    int handle_exception() override;

    unsigned long get_connection_error() const { return error_; }  // of the last attempt: an error word
    void setServerName(const std::string& name) { report_.set_name(name); }
    void set_cluster(CGCfgCluster* cluster) { cluster_ = cluster; }

private:
    int open(const KestrinAddress& place);

    const TGCfgConnectInfo& info_;
    CGCfgCluster* cluster_ = nullptr;
    quorvane::PeerReport report_{"Kestrin", ""};
    bool was_just_lost_ = false;  // the next attempt follows at once, and may meet a server that is ending
    unsigned long error_ = 0;
};

class CGCfgCluster : public CGCluster {
public:
    CGCfgCluster(CGClusterPolicy* policy, TClusterType type, int server_type)
        : CGCluster(policy, type, server_type) {}

    void register_server(CGClusterServer* server) override;
    int on_connect(CGClusterServer* server) override;
    int handle_server_action() override {
        return pause_.is_running() ? -1 : CGCluster::handle_server_action();
    }

    // Starts anew with one server. -1, changing nothing, without a host, port or factory or while connected.
    int set_bootstrap_server(const char* host, int port, CGClusterFactory* factory);
    void set_consumer(CGCfgBaseConsumer* consumer) { consumer_ = consumer; }
    CGCfgBaseConsumer* get_consumer() const { return consumer_; }
    void learn_pair();  // from the connected server; what isn't known stays as it was
    void note_connection();
    bool note_loss();  // whether it makes sense to try another one now
    // Where a member was reached last. Its own object may name a place that can't be reached from here.
    KestrinAddress& last_address(unsigned long number) { return last_addresses_[number]; }

private:
    bool is_as_told(unsigned long number, const CGClusterDescriptor& pair) const;
    SharedApplication load_server_info(unsigned long dbid, TGClusterServerDef& def);

    CGClusterFactory* factory_ = nullptr;
    CGCfgBaseConsumer* consumer_ = nullptr;
    // By the servers' numbers in this cluster.
    std::map<unsigned long, std::string> names_;
    std::map<unsigned long, KestrinAddress> last_addresses_;

    quorvane::Timer is_fresh_, pause_;  // run while the connection is new, and while nobody is tried
    int brief_connections_ = 0;         // in a row
};

class CGCfgClusterFactory : public CGClusterFactory {
public:
    explicit CGCfgClusterFactory(const TGCfgConnectInfo& info) : info_(info) {}
    std::unique_ptr<CGCluster> make_cluster(CGClusterPolicy* policy, TClusterType type,
                                            int server_type) override {
        return std::make_unique<CGCfgCluster>(policy, type, server_type);
    }
    std::unique_ptr<CGClusterServer> make_server(const TGClusterServerDef& def) override {
        return std::make_unique<CGCfgClusterServer>(def, info_);
    }

private:
    const TGCfgConnectInfo& info_;
};
