/*
 * Checks that a connection holder follows what do_connect() and do_disconnect() answer: a null
 * handle or a zero leaves its state as it was, a pointer or a 1 changes it.
 */
#include <gtest/gtest.h>

#include "foundation/containers/GServerT.h"

namespace {

struct Server : GTServer<int*, int> {
    int* offered = nullptr;
    int closes = 0;

    int* do_connect() override { return offered; }
    int do_disconnect() override { return closes; }
};

TEST(ServerHolder, FollowsWhatTheServerAnswers) {
    // Only their addresses matter; the values are never read.
    int one, other;
    Server server;
    EXPECT_EQ(server.disconnect(), 0);
    EXPECT_EQ(server.connect(), 0);
    server.offered = &one;
    EXPECT_EQ(server.connect(), 1);
    server.offered = nullptr;
    EXPECT_EQ(server.connect(), 0);  // keeps the connection that it has
    EXPECT_TRUE(server.is_connected());
    EXPECT_EQ(server.get_handler(), &one);
    server.offered = &other;
    EXPECT_EQ(server.connect(), 1);
    EXPECT_EQ(server.get_handler(), &other);

    // closes is still 0, so the handle of the second connection stays.
    EXPECT_EQ(server.disconnect(), 0);  // refused
    EXPECT_TRUE(server.is_connected());
    server.closes = 1;
    EXPECT_EQ(server.disconnect(), 1);
    EXPECT_FALSE(server.is_connected());
    EXPECT_EQ(server.get_handler(), nullptr);
}

}  // namespace
