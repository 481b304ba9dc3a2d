#include "logging/trouble.h"

#include <poll.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <string>

#include "foundation/files/clock.h"
#include "foundation/threads/broken_pipe.h"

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
    const std::string line = std::string(date) + " log: " + text + '\n';
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    pollfd output{STDERR_FILENO, POLLOUT, 0};  // nobody may read it
    if (poll(&output, 1, 0) <= 0 || !(output.revents & POLLOUT)) return;
    [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace quorvane
