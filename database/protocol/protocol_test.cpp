#include "database/protocol/protocol.h"

#include <gtest/gtest.h>

TEST(DatabaseProtocol, NamesWhatHasANameAndTheNumberOfTheRest) {
    EXPECT_STREQ(DGetMessageName(MSG_RETRIEVED2), "MSG_RETRIEVED2");
    EXPECT_STREQ(DGetMessageName(MSG_MONITOR), "Unknown (76)");
    EXPECT_STREQ(DGetAttrName(IATR_LOBDATATYPE), "IATR_LOBDATATYPE");
    EXPECT_STREQ(DGetAttrName(CASSANDRA_OFFSETS), "Unknown (56)");
    EXPECT_STREQ(DGetStatusName(-99), "DBM_NOMORE");
    EXPECT_STREQ(DGetErrorName(database_error::deadLock), "noDeleter");
    EXPECT_STREQ(DGetErrorCodeName(1018), "DBLTooManyClientStarted");
}
