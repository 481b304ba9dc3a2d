#include <malloc.h>

#include <csignal>
#include <cstdio>
#include <system_error>

#include "foundation/threads/process_end.h"
#include "peers/startup.h"
#include "server/events.h"
#include "server/program.h"

int main(int argc, char** argv) {
    // Else the memory of large messages, once there were some, comes from where it can't be given back.
    mallopt(M_MMAP_THRESHOLD, 256 << 10);
    quorvane::end_at_signal(SIGALRM);  // an end that takes too long
    std::signal(SIGPIPE, SIG_IGN);     // a subscriber that goes away must not take the server with it
    std::setvbuf(stdout, nullptr, _IOFBF, 1 << 16);  // until the log has a thread that can wait for it
    print_banner(argc, argv);
    int exit_code = 1;
    try {
        exit_code = g_startup(10000, 20000, argc, argv);
    } catch (const std::system_error& refusal) {
        events().message(2001, refusal.what());
    }
    end_process(exit_code);
}
