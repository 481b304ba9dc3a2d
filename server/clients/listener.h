// The thread on which all client traffic happens: it listens on the application's ports, accepts clients,
// hands on what they send, and drops those that don't take what they asked for.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>

#include "connection/loop.h"
#include "peers/agent_client.h"
#include "server/application.h"
#include "server/clients/client.h"
#include "server/clients/dispatcher.h"
#include "server/clients/listening_ports.h"
#include "server/clients/subscriptions.h"
#include "server/service.h"

enum TGWorkMode : int { MODE_PRIMARY = 0, MODE_BACKUP = 1 };

class CGQVNetListener : public CGService {
public:
    CGQVNetListener();
    ~CGQVNetListener() override;

    // The main thread's side. The thread lives from create() to destroy(), and has ports and clients from
    // start() to stop().
    int create(SharedHost host, SharedApplication application, int backlog);
    int start() override;
    int stop() override;  // clients that read still get what was meant for them
    int destroy() override;
    void follow(SharedHost host, SharedApplication application);

    // Any thread. A backup has no clients. Only here is known which of the two this server is.
    TGWorkMode mode() const { return mode_; }
    bool set_mode(TGWorkMode mode);  // false: it is that already
    void send_own_event(int id, std::string text);

private:
    using CGService::create;
    void close();

    int eventsHandler(CONN_EVENT* event);
    int accept(CONN_HANDLE* connection);
    void lose(CONN_EVENT* event);
    void tell_dropped(CONN_HANDLE* connection, const char* fault);
    void unregisterClientConnection(CONN_HANDLE* connection, int closeFlags);
    // Until `stay` says that they needn't leave any more.
    void hear_clients_out(std::chrono::steady_clock::time_point latest, const std::function<bool()>& stay);
    void keep_clients();
    void disconnect_clients();
    void tidy_subscriptions();

    std::optional<quorvane::Loop> loop_;
    std::atomic<TGWorkMode> mode_ = MODE_BACKUP;  // until the server knows better

    // The thread's own, like all below.
    SharedHost host_;
    SharedApplication application_;
    int backlog_ = 0;
    ListeningPorts ports_;
    std::optional<SignsOfLife> signs_of_life_;

    CGQVSubscriptionManager subscriptions_;
    CGQVMessageDispatcher dispatcher_{subscriptions_};
    quorvane::Timer tidying_;
    std::unordered_map<CONN_HANDLE*, std::shared_ptr<CGQVClientProxy>> clients_;
    // No longer clients, but still being sent what was meant for them.
    struct Leaving {
        size_t waiting;  // bytes, when last looked at
        std::string address;
    };
    std::unordered_map<CONN_HANDLE*, Leaving> closing_;
};
