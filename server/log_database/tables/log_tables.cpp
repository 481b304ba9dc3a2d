/*
 * Finds out which schema the log database has, gets ids for rows and sends the rows, as SQL texts
 * or gathered for two prepared statements. find_schema() has to come first, as it makes the
 * statements that the other methods use. Then follow reserve_ids() before a transaction,
 * give_ids() and insert() for each row, insert_waiting() for what is still gathered, and wait()
 * for the answer. wait() also measures how fast gathered rows went, and insert() gathers more or
 * fewer bytes accordingly.
 */
#include "server/log_database/tables/log_tables.h"

#include <algorithm>
#include <cstdlib>

#include "server/events.h"

namespace {

// Bytes in a request, on which the database works while we prepare the next. Larger ones are faster, but
// where rows take long, a request with many would count as stuck.
constexpr size_t least_bound = 10'000, most_bound = 100'000;
constexpr std::chrono::duration<double> bound_time(0.5);

}  // namespace

LogTables::LogTables(DatabaseConnection& connection, const LogTablesSettings& settings, ClockIds& clock_ids)
    : connection_(connection),
      settings_(settings),
      clock_ids_(clock_ids),
      id_range_(settings.id_range),
      most_bound_(least_bound) {}

// The other methods wait through this one, so that is_lost_ stays true once an answer was lost and
// bound_ begins at zero for the next requests.
LogTables::Answer LogTables::wait() {
    const Answer answer = connection_.wait();
    is_lost_ = is_lost_ || answer.outcome == Answer::lost;
    if (answer.outcome == Answer::done && bound_ > 0) {
        // The bytes that half a second would take at the pace just seen: 40,000 in 0.25 seconds
        // give 80,000, and 40,000 in 2 seconds give 10,000.
        const double in_time = static_cast<double>(bound_) * (bound_time / (Clock::now() - bound_since_));
        most_bound_ = static_cast<size_t>(std::clamp<double>(in_time, least_bound, most_bound));
    }
    bound_ = 0;
    return answer;
}

// ---- schema and prepared statements ---------------------------------------------------------------------

LogTables::Answer LogTables::find_schema() {
    // The version query is the same for every schema, so any will do here.
    const LogStatements any(settings_.engine, LogSchema::v6x, settings_.wide, settings_.bound);
    connection_.execute(any.version_query());
    const Answer answer = wait();
    // These answers say nothing about the schema and go back to the caller. Any other refusal
    // counts as schema 6.x.
    const bool tells_no_version = answer.outcome == Answer::lost ||
                                  answer.code == database_error::dbFailover ||
                                  answer.code == database_error::deadLock;
    if (tells_no_version) return answer;
    const std::string version = answer.outcome == Answer::done ? connection_.value("PARAM_VALUE") : "";
    schema_ = version == "8.0" ? LogSchema::v80 : version == "7.0" ? LogSchema::v70 : LogSchema::v6x;
    _traceHigh("Using %s Log DB Schema\n", schema_ == LogSchema::v6x ? "6.X" : version.c_str());
    return prepare_inserts();
}

// Both statements are prepared or neither, as insert() looks at messages_ alone and then uses
// attributes_ as well.
LogTables::Answer LogTables::prepare_inserts() {
    messages_.reset();
    attributes_.reset();
    statements_.emplace(settings_.engine, schema_, settings_.wide, settings_.bound);
    if (!settings_.bound) return {};
    // It stays refused when message_binding() is empty, so a schema that can't be bound also falls
    // back to SQL texts.
    Answer answer{Answer::refused};
    if (const std::string messages = statements_->message_binding(); !messages.empty())
        answer = prepare(messages_.emplace(), messages, statements_->message_columns());
    if (answer.outcome == Answer::done)
        answer = prepare(attributes_.emplace(), statements_->attribute_binding(),
                         statements_->attribute_columns());
    if (answer.outcome != Answer::refused) return answer;
    _traceHigh("Unable to initialize binding\n");
    messages_.reset();
    attributes_.reset();
    // Made anew, because append_text() puts the N before wide texts only when the statements
    // aren't bound.
    statements_.emplace(settings_.engine, schema_, settings_.wide, false);
    return {};
}

LogTables::Answer LogTables::prepare(Binding& binding, const std::string& statement,
                                     std::span<const LogColumn> columns) {
    if (!connection_.prepare(statement, columns, binding.rows)) return {Answer::refused};
    const Answer answer = wait();
    binding.id = std::atoi(connection_.value("BINDID").c_str());
    return answer;
}

// ---- ids ------------------------------------------------------------------------------------------------

// One range is always held in reserve.
LogTables::Answer LogTables::reserve_ids(size_t rows) {
    if (schema_ != LogSchema::v80) return {};
    // An empty reserve, as on the first call, is no reason to grow.
    if (range_ids_.ranges() > 0 && range_ids_.left() < rows)
        id_range_ = grown_range(id_range_, settings_.id_range_growth);
    // From an empty reserve with ranges of 2500, 3000 rows take two calls, and so do 10 rows, for
    // the sake of the second range.
    while (range_ids_.left() < rows || range_ids_.ranges() < 2) {
        connection_.call(statements_->range_call(id_range_));
        Answer answer = wait();
        if (answer.outcome == Answer::lost) return answer;
        const auto value = [this](const std::string& name) {
            return std::strtoull(connection_.value(name.c_str()).c_str(), nullptr, 10);
        };
        const uint64_t first = value(statements_->first_id()), last = value(statements_->last_id());
        // A value that is no number reads as 0 and ends the loop, which could otherwise go on
        // without gaining ids. A last id below the first would make left() wrap around.
        if (answer.outcome == Answer::done && first > 0 && first <= last) {
            range_ids_.add(first, last);
            continue;
        }
        if (answer.reason.empty()) answer.reason = "G_LOG_GET_RANGE gives no ids";
        answer.outcome = Answer::refused;
        return answer;
    }
    return {};
}

bool LogTables::give_ids(LogRow& row) {
    // next() doesn't check, so reserve_ids() must have provided for this row. In schema 6.x the id
    // stays 0 and its column is left out.
    row.id = schema_ == LogSchema::v80 ? range_ids_.next() : 0;
    if (schema_ != LogSchema::v70) return true;
    const auto give = [this](uint64_t& to) {
        // After 10,000 ids in one second the clock has to move on first.
        for (;; connection_.pause(10)) {
            if (connection_.must_end()) return false;
            if (const auto next = clock_ids_.next(time(nullptr))) return to = *next, true;
        }
    };
    return give(row.id) && std::all_of(row.attributes.begin(), row.attributes.end(),
                                       [&](LogRow::Attribute& attribute) { return give(attribute.id); });
}

// ---- rows -----------------------------------------------------------------------------------------------

void LogTables::insert(const LogRow& row) {
    if (!messages_) {
        connection_.execute(statements_->insert(row));
        // Schema 6.x gets the message alone.
        if (schema_ == LogSchema::v6x) return;
        for (const LogRow::Attribute& attribute : row.attributes)
            connection_.execute(statements_->insert(row, attribute));
        return;
    }
    // The time runs from the first row after an answer. Rows added after a part was sent belong to
    // the same measurement, hence the look at bound_.
    if (bound_ == 0 && messages_->rows.nRow == 0) bound_since_ = Clock::now();
    const auto add_row = [](DBindingData& rows, const auto& bind) {
        DBindingDataBeginRow(&rows);
        bind([&rows](const char* value) { DBindingDataAddField(&rows, value); });
        DBindingDataEndRow(&rows);
    };
    add_row(messages_->rows, [&](const auto& add) { statements_->bind(row, add); });
    for (const LogRow::Attribute& attribute : row.attributes)
        add_row(attributes_->rows, [&](const auto& add) { statements_->bind(row, attribute, add); });
    // Checked after the whole record is in, so a request may exceed the limit by one record.
    if (waiting() > most_bound_) insert_waiting();
}

size_t LogTables::waiting() const {
    size_t messages = 0, attributes = 0;
    DGetBindingDataSize(&messages_->rows, &messages);
    DGetBindingDataSize(&attributes_->rows, &attributes);
    return messages + attributes;
}

void LogTables::insert_waiting() {
    if (!messages_) return;
    // Counted before the rows go, for wait() to work out the pace.
    bound_ += waiting();
    // Messages go first, as the LRID of the attributes refers to their ids.
    for (Binding* binding : {&*messages_, &*attributes_})
        if (binding->rows.nRow > 0) connection_.insert(binding->id, binding->rows);
}
