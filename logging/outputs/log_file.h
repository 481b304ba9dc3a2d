// A log on disk: a series of segments, each a file named by the local time of its start,
// <path>.20240301_101530_123.log. When the disk is full it loses lines, never time, and tells how many in the
// first line that gets through again.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

#include "logging/log_lines.h"
#include "logging/outputs/line_output.h"

namespace quorvane {

// Heads every new segment of all logs, but of those with a text of their own in the options.
void set_common_segment_header(const char* text);

class LogFile final : public LineWriter {
public:
    LogFile(const std::string& path, const TLogOptions& options);
    ~LogFile() override;

    void begin() override;
    void write(const TLogMessage& record) override;  // at the latest when 64 KB wait
    void flush() override;
    void configure(const TLogOptions& options) override;

private:
    bool segment_is_full(const TLogMessage& next, size_t next_size) const;
    bool open_segment();
    void close_segment();
    void expire_segments(const std::string& present) const;  // does nothing while there is none
    void see_what_became_of_segment();

    size_t append(std::string_view lines);  // how much of them got there: whole lines, the rest is cut off
    bool tell_losses(const TLogMessage& next);

    const std::string path_;
    TLogOptions options_;
    std::string waiting_;  // lines that are not written yet
    LogDay day_;           // of the last line

    int segment_ = -1;  // the open file
    std::string segment_path_;
    uint64_t size_ = 0;       // its bytes
    size_t header_size_ = 0;  // those of its header
    time_t opened_ = 0;       // seconds since 1970

    unsigned long lost_ = 0;  // lines, since the disk refused
    int error_ = 0;           // why it did
    std::chrono::steady_clock::time_point next_try_;
};

}  // namespace quorvane
