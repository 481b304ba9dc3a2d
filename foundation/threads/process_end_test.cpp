/*
 * Sends signals to forked children and reads from their wait status how they ended, so that the
 * test process itself survives.
 */
#include "foundation/threads/process_end.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

using namespace quorvane;

namespace {

int wait_status(pid_t process) {
    int status = -1;
    waitpid(process, &status, 0);
    return status;
}

TEST(ProcessEnd, ASignalEndsTheFirstProcessOfAContainerToo) {
    constexpr int not_allowed = 77;
    const pid_t outside = fork();
    if (outside == 0) {
        // unshare() moves only later children into the new process namespace, hence the second
        // fork: its child is number 1 there. Where the first call isn't permitted, a new user
        // namespace may give the right to it.
        if (unshare(CLONE_NEWPID) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWPID) != 0) _exit(not_allowed);
        const pid_t first = fork();
        if (first == 0) {
            end_at_signal(SIGTERM);
            raise(SIGTERM);
            // Reached only if the signal was ignored; code 0 then fails the test.
            _exit(0);
        }
        _exit(WEXITSTATUS(wait_status(first)));
    }
    const int code = WEXITSTATUS(wait_status(outside));
    if (code == not_allowed) GTEST_SKIP() << "no right to make a process the first one";
    EXPECT_EQ(code, 128 + SIGTERM);
}

TEST(ProcessEnd, ASignalThatIsIgnoredStaysSo) {
    const pid_t process = fork();
    if (process == 0) {
        signal(SIGINT, SIG_IGN);
        end_at_signal(SIGINT);
        raise(SIGINT);
        // This child isn't number 1, so no handler is installed and the default action ends it: by
        // signal, not with code 143.
        end_at_signal(SIGTERM);
        raise(SIGTERM);
        _exit(0);
    }
    const int status = wait_status(process);
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM);
}

}  // namespace
