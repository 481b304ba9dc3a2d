#include "workers/framework/log.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <utility>

int Verbose = 3;
int Debug = 0;

namespace {

constexpr size_t packet_size = 9999;  // of log text in one message
constexpr size_t line_size = 2600;
constexpr size_t statement_size = 2500;

struct Log {
    std::string text;
    std::string vendor = "Unknown";
    std::string identity;
    void (*ship)(const std::string& text) = nullptr;
    int request_id = -1;
    bool new_request = true;
    std::chrono::steady_clock::time_point taken = std::chrono::steady_clock::now();
    std::string error;
} state;

std::string formatted(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    std::string text(static_cast<size_t>(std::max(vsnprintf(nullptr, 0, format, arguments), 0)), '\0');
    vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    return text;
}

std::string header() {
    if (std::exchange(state.new_request, false))
        return state.vendor + ": id='" + state.identity + "' req='" + std::to_string(state.request_id) + '\'';
    char passed[20];
    snprintf(passed, sizeof passed, " +%.4d ", GetProfileTimer());
    return passed;
}

void write_line(const std::string& text) {
    std::string line = header() + ' ' + text;
    if (line.size() > line_size) line = cut_text(std::move(line), line_size) + '\n';
    if (state.text.size() + line.size() > packet_size) flushlog();
    state.text += line;
}

}  // namespace

void vdblog(const char* format, va_list arguments) {
    write_line(formatted(format, arguments));
}

void dblog(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vdblog(format, arguments);
    va_end(arguments);
}

void dberrlog(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    state.error = formatted(format, arguments);
    va_end(arguments);
    write_line(state.error.ends_with('\n') ? state.error : state.error + '\n');
}

void dblogstmt(const char* prefix, const char* statement) {
    if (Verbose <= 0) return;
    if (!statement) statement = "empty sql stmt";
    std::string text = statement;
    if (text.size() > statement_size) {
        text = cut_text(std::move(text), statement_size);
        text.resize(std::min(text.find('\n'), text.size()));
        text += " ...";
    }
    dblog("%s %s\n", prefix, text.c_str());
}

void fatalerror(const char* format, ...) {
    dblogexit();  // the hub tells people the last line
    va_list arguments;
    va_start(arguments, format);
    fprintf(stderr, "stderr: %s %s", header().c_str(), formatted(format, arguments).c_str());
    va_end(arguments);
    fflush(stderr);
}

std::string cut_text(std::string text, size_t size) {
    if (text.size() <= size) return text;
    size_t end = size;
    while (end > 0 && size - end < 3 && (text[end] & 0xC0) == 0x80) end--;
    text.resize(end);
    return text;
}

void open_log(const char* vendor, const std::string& identity, void (*ship)(const std::string& text)) {
    state.vendor = vendor;
    state.identity = identity;
    state.ship = ship;
}

void StartProfileTimer() {
    state.taken = std::chrono::steady_clock::now();
}

void log_request(int id) {
    state.request_id = id;
    state.new_request = true;
    state.error.clear();
}

int GetProfileTimer() {
    const auto passed = std::chrono::steady_clock::now() - state.taken;
    return static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(passed).count());
}

void flushlog() {
    if (state.text.empty() || !state.ship) return;
    const std::string text = std::exchange(state.text, {});
    state.ship(text);
}

void dblogexit() {
    fputs(std::exchange(state.text, {}).c_str(), stderr);
}

std::string take_log_error() {
    return std::exchange(state.error, {});
}
