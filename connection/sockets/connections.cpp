// What the older interface does with a connection that exists: each call is one of the connection library's,
// or one control command.
#include <cstring>

#include "connection/core/engine.h"
#include "connection/sockets/status.h"
#include "connection/trace.h"

using namespace quorvane;

namespace {

// Sends a command whose argument is a T, which the connection reads or fills in.
template <class T>
int control(int fd, int command, T& value) {
    return ConnIoCtl(handle_of(fd), command, &value, sizeof value);
}

// The answer to a command, or what stands for none.
int ask(int fd, int command, int otherwise) {
    int answer = 0;
    return control(fd, command, answer) < CONN_ERROR_INIT ? answer : otherwise;
}

}  // namespace

bool quorvane::succeeded(const char* call, int result) {
    if (result < CONN_ERROR_INIT) return true;
    conn_debug_line("%s=%d\n", call, result);
    return false;
}

// ---- start and end ------------------------------------------------------------------------------

int conn_startup_mode = CONN_MULTI_THREADED;

int conn_startup_ex(int argc, char** argv, int provider_id, int mode) {
    conn_set_environment(argc, argv);
    _CONN_ARGS arguments = {argc, argv};
    CONN_CREATE info = {};
    info.protoid = provider_id;
    info.flags = mode;
    info.proto_params = &arguments;
    if (ConnStartupEx(&info, nullptr, nullptr) >= CONN_ERROR_INIT) return -1;
    ConnSetGlobalInstance();
    ConnIoCtl(nullptr, CONNLIB_INIT_DNS, nullptr, 0);
    return 0;
}

int conn_startup() {
    constexpr int default_provider = 5;
    return conn_startup_ex(0, nullptr, default_provider, conn_startup_mode);
}

void conn_cleanup() {
    ConnCleanup(nullptr);
    ConnClrGlobalInstance();
}

ConnSetCompatibilityMask::ConnSetCompatibilityMask(int /*mask*/) {}  // nothing depends on it any more

// ---- handlers -----------------------------------------------------------------------------------

int conn_register_input_handler(int fd, conn_ioctl_handler_t input_handler) {
    constexpr int by_descriptor = 1;
    CONN_CREATE info = {};
    info.protoid = CONN_PROTO_FD;
    CONN_HANDLE* port = nullptr;
    const int result = ConnCreateConnection(&info, nullptr, fd, by_descriptor, 0, &port);
    return succeeded("ConnCreateConnection(&info,0,fd,1,0,&port)", result)
               ? conn_set_input_handler(fd, input_handler)
               : -1;
}

int conn_unregister_input_handler(int fd) {
    return as_status("ConnIoCtl((CONN_HANDLE)fd,PORT_UNREGISTER,0,0)",
                     ConnIoCtl(handle_of(fd), PORT_UNREGISTER, nullptr, 0));
}

int conn_set_input_handler(int fd, conn_ioctl_handler_t input_handler) {
    return as_status(
        "ConnIoCtl((CONN_HANDLE)fd,CONNLIB_SET_INPUT_HANDLER,&input_handler,sizeof(input_handler))",
        control(fd, CONNLIB_SET_INPUT_HANDLER, input_handler));
}

int conn_set_exception_handler(int fd, conn_ioctl_handler_t exception_handler) {
    return as_status(
        "ConnIoCtl((CONN_HANDLE)fd,CONNLIB_SET_EXCEPTION_HANDLER,&exception_handler,sizeof(exception_handler)"
        ")",
        control(fd, CONNLIB_SET_EXCEPTION_HANDLER, exception_handler));
}

int conn_set_request_handler(int fd, conn_request_handler_t req_handler) {
    return as_status(
        "ConnIoCtl((CONN_HANDLE)fd,CONNLIB_SET_REQUEST_HANDLER,&req_handler,sizeof(req_handler))",
        control(fd, CONNLIB_SET_REQUEST_HANDLER, req_handler));
}

int conn_change_request_handler(int fd, conn_request_handler_t req_handler, conn_queue* queue) {
    const int result = as_status("ConnIoCtl((CONN_HANDLE)fd,CONNLIB_SET_INPUT_QUEUE,&queue,sizeof(queue))",
                                 control(fd, CONNLIB_SET_INPUT_QUEUE, queue));
    return result == 0 ? conn_set_request_handler(fd, req_handler) : result;
}

// ---- writing and closing ------------------------------------------------------------------------

int conn_write(int fd, unsigned char* data, int length) {
    return as_status("ConnWrite((CONN_HANDLE)fd,data,length,0)",
                     length < 0
                         ? CONN_ERROR_ARG
                         : ConnWrite(handle_of(fd), data, static_cast<unsigned long>(length), nullptr));
}

int conn_close(int fd) {
    return as_status("ConnClose((CONN_HANDLE)fd,0)", ConnClose(handle_of(fd), 0));
}

int conn_close_ex(int fd, int mode) {
    constexpr int after_output = 2;
    return mode == after_output
               ? as_status("ConnClose((CONN_HANDLE)fd,mode)", ConnClose(handle_of(fd), after_output))
               : conn_close(fd);
}

int conn_upgrade_security(int fd, xkv_list_tag* params, int server, const void* msg, int size) {
    return as_status(
        "ConnUpgradeSecurity((CONN_HANDLE)fd,params,server,msg,size)",
        ConnUpgradeSecurity(handle_of(fd), params, server, msg, static_cast<unsigned long>(size)));
}

// ---- questions ----------------------------------------------------------------------------------

int conn_read(int fd) {
    return ask(fd, GET_NREAD, -1);
}
int conn_output_queue_length(int fd) {
    return ask(fd, PORT_GET_OUTPUT_SIZE, -1);
}

int conn_output_queue_status(int fd) {
    const int length = conn_output_queue_length(fd);
    return length > 0 ? 1 : length;
}

size_t conn_output_queue_total_length() {
    return static_cast<size_t>(OutputQueue::total.load());
}

int conn_flush_socket(int fd) {
    const int held = ask(fd, PORT_GET_HELD, -1);
    return held > 0 ? 1 : held;
}

int conn_alive(int fd) {
    int state = 0;
    return succeeded("ConnIoCtl((CONN_HANDLE)fd,PORT_GET_STATE,&state,sizeof(state))",
                     control(fd, PORT_GET_STATE, state))
               ? 1
               : -1;
}

int conn_connected(int fd) {
    return conn_alive(fd);
}
int conn_is_valid(int fd) {
    return ConnIoCtl(handle_of(fd), CONNLIB_IS_VALID, nullptr, 0) < CONN_ERROR_INIT;
}

connection* conn_find_no_lock(SOCKET_TYPE fd) {
    connection* record = nullptr;
    return control(fd, CONNLIB_FIND_NO_LOCK, record) < CONN_ERROR_INIT ? record : nullptr;
}

int conn_get_parent_sock(int fd) {
    int parent = -1;
    return succeeded("ConnIoCtl((CONN_HANDLE)fd,CONNLIB_GET_PARENT,&handle,sizeof(handle))",
                     control(fd, CONNLIB_GET_PARENT, parent))
               ? parent
               : -1;
}

int conn_get_exception_addr(int /*fd*/, sockaddr_in* /*addr*/) {
    return -1;
}

int conn_check_socket_status(SOCKET_TYPE fd) {
    return ask(fd, PORT_GET_ERROR, -1);
}

int conn_get_peer_name(int fd, char* host, int* port) {
    constexpr int host_size = 256;
    CONN_ADDRESS remote;
    char text[host_size];
    if (ConnGetAddress(handle_of(fd), nullptr, &remote) >= CONN_ERROR_INIT ||
        ConnAddressPrint(&remote, "%a", text, sizeof text) != 0)
        return -1;
    if (host) std::memcpy(host, text, std::strlen(text) + 1);
    return port && ConnAddressGetPort(&remote, port) != 0 ? -1 : 0;
}

int conn_get_sock_name(int fd, int* port) {
    if (!port) {
        conn_bad_argument("port");
        return -1;
    }
    return as_status("ConnControl((CONN_HANDLE)fd,PORT_GET_SOCKPORT,port,sizeof(int))",
                     control(fd, PORT_GET_SOCKPORT, *port));
}

void conn_print_stats() {
    ConnIoCtl(handle_of(-1), CONNLIB_PRINT, nullptr, 0);
}
