#include "utility/session.h"

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "configuration/cfgdesc.h"
#include "configuration/cfgoper.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/transcoder.h"

using namespace quorvane;

namespace {

constexpr struct {
    CfgErrorType error;
    EUtilResultCode code;
} error_codes[] = {
    {ZUVIzaverNotFound, urcServerNotFound},
    {CFGWrongProtocol, urcWrongProtocol},
    {CFGLoginIncorrect, urcLoginIncorrect},
    {CFGNoDBAccess, urcNoDBAccess},
    {CFGDBError, urcDbError},
    {CFGObjectNotFound, urcObjectNotFound},
    {CFGListItemNotFound, urcListItemNotFound},
    {CFGUniquenessViolation, urcUniquenessViolation},
    {CFGDependentObjects, urcDependentObjects},
    {CFGIncompleteObjectData, urcIncompleteData},
    {CFGUnchangeableInfo, urcUnchangeableInfo},
    {CFGValueOutOfRange, urcValueOutOfRange},
    {CFGUnspecifiedModification, urcUnspecifiedModification},
    {CFGDBResponseTimedOut, urcDbResponseTimedOut},
    {CFGWrongAPIParameters, urcWrongAPIParameters},
    {CFGConnWriteError, urcConnWriteError},
    {CFGConnReadError, urcConnReadError},
    {CFGObjectPackingError, urcObjectPackingError},
    {CFGUndefinedError, urcUndefinedError},
    {CFGForcedDisconnect, urcForsedDisconnect},
    {CFGReadOnlyOperationalModeActivated, urcReadOnlyMode},
    {CFGUnsupportedProperty, urcUnsupportedProperty},
    {CFGUnsupportedObject, urcUnsupportedObject},
};

EUtilResultCode exit_code(unsigned long error, bool is_reading) {
    int error_type, object_type, property;
    ConfGetErrorInfo(error, &error_type, &object_type, &property);
    if (!error) return urcSuccess;
    if (error_type == CFGNoPermission)
        return is_reading ? urcNoPermissionsForRead : urcNoPermissionsForChange;
    if (error_type == CFGAppSecurityViolation && object_type == CFGApplication)
        return property == CFGDBID ? urcAppSecurityViolationDBID : urcAppSecurityViolationName;
    for (const auto& each : error_codes)
        if (each.error == error_type) return each.code;
    return urcConfigLibraryError;
}

}  // namespace

// ---- The time limit

TimeLimit::TimeLimit(int seconds) {
    std::signal(SIGALRM, [](int) { _exit(urcTimeoutExpired); });
    sigset_t expiry;
    sigemptyset(&expiry);
    sigaddset(&expiry, SIGALRM);
    sigprocmask(SIG_UNBLOCK, &expiry, nullptr);  // some programs start others with their own signals blocked
    if (seconds == 0) std::raise(SIGALRM);       // which alarm(0) would switch off
    alarm(static_cast<unsigned>(seconds));
}

TimeLimit::~TimeLimit() {
    alarm(0);
}

template <class Request>
EUtilResultCode Session::ask(bool is_reading, Request request) const {
    std::fflush(stdout);  // which is lost when the time is over
    const TimeLimit limit(timeout_);
    unsigned long error = 0;
    request(error);
    return exit_code(error, is_reading);
}

// ---- Logging in

EUtilResultCode Session::log_in(const Operation& operation) {
    close();
    timeout_ = to_number(operation.timeout);
    cfg_lib_manager::instance()->get_connection_manager()->set_request_timeout(0);  // ours takes its place
    return ask(operation.is_dump, [&](unsigned long& error) { error = open(operation); });
}

// An error word, or 0.
unsigned long Session::open(const Operation& operation) {
    const XKVListOwner parameters(XKVListCreate());
    XKVListAddString(parameters.get(), "host", operation.host.c_str());
    XKVListAddString(parameters.get(), "port", operation.port.c_str());
    XKVListAddInt(parameters.get(), "timeout", 0);  // of the connection alone: none

    XKVList* const login = XKVListCreate();
    XKVListAddListPtr(parameters.get(), "kestrin", login);
    XKVListAddInt(login, "app-type", CFGDorvex);
    XKVListAddString(login, "app-name", operation.application.c_str());
    XKVListAddString(login, "user-name", operation.user.c_str());
    XKVListAddString(login, "user-password", operation.password.c_str());

    XKVList* const transport = XKVListCreate();
    XKVListAddListPtr(parameters.get(), "transport", transport);
    if (!operation.transport_port.empty())
        XKVListAddString(transport, "port", operation.transport_port.c_str());
    if (!operation.transport_address.empty())
        XKVListAddString(transport, "address", operation.transport_address.c_str());

    unsigned long error = 0;
    handle_ = ConfOpenServerX(-1, parameters.get(), &error);
    return error;
}

void Session::close() {
    if (handle_ > 0) ConfCloseServer(handle_);
    handle_ = 0;
}

std::optional<std::string> Session::encode(const std::string& text) const {
    return ConfGetMultiLanguageMode(handle_) ? local_text_in_utf8(text) : text;
}

// ---- Requests

EUtilResultCode Session::read(int type, TKVList* filter, std::vector<Item>& objects) const {
    LIST* const list = ListCreate();
    const EUtilResultCode result =
        ask(true, [&](unsigned long& error) { ConfGetObjectInfo(handle_, type, filter, &error, list); });
    for (const NODE* node = list->pNodeHead; node; node = node->pNodeNext)
        objects.push_back(own(*find_record(Family::object, type), node->pObject));
    ListDelete(list);
    return !result && objects.empty() ? urcObjectNotFound : result;
}

EUtilResultCode Session::change(int type, void* delta) const {
    return ask(false, [&](unsigned long& error) { ConfChangeObjectInfo(handle_, type, delta, &error); });
}

EUtilResultCode Session::print_versions() const {
    const ZuvIzaverVersion* version = ConfGetServerVersion(handle_);
    std::printf("serverVersion=%s\nschemaVersion=%s\nlocaleVersion=%s\n-\n",
                version && version->szVersion ? version->szVersion : "", ConfGetServerSchemaVersion(handle_),
                ConfGetLocaleVersion(handle_));
    const bool has_packages =
        version && std::pair(version->majorVersion, version->minorVersion) >= std::pair(7, 2);
    if (!has_packages) return urcSuccess;

    LIST* const list = ListCreate();
    const EUtilResultCode result =
        ask(false, [&](unsigned long& error) { ConfGetUpdatePackages(handle_, &error, list); });
    int number = 0;
    for (const NODE* node = list->pNodeHead; node; node = node->pNodeNext) {
        const Item item(node->pObject, {type_of<CfgUpdatePackageRecord>});
        const auto& package = *static_cast<const CfgUpdatePackageRecord*>(item.get());
        number++;
        std::printf("packageVersion%d=%s\npackageStatus%d=%d\npackageDateTime%d=%s\n-\n", number,
                    package.packageVersion ? package.packageVersion : "", number, package.packageStatus,
                    number, package.packageDateTime ? package.packageDateTime : "");
    }
    ListDelete(list);
    if (!result) std::printf("-\n");
    return result;
}
