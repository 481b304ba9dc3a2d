/*
 * Sends the client's log lines to one sink: the function set by ConfSetErrorPrintFunction, or
 * comlib_vprintf while none is set. The level and the unexpanded arguments go along, so the
 * receiver does the formatting.
 */
#include "configuration/cfglog.h"

#include <atomic>
#include <cstdlib>
#include <string>

#include "configuration/cfgoper.h"
#include "foundation/text/print_hook.h"

namespace {

enum Level : int { error_line = 0, debug_line = 1 };

// The variable's presence counts, even with an empty value.
std::atomic<bool> is_verbose{std::getenv("VTRX_CFG_DEBUG") != nullptr};
std::atomic<CfgErrorPrintFunction> print_function{nullptr};

void print(Level level, const char* format, va_list args) {
    std::string line = std::string("[CFGLIB]: ") + format + "\n";
    // Read once into a local, so a change from another thread can't put a null between test and
    // call.
    if (const CfgErrorPrintFunction function = print_function)
        function(level, line.data(), args);
    else
        comlib_vprintf(0, line.c_str(), args);
}

}  // namespace

void cfg_print_error(const char* format, ...) {
    va_list args;
    va_start(args, format);
    print(error_line, format, args);
    va_end(args);
}

void cfg_print_debug(const char* format, ...) {
    if (!is_verbose) return;
    va_list args;
    va_start(args, format);
    print(debug_line, format, args);
    va_end(args);
}

void ConfVerboseOn() {
    is_verbose = true;
}
void ConfSetErrorPrintFunction(CfgErrorPrintFunction function) {
    print_function = function;
}
