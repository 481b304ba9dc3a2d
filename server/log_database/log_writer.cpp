#include "server/log_database/log_writer.h"

#include <algorithm>
#include <limits>

#include "server/events.h"

namespace {

constexpr int idle_time = 1000, retry_time = 1000, question_period = 50;  // milliseconds
constexpr auto sample_period = std::chrono::seconds(1);
constexpr auto period_after_loss = std::chrono::seconds(60);  // a sample may be what ends the connection
constexpr auto longest_in_vain = std::chrono::seconds(30);    // only new sessions see a user's new settings
constexpr size_t largest_transaction = 2'000'000;             // bytes of records
constexpr int enough_conversions = 3;                         // fewer may be chance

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

bool LogWriter::serve(DatabaseConnection& connection, const LogTablesSettings& settings) {
    if (std::exchange(database_, settings.database) != settings.database) conversions_ = 0;
    tables_.emplace(connection, settings, clock_ids_);
    is_schema_known_ = is_in_vain_ = false;
    in_vain_since_ = Clock::now();
    while (!is_over() && !connection.must_end()) {
        if (!is_schema_known_) {
            find_schema();
        } else if (const auto batches = next(); !batches.empty()) {
            store(queue_, batches);
        } else if (LogBatch* batch = next_set_aside()) {
            store(set_aside_, {batch});
        } else {
            in_vain_since_.reset();
            connection.wait_for_records(idle_time);
            tables_->wait();  // perhaps the connection has ended
        }
        report_.tell_rest();
    }
    queue_.release();
    set_aside_.release();
    const bool is_there = !tables_->is_lost();
    tables_.reset();
    return is_there;
}

void LogWriter::find_schema() {
    const Answer answer = tables_->find_schema();
    is_schema_known_ = answer.outcome == Answer::done;
    if (answer.code == database_error::dbFailover) {
        _traceHigh("Switchover of instances has happened. Trying to get schema version again...\n");
        tables_->connection().pause(retry_time);
    } else if (answer.outcome == Answer::refused) {
        hold_out(answer.reason);
    }
}

// The database takes nothing, for this reason.
void LogWriter::hold_out(const std::string& reason) {
    report_.takes_nothing(reason);
    if (is_over()) return;
    if (!in_vain_since_) in_vain_since_ = Clock::now();
    is_in_vain_ = Clock::now() - *in_vain_since_ > longest_in_vain;
    if (!is_in_vain_) tables_->connection().pause(retry_time);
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
    clock_ids_.begin();
    if (!result) result = is_trial(first.course.step) ? try_record(first) : send(from, batches);
    if (result->outcome == Course::stored) {
        judge_.stored();
        report_.stored();
        in_vain_since_.reset();
    }
    for (LogBatch* batch : batches) {
        switch (result->outcome) {
            case Course::stored:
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
    LogRow row;
    std::optional<LogRow> first;
    time_t since = std::numeric_limits<time_t>::max(), until = 0;
    std::string_view rest = batch.records;
    for (LogQueue::Record record; LogQueue::next_record(rest, record);) {
        if (!row.read(record.packed)) continue;
        since = std::min(since, log_time(row.message));
        until = std::max(until, log_time(row.message));
        if (!first && !filter_.isMessageDisabled(row.message)) first = row;
    }
    // Tables without IDs can't tell: then it got its ID for others. And where nothing is for the tables, it
    // doesn't matter.
    if (!first || tables_->schema() == LogSchema::v6x) {
        from.set_in_doubt(batch, {});
        return std::nullopt;
    }

    if (!wait_for_end(batch.in_doubt, *std::move(first))) return Result{Course::in_doubt};
    DatabaseConnection& connection = tables_->connection();
    connection.execute(tables_->statements().stored(batch.in_doubt.id, since, until));
    const Answer answer = tables_->wait();
    if (answer.outcome == Answer::refused) hold_out(answer.reason);
    if (answer.outcome != Answer::done) return Result{Course::in_doubt};
    if (!connection.value("ID").empty()) return Result{Course::left_out};
    from.set_in_doubt(batch, {});
    return Result{Course::lost_commit};
}

// Of the old transaction, which may come true after the question. False: it isn't over, or nobody tells.
bool LogWriter::wait_for_end(const FirstRow& sent, LogRow row) {
    DatabaseConnection& connection = tables_->connection();
    if (const std::string question = tables_->statements().is_unlocked(sent.id); !question.empty()) {
        connection.execute(question);
        const Answer answer = tables_->wait();
        if (answer.outcome == Answer::refused) hold_out(answer.reason);
        if (answer.outcome != Answer::done) return false;
        if (!connection.value("ID").empty()) return true;
        // Whoever had the old connection may hang, and hold it for long.
        judge_.let_others_pass();
        connection.pause(question_period);
        return false;
    }
    // Any key makes its first row wait until then, when it comes again with the same ID and time.
    row.replace_letters();
    row.attributes.clear();
    row.id = sent.id;
    row.written = sent.written ? sent.written : time(nullptr);
    const Answer answer = LogTransaction::try_row(*tables_, row);
    const bool is_still_open = answer.code == database_error::deadLock;
    if (is_still_open) hold_out(answer.reason);
    return !is_still_open && answer.outcome != Answer::lost;
}

// Whether the database would take a record of the batch, or what the step has in its place.
LogWriter::Result LogWriter::try_record(const LogBatch& batch) {
    const Step step = batch.course.step;
    std::string_view rest = batch.records;
    LogQueue::Record record;
    size_t place = step == Step::sample ? random_() % std::max<size_t>(batch.count, 1) : 0;
    while (LogQueue::next_record(rest, record) && place > 0) place--;
    LogRow row;
    if (step == Step::good_row) {
        row = good_row_;
        row.message.timeGenerated = time(nullptr);
    } else if (!row.read(record.packed)) {
        return {Course::unreadable};
    }
    if (step == Step::masked) row.mask();
    if (step == Step::sample) row.replace_letters();  // whether the tables fit is the question
    row.written = time(nullptr);
    Answer answer = tables_->reserve_ids(1);
    if (answer.outcome == Answer::refused) hold_out(answer.reason);
    if (answer.outcome != Answer::done || !tables_->give_ids(row)) return {Course::not_sent};
    answer = LogTransaction::try_row(*tables_, row);
    return {answer.outcome == Answer::done      ? Course::taken
            : answer.outcome == Answer::refused ? Course::refused
                                                : Course::lost,
            answer.reason};
}

// Texts go as they came, until the database has shown that it refuses foreign letters.
LogWriter::Result LogWriter::send(LogQueue& from, const std::vector<LogBatch*>& batches) {
    using Texts = LogTransaction::Texts;
    const auto send_with = [&](Texts texts) {
        LogTransaction transaction(*tables_, filter_);
        const Result result = transaction.store(from, batches, texts);
        if (const LogRow* row = transaction.last_row(); row && result.outcome == Course::stored)
            good_row_ = *row;
        if (result.outcome == Course::not_sent && !result.reason.empty()) hold_out(result.reason);
        return result;
    };
    if (batches[0]->course.step == Step::plain) return send_with(Texts::plain);
    if (conversions_ >= enough_conversions) return send_with(Texts::converted);
    const Result result = send_with(Texts::as_they_came);
    if (result.letters != Letters::foreign) return result;
    if (result.outcome == Course::stored) conversions_ = 0;
    if (result.outcome != Course::refused) return result;
    const Result second = send_with(Texts::converted);
    if (second.outcome == Course::stored) conversions_++;
    return second;
}

void LogWriter::follow(LogQueue& from, LogBatch& batch, const Result& result) {
    const bool is_new = &from == &queue_, is_lost = result.outcome & (Course::lost | Course::lost_commit);
    const bool is_refused = result.outcome & (Course::refused | Course::undone);
    if ((is_refused || is_lost) && !is_new)
        next_sample_ = Clock::now() + (is_lost ? period_after_loss : sample_period);

    LogRow row;
    std::string_view rest = batch.records;
    LogQueue::Record record;
    if (LogQueue::next_record(rest, record)) row.read(record.packed);
    const auto content = batch.count > 1                  ? Course::several
                         : row.letters() > Letters::ascii ? Course::foreign
                                                          : Course::single;
    const std::string reason = is_lost ? "the connection ends each time" : result.reason;
    const Step next = judge_.follow(batch.course, result.outcome, content, reason);
    // Whose letters have to be replaced is no failure of the database.
    const bool may_be_letters = result.letters > Letters::ascii && !is_end(next);
    if (is_refused && is_new && !may_be_letters) report_.refused();
    switch (next) {
        case Step::halved:
            return from.split(batch);
        case Step::set_aside:
            if (is_new) report_.set_aside(row.message, batch.course.reason);
            set_aside_.put(batch.records, batch.file != nullptr);
            return from.remove(batch);
        case Step::postponed:
            return from.postpone(batch);
        case Step::dropped:
            report_.dropped(row.message, batch.course.reason);
            return from.remove(batch);
        case Step::waits:
            clock_ids_.leave_second();
            if (!is_new) return from.postpone(batch);
            hold_out(reason);
            is_schema_known_ = false;
            return;
        default:  // the next time, and with the same ids: that others are free says nothing about a record
            if (!is_lost) clock_ids_.begin_again();
    }
}
