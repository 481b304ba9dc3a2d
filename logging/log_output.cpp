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
        std::string text;
        {
            std::lock_guard guard(lock_);
            append_log_lines(text, record, options_);
        }
        std::fwrite(text.data(), 1, text.size(), stream_);
        std::fflush(stream_);
    }
    void configure(const TLogOptions& options) override {
        std::lock_guard guard(lock_);
        options_ = options;
    }

private:
    FILE* stream_;
    std::mutex lock_;
    TLogOptions options_;
};

}  // namespace

std::shared_ptr<TLogOutput> TLogOutput::make(const std::string& name, const std::string& application,
                                             const TLogCluster* hubs, const TLogOptions& options) {
    if (name == "stdout") return std::make_shared<Console>(stdout, options);
    if (name == "stderr") return std::make_shared<Console>(stderr, options);
    if (name == "network") return std::make_shared<NetworkOutput>(application, hubs, options);
    return std::make_shared<LogFile>(name, options);
}
