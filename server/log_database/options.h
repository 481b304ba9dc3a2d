// What section "messages" of the application's options says about storing log records.
#pragma once

#include "configuration/cfglib.h"

// What is absent or out of range counts as the default; the table in options.cpp has names, defaults and
// ranges.
struct LogDatabaseOptions {
    int db_storage;
    int dbthread;            // the workers are our own; else those of an outside access server
    int db_binding;          // rows go as prepared inserts, not as SQL texts
    int id_range;            // how many message ids the database is asked for at once
    int id_range_growth;     // by how many percent more when they ran out
    int request_queue_size;  // without effect

    // 0: none.
    unsigned long log_queue_size;      // records that may wait
    unsigned long log_queue_exp_time;  // seconds that they may wait
    unsigned long log_queue_response;  // requests that the database may have unanswered
};

LogDatabaseOptions read_log_database_options(const CfgApplication& application);
