// What the client of Kestrin prints, each line with "[CFGLIB]: " before it. Names, ids and lengths may stand
// in a line, never what a message carries: passwords travel there.
#pragma once

void cfg_print_error(const char* format, ...) __attribute__((format(printf, 1, 2)));
void cfg_print_debug(const char* format, ...)
    __attribute__((format(printf, 1, 2)));  // when all is switched on
