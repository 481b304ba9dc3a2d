// The hubs that an application's object at Kestrin names.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "configuration/cfglib.h"
#include "foundation/lists/kvlist.h"

namespace quorvane {

// How objects are found, and who hears what became of it. Nothing for an object that there isn't, as for the
// DBID 0, or that Kestrin doesn't show.
struct KestrinObjects {
    std::function<std::shared_ptr<const CfgApplication>(unsigned long dbid)> application;
    std::function<std::shared_ptr<const CfgHost>(unsigned long dbid)> host;
    std::function<void(const std::string& line)> trace;
};

// The first hub to which the client has a connection, and that one's backup, as QVServerPair and the log take
// them: at the port that the connection's `id` names, and with its parameters. Nothing without a hub; an
// event tells why, unless the client is a hub itself and needs no other.
KVListOwner hubs_of(const CfgApplication* client, const KestrinObjects& kestrin);

}  // namespace quorvane
