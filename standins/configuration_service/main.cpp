#include <cstdio>
#include <cstdlib>

#include "standins/configuration_service/service.h"

int main(int argc, char** argv) {
    if (argc < 3 || argc > 4) {
        fputs(
            "usage: configuration_service FILE DBID [PORT]\n"
            "  FILE  what to serve; README.md tells how it is written\n"
            "  DBID  of the application in it that is this service\n"
            "  PORT  in place of that application's; 0 takes a free one\n",
            stderr);
        return 2;
    }
    std::optional<int> port;
    if (argc == 4) port = std::atoi(argv[3]);
    return run_service(argv[1], std::strtoul(argv[2], nullptr, 10), port);
}
