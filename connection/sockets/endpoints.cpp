// Clients and servers of the older interface: parameter lists and socket addresses become creation records,
// old handlers travel in their init_ex.
#include <sys/un.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "connection/addresses/address.h"
#include "connection/sockets/status.h"
#include "connection/trace.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/safe.h"
#include "foundation/text/timestr.h"

using namespace quorvane;

namespace {

constexpr int default_backlog = 5;
constexpr int timeout_bits = conn_connect_timeout(-1);

struct FreeList {
    void operator()(XKVList* list) const { XKVListFree(list); }
};
using OwnedList = std::unique_ptr<XKVList, FreeList>;

// The default protocol parameters serve one connect, of whichever thread.
OwnedList take_default_proto_params() {
    return OwnedList(std::atomic_ref(conn_default_proto_params).exchange(nullptr));
}

// One record holds the handlers of both kinds of connection; what they return is not looked at.
template <class Handler>
conn_ioctl_proc_int_t stored(Handler handler) {
    return reinterpret_cast<conn_ioctl_proc_int_t>(reinterpret_cast<void (*)()>(handler));
}

// A host and port or, with CONN_MODE_UNIX, a local path.
bool fill_address(CONN_ADDRESS* address, int mode, const char* host, int port) {
    return mode & CONN_MODE_UNIX
               ? succeeded("ConnInitPipeAddress(addr,host,port)", ConnInitPipeAddress(address, host, port))
               : succeeded("ConnInitHostPortAddress(addr,host,port)",
                           ConnInitHostPortAddress(address, host, port));
}

// A socket address or, with CONN_MODE_UNIX, the path that one holds.
bool fill_address(CONN_ADDRESS* address, int mode, const sockaddr* from) {
    if (!from) return succeeded("ConnInitSocketAddress(addr,0,0)", CONN_ERROR_ARG);
    if (mode & CONN_MODE_UNIX) {
        const char* path = reinterpret_cast<const sockaddr_un*>(from)->sun_path;
        return fill_address(address, mode,
                            std::string(path, strnlen(path, sizeof(sockaddr_un::sun_path))).c_str(), 0);
    }
    return succeeded("ConnInitSocketAddress(addr,from,conn_get_sockaddr_size(from))",
                     ConnInitSocketAddress(address, from, conn_get_sockaddr_size(from)));
}

void print_connect(int mode, const CONN_ADDRESS& remote) {
    char address[300];
    conn_printf("conn_connect_to(%x, %s, %s)", mode, mode & CONN_MODE_UNIX ? "UNIX " : "IP",
                ConnAddressToStringDebug(&remote, address, sizeof address));
    const int timeout = (mode & timeout_bits) >> 10;
    if (conn_debug_open > 1) conn_printf("..%s.. ", time__stamp());
    if (conn_debug_open > 1 && mode & CONN_MODE_ASYNC && timeout) conn_printf("t/out: %d msec ", timeout);
    conn_printf("\n");
}

int connect_client(int mode, const CONN_ADDRESS* local, const CONN_ADDRESS& remote, _CONN_HANDLERS handlers,
                   protocol* proto, XKVList* params) {
    CONN_CREATE info = {};
    info.flags = mode;
    info.proto_params = params;
    info.init_ex = &handlers;
    if (!proto && mode & CONN_MODE_UDP) {
        info.protoid = CONN_PROTO_UDP;
    } else if (!proto) {
        const char* name = XKVListGetStringValue(params, "protocol");
        info.protoid = name ? conn_get_proto_by_name(name) : CONN_PROTO_DEFAULT;
        if (info.protoid == CONN_PROTO_DEFAULT) proto = _conn_get_client_default_protocol();
    }
    if (proto) {
        info.protoid = conn_get_proto_by_ref(proto);
        info.proto = proto;
    }
    if (conn_debug_open) print_connect(mode, remote);
    CONN_HANDLE* port = nullptr;
    const int result = ConnConnectEx(&info, nullptr, &remote, local, &port);
    return succeeded("ConnConnectEx(&info,0,remote,local,&port)", result) ? number_of(port) : -1;
}

int create_server(CONN_CREATE info, const CONN_ADDRESS& local, int backlog, _CONN_HANDLERS handlers) {
    info.init_ex = &handlers;
    CONN_HANDLE* port = nullptr;
    const int result = ConnCreateServer(&info, nullptr, &local, backlog, &port);
    return succeeded("ConnCreateServer(&info,0,&local,backlog,&port)", result) ? number_of(port) : -1;
}

CONN_CREATE server_info(protocol* proto) {
    CONN_CREATE info = {};
    info.proto = proto ? proto : _conn_get_server_default_protocol();
    info.protoid = conn_get_proto_by_ref(static_cast<protocol*>(info.proto));
    return info;
}

}  // namespace

// ---- clients ------------------------------------------------------------------------------------

int conn_connect(int mode, XKVList* conn_param, conn_connect_handler_t connect_handler,
                 conn_exception_handler2_t exception_handler, conn_queue* input_queue) {
    const char* name = XKVListGetStringValue(conn_param, "protocol");
    const bool is_default = name && safe_stricmp(name, "default") == 0;
    protocol* proto = is_default ? _conn_get_client_default_protocol() : conn_get_protocol_by_name(name);
    // The default protocol has parameters of its own. How to connect, as over TLS, the caller says.
    const OwnedList default_params(XKVListCreate());
    XKVListAddPair(default_params.get(), XKVListGetPair(conn_param, "transport"));
    XKVListUpdate(default_params.get(), take_default_proto_params().get(), XKVUpdateAppend);

    const int timeout = conn_cfg_get_timeout(conn_param);
    if (timeout >= 0) mode = (mode & ~timeout_bits) | conn_connect_timeout(timeout);
    if (XKVListGetPair(conn_param, "mt")) mode |= CONN_MODE_MT;

    const char* host = mode & CONN_MODE_UNIX ? conn_cfg_get_path(conn_param) : conn_cfg_get_host(conn_param);
    CONN_ADDRESS remote;
    if (!fill_address(&remote, mode, host, conn_cfg_get_port(conn_param))) return -1;
    return connect_client(mode, nullptr, remote,
                          {input_queue, stored(connect_handler), stored(exception_handler)},
                          proto ? proto : &conn_simple_protocol,
                          is_default ? default_params.get() : conn_param);
}

int conn_connect_to(int mode, const char* host, int port, conn_connect_handler_t connect_handler,
                    conn_exception_handler2_t exception_handler, protocol* proto, conn_queue* input_queue) {
    const OwnedList params = take_default_proto_params();
    CONN_ADDRESS remote;
    if (!fill_address(&remote, mode, host, port)) return -1;
    return connect_client(mode, nullptr, remote,
                          {input_queue, stored(connect_handler), stored(exception_handler)}, proto,
                          params.get());
}

int conn_connect_ex(int mode, sockaddr* local, sockaddr* remote, conn_connect_handler_t connect_handler,
                    conn_exception_handler2_t exception_handler, protocol* proto, conn_queue* input_queue) {
    const OwnedList params = take_default_proto_params();
    CONN_ADDRESS from, to;
    const bool is_bound = local || mode & CONN_MODE_UNIX;
    if ((is_bound && !fill_address(&from, mode, local)) || !fill_address(&to, mode, remote)) return -1;
    return connect_client(mode, is_bound ? &from : nullptr, to,
                          {input_queue, stored(connect_handler), stored(exception_handler)}, proto,
                          params.get());
}

int conn_connect_to_server(const char* host, int port, conn_exception_handler2_t exception_handler,
                           conn_queue* input_queue) {
    return conn_connect_to(0, host, port, nullptr, exception_handler, _conn_get_client_default_protocol(),
                           input_queue);
}

int conn_async_connect_to_server(const char* host, int port, conn_connect_handler_t connect_handler,
                                 conn_exception_handler2_t exception_handler, conn_queue* input_queue) {
    return conn_connect_to(CONN_MODE_ASYNC, host, port, connect_handler, exception_handler,
                           _conn_get_client_default_protocol(), input_queue);
}

int conn_connect_to_unix_server(const char* path, conn_exception_handler2_t exception_handler,
                                conn_queue* input_queue) {
    return conn_connect_to(CONN_MODE_UNIX, path, 0, nullptr, exception_handler,
                           _conn_get_client_default_protocol(), input_queue);
}

int conn_async_connect_to_unix_server(const char* path, conn_connect_handler_t connect_handler,
                                      conn_exception_handler2_t exception_handler, conn_queue* input_queue) {
    return conn_connect_to(CONN_MODE_UNIX | CONN_MODE_ASYNC, path, 0, connect_handler, exception_handler,
                           _conn_get_client_default_protocol(), input_queue);
}

// ---- servers ------------------------------------------------------------------------------------

int conn_new_server(int mode, XKVList* server_param, conn_new_handler_t new_handler,
                    conn_exception_handler_t exception_handler, conn_queue* input_queue) {
    CONN_CREATE info = server_info(mode & CONN_MODE_UDP ? &conn_udp_protocol : nullptr);
    info.name = XKVListGetStringValue(server_param, "name");
    info.flags = mode;
    info.proto_params = server_param;

    CONN_ADDRESS local;
    if (mode & CONN_MODE_UNIX) {
        const char* path = conn_cfg_get_path(server_param);
        if (mode & CONN_MODE_UDP) {
            conn_bad_argument("!(mode&C2K_PROTO_UDP)");
            return -1;
        }
        if (!path) {
            conn_error_line("unix path is not specified\n");
            return -1;
        }
        if (!fill_address(&local, mode, path, 0)) return -1;
    } else {
        const int port = conn_cfg_get_port(server_param);
        if (ConnInitPortAddress(&local, port) != 0) {
            conn_error_line("invalid port number %d\n", port);
            return -1;
        }
    }
    return create_server(info, local, conn_cfg_get_number(server_param, "backlog", default_backlog),
                         {input_queue, new_handler, exception_handler});
}

int conn_create_server(int port, int backlog, conn_new_handler_t new_handler,
                       conn_exception_handler_t exception_handler, conn_queue* input_queue) {
    CONN_ADDRESS local;
    if (!succeeded("ConnInitPortAddress(&local,port)", ConnInitPortAddress(&local, port))) return -1;
    return create_server(server_info(nullptr), local, backlog, {input_queue, new_handler, exception_handler});
}

int conn_create_server_ex(sockaddr* addr, int backlog, conn_new_handler_t new_handler,
                          conn_exception_handler_t exception_handler, protocol* proto,
                          conn_queue* input_queue) {
    CONN_ADDRESS local;
    if (!fill_address(&local, 0, addr)) return -1;
    return create_server(server_info(proto), local, backlog, {input_queue, new_handler, exception_handler});
}

// ---- datagrams ----------------------------------------------------------------------------------

int conn_create_udp_connection(sockaddr_in* local, sockaddr_in* remote,
                               conn_exception_handler_t exception_handler, conn_request_handler_t req_handler,
                               conn_queue* input_queue) {
    return conn_create_udp_connection2(CONN_MODE_ASYNC, local, remote, exception_handler, req_handler,
                                       input_queue);
}

int conn_create_udp_connection2(int mode, sockaddr_in* local, sockaddr_in* remote,
                                conn_exception_handler_t exception_handler,
                                conn_request_handler_t req_handler, conn_queue* input_queue) {
    CONN_ADDRESS from, to;
    if (local) {
        if (!fill_address(&from, 0, reinterpret_cast<sockaddr*>(local))) return -1;
    } else if (!succeeded("ConnAddressGetSockAddrLocal(0,ca_local)",
                          ConnAddressGetSockAddrLocal(nullptr, &from))) {
        return -1;
    }
    if (remote && !fill_address(&to, 0, reinterpret_cast<sockaddr*>(remote))) return -1;

    const _CONN_HANDLERS handlers = {input_queue, nullptr, exception_handler};
    CONN_CREATE info = {};
    info.protoid = CONN_PROTO_UDP;
    info.flags = mode;
    const int fd = remote ? connect_client(mode, &from, to, handlers, &conn_udp_protocol, nullptr)
                          : create_server(info, from, 0, handlers);
    if (fd != -1 && conn_set_request_handler(fd, req_handler) != 0) {
        conn_close(fd);
        return -1;
    }
    return fd;
}

int conn_sendto(int fd, const void* data, int size, sockaddr_in* to) {
    CONN_ADDRESS address;
    if (to && !fill_address(&address, 0, reinterpret_cast<sockaddr*>(to))) return -1;
    return as_status(
        "ConnWrite((CONN_HANDLE)fd,data,size,to?&addr:0)",
        ConnWrite(handle_of(fd), data, static_cast<unsigned long>(size), to ? &address : nullptr));
}

int conn_udp_get_addr(request* req, sockaddr_in* addr) {
    if (!req || !addr) return 1;
    const _CONN_SOCKADDR& sender = static_cast<request_ex*>(req)->addr;
    *addr = ipv4_of(sender);
    return sender.sa_family == AF_INET6 && !addr->sin_family;
}

int conn_udp_get_ipv6_addr(request* req, CONN_SOCKADDR* pSockAddr) {
    if (!req || !pSockAddr) return 1;
    *pSockAddr = static_cast<request_ex*>(req)->addr;
    return 0;
}
