// Where a log's records go.
#pragma once

#include <memory>
#include <string>

#include "logging/log_options.h"

// Any thread may call these.
class TLogOutput {
public:
    virtual ~TLogOutput() = default;  // what still waits is written
    virtual void write(const TLogMessage& record) = 0;
    virtual void flush() {}
    virtual void configure(const TLogOptions&) {}

    // By its name in the options. A network log needs the hubs.
    static std::shared_ptr<TLogOutput> make(const std::string& name, const std::string& application,
                                            const TLogCluster* hubs, const TLogOptions& options);
};
