// What is sent to the log database, for each of its schemas and each engine: inserts as texts, the same as
// prepared statements with their values, and the questions about schema and message ids.
#pragma once

#include <array>
#include <functional>
#include <span>
#include <string>

#include "database/protocol/protocol.h"
#include "server/log_database/tables/log_row.h"

// 6.x has neither attributes nor ids of its own, 7.0 takes ours, 8.0 gives them out.
enum class LogSchema { v6x, v70, v80 };

struct LogColumn {
    const char* name;
    char placeholder;
    int type, size;  // as bindings are told
};

class LogStatements {
public:
    static bool knows(DatabaseType engine);

    // `wide`: the database counts 255 characters to a text, not bytes, and has wide ones.
    LogStatements(DatabaseType engine, LogSchema schema, bool wide, bool bound);

    std::string version_query() const;  // gives "7.0", "8.0" or nothing as PARAM_VALUE

    std::string range_call(int size) const;  // asks for so many message ids; gives the first and the last as
    std::string first_id() const { return parameter("aFirstId"); }
    std::string last_id() const { return parameter("aMaxId"); }

    std::string insert(const LogRow& row) const;
    std::string insert(const LogRow& row, const LogRow::Attribute& attribute) const;
    // Gives the ID if it is there with a record that was logged between these times. (Another hub's may have
    // got it, after the database was set back.)
    std::string stored(uint64_t id, time_t from, time_t to) const;

    // For transactions whose end nobody heard of; empty where the engine has nothing like it. Once one that
    // has taken the lock has come true or hasn't, the question gives an ID.
    std::string lock(uint64_t id) const;
    std::string is_unlocked(uint64_t id) const;
    // Makes the database say now what it would only say at the commit.
    std::string check_now() const;

    // Prepared: the statement, empty when there is none for this engine and schema; its placeholders; and the
    // values that a row puts in their places, in the same order.
    std::string message_binding() const;
    std::string attribute_binding() const;
    std::span<const LogColumn> message_columns() const;
    std::span<const LogColumn> attribute_columns() const;
    using AddValue = std::function<void(const char*)>;
    void bind(const LogRow& row, const AddValue& add) const;
    void bind(const LogRow& row, const LogRow::Attribute& attribute, const AddValue& add) const;

    struct Engine;
    struct Value;

private:
    std::string complete(const std::string& start, std::span<const Value> values) const;
    void bind(std::span<const Value> values, const AddValue& add) const;
    void append(std::string& statement, const Value& value) const;
    void append_text(std::string& statement, const char* text) const;
    std::string_view fitting(const char* text) const;
    const char* date(time_t time) const;
    std::string parameter(const char* name) const;

    const Engine& engine_;
    const LogSchema schema_;
    const bool wide_, bound_;
    const std::string message_start_, attribute_start_;  // the inserts, up to their first value

    struct Date {
        time_t time;
        char text[32];
    };
    mutable std::array<Date, 8> dates_{};  // most records are of the last seconds
};
