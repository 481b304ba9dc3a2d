// How connections come to be: the stack that their creation record
// asks for, where they lead, and what their properties say of it.
#include <arpa/inet.h>

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "connection/core/engine.h"
#include "connection/core/fd_port.h"
#include "connection/core/layers.h"
#include "connection/resolver/records.h"
#include "foundation/lists/xkvlist.h"

namespace quorvane {

namespace {

xkv_list_tag* properties(const CONN_CREATE* info) {
    return info ? static_cast<xkv_list_tag*>(info->proto_params) : nullptr;
}

const char* transport_property(const CONN_CREATE* info, const char* name) {
    return properties(info) ? conn_cfg_get_transport_option(properties(info), name, nullptr) : nullptr;
}

bool is(const char* text, std::string_view expected) {
    return text && text == expected;
}

ADDR_RESOLUTION_MODE preferred_version(const CONN_CREATE* info) {
    const char* version = properties(info) ? transport_property(info, "ip-version") : nullptr;
    if (properties(info) && !version) version = getenv("VTRX_CONN_IP_VERSION");
    return is(version, "6,4") ? RES_IPV6_V4 : RES_IPV4_V6;
}

// The local address that the properties want a client to use. 6: none.
int local_client_binding(const CONN_CREATE* info, CONN_ADDRESS& out) {
    const char* address = transport_property(info, "address");
    const char* port_text = transport_property(info, "port");
    if (!address && !port_text) return CONN_NOT_CONFIGURED;
    const int port = port_text ? atoi(port_text) : 0;
    if (ConnIsValidListenerPort(port) != CONN_SUCCESS) return CONN_ERROR_ARG;
    return address ? ConnInitHostPortAddress(&out, address, port) : ConnInitPortAddress(&out, port);
}

void apply_tos(const CONN_CREATE* info, ConnectionPort& port) {
    int found = 0;
    XKVList* transport =
        properties(info) ? XKVListGetListValue(properties(info), "transport", &found) : nullptr;
    int tos = transport ? XKVListGetIntValue(transport, "ip-tos", &found) : 0;
    if (transport && found == XKVResultSuccessful) port.Control(CONNLIB_SET_TOS, &tos, sizeof tos);
}

enum class Stream { Tcp, Udp, Unsupported };  // local paths and files have no transport here

Stream stream_of(const CONN_CREATE& info, const CONN_ADDRESS* remote, const CONN_ADDRESS* local) {
    if (info.protoid == CONN_PROTO_UDP) return Stream::Udp;
    if (info.protoid == CONN_PROTO_TCP) return Stream::Tcp;
    const CONN_ADDRESS* address = remote && remote->ca_family ? remote : local;
    const int family = address ? address->ca_family : CA_NONE;
    return family == CA_SOCKADDR || family == CA_PORT || family == CA_HOSTPORT ? Stream::Tcp
                                                                               : Stream::Unsupported;
}

}  // namespace

// Top to bottom: connection, protocol, TLS, proxy, transport.
int ConnLib::make_port(const CONN_CREATE& info, CONN_EVENT_PROC proc, std::unique_ptr<FDPort> transport,
                       enum conn_type type, std::shared_ptr<ConnectionPort>& out) {
    if (!poller_) return CONN_ERROR_INIT;
    auto port = std::make_shared<ConnectionPort>(*this, info, proc, type);
    port->resolution = preferred_version(&info);
    conn_debug_line("CreatePort: %s,%s,%d\n", ConnGetProtocolNameDebug(info.protoid), transport->GetName(),
                    int{type});
    const bool given = type == CONN_EXTERNAL;
    auto* const table = static_cast<::protocol*>(info.proto);
    if (info.protoid == CONN_PROTO_EXT && !table && !given) return conn_null_argument("ext");
    auto protocol =
        make_protocol(info.protoid, table, given ? ProtocolUse::descriptor : ProtocolUse::new_connection);
    if (!protocol) return CONN_ERROR_INIT;
    if (*protocol) port->append(std::move(*protocol));
    if (transport->GetTransport() == FDPort::TCP) {
        if (is(transport_property(&info, "tls"), "1")) {
            // Nobody has said who of the two begins; ConnUpgradeSecurity does.
            if (given) return CONN_ERROR_INIT;
            port->secured = true;
            port->append(make_secure_channel(properties(&info)));
        }
        if (type == CONN_SERVER_CLIENT && use_proxy_) port->append(make_socks_proxy(proxy_));
    }
    port->append_transport(std::move(transport));

    if (port->protocol() && properties(&info)) port->protocol()->Configure(properties(&info));
    out = std::move(port);
    return CONN_SUCCESS;
}

int ConnLib::ConnectEx(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* remote,
                       const CONN_ADDRESS* local, CONN_HANDLE** out) {
    if (!info) return conn_null_argument("info");
    if (!out) return conn_null_argument("port");
    CONN_ADDRESS binding, target;
    if (!local) {
        const int result = local_client_binding(info, binding);
        if (result >= CONN_ERROR_INIT) return result;
        if (result == CONN_SUCCESS) local = &binding;
    }
    if (!remote) {
        if (!properties(info)) {
            conn_error_line("Remote address is not specified\n");
            return CONN_ERROR_ARG;
        }
        const char* host = conn_cfg_get_host(properties(info));
        if (const int result = ConnInitHostPortAddress(&target, host, conn_cfg_get_port(properties(info)));
            result >= CONN_ERROR_INIT)
            return conn_traced("ConnInitHostPortAddress(&raddr,host,nport)", result);
        remote = &target;
    }
    const Stream stream = stream_of(*info, remote, local);
    if (stream == Stream::Unsupported) return CONN_ERROR_INIT;
    const bool datagrams = stream == Stream::Udp, blocking = !(info->flags & CONN_ASYNC);
    std::shared_ptr<ConnectionPort> made;
    if (const int result = make_port(*info, proc, datagrams ? make_udp_port() : make_tcp_port(*this),
                                     CONN_SERVER_CLIENT, made);
        result >= CONN_ERROR_INIT)
        return conn_traced("CreatePort(info, proc, transport, CONN_SERVER_CLIENT, conn)", result);
    const Visit port(made);

    // An IPv4 address is reached from a socket of its kind, whatever names lead to.
    const sockaddr_in any{AF_INET, 0, {}, {}};
    if (!local && !use_proxy_ && remote->ca_family == CA_SOCKADDR &&
        remote->addr.saddr.sa_family == AF_INET) {
        ConnInitSocketAddress(&binding, &any, sizeof any);
        local = &binding;
    }
    _CONN_SOCKADDR from;
    int size;
    int result;
    {
        Unlocked gap(lock);
        result = _ConnAddressGetSockAddrEx(local, from, size, port->resolution);
    }
    if (result >= CONN_ERROR_INIT)
        return conn_traced("_ConnAddressGetSockAddrEx(local,saddr,addrsize,mode)", result);
    result = port->transport().open(from, size, true);
    if (result != CONN_SUCCESS) return conn_traced("conn->BindSocket(saddr,addrsize)", result);
    if (local) port->address[0] = *local;

    // A stream has its handle before it is connected, a datagram port once it is.
    if (!datagrams) port->opened();
    if (!port->closed()) apply_tos(info, *port);
    port->connect_flags = info->flags;  // for a connect that waits for its address
    CONN_ADDRINFO address{};
    if (!port->closed()) result = resolve(*port, *remote, blocking || datagrams, address);
    if (!port->closed() && result == CONN_SUCCESS) result = port->Connect(address, info->flags);
    if (port->closed()) return CONN_ERROR_ABORTED;  // by one of its own callbacks
    if (result >= CONN_ERROR_INIT) {
        port->Close(0);
        return datagrams ? int{CONN_ERROR_CONNECT} : result;
    }
    if (datagrams) port->opened();
    if (port->closed()) return CONN_ERROR_ABORTED;
    if (datagrams) port->transport().hear();
    port->start_connect_timeout(info->flags);
    *out = port->GetConnHandle();
    return CONN_SUCCESS;
}

int ConnLib::CreateServer(const CONN_CREATE* info, CONN_EVENT_PROC proc, const CONN_ADDRESS* local,
                          int backlog, CONN_HANDLE** out) {
    if (!info) return conn_null_argument("info");
    if (!out) return conn_null_argument("port");
    if (!local) return conn_null_argument("local");
    CONN_ADDRESS binding;
    int result;
    if (const char* address = transport_property(info, "address"); address && local->ca_family == CA_PORT) {
        CONN_ADDRESS named;
        result = ConnInitHostPortAddress(&named, address, local->addr.addr_ex.port);
        if (result == CONN_SUCCESS) {
            Unlocked gap(lock);
            result = ConnAddressGetSockAddrEx(&named, &binding, RES_V4MAPPED);
        }
        if (result >= CONN_ERROR_INIT)
            return conn_traced("ConnAddressGetSockAddrEx(temp, temp+1, RES_V4MAPPED)", result);
        local = &binding;
    }
    const Stream stream = stream_of(*info, nullptr, local);
    if (stream == Stream::Unsupported) return CONN_ERROR_INIT;
    const bool datagrams = stream == Stream::Udp;
    std::shared_ptr<ConnectionPort> made;
    result = make_port(*info, proc, datagrams ? make_udp_port() : make_tcp_port(*this), CONN_SERVER, made);
    if (result >= CONN_ERROR_INIT)
        return conn_traced("CreatePort(info, proc, transport, CONN_SERVER, conn)", result);
    const Visit port(made);

    CONN_ADDRESS at;
    {
        Unlocked gap(lock);
        result = ConnAddressGetSockAddrEx(local, &at, RES_V4MAPPED);
    }
    if (result >= CONN_ERROR_INIT)
        return conn_traced("_ConnAddressGetSockAddrEx(local,saddr,addrsize,RES_V4MAPPED)", result);
    // A stream's socket is bound when it listens, which may be tried again later.
    result = port->transport().open(at.addr.saddr, at.ca_size, datagrams);
    if (result != CONN_SUCCESS) return datagrams ? int{CONN_ERROR_LISTEN} : result;
    if (!datagrams) port->opened();
    if (port->closed()) return CONN_ERROR_ABORTED;
    result = port->Listen(at, backlog, info->flags);
    char text[300];
    ConnAddressToStringDebug(local, text, sizeof text);
    if (result >= CONN_ERROR_INIT) {
        conn_debug_line("Cannot open listening port %s\n", static_cast<const char*>(text));
        port->Close(0);
        return CONN_ERROR_LISTEN;
    }
    if (datagrams) port->opened();
    if (port->closed()) return CONN_ERROR_ABORTED;
    if (datagrams) port->transport().hear();
    conn_debug_line("Port %d opened %s\n", port->handle, static_cast<const char*>(text));
    apply_tos(info, *port);
    *out = port->GetConnHandle();
    return CONN_SUCCESS;
}

int ConnLib::CreateConnection(const CONN_CREATE* info, CONN_EVENT_PROC proc, int fd, int type,
                              CONN_HANDLE** out) {
    if (!out) return conn_null_argument("handle");
    if (!info) return conn_null_argument("info");
    if (type != 1) return CONN_ERROR_INIT;  // files have no transport here
    if (!serves(fd)) {
        conn_error_line("Invalid socket\n");
        return CONN_ERROR_CONNECT;
    }
    std::unique_ptr<FDPort> transport = info->protoid == CONN_PROTO_TCP   ? make_tcp_port(*this)
                                        : info->protoid == CONN_PROTO_UDP ? make_udp_port()
                                                                          : make_wrapped_port(fd);
    std::shared_ptr<ConnectionPort> made;
    if (const int result = make_port(*info, proc, std::move(transport), CONN_EXTERNAL, made);
        result >= CONN_ERROR_INIT)
        return conn_traced("CreatePort(info, proc, ConnGetTransport(fd,type),CONN_EXTERNAL,conn)", result);
    const Visit port(made);
    if (const int result = port->transport().take_over(fd); result != CONN_SUCCESS) return result;
    port->opened();
    if (port->closed()) return CONN_ERROR_ABORTED;
    port->transport().hear();
    if (port->GetState() != PORT_STATE_CONNECTED) {  // a plain file, say
        port->Close(0);
        return CONN_ERROR_CONNECT;
    }
    *out = port->GetConnHandle();
    return CONN_SUCCESS;
}

// ---- the address of a remote host ---------------------------------------------------------------

namespace {

// What an asynchronous look-up has to find its connection again.
struct AddressQuery {
    ConnLib* lib;
    CONN_HANDLE* handle;
    int port;
    ADDR_RESOLUTION_MODE mode;
    bool list;  // the answer is an rd_aaaa, not a hostent
    int request = 0;
};

bool take_address(void* answer, const AddressQuery& query, CONN_ADDRINFO& out) {
    if (query.list) {
        const CONN_ADDRESS& address = gdns_get_best_result(static_cast<rd_aaaa*>(answer), query.mode)->addr;
        out.saddr = address.addr.saddr;
        out.sa_size = address.ca_size;
        const auto port = htons(static_cast<uint16_t>(query.port));
        memcpy(out.saddr.sa_data, &port, sizeof port);  // in the same place for IPv4 and IPv6
        return true;
    }
    const auto* host = static_cast<const hostent*>(answer);
    if (host->h_length != sizeof(in_addr) || !host->h_addr_list[0]) return false;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(query.port));
    memcpy(&address.sin_addr, host->h_addr_list[0], sizeof address.sin_addr);
    memcpy(&out.saddr, &address, sizeof address);
    out.sa_size = sizeof address;
    return true;
}

void address_found(int, void* user_data, int status, void* answer, time_t) {
    const auto* query = static_cast<const AddressQuery*>(user_data);
    ConnLib& lib = *query->lib;
    Locked hold(lib.lock);  // the look-up may still be on its way out of resolve()
    ConnResolved resolved{};
    resolved.request = query->request;
    if (status != 0 || !answer || !take_address(answer, *query, resolved.address))
        resolved.result = CONN_ERROR_RESOLVE;
    const Visit port = lib.find(query->handle);
    std::erase_if(lib.address_queries, [&](const auto& each) { return each.get() == user_data; });
    if (port) port->Control(CONNLIB_RESOLVED, &resolved, sizeof resolved);
}

}  // namespace

// The name in `out` is what the caller wrote: a certificate
// is checked against it, never against what DNS says.
int ConnLib::resolve(ConnectionPort& port, const CONN_ADDRESS& remote, bool blocking, CONN_ADDRINFO& out) {
    ConnAddressGetHost(&remote, out.fqdn.name, sizeof out.fqdn.name);
    ConnAddressGetPort(&remote, &out.fqdn.port);
    CONN_ADDRESS address;
    int result = ConnAddressGetSockAddrLocal(&remote, &address);  // knows all but names
    if (result == CONN_ERROR_RESOLVE) {
        if (!blocking && resolver_client_ >= 0 && conn_gdns_enabled) return ask_resolver(port, out);
        Unlocked gap(lock);
        result = ConnAddressGetSockAddrEx(&remote, &address, port.resolution);
    }
    if (result >= CONN_ERROR_INIT) return result;
    out.saddr = address.addr.saddr;
    out.sa_size = address.ca_size;
    return CONN_SUCCESS;
}

int ConnLib::ask_resolver(ConnectionPort& port, CONN_ADDRINFO& out) {
    const auto query = std::make_shared<AddressQuery>(
        AddressQuery{this, port.GetConnHandle(), out.fqdn.port, port.resolution, conn_is_ipv6_enable()});
    rd_aaaa* list = nullptr;
    hostent* entry = nullptr;
    const int request =
        query->list
            ? gdns_getaddrinfo(resolver_client_, out.fqdn.name, &list, nullptr, query.get(), 0, query->mode)
            : gdns_gethostbyname(resolver_client_, out.fqdn.name, &entry, nullptr, query.get());
    if (request < 0) return CONN_ERROR_RESOLVE;
    if (request == 0)
        return take_address(query->list ? static_cast<void*>(list) : entry, *query, out) ? CONN_SUCCESS
                                                                                         : CONN_ERROR_RESOLVE;
    query->request = port.dns_request = request;
    port.transport().await_address();
    address_queries.push_back(query);  // until address_found has used it
    port.host = out.fqdn.name;
    return CONN_PENDING;
}

int ConnLib::InitDNS() {
    if (resolver_client_ < 0) resolver_client_ = gdns_open_2(address_found, 0);
    return resolver_client_ >= 0 ? CONN_SUCCESS : CONN_ERROR_INIT;
}

void ConnLib::close_resolver() {
    if (resolver_client_ < 0) return;
    gdns_close(resolver_client_);
    resolver_client_ = -1;
    gdns_cleanup();
}

// "address=10.0.0.1;port=1080"
void ConnLib::configure_proxy(const CONN_CREATE* info) {
    const char* text = ConnGetOption(info, "-conn-use-proxy", getenv("VTRX_CONN_USE_PROXY"));
    if (!text) return;
    const std::unique_ptr<XKVList, int (*)(XKVList*)> list(XKVListCreate(), XKVListFree);
    conn_cfg_parse_properties(text, list.get());
    const char* address = conn_cfg_get_main_option(list.get(), "address", nullptr);
    const char* port_text = conn_cfg_get_main_option(list.get(), "port", nullptr);
    const int port = port_text ? atoi(port_text) : 0;
    use_proxy_ = address && ConnIsValidDestinationPort(port) == CONN_SUCCESS &&
                 ConnInitHostPortAddress(&proxy_, address, port) == CONN_SUCCESS;
}

}  // namespace quorvane
