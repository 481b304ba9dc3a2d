#include "workers/framework/program.h"

#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <new>

#include "connection/connlib.h"
#include "database/protocol/protocol.h"
#include "foundation/text/print_hook.h"
#include "foundation/version.h"
#include "workers/framework/hub_link.h"
#include "workers/framework/log.h"
#include "workers/framework/worker.h"

namespace {

int print_to_log(void*, int, const char* format, va_list arguments) {
    if (Verbose > 2) vdblog(format, arguments);
    return 1;
}

void ship_log(const std::string& text) {
    MessageOwner log(msg_create(MSG_DBLOG));
    msg_add_string_attrib(log.get(), SATR_LOG, text.c_str());
    fnSendToClient(std::move(log));
}

std::string versions(const IDBManager& manager) {
    std::string text = std::string("Dravel for ") + manager.GetVendorName() + '\n';
    const auto add = [&text](std::string label, const char* version) {
        label.resize(27, ' ');
        text += label + version + '\n';
    };
    add("Dravel version:", manager.GetVersion());
    add("DB Common part version:", system_version);
    add("Vendor supported versions:", manager.GetVendorVersion());
    return text;
}

int serve(const WorkerArguments& arguments, IDBManager& manager) {
    fputs("Set parameters: ", stderr);
    for (int i = 1; i <= WorkerArguments::count; i++)
        fprintf(stderr, i < WorkerArguments::count ? "[%d]," : "[%d]\n", i);
    Verbose = arguments.verbose;
    Debug = arguments.debug;
    open_log(manager.GetVendorName(), arguments.identity, ship_log);
    dblog("\n%sProcess ID:                %d\nBuild on 'i686-linux-rhe5'\n", versions(manager).c_str(),
          getpid());
    const int socket = connect_to_hub(arguments.host, arguments.port);
    if (socket < 0) {
        fatalerror("Cannot connect to multiserver , host '%s', port '%d'\n", arguments.host.c_str(),
                   arguments.port);
        return arguments.client_number;
    }
    dblog("Connection to multiserver created, host '%s', port '%d', socket '%d'\n", arguments.host.c_str(),
          arguments.port, socket);
    try {
        Worker(arguments, manager).serve();
    } catch (const std::bad_alloc&) {
        if (Verbose <= 3) fprintf(stderr, "\nDravel %s ERROR: Out of memory.\n", arguments.identity.c_str());
    }
    close_hub_link();
    return hub_failed() ? 1 : 0;
}

// Service managers tell all processes of a service to end at once, while the application still has rows to
// store. It may also be gone, and have left us alone with a statement that takes hours.
void end_for_application(int signal, siginfo_t* sent, void*) {
    if (sent->si_pid == getppid()) _exit(128 + signal);
    static volatile sig_atomic_t is_told = false;  // some repeat it until we are gone
    if (!is_told) alarm(30);
    is_told = true;
}

}  // namespace

int dravel(int argc, char** argv, char**, IDBManager* manager) {
    if (conn_startup() < 0) {
        fatalerror("Cannot initialize network layer\n");
        return 1;
    }
    comlib_set_print_func(nullptr, print_to_log);
    signal(SIGPIPE, SIG_IGN);
    struct sigaction end {};
    end.sa_flags = SA_SIGINFO | SA_RESTART;
    end.sa_sigaction = end_for_application;
    for (const int each : {SIGHUP, SIGINT, SIGTERM}) sigaction(each, &end, nullptr);
    int result = 0;
    if (argc <= WorkerArguments::count)
        fputs(versions(*manager).c_str(), stderr);
    else
        result = serve(WorkerArguments(argv), *manager);
    dblogexit();
    conn_cleanup();
    return result;
}
