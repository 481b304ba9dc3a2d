// What the libraries want of their program, for tests and benchmarks that have nothing to say. Include it in
// one source of the program.
#pragma once

#include "peers/startup.h"

int g_run_app(int, char**, _TGStartupInfo*) {
    return 0;
}
void g_print_version() {}
void g_shutdown_app() {}
extern "C" int logprintfL(const char*, ...) {
    return 0;
}
extern "C" int logMessageL(int, ...) {
    return 0;
}
