/*
 * Turns the events of a connection that has handlers in place of a callback into calls of those
 * handlers. OldConnectionEventProc gets the connection's record as its cookie, looks each handler
 * up there just before the call and skips it when it is null. The callback for closed connections
 * is one for the whole process: ConnLib::call asks is_closing_told first, and gives up its lock
 * for tell_closed only when there is somebody to tell.
 */
#include "connection/events/old_handlers.h"

#include <utility>

#include "connection/trace.h"

using namespace quorvane;

namespace {

conn_ioctl_proc_t closed_callback = nullptr;
conn_opened_proc_t opened_callback = nullptr;

template <class Handler, class Argument>
bool call_if_set(Handler handler, Argument argument) {
    if (handler) handler(argument);
    return handler;
}

}  // namespace

int quorvane::OldConnectionEventProc(CONN_EVENT* event) {
    auto* record = static_cast<connection*>(event->cookie);
    const int fd = record->conn_socket;
    switch (event->event) {
        case CONN_EVENT_ACCEPTED:
        case CONN_EVENT_CONNECTED:
        case CONN_EVENT_WRITABLE:
            call_if_set(record->conn_new_handler, fd);
            break;
        case CONN_EVENT_INPUT:
            call_if_set(record->conn_input_handler, fd);
            break;
        case CONN_EVENT_REQUEST:
            call_if_set(record->conn_input_handler, fd);
            // Which may have closed the connection, and so cleared its record. Another thread still may.
            if (conn_queue* const queue = record->conn_input_queue; !conn_queue_is_empty(queue))
                call_if_set(record->conn_request_handler, queue);
            break;
        case CONN_EVENT_EXCEPTION:
            // Without an exception handler the input handler is called, so that an application
            // that only reads hears of the trouble, too. What counts is whether a handler is set,
            // not what it returns.
            if (!call_if_set(record->conn_exception_handler, fd)) call_if_set(record->conn_input_handler, fd);
            break;
        case CONN_EVENT_SEND_TIMEOUT:
            *conn_get_exception_cause() = 1;
            call_if_set(record->conn_exception_handler, fd);
            break;
        default:
            break;
    }
    return CONN_SUCCESS;
}

void quorvane::tell_closed(connection* record) {
    call_if_set(closed_callback, record);
}

bool quorvane::is_closing_told() {
    return closed_callback;
}

conn_ioctl_proc_t conn_set_closed_callback(conn_ioctl_proc_t cb) {
    if (conn_debug_api) conn_printf("comlib: function %s is deprecated\n", "conn_set_closed_callback");
    return std::exchange(closed_callback, cb);
}

conn_opened_proc_t conn_set_opened_callback(conn_opened_proc_t cb) {
    if (conn_debug_api) conn_printf("Unimplemented call - conn_set_opened_callback\n");
    return std::exchange(opened_callback, cb);
}
