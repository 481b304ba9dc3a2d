// Calls that the older interface still accepts and doesn't carry out; while debug-api is on each says so.
#include "connection/connlib.h"
#include "connection/trace.h"

using namespace quorvane;

namespace {

// The call may be a plain name or a format, which the arguments then fill.
template <class... Arguments>
void not_carried_out(const char* call, Arguments... arguments) {
    // Tested first, so that the prefix never appears without the line that belongs to it.
    if (!conn_debug_api) return;
    conn_printf("Unimplemented call - ");
    conn_print_line(call, arguments...);
}

// Result comes from the second argument, so each caller below shows at a glance what it returns.
template <class Result>
Result unsupported(const char* call, Result result) {
    not_carried_out(call);
    return result;
}

}  // namespace

void conn_set_mode(int /*fd*/, int /*mode*/) {}
int setup_protocol_from_xkvlist(connection*, xkv_list_tag*) {
    return unsupported("setup_protocol_from_xkvlist", -1);
}
int kpl_configure(const char* /*server_name*/) {
    return unsupported("kpl_configure", -1);
}
int conn_write_now(int, unsigned char*, int) {
    return unsupported("conn_write_now", -1);
}
// Answers 0, success in this interface: a caller that checks for -1 goes on as if the limit had
// been set.
int conn_set_buffer_cache_limit(int /*max_blocks*/) {
    return unsupported("conn_set_buffer_cache_limit", 0);
}
int conn_enable_input(int /*fd*/) {
    return unsupported("conn_enable_input", -1);
}
int conn_disable_input(int /*fd*/) {
    return unsupported("conn_disable_input", -1);
}
int conn_flush_all_out(int /*addtl_scan_modes*/) {
    return unsupported("conn_flush_all_out", -1);
}
xkv_list_tag* conn_stats_xkvlist(int) {
    // The type is spelt out because nullptr alone would make Result std::nullptr_t.
    return unsupported<xkv_list_tag*>("conn_stats_xkvlist", nullptr);
}
// Like its counterpart conn_disable_output this reports success, while the two calls for input
// report failure.
int conn_enable_output(int /*fd*/) {
    return unsupported("conn_enable_output", 0);
}
int conn_disable_output(int /*fd*/) {
    return unsupported("conn_disable_output", 0);
}

int conn_register_output_handler(int fd, conn_ioctl_handler_t /*output_handler*/) {
    // Goes past unsupported(), which passes no arguments on and so couldn't print the descriptor.
    not_carried_out("conn_register_output_handler(%d)\n", fd);
    return -1;
}

int conn_unregister_output_handler(int fd) {
    not_carried_out("conn_unregister_output_handler(%d)\n", fd);
    return -1;
}
