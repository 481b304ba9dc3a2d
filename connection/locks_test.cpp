/*
 * Checks the texts of time stamps in UTC, the copy in a buffer, and when the limited pool gives,
 * withholds and replaces blocks.
 */
#include "connection/locks.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "foundation/text/timestr.h"

namespace {

TEST(TimeStamps, SayTheTimeInTheFormAskedFor) {
    const int before = time__stamp_UTC(1);
    ConnTimeStamp stamp;
    EXPECT_STREQ(stamp.getTimeStamp(86399, 123456, 'S'), "23:59:59.1234");
    // Twice, since both texts use one buffer. The fraction is cut, not rounded up into the next
    // day.
    for (int i = 0; i < 2; ++i)
        EXPECT_STREQ(stamp.getTimeStamp(86399, 999999, 'L'), "01/01/70 23:59:59.9999");
    EXPECT_STREQ(stamp.getTimeStamp(static_cast<long>(0xFFFFFFFF), 0, 'L'), "02/07/06 06:28:15.0000");
    EXPECT_STREQ(stamp.getTimeStamp('x'), "error format");
    time__stamp_UTC(before);
}

TEST(Buffers, HoldACopy) {
    void* buffer = ConnDupBuffer("abc", 4);
    EXPECT_STREQ(static_cast<char*>(buffer), "abc");
    ConnFreeBuffer(buffer, 4);
}

TEST(Buffers, OfALimitedPoolAreSixtyFourAtMost) {
    ConnLimitedPool pool;
    std::vector<void*> blocks;
    while (void* block = pool.Alloc()) blocks.push_back(memset(block, 'x', 16384));
    ASSERT_EQ(blocks.size(), 64u);
    pool.Free(blocks[0]);
    // Of 64 blocks 1 is free, which is withheld; the next Free makes it 2, and the last one in
    // comes out first.
    EXPECT_EQ(pool.Alloc(), nullptr) << "the last free one";
    pool.Free(blocks[1]);
    EXPECT_EQ(pool.Alloc(), blocks[1]);
    pool.Clean();
    // Clean has freed the old blocks[0], so its place must be filled before the loop below returns
    // each pointer.
    blocks[0] = pool.Alloc();
    EXPECT_NE(blocks[0], nullptr) << "in place of the one that went";
    for (void* each : blocks) pool.Free(each);
}

}  // namespace
