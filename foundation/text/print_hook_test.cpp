#include "foundation/text/print_hook.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdlib>
#include <string>

namespace {

using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

TEST(PrintHookDeathTest, PrintsToStandardErrorUntilAProgramTakesOver) {
    // In a process of its own, as no hook was installed there yet.
    EXPECT_EXIT((comlib_printf(5, "%s\n", "text"), _exit(0)), testing::ExitedWithCode(0),
                "@[0-9/]+ [0-9:.]+ .5. text");
}

class PrintHook : public testing::Test {
protected:
    PrintHook() { comlib_set_print_func(&printed_, append); }
    ~PrintHook() override { comlib_set_print_func(nullptr, nullptr); }

    static int append(void* stream, int msgId, const char* fmt, va_list args) {
        char text[200];
        const int length = vsnprintf(text, sizeof text, fmt, args);
        *static_cast<std::string*>(stream) += std::to_string(msgId) + ":" + text;
        return length;
    }

    std::string printed_;
};

TEST_F(PrintHook, CallbackGetsAllAndAfterItNothingIsPrinted) {
    EXPECT_EQ(comlib_printf(7, "%d\n", 42), 3);
    EXPECT_EQ(comlib_fprintf(nullptr, "x"), 1);
    EXPECT_EQ(printed_, "7:42\n0:x");

    comlib_set_print_func(nullptr, nullptr);
    CaptureStderr();
    EXPECT_EQ(comlib_printf(0, "lost"), 0);
    EXPECT_EQ(comlib_fprintf(stderr, "kept"), 4);
    EXPECT_EQ(GetCapturedStderr(), "kept");
}

TEST_F(PrintHook, Dump) {
    EXPECT_EQ(comlib_dump("A\nB", 3), 16);
    std::string missing(13 * 3, ' ');
    EXPECT_EQ(printed_, "0:41 0A 42 " + missing + "A.B\n");
    const std::string forty(40, 'x');
    EXPECT_EQ(comlib_dump(forty.data(), 40), 32);
    EXPECT_EQ(comlib_dump(nullptr, 40), 0);
}

}  // namespace
