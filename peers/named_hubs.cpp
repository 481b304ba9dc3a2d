/*
 * Turns the configuration of a client application into the list of a "primary" and perhaps a
 * "backup" hub that QVServerPair takes. The first of the client's connections that leads to a hub
 * gives the primary, whose server info names the backup. For both, ConfPrepareClient works out the
 * port and the transport parameters. Without a usable primary the result is null; trouble with the
 * backup is only logged.
 */
#include "peers/named_hubs.h"

#include <cstdlib>

#include "configuration/cfgobject.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/print_hook.h"
#include "foundation/text/text.h"
#include "peers/hub_client.h"
#include "peers/startup.h"

namespace quorvane {

namespace {

// The client's first connection that leads to a hub, and that hub.
const CfgConnInfo* connection_to_hub(const CfgApplication* client, const KestrinObjects& kestrin,
                                     std::shared_ptr<const CfgApplication>& hub) {
    const LIST* const all = client ? client->appServerDBIDs : nullptr;
    for (const NODE* node = all ? all->pNodeHead : nullptr; node; node = node->pNodeNext) {
        const auto* const connection = static_cast<const CfgConnInfo*>(node->pObject);
        hub = kestrin.application(connection->appServerDBID);
        if (hub && hub->type == CFGQuorvane) return connection;
    }
    // The loop may have left an application of another type in here, which the caller would take
    // for the hub.
    hub = nullptr;
    return nullptr;
}

std::shared_ptr<const CfgHost> host_of(const CfgApplication* hub, const KestrinObjects& kestrin) {
    // A null hub passes through as a null host. So whoever gets a host also knows that the hub and
    // its serverInfo are there, and hubs_of reads them without asking again.
    return hub && hub->serverInfo ? kestrin.host(hub->serverInfo->hostDBID) : nullptr;
}

// An application needs a hub, and its backup; a hub may do without another one.
void tell_missing(const CfgApplication* client, const char* what, const char* reason) {
    // Silent for a hub, and also when there is no client at all.
    if (client && client->type != CFGQuorvane) logMessageL(4502, what, "", "", 0, reason);
}

}  // namespace

KVListOwner hubs_of(const CfgApplication* client, const CfgHost* client_host, const KestrinObjects& kestrin) {
    std::shared_ptr<const CfgApplication> primary;
    const CfgConnInfo* const connection = connection_to_hub(client, kestrin, primary);
    KVListOwner hubs(TKVListCreate());
    const auto add = [&](const char* role, const CfgApplication& hub, const CfgHost& host) {
        // New for each hub, so nothing from the primary's parameters gets into the backup's.
        const XKVListOwner parameters(XKVListCreate());
        // The backup is prepared with the client's connection to the primary too, since the
        // client's configuration needs no connection of its own to a backup.
        if (ConfPrepareClient(client, client_host, connection, &hub, &host, 0, nullptr, parameters.get()) !=
            CFGNoError) {
            // Without them it might speak in clear to whoever answers.
            logMessageL(4502, "hub", text(hub.name), text(host.name), std::atoi(text(hub.serverInfo->port)),
                        "its port or the parameters of the connection are malformed");
            return false;
        }
        TKVList* const server = TKVListCreate();
        TKVListAddString(server, "host", text(host.name));
        // The port comes from the prepared parameters; the one in serverInfo serves only for the
        // messages.
        TKVListAddInt(server, "port", XKVListGetIntValue(parameters.get(), "port"));
        TKVListAddString(server, "name", text(hub.name));
        add_transport(server, parameters.get());
        TKVListInsertList(hubs.get(), role, server);
        return true;
    };

    const auto primary_host = host_of(primary.get(), kestrin);
    if (!primary_host) {
        tell_missing(
            client, "hub",
            "the application has no connection to one, Kestrin doesn't show it that one and its host, "
            "or VTRX_CFG_KEY isn't the key of their passwords");
        return nullptr;
    }
    comlib_printf(0, "Connections: Quorvane Primary - %s:%s\n", text(primary_host->name),
                  text(primary->serverInfo->port));
    // A primary that can't be prepared ends it here, and no backup is looked for. The reason is
    // already logged.
    if (!add("primary", *primary, *primary_host)) return nullptr;

    const unsigned long dbid = primary->serverInfo->backupServerDBID;
    const auto backup = kestrin.application(dbid);
    const auto backup_host = host_of(backup.get(), kestrin);
    if (backup_host) {
        comlib_printf(0, "Connections: Quorvane Backup - %s:%s\n", text(backup_host->name),
                      text(backup->serverInfo->port));
        // The result doesn't matter: if it fails, the list simply holds the primary alone.
        add("backup", *backup, *backup_host);
    } else if (dbid) {
        // A DBID other than 0 says that a backup is configured, so not finding it or its host is
        // worth a message; with 0 there is just none.
        comlib_printf(0, "Connections: Unable to retrieve backup Quorvane DBID %lu\n", dbid);
        tell_missing(
            client, "backup hub",
            "Kestrin doesn't show the application that one and its host, or VTRX_CFG_KEY isn't the key "
            "of their passwords");
    } else {
        comlib_printf(0, "Connections: No backup Quorvane\n");
    }
    return hubs;
}

}  // namespace quorvane
