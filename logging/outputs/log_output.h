// Where a log's records go. Each output has a thread and a memory of its own: a terminal that nobody reads, a
// slow disk or a silent hub holds up neither those who log nor another output.
//
// One that follows another of the same name begins when that has ended: lines keep their order, and records
// for the hub the files in which they wait.
#pragma once

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <string_view>

#include "logging/log_options.h"

namespace quorvane {

class TLogOutput {
public:
    virtual ~TLogOutput() = default;  // waits until it has ended

    // Any thread; never waits. `packed` is the same record.
    virtual void write(const TLogMessage& record, std::string_view packed) = 0;

    // The thread that made it. A network log follows the hubs, too.
    virtual void configure(const TLogOptions& options, const TLogCluster* hubs) = 0;
    virtual void end() = 0;                                                   // what waits is still written
    bool has_ended(std::chrono::steady_clock::time_point until = {}) const {  // waits so long for it
        return ended_.wait_until(until) == std::future_status::ready;
    }

    // By its name in the options. A network log needs the hubs. `former` had the same name, and may be null.
    static std::shared_ptr<TLogOutput> make(const std::string& name, const std::string& application,
                                            const TLogCluster* hubs, const TLogOptions& options,
                                            const TLogOutput* former);

protected:
    std::promise<void> end_;
    const std::shared_future<void> ended_ = end_.get_future();
};

}  // namespace quorvane
