/*
 * Gives the sessions their shared services: it passes connection events on to their users, writes
 * to the log, and ends the workers still left when it is destroyed.
 */
#include "database/server/database_server.h"

#include <algorithm>
#include <cstdarg>

#include "database/server/worker_program.h"
#include "foundation/text/print_hook.h"

namespace quorvane {

int on_connection_event(CONN_EVENT* event) {
    // The cookie must have been stored as a ConnectionUser pointer, since the cast back from void*
    // adjusts nothing.
    static_cast<ConnectionUser*>(event->cookie)->on_event(*event);
    return 0;
}

DatabaseServer::DatabaseServer(Loop& on, TLogServerHandle to)
    : loop(on),
      options([this](const std::string& path, const std::string& value) {
          log(6082, "TarnwickThread", path.c_str(), value.c_str());
      }),
      log_(to) {}

DatabaseServer::~DatabaseServer() {
    // Nobody polls for them any more.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    // The set is emptied before the loop, so that a forget() meanwhile can't erase from what is
    // being walked.
    for (const auto& worker : std::exchange(released_, {})) worker->end_within(deadline);
    logproperties(&processes);
}

bool DatabaseServer::is_finishing() const {
    return std::any_of(released_.begin(), released_.end(),
                       [](const auto& worker) { return worker->is_working(); });
}

void DatabaseServer::log_dropped(size_t requests, const char* reason) const {
    log(7002, (std::to_string(requests) + " unanswered").c_str(), reason, database_error::notConnected);
}

void DatabaseServer::trace(int level, const char* format, ...) const {
    if (!traces(level)) return;
    // vsnprintf cuts longer texts to 999 characters and the final zero.
    char text[1000];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text, format, values);
    va_end(values);
    comlib_printf(0, "TRACE: %s", text);
}

}  // namespace quorvane
