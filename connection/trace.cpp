/*
 * Prints the lines that the trace flags ask for and hands back the result code, so that callers
 * can report and return in one statement.
 */
#include "connection/trace.h"

#include <string_view>

#include "connection/results.h"

namespace quorvane {

bool conn_begin_error_line(const SourcePlace& where) {
    if (!(conn_trace_flags & CONN_TRACE_ERROR)) return false;
    conn_count_error();
    const std::string_view path = where.file;
    // Only the file's name is printed. Without a slash rfind() gives npos, and npos + 1 is 0: the
    // whole path. The tail of a C string still ends in its zero.
    conn_printf("error: %s:%d ", path.substr(path.rfind('/') + 1).data(), where.line);
    return true;
}

int conn_null_argument(const char* name, SourcePlace where) {
    conn_error_line({"Invalid argument '%s' == null\n", where}, name);
    return CONN_ERROR_ARG;
}

int conn_bad_argument(const char* name, SourcePlace where) {
    conn_error_line({"Invalid argument '%s' value\n", where}, name);
    return CONN_ERROR_ARG;
}

int conn_traced(const char* call, int result) {
    if (conn_trace_flags & CONN_TRACE_CALL) conn_printf("%s= %d\n", call, result);
    return result;
}

}  // namespace quorvane
