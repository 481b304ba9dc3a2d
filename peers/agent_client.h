// The client of Stavik, the agent that watches over the applications of a host: it learns our status, asks
// for the run mode, and gets signs of life from the threads that registered.
#pragma once

#include "configuration/cfglib.h"
#include "connection/loop.h"

enum TAppLiveStatus : int {
    ODW_APP_STATUS_UNKNOWN = 0,
    ODW_APP_STATUS_STOPPED = 1,
    ODW_APP_STATUS_STOP_TRANSITION = 2,
    ODW_APP_STATUS_STOP_PENDING = 3,
    ODW_APP_STATUS_START_TRANSITION = 4,
    ODW_APP_STATUS_START_PENDING = 5,
    ODW_APP_STATUS_RUNNING = 6,
    ODW_APP_STATUS_INITIALIZING = 7,
    ODW_APP_STATUS_SERVICE_UNAVAILABLE = 8,
    ODW_APP_STATUS_SUSPENDING = 9,
    ODW_APP_STATUS_SUSPENDED = 10,
};

enum TAppRunMode : int {
    APP_RUNMODE_PRIMARY = 0,
    APP_RUNMODE_BACKUP = 1,
    APP_RUNMODE_EXIT = 2,
    APP_RUNMODE_BACKUPHOT = 3,
    APP_RUNMODE_BACKUPWARM = 4,
};

using SVKRunModeCallback = int (*)(int newmode);  // 1: the mode is taken

// Opens the link to the agent on this host. It has a thread of its own, on which the callback runs, so that
// nothing else delays what the agent asks for. Waits up to 2 s; 1 when connected, else 0: a missing or lost
// link is tried again every `checkInterval` seconds. Ports below 2000 mean that there is no agent.
int Open_SVKLayerCfg(int port, const _CfgApplication* application, int checkInterval, TAppRunMode runMode,
                     TAppLiveStatus status, SVKRunModeCallback callback, int reserved);
// Tells the agent that the application ends in order. The callback may do it, too; none runs afterwards.
int Close_SVKLayer();

// Any thread. Running, unavailable, suspending and suspended are told, others ignored. -1 while there is no
// link: it is told later.
int SVKLayer_AppLiveStatusChanged(TAppLiveStatus status);
// The agent of this host is to be found on another port from now on. An open link stays; -1 for another host.
int SVKLayer_ChangePort(const char* hostName, int port, int reserved);

struct _ThreadRegistrationParams_T {
    const char* id;
    unsigned long thread_class;
    unsigned flags;
};

// For the calling thread: 0 or -1.
int SVKLayer_ThreadMonitoring_Register(const _ThreadRegistrationParams_T* params);
int SVKLayer_ThreadMonitoring_Alive();
int SVKLayer_ThreadMonitoring_UnRegister();

// Registers the thread of a loop, on which it lives, and shows the agent every second that the loop turns.
class SignsOfLife {
public:
    SignsOfLife(quorvane::Loop& loop, const _ThreadRegistrationParams_T& params);
    ~SignsOfLife();

private:
    quorvane::Timer timer_;
};

const char* svklib_get_version_info();
