// What stands around the server's life: banner, command line, log header, and the libraries' start and end.
#pragma once

extern const char program_name[];  // "Quorvane"
extern const char build[];         // the date
extern int g_conn_startup_mode;    // the connection library's threading mode

void print_banner(int argc, char** argv);

// The versions of the program and its libraries: for the log, and as the text that heads each of its
// segments.
void PrintVersions();
void InitLogHeader();

// The last step on every way out: ends the log, and waits no longer than end_deadline() for anybody.
[[noreturn]] void end_process(int exit_code);
