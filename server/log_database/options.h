// What section "messages" of the application's options says about storing log records.
#pragma once

#include <string_view>
#include <vector>

#include "configuration/cfglib.h"

// With the defaults; the table in options.cpp has names and ranges.
struct LogDatabaseOptions {
    static constexpr long undecided = -1;  // nothing is stored, and nothing thrown away

    long db_storage = undecided;
    long dbthread = 1;          // the workers are our own; else those of an outside access server
    long db_binding = 0;        // rows go as prepared inserts, not as SQL texts
    long id_range = 2500;       // how many message ids the database is asked for at once
    long id_range_growth = 10;  // by how many percent more when they ran out

    // 0: none.
    long log_queue_size = 0;      // records that may wait
    long log_queue_exp_time = 0;  // seconds that they may wait
    long log_queue_response = 0;  // requests that the database may have unanswered
};

// What is absent or out of range counts as the default. What can't be read, as a misspelt "ture", is told and
// stays as it was before; so does an absent db_storage, since only who says "off" wants to lose what waits.
LogDatabaseOptions read_log_database_options(const CfgApplication& application,
                                             const LogDatabaseOptions& before);
std::vector<std::string_view> log_database_option_names();

// Options of section "log" that stand for one of section "TarnwickThread".
constexpr struct {
    const char *name, *stands_for;
} database_log_options[] = {{"x-dblib-debug", "debug"}, {"x-dblib-sql", "verbose"}};
