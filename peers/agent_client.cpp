#include "peers/agent_client.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>

#include "connection/failures.h"
#include "connection/handles.h"
#include "connection/loop.h"
#include "connection/socket_owner.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/messages/GCMessage.h"
#include "foundation/text/text.h"
#include "foundation/version.h"
#include "peers/agent_message.h"
#include "peers/peer_connection.h"
#include "peers/peer_report.h"
#include "peers/thread_monitor.h"

using namespace quorvane;

namespace {

constexpr int lowest_port = 2000;
constexpr int connect_time = 2000;  // milliseconds
constexpr int exit_time = 500;
constexpr int accept_period = 50;  // between looks whether the agent has taken the connection
constexpr int report_period = 1000;

ThreadMonitor& monitor() {
    static ThreadMonitor& process_wide = *new ThreadMonitor;  // outlives all threads
    return process_wide;
}

// The link, and all that a registration tells: it is told again whenever the agent comes back. It lives on
// the thread of its loop, so that whatever else the application waits for, the agent gets its answers.
class AgentLink final : public PeerConnection {
public:
    bool start(int port, const _CfgApplication& application, int check_interval, TAppRunMode run_mode,
               TAppLiveStatus status, SVKRunModeCallback callback);
    void leave();  // tells the agent that the application ends in order
    void change_status(TAppLiveStatus status);
    void change_port(int port);
    bool is_open() const { return is_open_; }  // any thread

private:
    using Numbers = std::initializer_list<std::pair<TSVKAttribute, long>>;
    bool tell(TSVKMessage id, Numbers attributes);

    void connect();
    void connected() override;
    void timed_out() override { connected(); }
    void enter();
    void received(const void* data, size_t size) override;
    void lost(const char* reason) override;

    std::atomic<bool> is_open_ = false;  // the agent has taken the connection
    bool is_wanted_ = false;             // from start() until leave()
    int port_ = 0;                       // of the agent that the link leads to, or led to last
    int next_port_ = 0;                  // where to look for it from now on
    int64_t connect_end_ = 0;            // by then the agent has accepted us, or it hangs
    int check_interval_ = 0;             // seconds
    Timer retry_;                        // runs while the agent is away
    Timer reports_;                      // of the threads that live
    SVKRunModeCallback callback_ = nullptr;
    PeerReport report_{"control agent", "Stavik"};

    TAppRunMode run_mode_ = APP_RUNMODE_PRIMARY;
    TAppLiveStatus status_ = ODW_APP_STATUS_UNKNOWN;
    uint32_t dbid_ = 0;
    int type_ = 0;
    std::string name_;
    std::string description_;  // packed
};

struct Agent {
    Loop loop{"agent link"};
    AgentLink link;
};
// Never destroyed: any thread may use it at any time, and the callback, which may close the link, can't end
// the thread that it is on.
Agent& agent() {
    static Agent& process_wide = *new Agent;
    return process_wide;
}

std::string describe(const _CfgApplication& application, int check_interval) {
    std::string command_line = text(application.commandLine);
    if (const std::string arguments = text(application.commandLineArguments); !arguments.empty())
        command_line += ' ' + arguments;
    const XKVListOwner list(XKVListCreate());
    XKVListAddString(list.get(), "version", text(application.version));
    XKVListAddString(list.get(), "command-line", command_line.c_str());
    XKVListAddString(list.get(), "work-directory", text(application.workDirectory));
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

std::string name_of(uid_t user) {
    passwd entry, *found = nullptr;
    char buffer[4096];
    getpwuid_r(user, &entry, buffer, sizeof buffer, &found);
    return found ? found->pw_name : std::to_string(user);
}

// ---- the link ---------------------------------------------------------------------------------------------

bool AgentLink::start(int port, const _CfgApplication& application, int check_interval, TAppRunMode run_mode,
                      TAppLiveStatus status, SVKRunModeCallback callback) {
    if (is_open_) return true;
    const bool starts = status == ODW_APP_STATUS_INITIALIZING || status == ODW_APP_STATUS_SERVICE_UNAVAILABLE;
    is_wanted_ = true;
    next_port_ = port;
    check_interval_ = std::max(check_interval, 1);
    callback_ = callback;
    run_mode_ = run_mode;
    status_ = starts ? status : ODW_APP_STATUS_RUNNING;
    dbid_ = static_cast<uint32_t>(application.DBID);
    type_ = application.type;
    name_ = text(application.name);
    description_ = describe(application, check_interval);
    reports_ = Loop::every(report_period, [this] {
        if (port_ >= lowest_port) monitor().report(port_, dbid_);
    });
    connect();
    while (!is_open_ && (is_connecting() || is_connected()) && g_clock64() < connect_end_)
        Loop::current()->poll(accept_period);
    return is_open_;
}

void AgentLink::leave() {
    const bool is_told = tell(SVK_EXIT, {});
    is_open_ = is_wanted_ = false;
    if (is_told) serve_while([this] { return unsent() > 0; }, exit_time);
    close();
    retry_.stop();
    reports_.stop();
    report_.closed();
}

void AgentLink::change_status(TAppLiveStatus status) {
    status_ = status;
    tell(SVK_STATUS, {{SVKATTR_STATUS, status}});
}

void AgentLink::change_port(int port) {
    next_port_ = port;
    if (is_wanted_ && !is_open_) connect();
}

void AgentLink::connect() {
    retry_.stop();
    close();
    port_ = next_port_;
    if (port_ < lowest_port) return;
    connect_end_ = g_clock64() + connect_time;
    CONN_ADDRESS agent;
    ConnInitHostPortAddress(&agent, "127.0.0.1", port_);
    CONN_CREATE how{};
    how.protoid = CONN_PROTO_SIMPLE;
    if (open(agent, how) != 0) lost(ConnLastFailure().reason.c_str());
}

void AgentLink::lost(const char* reason) {
    report_.failed("localhost", port_, reason);
    is_open_ = false;
    close();
    retry_ = Loop::after(check_interval_ * 1000, [this] { connect(); });
}

// ---- what travels -----------------------------------------------------------------------------------------

bool AgentLink::tell(TSVKMessage id, Numbers attributes) {
    GCMessage message(id, nullptr, 0);
    for (const auto& [attribute, value] : attributes) message.add_int_attrib(attribute, value);
    return is_open_ && send(message.get_buffer(), message.get_size());
}

// Any user can wait on the agent's port while it is away, and would decide over the application. The system
// makes connections before a process takes them, and only then they have an owner.
void AgentLink::connected() {
    const std::optional<uid_t> user = user_at_other_end(handle_of(handle()));
    if (!user) {
        const bool hangs = g_clock64() >= connect_end_;
        if (hangs) report_.failed("localhost", port_, "it accepts no connection");
        start_timer(hangs ? report_period : accept_period);
    } else if (*user == 0 || *user == geteuid()) {
        enter();
    } else {
        lost(("it belongs to the user " + name_of(*user)).c_str());
    }
}

void AgentLink::enter() {
    is_open_ = true;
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
    const MessageOwner message(is_open_ ? msg_unpack0(data, size) : nullptr);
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
    if (!application) return 0;
    bool is_open = false;
    agent().loop.call(
        [&] { is_open = agent().link.start(port, *application, checkInterval, runMode, status, callback); });
    return is_open;
}

int Close_SVKLayer() {
    agent().loop.call([] { agent().link.leave(); });
    return 0;
}

int SVKLayer_AppLiveStatusChanged(TAppLiveStatus status) {
    switch (status) {
        case ODW_APP_STATUS_RUNNING:
        case ODW_APP_STATUS_SERVICE_UNAVAILABLE:
        case ODW_APP_STATUS_SUSPENDING:
        case ODW_APP_STATUS_SUSPENDED:
            agent().loop.post([status] { agent().link.change_status(status); });
            return agent().link.is_open() ? 0 : -1;
        default:
            return 0;
    }
}

int SVKLayer_ChangePort(const char* hostName, int port, int) {
    if (!is_this_host(hostName)) return -1;
    agent().loop.post([port] { agent().link.change_port(port); });
    return 0;
}

SignsOfLife::SignsOfLife(Loop& loop, const _ThreadRegistrationParams_T& params) {
    if (SVKLayer_ThreadMonitoring_Register(&params) != 0) return;
    timer_ = loop.every(1000, [] { SVKLayer_ThreadMonitoring_Alive(); });
}
SignsOfLife::~SignsOfLife() {
    if (timer_.is_running()) SVKLayer_ThreadMonitoring_UnRegister();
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
