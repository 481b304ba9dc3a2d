#include "connection/options.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundation/lists/kvlist.h"

using std::string;
using testing::HasSubstr;

namespace {

// Settings belong to the process, so each case gets one of its own. Returns what it printed.
string in_new_process(const std::function<void()>& work) {
    int ends[2];
    if (pipe(ends) != 0) return "no pipe";
    const pid_t child = fork();
    if (child == 0) {
        dup2(ends[1], STDERR_FILENO);  // where the libraries print
        work();
        _exit(0);
    }
    close(ends[1]);
    string printed;
    char buffer[4096];
    for (ssize_t count; (count = read(ends[0], buffer, sizeof buffer)) > 0;)
        printed.append(buffer, size_t(count));
    close(ends[0]);
    int status;
    waitpid(child, &status, 0);
    return status == 0 ? printed : printed + "\nended badly";
}

void start_with(std::vector<string> words) {
    std::vector<char*> argv = {nullptr};
    for (string& word : words) argv.push_back(word.data());
    conn_set_environment(static_cast<int>(argv.size()), argv.data());
}

void configure(const char* options) {
    const std::unique_ptr<TKVList, int (*)(TKVList*)> list(TKVListFromString(options), TKVListFree);
    conn_configure("application", list.get(), nullptr, nullptr);
}

}  // namespace

TEST(Options, HaveTheirRangesOnTheCommandLine) {
    const struct {
        std::vector<string> words;
        std::vector<string> printed;
    } cases[] = {
        {{},
         {"conn-debug-open: 0", "conn-trace-flags: 1000", "send-timeout: 60", "rebind-delay: -1",
          "pending-writes: 16", "enable-ipv6: 0", "warning_timers_processing_timeout_msec: 300"}},
        {{"-conn-send-timeout", "1800"}, {"set to the value '1800'", "\tsend-timeout: 1800"}},
        {{"-conn-send-timeout", "59"}, {"value '59' is out of range <60-1800>", "\tsend-timeout: 60"}},
        {{"-conn-send-timeout"}, {"\tsend-timeout: 60"}},
        {{"-conn-rebind-delay", "0"}, {"\trebind-delay: 0"}},
        {{"-conn-debug-open", "t"}, {"conn-debug-open: 2", "conn-trace-flags: 2001000"}},
        {{"-conn-debug-all", "1"}, {"conn-debug-api: 1", "conn-trace-flags: 8e807000"}},
        {{"-conn-tf-all", "1"}, {"conn-trace-flags: 7000"}},
        {{"-conn-reuse", "7"}, {"common: option conn-reuse set to the value '1'"}},
        {{"-conn-max-files", "0"}, {"value '0' is not positive"}},
        {{"-conn-timers-warning-processing-timeout", "0"}, {"new value '0' is negative", "_msec: 300"}},
        {{"-conn-timers-break-processing-loop", "5"}, {"break_timers_processing_loop: 1"}},
    };
    for (const auto& c : cases) {
        const string printed = in_new_process([&] {
            start_with(c.words);
            conn_print_options("now");
        });
        for (const string& line : c.printed) EXPECT_THAT(printed, HasSubstr(line));
    }
}

TEST(Options, ComeFromTheEnvironmentWhenTheCommandLineIsSilent) {
    const string printed = in_new_process([] {
        setenv("VTRX_PENDING_WRITES", "20", 1);
        setenv("VTRX_CONN_SEND_TIMEOUT", "100", 1);
        start_with({"-conn-send-timeout", "200"});
        conn_print_options("now");
    });
    EXPECT_THAT(printed, HasSubstr("\tpending-writes: 20"));
    EXPECT_THAT(printed, HasSubstr("\tsend-timeout: 200"));
}

TEST(Options, OfTheApplicationGiveBackWhatTheyNoLongerName) {
    const string printed = in_new_process([] {
        start_with({"-conn-rebind-delay", "0", "-conn-debug-write", "1"});
        conn_request_throttle_limit = 500;  // as the environment may have it
        configure(R"(("COMMON"=("rebind_delay"="30","send-timeout"="70","enable-ipv6"="1"),)"
                  R"("log"=("x-conn-debug-all"="1")))");
        fprintf(stderr, "throttle %d, rebind %d, ipv6 %d\n", conn_request_throttle_limit.load(),
                ConnGetRebindDelay(), conn_is_ipv6_enable());
        configure(R"(("common"=("enable-ipv6"="0")))");
        conn_print_options("then");
        configure(R"(("log"=("x-conn-debug-write"="0","x-conn-debug-all"="0")))");
        conn_print_options("at last");
    });
    EXPECT_THAT(printed, HasSubstr("conn-trace-flags: 8e807000"));
    EXPECT_THAT(printed, HasSubstr("throttle 100, rebind 0, ipv6 1"));
    const size_t last = printed.find("configured at last");
    const string then = printed.substr(printed.find("configured then"), last);
    for (const char* line :
         {"conn-debug-write: 1", "conn-debug-api: 0", "conn-trace-flags: 4001000", "enable-ipv6: 1"})
        EXPECT_THAT(then, HasSubstr(line));
    for (const char* line : {"conn-debug-write: 0", "conn-trace-flags: 1000", "send-timeout: 70"})
        EXPECT_THAT(printed.substr(last), HasSubstr(line));
}

TEST(Options, RaiseTheLimitOfOpenFilesOnce) {
    const string printed = in_new_process([] {
        const rlimit limit = {1024, 4096};
        setrlimit(RLIMIT_NOFILE, &limit);
        conn_adjust_rlimit();
        conn_adjust_rlimit();
    });
    if (printed.empty()) GTEST_SKIP() << "a test before this one has started the library";
    EXPECT_EQ(printed, "(conn_adjust_rlimit) max=4096, current=1024 -> 4096(max) ok\n");
}

TEST(Options, LimitTheDescriptorsThatAreServed) {
    EXPECT_EQ(ConnVerifyFileDescriptor(32767), 0);
    EXPECT_EQ(ConnVerifyFileDescriptor(32768), 1024);
    EXPECT_EQ(ConnVerifyFileDescriptor(-1), 1024);
}
