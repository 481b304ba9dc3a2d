/*
 * Formats a printf-like message and prints it as one line with the time on standard error, waiting
 * for no reader.
 */
#include "logging/trouble.h"

#include <cstdarg>
#include <cstdio>
#include <string>

#include "foundation/text/timestr.h"
#include "logging/printing.h"

namespace quorvane {

void tell_log_trouble(const char* format, ...) {
    char text[2000];
    va_list args;
    va_start(args, format);
    // Cuts a message behind 1999 characters; the end is still terminated.
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    print_lines(stderr, date__str_fmt("%Y-%m-%dT%H:%M:%S") + std::string(" log: ") + text + '\n', 0);
}

}  // namespace quorvane
