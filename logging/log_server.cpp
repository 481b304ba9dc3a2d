#include "logging/log_server.h"

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <string>
#include <utility>

#include "foundation/containers/g_ptr.h"
#include "foundation/text/gprintf.h"
#include "foundation/threads/handle_table.h"
#include "foundation/version.h"
#include "logging/log_engine.h"
#include "logging/outputs/log_file.h"
#include "logging/outputs/network_output.h"
#include "logging/printing.h"

using namespace quorvane;

namespace {

// The log that a thread used last. The thread keeps it until it uses another or ends, so that a log which is
// closed doesn't go under those who still stand in it, and an event that nobody wants costs no look into the
// table that all threads share. Plain values, since static objects log when the main thread has destroyed its
// others.
thread_local TLogServerHandle last_handle = nullptr;
thread_local TLogServer* last_log = nullptr;

void keep_log(TLogServerHandle handle, TLogServer* log) {
    last_handle = handle;
    if (TLogServer* const former = std::exchange(last_log, log)) former->Release();
}

// Null for a handle that names no open log. Stays until the thread asks for another.
TLogServer* find_log(TLogServerHandle handle) {
    if (handle != last_handle || (last_log && !last_log->is_open())) {
        thread_local struct AtEnd {
            ~AtEnd() { keep_log(nullptr, nullptr); }
        } at_end;
        const auto number = reinterpret_cast<intptr_t>(handle);
        IGUnknown* found = nullptr;
        const bool is_known = number == static_cast<GHANDLE>(number) &&
                              GetObjectFromHandle(static_cast<GHANDLE>(number), &found, IID_TLogServer) == 0;
        keep_log(handle, is_known ? static_cast<TLogServer*>(found) : nullptr);
    }
    return last_log && last_log->is_open() ? last_log : nullptr;
}

// Whoever reads slowly gets all. Who takes nothing for a second is waited for again once he has read.
void print_without_log(const std::string& text) {
    if (sends_records) return;  // a closed log tries the hub once more, which is no matter for a job's output
    constexpr int patience = 1000;  // milliseconds
    static std::atomic<bool> is_read = true;
    is_read = print_lines(stdout, text, is_read ? patience : 0);
}

}  // namespace

int logMessage(TLogServerHandle handle, int id, ...) {
    TLogServer* const log = find_log(handle);
    if (!log) return log_bad_argument;
    va_list args;
    va_start(args, id);
    const bool is_logged = log->message(id, nullptr, 0, 0, args);
    va_end(args);
    return is_logged ? 0 : log_bad_argument;
}

int logSetSegmentHeader(TLogServerHandle handle, const char* text) {
    if (!text) text = "";
    if (!handle) {
        set_common_segment_header(text);
        return 0;
    }
    TLogServer* const log = find_log(handle);
    if (!log) return log_bad_argument;
    log->set_segment_header(text);
    return 0;
}

bool logFormatFits(int id, const char* format) {
    const LogEvent* event = LogCatalogue::built_in().find(id);
    return event && format && event->takes_arguments_of(format);
}

CGLogServer::CGLogServer() = default;
CGLogServer::~CGLogServer() {
    disconnect();
}

long CGLogServer::open(const _CfgApplication* application, const TLogCluster* cluster,
                       const char* messageFile, const char* commonVersion, const char* appVersion,
                       const char* events) {
    if (!application) return log_bad_argument;
    disconnect();
    gservice::smart_ptr<TLogServer> log(
        new TLogServer(*application, cluster, messageFile, commonVersion, appVersion, events));
    const GHANDLE handle = AllocHandle(log);
    if (handle == -1) return log_bad_argument;
    set_handler(reinterpret_cast<TLogServerHandle>(static_cast<intptr_t>(handle)));
    return connect() ? 0 : log_bad_argument;
}

long CGLogServer::configure(const _CfgApplication* application, const TLogCluster* cluster) {
    TLogServer* const log = find_log(log_);
    if (!log) return log_bad_argument;
    log->configure(application, cluster);
    return 0;
}

long CGLogServer::reconfigure(const _CfgDeltaApplication* delta) {
    TLogServer* const log = find_log(log_);
    if (!log || !delta) return log_bad_argument;
    log->reconfigure(*delta);
    return 0;
}

TLogServerHandle CGLogServer::do_connect() {
    if (!find_log(m_hServer)) return nullptr;
    log_ = m_hServer;
    return m_hServer;
}

int CGLogServer::do_disconnect() {
    TLogServer* const log = find_log(log_);
    if (!log) return 0;
    log->close();
    const int result = FreeHandle(static_cast<GHANDLE>(reinterpret_cast<intptr_t>(log_.exchange(nullptr))));
    keep_log(nullptr, nullptr);
    return result == 0;
}

bool CGLogServer::wants(int priority) const {
    const TLogServer* log = find_log(log_);
    return !log || log->is_wanted(priority);
}

long CGLogServer::printfV(const char* format, va_list args) {
    while (TLogServer* const log = find_log(log_))
        if (log->print(format, args)) return 0;
    print_without_log(format_text(format, args));
    return 0;
}

long CGLogServer::message_dataV(int id, int length, const void* data, int dataFormat, va_list args) {
    while (TLogServer* const log = find_log(log_))
        if (log->message(id, data, length, dataFormat, args)) return 0;
    std::string text = "Event " + std::to_string(id);
    if (const LogEvent* const event = LogCatalogue::built_in().find(id))
        text += ": " + format_text(event->format.c_str(), args);
    log_blank_controls(text.data(), text.size());
    print_without_log(text + '\n');
    return 0;
}
long CGLogServer::messageV(int id, va_list args) {
    return message_dataV(id, 0, nullptr, 0, args);
}

long CGLogServer::printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const long result = printfV(format, args);
    va_end(args);
    return result;
}
long CGLogServer::message(int id, ...) {
    va_list args;
    va_start(args, id);
    const long result = messageV(id, args);
    va_end(args);
    return result;
}
long CGLogServer::message_data(int id, int length, const void* data, int dataFormat, ...) {
    va_list args;
    va_start(args, dataFormat);
    const long result = message_dataV(id, length, data, dataFormat, args);
    va_end(args);
    return result;
}

int log_multithreaded() {
    return gservice_multithreaded();
}
const char* loglib_get_version_info() {
    return system_version;
}
