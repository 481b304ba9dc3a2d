/*
 * Pins down the texts and numbers that reach the logs: names of results, the mapping of system
 * errors, and the line made from an exception event. The expected strings are written out, so a
 * changed table row or line format fails here.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "connection/connlib.h"

namespace {

TEST(Results, HaveTheNamesThatLogsShow) {
    // 1021 lies in a gap of the table, 2001 is a constant without a name, and -1 is no code at
    // all.
    const std::pair<int, const char*> names[] = {{0, "success"},     {1, "queue_empty"}, {1000, "init"},
                                                 {1006, "connect"},  {1010, "IO"},       {1021, "unknown"},
                                                 {1028, "too slow"}, {2001, "unknown"},  {-1, "unknown"}};
    for (const auto& [code, name] : names) EXPECT_STREQ(ConnGetErrorName(code), name) << code;

    struct {
        // The last two rows have no number in the library: 0, which must not match the rows that
        // hold it as a filler, and ENOENT, which is not listed.
        int err, code;
        const char* name;
    } const errors[] = {{ENOTSOCK, 1, "enotsock"},
                        {EHOSTUNREACH, 26, "ehostunreach"},
                        {EAGAIN, 27, "ewouldblock"},
                        {ELOOP, 30, "unknown"},
                        {ECONNREFUSED, 24, "econnrefused"},
                        {EACCES, 40, "eacces"},
                        {0, -1, "unknown"},
                        {ENOENT, -1, "unknown"}};
    for (const auto& each : errors) {
        EXPECT_EQ(ConnMapOsError(each.err), each.code);
        EXPECT_STREQ(ConnGetOsErrorName(each.err), each.name);
    }
}

TEST(Results, AnExceptionAsALineOfText) {
    CONN_ADDRESS address;
    ConnInitHostPortAddress(&address, "db1", 5000);
    const PORT_ERROR_INFO info{CONN_ERROR_CONNECT, ECONNREFUSED, &address};
    CONN_EVENT event{};
    event.event = CONN_EVENT_EXCEPTION;
    event.data = &info;
    event.size = sizeof info;
    char text[400] = "untouched";
    int result = 0, err = 0;
    // A buffer of 399 bytes is refused although the line would fit, and its text stays as it was;
    // 400 bytes are accepted.
    EXPECT_EQ(ConnGetErrorInfo(&event, text, 399, &result, &err), CONN_ERROR_ARG);
    EXPECT_STREQ(text, "untouched");
    EXPECT_EQ(ConnGetErrorInfo(&event, text, sizeof text, &result, &err), CONN_SUCCESS);
    EXPECT_STREQ(text, "connlib exception - connect (1006) os err - econnrefused(111) db1[5000]\n");
    EXPECT_EQ(result, CONN_ERROR_CONNECT);
    EXPECT_EQ(err, ECONNREFUSED);
    // A size that doesn't fit the exception's data is refused as well, but here the text is
    // emptied.
    event.size = 1;
    EXPECT_EQ(ConnGetErrorInfo(&event, text, sizeof text, nullptr, nullptr), CONN_ERROR_ARG);
    EXPECT_STREQ(text, "");
}

}  // namespace
