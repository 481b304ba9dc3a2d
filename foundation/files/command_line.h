// The command line of a server program, "-host H -port P -app A" or "-version", and what it prints for it.
#pragma once

#include <cstddef>

// 0: a full command line; 1: the version is asked for; 3: neither. Host and name hold 256 bytes.
int parse_cmd_line(int argc, char** argv, char* cfg_host, int* cfg_port, char* cfg_app_name);

[[noreturn]] void print_usage(const char* program);  // both end the process with status 255
[[noreturn]] void print_version(const char* version, const char* build);

namespace quorvane {

char* compose_notice(int year, char* buffer, size_t size);  // the rights notice; null when it doesn't fit
void print_banner(const char* program, const char* version, int year);

}  // namespace quorvane

const char* gservicelib_get_version_info();

// Any program's "-name value" arguments.
const char* ParamGetValue(int argc, char** argv, const char* pszParam, const char* pszDefaultValue);
int ParamIsPresent(int argc, char** argv, const char* pszParam);  // 1 or 0
