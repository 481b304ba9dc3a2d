// The older, socket-style interface: a connection is an int, messages arrive in queues, and handlers take the
// place of events. It works on the calling thread's instance, else on the process's. 0 or a connection's
// number on success, -1 on failure.
#pragma once

#include <netinet/in.h>
#include <sys/select.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "connection/addresses.h"

struct _CONN_EVENT;
struct protocol;
struct xkv_list_tag;
using SOCKET_TYPE = int;

// ---- queues of messages -------------------------------------------------------------------------

// Whoever answers later, as a worker does, may find somebody else under the number: ConnQueryConnection tells
// them apart.
struct request {
    unsigned char* req_data;  // the request's own
    int req_length;
    int req_socket;               // from whom
    unsigned long req_timestamp;  // seconds since 1970
    request* req_next;
    request* req_prev;
};

// What every request really is.
struct request_ex : request {
    _CONN_SOCKADDR addr;  // a datagram's sender, else family 0
    int addrsize;
};

struct conn_queue {
    request* q_head;
    request* q_tail;
};

extern "C" {
int conn_queue_is_empty(conn_queue* q);
request* conn_get_request_from_queue(conn_queue* q);  // the caller frees it; null: none
void conn_free_request(request* req);                 // and its data
void conn_free_queue(conn_queue* q);                  // frees all in it, not the queue itself
void conn_clear_queue(conn_queue* q, int fd);         // frees those of one connection
void conn_append_queue(conn_queue* dst_q, conn_queue* src_q);
void conn_move_queue(conn_queue* dst_q, conn_queue* src_q, int fd);
void conn_add_request_to_queue(conn_queue* q, request* req);
// `reallocate` 0: takes `data` over, which must come from malloc.
request* conn_add_data_to_queue(conn_queue* q, unsigned char* data, int length, int socket, int reallocate);
}

struct FreeRequest {
    void operator()(request* req) const { conn_free_request(req); }
};
using RequestOwner = std::unique_ptr<request, FreeRequest>;
inline RequestOwner next_request(conn_queue* q) {  // nothing: none
    return RequestOwner(conn_get_request_from_queue(q));
}

// ---- handlers, and the record that a connection keeps for them ----------------------------------

using conn_ioctl_handler_t = void (*)(int fd);
using conn_ioctl_proc_int_t = void (*)(int fd);
using conn_new_handler_t = void (*)(int fd);
using conn_exception_handler_t = void (*)(int fd);
using conn_connect_handler_t = int (*)(int fd);
using conn_exception_handler2_t = int (*)(int fd);
using conn_request_handler_t = void (*)(conn_queue*);
using conn_timer_handler_t = void (*)(unsigned long arg);

struct _CONN_HANDLERS {
    conn_queue* conn_input_queue;  // null: one of the connection's own
    conn_ioctl_proc_int_t conn_new_handler;
    conn_ioctl_proc_int_t conn_exception_handler;
};

enum conn_type : int {
    CONN_SERVER = 0,
    CONN_SERVER_CLIENT = 1,  // accepted
    CONN_ASYNC_CLIENT = 2,
    CONN_SYNC_CLIENT = 3,
    CONN_EXTERNAL = 4,  // a descriptor of the application
};

struct connection {
    int conn_socket;
    enum conn_type conn_type;
    int conn_wait_connection;
    protocol* conn_protocol;
    void* conn_protocol_private_data;
    conn_queue* conn_input_queue;
    conn_queue* conn_output_queue;
    conn_queue* conn_threadedlib_input_queue;  // where the network thread puts messages
    unsigned char* conn_input_buffer;
    int conn_input_buffer_length;
    conn_ioctl_handler_t conn_input_handler;
    conn_new_handler_t conn_new_handler;
    conn_exception_handler_t conn_exception_handler;
    conn_ioctl_handler_t conn_connect_handler;
    conn_request_handler_t conn_request_handler;
    int conn_flags;
    conn_queue* conn_pending_queue;
    uint64_t conn_generation;
    uint64_t conn_bytes_received;
    uint64_t conn_bytes_sent;
    int parent_socket;         // the server that accepted it, or -1
    char* server_description;  // the server's name
    int dns_req;
};

using conn_ioctl_proc_t = int (*)(connection*);
using conn_opened_proc_t = int (*)(connection*, const char*, int);

// ---- connections; local paths aren't supported, and fail ----------------------------------------

// The mode word of connects and servers; a connect time-out as in connlib.h.
enum ConnMode : int {
    CONN_MODE_ASYNC = 0x1,
    CONN_MODE_MT = 0x2,
    CONN_MODE_UNIX = 0x10,  // a local path in place of host and port
    CONN_MODE_UDP = 0x100,
};

extern int conn_startup_mode;  // threading mode of conn_startup

class ConnSetCompatibilityMask {
public:
    explicit ConnSetCompatibilityMask(int mask);
};

extern "C" {

int conn_startup_ex(int argc, char** argv, int provider_id, int mode);
int conn_startup();
void conn_cleanup();

const char* conn_cfg_get_address(xkv_list_tag* conn_param);
const char* conn_cfg_get_path(xkv_list_tag* conn_param);
const char* conn_cfg_get_host(xkv_list_tag* conn_param);
int conn_cfg_get_port(xkv_list_tag* conn_param);     // -1 when absent
int conn_cfg_get_timeout(xkv_list_tag* conn_param);  // milliseconds for an attempt to connect; -1 when absent
int conn_cfg_add_unix_addr(xkv_list_tag* conn_param, const char* path);
int conn_cfg_add_unix_socket(xkv_list_tag* conn_param, const char* path, int blog);
int conn_cfg_add_inet_addr(xkv_list_tag* conn_param, const char* host, int port);
int conn_cfg_add_inet_socket(xkv_list_tag* conn_param, int port, int blog);
int conn_cfg_add_local_addr(xkv_list_tag* conn_param, const char* host, int port);

int conn_connect(int mode, xkv_list_tag* conn_param, conn_connect_handler_t connect_handler,
                 conn_exception_handler2_t exception_handler, conn_queue* input_queue);
int conn_connect_to(int mode, const char* host, int port, conn_connect_handler_t connect_handler,
                    conn_exception_handler2_t exception_handler, protocol* proto, conn_queue* input_queue);
int conn_connect_ex(int mode, sockaddr* local, sockaddr* remote, conn_connect_handler_t connect_handler,
                    conn_exception_handler2_t exception_handler, protocol* proto, conn_queue* input_queue);
int conn_connect_to_server(const char* host, int port, conn_exception_handler2_t exception_handler,
                           conn_queue* input_queue);
int conn_async_connect_to_server(const char* host, int port, conn_connect_handler_t connect_handler,
                                 conn_exception_handler2_t exception_handler, conn_queue* input_queue);
int conn_connect_to_unix_server(const char* path, conn_exception_handler2_t exception_handler,
                                conn_queue* input_queue);
int conn_async_connect_to_unix_server(const char* path, conn_connect_handler_t connect_handler,
                                      conn_exception_handler2_t exception_handler, conn_queue* input_queue);

int conn_new_server(int mode, xkv_list_tag* server_param, conn_new_handler_t new_handler,
                    conn_exception_handler_t exception_handler, conn_queue* input_queue);
int conn_create_server(int port, int backlog, conn_new_handler_t new_handler,
                       conn_exception_handler_t exception_handler, conn_queue* input_queue);
int conn_create_server_ex(sockaddr* addr, int backlog, conn_new_handler_t new_handler,
                          conn_exception_handler_t exception_handler, protocol* proto,
                          conn_queue* input_queue);

int conn_create_udp_connection(sockaddr_in* local, sockaddr_in* remote,
                               conn_exception_handler_t exception_handler, conn_request_handler_t req_handler,
                               conn_queue* input_queue);
int conn_create_udp_connection2(int mode, sockaddr_in* local, sockaddr_in* remote,
                                conn_exception_handler_t exception_handler,
                                conn_request_handler_t req_handler, conn_queue* input_queue);
int conn_sendto(int fd, const void* data, int size, sockaddr_in* to);
// The sender; 0, or 1 for a null argument. The first has no room for one that has only an IPv6 address: 1,
// too.
int conn_udp_get_addr(request* req, sockaddr_in* addr);
int conn_udp_get_ipv6_addr(request* req, CONN_SOCKADDR* pSockAddr);

int conn_register_input_handler(int fd, conn_ioctl_handler_t input_handler);  // watches a descriptor
int conn_unregister_input_handler(int fd);

int conn_set_input_handler(int fd, conn_ioctl_handler_t input_handler);
int conn_set_exception_handler(int fd, conn_ioctl_handler_t exception_handler);
int conn_set_request_handler(int fd, conn_request_handler_t req_handler);
int conn_change_request_handler(int fd, conn_request_handler_t req_handler, conn_queue* queue);
conn_ioctl_proc_t conn_set_closed_callback(conn_ioctl_proc_t cb);    // deprecated
conn_opened_proc_t conn_set_opened_callback(conn_opened_proc_t cb);  // deprecated; never called

int conn_write(int fd, unsigned char* data, int length);
// At once. May wait for a callback, as ConnClose does. Messages that still wait in a queue are gone, too.
int conn_close(int fd);
int conn_close_ex(int fd, int mode);  // 2: once the output has left
int conn_read(int fd);                // 1: messages wait in its queue
int conn_output_queue_length(int fd);
int conn_output_queue_status(int fd);
size_t conn_output_queue_total_length();  // of the whole process
int conn_flush_socket(int fd);
int conn_alive(int fd);  // 1 or -1
int conn_connected(int fd);
int conn_is_valid(int fd);                      // 1 or 0
connection* conn_find_no_lock(SOCKET_TYPE fd);  // for use inside the present callback only
int conn_get_parent_sock(int fd);
// Writes fail until the handshake is done.
int conn_upgrade_security(int fd, xkv_list_tag* params, int server, const void* msg, int size);
int conn_get_exception_addr(int fd, sockaddr_in* addr);  // always -1

// ---- timers -------------------------------------------------------------------------------------

unsigned long conn_add_timer(unsigned long msec, conn_timer_handler_t callback,
                             unsigned long arg);  // 0: failed
unsigned long conn_add_mt_timer(int fd, unsigned long msecs, conn_timer_handler_t callback,
                                unsigned long arg);
unsigned long conn_add_bkgnd_timer(conn_timer_handler_t callback, unsigned long arg);
void conn_delete_timer(unsigned long id);
void conn_delete_bkgnd_timer(unsigned long id);  // does nothing
long conn_process_timers(void* reserved);        // milliseconds to the next
int OLD_CONN_TIMER_PROC(_CONN_EVENT* event);

// ---- polling ------------------------------------------------------------------------------------

// Above 0 when messages have come, -2 when the time ran out, -1 on failure. Take all that wait then: those
// that are left aren't told of again. `mode` is that of ConnPoll, as CONN_POLL_ALL. A set needs the select
// provider. Unless the time runs out, it keeps only those with news.
int conn_multi_scan(fd_set* fd_mask, int timeout_msec, int mode);
int conn_multi_scan_stv(fd_set* fd_mask, timeval* stop_time, int mode);
// For one connection. A timer of the application ends these early, with 0, and so does what another thread
// was told since this one's last write or scan.
int conn_scan_socket_msec(int fd, int timeout_msec, int mode);
int conn_scan_socket_stv(int fd, timeval* stop_time, int mode);
int conn_scan_socket(int fd, int timeout, int mode);  // seconds
int conn_scan_input(int fd, int timeout);
int conn_check_socket_status(SOCKET_TYPE fd);  // the socket's pending error
void conn_main_loop();                         // until messages have come; call it again, until conn_shutdown
void conn_shutdown();
void conn_do_clearance();
void conn_ignore_signals();  // changes nothing

// Called around the wait of the select provider; the first may change what it waits for.
using conn_preselect_hook_t = int (*)(int nfds, fd_set* readfds, fd_set* writefds, fd_set* exceptfds,
                                      timeval** timeout);
using conn_postselect_hook_t = void (*)(int nfds, fd_set* readfds, fd_set* writefds, fd_set* exceptfds);
void conn_set_select_hooks(conn_preselect_hook_t preproc, conn_postselect_hook_t postproc);

// ---- sockets and hosts --------------------------------------------------------------------------

int conn_set_non_blocking(int sd, int flag);
int conn_set_nodelay(int sd, int flag);
// For who connects again by himself: a peer that vanished without a word is lost after a minute. So is one
// behind a network that is down for as long.
int conn_set_keep_alive(int sd);
size_t conn_unacknowledged(int fd);  // bytes that were sent, and that the peer's system hasn't confirmed
struct ConnArrived {
    uint64_t bytes;  // since the connection began
    int unread;      // of these
};
ConnArrived conn_arrived(int fd);
int conn_get_tos(int sd);
int conn_set_tos(int sd, int tos);
int conn_gethostbyname(sockaddr_in* sin, const char* hostname, int port);
int conn_hostcmp(const char* host1, const char* host2);
int conn_get_peer_name(int fd, char* host, int* port);  // `host` holds 256 bytes; with IPv6 on: "[::1]:7"
int conn_get_sock_name(int fd, int* port);
void conn_print_stats();

// ---- accepted, and not supported ----------------------------------------------------------------

void conn_set_mode(int fd, int mode);
int setup_protocol_from_xkvlist(connection* cp, xkv_list_tag* proto_params);
int kpl_configure(const char* server_name);
int conn_write_now(int fd, unsigned char* data, int length);
int conn_set_buffer_cache_limit(int max_blocks);
int conn_enable_input(int fd);
int conn_disable_input(int fd);
int conn_flush_all_out(int addtl_scan_modes);
xkv_list_tag* conn_stats_xkvlist(int fd);
int conn_register_output_handler(int fd, conn_ioctl_handler_t output_handler);
int conn_unregister_output_handler(int fd);
int conn_enable_output(int fd);
int conn_disable_output(int fd);
}
