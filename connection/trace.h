// Diagnostic lines of the library, switched by conn_trace_flags. Each function returns the result that its
// caller is about to return, so that a refusal is one line.
#pragma once

#include "connection/options.h"

namespace quorvane {

// Where a line is printed: by default the place of the call. (std::source_location needs a newer clang.)
struct SourcePlace {
    const char* file;
    int line;
    static constexpr SourcePlace here(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
        return {file, line};
    }
};

// A format together with the place that prints it.
struct TraceFormat {
    TraceFormat(const char* format, SourcePlace place = SourcePlace::here()) : text(format), where(place) {}
    const char* text;
    SourcePlace where;
};

// "Invalid argument 'port' == null" and "Invalid argument 'timeout >= 0' value": 1014.
int conn_null_argument(const char* name, SourcePlace where = SourcePlace::here());
int conn_bad_argument(const char* name, SourcePlace where = SourcePlace::here());

void conn_count_error();  // in the statistics of the current instance

// Counts the error and begins its line; false when error lines are off.
bool conn_begin_error_line(const SourcePlace& where);

// conn_printf for a format that is handed on.
template <class... Arguments>
void conn_print_line(const char* format, Arguments... arguments) {
    if constexpr (sizeof...(arguments) == 0)
        conn_printf("%s", format);
    else
        conn_printf(format, arguments...);
}

template <class... Arguments>
void conn_error_line(TraceFormat format, Arguments... arguments) {
    if (conn_begin_error_line(format.where)) conn_print_line(format.text, arguments...);
}

template <class... Arguments>
void conn_trace_line(const char* format, Arguments... arguments) {
    if (conn_trace_flags & CONN_TRACE_CALL) conn_print_line(format, arguments...);
}

template <class... Arguments>
void conn_debug_line(const char* format, Arguments... arguments) {
    if (conn_trace_flags & CONN_TRACE_DEBUG) conn_print_line(format, arguments...);
}

// Names an inner call that failed, "Init()" say; returns its result.
int conn_traced(const char* call, int result);

}  // namespace quorvane
