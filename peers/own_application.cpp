#include "peers/own_application.h"

#include <algorithm>
#include <cstdlib>

#include "configuration/cfgobject.h"
#include "configuration/cfgoper.h"
#include "connection/connlib.h"
#include "connection/failures.h"
#include "connection/locks.h"
#include "connection/properties.h"
#include "connection/sockets.h"
#include "connection/thrown.h"
#include "foundation/containers/support_list.h"
#include "foundation/text/print_hook.h"
#include "peers/named_hubs.h"

namespace quorvane {

namespace {

constexpr int pause_time = 1000;     // milliseconds until Kestrin is tried again
OwnApplication* receiver = nullptr;  // of all events: the one that was made last

std::string reason_of(unsigned long error) {
    int type = 0;
    ConfGetErrorInfo(error, &type, nullptr, nullptr);
    if (type == CFGObjectPackingError)
        return "the application's object makes no sense; is VTRX_CFG_KEY the key of its passwords?";
    return type == ZUVIzaverNotFound ? ConnLastFailure().reason : ConfGetErrorDesc(type);
}

// The only object that matches. Nothing, and an error word, when there is none.
template <class Object>
std::shared_ptr<const Object> read_object(int connection, int type, const KVListOwner& filter,
                                          unsigned long& error) {
    LIST found{};
    ConfGetObjectInfo(connection, type, filter.get(), &error, &found);
    if (!error && !found.pNodeHead) error = CFGObjectNotFound;
    std::shared_ptr<const Object> object;
    for (const NODE* node = found.pNodeHead; node; node = node->pNodeNext)
        object.reset(static_cast<Object*>(node->pObject),
                     [type](Object* each) { ConfFreeObject(type, each, 0); });
    ListRemoveAllNodes(&found);
    return object;
}

template <class Object>
std::shared_ptr<const Object> find_object(int connection, int type, unsigned long dbid) {
    if (!dbid) return nullptr;
    const KVListOwner filter(TKVListCreate());
    TKVListAddInt(filter.get(), "dbid", static_cast<int>(dbid));
    unsigned long error = 0;
    return read_object<Object>(connection, type, filter, error);
}

}  // namespace

OwnApplication::OwnApplication(const _TGStartupInfo& start, int type)
    : name_(start.szKestrinAppName), parameters_(XKVListCreate()) {
    receiver = this;
    conn_cfg_configure_client(start.argc, start.argv, parameters_.get());
    XKVList* login = XKVListCreateList(parameters_.get(), "kestrin");
    XKVListAddString(login, "app-name", name_.c_str());
    XKVListAddInt(login, "app-type", type);
    address_ = other_ = {start.szKestrinHost, std::to_string(start.iKestrinPort)};
    follow();
}

OwnApplication::~OwnApplication() {
    ConfCloseServer(connection_);
}

KVListOwner OwnApplication::hubs() const {
    const auto application = [this](unsigned long dbid) {
        return find_object<CfgApplication>(connection_, CFGApplication, dbid);
    };
    const auto host = [this](unsigned long dbid) { return find_object<CfgHost>(connection_, CFGHost, dbid); };
    const ZuvIzaver* const own = get() ? get()->serverInfo : nullptr;
    return hubs_of(get(), host(own ? own->hostDBID : 0).get(), {application, host});
}

void OwnApplication::follow() {
    const int64_t begin = g_clock64();
    unsigned long error = connection_ ? 0 : connect();
    if (!error) error = read();
    if (!error) return;  // its function may have ended this object
    const int waited = static_cast<int>(g_clock64() - begin);
    // Nine tenths of the time are for the application. But the first long wait counts as ten seconds: the
    // next look mostly finds the other Kestrin of a pair, or fails within that time. Who has no object yet
    // needs one soon.
    const int most = object_ ? std::max(longest_wait_, 10'000) : 10'000;
    longest_wait_ = std::max(longest_wait_, waited);
    lose(error, pause_time + 9 * std::min(waited, most));
}

unsigned long OwnApplication::connect() {
    XKVListReplaceString(parameters_.get(), "host", address_.host.c_str());
    XKVListReplaceString(parameters_.get(), "port", address_.port.c_str());
    unsigned long error = 0;
    const int opened = ConfOpenServerX(0, parameters_.get(), &error);
    if (opened < 1) return error;
    connection_ = opened;
    report_.connected(address_.host.c_str(), std::atoi(address_.port.c_str()));

    const char *host = "", *port = "";
    ConfGetNextConnectionInfo(connection_, &host, &port);
    if (const Address next{host, port}; next != address_) other_ = next;  // a backup names no other

    ConfSetDispatchFunction(connection_, [](_CfgEvent* event) { receiver->take(*event); });
    conn_set_input_handler(connection_, ConfDispatch);
    // Before the object is read, so that no change is missed. Who may not hear of changes still reads it.
    if (ConfRegisterObjectType(connection_, CFGApplication, 0, &error) < 0)
        comlib_printf(0, "%s doesn't hear of changes: %s\n", name_.c_str(), reason_of(error).c_str());
    return 0;
}

unsigned long OwnApplication::read() {
    const KVListOwner filter(TKVListCreate());
    TKVListAddString(filter.get(), "name", ConfGetLoginName(connection_));
    unsigned long error = 0;
    auto object = read_object<CfgApplication>(connection_, CFGApplication, filter, error);
    if (error) return error;
    longest_wait_ = 0;
    if (ConfIsSameObject(CFGApplication, object_.get(), object.get())) return 0;
    object_ = std::move(object);
    const std::function<void()> function = on_change_;  // it may end this one
    call_application(function);
    return 0;
}

void OwnApplication::take(const _CfgEvent& event) {
    if (event.cfgEventType == CFGServerDisconnected) return lose(event.cfgErrorCode, pause_time);
    if (event.cfgObjectType != CFGApplication || !object_) return;
    const bool is_unreadable = event.cfgEventType == CFGError;  // it may be the own object's
    if (is_unreadable || ConfGetEventDBID(&event) == object_->DBID) follow();
}

void OwnApplication::lose(unsigned long error, int pause) {
    report_.failed(address_.host.c_str(), std::atoi(address_.port.c_str()), reason_of(error).c_str());
    ConfCloseServer(std::exchange(connection_, 0));
    std::swap(address_, other_);
    retry_ = Loop::after(pause, [this] { follow(); });
}

}  // namespace quorvane
