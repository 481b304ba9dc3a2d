/*
 * Takes log records into a queue and writes them to a database from a thread of its own.
 * LogDatabase is the front: follow creates the Thread when storage is on or old files are to go,
 * and later passes new settings to it, while store and flush go by is_on_. On the thread, run goes
 * through the servers, serve makes one attempt and lets writer_ work until the connection ends,
 * and pause spaces the rounds out. New settings and the end set flags that must_end reports to
 * whatever is waiting. After stop, remaining records are saved to files if time allows.
 */
#include "server/log_database.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <future>
#include <map>
#include <optional>

#include "configuration/cfgobject.h"
#include "connection/loop.h"
#include "foundation/lists/list_text.h"
#include "foundation/text/text.h"
#include "foundation/threads/process_end.h"
#include "server/application.h"
#include "server/events.h"
#include "server/log_database/log_writer.h"
#include "server/log_database/tables/access_connection.h"

using quorvane::end_deadline;
using quorvane::kvlist_text;
using quorvane::Loop;
using quorvane::text;

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr int longest_poll = 200;  // milliseconds until the queue is looked after again
// Doubled after each round without a useful connection: 1, 2, 4, 8 and then 10 seconds, as 16 is
// cut to the longest.
constexpr auto first_retry_time = milliseconds(1000), longest_retry_time = milliseconds(10'000);
constexpr auto last_answers_time = milliseconds(1000);
// The limits of the queues are checked once a second while both fit, and ten times a second while
// either doesn't.
constexpr auto limit_period = milliseconds(1000), period_within_limits = milliseconds(100);
constexpr auto time_to_tell = milliseconds(1500);  // what a forced end costs
constexpr auto failure_period = std::chrono::minutes(1);

// What the hub tells of its own storage, in its log and to its subscribers.
void tell(HubEvent<> event, const char* text) {
    events().message(event);
    events().QueueLogMessage(event, text);
}

// The port on which a server expects us.
int port_for(const CfgConnInfo* connection, const CfgApplication* server) {
    // Gives 0 when the server has no such port. The number is read before the port is freed, as
    // its text belongs to it.
    CfgPortInfo* port = ConfGetServerPortInfo(connection ? connection->id : nullptr, server);
    const int number = port ? port_number(port->port) : 0;
    ConfFreeServerPortInfo(port);
    return number;
}

// What the connection to an outside access server is made with; nothing when some of it is malformed.
XKVListOwner parameters_for(const LogDatabaseSettings& settings, const LogDatabaseSettings::Server& server) {
    XKVListOwner parameters(XKVListCreate());
    const int error =
        ConfPrepareClient(settings.application.get(), settings.host.get(),
                          connection_to(settings.application.get(), settings.access_point->DBID),
                          server.application.get(), server.host.get(), 0, nullptr, parameters.get());
    if (error != CFGNoError) parameters.reset();
    return parameters;
}

// Uses the same test as serve, so the message about a wrong engine doesn't offer one that would be
// refused as well.
std::string known_engines() {
    std::string names;
    for (const quorvane::DatabaseEngine& engine : quorvane::database_engines)
        if (LogStatements::knows(engine.type))
            names += (names.empty() ? "" : ", ") + std::string(engine.name);
    return names;
}

// PGPORT, the variable PostgreSQL's own clients read, goes before the usual port 5432.
int postgresql_port() {
    const char* port = std::getenv("PGPORT");
    return port ? port_number(port) : 5432;
}

// For DBID 101 the queues are "$dbqueue.qsp-101" and "$dbqueue.qsp-101-refused". A later run finds
// its files by these names, so changing them would leave old records behind.
std::string queue_name(const CfgApplication& application) {
    return "$dbqueue.qsp-" + std::to_string(application.DBID);
}
std::string second_queue_name(const CfgApplication& application) {
    return queue_name(application) + "-refused";
}

// Whether an earlier run left records.
bool has_files(const CfgApplication& application) {
    // Asks through queues made for the moment. follow calls this only while there is no Thread,
    // whose own queues have the same names.
    return LogQueue(queue_name(application)).has_files() ||
           LogQueue(second_queue_name(application)).has_files();
}

}  // namespace

// Lives on two sides: store, flush and is_behind are called from outside and touch the queue and
// the loop, while settings, flags and times belong to the loop's thread once it runs. As a Waiting
// it is handed to the connection, so that waiting for an answer can go through poll and still
// serve the loop and the queues.
class LogDatabase::Thread : Waiting {
public:
    Thread(const LogDatabaseSettings& settings, const MessagesOptions& options)
        : queue_(queue_name(*settings.application)),
          set_aside_(second_queue_name(*settings.application), Step::sample),
          writer_(queue_, set_aside_, filter_, settings.application->DBID, tell) {
        // Called directly only here, where the loop doesn't exist yet; later calls have to be
        // posted. run needs the settings from its first step.
        take(settings, options);
        loop_.emplace("TarnwickThread", [this] { run(); });
    }
    // Saves what waits. False: the disk takes too long, and the process has to end without this thread.
    bool end();

    void follow(const LogDatabaseSettings& now, const MessagesOptions& options) {
        // The lambda holds copies, because the caller's references may be gone by the time it
        // runs.
        loop_->post([=, this] { take(now, options); });
    }
    void store(std::string_view packed_record) { queue_.add(packed_record); }
    // store wakes nobody; records are taken up after this, or at the latest when a poll runs out.
    void flush() {
        if (queue_.publish()) loop_->wake();
    }
    bool is_behind() { return queue_.is_behind(); }

private:
    void run();
    void take(const LogDatabaseSettings& now, const MessagesOptions& options);
    void serve_workers(const LogDatabaseSettings& settings);
    void serve(const LogDatabaseSettings& settings, const LogDatabaseSettings::Server& server);
    void pause(milliseconds time);
    void tell_cause(const char* name, const char* host, int port, const std::string& reason);
    bool may_tell(const std::string& failure);

    void poll(int milliseconds) override;
    bool must_end() override { return is_ending_ || has_changed_; }
    // end_ has a meaning only after a change or an end was asked for, so must_end is tested first.
    bool is_too_late() override { return must_end() && Clock::now() >= end_; }

    // Declared before writer_, like filter_, because the writer is constructed with references to
    // all three.
    LogQueue queue_, set_aside_;
    bool is_tidy_ = true;  // both
    CGQVFilterManager filter_;
    LogWriter writer_;

    LogDatabaseSettings settings_;
    MessagesOptions options_;
    std::string connection_settings_;  // what a connection depends on, as text
    bool has_changed_ = false;         // that; or storage was switched off
    bool is_ending_ = false;
    Clock::time_point end_;  // of the time for answers, in both cases
    Clock::time_point next_limit_;
    KVListOwner worker_options_;                              // null unless we serve the database workers
    milliseconds retry_time_ = first_retry_time;              // grows while no connection is of use
    std::map<std::string, Clock::time_point> next_failures_;  // when each may be told again

    std::promise<void> ended_;
    // Declared last and so destroyed first, while the members that run uses still exist.
    std::optional<Loop> loop_;
};

// ---- settings -------------------------------------------------------------------------------------------

void LogDatabase::Thread::take(const LogDatabaseSettings& now, const MessagesOptions& options) {
    settings_ = now;
    options_ = options;
    filter_.ApplicationOptionsChanged(now.application->options);

    // Collects as one text what a connection depends on. If it equals the previous text, the
    // connection stays; the new options and the filter, already taken over above, apply without a
    // new one.
    std::string all = kvlist_text(TKVListGetListValueU(now.application->options, "TarnwickThread"));
    all += options_.for_connection();
    if (now.access_point) all += kvlist_text(now.access_point->userProperties);
    for (const auto& server : now.servers) {
        // The spaces keep neighbours apart: without them, DBID 1 with host "23" would read like
        // DBID 12 with host "3".
        all += ' ' + std::to_string(server.application->DBID) + ' ' + text(server.host->name) + ' ' +
               text(server.application->serverInfo->port);
        if (options_["dbthread"]) continue;
        if (const XKVListOwner parameters = parameters_for(now, server))
            all += quorvane::xkvlist_text(parameters.get());
    }
    if (all == connection_settings_) return;
    connection_settings_ = all;
    // From here must_end is true, so a running serve or pause comes back and run starts a round
    // with the new settings. Waiting time and told reasons start afresh too, as the old failures
    // may no longer apply.
    has_changed_ = true;
    end_ = Clock::now() + last_answers_time;
    retry_time_ = first_retry_time;
    next_failures_.clear();
}

void LogDatabase::Thread::poll(int milliseconds) {
    // While tidying is unfinished the loop is polled without waiting, so that the next step
    // follows at once.
    Loop::current()->poll(is_tidy_ ? std::min(milliseconds, longest_poll) : 0);
    // Both are called before the results are joined; with && between the calls, the second queue
    // would wait until the first was done. The same holds for the limits below.
    const bool is_first_tidy = queue_.tidy(), is_second_tidy = set_aside_.tidy();
    is_tidy_ = is_first_tidy && is_second_tidy;
    if (Clock::now() < next_limit_) return;
    const auto is_within_limits = [this](LogQueue& queue) {
        return queue.limit(options_["log-queue-size"], options_["log-queue-exp-time"]);
    };
    const bool fits = is_within_limits(queue_), rest_fits = is_within_limits(set_aside_);
    next_limit_ = Clock::now() + (fits && rest_fits ? limit_period : period_within_limits);
}

// must_end cuts it short, so new settings don't wait up to 10 seconds for their first attempt.
void LogDatabase::Thread::pause(milliseconds time) {
    const auto end = Clock::now() + time;
    while (!must_end() && Clock::now() < end) poll(longest_poll);
}

// ---- the life of the connection -------------------------------------------------------------------------

void LogDatabase::Thread::run() {
    DSetVerbose(0);
    while (!is_ending_) {
        // Cleared right before the settings are copied, with no wait between them. Settings that
        // arrive at a later wait set it again and end this round; cleared any later, they would be
        // missed.
        has_changed_ = false;
        const LogDatabaseSettings settings = settings_;  // new ones may come at every wait
        // With storage off, records are thrown away until the settings change. The second queue is
        // discarded from only when the first returns false, and the poll waits only when both do.
        if (!options_["db_storage"]) {
            // The listener's thread may still add some.
            while (!must_end()) poll(queue_.discard() || set_aside_.discard() ? 0 : longest_poll);
            continue;
        }
        serve_workers(settings);
        if (settings.servers.empty() && settings.is_known)
            tell_cause("", "", 0, "the application needs a connection to one, an application of type 8");
        // Every round starts with the first server again, so after a pause the primary is tried
        // before its backups.
        for (const auto& server : settings.servers)
            if (!must_end()) serve(settings, server);
        pause(retry_time_);
        retry_time_ = std::min(2 * retry_time_, longest_retry_time);
    }
    queue_.save();
    set_aside_.save();
    DStopTarnwickThread(1);
    // Has to stay last: end waits for this, and stop then destroys the object.
    ended_.set_value();
}

bool LogDatabase::Thread::end() {
    loop_->post([this] {
        is_ending_ = true;
        // Answers get a second, or less when the process has less: with 0.4 seconds to the
        // deadline, 0.4.
        end_ = std::min(Clock::now() + last_answers_time, end_deadline());
    });
    // Gives up 1.5 seconds before the forced end, which leaves time to tell how many records are
    // lost.
    if (ended_.get_future().wait_until(quorvane::forced_end() - time_to_tell) == std::future_status::ready)
        return true;
    if (const size_t lost = queue_.abandon() + set_aside_.abandon())
        events().message(11004, lost, "the server has to end, and files take too long");
    return false;
}

// Makes this the thread that serves the database workers, unless an outside server does that.
void LogDatabase::Thread::serve_workers(const LogDatabaseSettings& settings) {
    if (!options_["dbthread"]) {
        // The exchange clears the options and shows whether we had served the workers, so their
        // thread is stopped once when the option goes off and not in every round.
        if (std::exchange(worker_options_, nullptr)) DStopTarnwickThread(1);
        return;
    }
    // Works on a copy, since the defaults below are added to it and the settings are shared and
    // const.
    const TKVList* own = settings.application->options;
    KVListOwner options(own ? TKVListDup(own) : TKVListCreate());
    TKVList* section = TKVListGetListValueU(options.get(), "TarnwickThread");
    if (!section) {
        section = TKVListCreate();
        TKVListInsertList(options.get(), "TarnwickThread", section);
    }
    // Only fills gaps: a pair that the section already has keeps its value.
    for (const auto& [name, value] : {std::pair{"hangup_id", "dbthread"},
                                      {"hangup_enabled", "true"},
                                      {"hangup_thread_class", "1"},
                                      {"debug", "0"},
                                      {"verbose", "0"}})
        if (!TKVListGetPairIC(section, name)) TKVListAddString(section, name, value);
    if (worker_options_) {
        DResetThreadOptions(worker_options_.get());  // for those that were removed
        DUpdateThreadOptions(options.get());
    } else {
        DInitTarnwickThread(events().get_handler(), options.get());
    }
    // Replaced only now, because the reset above still needs the previous list. Being non-null, it
    // also makes the next call update the thread instead of starting it.
    worker_options_ = std::move(options);
    // Comes after the section was handed over, so "x-dblib-debug" with 2 is set later than a
    // "debug" of 0 from the defaults.
    for (const auto& [option, stands_for] : database_log_options)
        if (const char* value = CGCfgApplication::GetCfgKVListStr(own, "log", option.name))
            DSetThreadOption(nullptr, stands_for, value);
}

// One attempt; when it succeeds, until the connection ends.
void LogDatabase::Thread::serve(const LogDatabaseSettings& settings,
                                const LogDatabaseSettings::Server& server) {
    // Used without a check: settings that list a server must also have an access point.
    const CfgApplication* access_point = settings.access_point.get();
    CfgConnInfo* link = connection_to(settings.application.get(), access_point->DBID);
    const char *name = text(server.application->name), *host = text(server.host->name);
    int port = port_for(link, server.application.get());
    const TKVList* properties = access_point->userProperties;
    const char* engine_name = text(CGCfgApplication::GetCfgKVListStr(properties, "default", "dbengine"));
    const char* wide = text(CGCfgApplication::GetCfgKVListStr(properties, "dravel", "utf8-ucs2"));
    const auto engine = static_cast<DatabaseType>(DGetDBTypeByName(engine_name));
    XKVListOwner parameters;
    int longest_answer = 0;
    if (options_["dbthread"]) {  // our own workers go to the database itself; their thread looks after them
        host = text(CGCfgApplication::GetCfgKVListStr(properties, "default", "tarnwick"));
        port = engine == DATABASE_POSTGRESQL ? postgresql_port() : 0;
    } else {
        const unsigned long place = server.application->serverInfo->hostDBID;
        // With hostDBID 7 and a server host of DBID 3, the host at hand is not the server's own,
        // so no attempt is made; 0 names no host and passes.
        if (place && place != server.host->DBID)  // ours stands in, which will do for our own workers alone
            return tell_cause(name, "", port, "Kestrin doesn't tell its host, " + std::to_string(place));
        parameters = parameters_for(settings, server);
        if (!parameters)  // without them the password might go in clear to whoever answers
            return tell_cause(name, host, port, "its port or the parameters of the connection are malformed");
        longest_answer = CGCfgApplication::GetCfgKVListInt(settings.application->options, "TarnwickThread",
                                                           "tarnwick/db-request-timeout");
    }
    if (!LogStatements::knows(engine))
        return tell_cause(
            name, host, port,
            "its option 'dbengine' is '" + std::string(engine_name) + "', not one of " + known_engines());
    events().message(4500, "Tarnwick", name, host, port);
    // A negative timeout becomes 0, and for our own workers it stays 0, as longest_answer is only
    // read for an outside server.
    AccessConnection connection(*this, options_["log-queue-response"],
                                std::chrono::seconds(std::max(longest_answer, 0)));
    if (!connection.open(settings.application.get(), access_point, parameters.get())) {
        // A failure after new settings or the end may come from our own interruption, so it isn't
        // told as a lost connection.
        if (must_end()) return;
        tell_cause(name, host, port, connection.failure());
        return tell(11051, "Connection with DB Cluster lost.");
    }
    events().message(4503, "Tarnwick", name, host, port);
    events().message(4501, name, connection.socket());
    if (!options_["dbthread"]) {
        events().message(11050, host, std::to_string(port).c_str());
        events().QueueLogMessage(11050, "Connection with DB Cluster established.");
    }
    const bool is_there =
        writer_.serve(connection, {engine, strcasecmp(wide, "true") == 0, options_["db_binding"] != 0,
                                   static_cast<int>(options_["lmid-range"]),
                                   static_cast<int>(options_["lmid-range-delta"]), kvlist_text(properties)});
    if (is_there || writer_.was_useful()) {  // else what answers may only stand before a dead database
        retry_time_ = first_retry_time;
        next_failures_.clear();
    }
    // Here the connection still stood or we wanted to leave, so it is told as ended and not as
    // lost.
    if (is_there || must_end()) {
        events().message(4505, "Tarnwick", name);
        return;
    }
    events().message(4504, "Tarnwick", name, host, port);
    // An empty reason is sorted out first, so that it takes no entry in next_failures_. The name
    // isn't part of the key here, unlike in tell_cause, where two servers with the same failure
    // are each told.
    if (const std::string& reason = connection.failure(); !reason.empty() && may_tell(reason))
        events().message(11012, reason.c_str());
    tell(11051, "Connection with DB Cluster lost.");
}

// Why there is no connection. Only one that was tried, or was there, is also told as lost.
void LogDatabase::Thread::tell_cause(const char* name, const char* host, int port,
                                     const std::string& reason) {
    if (may_tell(name + reason)) events().message(4502, "Tarnwick", name, host, port, reason.c_str());
}

// Each reason once a minute, however often we try again.
bool LogDatabase::Thread::may_tell(const std::string& failure) {
    // A new reason gets a default time, the clock's epoch, and passes at once. Told at second 0,
    // it stays silent in the attempts at 1, 3, 7 and 15 and is told again from 60 on, unless new
    // settings or a useful connection clear the map.
    Clock::time_point& next = next_failures_[failure];
    if (Clock::now() < next) return false;
    next = Clock::now() + failure_period;
    return true;
}

// ---- the way in -----------------------------------------------------------------------------------------

LogDatabase::LogDatabase() = default;
LogDatabase::~LogDatabase() {
    stop();
}

void LogDatabase::follow(LogDatabaseSettings now) {
    const MessagesOptions options = messages_options();
    // Stores the new text and compares it with the old one in one step, so the options are logged
    // only when they differ.
    if (const std::string listed = options.listed(); std::exchange(traced_options_, listed) != listed)
        _traceHigh("Quorvane Options:\n%s", listed.c_str());
    // Any other value means undecided: no thread is made, and files from earlier runs stay and are
    // told once. An explicit 0 does make a thread if there are files, because run then discards
    // them.
    const bool is_on = options["db_storage"] == 1, is_off = options["db_storage"] == 0;
    if (thread_) {
        thread_->follow(now, options);
    } else if (is_on || (is_off && has_files(*now.application))) {
        thread_ = std::make_unique<Thread>(now, options);
    } else if (!is_off && !are_files_told_ && has_files(*now.application)) {
        are_files_told_ = true;
        events().message(11021);
    }
    // Set last: a listener thread that reads true with acquire also sees the finished thread_.
    is_on_ = is_on;
}

void LogDatabase::store(std::string_view packed_record) {
    if (is_on_.load(std::memory_order_acquire)) thread_->store(packed_record);
}

void LogDatabase::flush() {
    if (is_on_.load(std::memory_order_acquire)) thread_->flush();
}

bool LogDatabase::is_behind() {
    return is_on_.load(std::memory_order_acquire) && thread_->is_behind();
}

void LogDatabase::stop() {
    // Turns away later calls of store, flush and is_behind. One that has already passed its test
    // still uses thread_, so the listener has to be done before this.
    is_on_ = false;
    if (!thread_) return;
    // On false the thread still runs and uses its object, so that is released and not destroyed.
    // The static pointer keeps it reachable until the process ends.
    if (thread_->end())
        thread_.reset();
    else [[maybe_unused]]
        static Thread* const abandoned = thread_.release();
}

LogDatabase& log_database() {
    static auto* database = new LogDatabase;  // whoever ends the process without a stop shouldn't wait here
    return *database;
}
