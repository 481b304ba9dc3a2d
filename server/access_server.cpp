#include "server/access_server.h"

#include <set>

#include "foundation/containers/support_list.h"
#include "server/events.h"

namespace {

// The chain of a database server and its backups; it ends at a server that names none, is unknown, or was
// there.
void GetClusterInfo(CGCfgConnection& configuration, unsigned long primaryDBID,
                    std::vector<LogDatabaseSettings::Server>& servers) {
    std::set<unsigned long> seen;
    for (unsigned long dbid = primaryDBID; dbid && seen.insert(dbid).second;) {
        SharedApplication application = configuration.GetCfgApplication(dbid);
        if (!application || application->isServer == CFGNoFlag || !application->serverInfo) return;
        SharedHost host = configuration.GetCfgHost(application->serverInfo->hostDBID);
        dbid = application->serverInfo->backupServerDBID;
        if (host) servers.push_back({std::move(application), std::move(host)});
    }
}

}  // namespace

LogDatabaseSettings find_access_server(CGCfgConnection& configuration, SharedApplication application,
                                       SharedHost host) {
    LogDatabaseSettings found{application, host, nullptr, {}};
    const SharedApplication access = configuration.GetCfgConnection(application.get(), CFGTarnwick);
    if (!access || !access->serverInfo) return found;

    const CGCfgApplication reader(access.get());
    _traceHigh("Found Tarnwick: \"%s\"\n", reader.GetName());
    reader.DumpUserPoperties("Tarnwick user properties");
    const LIST* behind = reader.GetConnections();
    if (behind && behind->pNodeHead) {
        GetClusterInfo(configuration, static_cast<CfgConnInfo*>(behind->pNodeHead->pObject)->appServerDBID,
                       found.servers);
    } else {
        SharedHost place = configuration.GetCfgHost(access->serverInfo->hostDBID);
        if (!place) place = host;
        if (place) found.servers.push_back({access, std::move(place)});
    }
    found.access_point = access;
    return found;
}
