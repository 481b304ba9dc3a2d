#include "server/log_database/log_writer.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "foundation/containers/spool_file.h"
#include "foundation/threads/seldom.h"
#include "server/events.h"

using quorvane::count_spool_records;
using quorvane::Seldom;

namespace {

constexpr int idle_time = 1000, retry_time = 1000;  // milliseconds
constexpr auto sample_period = std::chrono::seconds(1);
constexpr auto period_after_loss = std::chrono::seconds(60);  // a sample may be what ends the connection
constexpr auto longest_in_vain = std::chrono::seconds(30);    // only new sessions see a user's new settings
constexpr size_t largest_transaction = 2'000'000;             // bytes of records
// In a request, on which the database works while we prepare the next. Larger ones are faster, but where rows
// take long, a request with many would count as stuck.
constexpr size_t least_bound_bytes = 10'000, most_bound_bytes = 100'000;
constexpr std::chrono::duration<double> bound_time(0.5);

void tell_unreadable(std::string_view record) {
    static Seldom unreadable(10);
    record = record.substr(0, 10'000);
    if (unreadable.happened())
        events().message_data(11001, static_cast<int>(record.size()), record.data(), LOG_DATA_FMT_HEX);
}

}  // namespace

LogWriter::LogWriter(LogQueue& queue, LogQueue& set_aside, const CGQVFilterManager& filter,
                     unsigned long own_dbid, RefusalReport::Alarm alarm)
    : queue_(queue),
      set_aside_(set_aside),
      filter_(filter),
      clock_ids_(own_dbid, time(nullptr)),
      report_(std::move(alarm)) {
    TLogMessage& message = good_row_.message = {};
    message.ID = 5060;
    message.priority = LOG_MSG_INFORMATION;
    // Oracle takes an empty text for NULL.
    for (char* text : {message.appname, message.hostname, message.text}) text[0] = 'x';
}

bool LogWriter::serve(DatabaseConnection& connection, const LogWriterSettings& settings) {
    connection_ = &connection;
    settings_ = settings;
    range_ids_ = {};
    id_range_ = settings.id_range;
    refuses_foreign_bytes_ = false;
    bound_bytes_ = least_bound_bytes;
    in_vain_since_ = Clock::now();
    state_ = State::asks_for_schema;
    while (!is_over() && !connection.must_end()) {
        if (state_ == State::asks_for_schema) {
            find_schema();
        } else if (const auto batches = next(); !batches.empty()) {
            store(queue_, batches);
        } else if (LogBatch* batch = next_set_aside()) {
            store(set_aside_, {batch});
        } else {
            in_vain_since_.reset();
            connection.wait_for_records(idle_time);
            wait();  // perhaps the connection has ended
        }
        report_.tell_rest();
    }
    queue_.release();
    set_aside_.release();
    messages_.reset();
    attributes_.reset();
    return state_ != State::lost;
}

LogWriter::Answer LogWriter::wait() {
    const Answer answer = connection_->wait();
    if (answer.outcome == Answer::lost) state_ = State::lost;
    return answer;
}

// The database takes nothing, for this reason.
void LogWriter::hold_out(const std::string& reason) {
    report_.takes_nothing(reason);
    if (is_over()) return;
    if (!in_vain_since_) in_vain_since_ = Clock::now();
    if (Clock::now() - *in_vain_since_ > longest_in_vain)
        state_ = State::in_vain;
    else
        connection_->pause(retry_time);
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
    if (answer.code == database_error::deadLock) return hold_out(answer.reason);  // that tells no version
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
        id_range_ = grown_range(id_range_, settings_.id_range_growth);
    while (range_ids_.left() < count || range_ids_.ranges() < 2) {
        connection_->call(statements_->range_call(id_range_));
        const Answer answer = wait();
        if (is_over() || connection_->must_end()) return false;
        const auto value = [this](const std::string& name) {
            return std::strtoull(connection_->value(name.c_str()).c_str(), nullptr, 10);
        };
        const uint64_t first = value(statements_->first_id()), last = value(statements_->last_id());
        if (answer.outcome == Answer::done && first > 0 && first <= last) {
            range_ids_.add(first, last);
            continue;
        }
        hold_out(answer.reason.empty() ? "G_LOG_GET_RANGE gives no ids" : answer.reason);
        if (is_over()) return false;
    }
    return true;
}

// To the present row. False when it would take too long.
bool LogWriter::give_ids() {
    row_.id = schema_ == LogSchema::v80 ? range_ids_.next() : 0;
    if (schema_ != LogSchema::v70) return true;
    const auto give = [this](uint64_t& to) {
        for (;; connection_->pause(10)) {
            if (connection_->must_end()) return false;
            if (const auto next = clock_ids_.next(time(nullptr))) return to = *next, true;
        }
    };
    return give(row_.id) && std::all_of(row_.attributes.begin(), row_.attributes.end(),
                                        [&](LogRow::Attribute& attribute) { return give(attribute.id); });
}

// ---- the course of a batch ------------------------------------------------------------------------------

// While records are refused one by one, or wait for their commit, others take turns with them.
std::vector<LogBatch*> LogWriter::next() {
    is_turn_of_new_ = !is_turn_of_new_ && judge_.lets_others_pass();
    if (is_turn_of_new_)
        if (auto batches = queue_.next(largest_transaction, true); !batches.empty()) return batches;
    return queue_.next(largest_transaction);
}

// A batch of those set aside. Only a sample has to wait: what follows one that was taken doesn't.
LogBatch* LogWriter::next_set_aside() {
    const auto batches = set_aside_.next();
    if (!batches.empty() && (batches[0]->course.step != Step::sample || Clock::now() >= next_sample_))
        return batches[0];
    set_aside_.release();
    return nullptr;
}

// Takes the next step of one batch, or of several that go together.
void LogWriter::store(LogQueue& from, const std::vector<LogBatch*>& batches) {
    LogBatch& first = *batches[0];
    std::optional<Result> result = settle_doubt(from, first);
    if (!result) result = is_trial(first.course.step) ? try_record(first) : send(from, batches);
    if (result->outcome == Course::stored) judge_.stored();
    for (LogBatch* batch : batches) {
        switch (result->outcome) {
            case Course::stored:
                finish(from, *batch);
                break;
            case Course::left_out:
                from.remove(*batch);
                break;
            case Course::in_doubt:
            case Course::not_sent:
                break;
            default:
                follow(from, *batch, *result);
        }
    }
}

// Whether the commit of a batch has come true whose answer never came. Nothing when none is in doubt.
std::optional<LogWriter::Result> LogWriter::settle_doubt(LogQueue& from, LogBatch& batch) {
    if (batch.in_doubt.id == 0) return std::nullopt;
    std::optional<LogRow> first;
    long since = std::numeric_limits<long>::max(), until = 0;
    std::string_view rest = batch.records;
    for (LogQueue::Record record; LogQueue::next_record(rest, record);) {
        if (!row_.read(record.packed)) continue;
        since = std::min(since, row_.message.timeGenerated);
        until = std::max(until, row_.message.timeGenerated);
        if (!first && !filter_.isMessageDisabled(row_.message)) first = row_;
    }
    // Tables without IDs can't tell: then it got its ID for others. And where nothing is for the tables, it
    // doesn't matter.
    if (!first || schema_ == LogSchema::v6x) {
        from.set_in_doubt(batch, {});
        return std::nullopt;
    }

    if (!wait_for_end(batch.in_doubt, *first)) return Result{Course::in_doubt};
    connection_->execute(statements_->stored(batch.in_doubt.id, since, until));
    const Answer answer = wait();
    if (answer.outcome == Answer::refused) hold_out(answer.reason);
    if (answer.outcome != Answer::done) return Result{Course::in_doubt};
    if (!connection_->value("ID").empty()) return Result{Course::left_out};
    from.set_in_doubt(batch, {});
    return Result{Course::lost_commit};
}

// Of the old transaction, which may come true after the question. False: it isn't over, or nobody tells.
bool LogWriter::wait_for_end(const FirstRow& sent, const LogRow& row) {
    if (const std::string lock = statements_->lock(sent.id); !lock.empty()) {
        connection_->execute(lock);
        return true;
    }
    // Any key makes its first row wait until then, when it comes again with the same ID and time.
    row_ = row;
    row_.replace_foreign_bytes();
    row_.attributes.clear();
    row_.id = sent.id;
    row_.written = sent.written ? sent.written : time(nullptr);
    const Answer answer = try_row();
    const bool is_still_open = answer.code == database_error::deadLock;
    if (is_still_open) hold_out(answer.reason);
    return !is_still_open && answer.outcome != Answer::lost;
}

void LogWriter::finish(LogQueue& from, const LogBatch& batch) {
    report_.stored();
    in_vain_since_.reset();
    if (is_row_sent_) {
        good_row_ = row_;
        if (batch.course.step == Step::plain && !is_row_utf8_) refuses_foreign_bytes_ = true;
    }
    from.remove(batch);
}

void LogWriter::follow(LogQueue& from, LogBatch& batch, const Result& result) {
    const bool is_new = &from == &queue_, is_lost = result.outcome & (Course::lost | Course::lost_commit);
    const bool is_refused = result.outcome & (Course::refused | Course::undone);
    if (is_refused && is_new) report_.refused();
    if ((is_refused || is_lost) && !is_new)
        next_sample_ = Clock::now() + (is_lost ? period_after_loss : sample_period);

    std::string_view rest = batch.records;
    LogQueue::Record record;
    if (LogQueue::next_record(rest, record)) row_.read(record.packed);
    const auto content = count_spool_records(rest) > 0 ? Course::several
                         : row_.has_foreign_bytes()    ? Course::foreign
                                                       : Course::single;
    const std::string reason = is_lost ? "the connection ends each time" : result.reason;
    switch (judge_.follow(batch.course, result.outcome, content, reason)) {
        case Step::halved:
            return from.split(batch);
        case Step::set_aside:
            if (is_new) report_.set_aside(row_.message, batch.course.reason);
            set_aside_.put(batch.records, batch.file != nullptr);
            return from.remove(batch);
        case Step::postponed:
            return from.postpone(batch);
        case Step::dropped:
            report_.dropped(row_.message, batch.course.reason);
            return from.remove(batch);
        case Step::waits:
            if (!is_new) return from.postpone(batch);
            hold_out(reason);
            if (!is_over()) state_ = State::asks_for_schema;
            return;
        default:
            return;  // the next time
    }
}

// ---- what is sent ---------------------------------------------------------------------------------------

// Whether the database would take a record of the batch, or what the step has in its place.
LogWriter::Result LogWriter::try_record(const LogBatch& batch) {
    const Step step = batch.course.step;
    std::string_view rest = batch.records;
    LogQueue::Record record;
    size_t place = step == Step::sample ? random_() % std::max<size_t>(count_spool_records(rest), 1) : 0;
    while (LogQueue::next_record(rest, record) && place > 0) place--;
    if (step == Step::good_row) {
        row_ = good_row_;
        row_.message.timeGenerated = time(nullptr);
    } else if (!row_.read(record.packed)) {
        return {Course::unreadable};
    }
    if (step == Step::masked) row_.mask();
    if (step == Step::sample) row_.replace_foreign_bytes();  // whether the tables fit is the question
    row_.written = time(nullptr);
    if ((schema_ == LogSchema::v80 && !reserve_ids(1)) || !give_ids()) return {Course::not_sent};
    const Answer answer = try_row();
    return {answer.outcome == Answer::done      ? Course::taken
            : answer.outcome == Answer::refused ? Course::refused
                                                : Course::lost,
            answer.reason};
}

// What the database says of the present row, which it doesn't keep.
LogWriter::Answer LogWriter::try_row() {
    connection_->begin();
    send_row();
    send_bound_rows();
    if (const std::string check = statements_->check_now(); !check.empty()) connection_->execute(check);
    const Answer answer = wait();
    connection_->rollback();
    return wait().outcome == Answer::lost ? Answer{Answer::lost} : answer;
}

// In one transaction.
LogWriter::Result LogWriter::send(LogQueue& from, const std::vector<LogBatch*>& batches) {
    size_t count = 0, bytes = 0;
    for (const LogBatch* batch : batches) {
        count += count_spool_records(batch->records);
        bytes += batch->records.size();
    }
    if (schema_ == LogSchema::v80 && !reserve_ids(count)) return {Course::not_sent};

    const auto start = Clock::now();
    rows_ = 0;
    std::vector<FirstRow> first_rows;
    for (const LogBatch* batch : batches)
        if (!send_rows(*batch, first_rows.emplace_back())) return {Course::not_sent};
    if (rows_ == 0) return {Course::left_out};
    send_bound_rows();
    for (const FirstRow& row : first_rows)
        if (const std::string lock = statements_->lock(row.id); row.id && !lock.empty())
            connection_->execute(lock);
    // So a refused commit says nothing about the records. Those that may go together go alone after any
    // refusal.
    if (const std::string check = statements_->check_now();
        batches[0]->course.step != Step::together && !check.empty())
        connection_->execute(check);

    Answer answer = wait();
    const bool is_taken = answer.outcome == Answer::done;
    if (is_taken) {
        const double in_time = static_cast<double>(bytes) * (bound_time / (Clock::now() - start));
        bound_bytes_ = static_cast<size_t>(std::clamp<double>(in_time, least_bound_bytes, most_bound_bytes));
        for (size_t i = 0; i < batches.size(); i++) from.set_in_doubt(*batches[i], first_rows[i]);
        connection_->commit();
        answer = wait();
        if (answer.outcome == Answer::done) return {Course::stored};
    }
    if (answer.outcome == Answer::refused) {
        connection_->rollback();
        // A server that ends may refuse what it has stored.
        if (wait().outcome == Answer::lost) answer.outcome = Answer::lost;
    }
    if (answer.outcome == Answer::lost)
        return {!is_taken                   ? Course::lost
                : schema_ == LogSchema::v6x ? Course::lost_commit  // nobody can tell
                                            : Course::in_doubt};
    for (LogBatch* batch : batches) from.set_in_doubt(*batch, {});
    return {is_taken ? Course::undone : Course::refused, answer.reason};
}

// Sends a batch's rows. False when it would take too long to get ids.
bool LogWriter::send_rows(const LogBatch& batch, FirstRow& first) {
    const bool is_plain = batch.course.step == Step::plain;
    std::string_view rest = batch.records;
    for (LogQueue::Record record; LogQueue::next_record(rest, record);) {
        is_row_sent_ = false;
        if (!row_.read(record.packed)) {
            tell_unreadable(record.packed);
            continue;
        }
        if (filter_.isMessageDisabled(row_.message)) continue;
        is_row_utf8_ = row_.is_utf8();
        if (is_plain || (refuses_foreign_bytes_ && !is_row_utf8_)) row_.replace_foreign_bytes();
        row_.written = time(nullptr);
        if (!give_ids()) return false;
        if (first.id == 0 && row_.id != 0) first = {row_.id, row_.written};
        if (rows_++ == 0) connection_->begin();
        send_row();
        is_row_sent_ = true;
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
    if (messages + attributes > bound_bytes_) send_bound_rows();
}

void LogWriter::send_bound_rows() {
    if (!messages_) return;
    for (Binding* binding : {&*messages_, &*attributes_})
        if (binding->rows.nRow > 0) connection_->insert(binding->id, binding->rows);
}
