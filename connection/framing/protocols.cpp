// The framings by name, by table and by number; what connections get that name none.
#include "connection/protocols.h"

#include <cstring>

#include "connection/core/layers.h"
#include "connection/framing/addp_protocol.h"
#include "connection/framing/external_protocol.h"
#include "connection/framing/setup_protocol.h"
#include "connection/handles.h"
#include "foundation/files/local_configuration.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/names.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

protocol conn_tcp_protocol, conn_udp_protocol, conn_simple_protocol, addp_protocol, kpl_protocol,
    setup_protocol;
protocol* conn_default_protocol = &conn_simple_protocol;
protocol* conn_server_default_protocol = &setup_protocol;
XKVList* conn_default_proto_params = nullptr;

namespace {

using Layer = std::unique_ptr<ConnProtocol>;

template <class Protocol>
Layer make(protocol*) {
    return std::make_unique<Protocol>();
}
Layer make_external(protocol* table) {
    return std::make_unique<ConnExternalProtocol>(table);
}
// A null layer is a valid answer: the protocol may be used, but puts no framing on top.
Layer none(protocol*) {
    return nullptr;
}

// The masks are combined and tested bit by bit, so the values of ProtocolUse must be distinct
// bits.
constexpr int is_new = int(ProtocolUse::new_connection), is_open = int(ProtocolUse::open_connection),
              is_given = int(ProtocolUse::descriptor), any = is_new | is_open | is_given, nobody = 0;

// In the order of their numbers, from 0 on.
constexpr struct {
    const char* name;
    protocol* table;  // null: it has none
    bool selectable;  // by name
    int users;        // connections that can have it
    Layer (*make_layer)(protocol*);
} protocols[] = {
    {"default", nullptr, true, is_new | is_given, make<ConnSimpleProtocol>},
    {"tcp", &conn_tcp_protocol, true, any, none},
    {"udp", &conn_udp_protocol, true, is_new | is_given, none},
    {"simple", &conn_simple_protocol, true, any, make<ConnSimpleProtocol>},
    {"addp", &addp_protocol, true, any, make<ConnADDPProtocol>},
    {"kpl", &kpl_protocol, true, nobody, none},
    {"ext", nullptr, false, any, make_external},
    {"hello", nullptr, false, nobody, none},
    {"stat", nullptr, false, nobody, none},
    {"setup", &setup_protocol, false, is_new | is_given, make<ConnSetupProtocol>},
    {"socket", nullptr, false, nobody, none},
    {"fd", nullptr, false, is_given, none},
};
// A number is an index into the table, so an entry put in the middle would shift the numbers
// behind it.
constexpr int protocol_count = std::size(protocols);

}  // namespace

// Two kinds of nothing come back. An empty optional means that this protocol can't be had for this
// use; an optional with a null layer means that it can and needs no layer here, as for "tcp" or
// for any permitted descriptor.
std::optional<Layer> quorvane::make_protocol(int protoid, protocol* table, ProtocolUse use) {
    if (protoid < 0 || protoid >= protocol_count || !(protocols[protoid].users & int(use))) return {};
    return use == ProtocolUse::descriptor ? nullptr : protocols[protoid].make_layer(table);
}

// Needs the first two bytes of a stream; with fewer the answer is unknown, even if the first is 0.
int conn_detect_protocol(const void* header, int length) {
    const auto* bytes = static_cast<const char*>(header);
    if (length <= 1) return CONN_PROTO_UNKNOWN;
    // A packet's length is at most 16383, so the highest of its 4 bytes, which comes first, is 0.
    if (bytes[0] == 0) return CONN_PROTO_SIMPLE;
    if (bytes[0] != 'p') return CONN_PROTO_UNKNOWN;
    switch (bytes[1]) {
        case '1':
            return CONN_PROTO_KPL;
        case '2':
            return CONN_PROTO_ADDP;
        case 'H':
            return CONN_PROTO_HELLO;
        case 's':
            return CONN_PROTO_STAT;
        default:
            return CONN_PROTO_UNKNOWN;
    }
}

int conn_get_proto_by_ref(protocol* table) {
    // Several entries have a null table; without this check a null would match the first,
    // "default".
    if (!table) return CONN_PROTO_UNKNOWN;
    for (int id = 0; id < protocol_count; id++)
        if (protocols[id].table == table) return id;
    return CONN_PROTO_EXT;
}

// Case doesn't matter. Names of entries that aren't selectable, such as "setup" or "ext", are as
// unknown as misspelt ones, while no name at all means simple framing.
int conn_get_proto_by_name(const char* name) {
    if (!name) return CONN_PROTO_SIMPLE;
    if (!tstrcasecmp(name, "stream")) return CONN_PROTO_TCP;
    for (int id = 0; id < protocol_count; id++)
        if (protocols[id].selectable && !tstrcasecmp(name, protocols[id].name)) return id;
    return CONN_PROTO_UNKNOWN;
}

protocol* conn_get_protocol_by_name(const char* name) {
    const int id = conn_get_proto_by_name(name);
    // "default" has no table of its own in the list; it stands for whatever the client default is
    // at the moment.
    if (id == CONN_PROTO_DEFAULT) return conn_default_protocol;
    // The unknown number must be caught before it is used as an index.
    return id == CONN_PROTO_UNKNOWN ? nullptr : protocols[id].table;
}

const char* ConnGetProtocolNameDebug(int id) {
    if (id == CONN_PROTO_UNKNOWN) return "unknown";
    return id >= 0 && id < protocol_count ? protocols[id].name : "invalid";
}

int conn_is_default_transport(const char* name) {
    return !name || !*name || !strcmp(name, "tcp");
}

// Case counts here, unlike in conn_get_proto_by_name: "addp" is a default protocol, "ADDP" isn't.
int conn_is_default_protocol(const char* name) {
    return !name || !*name || !strcmp(name, "simple") || !strcmp(name, "addp");
}

// ---- the defaults -------------------------------------------------------------------------------

void conn_set_default_protocol(protocol* table) {
    _conn_set_default_protocol(table);
}

// Null puts simple framing back. The caller gets the former table, with which it can undo the
// change.
protocol* _conn_set_default_protocol(protocol* table) {
    protocol* previous = conn_default_protocol;
    conn_default_protocol = table ? table : &conn_simple_protocol;
    return previous;
}

void conn_set_server_default_protocol(protocol* table) {
    conn_server_default_protocol = table ? table : &setup_protocol;
}

// The variable can be set from outside without the setter, so a null in it is covered here as
// well.
protocol* _conn_get_client_default_protocol() {
    return conn_default_protocol ? conn_default_protocol : &conn_simple_protocol;
}

protocol* _conn_get_server_default_protocol() {
    return conn_server_default_protocol ? conn_server_default_protocol : &setup_protocol;
}

// The caller gets a copy and has to free it; the original goes with the next
// conn_clr_default_proto_params.
XKVList* conn_get_default_proto_params() {
    return conn_default_proto_params ? XKVListDup(conn_default_proto_params) : nullptr;
}

void conn_clr_default_proto_params() {
    XKVListFree(conn_default_proto_params);
    // Otherwise the next call would free the list again, and conn_get_default_proto_params would
    // copy freed memory.
    conn_default_proto_params = nullptr;
}

// Sets the client defaults from a section of the configuration. The old parameters go first in any
// case; an unknown protocol returns -1 and leaves the default protocol as it was, but without
// parameters.
int setup_client_protocol_configure(const char* server_name) {
    conn_clr_default_proto_params();
    const char* name = conf_get_option(server_name, "protocol");
    if (!name || !strcmp(name, "default")) {
        conn_set_default_protocol(nullptr);
        return 0;
    }
    if (!same_name(name, "addp")) {
        comlib_printf(0, "(setup-client-proto) unknown protocol [%s]\n", name);
        return -1;
    }
    conn_set_default_protocol(&addp_protocol);
    // The section as a whole becomes the parameters, and this variable owns the list until it is
    // cleared.
    conn_default_proto_params = conf_to_xkvlist(server_name);
    return 0;
}

int setup_server_protocol_configure(...) {
    return 0;
}
int addp_xconfig(...) {
    return -1;
}

// ---- on an open connection ----------------------------------------------------------------------

int conn_set_protocol(int fd, protocol* table) {
    if (!table) table = &conn_simple_protocol;
    // What is passed is the address of the table's pointer, and the size is that of a pointer, not
    // of a table.
    return ConnIoCtl(handle_of(fd), CONNLIB_SET_PROTOCOL, &table, sizeof table) == CONN_SUCCESS ? 0 : -1;
}

int conn_protocol_reconfig(int fd, XKVList* params) {
    return ConnIoCtl(handle_of(fd), PROTOCOL_CONFIGURE, &params, sizeof params) == CONN_SUCCESS ? 0 : -1;
}

// Without a "protocol" entry there is nothing to do, which counts as success.
int setup_protocol_by_fd(int fd, XKVList* params) {
    const char* name = XKVListGetStringValue(params, "protocol");
    if (!name) return 0;
    if (conn_debug_open) comlib_printf(0, "setup_protocol(%d, %s)\n", fd, name);
    protocol* table = conn_get_protocol_by_name(name);
    if (!table) {
        comlib_printf(0, "ERROR: protocol [%s] not supported\n", name);
        return -1;
    }
    // The framing has to change first, since the parameters are meant for the new one. If they are
    // refused, the result is -1 but the new framing stays.
    return conn_set_protocol(fd, table) == 0 ? conn_protocol_reconfig(fd, params) : -1;
}
