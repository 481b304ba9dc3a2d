// One transaction: the rows of some batches on their way into the tables, up to the answer to its commit. Or
// a single row, to hear what the database says.
#pragma once

#include <string>
#include <vector>

#include "server/log_database/filter.h"
#include "server/log_database/queue/log_queue.h"
#include "server/log_database/tables/log_tables.h"

class LogTransaction {
public:
    // What becomes of texts that a database may refuse for their letters.
    enum class Texts {
        as_they_came,
        converted,  // those in foreign letters become UTF-8
        plain,      // nothing but ASCII is left
    };
    struct Result {
        Course::Outcome outcome;
        std::string reason = {};  // the database's
        Letters letters = {};     // the most foreign that were sent
    };

    LogTransaction(LogTables& tables, const CGQVFilterManager& filter) : tables_(tables), filter_(filter) {}

    Result store(LogQueue& from, const std::vector<LogBatch*>& batches, Texts texts);
    // The last record that was stored; null when it is none that the tables are meant to have.
    const LogRow* last_row() const { return is_row_sent_ ? &row_ : nullptr; }

    // The database doesn't keep the row.
    static LogTables::Answer try_row(LogTables& tables, const LogRow& row);

private:
    bool send(const LogBatch& batch, Texts texts);
    Result commit(LogQueue& from, const std::vector<LogBatch*>& batches);

    LogTables& tables_;
    const CGQVFilterManager& filter_;
    LogRow row_;
    bool is_row_sent_ = false;
    size_t rows_ = 0;
    std::vector<FirstRow> first_rows_;  // of each batch
    Letters letters_ = Letters::ascii;
};
