#include "foundation/lists/print_filter.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>

#include "connection/connlib.h"

TEST(PrintFilter, MayBeReplacedWhileOthersPrintWithIt) {
    const std::unique_ptr<TKVList, int (*)(TKVList*)> rules(TKVListFromString("password=hide"), TKVListFree);
    testing::internal::CaptureStderr();
    EXPECT_EQ(ConnSetTKVListPrintFilter(nullptr, rules.get()), CONN_SUCCESS);
    std::atomic<bool> enough = false;
    std::atomic<int> shown = 0;
    std::thread printer([&] {
        while (!enough)
            if (TKVListGetPrintFilterType("password", 8) != KVFilterHide) ++shown;
    });
    for (int i = 0; i < 500; i++) ConnSetTKVListPrintFilter(nullptr, rules.get());
    enough = true;
    printer.join();
    EXPECT_EQ(shown, 0);  // no moment without a filter
    EXPECT_EQ(ConnSetTKVListPrintFilter(nullptr, nullptr), CONN_SUCCESS);
    EXPECT_EQ(ConnGetTKVListPrintFilter(), nullptr);
    testing::internal::GetCapturedStderr();
}
