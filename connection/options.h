// The library's settings: one set for the process, with defaults, changed by the command line, by VTRX_
// variables and by the application's options.
#pragma once

#include <atomic>
#include <string_view>
#include <vector>

#include "foundation/lists/option.h"

struct kv_list;

// ---- where settings come from -------------------------------------------------------------------

using conn_configure_proc = void (*)(const char* app, kv_list* options, kv_list* anex, const void* reserved);

enum conn_global_params : int {
    CONN_PARAM_CLOSE_AT_EXCEPT = 1,
    CONN_PARAM_MAX_SELECT_TOUT = 2,    // longest wait of the main loop, milliseconds
    CONN_PARAM_BKGND_TIMERS_TOUT = 3,  // for how long a poll runs background timers
    CONN_PARAM_MAX = 4,
};

// Those that are read from section "log" or "common" of an application's options.
std::vector<quorvane::Option> conn_options(std::string_view section);

extern "C" {
void conn_set_environment(int argc, char** argv);  // the command line, else the environment
void conn_configure(const char* app, kv_list* options, kv_list* anex, const void* reserved);
int conn_set_global_param(conn_global_params param, long value);
void conn_set_max_timeout(unsigned long seconds);
void conn_set_rebind_timeout(unsigned long seconds);
bool conn_enable_ipv6();
void conn_set_max_packet_length(int length);  // changes nothing

int conn_register_configre_proc(conn_configure_proc proc);  // called with each conn_configure
void conn_configure_notify(const char* app, kv_list* options, kv_list* anex, const void* reserved);

int conn_get_option(kv_list* options, const char* section, const char* key, int defValue);
int conn_get_log_option(kv_list* options, const char* key, int defValue);
const char* conn_getenv(int argc, char** argv, const char* name, const char* option);
int conn_adjust_rlimit();  // raises the limit of open files, once a process

// ---- reading them -------------------------------------------------------------------------------

int conn_get_reuse_addr();
int ConnGetMaxFiles();
int ConnVerifyFileDescriptor(int fd);  // 0, or 1024 for one beyond the maximum
int conn_get_max_timeout();            // seconds that output may wait
int ConnGetRebindDelay();              // seconds; 0: a busy port fails
int conn_get_max_pending_writes();
int conn_get_max_bgtimer_timeout();
int GetSecurityVerboseLevel();
bool conn_is_ipv6_enable();
int conn_get_capabilites();

// ---- tracing ------------------------------------------------------------------------------------

void conn_update_trace_flags();
void conn_printf(const char* fmt, ...) __attribute__((format(printf, 1, 2)));
void conn_trace(const char* fmt, ...) __attribute__((format(printf, 1, 2)));
void conn_dump(const char* title, const void* data, int size);
void conn_print_options(const char* from);
}

enum ConnTraceFlag : unsigned {
    CONN_TRACE_LOOKUP = 0x1,
    CONN_TRACE_ERROR = 0x1000,  // on by default
    CONN_TRACE_CALL = 0x2000,   // inner calls that failed
    CONN_TRACE_DEBUG = 0x4000,
    CONN_TRACE_OPEN = 0x02000000,  // of ports: opening and closing
    CONN_TRACE_WRITE = 0x04000000,
    CONN_TRACE_QUEUE = 0x08000000,
    CONN_TRACE_TIMER = 0x10000000,
    CONN_TRACE_PORTS = 0x80000000,  // all of ports
};
// Written by conn_set_environment and conn_configure while every thread reads them.
extern std::atomic<unsigned> conn_trace_flags;
extern std::atomic<int> conn_debug_open, conn_debug_select, conn_debug_timers, conn_debug_write,
    conn_debug_security, conn_debug_api;
extern std::atomic<int> conn_gdns_enabled;
extern std::atomic<int> warning_timers_processing_timeout_msec, maximum_timers_processing_timeout_msec;
extern std::atomic<int> break_timers_processing_loop, extended_timers_processing_enabled;  // 0 or 1
extern std::atomic<int> conn_request_throttle_limit;
extern std::atomic<int> conn_param_max_select_tout;  // milliseconds; -1: no limit

// ---- the last failure that a socket-style handler was called for, a record for each thread ------

struct conn_thread_data {
    int m_conn_errno;
    int m_exception_cause;
};
conn_thread_data& conn_get_thread_data();
extern "C" int* conn_get_errno();
extern "C" int* conn_get_exception_cause();
extern "C" int conn_errno_mt();
extern "C" int conn_exception_cause_mt();
