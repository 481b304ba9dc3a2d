#include "database/server/options.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <iterator>

#include "database/protocol/protocol.h"
#include "foundation/text/safe.h"

namespace {

#if INTPTR_MAX == INT32_MAX
#define WORKER(vendor) "./dravel_" vendor "_32"
#else
#define WORKER(vendor) "./dravel_" vendor "_64"
#endif

enum Kind {
    text,
    file,
    number,
    on_off,
    yes_no,
    one_zero,
    true_false
};  // the last four are told in this form

struct Option {
    const char* path;
    Kind kind;
    const char* value;  // unless it is set
    int least = 0;
    int most = INT_MAX;
};
constexpr Option options[] = {
    // The address on which workers are served, and to which they are told to connect.
    {"tarnwick/host", file, "localhost"},
    {"tarnwick/dbprocesses_per_client", number, "1", 1},    // when an open asks for none
    {"tarnwick/db-request-timeout", number, "0", INT_MIN},  // seconds; 0 and below: none
    {"tarnwick/client_stop_timeout", number, "30"},         // seconds to register, and to end
    // The program for each kind of database; the first for all others.
    {"tarnwick/dbprocess_name", file, WORKER("msql")},
    {"tarnwick/oracle_name", file, WORKER("oracle")},
    {"tarnwick/informix_name", file, WORKER("informix")},
    {"tarnwick/postgre_name", file, WORKER("postgre")},
    {"tarnwick/sybase_name", file, WORKER("sybase")},
    {"tarnwick/db2_name", file, WORKER("db2")},
    {"tarnwick/msql_name", file, WORKER("msql")},
    {"tarnwick/sqlite_name", file, WORKER("sqlite")},
    // Passed on to the workers.
    {"tarnwick/stored_proc_result_table", text, "0"},  // read after each procedure; 0: none
    {"tarnwick/autocommit", on_off, "on"},
    {"tarnwick/oracle_bind", on_off, "off"},
    {"tarnwick/tran_batch_mode", one_zero, "0"},
    {"tarnwick/ignore_dbname", yes_no, "no"},
    {"tarnwick/reconnect_timeout", number, "3600"},
    {"tarnwick/mssql/max-binding-memory", number, "250", 1},
    {"tarnwick/mssql/utf8-ucs2", true_false, "false"},
    // Prints a worker's counters when it is released, from debug level 1 on.
    {"tarnwick/dump_connection", one_zero, "1"},
};

// They once chose between ways to serve the workers.
constexpr const char* without_effect[] = {"polldbthread", "assumesigchldnowait"};

constexpr const char* yes[] = {"on", "yes", "1", "true", "y"};
constexpr const char* no[] = {"off", "no", "0", "false", "n"};

struct Vendor {
    int type;
    const char* program;
    const char* name;
};
constexpr Vendor vendors[] = {
    {DATABASE_SYBASE, "sybase_name", "Sybase"},
    {DATABASE_ORACLE, "oracle_name", "Oracle"},
    {DATABASE_DB2, "db2_name", "DB2"},
    {DATABASE_INFORMIX, "informix_name", "Informix"},
    {DATABASE_MSSQL, "msql_name", "MS SQL"},
    {DATABASE_POSTGRESQL, "postgre_name", "PostgreSQL"},
    {DATABASE_CASSANDRA, "dbprocess_name", "Cassandra"},
    {DATABASE_SQLITE, "sqlite_name", "SQLite"},
};
const Vendor* vendor_of(int type) {
    const auto* found = std::find_if(std::begin(vendors), std::end(vendors),
                                     [type](const Vendor& vendor) { return vendor.type == type; });
    return found == std::end(vendors) ? nullptr : found;
}

template <size_t Count>
bool is_one_of(const char* const (&texts)[Count], const char* value) {
    return std::any_of(std::begin(texts), std::end(texts),
                       [value](const char* text) { return !safe_stricmp(text, value); });
}

// The value as it is kept, or nothing when the option can't have it.
const char* accepted(const Option& option, const char* value) {
    switch (option.kind) {
        case text:
            return value;
        case file:
            return *value ? value : nullptr;
        case number: {
            char* end;
            errno = 0;
            const long read = std::strtol(value, &end, 10);
            return end != value && !errno && read >= option.least && read <= option.most ? value : nullptr;
        }
        default: {
            constexpr const char* forms[][2] = {{"off", "on"}, {"no", "yes"}, {"0", "1"}, {"false", "true"}};
            const bool is_yes = is_one_of(yes, value);
            return is_yes || is_one_of(no, value) ? forms[option.kind - on_off][is_yes] : nullptr;
        }
    }
}

size_t position_of(const std::string& path) {
    return size_t(
        std::find_if(std::begin(options), std::end(options),
                     [&](const Option& option) { return !safe_stricmp(option.path, path.c_str()); }) -
        std::begin(options));
}

}  // namespace

ServerOptions::ServerOptions() {
    for (const Option& option : options) values_.emplace_back(option.value);
}

ServerOptions::Set ServerOptions::set(const std::string& path, const char* value) {
    const std::pair<const char*, int*> levels[] = {{"debug", &debug}, {"verbose", &verbose}};
    for (const auto& [name, level] : levels)
        if (!safe_stricmp(path.c_str(), name)) return *level = std::atoi(value), Set::Done;
    if (is_one_of(without_effect, path.c_str())) return Set::Done;
    const size_t position = position_of(path);
    if (position == values_.size()) return Set::Unknown;
    const char* kept = accepted(options[position], value);
    if (!kept) return Set::Refused;
    values_[position] = kept;
    return Set::Done;
}

std::vector<std::pair<std::string, std::string>> ServerOptions::load(const TKVList* application) {
    std::vector<std::pair<std::string, std::string>> refused;
    const TKVList* section = TKVListGetListValueU(application, "TarnwickThread");
    for (const TKVPair* pair = section ? section->list : nullptr; pair; pair = pair->kv_next)
        if (pair->type == KVTypeString && set(pair->key, pair->_value._string_value) == Set::Refused)
            refused.emplace_back(pair->key, pair->_value._string_value);
    return refused;
}

const std::string& ServerOptions::text(const std::string& name) const {
    return values_.at(position_of("tarnwick/" + name));
}

int ServerOptions::number(const std::string& name) const {
    return std::atoi(text(name).c_str());
}

const std::string& ServerOptions::program(int database_type) const {
    const Vendor* vendor = vendor_of(database_type);
    return text(vendor ? vendor->program : "dbprocess_name");
}

std::string ServerOptions::vendor(int database_type) const {
    const Vendor* vendor = vendor_of(database_type);
    return vendor ? vendor->name : text("dbprocess_name");
}

KVListOwner ServerOptions::worker_defaults(int database_type) const {
    if (database_type != DATABASE_MSSQL) return nullptr;
    KVListOwner defaults(TKVListCreate());
    TKVListAddInt(defaults.get(), "max-binding-memory", number("mssql/max-binding-memory"));
    TKVListAddString(defaults.get(), "utf8-ucs2", text("mssql/utf8-ucs2").c_str());
    return defaults;
}
