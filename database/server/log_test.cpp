/*
 * Runs sessions with a real log and a real child process, then checks the text of the log. The
 * fixture writes a shell script as the worker program and sets it as the program to start. The
 * script tells its process id and port in a notes file, and a ScriptedWorker then speaks for it on
 * that port. The script itself only waits until the notes are removed or a signal ends it. log()
 * closes everything before it reads, so a test calls it when its sessions are done.
 */
#include <signal.h>
#include <sys/wait.h>

#include "database/testing.h"
#include "foundation/threads/process_end.h"
#include "logging/testing.h"

using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// The server's events and prints go to a file, and the worker program runs until the test ends it.
class LogOfWorkers : public DatabaseTest {
protected:
    LogOfWorkers() {
        // The thread is stopped here and started again below, with the handler of this log.
        DStopTarnwickThread(1);
        std::filesystem::create_directory(folder_.path + "log");
        // The notes are written under another name and then moved, so that a reader never finds
        // half of them. "$$" is the script's process id and "$3" its third argument, the port.
        std::ofstream(program()) << "#!/bin/sh\necho $$ $3 > " << notes() << ".new\nmv " << notes() << ".new "
                                 << notes() << "\nwhile [ -e " << notes() << " ]; do sleep 0.01; done\n";
        StringReplace(&application_->name, "Quorvane");
        TKVListFree(application_->options);
        application_->options = TKVListFromString(
            ("(\"log\"=(\"verbose\"=\"debug\",\"debug\"=\"" + folder_.path + "log/a\"))").c_str());
        log_.open(application_, nullptr, "CFGQuorvane.lms", "7.0.000", "7.0.000");
        log_.configure(application_, nullptr);
        // Prints go through log_ from here on; log() takes this function away again before it
        // disconnects log_.
        comlib_set_print_func(&log_, [](void* log, int, const char* format, va_list values) {
            return int(static_cast<CGLogServer*>(log)->printfV(format, values));
        });
        DInitTarnwickThread(log_.get_handler(), nullptr);
        set_option("postgre_name", program());
    }
    ~LogOfWorkers() override { ConfFreeObject(CFGApplication, application_, 0); }

    ScriptedWorker started_worker() {
        int port = 0;
        EXPECT_TRUE(becomes_true([&] { return bool(std::ifstream(notes()) >> process >> port); }));
        ScriptedWorker worker(port);
        worker.enter(0);
        worker.take();
        return worker;
    }
    void end_in_order(int handle, ScriptedWorker& worker) {
        DCloseServer(handle);
        EXPECT_EQ(worker.next().id(), MSG_DISCONNECTED);
        worker.leave();
        // Without its notes the script leaves its loop and exits with status 0.
        std::filesystem::remove(notes());
        wait_for_its_end();
    }
    void wait_for_its_end() const {
        siginfo_t how;
        // WNOWAIT leaves the ended process unreaped, so that the server can still learn how it
        // ended.
        waitid(P_PID, id_t(process), &how, WEXITED | WNOWAIT);
    }
    std::string notes() const { return folder_.path + "notes"; }

    // The whole log, without what changes from run to run.
    std::string log() {
        // The thread has to stop first, because the server writes its process statistics as it is
        // destroyed; only then may the log be closed and read.
        DStopTarnwickThread(1);
        comlib_set_print_func(nullptr, nullptr);
        log_.disconnect();
        std::string all;
        for (const auto& file : std::filesystem::directory_iterator(folder_.path + "log")) {
            std::ifstream in(file.path());
            for (std::string time, level, line; std::getline(in >> time >> level >> std::ws, line);) {
                if (const size_t found = line.find(program()); found != line.npos)
                    line.replace(found, program().size(), "PROGRAM");
                // Such a line is cut behind its "=", so "pid = 4711" becomes "pid =". "data_"
                // covers both data_rcvd and data_sent.
                for (const char* changing : {"pid", "expiration_time", "data_"})
                    if (line.find(changing) != line.npos) line.resize(line.find('=') + 1);
                all += line + '\n';
            }
        }
        return all;
    }

    pid_t process = 0;

private:
    const TestFolder folder_;
    CfgApplication* application_ = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    CGLogServer log_;
};

}  // namespace

// The worker ends by itself after its session was closed. That counts neither as a stop nor as an
// unexpected end, so both of these counters stay 0.
TEST_F(LogOfWorkers, HasTheirRecordsAndCounters) {
    DSetThreadOption(nullptr, "debug", "1");
    const int handle = open();
    ScriptedWorker worker = started_worker();
    end_in_order(handle, worker);
    EXPECT_EQ(log(),
              "05022 Process 'PROGRAM' started\n"
              "10745 'PROGRAM' registered; protocol version '1.4' id '1.1'\n"
              "00000    /Statistics               (null)\n"
              "00000     name                      = PostgreSQL: 1.1\n"
              "00000     app_name                  = TarnwickThread_app\n"
              "00000     req_rcvd                  = 1\n"
              "00000     req_sent                  = 1\n"
              "00000     data_rcvd                 =\n"
              "00000     data_sent                 =\n"
              "00000     msg_error                 = 0\n"
              "00000     msg_log                   = 0\n"
              "04524 Client 'TarnwickThread_app' disconnected\n"
              "00000    /PROGRAM (null)\n"
              "00000     pid                       =\n"
              "00000     id                        = 0\n"
              "00000     expiration_time           =\n"
              "00000     client copy               = 0\n"
              "00000     Dravel name               = PostgreSQL: 1.1\n"
              "00000    /Process manager statistics (null)\n"
              "00000     name                      = ProcessStatistics\n"
              "00000     error_start_count         = 0\n"
              "00000     successfully_start_count  = 1\n"
              "00000     error_stop_count          = 0\n"
              "00000     successfully_stop_count   = 0\n"
              "00000     unexpected_terminated     = 0\n"
              "00000     time_expired_count        = 0\n");
}

TEST_F(LogOfWorkers, TellsHowOneCrashed) {
    open();
    ScriptedWorker worker = started_worker();
    worker.leave();
    EXPECT_EQ(next_event().id, MSG_DISCONNECTED);  // often a moment before the process ends
    // The connection is gone already, but the script still runs, since its notes are there; the
    // signal is what ends it.
    kill(process, SIGSEGV);
    wait_for_its_end();
    const std::string all = log();
    EXPECT_THAT(all,
                HasSubstr("05024 Process 'PROGRAM' terminated unexpectedly: signal 11 (Segmentation fault)"));
    EXPECT_THAT(all, HasSubstr("unexpected_terminated     = 1"));
    EXPECT_THAT(all, Not(AnyOf(HasSubstr("05023"), HasSubstr("05021"))));
}

TEST_F(LogOfWorkers, TellsWhatTheEndOfTheProcessDrops) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // the log has threads
    set_option("client_stop_timeout", "1000000");
    // This runs only in the child of the death test, for begin_process_end() concerns the whole
    // process. The two sessions leave different numbers of requests, 1 and 3, so that each has its
    // own line in the log. The worker answers none of them.
    const auto life = [&] {
        const int early = open(0);
        DExecSQL(early, "1");
        DCloseServer(early);
        const int handle = open();
        const ScriptedWorker worker = started_worker();
        for (int i = 0; i < 3; ++i) DExecSQL(handle, "1");
        DCloseServer(handle);
        begin_process_end();
        DStopTarnwickThread(0);
        const std::string all = log();
        return all.find("failed: 1 unanswered") != all.npos && all.find("failed: 3 unanswered") != all.npos;
    };
    // _exit skips the destructors in the child; status 0 means that both lines were found.
    EXPECT_EXIT(_exit(life() ? 0 : 1), testing::ExitedWithCode(0), "");
    log();  // ends it in this process, too
}

TEST_F(LogOfWorkers, TellsOfNoCrashWhereNobodyLearnsHowProcessesEnd) {
    // With SIGCHLD ignored the system reaps children itself and their status is lost. An unknown
    // end must not count as a crash. The setting holds for the whole process, so it is put back at
    // the end.
    signal(SIGCHLD, SIG_IGN);
    const int handle = open();
    ScriptedWorker worker = started_worker();
    end_in_order(handle, worker);
    EXPECT_THAT(log(), HasSubstr("unexpected_terminated     = 0"));
    signal(SIGCHLD, SIG_DFL);
}
