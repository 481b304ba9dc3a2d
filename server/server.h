// The server's life: start against the configuration service, the main loop, and the stop.
#pragma once

#include <atomic>
#include <map>

#include "peers/cluster.h"
#include "server/configuration.h"
#include "server/listener.h"
#include "server/service.h"
#include "server/storage.h"

// What section "messages" of the application's options sets; the table in server.cpp has names, defaults and
// ranges.
struct ServerOptions {
    int db_storage;
    int dbthread;      // the in-process database server
    int polldbthread;  // the main loop polls it
    int db_binding;
    int id_range;         // of the message ids that the log database hands out
    int id_range_growth;  // percent
    int request_queue_size;
    unsigned long log_queue_size;
    unsigned long log_queue_exp_time;
    unsigned long log_queue_response;
};

class CGServerManager : public CGCfgConnection {
public:
    static CGServerManager* instance();

    // Runs the server until it is shut down: 0, or -1 when it did not start.
    int run(const TGCfgConnectInfo& info);
    void shutdown() { is_started_ = false; }  // any thread, and signal handlers
    bool is_started() const { return is_started_; }

    const ServerOptions& options() const { return options_; }
    TGWorkMode get_current_mode() const { return mode_; }
    void register_timer(unsigned long msec, unsigned long arg, CGTimerCallback* callback);  // any thread

private:
    struct TimerRequest {
        unsigned long milliseconds, arg;
        CGTimerCallback* callback;
    };

    bool read_configuration(const TGCfgConnectInfo& info);
    bool start();
    bool is_port_taken();
    void stop();
    void handle_service_timer();
    void tell_signal();

    ServerOptions read_options() const;
    void set_current_mode(TGWorkMode mode) override;
    void application_changed() override;
    CGQVNetListener& listener() override { return listener_; }

    void find_access_server();
    void GetClusterInfo(unsigned long primaryDBID);
    void add_database_server(ApplicationOwner application, HostOwner host, TGServerRole role);
    bool open_storage();

    std::atomic<bool> is_started_ = false;
    Mailbox<TimerRequest> timer_requests_;
    std::map<unsigned long, TimerRequest> timers_;  // armed, by the number that the library's timer carries
    unsigned long last_timer_ = 0;

    ServerOptions options_{};
    TGWorkMode mode_ = MODE_BACKUP;
    CGQVNetListener listener_;

    ApplicationOwner access_server_;        // the way to the log database, if the application has one
    TGDBDescriptor database_;               // as that server describes it
    CGClusterDescriptor database_servers_;  // the primary first, then its backups
};
