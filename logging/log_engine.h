// The log behind a handle: what it is told becomes records, and the records go to its outputs. Any thread may
// log; one at a time configures and closes it.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "configuration/cfglib.h"
#include "foundation/text/uuid.h"
#include "foundation/threads/threads.h"
#include "foundation/threads/told_once.h"
#include "logging/catalogue.h"
#include "logging/outputs/log_output.h"
#include "logging/outputs/waiting_records.h"

extern const _G_UUID IID_TLogServer;

class TLogServer final : public IGUnknown {
public:
    // The catalogue files lie in the folder that -lmspath names, else in the working directory.
    TLogServer(const CfgApplication& application, const TLogCluster* hubs, const char* message_file,
               const char* common_version, const char* application_version, const char* events);

    GS_RESULT QueryInterface(const _G_UUID& riid, void** ppvObject) override;
    GS_REFCOUNT AddRef() override { return ++references_; }
    GS_REFCOUNT Release() override;

    // Until the first of these the log keeps copies of all records, for the outputs that it brings.
    void configure(const CfgApplication* application, const TLogCluster* hubs);
    void reconfigure(const CfgDeltaApplication& delta);
    void set_segment_header(const char* text);
    void close();  // from now on nothing is logged; waits until all is written, but not past end_deadline()
    bool is_open() const { return open_; }
    bool is_wanted(int priority) const { return priority >= lowest_level_.load(std::memory_order_relaxed); }

    // Both are false when the log has been closed meanwhile; then the arguments are as they were.
    bool message(int id, const void* data, int length, int data_format, va_list args);
    bool print(const char* format, va_list args);  // becomes a debug record with each line feed

private:
    struct Destination {
        std::string name;
        int lowest_level;
        std::shared_ptr<quorvane::TLogOutput> output;
    };
    // What a record needs on its way, replaced as a whole: no lock is held while records are written.
    struct Route {
        std::string application, host;
        int application_type = 0, application_dbid = 0;
        int verbose = quorvane::log_nothing;
        bool before_configuration = false;
        std::vector<Destination> destinations;

        int lowest_level() const;
        void write(const TLogMessage& record, std::string_view packed) const;
    };

    ~TLogServer() = default;

    void take_application(const CfgApplication* application, const TLogCluster* hubs);
    void read_options(bool before_configuration);
    void tell(int id, ...);
    std::shared_ptr<quorvane::TLogOutput> present_output(const std::string& name) const;
    const quorvane::TLogOutput* ending_output(const std::string& name) const;
    void take_route(std::shared_ptr<const Route> next);
    void forget_ended_outputs(std::chrono::steady_clock::time_point until);
    std::shared_ptr<const Route> route() const;  // none once the log is closed

    static void begin(TLogMessage& record, const Route& route, int id, int priority);
    void log(const TLogMessage& record, const Route& route);
    void log_debug_line(std::string_view text, const Route& route);
    void deliver_early_records(const Route& route);

    std::atomic<int> references_ = 0;
    std::atomic<bool> open_ = true;
    std::atomic<int> lowest_level_ = LOG_MSG_DEBUG;  // that any output takes

    struct FreeApplication {
        void operator()(CfgApplication* application) const { ConfFreeObject(CFGApplication, application, 0); }
    };
    std::unique_ptr<CfgApplication, FreeApplication> application_;
    KVListOwner hubs_;
    quorvane::TLogOptions options_;
    quorvane::ToldOnce told_;  // what is wrong with them
    quorvane::LogCatalogue catalogue_;
    quorvane::WaitingRecords early_records_;
    std::vector<Destination> ending_;  // outputs that still write what they had, in the order of their ends

    mutable std::mutex route_lock_;
    std::shared_ptr<const Route> route_;

    std::mutex unfinished_lock_;
    std::map<std::thread::id, std::string> unfinished_;  // debug text that has no line feed yet
};
