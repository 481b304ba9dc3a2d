#include "foundation/text/print_hook.h"

#include <algorithm>
#include <mutex>
#include <string>

#include "foundation/text/timestr.h"
#include "foundation/threads/broken_pipe.h"

using quorvane::BrokenPipeIsAnError;

namespace {

int print_to_standard_error(void*, int msgId, const char* fmt, va_list args) {
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    if (msgId != 0) fprintf(stderr, "@%s [%d] ", time__stamp(), msgId);
    return vfprintf(stderr, fmt, args);
}

struct Hook {
    void* stream = nullptr;                                // handed back to the callback
    comlib_print_func callback = print_to_standard_error;  // null: nothing is printed
};
std::mutex hook_lock;
Hook installed_hook;

}  // namespace

int comlib_set_print_func(void* stream, comlib_print_func print_func) {
    std::lock_guard guard(hook_lock);
    installed_hook = {stream, print_func};
    return 0;
}

int comlib_vprintf(int msgId, const char* fmt, va_list args) {
    hook_lock.lock();
    const Hook hook = installed_hook;
    hook_lock.unlock();
    return hook.callback ? hook.callback(hook.stream, msgId, fmt, args) : 0;
}

int comlib_printf(int msgId, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    const int result = comlib_vprintf(msgId, fmt, args);
    va_end(args);
    return result;
}

int comlib_fprintf(FILE* file, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    const int result = file ? vfprintf(file, fmt, args) : comlib_vprintf(0, fmt, args);
    va_end(args);
    return result;
}

int comlib_dump(const void* data, int size) {
    constexpr int width = 16, most = 32;
    if (!data) return 0;
    size = std::min(size, most);
    int offset = 0;
    for (; offset < size; offset += width)
        comlib_dump2(static_cast<const char*>(data) + offset, size - offset, width);
    return offset;
}

void comlib_dump2(const void* data, int size, int width) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    if (!bytes) size = 0;
    std::string line;
    for (int i = 0; i < width; i++) {
        char column[4] = "   ";
        if (i < size) snprintf(column, sizeof column, "%.2X ", bytes[i]);
        line += column;
    }
    for (int i = 0; i < std::min(width, size); i++) line += bytes[i] < 32 ? '.' : static_cast<char>(bytes[i]);
    comlib_printf(0, "%s\n", line.c_str());
}
