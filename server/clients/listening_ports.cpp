/*
 * Keeps the set of listening ports in line with the application object. follow() describes the
 * ports it names, takes over the records of those that haven't changed, closes the rest and calls
 * open_missing(), which tries each port that has no handle. While one is still missing, a timer
 * calls open_missing() again. A port's handle therefore decides everything: null means that it is
 * still to be opened.
 */
#include "server/clients/listening_ports.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "configuration/cfgobject.h"
#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/properties.h"
#include "foundation/lists/list_text.h"
#include "foundation/text/text.h"
#include "peers/agent_client.h"
#include "server/events.h"

using quorvane::Loop;
using quorvane::number_of;
using quorvane::text;
using quorvane::Timer;

namespace {

constexpr int retry_delay = 10;  // seconds, unless the option rebind-delay says otherwise

}  // namespace

ListeningPorts::Port ListeningPorts::describe(const CfgHost& host, const CfgApplication& application,
                                              const CfgPortInfo& port, int backlog) {
    Port described;
    described.id = text(port.id);
    described.number = port_number(port.port);
    described.parameters.reset(XKVListCreate());
    // Parameters that can't be prepared leave a null list, and open() then refuses the port at
    // each try until follow() describes it anew.
    if (ConfPrepareServer(&application, &host, &port, backlog, 0, nullptr, described.parameters.get()) != 0)
        described.parameters.reset();
    described.description = quorvane::xkvlist_text(described.parameters.get());
    return described;
}

void ListeningPorts::follow(const CfgHost& host, const CfgApplication& application, int backlog) {
    server_name_ = text(application.name);
    backlog_ = backlog;
    std::list<Port> wanted;
    void* iterator = nullptr;
    for (CfgPortInfo* port = ConfGetFirstServerPortInfo(&application, &iterator); port;
         port = ConfGetNextServerPortInfo(&application, &iterator)) {
        wanted.push_back(describe(host, application, *port, backlog));
        ConfFreeServerPortInfo(port);
    }
    for (Port& old : ports_) {
        // An unchanged port keeps its handle and goes on listening without a break. The check for
        // a null handle matters when two old records have the same number and description: the
        // second would otherwise overwrite an open one already moved here, and its handle would be
        // lost.
        const auto same = std::find_if(wanted.begin(), wanted.end(), [&](const Port& port) {
            return port.number == old.number && port.description == old.description && !port.handle;
        });
        if (same == wanted.end())
            close(old);
        else
            *same = std::move(old);
    }
    ports_ = std::move(wanted);
    if (ports_.empty()) events().message(4526, 0, "the application has no port");
    open_missing();
}

void ListeningPorts::open_missing() {
    bool is_any_open = false, is_any_missing = false;
    for (Port& port : ports_) {
        if (!port.handle) {
            const std::string fault = open(port);
            // A port that fails for the same reason at try after try is logged once, and again
            // only when the reason changes.
            if (!fault.empty() && fault != port.fault) events().message(4526, port.number, fault.c_str());
            port.fault = fault;
        }
        (port.handle ? is_any_open : is_any_missing) = true;
    }
    // A delay of 0 gives the default, so that the next try comes after 10 * 1000 = 10000
    // milliseconds.
    const int delay = ConnGetRebindDelay() ? ConnGetRebindDelay() : retry_delay;
    retry_ = is_any_missing ? Loop::after(delay * 1000, [this] { open_missing(); }) : Timer();
    // Before the first call the optional is empty, which differs from false as well as from true,
    // so the agent is told the first result even if no port is open.
    if (std::exchange(is_any_open_, is_any_open) != is_any_open)
        SVKLayer_AppLiveStatusChanged(is_any_open ? ODW_APP_STATUS_RUNNING
                                                  : ODW_APP_STATUS_SERVICE_UNAVAILABLE);
}

// Gives the reason when it can't be opened.
std::string ListeningPorts::open(Port& port) const {
    if (!port.parameters) return "its parameters are wrong";
    CONN_ADDRESS address{};
    if (port.number <= 0 || ConnInitPortAddress(&address, port.number) != CONN_SUCCESS)
        return "there is no such port";
    CONN_CREATE create{};
    create.name = server_name_.c_str();
    create.protoid = CONN_PROTO_ADDP;
    create.cookie = cookie_;
    create.proto_params = port.parameters.get();
    const int error = ConnCreateServer(&create, on_event_, &address, backlog_, &port.handle);
    if (error != CONN_SUCCESS) return ConnLastFailure().reason;
    int state = PORT_STATE_UNKNOWN;
    ConnControl(port.handle, PORT_GET_STATE, &state, sizeof state);
    // Creation can succeed without the port listening. The handle is then closed and set to null,
    // or open_missing() would count the port as open and never retry it.
    if (state != PORT_STATE_LISTEN) {
        ConnClose(std::exchange(port.handle, nullptr), 0);
        return ConnLastFailure().reason + "; trying again until it can be opened";
    }
    _traceHigh("QV_NET_LISTENER: Listening port %d has been opened with handle %d\n", port.number,
               number_of(port.handle));
    const bool is_secure = !strcmp(conn_cfg_get_transport_option(port.parameters.get(), "tls", ""), "1");
    events().message(12010, port.number, is_secure ? ", over TLS only" : "");
    return {};
}

// At once, so that the same number can be opened anew.
void ListeningPorts::close(Port& port) {
    if (!port.handle) return;
    _traceHigh("Closing port with id = %s and handle = %d\n", port.id.c_str(), number_of(port.handle));
    // The handle stays set in the record, so a caller must discard the record afterwards, as both
    // callers do.
    const int error = ConnClose(port.handle, 0);
    if (error != CONN_SUCCESS)
        _traceLow("QV_NET_LISTENER: Listening port has been closed with \"%s\" error.\n",
                  ConnGetErrorName(error));
}

void ListeningPorts::close() {
    // A retry still pending would find no ports and could report the service as unavailable.
    retry_.stop();
    for (Port& port : ports_) close(port);
    ports_.clear();
}
