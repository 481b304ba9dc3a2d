// What all sessions with database workers share: the loop that serves them, options, log, numbers that are
// never given twice, and the workers that were released but haven't ended yet.
#pragma once

#include <memory>
#include <set>

#include "connection/loop.h"
#include "database/server/options.h"
#include "database/server/statistics.h"
#include "logging/event_number.h"
#include "logging/log_server.h"

namespace quorvane {

class WorkerProgram;

// Whoever gets the events of connections: give it as their cookie, with on_connection_event as procedure.
struct ConnectionUser {
    virtual void on_event(const CONN_EVENT& event) = 0;

protected:
    ~ConnectionUser() = default;
};
int on_connection_event(CONN_EVENT* event);

class DatabaseServer {
public:
    DatabaseServer(Loop& on, TLogServerHandle to);
    ~DatabaseServer();  // after the sessions; ends every worker, and waits for that a moment
    DatabaseServer(const DatabaseServer&) = delete;
    DatabaseServer& operator=(const DatabaseServer&) = delete;

    Loop& loop;
    ThreadOptions options;
    ProcessStatistics processes;

    // An event of the catalogue; those for the curious only from this verbose level on.
    template <class... Values>
    void log(EventNumber<common_events, std::type_identity_t<Values>...> event, Values... values) const {
        logMessage(log_, event, values...);
    }
    void log_dropped(size_t requests, const char* reason) const;
    bool is_verbose(int level) const { return GetAppVerboseLevel() >= level; }
    // For developers, from this debug level on.
    bool traces(int level) const { return options.debug() >= level; }
    void trace(int level, const char* format, ...) const __attribute__((format(printf, 3, 4)));

    int new_session() { return ++last_session_; }
    int new_worker() { return last_worker_++; }

    void keep_until_it_ends(std::shared_ptr<WorkerProgram> released) {
        released_.insert(std::move(released));
    }
    void forget(const std::shared_ptr<WorkerProgram>& ended) { released_.erase(ended); }
    bool is_finishing() const;  // one of these still works what it was asked

private:
    TLogServerHandle log_;
    int last_session_ = 0;
    int last_worker_ = 0;
    std::set<std::shared_ptr<WorkerProgram>> released_;
};

}  // namespace quorvane
