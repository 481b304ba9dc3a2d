// A stand-in for Tarnwick, the server of databases: for hubs whose option dbthread is off.
#include "standins/tarnwick/tarnwick.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "foundation/text/print_hook.h"
#include "peers/silent_program.h"

using quorvane::Loop;

int main(int argc, char** argv) {
    if (argc < 2 || std::atoi(argv[1]) <= 0) {
        std::fputs(
            "tarnwick PORT [OPTION=VALUE]...\n\n"
            "The options are those of section TarnwickThread, as in\n"
            "  tarnwick/postgre_name=./dravel_postgre_64\n",
            stderr);
        return 2;
    }
    comlib_set_print_func(nullptr, nullptr);
    Loop loop;
    StandInTarnwick tarnwick(std::atoi(argv[1]));
    if (tarnwick.port() != std::atoi(argv[1])) {
        std::fprintf(stderr, "Port %s is taken\n", argv[1]);
        return 1;
    }
    for (int i = 2; i < argc; ++i) {
        const std::string option = argv[i];
        const size_t end = std::min(option.find('='), option.size());
        const std::string value = option.substr(std::min(end + 1, option.size()));
        if (tarnwick.server.options.set(option.substr(0, end), value.c_str())) continue;
        std::fprintf(stderr, "There is no such option, or it can't have this value: %s\n", argv[i]);
        return 2;
    }
    std::printf("Waiting for applications on port %d\n", tarnwick.port());
    std::fflush(stdout);
    while (true) loop.poll(3'600'000);
}
