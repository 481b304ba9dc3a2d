// A log record on its way to the tables of the log database: one row for the message, one for each attribute.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "logging/log_record.h"
#include "server/log_database/tables/letters.h"

struct LogRow {
    struct Attribute {
        uint64_t id;  // of its own, in schema 7.0
        std::string name, value;
    };

    TLogMessage message;
    std::vector<Attribute> attributes;
    uint64_t id = 0;
    time_t written = 0;

    bool read(std::string_view packed_record);  // false: it is none
    Letters letters() const;                    // the most foreign of its texts
    // For a database that refuses them as they came.
    void convert_foreign_texts();  // to UTF-8
    void replace_letters();        // every byte beyond ASCII becomes a question mark
    void mask();  // what was logged becomes as many x, the text as well as the values of attributes
};
