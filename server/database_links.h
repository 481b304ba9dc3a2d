// How this server reaches the log database: copies of its own application and host, of the database access
// server that it connects to, and of the servers behind that one. The database access code takes hosts, ports
// and connection parameters from here. Main thread.
#pragma once

#include "foundation/lists/xkvlist.h"
#include "server/application.h"

class CGClientToServerLinks {
public:
    void SetClient(ApplicationOwner app, HostOwner host);  // without a host: one named "Unknown"
    void UpdateClient(CfgDeltaApplication* delta);

    void SetDAP(ApplicationOwner dap);  // the database access server
    void RemoveConnection();            // forgets it
    const CfgApplication* GetDAP() const { return access_.get(); }

    void SetServer(ApplicationOwner app, HostOwner host);  // as primary or backup, whichever it says it is

    // Where a database server listens for us: each text is cut to 255 characters, and the buffers hold 256.
    // For one that isn't known "unknown", "-1" and "".
    void GetConnInfo(unsigned long dbid, char* host, char* port, char* name) const;
    // The parameters to connect to it, which stay this object's; nothing when there are none.
    XKVList* GetConnList(unsigned long dbid);

private:
    struct Server {
        ApplicationOwner application;
        HostOwner host;
    };
    const Server* find_server(unsigned long dbid) const;
    CfgConnInfo* connection() const;  // to the access server

    Server client_, primary_, backup_;
    ApplicationOwner access_;
    XKVListOwner parameters_;
};

extern CGClientToServerLinks CGDServerLinks;
