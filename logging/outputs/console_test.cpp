#include "logging/outputs/console.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "foundation/threads/broken_pipe.h"
#include "logging/testing.h"

using namespace quorvane;

namespace {

TEST(Console, GoesOnForTheNextReaderOfItsPipe) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const std::string same_pipe = "/proc/self/fd/" + std::to_string(ends[1]);
    FILE* const stream = fdopen(ends[1], "w");
    close(ends[0]);
    {
        const BrokenPipeIsAnError nobody_reads_it;
        Console console(stream, {});
        console.write(log_record("lost"));
        console.flush();
        ends[0] = open(same_pipe.c_str(), O_RDONLY);
        console.write(log_record("read"));
    }
    char text[1000] = "";
    EXPECT_GT(read(ends[0], text, sizeof text - 1), 0);
    EXPECT_THAT(text, testing::MatchesRegex("\n1 records were lost here\n.* standard 05060 read\n"));
    fclose(stream);
    close(ends[0]);
}

}  // namespace
