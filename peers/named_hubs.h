// The hubs that an application's object at Kestrin names.
#pragma once

#include <functional>
#include <memory>

#include "configuration/cfglib.h"
#include "foundation/lists/kvlist.h"

namespace quorvane {

// How objects are found. Nothing for one that there isn't, as for the DBID 0, or that Kestrin doesn't show.
struct KestrinObjects {
    std::function<std::shared_ptr<const CfgApplication>(unsigned long dbid)> application;
    std::function<std::shared_ptr<const CfgHost>(unsigned long dbid)> host;
};

// The first hub to which the client has a connection, and that one's backup, as QVServerPair and the log take
// them: at the port that the connection's `id` names, and with its parameters. Nothing without a hub; an
// event tells why, unless the client is a hub itself and needs no other. The client may have no host.
KVListOwner hubs_of(const CfgApplication* client, const CfgHost* client_host, const KestrinObjects& kestrin);

}  // namespace quorvane
