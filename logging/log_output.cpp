/*
 * Writes records to the standard streams and picks the output that belongs to a name. make()
 * compares names exactly, relying on the spelling that read_log_options gives them, and takes any
 * other name for a file. A console formats, writes and flushes each record under its lock, so
 * records of several threads don't mix.
 */
#include "logging/log_output.h"

#include <cstdio>

#include "logging/log_file.h"
#include "logging/log_lines.h"
#include "logging/network_output.h"

namespace {

class Console : public TLogOutput {
public:
    Console(FILE* stream, const TLogOptions& options) : stream_(stream), options_(options) {}

    void write(const TLogMessage& record) override {
        std::lock_guard guard(lock_);
        std::string text;  // after a loss perhaps behind half a line
        if (lost_ > 0) text = "\n" + std::to_string(lost_) + " lines were lost here\n";
        append_log_lines(text, record, options_, day_.is_over(record, options_.utc));
        const bool written =
            std::fwrite(text.data(), 1, text.size(), stream_) == text.size() && std::fflush(stream_) == 0;
        // After three failed writes the next text begins with a 3. Notice and record go out
        // together, so the count is cleared only when both are written.
        lost_ = written ? 0 : lost_ + 1;
    }
    void configure(const TLogOptions& options) override {
        std::lock_guard guard(lock_);
        options_ = options;
    }

private:
    // Belongs to the process and isn't closed here.
    FILE* stream_;
    std::mutex lock_;
    TLogOptions options_;
    LogDay day_;
    unsigned long lost_ = 0;  // lines, since the disk is full to which the stream was led
};

}  // namespace

std::shared_ptr<TLogOutput> TLogOutput::make(const std::string& name, const std::string& application,
                                             const TLogCluster* hubs, const TLogOptions& options) {
    if (name == "stdout") return std::make_shared<Console>(stdout, options);
    if (name == "stderr") return std::make_shared<Console>(stderr, options);
    if (name == "network") return std::make_shared<NetworkOutput>(application, hubs, options);
    return std::make_shared<LogFile>(name, options);
}
