/*
 * Runs whole logs and compares what reaches files, standard output and standard error. The usual
 * course is open(), configure() with the outputs, some events, then disconnect(), and only after
 * that are the files read, since records are written a moment after they are logged. Events logged
 * before open() or after disconnect() take the other path, straight to standard output. The later
 * tests let threads log, stall or stop while the log is opened, configured or closed, and mostly
 * count lines to see that none is lost or doubled.
 */
#include "logging/log_server.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <stdio_ext.h>
#include <unistd.h>

#include <atomic>
#include <sstream>
#include <thread>

#include "connection/options.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/threads.h"
#include "logging/log_engine.h"
#include "logging/testing.h"
#include "peers/startup.h"

using namespace quorvane;

int g_run_app(int, char**, _TGStartupInfo*) {
    return 0;
}
void g_print_version() {}
void g_shutdown_app() {}

// What the libraries print goes to the program's log if there is one and is dropped otherwise. The
// arguments are passed on as a list, hence printfV() and not printf().
extern "C" int logprintfL(const char* format, ...) {
    va_list args;
    va_start(args, format);
    if (program_log) program_log->printfV(format, args);
    va_end(args);
    return 0;
}
extern "C" int logMessageL(int id, ...) {
    va_list args;
    va_start(args, id);
    if (program_log) program_log->messageV(id, args);
    va_end(args);
    return 0;
}

// The end of a log leaves a thread alone that stands still.
extern "C" const char* __tsan_default_options() {
    return "report_thread_leaks=0";
}

namespace {

// The application "hub/1" with options in section "log".
struct Application {
    CfgApplication* object = static_cast<CfgApplication*>(ConfAllocObject(CFGApplication, 0));

    // A temporary Application lives until the end of the statement that makes it. A log that is
    // configured from one must therefore have taken what it needs when configure() returns.
    explicit Application(std::initializer_list<std::pair<const char*, std::string>> options = {}) {
        object->name = strdup("hub/1");
        object->type = static_cast<CfgAppType>(42);
        object->DBID = 112;
        // Freed first, as the assignment that follows drops the pointer to it.
        TKVListFree(object->options);
        object->options = TKVListCreate();
        TKVList* log = TKVListCreate();
        for (const auto& [name, value] : options) TKVListAddString(log, name, value.c_str());
        TKVListInsertList(object->options, "log", log);
    }
    ~Application() { ConfFreeObject(CFGApplication, object, 0); }
};

// The texts of a log's lines, without their times.
std::string texts(const std::string& log) {
    // A line that begins with a tab belongs to the record above and stays whole. From any other
    // the first 13 characters are cut, so it must have at least that many. What follows the last
    // line end is left out.
    std::string all;
    for (size_t start = 0, end; (end = log.find('\n', start)) != log.npos; start = end + 1)
        all += log.substr(log[start] == '\t' ? start : start + 13,
                          end + 1 - (log[start] == '\t' ? start : start + 13));
    return all;
}

// Opens without a hub. The events come from program_events, so the message file need not exist.
// Gives 0 or log_bad_argument.
int open(CGLogServer& log, const Application& application) {
    return static_cast<int>(
        log.open(application.object, nullptr, "CFGQuorvane.lms", "7.0.000", "7.0.000", program_events));
}

TEST(LogServer, BeforeItsConfigurationRecordsGoToTheConsoleAndWait) {
    const TestFolder folder;
    CGLogServer log;
    testing::internal::CaptureStdout();
    // No log is open yet, so both go straight to standard output. The text of 4003 is built in,
    // while of 20100 only the number is known there.
    log.message(4003, "early");
    log.message(20100, 5);  // of the program
    ASSERT_EQ(open(log, Application()), 0);
    log.message(4003, "hub");
    // Two calls make one line, as the first has no line end. The empty line between the prints is
    // dropped.
    log.printf("a trace of %d", 2);
    log.printf(" prints\n\nand another\n");
    const Application application(
        {{"standard", folder.path + "a"}, {"verbose", "debug"}, {"debug", folder.path + "b"}});
    EXPECT_EQ(log.configure(application.object, nullptr), 0);
    log.message(5060);
    // No line end ever comes, so disconnect() has to write this out as a line of its own.
    log.printf("unfinished");
    log.disconnect();
    EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with(
        "Event 4003: early main process started\nEvent 20100\n"));

    ASSERT_EQ(folder.files().size(), 2u);
    const auto content = [&](int i) {
        return texts(read_whole_file(folder.path + folder.files()[i]).value());
    };
    EXPECT_EQ(content(0), "standard 04003 hub main process started\nstandard 05060 Application started\n");
    EXPECT_EQ(content(1),
              "standard 04003 hub main process started\n"
              "debug 00000 a trace of 2 prints\n"
              "debug 00000 and another\n"
              "standard 05060 Application started\n"
              "debug 00000 unfinished\n");
}

TEST(LogServer, CountsTheEarlyRecordsForWhichThereIsNoRoom) {
    const TestFolder folder;
    CGLogServer log;
    ASSERT_EQ(open(log, Application({{"alarm", "stderr"}})), 0);
    constexpr int records = 1000;
    // Nearly 10 MB in all, more than is kept for a log that waits for its configuration.
    for (int i = 0; i < records; i++) log.message(4003, std::string(9900, 'a').c_str());
    log.configure(Application({{"standard", folder.path + "a"}}).object, nullptr);
    log.disconnect();
    const std::string text = texts(folder.text());
    // One line is the report of the loss and no record. With 300 records kept, it must speak of
    // 700. It stands last, so the early records are kept and the later ones lost.
    const auto kept = std::count(text.begin(), text.end(), '\n') - 1;
    EXPECT_GT(kept, 0);
    EXPECT_TRUE(text.ends_with("\nstandard 00000 " + std::to_string(records - kept) +
                               " records were lost here: they came faster than they could leave\n"));
}

TEST(LogServer, FollowsChangesOfItsOptions) {
    const TestFolder folder;
    CGLogServer log;
    const Application application({{"standard", folder.path + "a"}});
    ASSERT_EQ(open(log, application), 0);
    log.configure(application.object, nullptr);
    log.message(5060);
    auto* delta = static_cast<CfgDeltaApplication*>(ConfAllocObject(CFGApplication, 1));
    // The changed options have the same shape as the whole ones, a section with its pairs. The
    // output that was there is named again, with a second beside it.
    delta->changedOptions =
        TKVListFromString(("(\"log\"=(\"standard\"=\"" + folder.path + "a," + folder.path + "b\"))").c_str());
    EXPECT_EQ(log.reconfigure(delta), 0);
    // The log must be done with the delta when reconfigure() returns, as it is freed before the
    // next event.
    ConfFreeObject(CFGApplication, delta, 1);
    log.message(5061);
    log.message(4520, 7);  // of level trace
    log.disconnect();
    // The texts of both files, one after the other: the first has both events, the second only the
    // one logged after the change. Event 4520 is in neither, as its level is below standard.
    EXPECT_EQ(texts(folder.text()),
              "standard 05060 Application started\nstandard 05061 Initialization completed\n"
              "standard 05061 Initialization completed\n");
    EXPECT_EQ(folder.files().size(), 2u) << "the file that stayed was not opened anew";
}

TEST(LogServer, AttachesDataButNoSecret) {
    const TestFolder folder;
    CGLogServer log;
    ASSERT_EQ(open(log, Application()), 0);
    log.configure(Application({{"standard", folder.path + "a"}}).object, nullptr);
    // 2 + 2 + 1 + 2 + 8 + 2 + 5 = 22 = 0x16 bytes with one attribute, whose name marks its value
    // as a password.
    const std::string block("\x00\x16\x00\x01\x00\x00\x08PASSWORD\x00\x05secre", 22);
    log.message_data(12003, static_cast<int>(block.size()), block.data(), LOG_DATA_FMT_ATTRIBUTES, 5);
    // Three bytes still fill a row of sixteen: the dump goes on with 00 and with blanks.
    log.message_data(12002, 3, "abc", LOG_DATA_FMT_HEX, 5, 3ul);
    log.message(77, 5);
    log.disconnect();
    EXPECT_EQ(texts(folder.text()),
              "standard 12003 Registration of client 5 cannot be answered\n\tPASSWORD = *******\n"
              "standard 12002 Message from client 5 cannot be read, 3 bytes\n"
              "\t00000000   61 62 63 00 00 00 00 00 00 00 00 00 00 00 00 00   abc             \n"
              "standard 00077 Event 77, which no message file knows\n");
}

TEST(LogServer, TakesTextsFromTheMessageFileInItsFolder) {
    const TestFolder folder;
    const auto before = std::filesystem::current_path();
    std::filesystem::copy(CATALOGUE_FOLDER "corpus/catalogue_fuzz/example", folder.path + "CFGQuorvane.lms");
    std::filesystem::current_path(folder.path);
    CGLogServer log;
    // Only the last part of the path counts, and the file is found in the working directory. That
    // is changed just for this call, so the file must be read before open() returns.
    log.open(Application().object, nullptr, "/elsewhere/CFGQuorvane.lms", "7.0.000", "7.0.000",
             program_events);
    std::filesystem::current_path(before);
    log.configure(Application({{"verbose", "trace"}, {"trace", folder.path + "a"}}).object, nullptr);
    log.message(90001, "A");
    log.message(24000, 1);
    log.disconnect();
    // The message file comes first in the folder, as a capital sorts before a small letter, and
    // the log is the second. Event 90001 is shown under another number, 4524, which its line in
    // the message file can name.
    EXPECT_EQ(texts(read_whole_file(folder.path + folder.files()[1]).value()),
              "trace 04524 Visitor 'A' left\nstandard 24000 Control agent asks for run mode 1\n");
}

TEST(LogServer, HeadsItsSegmentsWhereverItWrites) {
    const TestFolder folder;
    CGLogServer log;
    ASSERT_EQ(open(log, Application()), 0);
    log.configure(Application({{"standard", folder.path + "a"}}).object, nullptr);
    EXPECT_EQ(logSetSegmentHeader(log.get_handler(), "head"), 0);
    log.message(5060);
    log.configure(Application({{"standard", folder.path + "b"}}).object, nullptr);
    log.message(5060);
    log.disconnect();
    const std::string text = folder.text();
    // The header is set once but must stand at least twice in the two files together, so the first
    // and the last place where it is found differ.
    EXPECT_NE(text.find("head"), text.rfind("head")) << text;
}

TEST(LogServer, KnowsItsHandles) {
    CGLogServer log;
    EXPECT_EQ(log.do_disconnect(), 0) << "it was never opened";
    testing::internal::CaptureStdout();
    ASSERT_EQ(open(log, Application()), 0);
    const TLogServerHandle handle = log.get_handler();
    EXPECT_EQ(logMessage(handle, 5060), 0);
    EXPECT_EQ(logSetSegmentHeader(handle, "head"), 0);
    EXPECT_EQ(log.disconnect(), 1);
    // A second closing finds no log and gives 0, where the first gave 1.
    EXPECT_EQ(log.do_disconnect(), 0);
    for (const TLogServerHandle bad : {handle, TLogServerHandle(), reinterpret_cast<TLogServerHandle>(-1)})
        EXPECT_EQ(logMessage(bad, 5060), log_bad_argument);
    EXPECT_EQ(logSetSegmentHeader(handle, "head"), log_bad_argument);
    EXPECT_EQ(log.configure(Application().object, nullptr), log_bad_argument);
    // Only the event logged through the open handle. logMessage() refuses a bad handle and prints
    // nothing, unlike CGLogServer::message(), which falls back to standard output.
    EXPECT_EQ(texts(testing::internal::GetCapturedStdout()), "standard 05060 Application started\n");

    // Only the kinds of argument count, not the words around them: event 7041 takes three int
    // values. An id without a built-in event fits no format.
    EXPECT_TRUE(logFormatFits(7041, "ADDP: %d %d %d\n"));
    EXPECT_FALSE(logFormatFits(7041, "ADDP: %s %d %d\n"));
    EXPECT_TRUE(logFormatFits(2005, "%lu queued items are lost: %s\n"));
    EXPECT_FALSE(logFormatFits(1, "text"));
}

// The end of the log waits two seconds for it.
TEST(LogServer, ATerminalThatNobodyReadsHoldsUpNothing) {
    const TestFolder folder;
    int unread[2];
    ASSERT_EQ(pipe(unread), 0);
    const Redirection terminal(STDOUT_FILENO, unread[1]);
    CGLogServer log;
    open(log, Application());
    log.configure(Application({{"standard", "stdout," + folder.path + "a"}}).object, nullptr);
    // A line has 13 + 34 + 1 = 48 characters, so these make 240,000 bytes. A pipe usually holds
    // 65,536 on Linux, and the thread that writes to the terminal gets stuck.
    constexpr int records = 5000;
    for (int i = 0; i < records; i++) log.message(5060);
    testing::internal::CaptureStderr();
    log.disconnect();
    const std::string told = testing::internal::GetCapturedStderr();
    const std::string text = folder.text();
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), records);

    // The stuck thread must not hold the lock of stdout, or the end of the program would wait for
    // it. The event logged next has no log and must return although the pipe is full. Nothing of
    // it may stay in the buffer, as exit() would try to write that out.
    const bool is_free = ftrylockfile(stdout) == 0;
    if (is_free) funlockfile(stdout);
    if (is_free) log.message(5060);
    const bool may_exit = is_free && __fpending(stdout) == 0;

    char part[4096];
    // Emptying the pipe lets the stuck thread go on, until every record has come through. What was
    // found before is only judged after this, so that a failure leaves no thread stuck.
    for (auto left = records; left > 0;) {
        const ssize_t size = read(unread[0], part, sizeof part);
        ASSERT_GT(size, 0);
        left -= std::count(part, part + size, '\n');
    }
    EXPECT_TRUE(may_exit);
    EXPECT_NE(told.find("stdout took the last records too slowly"), told.npos) << told;
    for (const int end : unread) close(end);
}

TEST(LogServer, WithoutALogASlowReaderStillGetsAllLines) {
    // Lines of 19 characters make 190,000 bytes, more than a pipe usually holds, so the writer has
    // to wait for the reader.
    constexpr int lines = 10000;
    const auto arrives = [] {
        int ends[2];
        if (pipe(ends) != 0) return false;
        std::string text;
        std::thread reader;
        {
            const Redirection output(STDOUT_FILENO, ends[1]);
            // Starts after the redirection, since it closes the writing end itself. It first
            // watches the pipe until there is no more room and only then reads, so the writer is
            // sure to meet a full pipe.
            reader = std::thread([&] {
                pollfd room{ends[1], POLLOUT, 0};
                while (poll(&room, 1, 0) > 0) std::this_thread::yield();
                close(ends[1]);
                char part[4096];
                for (ssize_t size; (size = read(ends[0], part, sizeof part)) > 0;) text.append(part, size);
            });
            CGLogServer log;
            for (int i = 0; i < lines; i++) log.printf("a line of a report\n");
        }
        // The reader stops when no writing end is left. The last one goes with the redirection at
        // the end of the block, so joining inside it would wait forever.
        reader.join();
        close(ends[0]);
        return std::count(text.begin(), text.end(), '\n') == lines;
    };
    EXPECT_TRUE(arrives() || arrives()) << "a machine may stand still for the second that a reader has";
}

// Has nothing to compare: it passes if the process still lives. Writing to a pipe without a reader
// raises SIGPIPE, which by default ends a program.
TEST(LogServer, WhoeverReadsItMayEndBeforeTheProgram) {
    const Redirection output(STDOUT_FILENO, broken_pipe()), errors(STDERR_FILENO, broken_pipe());
    CGLogServer log;
    open(log, Application());
    // Standard error tells of the hub that is missing.
    log.configure(Application({{"standard", "stdout,network"}}).object, nullptr);
    log.message(5060);
    log.disconnect();
    // The log is closed, so this goes to standard output without it, a different path from the
    // event before.
    log.message(5060);
    comlib_printf(0, "A library prints where no program has told it to\n");
}

TEST(LogServer, AThreadThatIsStoppedWhileItPrintsStopsNobodyElse) {
    struct Printer : CGTask {
        CGLogServer log;
        std::atomic<bool> prints = false;
        int svc() override {
            // Ends only when it is stopped. The log was never opened, so this thread itself writes
            // to stdout, and the flag tells that at least one line is through.
            for (;; prints = true) log.printf("a line of a report\n");
        }
    };
    testing::internal::CaptureStdout();
    for (int i = 0; i < 300; i++) {  // each time elsewhere
        Printer printer;
        printer.activate(0, 0);
        while (!printer.prints) std::this_thread::yield();
        printer.deactivate();
        // Asked from another thread than the one that printed: a lock left behind by the stopped
        // thread would make this fail.
        ASSERT_EQ(ftrylockfile(stdout), 0);
        funlockfile(stdout);
    }
    testing::internal::GetCapturedStdout();
}

TEST(LogServer, AnOutputThatIsNamedAgainKeepsTheOrder) {
    const TestFolder folder;
    CGLogServer log;
    ASSERT_EQ(open(log, Application({{"alarm", "stderr"}})), 0);
    log.configure(Application({{"standard", folder.path + "a"}}).object, nullptr);
    testing::internal::CaptureStdout();
    constexpr int events = 20000;  // for which an output has room, however late its thread comes
    std::atomic<bool> is_over = false;
    // While this thread counts upwards, the main thread moves the output to and fro between the
    // file and standard output, so each is closed and named again many times.
    std::thread other([&] {
        for (int event = 0; event < events; event++) log.message(24000, event);
        is_over = true;
    });
    for (int i = 0; !is_over; i++)
        log.configure(Application({{"standard", i % 2 ? folder.path + "a" : "stdout"}}).object, nullptr);
    other.join();
    log.disconnect();

    int found = 0;
    for (const std::string& text : {testing::internal::GetCapturedStdout(), folder.text()}) {
        std::istringstream lines(text);
        int last = -1, out_of_order = 0;
        for (std::string line; std::getline(lines, line); found++) {
            // The number of the event is the last word of its line. Each output has only some of
            // the numbers, but they must rise.
            const int event = std::atoi(line.substr(line.rfind(' ')).c_str());
            out_of_order += event < last;
            last = event;
        }
        EXPECT_EQ(out_of_order, 0);
    }
    // Counted over both outputs together, so no event was lost or written twice on the way.
    EXPECT_EQ(found, events);
}

TEST(LogServer, OtherThreadsUseItWhileItOpens) {
    CGLogServer log;
    // Without a log wants() says yes, so this goes on until the thread sees the new handle and a
    // log that has no use for debug text. If it kept to the old state, join() would never return.
    std::thread other([&log] {
        while (log.wants(LOG_MSG_DEBUG)) std::this_thread::yield();
    });
    ASSERT_EQ(open(log, Application()), 0);
    log.configure(Application().object, nullptr);
    other.join();
}

TEST(LogServer, LosesNothingThatOthersLogWhileItIsOpenedAgain) {
    const TestFolder folder;
    const Application application({{"verbose", "debug"}, {"debug", folder.path + "a"}});
    testing::internal::CaptureStdout();  // for the moments without a log
    CGLogServer log;
    std::atomic<bool> is_over = false;
    std::atomic<int> lines = 0;
    std::vector<std::thread> others;
    for (int i = 0; i < 4; i++)
        others.emplace_back([&] {
            // Both calls make a line each. The threads may pass the limit by a few lines, which
            // doesn't matter, as the sum is compared with this same counter.
            for (; !is_over && lines < 20'000; lines += 2) {  // an output has room for more
                log.message(5060);
                log.printf("line\n");
            }
        });
    // Each open() closes the log before it. An event that meets a closing log is refused there and
    // tries again with the next one, or prints to standard output if there is none yet.
    for (int i = 0; i < 100; i++) EXPECT_EQ(open(log, application), 0);
    is_over = true;
    for (std::thread& other : others) other.join();
    log.disconnect();
    const std::string all = testing::internal::GetCapturedStdout() + folder.text();
    EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), lines);
}

TEST(LogServer, ManyThreadsLogWhileItIsConfigured) {
    const TestFolder folder;
    CGLogServer log;
    ASSERT_EQ(open(log, Application({{"alarm", "stderr"}})), 0);
    constexpr int threads = 4, events = 500;
    std::vector<std::thread> all;
    for (int i = 0; i < threads; i++)
        all.emplace_back([&, i] {
            for (int event = 0; event < events; event++) {
                log.message(4520, i);
                // The line is made of two calls, between which other threads print theirs. The
                // pieces must be joined by thread, which the search for whole lines such as "2:
                // 499" proves.
                log.printf("%d: ", i);
                log.printf("%d\n", event);
            }
        });
    for (const char* buffering : {"on", "off", "on"})
        log.configure(
            Application({{"verbose", "debug"}, {"debug", folder.path + "a"}, {"buffering", buffering}})
                .object,
            nullptr);
    for (std::thread& thread : all) thread.join();
    log.disconnect();
    const std::string text = folder.text();
    // One line for the event and one for the two prints: 4 * 500 * 2 = 4000, whatever the changes
    // of buffering do meanwhile.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), threads * events * 2);
    for (int i = 0; i < threads; i++)
        EXPECT_NE(text.find("debug 00000 " + std::to_string(i) + ": 499\n"), text.npos) << i;
}

}  // namespace
