// An application with classes and an event that are called like some of the system's own. Each keeps its own:
// the log and the database go on, and no call goes astray.
#include <cstdio>
#include <memory>
#include <string>

#include "connection/connlib.h"
#include "database/database.h"
#include "foundation/lists/kvlist.h"
#include "foundation/text/heap_strings.h"
#include "logging/log_server.h"
#include "peers/startup.h"

// Gathers the traces that the classes below leave and is printed last, after the log is
// disconnected, so its lines stand together at the end.
std::string called;

// Nothing in this file calls start(), so "wrong" gets into the output only if a call meant for
// another class of the same name lands here.
#define CLASS(name)                                      \
    struct name {                                        \
        virtual ~name() { called += "~" #name "\n"; }    \
        virtual void write() { called += #name "\n"; }   \
        virtual void start(int) { called += "wrong\n"; } \
    };
CLASS(Console)
CLASS(Session)
CLASS(Worker)
CLASS(LogFile)
CLASS(Request)
CLASS(Batch)

template <class... Classes>
void use() {
    (std::make_unique<Classes>()->write(), ...);
}

bool is_answered = false;

// main sets up the connection, log and database itself instead of calling g_startup, so these
// hooks have nothing to do.
int g_run_app(int, char**, _TGStartupInfo*) {
    return 0;
}
void g_print_version() {}
void g_shutdown_app() {}
extern "C" int logMessageL(int, ...) {
    return 0;
}

int main(int, char** argv) {
    ConnStartup(CONN_PROVIDER_DEFAULT, CONN_SINGLE_THREADED, nullptr);
    auto* application = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    StringReplace(&application->name, "namesakes");
    TKVListFree(application->options);
    // The argument is spliced inside the quotes: "a.log" gives
    // ("log"=("standard"="stdout,a.log")).
    application->options =
        TKVListFromString((std::string("(\"log\"=(\"standard\"=\"stdout,") + argv[1] + "\"))").c_str());
    CGLogServer log;
    log.open(application, nullptr, nullptr, nullptr, nullptr,
             "\nLMS|namesakes|1\n11003|4|X|My number is %d\n");
    log.configure(application, nullptr);
    // Fills the format given to open(), so the text is "My number is 5".
    log.message(11003, 5);

    // A database whose worker program isn't there.
    DInitTarnwickThread(log.get_handler(), nullptr);
    DSetThreadOption("tarnwick", "postgre_name", "/nowhere");
    auto* access_point = static_cast<CfgApplication*>(ConfAllocObjectEx(CFGApplication));
    TKVListFree(access_point->userProperties);
    access_point->userProperties =
        TKVListFromString("(\"default\"=(\"dbengine\"=\"postgre\",\"dbname\"=\"a\"))");
    DOPENSERVERPARAM how{};
    how.size = sizeof how;
    how.mode = DB_ASYNC;
    how.flags = DB_CONFIGURE;
    how.nclients = 1;
    how.application = application;
    how.db_access_point = access_point;
    // Whichever event comes first ends the wait below, a failure as well as a success.
    how.fnDispatch = [](DEvent* event) {
        std::printf("%s\n", DGetMessageName(event->nMsgID));
        is_answered = true;
        return 0L;
    };
    const int database = DOpenServerX(&how);
    while (!is_answered) ConnPoll(CONN_POLL_ALL, 100, nullptr);
    DCloseServer(database);
    // Stopped before the objects it was given are freed and before the log whose handler it holds
    // is disconnected.
    DStopTarnwickThread(0);
    for (CfgApplication* each : {application, access_point}) ConfFreeObject(CFGApplication, each, 0);

    // The temporaries live until the whole fold ends: first come Console to Batch, then ~Batch
    // back to ~Console.
    use<Console, Session, Worker, LogFile, Request, Batch>();
    log.disconnect();
    std::fputs(called.c_str(), stdout);
    return ConnCleanup(nullptr);
}
