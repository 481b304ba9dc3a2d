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
    trace(1, "workers started: %d, failed to start: %d, stopped: %d, failed to stop: %d, expired: %d\n",
          processes.started, processes.failed_starts, processes.stopped, processes.failed_stops,
          processes.expired);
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
