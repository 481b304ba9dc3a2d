/*
 * Watches what the console output hands to the system, by way of pipes, a file and a counting
 * replacement for write().
 */
#include "logging/outputs/console.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "logging/testing.h"

using namespace quorvane;

static thread_local int writes = 0;

// In place of the system's.
ssize_t write(int fd, const void* data, size_t size) {
    writes++;
    // RTLD_NEXT finds the system's function behind this one; a plain call would end up here again.
    return reinterpret_cast<decltype(&write)>(dlsym(RTLD_NEXT, "write"))(fd, data, size);
}

namespace {

TEST(Console, GoesOnForTheNextReaderOfItsPipe) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Opening this path gives the same pipe a new reading end after the first is closed.
    const std::string same_pipe = "/proc/self/fd/" + std::to_string(ends[1]);
    FILE* const stream = fdopen(ends[1], "w");
    close(ends[0]);
    {
        Console console(stream, {});
        console.write(log_record("lost"));
        console.flush();
        ends[0] = open(same_pipe.c_str(), O_RDONLY);
        // The destructor flushes this when the block ends, behind the notice of the loss.
        console.write(log_record("read"));
    }
    char text[1000] = "";
    EXPECT_GT(read(ends[0], text, sizeof text - 1), 0);
    EXPECT_THAT(text, testing::MatchesRegex("\n1 records were lost here\n.* standard 05060 read\n"));
    fclose(stream);
    close(ends[0]);
}

// Of this pipe, one read gives what one write put there: between two, lines of other processes may come.
TEST(Console, LeavesTheLinesOfOthersWhole) {
    int ends[2];
    // With O_DIRECT each write makes packets of at most PIPE_BUF bytes, and a read returns no more
    // than one.
    ASSERT_EQ(pipe2(ends, O_DIRECT), 0);
    FILE* const stream = fdopen(ends[1], "w");
    std::fputs("printed before\n", stream);
    constexpr int records = 300;
    {
        Console console(stream, {});
        for (int i = 0; i < records; i++) console.write(log_record());
    }
    // With the writing end closed, the last read returns 0 and ends the loop below.
    fclose(stream);
    std::string all;
    char piece[8192];
    for (ssize_t size; (size = read(ends[0], piece, sizeof piece)) > 0; all.append(piece, size))
        EXPECT_EQ(piece[size - 1], '\n');
    EXPECT_TRUE(all.starts_with("printed before\n"));
    EXPECT_EQ(std::count(all.begin(), all.end(), '\n'), records + 1);
    close(ends[0]);
}

// In pieces it couldn't keep up with a log at full speed.
TEST(Console, PutsAllIntoAFileAtOnce) {
    const TestFolder folder;
    FILE* const stream = fopen((folder.path + "a").c_str(), "w");
    Console console(stream, {});
    for (int i = 0; i < 300; i++) console.write(log_record());
    // Taken after the 300 records are gathered, so that only the flush counts.
    const int before = writes;
    console.flush();
    EXPECT_EQ(writes, before + 1);
    fclose(stream);
}

}  // namespace
