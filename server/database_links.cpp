/*
 * Keeps the configuration objects through which the log database is reached, and derives
 * connection data from them on request. A request finds the database server by its DBID, then the
 * client's connection entry for the access server, and combines the two into a port or a parameter
 * list. Without an access server there is no such entry.
 */
#include "server/database_links.h"

#include <cstdio>
#include <cstring>

#include "configuration/cfgobject.h"
#include "configuration/items/cfgalloc.h"
#include "server/events.h"

CGClientToServerLinks CGDServerLinks;

void CGClientToServerLinks::SetClient(ApplicationOwner app, HostOwner host) {
    if (!host) {
        host.reset(static_cast<CfgHost*>(ConfAllocObject(CFGHost, 0)));
        host->name = strdup("Unknown");
    }
    client_ = {std::move(app), std::move(host)};
}

void CGClientToServerLinks::UpdateClient(CfgDeltaApplication* delta) {
    if (client_.application) ConfUpdateObject(CFGApplication, client_.application.get(), delta);
}

void CGClientToServerLinks::SetDAP(ApplicationOwner dap) {
    access_ = std::move(dap);
}
void CGClientToServerLinks::RemoveConnection() {
    access_.reset();
}

void CGClientToServerLinks::SetServer(ApplicationOwner app, HostOwner host) {
    if (app && host) (app->isPrimary == CFGTrue ? primary_ : backup_) = {std::move(app), std::move(host)};
}

// The primary is tried first, and a place that was never filled is passed over.
const CGClientToServerLinks::Server* CGClientToServerLinks::find_server(unsigned long dbid) const {
    for (const Server* server : {&primary_, &backup_})
        if (server->application && server->application->DBID == dbid) return server;
    return nullptr;
}

CfgConnInfo* CGClientToServerLinks::connection() const {
    return access_ ? connection_to(client_.application.get(), access_->DBID) : nullptr;
}

// Fills in the defaults first, so that every early return leaves three complete texts. A known
// server without a connection entry gives its real host and name, but the port "-1".
void CGClientToServerLinks::GetConnInfo(unsigned long dbid, char* host, char* port, char* name) const {
    const auto copy = [](char* to, const char* text) { std::snprintf(to, 256, "%s", text ? text : ""); };
    copy(host, "unknown");
    copy(port, "-1");
    copy(name, "");
    const Server* server = find_server(dbid);
    if (!server) {
        _traceHigh("WARNING! Unknown Tarnwick DBID = %d\n", static_cast<int>(dbid));
        return;
    }
    copy(host, server->host->name);
    copy(name, server->application->name);
    const CfgConnInfo* entry = connection();
    if (!entry) {
        _traceHigh("WARNING! No connection to Tarnwick info available\n");
        return;
    }
    // The id of the connection entry picks which of the server's ports counts. The text has to be
    // copied before the port info is freed.
    CfgPortInfo* listening = ConfGetServerPortInfo(entry->id, server->application.get());
    if (listening && listening->port)
        copy(port, listening->port);
    else
        _traceHigh("WARNING! Tarnwick \"%s\" does not have port with id = %s\n", name,
                   entry->id ? entry->id : "");
    ConfFreeServerPortInfo(listening);
}

// A list handed out earlier dies as soon as a known server is asked for here, even if the
// preparation then fails. An unknown DBID returns before that and leaves the old list alone.
XKVList* CGClientToServerLinks::GetConnList(unsigned long dbid) {
    const Server* server = find_server(dbid);
    if (!client_.application || !server) return nullptr;
    parameters_.reset(XKVListCreate());
    const int error =
        ConfPrepareClient(client_.application.get(), client_.host.get(), connection(),
                          server->application.get(), server->host.get(), 0, nullptr, parameters_.get());
    if (error == 0) return parameters_.get();
    _traceHigh("Error ! ConfPrepareClient : Incorrect conf info. Error code = %d\n", error);
    parameters_.reset();
    return nullptr;
}
