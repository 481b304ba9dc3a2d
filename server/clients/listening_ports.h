// The server's listening ports, as its application object tells them. What can't be opened is tried again
// until it can, and the agent hears whether any port is open.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "connection/loop.h"
#include "foundation/lists/xkvlist.h"
#include "server/application.h"

class ListeningPorts {  // on the thread of one loop
public:
    // Events of the ports and of the connections that they accept go there, with the cookie.
    ListeningPorts(CONN_EVENT_PROC on_event, void* cookie) : on_event_(on_event), cookie_(cookie) {}

    // Makes the open ports those that the objects name.
    void follow(const CfgHost& host, const CfgApplication& application, int backlog);
    void close();

private:
    struct Port {
        std::string id;
        int number = 0;
        XKVListOwner parameters;
        std::string description;  // the parameters, as text
        CONN_HANDLE* handle = nullptr;
        std::string fault;  // why it isn't open
    };

    static Port describe(const CfgHost& host, const CfgApplication& application, const CfgPortInfo& port,
                         int backlog);
    void open_missing();
    std::string open(Port& port) const;
    static void close(Port& port);

    CONN_EVENT_PROC on_event_;
    void* cookie_;
    std::string server_name_;
    int backlog_ = 0;
    std::list<Port> ports_;
    quorvane::Timer retry_;
    std::optional<bool> is_any_open_;  // as the agent was told
};
