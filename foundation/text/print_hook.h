// Where the libraries print: the program installs a callback; before that they print to standard error, and
// after it was removed nowhere, so that nothing reaches a log that is being closed.
#pragma once

#include <cstdarg>
#include <cstdio>

using comlib_print_func = int (*)(void* stream, int msgId, const char* fmt, va_list args);

int comlib_set_print_func(void* stream, comlib_print_func print_func);
int comlib_vprintf(int msgId, const char* fmt, va_list args);
int comlib_printf(int msgId, const char* fmt, ...) __attribute__((format(printf, 2, 3)));
// Straight to the file; without one as comlib_printf.
int comlib_fprintf(FILE* file, const char* fmt, ...) __attribute__((format(printf, 2, 3)));

int comlib_dump(const void* data, int size);               // the first 32 bytes, 16 a line
void comlib_dump2(const void* data, int size, int width);  // one line
