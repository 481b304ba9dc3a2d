#include "peers/named_hubs.h"

#include <cstdlib>

#include "configuration/cfgobject.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/text.h"
#include "peers/hub_client.h"
#include "peers/startup.h"

namespace quorvane {

namespace {

const CfgConnInfo* connection_to_hub(const CfgApplication* client, const KestrinObjects& kestrin) {
    const LIST* const all = client ? client->appServerDBIDs : nullptr;
    for (const NODE* node = all ? all->pNodeHead : nullptr; node; node = node->pNodeNext) {
        const auto* const connection = static_cast<const CfgConnInfo*>(node->pObject);
        const auto server = kestrin.application(connection->appServerDBID);
        if (server && server->type == CFGQuorvane) return connection;
    }
    return nullptr;
}

std::shared_ptr<const CfgHost> host_of(const CfgApplication* application, const KestrinObjects& kestrin) {
    const ZuvIzaver* const server = application ? application->serverInfo : nullptr;
    return server ? kestrin.host(server->hostDBID) : nullptr;
}

std::string address(const CfgApplication& server, const CfgHost& host) {
    return std::string(text(host.name)) + ":" + text(server.serverInfo->port);
}

// An application needs a hub, and its backup; a hub may do without another one.
void tell_missing(const CfgApplication* client, const char* what, const char* reason) {
    if (client && client->type != CFGQuorvane) logMessageL(4502, what, "", "", 0, reason);
}

}  // namespace

KVListOwner hubs_of(const CfgApplication* client, const KestrinObjects& kestrin) {
    const CfgConnInfo* const connection = connection_to_hub(client, kestrin);
    const auto client_host = host_of(client, kestrin);
    KVListOwner hubs(TKVListCreate());
    const auto add = [&](const char* role, const CfgApplication& hub, const CfgHost& host) {
        const XKVListOwner parameters(XKVListCreate());
        if (ConfPrepareClient(client, client_host.get(), connection, &hub, &host, 0, nullptr,
                              parameters.get()) != CFGNoError) {
            // Without them it might speak in clear to whoever answers.
            logMessageL(4502, "hub", text(hub.name), text(host.name), std::atoi(text(hub.serverInfo->port)),
                        "its port or the parameters of the connection are malformed");
            return false;
        }
        TKVList* const server = TKVListCreate();
        TKVListAddString(server, "host", text(host.name));
        TKVListAddInt(server, "port", XKVListGetIntValue(parameters.get(), "port"));
        TKVListAddString(server, "name", text(hub.name));
        add_transport(server, parameters.get());
        TKVListInsertList(hubs.get(), role, server);
        return true;
    };

    const auto primary = connection ? kestrin.application(connection->appServerDBID) : nullptr;
    const auto primary_host = host_of(primary.get(), kestrin);
    if (!primary_host) {
        tell_missing(client, "hub",
                     "the application has no connection to one, or may not read it and its host");
        return nullptr;
    }
    kestrin.trace("Quorvane Primary - " + address(*primary, *primary_host));
    if (!add("primary", *primary, *primary_host)) return nullptr;

    const unsigned long dbid = primary->serverInfo->backupServerDBID;
    const auto backup = kestrin.application(dbid);
    const auto backup_host = host_of(backup.get(), kestrin);
    if (backup_host) {
        kestrin.trace("Quorvane Backup - " + address(*backup, *backup_host));
        add("backup", *backup, *backup_host);
    } else if (dbid) {
        kestrin.trace("Unable to retrieve backup Quorvane DBID " + std::to_string(dbid));
        tell_missing(client, "backup hub", "the application may not read it and its host");
    } else {
        kestrin.trace("No backup Quorvane");
    }
    return hubs;
}

}  // namespace quorvane
