/*
 * Makes the output that a name in the options calls for: the network, a standard stream, or else a
 * file with the name as its path. All but the network share LineOutput and differ in the writer
 * that it gets.
 */
#include "logging/outputs/log_output.h"

#include <cstdio>

#include "logging/outputs/console.h"
#include "logging/outputs/line_output.h"
#include "logging/outputs/log_file.h"
#include "logging/outputs/network_output.h"

using namespace quorvane;

std::shared_ptr<TLogOutput> TLogOutput::make(const std::string& name, const std::string& application,
                                             const TLogCluster* hubs, const TLogOptions& options,
                                             const TLogOutput* former) {
    // Without a former output the future is invalid, and the new one needn't wait to begin.
    const std::shared_future<void> begin = former ? former->ended_ : std::shared_future<void>();
    if (name == "network")
        return std::make_shared<NetworkOutput>(application, hubs, options, NetworkOutput::usual_retry_time,
                                               begin);
    std::unique_ptr<LineWriter> writer;
    if (name == "stdout")
        writer = std::make_unique<Console>(stdout, options);
    else if (name == "stderr")
        writer = std::make_unique<Console>(stderr, options);
    else
        writer = std::make_unique<LogFile>(name, options);
    return std::make_shared<LineOutput>(std::move(writer), options, begin);
}
