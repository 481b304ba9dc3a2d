#include "server/log_database.h"

#include "server/events.h"
#include "server/log_database/options.h"

LogDatabase& log_database() {
    static LogDatabase database;
    return database;
}

void LogDatabase::follow(LogDatabaseSettings now) {
    const bool is_on = read_log_database_options(*now.application).db_storage;
    if (is_on && !is_on_) events().message(11002);
    is_on_ = is_on;
}

void LogDatabase::store(std::string_view) {}

void LogDatabase::stop() {
    is_on_ = false;
}
