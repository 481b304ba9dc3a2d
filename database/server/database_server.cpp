#include "database/server/database_server.h"

#include <cstdarg>

#include "database/server/worker.h"
#include "foundation/text/print_hook.h"

int on_connection_event(CONN_EVENT* event) {
    static_cast<ConnectionUser*>(event->cookie)->on_event(*event);
    return 0;
}

DatabaseServer::~DatabaseServer() {
    // Nobody polls for them any more.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (const auto& worker : std::exchange(released_, {})) worker->end_within(deadline);
    print("Process manager statistics", "ProcessStatistics",
          {{"error_start_count", processes.failed_starts},
           {"successfully_start_count", processes.started},
           {"error_stop_count", processes.failed_stops},
           {"successfully_stop_count", processes.stopped},
           {"time_expired_count", processes.expired}});
}

void DatabaseServer::print(const char* title, const std::string& name, Counters counters) {
    comlib_printf(0, "   /%-24s %s\n", title, name.c_str());
    for (const auto& [counter, value] : counters)
        comlib_printf(0, "    %-25s = %s\n", counter, std::to_string(value).c_str());
}

void DatabaseServer::trace(int level, const char* format, ...) const {
    if (options.debug < level) return;
    char text[1000];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text, format, values);
    va_end(values);
    comlib_printf(0, "TRACE: %s", text);
}
