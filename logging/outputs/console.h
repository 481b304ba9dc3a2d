// A log on a terminal, or wherever a standard stream leads.
#pragma once

#include <cstdio>

#include "logging/log_lines.h"
#include "logging/outputs/line_output.h"

namespace quorvane {

class Console final : public LineWriter {
public:
    Console(FILE* stream, const TLogOptions& options) : stream_(stream), options_(options) {}
    ~Console() override { flush(); }

    void write(const TLogMessage& record) override;
    void flush() override;
    void configure(const TLogOptions& options) override { options_ = options; }

private:
    FILE* stream_;
    TLogOptions options_;
    LogDay day_;
    std::string waiting_;
    size_t records_ = 0;  // that wait
    size_t lost_ = 0;     // since the disk is full to which the stream was led
};

}  // namespace quorvane
