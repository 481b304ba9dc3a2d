// The server's side of the configuration service: reads its own objects and those that they name, keeps
// connected, and turns changes into what the server does about them. Main thread.
#pragma once

#include <functional>

#include "foundation/lists/kvlist.h"
#include "peers/agent_client.h"
#include "server/application.h"
#include "server/kestrin_cluster.h"
#include "server/listener.h"

// Objects as a connection reads them; nothing for one that isn't there.
ApplicationOwner read_application(int handle, unsigned long dbid);
HostOwner read_host(int handle, unsigned long dbid);

class CGCfgConnection : protected CGCfgBaseConsumer {
public:
    CGCfgConnection();
    virtual ~CGCfgConnection();

    // Connects and reads the own application and host, and where the own log goes. 0, or an error word;
    // without the own application 0, too: GetMainCfgApp() tells.
    unsigned long GetConfiguration(const TGCfgConnectInfo& info);
    bool CfgConnected() const;
    int GetHandle() const;  // 0 while there is no connection

    const CGCfgApplication* GetMainCfgApp() const { return application_ ? &main_ : nullptr; }
    const CfgHost* GetThisCfgHost() const { return host_.get(); }

    ApplicationOwner GetCfgApplication(unsigned long dbid);
    HostOwner GetCfgHost(unsigned long dbid);
    // The first application of that type among those that `application` connects to.
    ApplicationOwner GetCfgConnection(const CfgApplication* application, int type);

    void SetupSVKLayer(TAppRunMode runMode, TAppLiveStatus status);
    int SVKChangeRunmode(int newmode);  // 1 when the mode is one that the server has

protected:
    virtual void set_current_mode(TGWorkMode mode) = 0;
    virtual void application_changed() = 0;                          // the own application
    virtual void other_application_changed(unsigned long dbid) = 0;  // 0: any may have changed
    virtual CGQVNetListener& listener() = 0;

    ApplicationOwner application_;
    HostOwner host_;  // nothing for an application that isn't assigned to one

private:
    void OnConnect() override;
    void OnDisconnect() override {}
    void OnClusterDisconnect() override;
    void OnEvent(_CfgEvent* event) override;

    unsigned long ConnectToConfiguration();
    unsigned long connection_error() const;
    void ReConnect(unsigned long delay);
    void subscribe(int type);
    void take_missed_changes();

    void take_application_delta(CfgDeltaApplication* delta);
    void take_host_delta(CfgDeltaHost* delta);
    void take_host_assignment(unsigned long dbid);
    KVListOwner find_log_cluster();
    int agent_port() const;

    TGCfgConnectInfo info_;
    CGCfgClusterFactory factory_{info_};
    CGClusterPolicy policy_;
    CGCfgCluster* cluster_;  // the cluster manager's
    CGCfgApplication main_;
    KVListOwner log_cluster_;
};
