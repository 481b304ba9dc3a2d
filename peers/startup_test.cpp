/*
 * Runs g_startup with callbacks that leave traces, and compares these with what each command line
 * should cause. g_run_app returns 100 plus the parse result, so one number tells both that it ran
 * and what it saw, while 0 means the version branch. The tests go through start(), which resets
 * the version counter and puts a program name in front.
 */
#include "peers/startup.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <vector>

#include "peers/testing.h"

namespace {
int versions_printed;
}

int g_run_app(int, char**, _TGStartupInfo* info) {
    return 100 + info->ParseResult;
}
void g_print_version() {
    versions_printed++;
}
void g_shutdown_app() {}

extern "C" int logprintfL(const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int written = std::vprintf(format, args);
    va_end(args);
    return written;
}
extern "C" int logMessageL(int id, ...) {
    // Each event leaves its id, but only 4502 has its arguments read: three strings, a number,
    // then the reason. va_arg must step over the first four by their types to reach it.
    logged_events.push_back(id);
    if (id != 4502) return 0;
    va_list args;
    va_start(args, id);
    for (int i = 0; i < 3; i++) va_arg(args, const char*);
    va_arg(args, int);
    logged_reason = va_arg(args, const char*);
    va_end(args);
    return 0;
}

namespace {

// The array behind argv ends with this call, so a test may read argc from g_startup_info() later,
// but must not follow argv.
int start(std::vector<const char*> words) {
    words.insert(words.begin(), "program");
    versions_printed = 0;
    return g_startup(0, 0, static_cast<int>(words.size()), const_cast<char**>(words.data()));
}

TEST(Startup, TheCommandLineDecidesWhatRuns) {
    struct {
        std::vector<const char*> words;
        int result;  // of g_run_app, which tells the parse result; 0: the version was printed
    } const cases[] = {
        {{"-host", "h", "-port", "7", "-app", "a"}, 100 + CMDLPR_START},
        {{"-APP", "a", "-log-verbose", "all", "-quiet", "-Port", "7", "-host", "h"}, 100 + CMDLPR_START},
        {{"-host", "h", "-port", "7"}, 100 + CMDLPR_ERROR},
        {{"-host", "-port", "7", "-app", "a"}, 100 + CMDLPR_ERROR},
        {{}, 100 + CMDLPR_ERROR},
        {{"-host", "h", "-port", "7", "-app", "a", "-help"}, 100 + CMDLPR_ERROR},
        {{"-service", "-version"}, 100 + CMDLPR_NTSERIVICE},
        {{"-V"}, 0},
        {{"-sstop"}, 0},
    };
    for (auto& c : cases) {
        EXPECT_EQ(start(c.words), c.result) << testing::PrintToString(c.words);
        EXPECT_EQ(versions_printed, c.result == 0);
    }
}

TEST(Startup, KeepsWhatItParsed) {
    start({"-app", "hub one", "-host", "config", "-lmspath", "/texts", "-port", "2020"});
    const _TGStartupInfo& info = g_startup_info();
    EXPECT_STREQ(info.szKestrinHost, "config");
    EXPECT_EQ(info.iKestrinPort, 2020);
    EXPECT_STREQ(info.szKestrinAppName, "hub one");
    EXPECT_STREQ(info.szLmsPath, "/texts");
    // Eight words and the program's name.
    EXPECT_EQ(info.argc, 9);
}

TEST(Startup, NothingTakesThePlaceOfAMissingStandardStream) {
    // With 0 to 2 closed, open() would return 0 unless g_startup had filled them; then it returns
    // 3 or more.
    const auto next_file = [] {
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) close(stream);
        start({});
        return open("/", O_RDONLY);
    };
    // Runs in a child process, so the test program keeps its own streams.
    EXPECT_EXIT(_exit(next_file() > STDERR_FILENO ? 0 : 1), testing::ExitedWithCode(0), "");
}

}  // namespace
