#include "peers/agent_client.h"

#include <unistd.h>

#include <algorithm>
#include <initializer_list>
#include <string>
#include <utility>

#include "foundation/lists/xkvlist.h"
#include "foundation/messages/GCMessage.h"
#include "foundation/version.h"
#include "peers/agent_message.h"
#include "peers/peer_connection.h"
#include "peers/peer_report.h"
#include "peers/thread_monitor.h"

namespace {

constexpr int lowest_port = 2000;
constexpr int connect_time = 2000;  // milliseconds
constexpr int exit_time = 500;

ThreadMonitor& monitor() {
    static ThreadMonitor& process_wide = *new ThreadMonitor(std::chrono::seconds(1));  // outlives all threads
    return process_wide;
}

// The link, and all that a registration tells: it is told again whenever the agent comes back.
class AgentLink final : public PeerConnection {
public:
    bool start(int port, const _CfgApplication& application, int check_interval, TAppRunMode run_mode,
               TAppLiveStatus status, SVKRunModeCallback callback);
    void stop();
    bool change_status(TAppLiveStatus status);
    void change_port(int port);

private:
    using Numbers = std::initializer_list<std::pair<TSVKAttribute, long>>;
    bool tell(TSVKMessage id, Numbers attributes);

    void connect();
    void connect_later();
    static int connect_now(CONN_EVENT* event);
    void connected() override;
    void received(const void* data, size_t size) override;
    void lost(const char* reason) override;

    bool started_ = false;
    int port_ = 0;
    int check_interval_ = 0;        // seconds
    CONN_HTIMER* retry_ = nullptr;  // runs while the agent is away
    SVKRunModeCallback callback_ = nullptr;
    PeerReport report_{"control agent", "Stavik"};

    TAppRunMode run_mode_ = APP_RUNMODE_PRIMARY;
    TAppLiveStatus status_ = ODW_APP_STATUS_UNKNOWN;
    uint32_t dbid_ = 0;
    int type_ = 0;
    std::string name_;
    std::string description_;  // packed
};

AgentLink& link_to_agent() {
    static AgentLink& link = *new AgentLink;  // the connection library may be gone before the process ends
    return link;
}

std::string text(const char* value) {
    return value ? value : "";
}

std::string describe(const _CfgApplication& application, int check_interval) {
    std::string command_line = text(application.commandLine);
    if (const std::string arguments = text(application.commandLineArguments); !arguments.empty())
        command_line += ' ' + arguments;
    const XKVListOwner list(XKVListCreate());
    XKVListAddString(list.get(), "version", text(application.version).c_str());
    XKVListAddString(list.get(), "command-line", command_line.c_str());
    XKVListAddString(list.get(), "work-directory", text(application.workDirectory).c_str());
    XKVListAddInt(list.get(), "auto-restart", application.autoRestart == CFGTrue);
    XKVListAddInt(list.get(), "startup-timeout", static_cast<int>(application.startupTimeout));
    XKVListAddInt(list.get(), "shutdown-timeout", static_cast<int>(application.shutdownTimeout));
    XKVListAddInt(list.get(), "check-interval", check_interval);
    int length = 0;
    const void* packed = XKVListGetPacked(list.get(), XKVFormatXKVList, &length);
    return packed ? std::string(static_cast<const char*>(packed), static_cast<size_t>(length)) : "";
}

// A host's address is ours when a socket can be bound to it. A name without an address is one that only the
// configuration knows, and callers speak of their own host.
bool is_this_host(const char* name) {
    sockaddr_in address;
    if (!name || conn_gethostbyname(&address, name, 0) != 0) return true;
    const int socket = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool ours = bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(socket);
    return ours;
}

// ---- the link ---------------------------------------------------------------------------------------------

bool AgentLink::start(int port, const _CfgApplication& application, int check_interval, TAppRunMode run_mode,
                      TAppLiveStatus status, SVKRunModeCallback callback) {
    if (is_connected()) return true;
    const bool starts = status == ODW_APP_STATUS_INITIALIZING || status == ODW_APP_STATUS_SERVICE_UNAVAILABLE;
    started_ = true;
    port_ = port;
    check_interval_ = std::max(check_interval, 1);
    callback_ = callback;
    run_mode_ = run_mode;
    status_ = starts ? status : ODW_APP_STATUS_RUNNING;
    dbid_ = static_cast<uint32_t>(application.DBID);
    type_ = application.type;
    name_ = text(application.name);
    description_ = describe(application, check_interval);
    connect();
    serve_while([this] { return is_connecting(); }, connect_time);
    return is_connected();
}

void AgentLink::stop() {
    if (tell(SVK_EXIT, {})) serve_while([this] { return unsent() > 0; }, exit_time);
    close_when_sent();  // by the library's end, if it polls no more
    if (retry_) ConnDeleteTimer(&retry_);
    monitor().stop();
    started_ = false;
}

bool AgentLink::change_status(TAppLiveStatus status) {
    status_ = status;
    return tell(SVK_STATUS, {{SVKATTR_STATUS, status}});
}

void AgentLink::change_port(int port) {
    port_ = port;
    if (started_ && !is_connected()) connect();
}

// Without a port there is no agent: nothing is tried, and nobody hears of the threads.
void AgentLink::connect() {
    if (retry_) ConnDeleteTimer(&retry_);
    if (port_ < lowest_port) {
        monitor().stop();
        return;
    }
    monitor().report_to(port_, dbid_);
    CONN_ADDRESS agent;
    ConnInitHostPortAddress(&agent, "127.0.0.1", port_);
    CONN_CREATE how{};
    how.protoid = CONN_PROTO_SIMPLE;
    if (const int result = open(agent, how)) lost(peer_error_text(result));
}

void AgentLink::connect_later() {
    CONN_CREATE how{};
    how.name = "agent retry";
    how.cookie = this;
    ConnCreateTimer(&how, connect_now, check_interval_ * 1000, &retry_);
}

int AgentLink::connect_now(CONN_EVENT* event) {
    auto* link = static_cast<AgentLink*>(event->cookie);
    link->retry_ = nullptr;
    link->connect();
    return 0;
}

void AgentLink::lost(const char* reason) {
    report_.failed("localhost", port_, reason);
    close();
    connect_later();
}

// ---- what travels -----------------------------------------------------------------------------------------

bool AgentLink::tell(TSVKMessage id, Numbers attributes) {
    GCMessage message(id, nullptr, 0);
    for (const auto& [attribute, value] : attributes) message.add_int_attrib(attribute, value);
    return send(message.get_buffer(), message.get_size());
}

void AgentLink::connected() {
    GCMessage message(SVK_REGISTER, nullptr, 0);
    message.add_int_attrib(SVKATTR_DBID, dbid_);
    message.add_string_attrib(SVKATTR_NAME, name_.c_str());
    message.add_int_attrib(SVKATTR_TYPE, type_);
    message.add_int_attrib(SVKATTR_PROCESS, getpid());
    message.add_int_attrib(SVKATTR_STATUS, status_);
    message.add_int_attrib(SVKATTR_RUN_MODE, run_mode_);
    message.add_binary_attrib(SVKATTR_DESCRIPTION, description_.data(),
                              static_cast<int>(description_.size()));
    send(message.get_buffer(), message.get_size());
    report_.connected("localhost", port_);
}

void AgentLink::received(const void* data, size_t size) {
    const MessageOwner message(msg_unpack0(data, size));
    if (!message) return;
    const long number = msg_get_int_attrib_value(message.get(), SVKATTR_NUMBER);
    if (message->msg_id == SVK_CHECK) {
        tell(SVK_CHECK_ANSWER, {{SVKATTR_NUMBER, number}, {SVKATTR_STATUS, status_}});
    } else if (message->msg_id == SVK_SET_RUN_MODE) {
        const int mode = static_cast<int>(msg_get_int_attrib_value(message.get(), SVKATTR_RUN_MODE));
        const int result = callback_ ? callback_(mode) : 0;
        if (result == 1 && mode != APP_RUNMODE_EXIT) run_mode_ = static_cast<TAppRunMode>(mode);
        tell(SVK_RUN_MODE_ANSWER, {{SVKATTR_NUMBER, number}, {SVKATTR_RESULT, result}});
    }
}

}  // namespace

int Open_SVKLayerCfg(int port, const _CfgApplication* application, int checkInterval, TAppRunMode runMode,
                     TAppLiveStatus status, SVKRunModeCallback callback, int) {
    return application && link_to_agent().start(port, *application, checkInterval, runMode, status, callback);
}

int Close_SVKLayer() {
    link_to_agent().stop();
    return 0;
}

int SVKLayer_AppLiveStatusChanged(TAppLiveStatus status) {
    switch (status) {
        case ODW_APP_STATUS_RUNNING:
        case ODW_APP_STATUS_SERVICE_UNAVAILABLE:
        case ODW_APP_STATUS_SUSPENDING:
        case ODW_APP_STATUS_SUSPENDED:
            return link_to_agent().change_status(status) ? 0 : -1;
        default:
            return 0;
    }
}

int SVKLayer_ChangePort(const char* hostName, int port, int) {
    if (!is_this_host(hostName)) return -1;
    link_to_agent().change_port(port);
    return 0;
}

int SVKLayer_ThreadMonitoring_Register(const _ThreadRegistrationParams_T* params) {
    return monitor().enter(params);
}
int SVKLayer_ThreadMonitoring_Alive() {
    return monitor().live();
}
int SVKLayer_ThreadMonitoring_UnRegister() {
    return monitor().leave();
}

const char* svklib_get_version_info() {
    return system_version;
}
