// The client of Kestrin, the configuration service: connections, what can be asked of Kestrin, and what it
// tells.
//
// A connection is a handle, 1 or more. A call that fails gives -1 and, where there is a place for it, an
// error word, else 0. All calls belong on the thread that polls the connection library, which conn_startup()
// or a Loop has started; they keep it waiting for the answer unless the connection is asynchronous, and fail
// after a minute of silence (set_request_timeout() in cfgdesc.h) or begin_process_end(), in
// foundation/threads/process_end.h.
#pragma once

#include <cstdarg>
#include <ctime>

#include "configuration/cfglib.h"

struct xkv_list_tag;
using XKVList = xkv_list_tag;

// An answer to an asynchronous call, a change, or that Kestrin is gone. It belongs to the client, with all
// that it points to, and lives as long as the dispatch function runs.
struct _CfgEvent {
    int zuvIzaver;  // the connection
    CfgEventType cfgEventType;
    int cfgRequestID;             // what the asynchronous call gave, or 0
    CfgObjectType cfgObjectType;  // and of the object:
    void* cfgObject;      // points to one object, the delta of a change, or an unsigned long, such as a
                          // deleted object's DBID
    int cfgObjectCount;   // of the whole answer
    void* cfgExtraInfo;   // the object's CfgACL
    void* cfgExtraInfo2;  // the CfgID of its account
    unsigned long cfgErrorCode;  // an error word
    const char* cfgDescription;  // and its text
    long cfgTimeStamp;           // when the change was made
    int cfgEventNumber;          // counts the changes
};
using CfgEvent = _CfgEvent;
using CfgDispatchFunction = void (*)(_CfgEvent*);
unsigned long ConfGetEventDBID(const _CfgEvent* event);  // of the object that it is about, or 0

// ---- Connections

// Connects, registers, and answers only when that is done. The parameters: "host", "port" (a text),
// "protocol" of the connection ("simple"; "addp", with "addp-timeout" in seconds, notices a hung Kestrin
// while nothing is asked), "encoding" ("1": our texts are UTF-8), "timeout"; the sections "transport",
// "application" and "proxy"; and the section "kestrin" with "app-name", "app-type" (an integer), "user-name"
// and "user-password", which can only be sent with Kestrin's key in VTRX_CFG_KEY. Without "encoding", a
// Kestrin that takes UTF-8 only gets these texts in that. What it tells is never converted.
//
// Kestrin can ask for TLS before the password goes out, but whoever stands between can take that question
// away, and can replay what he saw. Only "transport" with "tls" = "1" and "tls-target-name-check" = "host"
// proves who answers.
//
// `previous` may be a lost connection (0 or -1: none). When Kestrin still knows it, the new one takes its
// place: it brings the changes missed meanwhile, and has the flag below.
// A program with several connections takes up or closes a lost one before it opens others, as they can get
// its number.
int ConfOpenServerX(int previous, XKVList* parameters, unsigned long* error);
constexpr int CFGConnectionRestored = 512;
int ConfGetConnectionFlag(int handle, int flag);  // other than 0: it has the flag

int ConfCloseServer(int handle);
int ConfCleanup();  // closes all, and ends the client

// In asynchronous mode a call returns at once, with a request id that the event with the answer carries.
int ConfSetCallMode(int handle, CfgCallMode mode);
// Events wait until their connection has a function. It may call everything here.
int ConfSetDispatchFunction(int handle, CfgDispatchFunction function);
// Reads what has come, and delivers the events. Polls do this only after a call of
// conn_set_input_handler(handle, ConfDispatch): without it, events come late or never.
void ConfDispatch(int handle);

// Where it is connected, and where to go when that is lost. The texts live until the connection is closed.
int ConfGetFirstConnectionInfo(int handle, const char** host, const char** port);
int ConfGetNextConnectionInfo(int handle, const char** host, const char** port);
const char* ConfGetLoginName(int handle);  // our "app-name", in Kestrin's encoding

// What the connected Kestrin says of itself. The texts and the version live as long as the connection.
unsigned long ConfGetKestrinDBID(int handle, unsigned long* error);
unsigned long ConfGetKestrinBackupDBID(int handle, unsigned long* error);  // 0: it has none
const char* ConfGetKestrinName(int handle);  // of its application; "" when it isn't told within seconds
int ConfGetMultiLanguageMode(int handle);    // other than 0: its texts are UTF-8
ZuvIzaverVersion* ConfGetServerVersion(int handle);
const char* ConfGetServerSchemaVersion(int handle);
const char* ConfGetLocaleVersion(int handle);

// ---- Requests

// Appends the objects that match the filter ("dbid", "name", "app_type"...) to the list; they are the
// caller's. A failed call appends nothing.
int ConfGetObjectInfo(int handle, int type, TKVList* filter, unsigned long* error, LIST* list);
// An application's `changedOptions` change only what is there. What is new belongs into
// `deltaApplication->options`; ConfDiffObject() fills both.
int ConfChangeObjectInfo(int handle, int type, void* delta, unsigned long* error);
// Subscribes to the changes of all objects of a type; tenant 0: of every tenant. Those that this connection
// makes are told by their answers alone. A change can be told after an object was read that has it already,
// or not at all. Made once more, it does no harm to texts and lists, but numbers come out wrong: whoever
// needs them reads the object anew.
int ConfRegisterObjectType(int handle, int type, unsigned long tenant, unsigned long* error);
int ConfGetUpdatePackages(int handle, unsigned long* error, LIST* list);  // CfgUpdatePackageRecords

// ---- Errors

// Any pointer may be null. 1 when the error type is a known one.
int ConfGetErrorInfo(unsigned long error, int* error_type, int* object_type, int* property);
const char* ConfGetErrorName(int error_type);  // "" for an unknown one
const char* ConfGetErrorDesc(int error_type);

// ---- Diagnostics

void ConfVerboseOn();  // all lines, as with VTRX_CFG_DEBUG in the environment
using CfgErrorPrintFunction = int (*)(int level, char* format, va_list args);
void ConfSetErrorPrintFunction(CfgErrorPrintFunction function);  // null: where the libraries print
const char* kestrinlib_get_version_info();
