// The options of the thread that serves database workers: section "TarnwickThread" of an application's
// options. Keys are paths, since most options lie in a list of their own:
//
//     tarnwick/postgre_name = ./dravel_postgre_64        a plain postgre_name is ignored
//
// options.cpp has the table of them all.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "foundation/lists/kvlist.h"

class ServerOptions {
public:
    ServerOptions();

    // From an application's options. Gives the keys and values that are refused; these options stay as they
    // were.
    std::vector<std::pair<std::string, std::string>> load(const TKVList* application);
    enum class Set { Done, Refused, Unknown };
    Set set(const std::string& path, const char* value);

    const std::string& text(const std::string& name) const;  // of "tarnwick", as workers read it
    int number(const std::string& name) const;

    int debug = 0;    // developer's traces up to this level
    int verbose = 0;  // 2 and 3: more log events

    const std::string& program(int database_type) const;  // that works such a database
    std::string vendor(int database_type) const;          // for people
    // What workers of this type find in the list "dravel" of the access point unless that says otherwise.
    KVListOwner worker_defaults(int database_type) const;

private:
    std::vector<std::string> values_;  // as the table
};
