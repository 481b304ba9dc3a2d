#include "utility/dump.h"

#include <gtest/gtest.h>

#include "foundation/lists/kvlist.h"

using namespace quorvane;

TEST(Dump, ShowsOptionsOfEveryType) {
    const Item object = own(*find_record(Family::object, CFGApplication), ConfAllocObject(CFGApplication, 0));
    TKVList* const options = static_cast<CfgApplication*>(object.get())->options;
    TKVListAddInt(options, "number", -5);
    TKVListAddBinary(options, "bytes", "\x05\xAB", 2);
    TKVListAddUnicode(options, "wide", L"passed over");
    TKVListInsertList(options, "empty", TKVListCreate());

    Operation operation;
    operation.fields = {{"options", ""}, {"options#bytes", ""}, {"options#wide", ""}, {"options#empty", ""}};
    testing::internal::CaptureStdout();
    EXPECT_EQ(print_object(operation, object), urcSuccess);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "host:#port:#type:9#dbid:0\n"
              "options#number=-5\noptions#bytes=0x 5 0xab \noptions#empty=\n"
              "options#bytes=0x 5 0xab \noptions#empty=\n");
}
