/*
 * Offers the sessions held by CfgClient as plain functions that take a handle. Requests go through
 * `call`, which finds the session, lets one lambda fill the message and either posts it or waits
 * and lets a second lambda take the answer. Simple questions go through `ask`, which gives a
 * substitute value when the handle is unknown. Functions that may have read from the connection
 * end with deliver_soon, so that events which came in meanwhile are passed on. Texts given out
 * belong to the session, not to the caller.
 */
#include "configuration/cfgoper.h"

#include "configuration/cfglog.h"
#include "configuration/cfgsession.h"
#include "configuration/codec/cfgpackutil.h"
#include "foundation/containers/support_list.h"
#include "foundation/text/transcoder.h"
#include "foundation/version.h"

using namespace quorvane;

namespace {

CfgClient& client() {
    return CfgClient::instance();
}

// One request: `fill` completes it, `take` gets the answer unless the connection is asynchronous. Both give
// an error word, or 0.
template <class Fill, class Take>
int call(int handle, int message, unsigned long* error, Fill fill, Take take) {
    unsigned long unwanted;
    // `told` is the caller's variable itself, or a local one when the caller passed null, so the
    // code below can set it without a test.
    unsigned long& told = error ? *error : unwanted;
    CfgSession* const session = client().find(handle);
    if (!session) {
        told = ZUVIzaverNotFound;
        return -1;
    }
    cfg_message request(message);
    // Set ahead of the test, so that a lost connection returns with this error.
    told = CFGConnReadError;
    if (session->is_lost()) return -1;
    // Runs before anything is sent: a request that can't be completed never reaches the server.
    told = fill(*session, request);
    if (told) return -1;
    // Here the result is the request's id rather than 1, and `take` is never run. Id 0 means the
    // request wasn't written and becomes -1.
    if (session->call_mode == CFGAsync) {
        const int id = session->post(std::move(request));
        if (!id) told = CFGConnWriteError;
        return id ? id : -1;
    }
    const CfgAnswer answer = session->ask(std::move(request));
    // An error in the answer wins, and `take` sees only answers without one.
    told = answer.error ? answer.error : take(*session, answer);
    client().deliver_soon();
    return told ? -1 : 1;
}

unsigned long set_type(cfg_message& request, int type) {
    // Refuses a type that has no record here, since objects of it couldn't be packed or unpacked.
    if (!find_record(Family::object, type)) return CFGUnsupportedObject;
    request.set_int(IATRCFG_OBJECTTYPE, type);
    return CFGNoError;
}

unsigned long take_nothing(CfgSession&, const CfgAnswer&) {
    return CFGNoError;
}

// What the session says, or else the other value.
template <class T, class Read>
T ask(int handle, T otherwise, Read read) {
    const CfgSession* session = client().find(handle);
    return session ? static_cast<T>(read(*session)) : otherwise;
}

// The parameters of a connection whose texts are UTF-8. Null: they can't be told in that.
XKVListOwner in_utf8(const XKVList* parameters) {
    // Works on a copy, so the caller's list keeps its own texts.
    XKVListOwner changed(XKVListDup(parameters));
    XKVListAddString(changed.get(), "encoding", "1");
    XKVList* const login = XKVListGetListValue(changed.get(), "kestrin");
    for (const char* key : {"app-name", "user-name", "user-password"}) {
        const char* const text = XKVListGetStringValue(login, key);
        // A parameter that wasn't given stays absent.
        if (!text) continue;
        const std::optional<std::string> encoded = local_text_in_utf8(text);
        // One text that can't be converted gives up the whole copy, and the caller then stays with
        // its first error.
        if (!encoded) return nullptr;
        XKVListReplaceString(login, key, encoded->c_str());
    }
    return changed;
}

// Either output may be null when the caller doesn't want it. The pointers lead into the session's
// address and are good only while that stays unchanged.
int give(const CfgSession::Address& address, const char** host, const char** port) {
    if (host) *host = address.host.c_str();
    if (port) *port = address.port.c_str();
    return 1;
}

// A result of 0 is ambiguous by itself; `error` tells an unknown handle from a session whose
// number is 0.
unsigned long ask_dbid(int handle, unsigned long* error, unsigned long CfgSession::*dbid) {
    const CfgSession* session = client().find(handle);
    if (error) *error = session ? CFGNoError : ZUVIzaverNotFound;
    return session ? session->*dbid : 0;
}

}  // namespace

// ---- Connections

int ConfOpenServerX(int previous, XKVList* parameters, unsigned long* error) {
    unsigned long unwanted;
    unsigned long& told = error ? *error : unwanted;
    int handle = client().open(previous, parameters, told);
    // A second attempt with UTF-8 texts, made only when the caller chose no encoding. It
    // overwrites both the handle and the error; if the texts can't be converted, those of the
    // first attempt stand.
    if (told == CFGUnsupportedEncoding && !XKVListGetPair(parameters, "encoding"))
        if (const XKVListOwner changed = in_utf8(parameters))
            handle = client().open(previous, changed.get(), told);
    client().deliver_soon();
    return handle;
}

int ConfCloseServer(int handle) {
    CfgSession* const session = client().find(handle);
    if (!session) return -1;
    client().close(*session);
    return 1;
}

int ConfCleanup() {
    client().close_all();
    return 1;
}

int ConfSetCallMode(int handle, CfgCallMode mode) {
    CfgSession* const session = client().find(handle);
    if (!session) return -1;
    session->call_mode = mode;
    return 1;
}

int ConfSetDispatchFunction(int handle, CfgDispatchFunction function) {
    CfgSession* const session = client().find(handle);
    if (!session) return -1;
    session->dispatch = function;
    client().deliver_soon();
    return 1;
}

void ConfDispatch(int handle) {
    // Uses find_link, not find as elsewhere. Delivery follows even when no link has this handle,
    // so waiting events of other connections still go out.
    if (CfgSession* session = client().find_link(handle)) session->read();
    client().deliver();
}

int ConfGetConnectionFlag(int handle, int flag) {
    // Only the CFGConnectionRestored bit is looked at: 1 when it is asked for and the session was
    // restored, 0 for any other flag.
    return ask(handle, 0, [=](auto& session) { return flag & CFGConnectionRestored && session.is_restored; });
}

int ConfGetFirstConnectionInfo(int handle, const char** host, const char** port) {
    return ask(handle, -1, [=](auto& session) { return give(session.address, host, port); });
}
int ConfGetNextConnectionInfo(int handle, const char** host, const char** port) {
    // Keeps no position: repeated calls give the same next address until the session changes it.
    return ask(handle, -1, [=](auto& session) { return give(session.next_address, host, port); });
}

const char* ConfGetLoginName(int handle) {
    return ask(handle, "", [](auto& session) { return session.login_name.c_str(); });
}
unsigned long ConfGetKestrinDBID(int handle, unsigned long* error) {
    return ask_dbid(handle, error, &CfgSession::dbid);
}
unsigned long ConfGetKestrinBackupDBID(int handle, unsigned long* error) {
    return ask_dbid(handle, error, &CfgSession::backup_dbid);
}

const char* ConfGetKestrinName(int handle) {
    CfgSession* const session = client().find(handle);
    const char* const name = session ? session->name().c_str() : "";
    client().deliver_soon();  // what came meanwhile
    return name;
}

int ConfGetMultiLanguageMode(int handle) {
    return ask(handle, 0, [](auto& session) { return session.encoding == CFGUTF8Encoding; });
}
ZuvIzaverVersion* ConfGetServerVersion(int handle) {
    return ask<ZuvIzaverVersion*>(handle, nullptr,
                                  [](auto& session) { return session.server.server_version; });
}
const char* ConfGetServerSchemaVersion(int handle) {
    return ask(handle, "", [](auto& session) {
        // Below this protocol the server's version text stands in for the schema version, or ""
        // when there is no version or it has no text.
        if (session.protocol >= CFGProtocolUpdatePackages) return session.schema_version.c_str();
        const ZuvIzaverVersion* version = session.server.server_version;
        return version && version->szVersion ? const_cast<const char*>(version->szVersion) : "";
    });
}
const char* ConfGetLocaleVersion(int handle) {
    return ask(handle, "", [](auto& session) { return session.locale_version.c_str(); });
}

// ---- Requests

int ConfGetObjectInfo(int handle, int type, TKVList* filter, unsigned long* error, LIST* list) {
    return call(
        handle, MSGCFG_GETOBJECTINFO, error,
        [&](CfgSession&, cfg_message& request) {
            const KVListOwner everything(TKVListCreate());
            // A null filter is sent as an empty list, so the attribute is there in both cases.
            request.set_list(BATRCFG_FILTER, filter ? filter : everything.get());
            return set_type(request, type);
        },
        [&](CfgSession& session, const CfgAnswer& answer) -> unsigned long {
            std::vector<CfgReadObject> objects;
            // Everything is unpacked into the vector first, so a failure adds nothing to the
            // caller's list.
            if (!session.take_objects(answer, type, objects)) return CFGObjectPackingError;
            // Without a list the answer has still been checked; the objects are freed with the
            // vector.
            if (!list) return CFGNoError;
            // Must come before the loop below, where release() takes the objects out of the
            // vector.
            session.forget_contained_changes(type, objects);
            for (CfgReadObject& each : objects) ListAddTail(list, each.object.release());
            return CFGNoError;
        });
}

int ConfChangeObjectInfo(int handle, int type, void* delta, unsigned long* error) {
    return call(
        handle, MSGCFG_CHANGEOBJECT, error,
        [&](CfgSession& session, cfg_message& request) -> unsigned long {
            // Comes first, so that an unknown type is told as unsupported and not as a packing
            // error.
            if (const unsigned long wrong = set_type(request, type)) return wrong;
            const void* const items[] = {delta};
            if (delta && pack_items(request, SATRCFG_OBJECT, session.protocol, items)) return CFGNoError;
            // A missing key is a likely cause, so the line names it. What the change contains is
            // left out.
            cfg_print_error("a change can't be packed%s",
                            aes_crypter.has_key() ? "" : "; there is no key for passwords in VTRX_CFG_KEY");
            return CFGObjectPackingError;
        },
        take_nothing);
}

int ConfRegisterObjectType(int handle, int type, unsigned long tenant, unsigned long* error) {
    return call(
        handle, MSGCFG_REGISTEROBJECTTYPE, error,
        [&](CfgSession&, cfg_message& request) {
            // The message carries the tenant as an int, so only its low 32 bits travel.
            request.set_int(IATRCFG_TENANTID, static_cast<int>(tenant));
            return set_type(request, type);
        },
        take_nothing);
}

int ConfGetUpdatePackages(int handle, unsigned long* error, LIST* list) {
    return call(
        handle, MSGCFG_GETUPDATEPACKAGES, error,
        [](CfgSession& session, cfg_message&) {
            // A server with an older protocol isn't asked at all.
            return session.protocol < CFGProtocolUpdatePackages ? CFGUnsupportedObject : CFGNoError;
        },
        [&](CfgSession& session, const CfgAnswer& answer) -> unsigned long {
            std::vector<Item> packages;
            // As with objects, the caller's list is touched only after the whole answer has been
            // unpacked.
            if (!unpack_items(answer.last(), SATRCFG_PACKAGESINFO, session.protocol, packages))
                return CFGObjectPackingError;
            if (!list) return CFGNoError;
            for (Item& package : packages) ListAddTail(list, package.release());
            return CFGNoError;
        });
}

// ---- Errors

int ConfGetErrorInfo(unsigned long error, int* error_type, int* object_type, int* property) {
    // The low byte is the error type, the next byte the object type, the 16 bits above them the
    // property. 0x00220903 splits into type 3, object type 9 and property 34. The parts are stored
    // even when the result is 0, which means that the type is not below CFGMaxErrorType.
    const int type = error & 0xFF;
    if (error_type) *error_type = type;
    if (object_type) *object_type = error >> 8 & 0xFF;
    if (property) *property = static_cast<int>(error >> 16 & 0xFFFF);
    return type < CFGMaxErrorType;
}

const char* ConfGetErrorName(int error_type) {
    const cfglib_error* error = cfg_dictionary().get_error(error_type);
    // Never null, so callers can print the result for any number; the same holds for the
    // description below.
    return error ? error->name.CStr() : "";
}
const char* ConfGetErrorDesc(int error_type) {
    const cfglib_error* error = cfg_dictionary().get_error(error_type);
    return error ? error->description.CStr() : "";
}

const char* kestrinlib_get_version_info() {
    return system_version;
}
