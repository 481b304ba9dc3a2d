// The tables of the log database, as one connection reaches them: which schema they have, the ids of new
// rows, and the way in for these.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "server/log_database/tables/connection.h"
#include "server/log_database/tables/record_ids.h"
#include "server/log_database/tables/statements.h"

struct LogTablesSettings {
    DatabaseType engine;
    bool wide;   // the database has wide texts
    bool bound;  // insert with prepared statements
    int id_range, id_range_growth;
    std::string database = {};  // tells it from others
};

class LogTables {
public:
    using Answer = DatabaseConnection::Answer;

    LogTables(DatabaseConnection& connection, const LogTablesSettings& settings, ClockIds& clock_ids);

    // First of all, and until the answer isn't "refused": finds out which schema they have.
    Answer find_schema();
    LogSchema schema() const { return schema_; }
    const LogStatements& statements() const { return *statements_; }
    DatabaseConnection& connection() { return connection_; }

    // Between two transactions only, as a rollback would make the database hand out the same ids again.
    Answer reserve_ids(size_t rows);
    bool give_ids(LogRow& row);  // false: it would take too long

    void insert(const LogRow& row);  // it may wait for others, to go with them
    void insert_waiting();
    Answer wait();                             // for the answer to all that was sent
    bool is_lost() const { return is_lost_; }  // the connection, or the time to wait

private:
    using Clock = std::chrono::steady_clock;
    // Rows for a prepared statement.
    struct Binding {
        Binding() {}  // not left to the compiler: clang doesn't know a defaulted one within this class
        ~Binding() { DDestroyBindingData(&rows); }
        int id = -1;
        DBindingData rows{};
    };

    Answer prepare_inserts();
    Answer prepare(Binding& binding, const std::string& statement, std::span<const LogColumn> columns);
    size_t waiting() const;

    DatabaseConnection& connection_;
    const LogTablesSettings settings_;
    bool is_lost_ = false;
    LogSchema schema_ = LogSchema::v6x;
    std::optional<LogStatements> statements_;
    std::optional<Binding> messages_, attributes_;  // both or none

    ClockIds& clock_ids_;
    RangeIds range_ids_;
    int id_range_;

    size_t most_bound_;              // bytes in a request; fewer where the database is slow
    size_t bound_ = 0;               // sent since the last answer
    Clock::time_point bound_since_;  // when the first of them were made
};
