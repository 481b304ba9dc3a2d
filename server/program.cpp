#include "server/program.h"

#include <poll.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <future>
#include <thread>

#include "configuration/cfgoper.h"
#include "connection/connlib.h"
#include "foundation/files/command_line.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/process_end.h"
#include "foundation/version.h"
#include "peers/agent_client.h"
#include "peers/startup.h"
#include "server/events.h"
#include "server/server.h"
#include "server/versions.h"

using quorvane::begin_process_end;
using quorvane::end_deadline;

namespace {

void print_arguments(int argc, char** argv) {
    std::printf("Command line parameters: %d\n", argc);
    for (int i = 0; i < argc; i++) std::printf("%d : \"%s\"\n", i, argv[i]);
    std::printf("\n");
}

// The libraries' diagnostics go into the own log: as numbered events where they are some.
int commlibPrintCallback(void*, int msgId, const char* format, va_list args) {
    if (msgId != 0 && events().is_connected() && logFormatFits(msgId, format))
        events().messageV(msgId, args);
    else
        events().printfV(format, args);
    return 0;
}

}  // namespace

void print_banner(int argc, char** argv) {
    std::printf("\n%s - Ver. %s\n%s\n", program_name, system_version, rights_notice);
    print_arguments(argc, argv);
    pollfd output{STDOUT_FILENO, POLLOUT, 0};  // while nobody reads it, this waits for the log's thread
    if (poll(&output, 1, 0) > 0 && output.revents & POLLOUT) std::fflush(stdout);
}

void g_print_version() {
    print_version(system_version, build);
}
void g_shutdown_app() {
    begin_process_end();
    // Ends a process whose end stands still, too, as on a disk that no longer answers.
    alarm(quorvane::longest_end.count());
    CGServerManager::instance()->shutdown();
}

int g_run_app(int argc, char** argv, _TGStartupInfo* startupInfo) {
    std::printf("Entered g_run_app: ");
    print_arguments(argc, argv);
    if (!startupInfo) return -1;
    const _TGStartupInfo& startup = *startupInfo;
    if (startup.ParseResult == CMDLPR_ERROR || !startup.iExistsCSHost || !startup.iExistsCSPort ||
        !startup.iExistsCSApp)
        print_usage(program_name);

    const char* mode = std::getenv("VTRX_QS_CONN_STARTUP_DEFAULT");
    if (mode && std::strcmp(mode, "0") == 0) g_conn_startup_mode = CONN_NETWORK_THREAD;
    conn_threaded_fast_poll_enabled = 1;
    comlib_set_print_func(nullptr, commlibPrintCallback);
    if (conn_startup_ex(argc, argv, 5, g_conn_startup_mode) < 0) {
        _traceHigh("Can't initialize socket layer\n");
        std::exit(1);
    }
    SVKLayer_AppLiveStatusChanged(ODW_APP_STATUS_SERVICE_UNAVAILABLE);
    InitLogHeader();

    const char* application = startup.szKestrinAppName;
    events().initialize(application);
    events().message(4003, application);
    _traceHigh(" [main] Command line options: cfg_host='%s'; cfg_port='%d'; app='%s'\n",
               startup.szKestrinHost, startup.iKestrinPort, application);
    if (startup.iKestrinPort == 0) {
        events().message(6082, "Command line", "port", "0");
        return -1;
    }
    ConfVerboseOn();
    ConfSetErrorPrintFunction(kestrinlib_print);

    const int result = CGServerManager::instance()->run(
        {CFGQuorvane, startup.szKestrinHost, startup.iKestrinPort, application, argc, argv});

    events().message(1000, application);
    events().message(5063);
    ConfCleanup();
    if (result == 0) Close_SVKLayer();  // an orderly end; without it the agent starts the server again
    return 0;
}

void end_process(int exit_code) {
    begin_process_end();
    comlib_set_print_func(nullptr, nullptr);
    CGQVLogSystem::destroy_instance();
    static std::promise<void> printed;
    std::thread([] {
        std::fflush(stdout);
        printed.set_value();
    }).detach();
    printed.get_future().wait_until(end_deadline());
    _exit(exit_code);  // exit() would wait for whoever doesn't read standard output
}
