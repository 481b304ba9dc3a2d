// How a program of the system starts: the standard command line, and the callbacks that a program supplies.
//
//   -host HOST -port PORT -app NAME [-lmspath FOLDER]      run against the configuration service at HOST:PORT
//   -version | -v | -h | -help | -service | -sstart | -sstop
//
// In any order and letter case; the first word of the second line decides. Other options belong to the
// libraries.
#pragma once

enum TGStartupParseResult : int {
    CMDLPR_ERROR = 0,
    CMDLPR_START = 1,
    CMDLPR_VERSION = 2,
    CMDLPR_NTSERIVICE = 3,
    CMDLPR_NTSSELFSTART = 4,
    CMDLPR_NTSSELFSTOP = 5,
};

struct _TGStartupInfo {
    char szKestrinHost[255];
    int iKestrinPort;
    char szKestrinAppName[255];
    char szLmsPath[1024];
    int iExistsCSHost;  // 1: it was on the command line
    int iExistsCSPort;
    int iExistsCSApp;
    TGStartupParseResult ParseResult;
    int argc;  // the whole command line
    char** argv;
};

// Parses the command line and calls g_run_app, whose result it returns, or g_print_version. The two times, in
// milliseconds, are for service managers that want to know how long a start and a stop may take.
int g_startup(int startTimeoutMs, int stopTimeoutMs, int argc, char** argv);
void g_shutdown();  // calls g_shutdown_app; safe in a signal handler

// What g_startup parsed; empty before it ran.
const _TGStartupInfo& g_startup_info();

// Supplied by the program.
int g_run_app(int argc, char** argv, _TGStartupInfo* startupInfo);
void g_print_version();
// Calls begin_process_end(), in foundation/threads/process_end.h, unless the end may take long: then nothing
// goes on waiting for others, and the log has two seconds left.
void g_shutdown_app();

// Supplied by the program: what the libraries log. They print elsewhere: see comlib_set_print_func in
// foundation/text/print_hook.h.
extern "C" int logMessageL(int id, ...);
// For whoever wants to print into the program's log by this name; no library calls it.
extern "C" int logprintfL(const char* format, ...) __attribute__((format(printf, 1, 2)));
