// What section "messages" of the application's options says about storing log records.
//
//     options["lmid-range"]    // its value, or its default; a name without a row doesn't compile
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "configuration/cfglib.h"
#include "foundation/lists/option.h"

inline constexpr auto messages_options = [] {
    using namespace quorvane;
    constexpr bool renews = true;  // the connection to the database, when it changes
    return std::to_array<Option>({
        {"request_queue_size", a_number, "300", 1, 10000},  // without effect
        // Without a default: what it was, and undecided at first.
        {"db_storage", on_or_off, nullptr, 0, 1, renews},
        // Of records that wait, for how many seconds, and of requests without an answer. 0: no limit.
        {"log-queue-size", a_number, "0", 0},
        {"log-queue-exp-time", a_number, "0", 0},
        {"log-queue-response", a_number, "0", 0, LONG_MAX, renews},
        // The workers are our own; else those of an outside access server.
        {"dbthread", on_or_off, "on", 0, 1, renews},
        // Rows go as prepared inserts, not as SQL texts.
        {"db_binding", on_or_off, "off", 0, 1, renews},
        // How many ids the database is asked for at once, and by how many percent more when they ran out.
        {"lmid-range", a_number, "2500", 1, 10000, renews},
        {"lmid-range-delta", a_number, "10", 0, 200, renews},
    });
}();

class LogDatabaseOptions {
public:
    static constexpr long undecided = -1;  // db_storage: nothing is stored, and nothing thrown away

    struct Row {
        consteval Row(const char* name) {
            while (std::string_view(messages_options.at(index).name) != name) index++;
        }
        size_t index = 0;
    };

    LogDatabaseOptions();  // the defaults

    long operator[](Row row) const { return values_[row.index]; }
    std::string listed() const;          // for people, a line for each
    std::string for_connection() const;  // those that renew it

    // What is absent or out of range counts as the default. What can't be read, as a misspelt "ture", is told
    // and stays as it was; so does an absent db_storage, since only who says "off" wants to lose what waits.
    void read(const CfgApplication& application);

private:
    std::array<long, messages_options.size()> values_;
};

// Options of section "log" that stand for one of section "TarnwickThread".
constexpr struct {
    quorvane::Option option;
    const char* stands_for;
} database_log_options[] = {{{"x-dblib-debug", quorvane::a_number, "0"}, "debug"},
                            {{"x-dblib-sql", quorvane::a_number, "0"}, "verbose"}};
