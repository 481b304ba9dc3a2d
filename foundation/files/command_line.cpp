#include "foundation/files/command_line.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "foundation/text/gprintf.h"
#include "foundation/text/safe.h"
#include "foundation/version.h"

using namespace quorvane;

int parse_cmd_line(int argc, char** argv, char* cfg_host, int* cfg_port, char* cfg_app_name) {
    enum Result { normal_operation = 0, version = 1, wrong = 3 };
    constexpr size_t text_size = 256;
    cfg_host[0] = cfg_app_name[0] = '\0';
    *cfg_port = 0;

    if (argc == 2)
        return safe_stricmp(argv[1], "-version") == 0 || strcmp(argv[1], "-V") == 0 ? version : wrong;
    if (argc != 7) return wrong;
    if (safe_stricmp(argv[1], "-host") != 0) return wrong;
    format_text(cfg_host, text_size, "%s", argv[2]);
    if (safe_stricmp(argv[3], "-port") != 0) return wrong;
    *cfg_port = atoi(argv[4]);
    if (safe_stricmp(argv[5], "-app") != 0) return wrong;
    format_text(cfg_app_name, text_size, "%s", argv[6]);
    return normal_operation;
}

void print_usage(const char* program) {
    printf("USAGE: \n  (1) get version:\n    %s %s\n", program, "-version");
    printf("  (2) normal operation:\n    %s %s <host> %s <port> %s <application>\n\n", program, "-host",
           "-port", "-app");
    exit(-1);
}

void print_version(const char* version, const char*) {
    printf("Version %s\n", version);
    exit(-1);
}

char* quorvane::compose_notice(int year, char* buffer, size_t size) {
    const int length = buffer ? snprintf(buffer, size, "Copyright (c) %d, the makers of Quorvane", year) : -1;
    return length >= 0 && static_cast<size_t>(length) < size ? buffer : nullptr;
}

void quorvane::print_banner(const char* program, const char* version, int year) {
    char notice[100];
    compose_notice(year, notice, sizeof notice);
    printf("%s, version %s\n%s\n\n", program, version, notice);
}

const char* gservicelib_get_version_info() {
    static const std::string version = std::string(system_version) + " mt";
    return version.c_str();
}

const char* ParamGetValue(int argc, char** argv, const char* pszParam, const char* pszDefaultValue) {
    for (int i = 1; i < argc - 1; i++)
        if (strcmp(argv[i], pszParam) == 0) return argv[i + 1];
    return pszDefaultValue;
}

int ParamIsPresent(int argc, char** argv, const char* pszParam) {
    for (int i = 1; i < argc; i++)
        if (strcmp(argv[i], pszParam) == 0) return 1;
    return 0;
}
