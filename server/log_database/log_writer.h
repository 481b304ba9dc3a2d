// Brings the waiting log records into the tables, each of them once: a batch is a transaction, and leaves the
// queue when the database has answered its commit. What follows when the database refuses one stands in
// course.h.
#pragma once

#include <chrono>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "server/log_database/connection.h"
#include "server/log_database/filter.h"
#include "server/log_database/log_queue.h"
#include "server/log_database/record_ids.h"
#include "server/log_database/refusal_report.h"

struct LogWriterSettings {
    DatabaseType engine;
    bool wide;   // the database has wide texts
    bool bound;  // insert with prepared statements
    int id_range, id_range_growth;
};

class LogWriter {
public:
    // `set_aside`: the second queue, for records that the database refuses while it takes others. Its batches
    // begin with samples.
    LogWriter(LogQueue& queue, LogQueue& set_aside, const CGQVFilterManager& filter, unsigned long own_dbid,
              RefusalReport::Alarm alarm);

    // Writes until the connection is lost or must end, or until another one may do better, as this one has
    // taken nothing for long. False: it is lost.
    bool serve(DatabaseConnection& connection, const LogWriterSettings& settings);
    // Whether the last connection stored something, or had nothing to store.
    bool was_useful() const { return !in_vain_since_; }

private:
    using Answer = DatabaseConnection::Answer;
    struct Result {
        Course::Outcome outcome;
        std::string reason = {};  // the database's
    };
    using Clock = std::chrono::steady_clock;
    enum class State { asks_for_schema, writes, lost, in_vain };

    // Rows for a prepared statement.
    struct Binding {
        Binding() {}  // not left to the compiler: clang doesn't know a defaulted one within this class
        ~Binding() { DDestroyBindingData(&rows); }
        int id = -1;
        DBindingData rows{};
    };

    bool is_over() const { return state_ == State::lost || state_ == State::in_vain; }
    Answer wait();
    void hold_out(const std::string& reason);

    void find_schema();
    void prepare_inserts();
    bool prepare(Binding& binding, const std::string& statement, std::span<const LogColumn> columns);
    bool reserve_ids(size_t count);
    bool give_ids();

    std::vector<LogBatch*> next();
    LogBatch* next_set_aside();
    void store(LogQueue& from, const std::vector<LogBatch*>& batches);
    std::optional<Result> settle_doubt(LogQueue& from, LogBatch& batch);
    bool wait_for_end(const FirstRow& sent, const LogRow& row);
    void finish(LogQueue& from, const LogBatch& batch);
    void follow(LogQueue& from, LogBatch& batch, const Result& result);

    Result try_record(const LogBatch& batch);
    Answer try_row();
    Result send(LogQueue& from, const std::vector<LogBatch*>& batches);
    bool send_rows(const LogBatch& batch, FirstRow& first);
    void send_row();
    void send_bound_rows();

    LogQueue& queue_;
    LogQueue& set_aside_;
    const CGQVFilterManager& filter_;
    ClockIds clock_ids_;
    Judge judge_;
    RefusalReport report_;

    // Of the present connection.
    DatabaseConnection* connection_ = nullptr;
    LogWriterSettings settings_{};
    State state_ = State::lost;
    LogSchema schema_ = LogSchema::v6x;
    std::optional<LogStatements> statements_;
    std::optional<Binding> messages_, attributes_;  // both or none
    RangeIds range_ids_;
    int id_range_ = 0;
    bool refuses_foreign_bytes_ = false;              // texts that aren't UTF-8 lose theirs from the start
    size_t bound_bytes_ = 0;                          // in a request; fewer where the database is slow
    std::optional<Clock::time_point> in_vain_since_;  // it takes nothing

    // Of the present transaction.
    LogRow row_;
    size_t rows_ = 0;
    bool is_row_sent_ = false;
    bool is_row_utf8_ = true;  // as it came

    bool is_turn_of_new_ = false;
    LogRow good_row_;                // that was stored last
    Clock::time_point next_sample_;  // of those set aside
    std::minstd_rand random_;
};
