/*
 * Reads configuration objects through their record descriptions and turns application objects into
 * parameter lists for the connection library. The property getters pick a record by kind and type,
 * search it for the number and load the value in the width the field tells. The port functions
 * walk an application's port list and hand out copies, falling back on the server information when
 * the list is empty. ConfPrepareServer and ConfPrepareClient write the plain values first, then
 * the sections parsed from texts, and last let complete_security fill gaps in the transport
 * section, which must exist by then.
 */
#include "configuration/cfgobject.h"

#include <charconv>
#include <cstring>
#include <optional>
#include <string>
#include <system_error>

#include "configuration/cfgdesc.h"
#include "configuration/model/cfgrecord.h"
#include "connection/properties.h"
#include "foundation/containers/support_list.h"
#include "foundation/lists/kvlist.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/heap_strings.h"
#include "foundation/text/safe.h"

using namespace quorvane;

namespace {

// The kinds of items, as callers number them.
const Record* find_kind(int kind, int type) {
    switch (kind) {
        case 2:
            return find_record(Family::object, type);
        // The deltas of objects and of structures share this kind; where both know a type number,
        // the object's delta wins.
        case 3: {
            const Record* delta = find_record(Family::delta, type);
            return delta ? delta : find_record(Family::structure_delta, type);
        }
        case 4:
            return find_record(Family::structure, type);
        case 7:
            return find_record(Family::brief, type);
        default:
            return nullptr;
    }
}

// Both pointers are null when nothing was found. `at` points into the item searched, so it is good
// only as long as that item lives.
struct Place {
    const Field* field = nullptr;
    const char* at = nullptr;
};

// The property of the item itself, else of a record inside it. Lists are not searched.
Place find_property(const Record* record, int property, const void* item) {
    // Also ends the descent where item_of gives null for an inner record.
    if (!record || !item) return {};
    // All fields of this level are tried before any inner record, so a number that occurs at both
    // levels is answered from the outer one. Among inner records the first that has it wins,
    // searched to its full depth.
    for (const Field& field : record->fields)
        if (field.attribute == property) return {&field, place_of(item, field)};
    for (const Field& field : record->fields) {
        if (field.type.kind != Kind::record || field.held == Held::list || field.held == Held::entries)
            continue;
        const Place found = find_property(field.type.record, property, item_of(item, field));
        if (found.field) return found;
    }
    return {};
}

std::optional<long> read_number(int kind, int type, int property, const void* item) {
    const Place place = find_property(find_kind(kind, type), property, item);
    // Only values stored in the record itself can be loaded as numbers; for the others `at` is the
    // place of a pointer.
    if (!place.field || place.field->held != Held::inside) return {};
    switch (place.field->type.kind) {
        // The width must follow the field: loading a long from an int would take in the bytes
        // after it.
        case Kind::integer:
            return load<int>(place.at);
        case Kind::signed_word:
        case Kind::word:
            return load<long>(place.at);
        default:
            return {};
    }
}

}  // namespace

// ---- Properties

int ConfEnumObjectProps(int type, int* property, void** iterator) {
    const cfglib_class* record = cfg_dictionary().get_class(type);
    if (!record || !property || !iterator) return -1;
    using Node = std::remove_pointer_t<decltype(record->attrs.get_first_node())>;
    // The iterator is the node given last, so the record list itself keeps the position and there
    // is nothing to free.
    auto* const before = static_cast<Node*>(*iterator);
    auto* const node = before ? record->attrs.get_next_node(before) : record->attrs.get_first_node();
    // The iterator stays on the last node, so a further call gives -1 again and doesn't start
    // over.
    if (!node) return -1;
    *iterator = const_cast<std::remove_const_t<Node>*>(node);
    *property = static_cast<int>(node->Value.attr_id);
    return 1;
}

const char* ConfGetPropertyName(int property) {
    const cfglib_attribute* attribute = cfg_dictionary().get_attribute(property);
    return attribute ? attribute->name.CStr() : "Unknown attribute";
}
int ConfGetPropertyStyle(int property) {
    return static_cast<int>(cfg_dictionary().get_attribute_style(property));
}
int ConfGetPropertyRef(int property) {
    return static_cast<int>(cfg_dictionary().get_attribute_ref(property));
}

int ConfGetIntProperty(int kind, int type, int property, void* object) {
    // A word is cut to 32 bits here: a DBID of 4294967295 comes out as -1, just like an absent
    // property. ConfGetLongProperty gives it whole.
    return static_cast<int>(read_number(kind, type, property, object).value_or(-1));
}
long ConfGetLongProperty(int kind, int type, int property, void* object) {
    return read_number(kind, type, property, object).value_or(0);
}
const char* ConfGetStringProperty(int kind, int type, int property, void* object) {
    const Place place = find_property(find_kind(kind, type), property, object);
    const bool is_text =
        place.field && place.field->held == Held::apart && place.field->type.kind == Kind::text;
    // `at` is where the record keeps its pointer to the text, so one load yields the text itself,
    // not a copy.
    return is_text ? load<const char*>(place.at) : nullptr;
}

// ---- Ports

namespace {

CfgPortInfo* copy_of(const NODE* node) {
    return node ? static_cast<CfgPortInfo*>(ConfCopyStruct(1045, node->pObject)) : nullptr;
}

// A server without a list of ports has the one of its server information.
CfgPortInfo* make_default_port(const CfgApplication& application) {
    // A list object without nodes counts as no list. One port in the list is enough to switch the
    // fallback off.
    const bool has_list = application.portInfos && application.portInfos->pNodeHead;
    if (has_list || !application.serverInfo || !safe_strlen(application.serverInfo->port)) return nullptr;
    // Allocated anew, so that the caller frees it with ConfFreeServerPortInfo like a copy from the
    // list.
    auto* port = static_cast<CfgPortInfo*>(ConfAllocStruct(1045, 0));
    StringReplace(&port->id, "default");
    StringReplace(&port->port, application.serverInfo->port);
    return port;
}

}  // namespace

CfgPortInfo* ConfGetFirstServerPortInfo(const CfgApplication* application, void** iterator) {
    if (!application || !iterator) return nullptr;
    NODE* const first = application->portInfos ? application->portInfos->pNodeHead : nullptr;
    *iterator = first;
    // For the default port the iterator has become null, which makes the next call end the walk
    // after this one port.
    return first ? copy_of(first) : make_default_port(*application);
}

CfgPortInfo* ConfGetNextServerPortInfo(const CfgApplication* application, void** iterator) {
    if (!application || !iterator || !*iterator) return nullptr;
    // The iterator points to a node of the application's own list, so that list must not lose the
    // node between two calls. The copies given out don't matter for the walk.
    NODE* const next = static_cast<NODE*>(*iterator)->pNodeNext;
    *iterator = next;
    return copy_of(next);
}

CfgPortInfo* ConfGetServerPortInfo(const char* id, const CfgApplication* application) {
    if (!application) return nullptr;
    const NODE* standard = nullptr;
    // One pass serves both searches: a match of the id returns at once, while the first "default"
    // is only remembered. With a null id just "default" can be found.
    for (const NODE* node = application->portInfos ? application->portInfos->pNodeHead : nullptr; node;
         node = node->pNodeNext) {
        const char* own_id = static_cast<const CfgPortInfo*>(node->pObject)->id;
        if (id && !safe_strcmp(own_id, id)) return copy_of(node);
        if (!standard && !safe_strcmp(own_id, "default")) standard = node;
    }
    // With "secure" alone in the list, asking for "any" gives null: there is no "default", and
    // make_default_port refuses because a list exists.
    return standard ? copy_of(standard) : make_default_port(*application);
}

void ConfFreeServerPortInfo(CfgPortInfo* port) {
    ConfFreeStruct(1045, port);
}

// ---- Parameters of connections

namespace {

// -1 for a text that is no port.
int port_number(const char* text) {
    int number = -1;
    const char* end = text ? text + std::strlen(text) : nullptr;
    const auto [at, wrong] = std::from_chars(text, end, number);
    // The whole text must be digits: "41 00" stops after 41, before the end. "70000" is read but
    // lies above 65535, "-1" below 0; null and empty texts fail in from_chars. Port 0 passes.
    return wrong == std::errc() && at == end && number >= 0 && number <= 65535 ? number : -1;
}

// Adds the parameters of a text as a section; false when the text is malformed. Without a text there is no
// section.
bool add_section(XKVList* list, const char* name, const char* text) {
    if (!safe_strlen(text)) return true;
    XKVListOwner section(XKVListCreate());
    // On a malformed text the owner frees the section, and the list gets no part of it. release()
    // hands it over only after the parse.
    if (conn_cfg_parse_properties(text, section.get()) != 0) return false;
    return XKVListAddListPtr(list, name, section.release()) > 0;
}

// TLS without a certificate of its own takes what it lacks from the section "security" of the application's
// options, or else of the host's properties.
void complete_security(XKVList* list, const CfgApplication& application, const CfgHost* host) {
    // Only the text "1" switches TLS on; a missing option reads as "" and ends here.
    if (std::strcmp(conn_cfg_get_transport_option(list, "tls", ""), "1") != 0) return;
    if (conn_cfg_get_transport_option(list, "certificate", nullptr)) return;
    XKVList* const transport = XKVListGetListValue(list, "transport");
    const TKVList* settings = TKVListGetListValueU(application.options, "security");
    // The host's section is used only when the application has none at all; the two are never
    // merged.
    if (!settings && host) settings = TKVListGetListValueU(host->userProperties, "security");
    // What the transport section has already stays. With "cipher-list=strong" there and "weak" in
    // the settings, "strong" is kept and just the missing keys are added. Entries that aren't
    // strings are passed over.
    for (const TKVPair* pair = settings ? settings->list : nullptr; pair; pair = pair->kv_next)
        if (TKVListType(pair) == KVTypeString && !XKVListGetPair(transport, TKVListKey(pair)))
            XKVListAddString(transport, TKVListKey(pair), TKVListStringValue(pair));
}

const char* protocol_or_default(const char* protocol) {
    return safe_strlen(protocol) ? protocol : "default";
}

}  // namespace

int ConfPrepareServer(const CfgApplication* application, const CfgHost* host, const CfgPortInfo* port,
                      int backlog, int /*flags*/, int* /*mask*/, XKVList* parameters) {
    if (!application || !host || !port || !parameters) return CFGWrongAPIParameters;
    // Checked before the first write, so a bad port leaves the caller's list as it was. Unlike
    // ConfPrepareClient, this function doesn't clear the list: old entries remain beside the new
    // ones.
    const int number = port_number(port->port);
    if (number < 0) return CFGIncompleteObjectData;
    XKVListAddString(parameters, "name", application->name ? application->name : "");
    XKVListAddString(parameters, "protocol", protocol_or_default(port->connProtocol));
    XKVListAddInt(parameters, "server-type", application->type);
    XKVListAddInt(parameters, "backlog", backlog);
    XKVListAddInt(parameters, "port", number);
    // A malformed text stops at this point, with the plain values above already in the list.
    if (!add_section(parameters, "application", port->appParams) ||
        !add_section(parameters, "transport", port->transportParams))
        return CFGValueOutOfRange;
    complete_security(parameters, *application, host);
    return CFGNoError;
}

int ConfPrepareClient(const CfgApplication* client, const CfgHost* client_host, const CfgConnInfo* connection,
                      const CfgApplication* server, const CfgHost* server_host, int /*flags*/, int* /*mask*/,
                      XKVList* parameters) {
    // client_host may be null; then only the client's own options can complete the TLS settings.
    if (!client || !connection || !server || !server_host || !parameters) return CFGWrongAPIParameters;
    XKVListDeleteAll(parameters);
    CfgPortInfo* const port = ConfGetServerPortInfo(connection->id, server);
    const int number = port ? port_number(port->port) : -1;
    // The port is a copy, freed as soon as its number is read and before the check, so that the
    // early return doesn't leak it.
    ConfFreeServerPortInfo(port);
    if (number < 0) return CFGIncompleteObjectData;
    XKVListAddString(parameters, "host", server_host->name ? server_host->name : "");
    XKVListAddInt(parameters, "port", number);
    XKVListAddString(parameters, "protocol", protocol_or_default(connection->connProtocol));
    XKVListAddString(parameters, "addp-timeout", std::to_string(connection->timoutLocal).c_str());
    XKVListAddString(parameters, "addp-remote-timeout", std::to_string(connection->timoutRemote).c_str());
    // Mode 4 takes traces[3], "both". For a mode outside 1 to 4 no "addp-trace" is written.
    constexpr const char* traces[] = {"off", "local", "remote", "both"};  // modes 1 to 4
    if (connection->mode >= 1 && connection->mode <= 4)
        XKVListAddString(parameters, "addp-trace", traces[connection->mode - 1]);
    if (!add_section(parameters, "application", connection->appParams) ||
        !add_section(parameters, "transport", connection->transportParams) ||
        !add_section(parameters, "proxy", connection->proxyParams))
        return CFGValueOutOfRange;
    complete_security(parameters, *client, client_host);
    return CFGNoError;
}
