// The server's life: start against the configuration service, the main loop, and the stop.
#pragma once

#include <atomic>
#include <list>

#include "connection/loop.h"
#include "foundation/threads/told_once.h"
#include "server/clients/listener.h"
#include "server/configuration/configuration.h"
#include "server/service.h"

extern int g_conn_startup_mode;  // the connection library's threading mode, as the program chose it

class CGServerManager : public CGCfgConnection {
public:
    static CGServerManager* instance();

    // Runs the server until it is shut down: 0, or -1 when it did not start.
    int run(const TGCfgConnectInfo& info);
    void shutdown();  // any thread, and signal handlers

    TGWorkMode get_current_mode() const { return listener_.mode(); }
    void register_timer(unsigned long msec, unsigned long arg, CGTimerCallback* callback);  // any thread

private:
    bool read_configuration(const TGCfgConnectInfo& info);
    bool start();
    bool is_port_taken();
    void stop();
    void wait(int milliseconds);
    void tell_signal();

    // On the agent's thread, so that a silent Kestrin delays no switch-over. 1 when the mode is one that the
    // server has.
    int SVKChangeRunmode(int newmode);
    void own_objects_changed() override;
    void objects_changed() override;
    void tell_misspelt_options();

    quorvane::Loop loop_;  // the main thread's
    std::atomic<bool> is_started_ = false;
    std::list<quorvane::Timer> timers_;  // that others asked for
    CGQVNetListener listener_;
    quorvane::ToldOnce misspelt_options_;
};
