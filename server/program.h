// What stands around the server's life: banner, command line, log header, and the libraries' start and end.
#pragma once

void print_banner(int argc, char** argv);

// The last step on every way out: ends the log, and waits no longer than end_deadline() for anybody.
[[noreturn]] void end_process(int exit_code);
