/*
 * Checks the filter through its public side: a table gives one option for the section, with
 * messages that it must block and others that it must let through.
 */
#include "server/log_database/filter.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(StorageFilter, BlocksWhatItsOptionsName) {
    // In the order of the braces below. {5001, 8, 9} has sender 9, not type 9, so
    // "block-messages-by-9" must let it through.
    struct Message {
        int id, type, sender;
    };
    const struct {
        const char *key, *value;
        std::vector<Message> blocked, stored;
    } cases[] = {
        {"block-messages", "1001, 1002;1003", {{1001, 1, 1}, {1002, 9, 5}, {1003, 0, 0}}, {{1004, 1, 1}}},
        {"Block-Messages-From-112", "4001", {{4001, 1, 112}}, {{4001, 1, 113}, {4002, 1, 112}}},
        {"block-messages-by-9", "5001", {{5001, 9, 1}}, {{5001, 8, 9}}},
        {"block-messages-from-x", "1", {}, {{1, 0, 0}}},
        {"block-messages-by-0", "1", {}, {{1, 0, 0}}},
        {"#block-messages", "1", {}, {{1, 0, 0}}},
        {"block-messages", "1001,abc,1002", {{1001, 1, 1}}, {{1002, 1, 1}}},
        {"block-messages", "1001,-5,1002", {{1001, 1, 1}, {1002, 1, 1}}, {{5, 1, 1}}},
        {"block-messages", "0", {}, {{0, 1, 1}}},
    };
    // One filter serves all cases, so they also show that new options replace the old: 1002,
    // blocked by the first case, must pass in the one with "abc".
    CGQVFilterManager filter;
    for (const auto& [key, value, blocked, stored] : cases) {
        SCOPED_TRACE(std::string(key) + '=' + value);
        const KVListOwner options(TKVListCreate());
        TKVList* section = TKVListCreate();
        TKVListAddString(section, key, value);
        TKVListInsertList(options.get(), "db-filter", section);
        filter.ApplicationOptionsChanged(options.get());
        const auto is_blocked = [&](const Message& message) {
            // The filter reads just the three fields set here.
            TLogMessage record{};
            record.ID = message.id;
            record.appType = message.type;
            record.appDBID = message.sender;
            return filter.isMessageDisabled(record);
        };
        for (const Message& message : blocked) EXPECT_TRUE(is_blocked(message)) << message.id;
        for (const Message& message : stored) EXPECT_FALSE(is_blocked(message)) << message.id;
    }
}

}  // namespace
