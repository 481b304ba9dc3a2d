// Configuration objects for programs that don't know their records: properties by number; and what a program
// needs of application objects to listen and to connect. Nothing here keeps a state, so any thread may call
// it.
#pragma once

#include "configuration/cfglib.h"

struct xkv_list_tag;
using XKVList = xkv_list_tag;

// ---- Properties

// The properties of an object type in order: 1 and the next one, from a null iterator on; -1 after the last.
int ConfEnumObjectProps(int type, int* property, void** iterator);
const char* ConfGetPropertyName(int property);  // "Unknown attribute" for a number that names none
int ConfGetPropertyStyle(int property);         // the bits are told in dictionary/syntaxes.def
int ConfGetPropertyRef(int property);           // what the style refers to

// Reads a property of an object (kind 2), delta (3), structure (4) or brief (7) of that type.
int ConfGetIntProperty(int kind, int type, int property, void* object);             // -1 when absent
long ConfGetLongProperty(int kind, int type, int property, void* object);           // 0
const char* ConfGetStringProperty(int kind, int type, int property, void* object);  // null; the object's own

// ---- Ports

// Copies of the ports on which a server listens; null when there is none, or no further one.
CfgPortInfo* ConfGetFirstServerPortInfo(const CfgApplication* application, void** iterator);
CfgPortInfo* ConfGetNextServerPortInfo(const CfgApplication* application, void** iterator);
// The one with this id, else the one called "default".
CfgPortInfo* ConfGetServerPortInfo(const char* id, const CfgApplication* application);
void ConfFreeServerPortInfo(CfgPortInfo* port);

// Fill a list with the parameters under which the connection library opens a server's port, or connects a
// client to a server. 0, or an error type: 14 without a port number, 17 for a malformed list of parameters,
// 20 without the objects. The masks are not used.
int ConfPrepareServer(const CfgApplication* application, const CfgHost* host, const CfgPortInfo* port,
                      int backlog, int flags, int* mask, XKVList* parameters);
int ConfPrepareClient(const CfgApplication* client, const CfgHost* client_host, const CfgConnInfo* connection,
                      const CfgApplication* server, const CfgHost* server_host, int flags, int* mask,
                      XKVList* parameters);
