#include "server/log_database/log_writer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "foundation/threads/seldom.h"
#include "server/events.h"

namespace {

constexpr int idle_time = 1000, retry_time = 1000;  // milliseconds
constexpr int most_losses = 3;
constexpr int largest_id_range = 10'000;
constexpr size_t largest_transaction = 2'000'000;       // bytes of records
constexpr auto alarm_period = std::chrono::minutes(1);  // single refused records may come all the time
constexpr size_t bound_bytes = 100'000;  // the database works on these while we prepare the next

size_t count_records(std::string_view records) {
    size_t count = 0;
    for (LogQueue::Record record; LogQueue::next_record(records, record);) count++;
    return count;
}

void tell_unreadable(std::string_view record) {
    static Seldom unreadable(10);
    record = record.substr(0, 10'000);
    if (unreadable.happened())
        events().message_data(11001, static_cast<int>(record.size()), record.data(), LOG_DATA_FMT_HEX);
}

}  // namespace

LogWriter::LogWriter(LogQueue& queue, const CGQVFilterManager& filter, unsigned long own_dbid, Alarm alarm)
    : queue_(queue), filter_(filter), alarm_(std::move(alarm)), clock_ids_(own_dbid, time(nullptr)) {
    good_row_.message = {};
    good_row_.message.ID = 5060;
    good_row_.message.priority = LOG_MSG_INFORMATION;
    good_row_.message.timeGenerated = good_row_.written = time(nullptr);
}

void LogWriter::serve(DatabaseConnection& connection, const LogWriterSettings& settings) {
    connection_ = &connection;
    settings_ = settings;
    range_ids_ = {};
    id_range_ = settings.id_range;
    refuses_foreign_bytes_ = false;
    state_ = State::asks_for_schema;
    while (state_ != State::lost && !connection.must_end()) {
        if (state_ == State::asks_for_schema)
            find_schema();
        else if (const auto batches = queue_.next(is_careful_ ? 0 : largest_transaction); !batches.empty())
            batches.size() == 1 ? store(*batches[0]) : store_together(batches);
        else if (queue_.is_any_taken())
            queue_.bring_back();
        else {
            connection.wait_for_records(idle_time);
            wait();  // perhaps the connection has ended
        }
    }
    queue_.release();
    messages_.reset();
    attributes_.reset();
}

LogWriter::Answer LogWriter::wait() {
    const Answer answer = connection_->wait();
    if (answer.outcome == Answer::lost) state_ = State::lost;
    return answer;
}

// ---- schema, prepared statements, ids -------------------------------------------------------------------

void LogWriter::find_schema() {
    const LogStatements any(settings_.engine, LogSchema::v6x, settings_.wide, settings_.bound);
    connection_->execute(any.version_query());
    const Answer answer = wait();
    if (state_ == State::lost) return;
    if (answer.code == database_error::dbFailover) {
        _traceHigh("Switchover of instances has happened. Trying to get schema version again...\n");
        return connection_->pause(retry_time);
    }
    const std::string version = answer.outcome == Answer::done ? connection_->value("PARAM_VALUE") : "";
    schema_ = version == "8.0" ? LogSchema::v80 : version == "7.0" ? LogSchema::v70 : LogSchema::v6x;
    _traceHigh("Using %s Log DB Schema\n", schema_ == LogSchema::v6x ? "6.X" : version.c_str());
    prepare_inserts();
    if (state_ != State::lost) state_ = State::writes;
}

void LogWriter::prepare_inserts() {
    messages_.reset();
    attributes_.reset();
    statements_.emplace(settings_.engine, schema_, settings_.wide, settings_.bound);
    const std::string messages = statements_->message_binding();
    if (!settings_.bound) return;
    if (!messages.empty() && prepare(messages_.emplace(), messages, statements_->message_columns()) &&
        prepare(attributes_.emplace(), statements_->attribute_binding(), statements_->attribute_columns()))
        return;
    _traceHigh("Unable to initialize binding\n");
    messages_.reset();
    attributes_.reset();
    statements_.emplace(settings_.engine, schema_, settings_.wide, false);
}

bool LogWriter::prepare(Binding& binding, const std::string& statement, std::span<const LogColumn> columns) {
    if (!connection_->prepare(statement, columns, binding.rows) || wait().outcome != Answer::done)
        return false;
    binding.id = std::atoi(connection_->value("BINDID").c_str());
    return true;
}

// Between two transactions only: a rollback would make the database hand out the same ids again. One range is
// always held in reserve.
bool LogWriter::reserve_ids(size_t count) {
    if (range_ids_.ranges() > 0 && range_ids_.left() < count)
        id_range_ = std::min(id_range_ + id_range_ * settings_.id_range_growth / 100, largest_id_range);
    bool is_told = false;
    while (range_ids_.left() < count || range_ids_.ranges() < 2) {
        const std::string call = statements_->range_call(id_range_);
        connection_->call(call);
        const Answer answer = wait();
        if (state_ == State::lost || connection_->must_end()) return false;
        const auto value = [this](const std::string& name) {
            return std::strtoull(connection_->value(name.c_str()).c_str(), nullptr, 10);
        };
        const uint64_t first = value(statements_->first_id()), last = value(statements_->last_id());
        if (answer.outcome == Answer::done && first > 0 && first <= last) {
            range_ids_.add(first, last);
            continue;
        }
        if (!std::exchange(is_told, true))
            events().message(7002, call.c_str(), answer.reason.empty() ? "no ids" : answer.reason.c_str(),
                             answer.code);
        connection_->pause(retry_time);
    }
    return true;
}

// To the present row: this one, or else new ones. False when it would take too long.
bool LogWriter::give_ids(uint64_t id) {
    row_.id = id;
    if (schema_ == LogSchema::v80 && !id) row_.id = range_ids_.next();
    if (schema_ != LogSchema::v70) return true;
    const auto give = [this](uint64_t& to) {
        for (;; connection_->pause(10)) {
            if (connection_->must_end()) return false;
            if (const auto next = clock_ids_.next(time(nullptr))) return to = *next, true;
        }
    };
    if (!id && !give(row_.id)) return false;
    return std::all_of(row_.attributes.begin(), row_.attributes.end(),
                       [&](LogRow::Attribute& attribute) { return give(attribute.id); });
}

// ---- a batch --------------------------------------------------------------------------------------------

// While all goes well, one commit serves several batches. After trouble they go one by one.
void LogWriter::store_together(const std::vector<LogBatch*>& batches) {
    const Answer answer = send(batches);
    if (answer.outcome == Answer::done)
        for (const LogBatch* batch : batches) finish(*batch);
    else if (answer.outcome == Answer::refused)
        begin_episode();
    else
        state_ = State::lost;
    is_careful_ = answer.outcome != Answer::done;
}

void LogWriter::store(LogBatch& batch) {
    if (batch.losses >= most_losses) return judge(batch, "the connection ends each time");
    // Tables without IDs can't tell: then it got its ID for others.
    const bool may_be_stored = batch.first_id != 0 && schema_ != LogSchema::v6x;
    Answer answer = send({&batch});
    if (answer.outcome == Answer::refused && may_be_stored) {
        // Not asked before, since a commit that was under way may have come true only now.
        const std::optional<bool> is_there = is_stored(batch);
        if (!is_there)
            answer.outcome = Answer::lost;  // so that it is asked again
        else if (*is_there)
            answer.outcome = Answer::done;
    }
    if (answer.outcome == Answer::done) return finish(batch);
    if (answer.outcome == Answer::refused) {
        queue_.set_first_id(batch, 0);
        return refuse(batch, answer);
    }
    state_ = State::lost;
    // One whose commit may have come true must stay whole.
    if (!batch.first_id && ++batch.losses >= most_losses) queue_.split(batch);
}

// Whether the row with the batch's first ID is one of its records. Not only the first one's: the filter may have
// changed since. Nothing when the database doesn't tell.
std::optional<bool> LogWriter::is_stored(const LogBatch& batch) {
    const std::string records = queue_.records_of(batch);
    std::string_view rest = records;
    for (LogQueue::Record record; LogQueue::next_record(rest, record);) {
        if (!row_.read(record.packed)) continue;
        row_.id = batch.first_id;
        connection_->execute(statements_->stored(row_));
        if (wait().outcome != Answer::done) return std::nullopt;
        if (!connection_->value("ID").empty()) return true;
    }
    return false;
}

// In one transaction.
LogWriter::Answer LogWriter::send(const std::vector<LogBatch*>& batches) {
    const Answer lost{Answer::lost};
    std::vector<std::string> records;
    size_t count = 0;
    for (const LogBatch* batch : batches) {
        records.push_back(queue_.records_of(*batch));
        count += count_records(records.back());
    }
    if (schema_ == LogSchema::v80 && !reserve_ids(count)) return lost;

    std::vector<uint64_t> first_ids;
    rows_ = 0;
    for (size_t i = 0; i < batches.size(); i++) {
        first_ids.push_back(batches[i]->first_id);
        if (!send_rows(records[i], batches[i]->is_plain, first_ids[i])) return lost;
    }
    if (rows_ == 0) return {};
    send_bound_rows();
    Answer answer = wait();
    if (answer.outcome == Answer::done) {
        for (size_t i = 0; i < batches.size(); i++) queue_.set_first_id(*batches[i], first_ids[i]);
        connection_->commit();
        answer = wait();
    }
    if (answer.outcome != Answer::refused) return answer;
    connection_->rollback();
    return wait().outcome == Answer::lost ? lost : answer;
}

// Sends a batch's rows, the first one under `first_id` or else a new one. False when it would take too long
// to get ids.
bool LogWriter::send_rows(std::string_view records, bool is_plain, uint64_t& first_id) {
    bool is_first = true;
    for (LogQueue::Record record; LogQueue::next_record(records, record);) {
        if (!row_.read(record.packed)) {
            tell_unreadable(record.packed);
            continue;
        }
        if (filter_.isMessageDisabled(row_.message)) continue;
        has_foreign_bytes_ = !row_.is_utf8();
        if (is_plain || (refuses_foreign_bytes_ && has_foreign_bytes_)) row_.replace_foreign_bytes();
        row_.written = time(nullptr);
        if (!give_ids(is_first ? first_id : 0)) return false;
        if (std::exchange(is_first, false)) first_id = row_.id;
        if (rows_++ == 0) connection_->begin();
        send_row();
    }
    return true;
}

void LogWriter::send_row() {
    if (!messages_) {
        connection_->execute(statements_->insert(row_));
        if (schema_ == LogSchema::v6x) return;
        for (const LogRow::Attribute& attribute : row_.attributes)
            connection_->execute(statements_->insert(row_, attribute));
        return;
    }
    const auto add_row = [](DBindingData& rows, const auto& bind) {
        DBindingDataBeginRow(&rows);
        bind([&rows](const char* value) { DBindingDataAddField(&rows, value); });
        DBindingDataEndRow(&rows);
    };
    add_row(messages_->rows, [this](const auto& add) { statements_->bind(row_, add); });
    for (const LogRow::Attribute& attribute : row_.attributes)
        add_row(attributes_->rows, [&](const auto& add) { statements_->bind(row_, attribute, add); });
    size_t messages = 0, attributes = 0;
    DGetBindingDataSize(&messages_->rows, &messages);
    DGetBindingDataSize(&attributes_->rows, &attributes);
    if (messages + attributes > bound_bytes) send_bound_rows();
}

void LogWriter::send_bound_rows() {
    if (!messages_) return;
    for (Binding* binding : {&*messages_, &*attributes_})
        if (binding->rows.nRow > 0) connection_->insert(binding->id, binding->rows);
}

void LogWriter::finish(const LogBatch& batch) {
    if (rows_ > 0) good_row_ = row_;
    if (batch.is_plain && has_foreign_bytes_) refuses_foreign_bytes_ = true;
    remove(batch);
    queue_.bring_back();
}

void LogWriter::remove(const LogBatch& batch) {
    queue_.remove(batch);
    if (queue_.is_any_taken()) return;
    is_careful_ = false;
    if (std::exchange(is_alarm_given_, false))
        alarm_(11053, "Insertion of log message succeed, recovered from previous failure.");
}

void LogWriter::begin_episode() {
    if (std::exchange(is_careful_, true) || Clock::now() < next_alarm_) return;
    give_alarm();
}

void LogWriter::give_alarm() {
    if (std::exchange(is_alarm_given_, true)) return;
    next_alarm_ = Clock::now() + alarm_period;
    alarm_(11052, "Insertion of log message into the log database failed.");
}

void LogWriter::refuse(LogBatch& batch, const Answer& answer) {
    begin_episode();
    if (queue_.split(batch)) return;
    if (std::exchange(batch.is_plain, true)) judge(batch, answer.reason);
    // Else once more, without bytes that the database may not know.
}

// A record stands alone and doesn't get in.
void LogWriter::judge(LogBatch& batch, const std::string& reason) {
    const std::string records = queue_.records_of(batch);
    std::string_view rest = records;
    LogQueue::Record record;
    if (!LogQueue::next_record(rest, record) || !row_.read(record.packed)) return remove(batch);
    if (batch.is_suspect) {
        events().message(11006, row_.message.ID, row_.message.appname, reason.c_str(), row_.message.text);
        return remove(batch);
    }
    batch.is_plain = false;
    batch.losses = most_losses - 1;
    batch.is_suspect = would_take_another();
    if (batch.is_suspect) return;  // once more, as the trouble may just have ended
    batch.losses = 0;
    batch.is_aside = true;  // in case that the other one was at fault, too
    if (state_ == State::lost) return;
    give_alarm();
    if (std::exchange(last_reason_, reason) != reason) events().message(11005, reason.c_str());
    connection_->pause(retry_time);
    state_ = State::asks_for_schema;
}

// Whether the fault is in the present row: the database takes one like the last that got in, and as large.
// (With a full disk, small ones may still find room.)
bool LogWriter::would_take_another() {
    const auto pad = [](char* text, const char* model) {
        for (size_t length = std::strlen(text), size = std::strlen(model); length < size; text[length] = '\0')
            text[length++] = 'x';
    };
    LogRow other = good_row_;
    pad(other.message.appname, row_.message.appname);
    pad(other.message.hostname, row_.message.hostname);
    pad(other.message.text, row_.message.text);
    other.attributes = row_.attributes;
    for (LogRow::Attribute& attribute : other.attributes) {
        std::fill(attribute.name.begin(), attribute.name.end(), 'x');
        std::fill(attribute.value.begin(), attribute.value.end(), 'x');
    }
    if (schema_ == LogSchema::v80 && !reserve_ids(1)) return false;
    row_ = other;
    if (!give_ids(0)) return false;
    connection_->begin();
    send_row();
    send_bound_rows();
    const Answer answer = wait();
    connection_->rollback();
    return answer.outcome == Answer::done && wait().outcome != Answer::lost;
}
