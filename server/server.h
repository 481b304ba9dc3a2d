// The server's life: start against the configuration service, the main loop, and the stop.
#pragma once

#include <atomic>
#include <map>
#include <set>

#include "server/configuration.h"
#include "server/listener.h"
#include "server/service.h"

class CGServerManager : public CGCfgConnection {
public:
    static CGServerManager* instance();

    // Runs the server until it is shut down: 0, or -1 when it did not start.
    int run(const TGCfgConnectInfo& info);
    void shutdown() { is_started_ = false; }  // any thread, and signal handlers
    bool is_started() const { return is_started_; }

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

    void set_current_mode(TGWorkMode mode) override;
    void application_changed() override { follow_log_database(); }
    void other_application_changed(unsigned long dbid) override;
    CGQVNetListener& listener() override { return listener_; }

    void follow_log_database();

    std::atomic<bool> is_started_ = false;
    Mailbox<TimerRequest> timer_requests_;
    std::map<unsigned long, TimerRequest> timers_;  // armed, by the number that the library's timer carries
    unsigned long last_timer_ = 0;

    TGWorkMode mode_ = MODE_BACKUP;
    CGQVNetListener listener_;
    std::set<unsigned long> database_servers_;  // the applications on the way to the log database
};
