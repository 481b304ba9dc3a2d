// Diagnostic lines of the library, switched by conn_trace_flags. Each function returns the result that its
// caller is about to return, so that a refusal is one line.
#pragma once

#include <source_location>

#include "connection/options.h"

// A format together with the place that prints it.
struct TraceFormat {
    TraceFormat(const char* format, std::source_location place = std::source_location::current())
        : text(format), where(place) {}
    const char* text;
    std::source_location where;
};

// "Invalid argument 'port' == null" and "Invalid argument 'timeout >= 0' value": 1014.
int conn_null_argument(const char* name, std::source_location where = std::source_location::current());
int conn_bad_argument(const char* name, std::source_location where = std::source_location::current());

void conn_count_error();  // in the statistics of the current instance

// Counts the error and begins its line; false when error lines are off.
bool conn_begin_error_line(const std::source_location& where);

template <class... Arguments>
void conn_error_line(TraceFormat format, Arguments... arguments) {
    if (conn_begin_error_line(format.where)) conn_printf(format.text, arguments...);
}

template <class... Arguments>
void conn_debug_line(const char* format, Arguments... arguments) {
    if (conn_trace_flags & CONN_TRACE_DEBUG) conn_printf(format, arguments...);
}

// Names an inner call that failed, "Init()" say; returns its result.
int conn_traced(const char* call, int result);
