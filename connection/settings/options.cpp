#include "connection/options.h"

#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <vector>

#include "connection/connlib.h"
#include "foundation/lists/kvlist.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/told_once.h"

using namespace quorvane;

// ---- settings that the application's options don't have -----------------------------------------

std::atomic<unsigned> conn_trace_flags{CONN_TRACE_ERROR};
std::atomic<int> conn_debug_open{0}, conn_debug_select{0}, conn_debug_timers{0}, conn_debug_write{0},
    conn_debug_security{0}, conn_debug_api{0};
std::atomic<int> conn_param_max_select_tout{-1};

namespace {

constexpr int unset = -1;
std::atomic<int> reuse_address{1}, max_files{32768}, background_timers_timeout{0};
extern std::atomic<int> ipv6, send_timeout, rebind_delay, pending_writes;

constexpr unsigned all_traces =
    CONN_TRACE_PORTS | 0x800000 | CONN_TRACE_ERROR | CONN_TRACE_CALL | CONN_TRACE_DEBUG;

// ---- how they are changed -----------------------------------------------------------------------

struct Setting {
    Option option = {};              // of the application; its name may be missing, as the next three
    const char* listed = nullptr;    // in what conn_print_options prints
    const char* argument = nullptr;  // on the command line
    const char* variable = nullptr;  // in the environment
    std::atomic<int>* value = nullptr;
    const char* taken = nullptr;                  // printed with the new value
    const char* refused = nullptr;                // printed with a value out of range, and the range
    enum { number, yes_no, once } kind = number;  // once: the first valid value stays
    bool (*use)(const char* text) = nullptr;      // in place of all that: takes the text, if it can read it
};

// As atoi, but for numbers that no int holds: the nearest. No digits: 0.
int number(const char* text, bool* found = nullptr) {
    char* end;
    const long value = strtol(text, &end, 10);
    if (found) *found = end != text;
    return static_cast<int>(std::clamp<long>(value, INT_MIN, INT_MAX));
}

bool use_memory_pools(const char* text) {
    bool found;
    const int flag = number(text, &found);
    comlib_printf(0, "common: option enable-memory-poll is set to the value '%d'\n", flag);
    if (found) tmemory_pool_enable(flag);
    return found;
}

bool use_name_server(const char* text) {
    if (*text) gdns_set_gdns_server(text);
    return true;
}

bool use_debug_open(const char* text) {
    bool found;
    const int value = number(text, &found);
    const bool with_times = *text && strchr("+tT", *text);
    if (found || with_times) conn_debug_open = with_times ? 2 : value;
    return found || with_times;
}

constexpr Option debug_option(const char* name) {
    return {name, a_number, "0"};
}
// In section "log" of the application's options, the others in "common".
constexpr Setting debug_settings[] = {
    {.option = debug_option("x-conn-debug-open"),
     .listed = "conn-debug-open",
     .argument = "-conn-debug-open",
     .variable = "VTRX_CONN_DEBUG_OPEN",
     .value = &conn_debug_open,
     .use = use_debug_open},
    {debug_option("x-conn-debug-select"), "conn-debug-select", "-conn-debug-select", "VTRX_CONN_DEBUG_SELECT",
     &conn_debug_select},
    {debug_option("x-conn-debug-timers"), "conn-debug-timers", "-conn-debug-timers", "VTRX_CONN_DEBUG_TIMERS",
     &conn_debug_timers},
    {debug_option("x-conn-debug-write"), "conn-debug-write", "-conn-debug-write", "VTRX_CONN_DEBUG_WRITE",
     &conn_debug_write},
    // The argument's spelling is what command lines in the field use.
    {debug_option("x-conn-debug-security"), "conn-debug-security", "-conn-debug-securiry",
     "VTRX_CONN_DEBUG_SECURITY", &conn_debug_security},
    {debug_option("x-conn-debug-api"), "conn-debug-api", "-conn-debug-api", "VTRX_CONN_DEBUG_API",
     &conn_debug_api},
};

std::atomic<int> debug_all_option{unset};
constexpr Setting debug_all_setting[] = {
    {.option = debug_option("x-conn-debug-all"), .value = &debug_all_option}};

constexpr Setting settings[] = {
    {.argument = "-conn-reuse",
     .variable = "VTRX_CONN_REUSEADDR",
     .value = &reuse_address,
     .taken = "common: option conn-reuse set to the value '%d'\n",
     .kind = Setting::yes_no},
    {.option = {.lowest = 1},
     .argument = "-conn-max-files",
     .variable = "VTRX_MAX_FILES",
     .value = &max_files,
     .taken = "common: option conn-max-files set to the value '%d'\n",
     .refused = "common: conn-max-files ignored, value '%d' is not positive \n"},
    {.option = {"enable-memory-pool", a_number},
     .argument = "-enable-memory-pool",
     .variable = "VTRX_ENABLE_MEMORY_POOL",
     .use = use_memory_pools},
    {.option = {"conn-request-throttle-limit", a_number, "100"},
     .value = &conn_request_throttle_limit,
     .taken = "setting conn-request-throttle-limit to %d"},
    {.option = {"send-timeout", a_number, "60", 60, 1800},
     .listed = "send-timeout",
     .argument = "-conn-send-timeout",
     .variable = "VTRX_CONN_SEND_TIMEOUT",
     .value = &send_timeout,
     .taken = "common: option send-timeout is set to the value '%d'\n",
     .refused = "common: send-timeout ignored, value '%d' is out of range <%d-%d>\n"},
    {.option = {"enable-async-dns", a_number, "0"},
     .listed = "enable-async-dns",
     .argument = "-enable-async-dns",
     .variable = "VTRX_ENABLE_ASYNC_DNS",
     .value = &conn_gdns_enabled,
     .taken = "common: option enable-async-dns is set to the value %d\n"},
    {.option = {"rebind-delay", a_number, "10", 0, 600},
     .listed = "rebind-delay",
     .argument = "-conn-rebind-delay",
     .variable = "VTRX_CONN_REBIND_DELAY",
     .value = &rebind_delay,
     .taken = "common: option rebind-delay is set to the value '%d'\n",
     .refused = "common: rebind-delay ignored, value '%d' is out of range <%d-%d>\n",
     .kind = Setting::once},
    {.option = {"pending-writes", a_number, "16", 1, 1024},
     .listed = "pending-writes",
     .argument = "-penging-writes",  // as the one above
     .variable = "VTRX_PENDING_WRITES",
     .value = &pending_writes,
     .taken = "common: option pending-writes is set to the value '%d'\n",
     .refused = "common: pending-writes ignored, value '%d' is out of range <%d-%d>\n"},
    // Nothing switches it off.
    {.option = {"enable-ipv6", a_number, "0", 1},
     .listed = "enable-ipv6",
     .argument = "-conn-ipv6-on",
     .variable = "VTRX_CONN_IPV6_ON",
     .value = &ipv6,
     .taken = "common: option enable-ipv6 is set to the value '%d'\n"},
    {.option = {"dns-server", "an address"},
     .argument = "-dns-server",
     .variable = "VTRX_DNS_SERVER",
     .use = use_name_server},
    {.option = {"conn-timers-enable-extended-processing", a_number, "0"},
     .listed = "extended_timers_processing_enabled",
     .argument = "-conn-timers-enable-extended-processing",
     .variable = "VTRX_CONN_TIMERS_ENABLE_EXTENDED_PROCESSING",
     .value = &extended_timers_processing_enabled,
     .kind = Setting::yes_no},
    {.option = {"conn-timers-break-processing-loop", a_number, "0"},
     .listed = "break_timers_processing_loop",
     .argument = "-conn-timers-break-processing-loop",
     .variable = "VTRX_CONN_TIMERS_BREAK_PROCESSING_LOOP",
     .value = &break_timers_processing_loop,
     .kind = Setting::yes_no},
    {.option = {"conn-timers-warning-processing-timeout", a_number, "300", 1},
     .listed = "warning_timers_processing_timeout_msec",
     .argument = "-conn-timers-warning-processing-timeout",
     .variable = "VTRX_CONN_TIMERS_WARNING_TIMEOUT",
     .value = &warning_timers_processing_timeout_msec,
     .refused = "common: 'conn-timers-warning-processing-timeout' option ignored, as its new value '%d' is "
                "negative.\n"},
    {.option = {"conn-timers-maximum-processing-timeout", a_number, "1000", 1},
     .argument = "-conn-timers-maximum-processing-timeout",
     .variable = "VTRX_CONN_TIMERS_MAXIMUM_PROCESSING_TIMEOUT",
     .value = &maximum_timers_processing_timeout_msec,
     .refused = "common: 'conn-timers-maximum-processing-timeout' option ignored, as its new value '%d' is "
                "negative.\n"},
};

consteval int default_of(std::string_view option) {
    const Setting* setting = settings;
    while (!setting->option.name || setting->option.name != option) setting++;
    int value = 0;
    for (const char* digit = setting->option.by_default; *digit; digit++) value = value * 10 + (*digit - '0');
    return value;
}

std::atomic<int> ipv6{default_of("enable-ipv6")}, send_timeout{default_of("send-timeout")},
    rebind_delay{unset}, pending_writes{default_of("pending-writes")};

// Each non-zero number adds its bits to the trace flags.
constexpr struct {
    const char* option;
    const char* variable;
    unsigned bits;
} trace_options[] = {
    {"-conn-tf-error", "VTRX_CONN_TF_ERROR", CONN_TRACE_ERROR},
    {"-conn-tf-trace", "VTRX_CONN_TF_TRACE", CONN_TRACE_CALL},
    {"-conn-tf-debug", "VTRX_CONN_TF_DEBUG", CONN_TRACE_DEBUG},
    {"-conn-tf-all", "VTRX_CONN_TF_ALL", CONN_TRACE_ERROR | CONN_TRACE_CALL | CONN_TRACE_DEBUG},
};

// What the command line and the environment said, for when the application's options say nothing.
int debug_at_start[std::size(debug_settings)] = {};
unsigned trace_flags_at_start = CONN_TRACE_ERROR;

void change(const Setting& setting, const char* text, ToldOnce& told) {
    const auto refuse = [&](const char* format, auto... values) {
        constexpr int wrong_option = 4106;
        char refusal[300];
        snprintf(refusal, sizeof refusal, format, values...);
        if (told.is_new(refusal)) comlib_printf(wrong_option, "%s", refusal);
    };
    bool found;
    int value = number(text, &found);
    const auto& [name, form, by_default, lowest, highest] = setting.option;
    const bool fits = value >= lowest && value <= highest;
    if (!fits && setting.refused)
        return refuse(setting.refused, value, static_cast<int>(lowest), static_cast<int>(highest));
    if (setting.use ? !setting.use(text) : !found)
        return refuse("Option '%s' can't have the value '%s', it has to be a number\n",
                      name ? name : setting.argument, text);
    if (setting.use || !fits || (setting.kind == Setting::once && *setting.value != unset)) return;
    if (setting.kind == Setting::yes_no) value = value != 0;
    if (setting.taken) comlib_printf(0, setting.taken, value);
    *setting.value = value;
}

void read_environment(std::span<const Setting> table, int argc, char** argv) {
    static auto& told = *new ToldOnce;  // each thread that starts the library reads it, also during exit()
    for (const Setting& setting : table)
        if (const char* text = conn_getenv(argc, argv, setting.variable, setting.argument))
            change(setting, text, told);
}

const char* find_option(kv_list* options, const char* section, const char* key) {
    const TKVPair* found = options ? TKVListGetPairIC(options, section) : nullptr;
    if (!found || TKVListType(found) != KVTypeList) return nullptr;
    found = TKVListGetPairIC(TKVListListValue(found), key);
    return found && TKVListType(found) == KVTypeString ? TKVListStringValue(found) : nullptr;
}

void read_options(std::span<const Setting> table, kv_list* options, const char* section, ToldOnce& told) {
    for (const Setting& setting : table)
        if (const char* name = setting.option.name)
            if (const char* text = find_option(options, section, name)) change(setting, text, told);
}

void debug_all() {
    for (const Setting& setting : debug_settings) *setting.value = 1;
    conn_trace_flags = all_traces;
}

void print_if_debugging(const char* from) {
    for (const Setting& setting : debug_settings)
        if (*setting.value) return conn_print_options(from);
}

std::mutex monitors_lock;
std::vector<conn_configure_proc> monitors;

}  // namespace

std::atomic<int> conn_gdns_enabled{default_of("enable-async-dns")},
    conn_request_throttle_limit{default_of("conn-request-throttle-limit")},
    warning_timers_processing_timeout_msec{default_of("conn-timers-warning-processing-timeout")},
    maximum_timers_processing_timeout_msec{default_of("conn-timers-maximum-processing-timeout")},
    break_timers_processing_loop{default_of("conn-timers-break-processing-loop")},
    extended_timers_processing_enabled{default_of("conn-timers-enable-extended-processing")};

// ---- where settings come from -------------------------------------------------------------------

const char* conn_getenv(int argc, char** argv, const char* name, const char* option) {
    if (option)
        for (int i = 1; i + 1 < argc; i++)
            if (argv[i] && !strcmp(argv[i], option)) return argv[i + 1];
    return name ? getenv(name) : nullptr;
}

int conn_get_option(kv_list* options, const char* section, const char* key, int defValue) {
    const char* text = find_option(options, section, key);
    return text ? number(text) : defValue;
}

int conn_get_log_option(kv_list* options, const char* key, int defValue) {
    return conn_get_option(options, "log", key, defValue);
}

void conn_set_environment(int argc, char** argv) {
    for (const auto& each : trace_options) {
        const char* text = conn_getenv(argc, argv, each.variable, each.option);
        if (text && number(text)) conn_trace_flags |= each.bits;
    }
    read_environment(debug_settings, argc, argv);
    const char* all = conn_getenv(argc, argv, "VTRX_CONN_DEBUG_ALL", "-conn-debug-all");
    if (all && number(all)) debug_all();
    conn_update_trace_flags();
    for (size_t i = 0; i < std::size(debug_settings); i++) debug_at_start[i] = *debug_settings[i].value;
    trace_flags_at_start = conn_trace_flags;

    read_environment(settings, argc, argv);
    print_if_debugging("from environment");
}

void conn_configure(const char* app, kv_list* options, kv_list* anex, const void* reserved) {
    for (size_t i = 0; i < std::size(debug_settings); i++) *debug_settings[i].value = debug_at_start[i];
    static ToldOnce told;
    told.next_look();
    read_options(debug_settings, options, "log", told);
    debug_all_option = unset;
    read_options(debug_all_setting, options, "log", told);
    if (debug_all_option > 0)
        debug_all();
    else
        conn_trace_flags = debug_all_option == 0 ? +CONN_TRACE_ERROR : trace_flags_at_start;
    conn_update_trace_flags();

    conn_request_throttle_limit = default_of("conn-request-throttle-limit");
    read_options(settings, options, "common", told);

    kv_list* filter[] = {nullptr, nullptr};
    const char* names[] = {"log-filter", "log-filter-data"};
    for (int i = 0; i < 2; i++) {
        const TKVPair* section = options ? TKVListGetPairIC(options, names[i]) : nullptr;
        if (section && TKVListType(section) == KVTypeList) filter[i] = TKVListListValue(section);
    }
    ConnSetTKVListPrintFilter(filter[0], filter[1]);

    conn_configure_notify(app, options, anex, reserved);
    print_if_debugging("");
}

std::vector<Option> conn_options(std::string_view section) {
    const bool is_log = section == "log";
    std::vector<Option> all;
    for (const Setting& setting : is_log ? std::span<const Setting>(debug_settings) : settings)
        if (setting.option.name) all.push_back(setting.option);
    if (is_log) all.push_back(debug_all_setting->option);
    return all;
}

int conn_register_configre_proc(conn_configure_proc proc) {
    if (!proc) return -1;
    std::lock_guard guard(monitors_lock);
    monitors.push_back(proc);
    return 0;
}

void conn_configure_notify(const char* app, kv_list* options, kv_list* anex, const void* reserved) {
    monitors_lock.lock();
    const std::vector<conn_configure_proc> told = monitors;
    monitors_lock.unlock();
    for (auto proc = told.rbegin(); proc != told.rend(); ++proc) (*proc)(app, options, anex, reserved);
}

int conn_set_global_param(conn_global_params param, long value) {
    switch (param) {
        case CONN_PARAM_CLOSE_AT_EXCEPT:  // nothing depends on it
            return 0;
        case CONN_PARAM_MAX_SELECT_TOUT:
            conn_param_max_select_tout = static_cast<int>(value);
            return 0;
        case CONN_PARAM_BKGND_TIMERS_TOUT:
            background_timers_timeout = static_cast<int>(value);
            return 0;
        default:
            return -1;
    }
}

void conn_set_max_timeout(unsigned long seconds) {
    if (seconds < 24 * 60 * 60) send_timeout = static_cast<int>(seconds);
}

void conn_set_rebind_timeout(unsigned long seconds) {
    constexpr int longest = 600;
    if (seconds <= longest) {
        comlib_printf(0, "common: option rebind-delay is set to the value '%lu'\n", seconds);
        rebind_delay = static_cast<int>(seconds);
    } else {
        comlib_printf(0, "common: rebind-delay ignored, value '%lu' is out of range <%d-%d>\n", seconds, 0,
                      longest);
    }
}

bool conn_enable_ipv6() {
    ipv6 = 1;
    return true;
}

void conn_set_max_packet_length(int) {}

int conn_adjust_rlimit() {
    static std::mutex once;
    static rlim_t adjusted = 0;
    std::lock_guard guard(once);
    rlimit limit;
    if (adjusted || getrlimit(RLIMIT_NOFILE, &limit) != 0) return 0;

    const int wanted = max_files;
    adjusted = limit.rlim_cur;
    conn_printf("(conn_adjust_rlimit) max=%d, current=%d", static_cast<int>(limit.rlim_max),
                static_cast<int>(limit.rlim_cur));
    if (limit.rlim_cur >= static_cast<rlim_t>(wanted)) {
        conn_printf(", FD_SETSIZE=%d\n", wanted);
        return 0;
    }
    const bool allowed = limit.rlim_max >= static_cast<rlim_t>(wanted);
    limit.rlim_cur = allowed ? wanted : limit.rlim_max;
    conn_printf(allowed ? " -> %d(FD_SETSIZE) " : " -> %d(max) ", static_cast<int>(limit.rlim_cur));
    if (setrlimit(RLIMIT_NOFILE, &limit) == 0) {
        adjusted = limit.rlim_cur;
        conn_printf("ok\n");
    } else {
        conn_printf("error %d\n", errno);
    }
    return 0;
}

// ---- reading them -------------------------------------------------------------------------------

int conn_get_reuse_addr() {
    return reuse_address;
}
int ConnGetMaxFiles() {
    return max_files;
}
int ConnVerifyFileDescriptor(int fd) {
    return fd < 0 || fd >= max_files ? CONN_ERROR_HANDLE : CONN_SUCCESS;
}
int conn_get_max_timeout() {
    return send_timeout;
}
int ConnGetRebindDelay() {
    return rebind_delay == unset ? default_of("rebind-delay") : rebind_delay.load();
}
int conn_get_max_pending_writes() {
    return pending_writes;
}
int conn_get_max_bgtimer_timeout() {
    return background_timers_timeout;
}
int GetSecurityVerboseLevel() {
    return conn_debug_security;
}
bool conn_is_ipv6_enable() {
    return ipv6;
}
int conn_get_capabilites() {
    return 1;
}  // connections can be upgraded to TLS

// ---- tracing ------------------------------------------------------------------------------------

void conn_update_trace_flags() {
    const struct {
        const std::atomic<int>& value;
        unsigned bit;
    } kept_in_step[] = {{conn_debug_open, CONN_TRACE_OPEN},
                        {conn_debug_select, CONN_TRACE_QUEUE},
                        {conn_debug_write, CONN_TRACE_WRITE}};
    for (const auto& each : kept_in_step)
        if (each.value)
            conn_trace_flags |= each.bit;
        else
            conn_trace_flags &= ~each.bit;
}

void conn_printf(const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    comlib_vprintf(0, fmt, args);
    va_end(args);
}

void conn_trace(const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    comlib_vprintf(0, fmt, args);
    va_end(args);
}

void conn_dump(const char* title, const void* data, int size) {
    conn_printf("%s %d\n", title, size);
    comlib_dump(data, size);
}

void conn_print_options(const char* from) {
    const auto list = [](std::span<const Setting> table) {
        for (const Setting& setting : table)
            if (setting.listed) conn_printf("\t%s: %d\n", setting.listed, setting.value->load());
    };
    conn_printf("Connection library configured %s\n", from);
    list(debug_settings);
    conn_printf("\tconn-trace-flags: %x\n", conn_trace_flags.load());
    list(settings);
}

// ---- the last failure of a thread ---------------------------------------------------------------

conn_thread_data& conn_get_thread_data() {
    thread_local conn_thread_data data = {};
    return data;
}

int* conn_get_errno() {
    return &conn_get_thread_data().m_conn_errno;
}
int* conn_get_exception_cause() {
    return &conn_get_thread_data().m_exception_cause;
}
int conn_errno_mt() {
    return conn_get_thread_data().m_conn_errno;
}
int conn_exception_cause_mt() {
    return conn_get_thread_data().m_exception_cause;
}
