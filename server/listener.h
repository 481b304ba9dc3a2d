// The thread on which all client traffic happens: it listens on the application's ports, accepts clients,
// hands on what they send, and drops those that don't take what they asked for.
#pragma once

#include <atomic>
#include <future>
#include <list>
#include <memory>
#include <thread>
#include <unordered_map>
#include <unordered_set>
#include <variant>

#include "configuration/items/cfgalloc.h"
#include "connection/connlib.h"
#include "server/application.h"
#include "server/client.h"
#include "server/dispatcher.h"
#include "server/mailbox.h"
#include "server/service.h"
#include "server/subscriptions.h"

enum TGWorkMode : int { MODE_PRIMARY = 0, MODE_BACKUP = 1 };

struct FreeDelta {
    void operator()(CfgDeltaApplication* delta) const { ConfFreeObject(CFGApplication, delta, 1); }
    void operator()(CfgDeltaHost* delta) const { ConfFreeObject(CFGHost, delta, 1); }
};
using ApplicationDelta = std::unique_ptr<CfgDeltaApplication, FreeDelta>;
using HostDelta = std::unique_ptr<CfgDeltaHost, FreeDelta>;

class CGQVNetListener : public CGService {
public:
    ~CGQVNetListener() override;

    // The main thread's side. The listener keeps copies of both objects.
    int create(const CfgHost* host, const CfgApplication* application, int backlog);
    int start() override;  // 0 when its ports are open; -1 when its thread has ended instead
    int stop() override;   // drops all clients and waits for the thread's end
    void set_mode(TGWorkMode mode) { mode_ = mode; }  // a backup has no clients
    void change(ApplicationDelta delta) { changes_.post(std::move(delta)); }
    void change(HostDelta delta) { changes_.post(std::move(delta)); }

private:
    using Change = std::variant<ApplicationDelta, HostDelta>;
    struct Port {
        Item description;  // a CfgPortInfo, as it was when the port was opened
        CONN_HANDLE* handle;
    };

    void svc(std::promise<bool> opened);
    bool open(CONN_HTIMER*& heartbeat);
    void serve();
    void close(CONN_HTIMER*& heartbeat);

    int eventsHandler(CONN_EVENT* event);
    int accept(CONN_HANDLE* connection);
    void take_requests(CONN_EVENT* event);
    void drop_later(CONN_HANDLE* connection, const char* fault);
    void drop_overdue_clients();
    void unregisterClientConnection(CONN_HANDLE* connection, int closeFlags);
    void disconnect_clients();

    int adjust_ports(bool all_anew);
    CONN_HANDLE* registerListeningPort(CfgPortInfo* port);
    void close_port(const Port& port);
    void apply_changes();
    void forward_own_events();

    HostOwner host_;  // the listener's own, like all below; changed by its thread only
    ApplicationOwner application_;
    int backlog_ = 0;
    std::list<Port> ports_;

    CGQVSubscriptionManager subscriptions_;
    CGQVMessageDispatcher dispatcher_{subscriptions_};
    std::unordered_map<CONN_HANDLE*, std::unique_ptr<CGQVClientProxy>> clients_;
    std::vector<CONN_HANDLE*> overdue_;  // clients to drop once no event is being handled
    // No longer clients, but still being sent what was meant for them.
    std::unordered_set<CONN_HANDLE*> closing_;

    std::thread thread_;
    std::atomic<bool> is_started_ = false;
    std::atomic<TGWorkMode> mode_ = MODE_PRIMARY;
    Mailbox<Change> changes_;
};
