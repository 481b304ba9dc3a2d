// Brings the waiting log records into the tables, each of them once: a batch is a transaction, and leaves the
// queue when the database has answered its commit. What follows when the database refuses one stands in
// course.h.
#pragma once

#include <chrono>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "server/log_database/filter.h"
#include "server/log_database/queue/log_queue.h"
#include "server/log_database/refusal_report.h"
#include "server/log_database/tables/log_tables.h"
#include "server/log_database/tables/log_transaction.h"

class LogWriter {
public:
    // `set_aside`: the second queue, for records that the database refuses while it takes others. Its batches
    // begin with samples.
    LogWriter(LogQueue& queue, LogQueue& set_aside, const CGQVFilterManager& filter, unsigned long own_dbid,
              RefusalReport::Alarm alarm);

    // Writes until the connection is lost or must end, or until another one may do better, as this one has
    // taken nothing for long. False: it is lost.
    bool serve(DatabaseConnection& connection, const LogTablesSettings& settings);
    // Whether the last connection stored something, or had nothing to store.
    bool was_useful() const { return !in_vain_since_; }

private:
    using Answer = DatabaseConnection::Answer;
    using Result = LogTransaction::Result;
    using Clock = std::chrono::steady_clock;

    bool is_over() const { return tables_->is_lost() || is_in_vain_; }
    void hold_out(const std::string& reason);
    void find_schema();

    std::vector<LogBatch*> next();
    LogBatch* next_set_aside();
    void store(LogQueue& from, const std::vector<LogBatch*>& batches);
    std::optional<Result> settle_doubt(LogQueue& from, LogBatch& batch);
    bool wait_for_end(const FirstRow& sent, LogRow row);
    Result try_record(const LogBatch& batch);
    Result send(LogQueue& from, const std::vector<LogBatch*>& batches);
    void follow(LogQueue& from, LogBatch& batch, const Result& result);

    LogQueue& queue_;
    LogQueue& set_aside_;
    const CGQVFilterManager& filter_;
    ClockIds clock_ids_;
    Judge judge_;
    RefusalReport report_;

    std::optional<LogTables> tables_;  // while a connection is served
    bool is_schema_known_ = false;
    bool is_in_vain_ = false;
    std::optional<Clock::time_point> in_vain_since_;  // the database takes nothing

    std::string database_;  // which one the last connection led to
    int conversions_ = 0;  // that made it take what it had refused, and it took nothing like that without one

    bool is_turn_of_new_ = false;
    LogRow good_row_;                // that was stored last
    Clock::time_point next_sample_;  // of those set aside
    std::minstd_rand random_;
};
