// How connections come to be: the stack that their creation record
// asks for, where they lead, and what their properties say of it.
#include <arpa/inet.h>

#include <cstdlib>
#include <cstring>

#include "connection/addresses/address.h"
#include "connection/core/engine.h"
#include "connection/core/layers.h"
#include "connection/options.h"
#include "connection/settings/transport_parameters.h"
#include "connection/transport/fd_port.h"
#include "foundation/lists/xkvlist.h"

namespace quorvane {

namespace {

xkv_list_tag* properties(const CONN_CREATE* info) {
    return info ? static_cast<xkv_list_tag*>(info->proto_params) : nullptr;
}

const char* transport_property(const CONN_CREATE* info, TransportParameter name) {
    return conn_cfg_get_transport_option(properties(info), name, nullptr);
}

ADDR_RESOLUTION_MODE preferred_version(const CONN_CREATE* info) {
    const char* version = transport_property(info, "ip-version");
    if (properties(info) && !version) version = getenv("VTRX_CONN_IP_VERSION");
    return version && !strcmp(version, "6,4") ? RES_IPV6_V4 : RES_IPV4_V6;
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
    int tos = transport ? XKVListGetIntValue(transport, TransportParameter("ip-tos"), &found) : 0;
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
    tell_unread_parameters(properties(&info));
    if (transport->GetTransport() == FDPort::TCP) {
        if (tls.is_on(properties(&info))) {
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

int ConnLib::open_client(ConnectionPort& port, const CONN_ADDRESS& remote, const CONN_ADDRESS* local) {
    // An IPv4 address is reached from a socket of its kind, and so is what names and texts lead to.
    const bool to_ipv4 =
        !use_proxy_ && remote.ca_family == CA_SOCKADDR && remote.addr.saddr.sa_family == AF_INET;
    sockaddr_in ipv4{AF_INET, 0, {}, {}};
    CONN_ADDRESS binding, from;
    if (to_ipv4 && (!local || local->ca_family == CA_PORT)) {
        if (local) ipv4.sin_port = htons(static_cast<uint16_t>(local->addr.addr_ex.port));
        ConnInitSocketAddress(&binding, &ipv4, sizeof ipv4);
        local = &binding;
    }
    int result;
    {
        Unlocked gap(lock);
        result = ConnAddressGetSockAddrEx(local, &from, port.resolution);
    }
    if (result >= CONN_ERROR_INIT) return conn_traced("ConnAddressGetSockAddrEx(local,&from,mode)", result);
    ipv4 = ipv4_of(from.addr.saddr);
    if (ipv4.sin_family && to_ipv4)
        ConnInitSocketAddress(&from, &ipv4, sizeof ipv4);
    else if (ipv4.sin_family && conn_is_ipv6_enable())
        address_from_ipv4(ipv4.sin_addr, ntohs(ipv4.sin_port), &from);
    result = port.transport().open(from.addr.saddr, from.ca_size, true);
    if (result != CONN_SUCCESS) return conn_traced("conn->BindSocket(saddr,addrsize)", result);
    if (local) port.address[0] = *local;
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

    if (const int result = open_client(*port, *remote, local); result != CONN_SUCCESS) return result;

    // A stream has its handle before it is connected, a datagram port once it is.
    if (!datagrams) port->opened();
    if (!port->closed()) apply_tos(info, *port);
    port->connect_flags = info->flags;  // for a connect that waits for its address
    CONN_ADDRINFO address{};
    int result = CONN_SUCCESS;
    if (!port->closed()) result = lookups.find(*port, *remote, blocking || datagrams, address);
    port->host = address.fqdn.name;
    if (!port->closed() && result == CONN_SUCCESS) result = port->Connect(address, info->flags);
    const bool is_aborted = port->closed();  // by one of its own callbacks
    if (is_aborted || result >= CONN_ERROR_INIT) {
        if (!is_aborted) port->Close(0);
        wait_for_callback(*port);  // the caller frees next what that uses
        return is_aborted ? CONN_ERROR_ABORTED : datagrams ? CONN_ERROR_CONNECT : result;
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
            result = ConnAddressGetSockAddrEx(&named, &binding, preferred_version(info));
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
        result = ConnAddressGetSockAddrEx(local, &at, preferred_version(info));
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
