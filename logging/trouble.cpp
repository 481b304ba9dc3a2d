#include "logging/trouble.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <string>

#include "foundation/files/clock.h"
#include "logging/printing.h"

namespace quorvane {

void tell_log_trouble(const char* format, ...) {
    const time_t now = time(nullptr);
    tm parts{};
    g_localtime(&now, &parts);
    char date[32], text[2000];
    strftime(date, sizeof date, "%Y-%m-%dT%H:%M:%S", &parts);
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    print_lines(stderr, std::string(date) + " log: " + text + '\n', 0);
}

}  // namespace quorvane
