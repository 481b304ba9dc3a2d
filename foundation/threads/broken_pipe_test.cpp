/*
 * Checks that the guard's destructor, which makes several system calls, leaves errno as it was.
 */
#include "foundation/threads/broken_pipe.h"

#include <gtest/gtest.h>

#include <cerrno>

TEST(BrokenPipe, KeepsTheErrorOfWhoeverPrints) {
    errno = ENOENT;
    { const quorvane::BrokenPipeIsAnError nothing_is_written; }
    EXPECT_EQ(errno, ENOENT);
}
