// Keeps log records until the central database has them. A thread of its own: whoever hands over a record or
// new settings waits for no database and no disk.
//
//     LogDatabase& database = log_database();
//     database.follow(settings);       // stores if the application's options say so
//     database.store(packed_record);   // as it came from a client; any number of them
//     database.flush();                // hands them over
//     database.stop();
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "configuration/cfglib.h"
#include "server/messages_options.h"

// What the database's thread needs to know of the configuration.
struct LogDatabaseSettings {
    using Application = std::shared_ptr<const CfgApplication>;
    using Host = std::shared_ptr<const CfgHost>;
    struct Server {
        Application application;
        Host host;
    };

    Application application;      // our own, with its options
    Host host;                    // nothing when it is assigned to none
    Application access_point;     // the way to the database; nothing while we have no connection to one
    std::vector<Server> servers;  // behind it: the primary, then its backups
    bool is_known = true;         // false: there may be more, which Kestrin hasn't told
};

class LogDatabase {
public:
    LogDatabase();
    ~LogDatabase();

    void follow(LogDatabaseSettings now);        // main thread: at the start and after every change
    void store(std::string_view packed_record);  // listener thread: a copy into bounded memory
    void flush();                                // listener thread: the database may have them
    // Listener thread: they come faster than they can be stored, and soon the oldest in memory would be lost.
    // Not when files can't be written: then it doesn't help to wait.
    bool is_behind();
    void stop();  // main thread, on every way out: waits a second for answers; what is left goes to files

private:
    class Thread;
    std::string traced_options_;       // as the log has them
    std::unique_ptr<Thread> thread_;   // from the first time that storage is on, or old records are to go
    std::atomic<bool> is_on_ = false;  // and the thread is there
    bool are_files_told_ = false;      // those that wait for a decision
};

LogDatabase& log_database();

// Options of section "log" that stand for one of section "TarnwickThread".
constexpr struct {
    quorvane::Option option;
    const char* stands_for;
} database_log_options[] = {{{"x-dblib-debug", quorvane::a_number, "0"}, "debug"},
                            {{"x-dblib-sql", quorvane::a_number, "0"}, "verbose"}};
