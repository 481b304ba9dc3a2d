#include <csignal>

#include "peers/startup.h"
#include "server/program.h"

int main(int argc, char** argv) {
    std::signal(SIGPIPE, SIG_IGN);  // a subscriber that goes away must not take the server with it
    print_banner(argc, argv);
    end_process(g_startup(10000, 20000, argc, argv));
}
