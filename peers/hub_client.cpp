#include "peers/hub_client.h"

#include <string>

#include "connection/failures.h"
#include "connection/loop.h"
#include "connection/properties.h"
#include "connection/protocols.h"
#include "connection/thrown.h"
#include "foundation/lists/xkvlist.h"
#include "peers/cluster.h"
#include "peers/peer_connection.h"
#include "peers/peer_report.h"

using namespace quorvane;

namespace {

constexpr int connect_time = 5000;  // milliseconds
constexpr int answer_time = 2000;

// Registers with the hub as soon as it is connected, and makes forms of what arrives.
class HubConnection : public PeerConnection {
public:
    // `transport` has texts only. `id` comes back from the connection library beside this object.
    int open(const CONN_ADDRESS& address, const TKVList* transport, uint64_t id = 0);
    int send(const _TQVMessage* form);
    bool was_reached() const { return stage_ != Stage::Opening; }
    bool is_registered() const { return is_connected() && stage_ == Stage::Registered; }

protected:
    virtual void registered() {}
    virtual void heard(_TQVMessage* form) = 0;

private:
    void connected() final;
    void received(const void* data, size_t size) final;
    void timed_out() final {
        if (!is_registered()) lost("no answer");
    }

    enum class Stage { Opening, Reached, Registered } stage_ = Stage::Opening;
};

int HubConnection::open(const CONN_ADDRESS& address, const TKVList* transport, uint64_t id) {
    static constexpr int keep_alive = 10;  // seconds
    stage_ = Stage::Opening;
    const XKVListOwner properties(XKVListCreate());
    XKVListAddString(properties.get(), "protocol", "addp");
    XKVListAddInt(properties.get(), "addp-timeout", keep_alive);
    XKVList* const section = transport ? XKVListCreateList(properties.get(), "transport") : nullptr;
    for (const TKVPair* pair = section ? transport->list : nullptr; pair; pair = pair->kv_next)
        XKVListAddString(section, TKVListKey(pair), TKVListStringValue(pair));
    CONN_CREATE how{};
    how.protoid = CONN_PROTO_ADDP;
    how.proto_params = properties.get();
    how.arg = id;
    return PeerConnection::open(address, how);
}

int HubConnection::send(const _TQVMessage* form) {
    const std::string packed = pack_hub_message(form);
    return !packed.empty() && PeerConnection::send(packed.data(), packed.size()) ? 0 : -1;
}

void HubConnection::connected() {
    stage_ = Stage::Reached;
    const QVMessageOwner form(qvAllocMessage());
    form->msgType = QVMSG_REGISTER;
    send(form.get());
    start_timer(connect_time);
}

// The first confirmation answers this client: before it, nobody else's messages come.
void HubConnection::received(const void* data, size_t size) {
    const QVMessageOwner form = unpack_hub_message(data, size);
    if (!form) return;
    form->hqvServer = handle();
    if (form->msgType == QVMSG_REGISTERED && stage_ != Stage::Registered) {
        stage_ = Stage::Registered;
        registered();
    }
    heard(form.get());
}

// ---- a connection with a handle ---------------------------------------------------------------------------

// The handle is the connection library's, which keeps the object that belongs to it.
class Client final : public HubConnection {
public:
    explicit Client(qvMessageCallback callback) : callback_(callback) {}

    static constexpr unsigned long id = 0x5156;  // tells these from other connections
    static Client* find(int handle) {
        auto* const connection = handle_of(handle);
        void* found = nullptr;
        if (ConnQueryConnection(connection, id, &found) >= CONN_ERROR_INIT) return nullptr;
        ConnReleaseConnection(connection);
        return static_cast<Client*>(static_cast<PeerConnection*>(found));
    }

private:
    void heard(_TQVMessage* form) override {
        if (callback_) call_application([&] { callback_(form); });
    }
    void lost(const char*) override {}

    qvMessageCallback callback_;
};

}  // namespace

int qvOpenServer(const char* host, int port, qvMessageCallback callback, TQVOpenMode mode) {
    CONN_ADDRESS name, address;
    if (ConnInitHostPortAddress(&name, host, port) >= CONN_ERROR_INIT) return -1;
    const bool waits = mode == QV_OPENMODE_SYNC;
    if (waits && ConnAddressGetSockAddr(&name, &address) >= CONN_ERROR_INIT) return -1;
    auto client = std::make_unique<Client>(callback);
    if (client->open(waits ? address : name, nullptr, Client::id) != 0) return -1;
    Client& hub = *client.release();
    const int handle = hub.handle();
    if (!waits) return handle;

    // The callback may close the connection while this waits.
    if (!hub.serve_while([&] { return hub.is_connecting(); }, connect_time)) return -1;
    if (!hub.was_reached()) {
        qvCloseServer(handle);
        return -1;
    }
    const auto unanswered = [&] { return hub.is_connected() && !hub.is_registered(); };
    return hub.serve_while(unanswered, answer_time) ? handle : -1;
}

int qvSendMessage(int handle, const _TQVMessage* form) {
    Client* client = Client::find(handle);
    return client ? client->send(form) : -1;
}

int qvCloseServer(int handle) {
    Client* client = Client::find(handle);
    if (!client) return -1;
    client->close_when_sent();
    delete client;
    return 0;
}

void add_transport(TKVList* server, XKVList* parameters) {
    XKVList* const transport = XKVListGetListValue(parameters, "transport");
    if (!server || !transport) return;
    TKVList* const copy = TKVListCreate();
    XKVListInitScanLoop(transport);
    while (const XKVPair* pair = XKVListNextPair(transport)) {
        const char* const key = XKVListKey(pair);
        if (const char* text = conn_cfg_get_main_option(transport, key, nullptr))
            TKVListAddString(copy, key, text);
    }
    TKVListInsertList(server, "transport", copy);
}

// ---- the pair ---------------------------------------------------------------------------------------------

class QVServerPair::Cluster final : public CGCluster {
public:
    Cluster(const TKVList* servers, TQVBaseConsumer* consumer, int retry_time);
    ~Cluster() override { disconnect(); }

    class Member;
    Member* registered_member() const;

private:
    void add_member(const TKVList* server, unsigned long id, TGServerRole role, unsigned long other);
    void tried(int result);  // below 0: no member is left to try, for now

    // Passes over hubs that took this client a moment ago: they would take and drop it without end.
    struct Policy final : CGClusterPolicy {
        CGClusterServer* next_server(const CGCluster& cluster) override;
    } policy_;
    TQVBaseConsumer* consumer_;  // not owned
    int retry_time_;
    Timer retry_;  // runs while no member is reachable
};

class QVServerPair::Cluster::Member final : public CGClusterServer, public HubConnection {
public:
    Member(const TGClusterServerDef& def, const char* name, const TKVList* transport, Cluster& cluster)
        : CGClusterServer(def),
          transport_(transport ? TKVListDup(transport) : nullptr),
          report_("hub", name),
          cluster_(cluster) {}

    bool rests() const { return g_clock64() < next_try_; }

    int connect(TGConnectionMode) override {
        set_conn_state(GSTL_CONNSTATE_PENDING);
        CONN_ADDRESS address;
        if (ConnInitHostPortAddress(&address, get_host(), get_port()) >= CONN_ERROR_INIT)
            return failed("its address is wrong");
        if (open(address, transport_.get()) != 0) return failed(ConnLastFailure().reason.c_str());
        set_socket(handle());
        return 0;
    }
    int disconnect() override {
        set_conn_state(GSTL_CONNSTATE_DISCONNECTED);
        if (!handle()) return 0;
        const size_t unread = leave();
        if (cluster_.consumer_) call_application([&] { cluster_.consumer_->OnLoss(unread); });
        return 0;
    }
    int handle_connection_confirmation() override {
        set_conn_state(GSTL_CONNSTATE_CONNECTED);
        return 0;
    }
    int handle_exception() override { return disconnect(); }
    size_t unsent_messages(bool ask = false) { return static_cast<size_t>(addp_unread(handle(), ask)); }

private:
    void registered() override {
        unsent_messages();  // are counted from now on
        next_try_ = g_clock64() + cluster_.retry_time_;
        report_.connected(get_host(), get_port());
        cluster_.handle_connection_confirmation(*this);
    }
    void heard(_TQVMessage* form) override {
        if (cluster_.consumer_) call_application([&] { cluster_.consumer_->OnMessage(form); });
    }
    void lost(const char* reason) override {
        TQVBaseConsumer* const consumer = cluster_.consumer_;
        const size_t unread = leave();
        cluster_.tried(failed(reason));
        if (consumer) call_application([&] { consumer->OnLoss(unread); });  // which may give up the pair
    }
    size_t leave() {                   // gives the number of messages that the hub hasn't said to have read
        constexpr int patience = 100;  // milliseconds; a hub that is well reads all in a moment
        const bool is_told = cluster_.consumer_;
        silence();
        serve_while([&] { return is_told && is_connected() && unsent_messages(true) > 0; }, patience);
        const size_t unread = is_told ? unsent_messages() : 0;
        if (unread)
            reset();  // what is sent elsewhere must not arrive here as well
        else
            close();
        return unread;
    }
    int failed(const char* reason) {
        report_.failed(get_host(), get_port(), reason);
        return cluster_.handle_exception(*this);
    }

    const KVListOwner transport_;
    PeerReport report_;
    Cluster& cluster_;
    int64_t next_try_ = 0;  // not before, by g_clock64()
};

CGClusterServer* QVServerPair::Cluster::Policy::next_server(const CGCluster& cluster) {
    CGClusterServer* next;
    while ((next = CGClusterPolicy::next_server(cluster)) && static_cast<Member*>(next)->rests())
        next->use_attempt();
    return next;
}

QVServerPair::Cluster::Cluster(const TKVList* servers, TQVBaseConsumer* consumer, int retry_time)
    : CGCluster(&policy_, GSTL_TYPE_PRIMARY_BACKUP, 0), consumer_(consumer), retry_time_(retry_time) {
    add_member(TKVListGetListValue(servers, "primary"), 1, GSTL_ROLE_PRIMARY, 2);
    add_member(TKVListGetListValue(servers, "backup"), 2, GSTL_ROLE_WARM, 1);
    tried(connect(GC_CONN_ASYNC));
}

void QVServerPair::Cluster::add_member(const TKVList* server, unsigned long id, TGServerRole role,
                                       unsigned long other) {
    if (!server) return;
    TGClusterServerDef def;
    def.DBID = id;  // of this cluster only
    def.set_host(TKVListGetStringValue(server, "host"));
    def.Port = TKVListGetIntValue(server, "port");
    def.Role = role;
    def.BackupDBID = other;
    const char* name = TKVListGetStringValue(server, "name");
    add_server(
        std::make_unique<Member>(def, name ? name : "", TKVListGetListValue(server, "transport"), *this));
}

void QVServerPair::Cluster::tried(int result) {
    if (result >= 0 || retry_.is_running()) return;
    retry_ = Loop::after(retry_time_, [this] { tried(connect(GC_CONN_ASYNC)); });
}

QVServerPair::Cluster::Member* QVServerPair::Cluster::registered_member() const {
    return get_state() == GSTL_CSTATE_CONNECTED ? static_cast<Member*>(get_current_server()) : nullptr;
}

QVServerPair::QVServerPair(const TKVList* servers, TQVBaseConsumer* consumer, int retry_time)
    : cluster_(std::make_unique<Cluster>(servers, consumer, retry_time)) {}
QVServerPair::~QVServerPair() = default;

bool QVServerPair::is_registered() const {
    return cluster_->registered_member() != nullptr;
}
bool QVServerPair::is_connecting() const {
    return cluster_->get_state() == GSTL_CSTATE_PENDING;
}
int QVServerPair::send(const _TQVMessage* form) {
    Cluster::Member* hub = cluster_->registered_member();
    return hub ? hub->send(form) : -1;
}
size_t QVServerPair::unsent() const {
    const Cluster::Member* hub = cluster_->registered_member();
    return hub ? hub->unsent() : 0;
}
size_t QVServerPair::unsent_messages(bool ask) {
    Cluster::Member* hub = cluster_->registered_member();
    return hub ? hub->unsent_messages(ask) : 0;
}
