// The server's side of the configuration service: reads its own objects and those that they name, keeps
// connected, and turns changes into what the server does about them. Main thread.
#pragma once

#include <functional>

#include "foundation/lists/kvlist.h"
#include "peers/agent_client.h"
#include "server/application.h"
#include "server/configuration/kestrin_cluster.h"
#include "server/configuration/known_objects.h"

class CGCfgConnection : protected CGCfgBaseConsumer {
public:
    CGCfgConnection();
    virtual ~CGCfgConnection();

    // Connects, and waits for the own application and host, which alone are needed. 0, or an error word;
    // without the own application 0, too: GetMainCfgApp() tells.
    unsigned long GetConfiguration(const TGCfgConnectInfo& info);
    bool CfgConnected() const;
    int GetHandle() const;  // 0 while there is no connection

    const CGCfgApplication* GetMainCfgApp() const { return application_ ? &main_ : nullptr; }
    const CfgHost* GetThisCfgHost() const { return host_.get(); }

    SharedApplication GetCfgApplication(unsigned long dbid) override { return objects_.application(dbid); }
    SharedHost GetCfgHost(unsigned long dbid) override { return objects_.host(dbid); }
    // The first application of that type among those that `application` connects to.
    SharedApplication GetCfgConnection(const CfgApplication* application, int type);

    // The agent asks for another run mode on its own thread.
    void SetupSVKLayer(TAppRunMode runMode, TAppLiveStatus status, int (*change_run_mode)(int));

protected:
    // From here on the next two are called, now and whenever something has changed.
    void follow_changes();
    virtual void own_objects_changed() = 0;  // application_ or host_
    virtual void objects_changed() = 0;      // any that was looked up there

    KnownObjects::Lack take_lack() { return objects_.take_lack(); }  // of what was looked up since

    SharedApplication application_;
    SharedHost host_;  // nothing for an application that isn't assigned to one

private:
    void OnConnect() override;
    void OnDisconnect() override { objects_.pause(); }
    void OnClusterDisconnect() override;
    void OnEvent(_CfgEvent* event) override { objects_.take(*event); }

    unsigned long ConnectToConfiguration();
    unsigned long connection_error() const;
    void ReConnect(int delay);

    // Looks up until Kestrin has answered: false when it takes long.
    bool wait_for_objects(const std::function<void()>& look_up);
    void hand_out();
    void take_own_objects();
    KVListOwner find_log_cluster();
    int agent_port() const;

    TGCfgConnectInfo info_;
    CGCfgClusterFactory factory_{info_};
    CGClusterPolicy policy_;
    CGCfgCluster* cluster_;  // the cluster manager's
    CGCfgApplication main_;
    KVListOwner log_cluster_;
    KnownObjects objects_{[this] { hand_out(); }};
    bool follows_changes_ = false;
    quorvane::Timer reconnect_;
};
