#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "peers/startup.h"
#include "server/program.h"

// Without a standard stream, its number would go to a connection, which would then get what is printed.
static void open_missing_streams() {
    int descriptor;
    do descriptor = open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    if (descriptor >= 0) close(descriptor);
}

int main(int argc, char** argv) {
    open_missing_streams();
    std::signal(SIGPIPE, SIG_IGN);  // a subscriber that goes away must not take the server with it
    std::setvbuf(stdout, nullptr, _IOFBF, 1 << 16);  // until the log has a thread that can wait for it
    print_banner(argc, argv);
    end_process(g_startup(10000, 20000, argc, argv));
}
