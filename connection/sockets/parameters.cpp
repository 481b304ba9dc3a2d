// The parameter lists of clients and servers.
#include <cstdlib>
#include <string>

#include "connection/properties.h"
#include "connection/settings/transport_parameters.h"
#include "connection/sockets/status.h"
#include "foundation/lists/xkvlist.h"

using namespace quorvane;

int quorvane::conn_cfg_get_number(XKVList* list, const char* key, int absent) {
    const XKVPair* pair = XKVListGetPair(list, key);
    return pair ? XKVListIntValue(pair) : absent;
}

const char* conn_cfg_get_address(XKVList* conn_param) {
    return XKVListGetStringValue(conn_param, "address");
}
const char* conn_cfg_get_path(XKVList* conn_param) {
    return XKVListGetStringValue(conn_param, "path");
}

const char* conn_cfg_get_host(XKVList* conn_param) {
    const char* host = XKVListGetStringValue(conn_param, "host");
    return host ? host : XKVListGetStringValue(conn_param, "hostname");
}

int conn_cfg_get_port(XKVList* conn_param) {
    return conn_cfg_get_number(conn_param, "port", -1);
}

int conn_cfg_get_timeout(XKVList* conn_param) {
    const char* of_transport =
        conn_cfg_get_transport_option(conn_param, TransportParameter("timeout"), nullptr);
    return conn_cfg_get_number(conn_param, "timeout", of_transport ? std::atoi(of_transport) : -1);
}

int conn_cfg_add_unix_addr(XKVList* conn_param, const char* path) {
    return XKVListAddString(conn_param, "path", path) > 0 ? 0 : -1;
}

int conn_cfg_add_unix_socket(XKVList* conn_param, const char* path, int blog) {
    if (conn_cfg_add_unix_addr(conn_param, path) != 0) return -1;
    return blog == -1 || XKVListAddInt(conn_param, "backlog", blog) > 0 ? 0 : -1;
}

int conn_cfg_add_inet_addr(XKVList* conn_param, const char* host, int port) {
    return XKVListAddString(conn_param, "host", host) > 0 && XKVListAddInt(conn_param, "port", port) > 0 ? 0
                                                                                                         : -1;
}

int conn_cfg_add_inet_socket(XKVList* conn_param, int port, int blog) {
    if (XKVListAddInt(conn_param, "port", port) <= 0) return -1;
    return blog == -1 || XKVListAddInt(conn_param, "backlog", blog) > 0 ? 0 : -1;
}

int conn_cfg_add_local_addr(XKVList* conn_param, const char* host, int port) {
    XKVList* transport = XKVListGetListValue(conn_param, "transport");
    if (!transport) transport = XKVListCreateList(conn_param, "transport");
    const std::string port_text = std::to_string(port);
    return XKVListAddString(transport, "address", host) > 0 &&
                   XKVListAddString(transport, "port", port_text.c_str()) > 0
               ? 0
               : -1;
}
