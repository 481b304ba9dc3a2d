// An output that writes lines for people, from a thread of its own.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <thread>

#include "logging/outputs/log_output.h"
#include "logging/outputs/waiting_records.h"

namespace quorvane {

// Where the lines end up. One thread uses it, and may have to wait.
class LineWriter {
public:
    virtual ~LineWriter() = default;  // flushes
    virtual void begin() {}           // comes first
    virtual void write(const TLogMessage& record) = 0;
    virtual void flush() = 0;
    virtual void configure(const TLogOptions& options) = 0;
};

class LineOutput final : public TLogOutput {
public:
    // What comes before `begin`, if that is valid, waits in memory.
    LineOutput(std::unique_ptr<LineWriter> writer, const TLogOptions& options,
               std::shared_future<void> begin = {});
    ~LineOutput() override;

    void write(const TLogMessage& record, std::string_view packed) override;
    void configure(const TLogOptions& options, const TLogCluster* hubs) override;
    void end() override;

private:
    void run(const std::shared_future<void>& begin);
    bool write_waiting();  // false: there was no record that must not stay in a buffer
    void wake();

    WaitingRecords waiting_;
    std::mutex lock_;  // of what follows
    std::condition_variable woken_;
    bool is_woken_ = false;
    bool is_ending_ = false;
    std::optional<TLogOptions> next_options_;

    std::unique_ptr<LineWriter> writer_;  // the thread's
    bool buffering_;                      // the thread's
    std::thread thread_;
};

}  // namespace quorvane
