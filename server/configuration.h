// The server's side of the configuration service: reads its own objects and those that they name, keeps
// connected, and turns changes into what the server does about them. Main thread.
#pragma once

#include <set>
#include <utility>

#include "foundation/lists/kvlist.h"
#include "peers/agent_client.h"
#include "server/application.h"
#include "server/kestrin_cluster.h"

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

    ApplicationOwner GetCfgApplication(unsigned long dbid) override;
    HostOwner GetCfgHost(unsigned long dbid) override;
    // The first application of that type among those that `application` connects to.
    ApplicationOwner GetCfgConnection(const CfgApplication* application, int type);

    // The agent asks for another run mode on its own thread.
    void SetupSVKLayer(TAppRunMode runMode, TAppLiveStatus status, int (*change_run_mode)(int));

protected:
    // Ours, or any that was read from here. It reads what it needs: what seems to be missing may be there
    // when not all could be read, and then this is called again.
    virtual void objects_changed() = 0;
    bool has_read_all() const { return has_read_all_; }
    void read_objects();
    virtual void own_objects_changed() = 0;  // before anything is read

    SharedApplication application_;
    SharedHost host_;  // nothing for an application that isn't assigned to one

private:
    void OnConnect() override;
    void OnDisconnect() override {}
    void OnClusterDisconnect() override;
    void OnEvent(_CfgEvent* event) override;

    unsigned long ConnectToConfiguration();
    unsigned long connection_error() const;
    void tell_wrong_key(unsigned long error) const;
    void ReConnect(int delay);
    void subscribe(int type);
    void ask_for_life();
    void take_missed_changes();

    void take(SharedApplication application, SharedHost host);
    void hand_out();
    template <class Owner>
    Owner read(int type, unsigned long dbid);
    KVListOwner find_log_cluster();
    int agent_port() const;

    TGCfgConnectInfo info_;
    CGCfgClusterFactory factory_{info_};
    CGClusterPolicy policy_;
    CGCfgCluster* cluster_;  // the cluster manager's
    CGCfgApplication main_;
    KVListOwner log_cluster_;
    std::set<std::pair<int, unsigned long>> read_;  // other objects that count, by type and DBID
    bool has_read_all_ = true;                      // since the last hand-out began
    bool misses_changes_ = false;                   // of the own objects: they are to be read anew
    Timer reconnect_, read_again_, pulse_;
};
