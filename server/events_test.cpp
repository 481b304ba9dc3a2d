/*
 * Hands MESSAGE_FILE to the shared check of message files, nothing more.
 */
#include "server/events.h"

#include "logging/testing.h"

TEST(Events, TheFileOfTheServersOwnIsWhole) {
    expect_whole_message_file(MESSAGE_FILE);
}
