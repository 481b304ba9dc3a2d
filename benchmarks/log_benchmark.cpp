// What an event costs whoever logs it: below the level asked for, and as a line in a file.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "logging/log_server.h"
#include "peers/silent_program.h"

namespace {

constexpr int message_received = 23000;  // a debug event
// The format takes an unsigned long and two ints, so the benchmarks pass 1ul, 2, 3 with this id.
constexpr char events[] =
    "\nLMS|benchmark|1\n23000|1|VTRX_23000|Message %lu, type %d, received from client %d\n";

// A log that writes records from the level `verbose` upwards to a file.
class FileLog : public CGLogServer {
public:
    // Puts the log options into a temporary application object, which is needed only until
    // configure() has run.
    explicit FileLog(const char* verbose) {
        std::filesystem::create_directory(folder);
        auto* application = static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0));
        // A new object already has an empty option list; it is freed here because the next
        // assignment overwrites the pointer.
        TKVListFree(application->options);
        application->options =
            TKVListFromString(("(\"log\"=(\"debug\"=\"" + folder +
                               "/log\",\"buffering\"=\"on\",\"verbose\"=\"" + verbose + "\"))")
                                  .c_str());
        open(application, nullptr, nullptr, nullptr, nullptr, events);
        configure(application, nullptr);
        ConfFreeObject(CFGApplication, application, 0);
    }
    ~FileLog() override {
        // The log is disconnected before its folder is deleted.
        disconnect();
        std::filesystem::remove_all(folder);
    }

private:
    const std::string folder = "/tmp/log_benchmark";
};

void event_below_the_level(benchmark::State& state) {
    // The log is set up outside the loop, so neither opening nor removing the folder is timed.
    FileLog log("standard");
    for (auto _ : state) log.message(message_received, 1ul, 2, 3);
}
BENCHMARK(event_below_the_level);

void event_below_the_level_by_handle(benchmark::State& state) {
    FileLog log("standard");
    for (auto _ : state) logMessage(log.get_handler(), message_received, 1ul, 2, 3);
}
BENCHMARK(event_below_the_level_by_handle);

void print_below_the_level(benchmark::State& state) {
    FileLog log("standard");
    for (auto _ : state) log.printf("%d\n", 1);
}
BENCHMARK(print_below_the_level);

void buffered_event(benchmark::State& state) {
    FileLog log("debug");
    // The same call as in event_below_the_level; only the level differs, so the gap between the
    // two is the cost of writing.
    for (auto _ : state) log.message(message_received, 1ul, 2, 3);
}
BENCHMARK(buffered_event);

void buffered_print(benchmark::State& state) {
    FileLog log("debug");
    // Gives the format at the call, with the wording that buffered_event takes from `events`.
    for (auto _ : state) log.printf("Message %lu, type %d, received from client %d\n", 1ul, 2, 3);
}
BENCHMARK(buffered_print);

void unbuffered_event(benchmark::State& state) {
    FileLog log("debug");
    // Same options as in buffered_event, but an id that `events` does not list, and no arguments.
    for (auto _ : state) log.message(5060);
}
BENCHMARK(unbuffered_event);

}  // namespace
