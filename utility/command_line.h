// The command line of brislet, with the input files that it names, as a list of operations.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "utility/exit_codes.h"

struct Credentials {
    std::string host, port, application, user, password;
    std::string timeout;  // of each request, in seconds
    std::string transport_port, transport_address;

    bool operator==(const Credentials&) const = default;
};

// One thing to do: a dump, a list of versions, or else an update.
struct Operation : Credentials {
    std::string dbid, type;
    bool is_dump = false, is_separate = false, lists_versions = false;
    std::vector<std::pair<std::string, std::string>> fields;  // names, in an update with the new values
    std::vector<std::pair<std::string, std::string>> filter;  // for the server, keys and values
    std::optional<std::string> any_case_name;                 // the object's, whatever its letter case
};

// Appends to `operations`. What the last of them lacks to log in, it has from the one before.
EUtilResultCode read_operations(const std::vector<std::string>& words, std::vector<Operation>& operations);

// Digits, and perhaps blanks behind them. Blanks alone are 0.
bool is_number(const std::string& text);
int to_number(const std::string& text);  // DBIDs above 2^31 keep their bits

inline constexpr char default_timeout[] = "500";
