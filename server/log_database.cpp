#include "server/log_database.h"

#include <chrono>
#include <cstring>
#include <future>
#include <thread>

#include "configuration/cfgobject.h"
#include "connection/loop.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/text/safe.h"
#include "foundation/threads/process_end.h"
#include "server/application.h"
#include "server/events.h"
#include "server/log_database/access_connection.h"
#include "server/log_database/log_writer.h"
#include "server/log_database/options.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr int longest_poll = 200;  // milliseconds until the queue is looked after again
constexpr auto reconnect_time = milliseconds(1000), last_answers_time = milliseconds(1000),
               limit_period = milliseconds(1000);

std::string text_of(const TKVList* list) {
    char* made = list ? TKVListToString(list) : nullptr;
    std::string copy = text(made);
    free(made);
    return copy;
}

// What the hub tells of its own storage, in its log and to its subscribers.
void tell(int event, const char* text) {
    events().message(event);
    events().QueueLogMessage(event, text);
}

// The port on which a server expects us.
int port_for(const CfgConnInfo* connection, const CfgApplication* server) {
    CfgPortInfo* port = ConfGetServerPortInfo(connection ? connection->id : nullptr, server);
    const int number = port ? port_number(port->port) : 0;
    ConfFreeServerPortInfo(port);
    return number;
}

}  // namespace

class LogDatabase::Thread : Waiting {
public:
    explicit Thread(const LogDatabaseSettings& settings)
        : queue_("$dbqueue.qsp-" + std::to_string(settings.application->DBID)),
          writer_(queue_, filter_, settings.application->DBID, tell) {
        take(settings);
        std::promise<Loop*> started;
        thread_ = std::thread([this, &started] {
            pthread_setname_np(pthread_self(), "TarnwickThread");
            Loop loop;
            started.set_value(&loop);
            run();
        });
        loop_ = started.get_future().get();
    }
    ~Thread() override {
        loop_->post([this] {
            is_ending_ = true;
            end_ = std::min(Clock::now() + last_answers_time, end_deadline());
        });
        thread_.join();
    }

    void follow(const LogDatabaseSettings& now) {
        loop_->post([this, now] { take(now); });
    }
    void store(std::string_view packed_record) {
        if (queue_.add(packed_record)) loop_->wake();
    }
    void flush() {
        if (queue_.publish()) loop_->wake();
    }

private:
    void run();
    void take(const LogDatabaseSettings& now);
    void serve_workers(const LogDatabaseSettings& settings);
    void serve(const LogDatabaseSettings& settings, const LogDatabaseSettings::Server& server);
    void pause(milliseconds time);
    void tell_failure(const char* name, const char* host, int port, const std::string& reason);

    void poll(int milliseconds) override;
    bool must_end() override { return is_ending_ || has_changed_; }
    bool is_too_late() override { return must_end() && Clock::now() >= end_; }

    LogQueue queue_;
    CGQVFilterManager filter_;
    LogWriter writer_;
    Loop* loop_ = nullptr;

    LogDatabaseSettings settings_;
    LogDatabaseOptions options_{};
    std::string connection_settings_;  // what a connection depends on, as text
    bool has_changed_ = false;         // that; or storage was switched off
    bool is_ending_ = false;
    Clock::time_point end_;  // of the time for answers, in both cases
    Clock::time_point next_limit_;
    bool has_workers_ = false;
    std::string last_failure_;  // told already

    std::thread thread_;
};

// ---- settings -------------------------------------------------------------------------------------------

void LogDatabase::Thread::take(const LogDatabaseSettings& now) {
    settings_ = now;
    options_ = read_log_database_options(*now.application);
    filter_.ApplicationOptionsChanged(now.application->options);

    std::string all = text_of(TKVListGetListValueU(now.application->options, "TarnwickThread"));
    for (const int option : {options_.db_storage, options_.dbthread, options_.db_binding, options_.id_range,
                             options_.id_range_growth, static_cast<int>(options_.log_queue_response)})
        all += ' ' + std::to_string(option);
    if (now.access_point) all += text_of(now.access_point->userProperties);
    for (const auto& server : now.servers)
        all += ' ' + std::to_string(server.application->DBID) + ' ' + text(server.host->name) + ' ' +
               text(server.application->serverInfo->port);
    if (all == connection_settings_) return;
    connection_settings_ = all;
    has_changed_ = true;
    end_ = Clock::now() + last_answers_time;
    last_failure_.clear();
}

void LogDatabase::Thread::poll(int milliseconds) {
    Loop::current()->poll(std::min(milliseconds, longest_poll));
    queue_.tidy();
    if (Clock::now() < next_limit_) return;
    next_limit_ = Clock::now() + limit_period;
    queue_.limit(options_.log_queue_size, options_.log_queue_exp_time);
}

void LogDatabase::Thread::pause(milliseconds time) {
    const auto end = Clock::now() + time;
    while (!must_end() && Clock::now() < end) poll(longest_poll);
}

// ---- the life of the connection -------------------------------------------------------------------------

void LogDatabase::Thread::run() {
    DSetVerbose(0);
    while (!is_ending_) {
        has_changed_ = false;
        const LogDatabaseSettings settings = settings_;  // new ones may come at every wait
        if (!options_.db_storage) {
            while (!must_end()) {
                queue_.discard();  // the listener's thread may still add some
                poll(longest_poll);
            }
            continue;
        }
        serve_workers(settings);
        if (settings.servers.empty())
            tell_failure("", "", 0, "the application needs a connection to one, an application of type 8");
        for (const auto& server : settings.servers)
            if (!must_end()) serve(settings, server);
        pause(reconnect_time);
    }
    queue_.save();
    DStopTarnwickThread(1);
}

// Makes this the thread that serves the database workers, unless an outside server does that.
void LogDatabase::Thread::serve_workers(const LogDatabaseSettings& settings) {
    if (!options_.dbthread) {
        if (std::exchange(has_workers_, false)) DStopTarnwickThread(1);
        return;
    }
    const TKVList* own = settings.application->options;
    const KVListOwner options(own ? TKVListDup(own) : TKVListCreate());
    TKVList* section = TKVListGetListValueU(options.get(), "TarnwickThread");
    if (!section) {
        section = TKVListCreate();
        TKVListInsertList(options.get(), "TarnwickThread", section);
    }
    for (const auto& [name, value] :
         {std::pair{"hangup_id", "dbthread"}, {"hangup_enabled", "true"}, {"hangup_thread_class", "1"}})
        if (!TKVListGetPairIC(section, name)) TKVListAddString(section, name, value);
    if (std::exchange(has_workers_, true))
        DUpdateThreadOptions(options.get());
    else
        DInitTarnwickThread(events().get_handler(), options.get());
    for (const auto& [name, option] : {std::pair{"debug", "x-dblib-debug"}, {"verbose", "x-dblib-sql"}})
        if (const char* value = CGCfgApplication::GetCfgKVListStr(own, "log", option))
            DSetThreadOption(nullptr, name, value);
}

// One attempt; when it succeeds, until the connection ends.
void LogDatabase::Thread::serve(const LogDatabaseSettings& settings,
                                const LogDatabaseSettings::Server& server) {
    const CfgApplication* access_point = settings.access_point.get();
    CfgConnInfo* link = connection_to(settings.application.get(), access_point->DBID);
    const char *name = text(server.application->name), *host = text(server.host->name);
    const int port = port_for(link, server.application.get());
    const TKVList* properties = access_point->userProperties;
    const char* engine_name = text(CGCfgApplication::GetCfgKVListStr(properties, "default", "dbengine"));
    const char* wide = text(CGCfgApplication::GetCfgKVListStr(properties, "dravel", "utf8-ucs2"));
    const auto engine = static_cast<DatabaseType>(DGetDBTypeByName(engine_name));
    if (!LogStatements::knows(engine))
        return tell_failure(name, host, port,
                            "its option 'dbengine' is '" + std::string(engine_name) +
                                "', not oracle, db2, postgre, mssql, sybase or informix");

    XKVListOwner parameters;
    if (!options_.dbthread) {
        parameters.reset(XKVListCreate());
        ConfPrepareClient(settings.application.get(), settings.host.get(), link, server.application.get(),
                          server.host.get(), 0, nullptr, parameters.get());
    }
    events().message(4500, "Tarnwick", name, host, port);
    AccessConnection connection(*this, options_.log_queue_response);
    if (!connection.open(settings.application.get(), access_point, parameters.get())) {
        if (!must_end()) tell_failure(name, host, port, connection.failure());
        return;
    }
    last_failure_.clear();
    events().message(4503, "Tarnwick", name, host, port);
    events().message(4501, name, connection.socket());
    if (!options_.dbthread) {
        events().message(11050, host, std::to_string(port).c_str());
        events().QueueLogMessage(11050, "Connection with DB Cluster established.");
    }
    writer_.serve(connection, {engine, strcasecmp(wide, "true") == 0, options_.db_binding != 0,
                               options_.id_range, options_.id_range_growth});
    if (must_end()) {
        events().message(4505, "Tarnwick", name);
        return;
    }
    events().message(4504, "Tarnwick", name, host, port);
    tell(11051, "Connection with DB Cluster lost.");
}

// The reason is told once, however often we try again.
void LogDatabase::Thread::tell_failure(const char* name, const char* host, int port,
                                       const std::string& reason) {
    if (std::exchange(last_failure_, reason) != reason)
        events().message(4502, "Tarnwick", name, host, port, reason.c_str());
    tell(11051, "Connection with DB Cluster lost.");
}

// ---- the way in -----------------------------------------------------------------------------------------

LogDatabase::LogDatabase() = default;
LogDatabase::~LogDatabase() = default;

void LogDatabase::follow(LogDatabaseSettings now) {
    const LogDatabaseOptions options = read_log_database_options(*now.application);
    if (!options.db_storage && !thread_) return;
    if (thread_)
        thread_->follow(now);
    else
        thread_ = std::make_unique<Thread>(now);
    is_on_ = options.db_storage;
}

void LogDatabase::store(std::string_view packed_record) {
    if (is_on_.load(std::memory_order_acquire)) thread_->store(packed_record);
}

void LogDatabase::flush() {
    if (is_on_.load(std::memory_order_acquire)) thread_->flush();
}

void LogDatabase::stop() {
    is_on_ = false;
    thread_.reset();
}

LogDatabase& log_database() {
    static auto* database = new LogDatabase;  // whoever ends the process without a stop shouldn't wait here
    return *database;
}
