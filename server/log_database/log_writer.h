// Brings the waiting log records into the tables, each of them once: a batch is a transaction, and leaves the
// queue when the database has answered its commit.
//
// What is refused goes again in halves until a record stands alone. It is dropped when it is refused once
// more after the database would have taken another one in its place; else the fault isn't in the records:
// they wait.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "server/log_database/connection.h"
#include "server/log_database/filter.h"
#include "server/log_database/log_queue.h"
#include "server/log_database/record_ids.h"

struct LogWriterSettings {
    DatabaseType engine;
    bool wide;   // the database has wide texts
    bool bound;  // insert with prepared statements
    int id_range, id_range_growth;
};

class LogWriter {
public:
    using Alarm = std::function<void(int event, const char* text)>;  // for the log and for subscribers
    LogWriter(LogQueue& queue, const CGQVFilterManager& filter, unsigned long own_dbid, Alarm alarm);

    // Writes until the connection is lost or must end.
    void serve(DatabaseConnection& connection, const LogWriterSettings& settings);

private:
    using Answer = DatabaseConnection::Answer;
    using Clock = std::chrono::steady_clock;
    enum class State { asks_for_schema, writes, lost };

    // Rows for a prepared statement.
    struct Binding {
        Binding() {}  // not left to the compiler: clang doesn't know a defaulted one within this class
        ~Binding() { DDestroyBindingData(&rows); }
        int id = -1;
        DBindingData rows{};
    };

    Answer wait();
    void find_schema();
    void prepare_inserts();
    bool prepare(Binding& binding, const std::string& statement, std::span<const LogColumn> columns);
    bool reserve_ids(size_t count);
    bool give_ids(uint64_t id);

    void store_together(const std::vector<LogBatch*>& batches);
    void store(LogBatch& batch);
    std::optional<bool> is_stored(const LogBatch& batch);
    Answer send(const std::vector<LogBatch*>& batches);
    bool send_rows(std::string_view records, bool is_plain, uint64_t& first_id);
    void send_row();
    void send_bound_rows();

    void finish(const LogBatch& batch);
    void remove(const LogBatch& batch);
    void begin_episode();
    void give_alarm();
    void refuse(LogBatch& batch, const Answer& answer);
    void judge(LogBatch& batch, const std::string& reason);
    bool would_take_another();

    LogQueue& queue_;
    const CGQVFilterManager& filter_;
    const Alarm alarm_;
    ClockIds clock_ids_;

    // Of the present connection.
    DatabaseConnection* connection_ = nullptr;
    LogWriterSettings settings_{};
    State state_ = State::lost;
    LogSchema schema_ = LogSchema::v6x;
    std::optional<LogStatements> statements_;
    std::optional<Binding> messages_, attributes_;  // both or none
    RangeIds range_ids_;
    int id_range_ = 0;
    bool refuses_foreign_bytes_ = false;  // texts that aren't UTF-8 lose theirs from the start

    // Of the present transaction.
    LogRow row_;
    size_t rows_ = 0;
    bool has_foreign_bytes_ = false;  // its last row

    LogRow good_row_;          // that was stored last
    bool is_careful_ = false;  // from the first refusal until all that was refused is stored or dropped
    bool is_alarm_given_ = false;
    Clock::time_point next_alarm_;
    std::string last_reason_;  // told already
};
