/*
 * Writes the SQL for the log tables as each engine and schema wants it, with the values in it or
 * with placeholders for a prepared statement. A row becomes an array of values in the order of its
 * table of columns, and the same range cuts both to what the schema has, so that names,
 * placeholders and values stay in step. insert() makes literals of the values, while bind() hands
 * them over one by one as texts. Both cut long texts with fitting() and take dates from date(),
 * which keeps those it has written.
 */
#include "server/log_database/tables/statements.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <cstring>
#include <string_view>

#include "foundation/text/transcoder.h"

using std::string;
using std::string_view;

// How an engine writes what the others write in their own way; "?" stands for a date or a placeholder.
struct LogStatements::Engine {
    DatabaseType type;
    // A pattern for strftime(); the date expressions below have to read the parts in this same
    // order.
    const char* date;
    const char* date_literal;
    const char* bound_date_70;  // null: schema 7.0 can't be bound
    const char* bound_date_80;
    const char* attribute_id;                      // in schema 8.0; null where the table fills it in
    // With with_at, names get an @ in front; with in_a_row, range_call() passes no @out and
    // parameter() gives names in lower case.
    enum { with_at, plain, in_a_row } parameters;  // of procedures
};

// One field on its way into a statement. It only borrows its text, so the row has to outlive it.
struct LogStatements::Value {
    enum Kind { number, text, date } kind;
    // The number, or the seconds of a date.
    int64_t n;
    const char* s;

    // An id of 2^63 or more turns negative here and is written with a minus.
    Value(uint64_t id) : kind(number), n(static_cast<int64_t>(id)), s(nullptr) {}
    Value(int number) : kind(Value::number), n(number), s(nullptr) {}
    Value(const char* text) : kind(Value::text), n(0), s(text) {}
    // Only the pointer is kept, so a text with a zero byte inside counts up to that byte.
    Value(const string& text) : Value(text.c_str()) {}
    static Value time(time_t time) {
        Value value(static_cast<uint64_t>(time));
        value.kind = date;
        return value;
    }
};

namespace {

using Engine = LogStatements::Engine;
using Value = LogStatements::Value;

// PostgreSQL has no bound date for schema 7.0, so message_binding() is empty there and the rows go
// as SQL texts.
constexpr Engine engines[] = {
    {DATABASE_SYBASE, "%m/%d/%Y %H:%M:%S", "convert( datetime, '?', 101)", "convert( datetime, '?', 101)",
     "convert(datetime,'?',101)", nullptr, Engine::with_at},
    {DATABASE_ORACLE, "%d-%m-%Y %H:%M:%S", "TO_DATE('?','DD-MM-YYYY HH24:MI:SS')",
     "TO_DATE(?,'DD-MM-YYYY HH24 MI SS')", "TO_DATE(?,'DD-MM-YYYY HH24 MI SS')", "SQ_ATTR_ID.NEXTVAL",
     Engine::plain},
    {DATABASE_DB2, "%Y%m%d%H%M%S", "TIMESTAMP('?')", "TIMESTAMP('?')", "TIMESTAMP('?')", nullptr,
     Engine::plain},
    {DATABASE_INFORMIX, "%Y-%m-%d %H:%M:%S", "'?'", "'?'", "'?'", "SQ_ATTR_ID.NEXTVAL", Engine::in_a_row},
    {DATABASE_MSSQL, "%m/%d/%Y %H:%M:%S", "convert( datetime, '?', 101)", "convert( datetime, ?, 101)",
     "convert(datetime,?,101)", nullptr, Engine::with_at},
    {DATABASE_POSTGRESQL, "%Y-%m-%d %H:%M:%S", "'?'", nullptr, "?", "nextval('SQ_ATTR_ID')", Engine::plain},
};

constexpr int number_type = 4, text_type = 9, date_type = 10;
constexpr int text_size = 255;  // what the columns for texts hold

// values_of() gives the values in this same order. ID has to stay the first and ATTRSCOUNT the
// last, because message_range() leaves them out by cutting at the ends. A placeholder's letter may
// occur only once in a table.
constexpr LogColumn message_table[] = {
    {"ID", 'z', number_type, 17},          {"MESSAGE_ID", 'a', number_type, 17},
    {"TIMEGENERATED", 'b', date_type, 40}, {"TIMEWRITTEN", 'c', date_type, 40},
    {"PRIORITY", 'd', number_type, 11},    {"ORIGIN", 'e', number_type, 11},
    {"CATEGORY", 'f', number_type, 11},    {"DATALEN", 'g', number_type, 11},
    {"APPDBID", 'h', number_type, 11},     {"APPTYPE", 'i', number_type, 11},
    {"APPNAME", 'j', text_type, 255},      {"HOSTNAME", 'k', text_type, 255},
    {"MESSAGETEXT", 'l', text_type, 255},  {"ATTRSCOUNT", 'm', number_type, 11},
};
constexpr LogColumn attribute_table[] = {
    {"ID", 'a', number_type, 17},         {"LRID", 'b', number_type, 17},
    {"MESSAGE_ID", 'c', number_type, 17}, {"ATTR_NAME", 'd', text_type, 255},
    {"ATTR_VALUE", 'e', text_type, 255},
};

// Too few values fail to compile just as too many do, since Value has no default constructor. A
// wrong order goes unnoticed and would put values into the wrong columns.
std::array<Value, std::size(message_table)> values_of(const LogRow& row) {
    const TLogMessage& message = row.message;
    return {row.id,
            message.ID,
            Value::time(log_time(message)),
            Value::time(row.written),
            message.priority,
            message.origin,
            message.category,
            message.datalen,
            message.appDBID,
            message.appType,
            message.appname,
            message.hostname,
            message.text,
            static_cast<int>(row.attributes.size())};
}

std::array<Value, std::size(attribute_table)> values_of(const LogRow& row,
                                                        const LogRow::Attribute& attribute) {
    // row.id goes to LRID and ties the attribute to its message, so the row must have its id
    // before this.
    return {attribute.id, row.id, row.message.ID, attribute.name, attribute.value};
}

// Which of a table's columns a schema has, from the first to the one behind the last.
struct Range {
    size_t begin, end;

    // The span owns nothing. An array passed as a temporary lasts until the end of the full
    // expression, which is enough for complete() and bind(), but the span must not be kept.
    auto of(const auto& table) const { return std::span(table).subspan(begin, end - begin); }
};
Range message_range(LogSchema schema) {
    return {schema == LogSchema::v6x ? 1U : 0U,
            std::size(message_table) - (schema == LogSchema::v80 ? 0 : 1)};
}
Range attribute_range(LogSchema schema) {  // in schema 8.0 the database fills the first one
    return {schema == LogSchema::v80 ? 1U : 0U, std::size(attribute_table)};
}

std::span<const LogColumn> message_columns(LogSchema schema) {
    return message_range(schema).of(message_table);
}
std::span<const LogColumn> attribute_columns(LogSchema schema) {
    return attribute_range(schema).of(attribute_table);
}

// Replaces the first question mark: TIMESTAMP('?') and 20240131120000 give
// TIMESTAMP('20240131120000'). There has to be one, as otherwise the pattern would appear twice,
// before and after the value.
string filled(string_view pattern, string_view value) {
    const size_t at = pattern.find('?');
    return string(pattern.substr(0, at)).append(value).append(pattern.substr(at + 1));
}

string joined_names(std::span<const LogColumn> columns) {
    string names;
    for (const LogColumn& column : columns) names.append(names.empty() ? "" : ",").append(column.name);
    return names;
}

// Each statement up to its first value. The schemas differ in blanks, too.
string message_start(LogSchema schema) {
    const string names = joined_names(message_columns(schema));
    return schema == LogSchema::v80 ? "INSERT INTO G_LOG_MESSAGES (" + names + ") VALUES ("
                                    : "INSERT INTO G_LOG_MESSAGES ( " + names + ") VALUES( ";
}
string attribute_start(LogSchema schema, const Engine& engine) {
    const string names = joined_names(attribute_columns(schema));
    if (schema != LogSchema::v80) return "INSERT INTO G_LOG_ATTRS ( " + names + ") VALUES( ";
    // In schema 8.0 the names lack ID. Where a sequence provides it, both the name and the
    // expression go in front, as in (ID,LRID,...) VALUES (SQ_ATTR_ID.NEXTVAL, and the values
    // follow.
    return engine.attribute_id
               ? "INSERT INTO G_LOG_ATTRS (ID," + names + ") VALUES (" + engine.attribute_id + ','
               : "INSERT INTO G_LOG_ATTRS (" + names + ") VALUES (";
}

}  // namespace

static const Engine* find_engine(DatabaseType type) {
    const auto* engine = std::find_if(std::begin(engines), std::end(engines),
                                      [type](const Engine& one) { return one.type == type; });
    return engine == std::end(engines) ? nullptr : engine;
}

bool LogStatements::knows(DatabaseType engine) {
    return find_engine(engine) != nullptr;
}

// Only for an engine that knows() accepts, as find_engine() gives null for others.
// attribute_start_ is made from engine_, which therefore has to be declared before it.
LogStatements::LogStatements(DatabaseType engine, LogSchema schema, bool wide, bool bound)
    : engine_(*find_engine(engine)),
      schema_(schema),
      wide_(wide),
      bound_(bound),
      message_start_(message_start(schema)),
      attribute_start_(attribute_start(schema, engine_)) {}

// ---- values ---------------------------------------------------------------------------------------------

const char* LogStatements::date(time_t time) const {
    // Each second has its slot, so rows of the same second are formatted once. A time with the
    // same remainder overwrites the slot, so the text has to be used before further dates are
    // asked for. Nothing guards the slots against a second thread.
    Date& date = dates_[static_cast<size_t>(time) % dates_.size()];
    // An empty text marks a slot that was never filled, which a time of 0 might otherwise match.
    if (date.time != time || !date.text[0]) {
        tm parts;
        // Dates go to the database in UTC.
        gmtime_r(&time, &parts);
        strftime(date.text, sizeof date.text, engine_.date, &parts);
        date.time = time;
    }
    return date.text;
}

// As much of a text as a column takes, cut between two characters.
string_view LogStatements::fitting(const char* text) const {
    // Looking one byte beyond the limit is enough to see that a text is too long, however long it
    // is.
    size_t size = strnlen(text, text_size + 1);
    if (size <= text_size) return {text, size};
    if (wide_) {
        UTF8GetSizeByLength(text, text_size, size);
        return {text, size};
    }
    size = text_size;
    // While the first byte left out continues a UTF-8 character, the cut moves back, by three
    // bytes at most, as no character has more of these. With a two-byte character at offsets 254
    // and 255, 254 bytes remain. A text in another encoding may lose up to three bytes more than
    // needed.
    for (int longest = 3; longest > 0 && (text[size] & 0xC0) == 0x80; longest--) size--;
    return {text, size};
}

void LogStatements::append_text(string& statement, const char* text) const {
    const string_view fits = fitting(text);
    // A backslash is an escape to some servers and a character to others, unless the text says which.
    const bool has_escapes = engine_.type == DATABASE_POSTGRESQL && fits.find('\\') != string_view::npos;
    // Without the N, SQL Server would convert the literal to the code page of the database and
    // lose letters that it lacks.
    if (engine_.type == DATABASE_MSSQL && wide_ && !bound_) statement += 'N';
    statement += has_escapes ? "E'" : "'";
    for (const char c : fits) {
        // Doubling keeps the text within its quotes: it's becomes 'it''s'. A backslash is doubled
        // only within E'...', as elsewhere it would be stored twice.
        if (c == '\'' || (has_escapes && c == '\\')) statement += c;
        statement += c;
    }
    statement += '\'';
}

void LogStatements::append(string& statement, const Value& value) const {
    switch (value.kind) {
        case Value::number:
            statement += std::to_string(value.n);
            break;
        case Value::text:
            append_text(statement, value.s);
            break;
        case Value::date:
            statement += filled(engine_.date_literal, date(value.n));
            break;
    }
}

string LogStatements::complete(const string& start, std::span<const Value> values) const {
    string statement;
    statement.reserve(start.size() + 400);
    statement += start;
    for (const Value& value : values) {
        append(statement, value);
        statement += ',';
    }
    // The comma after the last value becomes the closing parenthesis. With no values at all, this
    // would overwrite the end of the start instead.
    statement.back() = ')';
    return statement;
}

string LogStatements::insert(const LogRow& row) const {
    return complete(message_start_, message_range(schema_).of(values_of(row)));
}
string LogStatements::insert(const LogRow& row, const LogRow::Attribute& attribute) const {
    return complete(attribute_start_, attribute_range(schema_).of(values_of(row, attribute)));
}

// ---- questions ------------------------------------------------------------------------------------------

string LogStatements::version_query() const {
    // MAX gives a single row even if both versions are entered, and then 8.0 wins.
    string query = "SELECT  MAX(PARAM_VALUE) AS PARAM_VALUE FROM G_LOG_SCHEMA_INFO WHERE (PARAM_NAME = ";
    append_text(query, "VERSION");
    query += ") AND (PARAM_VALUE in (";
    append_text(query, "7.0");
    query += ", ";
    append_text(query, "8.0");
    return query + "))";
}

// Gives a row only if the id is there with a time between from and to, both included. That time is
// the message's own, not the one when its row was written.
string LogStatements::stored(uint64_t id, time_t from, time_t to) const {
    string query =
        "SELECT ID FROM G_LOG_MESSAGES WHERE ID = " + std::to_string(id) + " AND TIMEGENERATED >= ";
    append(query, Value::time(from));
    query += " AND TIMEGENERATED <= ";
    append(query, Value::time(to));
    return query;
}

// PostgreSQL frees this lock by itself when the transaction ends, whether by commit, by rollback
// or with its session. For other engines there is no statement, and callers have to check for
// that.
string LogStatements::lock(uint64_t id) const {
    if (engine_.type != DATABASE_POSTGRESQL) return {};
    return "SELECT pg_advisory_xact_lock(" + std::to_string(id) + ')';
}
// A row comes back only if nobody else holds the lock, so the transaction that took it has ended.
// The question takes the lock itself, until its own transaction ends. Within the session that
// holds the lock it succeeds at once and tells nothing.
string LogStatements::is_unlocked(uint64_t id) const {
    if (engine_.type != DATABASE_POSTGRESQL) return {};
    return "SELECT 1 AS ID WHERE pg_try_advisory_xact_lock(" + std::to_string(id) + ')';
}
// Brings the verdict of deferred constraints forward from the commit to this statement. It is
// empty for the other engines.
string LogStatements::check_now() const {
    const bool can_defer = engine_.type == DATABASE_POSTGRESQL || engine_.type == DATABASE_ORACLE;
    return can_defer ? "SET CONSTRAINTS ALL IMMEDIATE" : "";
}

string LogStatements::parameter(const char* name) const {
    string text = name;
    if (engine_.parameters == Engine::with_at) return '@' + text;
    // tolower() is undefined for negative values, hence the unsigned char.
    if (engine_.parameters == Engine::in_a_row)
        std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return tolower(c); });
    return text;
}

// For a size of 2500 and with_at it begins with G_LOG_GET_RANGE @aRangeSize = 2500. reserve_ids()
// reads the results under the names from first_id() and last_id().
string LogStatements::range_call(int size) const {
    string call = "G_LOG_GET_RANGE ";
    if (engine_.parameters == Engine::with_at) call += '@';
    call += "aRangeSize = " + std::to_string(size);
    if (engine_.parameters != Engine::in_a_row)
        call += ", " + first_id() + " = @out, " + last_id() + " = @out";
    return call;
}

// ---- bindings -------------------------------------------------------------------------------------------

static string placeholders(std::span<const LogColumn> columns, const char* date) {
    string list;
    for (const LogColumn& column : columns) {
        if (!list.empty()) list += ',';
        const string name{':', column.placeholder};
        // A date's placeholder goes into the engine's expression: for Oracle, :b becomes
        // TO_DATE(:b,'DD-MM-YYYY HH24 MI SS').
        list += column.type == date_type ? filled(date, name) : name;
    }
    // Closes the parenthesis that the start of the statement has opened.
    return list + ')';
}

std::span<const LogColumn> LogStatements::message_columns() const {
    // Without the colons the name would mean this method, which takes no schema.
    return ::message_columns(schema_);
}
std::span<const LogColumn> LogStatements::attribute_columns() const {
    return ::attribute_columns(schema_);
}

string LogStatements::message_binding() const {
    if (schema_ == LogSchema::v80)
        return message_start_ + placeholders(message_columns(), engine_.bound_date_80);
    // An empty text tells prepare_inserts() to do without prepared statements.
    if (schema_ == LogSchema::v6x || !engine_.bound_date_70) return {};
    return "INSERT INTO G_LOG_MESSAGES(" + joined_names(message_columns()) + ") VALUES(" +
           placeholders(message_columns(), engine_.bound_date_70);
}
string LogStatements::attribute_binding() const {
    if (schema_ == LogSchema::v80) return attribute_start_ + placeholders(attribute_columns(), "?");
    return "INSERT INTO G_LOG_ATTRS(" + joined_names(attribute_columns()) + ") VALUES(" +
           placeholders(attribute_columns(), "?");
}

// add has to take in each text before it returns, because the next number overwrites the buffer
// and a text that was cut is gone after the call.
void LogStatements::bind(std::span<const Value> values, const AddValue& add) const {
    // The longest int64_t has 20 characters with its sign, and the zero byte follows.
    char number[24];
    for (const Value& value : values) {
        if (value.kind == Value::number) {
            *std::to_chars(number, number + sizeof number, value.n).ptr = '\0';
            add(number);
        } else if (value.kind == Value::date) {
            add(date(value.n));
        } else {
            const string_view fits = fitting(value.s);
            // When the whole text fits, the byte behind it is the closing zero, and the text goes
            // without a copy. Only a cut one needs a copy, to get a zero of its own.
            add(value.s[fits.size()] ? string(fits).c_str() : value.s);
        }
    }
}
void LogStatements::bind(const LogRow& row, const AddValue& add) const {
    bind(message_range(schema_).of(values_of(row)), add);
}
void LogStatements::bind(const LogRow& row, const LogRow::Attribute& attribute, const AddValue& add) const {
    bind(attribute_range(schema_).of(values_of(row, attribute)), add);
}
