/*
 * Stores the records of some batches in one transaction and tells how it ended. store() reserves
 * the ids, send() unpacks, filters and converts each record and inserts its row, and commit()
 * waits twice, for the rows and for the commit itself. Between the two it marks the batches as in
 * doubt, each with its first row. The counts and first rows are never reset, so an object serves
 * for one store(). try_row() uses none of this state.
 */
#include "server/log_database/tables/log_transaction.h"

#include <algorithm>

#include "foundation/threads/seldom.h"
#include "server/events.h"

using Answer = LogTables::Answer;
using Result = LogTransaction::Result;

static void tell_unreadable(std::string_view record) {
    static quorvane::Seldom unreadable(10);
    record = record.substr(0, 10'000);
    if (unreadable.happened())
        events().message_data(11001, static_cast<int>(record.size()), record.data(), LOG_DATA_FMT_HEX);
}

Result LogTransaction::store(LogQueue& from, const std::vector<LogBatch*>& batches, Texts texts) {
    size_t count = 0;
    for (const LogBatch* batch : batches) count += batch->count;
    // Reserved for the full count, though some records may be left out, and before send() begins
    // the transaction.
    if (const Answer answer = tables_.reserve_ids(count); answer.outcome != Answer::done)
        return {Course::not_sent, answer.reason};
    for (const LogBatch* batch : batches)
        if (!send(*batch, texts)) return {Course::not_sent};
    // Without a row send() began no transaction, so there is nothing to end.
    if (rows_ == 0) return {Course::left_out};
    Result result = commit(from, batches);
    result.letters = letters_;
    return result;
}

// Sends a batch's rows. False when it would take too long to get ids.
bool LogTransaction::send(const LogBatch& batch, Texts texts) {
    // Each batch gets an entry, even if none of its rows is sent, as commit() pairs them by index.
    FirstRow& first = first_rows_.emplace_back();
    std::string_view rest = batch.records;
    for (LogQueue::Record record; LogQueue::next_record(rest, record);) {
        is_row_sent_ = false;
        if (!row_.read(record.packed)) {
            tell_unreadable(record.packed);
            continue;
        }
        if (filter_.isMessageDisabled(row_.message)) continue;
        if (texts == Texts::converted) row_.convert_foreign_texts();
        if (texts == Texts::plain) row_.replace_letters();
        // Measured after the conversion, as the result is to tell what was sent.
        letters_ = std::max(letters_, row_.letters());
        row_.written = time(nullptr);
        if (!tables_.give_ids(row_)) return false;
        if (first.id == 0 && row_.id != 0) first = {row_.id, row_.written};
        if (rows_++ == 0) tables_.connection().begin();
        tables_.insert(row_);
        is_row_sent_ = true;
    }
    return true;
}

Result LogTransaction::commit(LogQueue& from, const std::vector<LogBatch*>& batches) {
    DatabaseConnection& connection = tables_.connection();
    const LogStatements& statements = tables_.statements();
    tables_.insert_waiting();
    // The lock lasts as long as the transaction, so is_unlocked() can tell from another connection
    // whether it is over.
    for (const FirstRow& row : first_rows_)
        if (const std::string lock = statements.lock(row.id); row.id && !lock.empty())
            connection.execute(lock);
    // So a refused commit says nothing about the records. Those that may go together go alone after any
    // refusal.
    if (const std::string check = statements.check_now();
        batches[0]->course.step != Step::together && !check.empty())
        connection.execute(check);

    Answer answer = tables_.wait();
    const bool is_taken = answer.outcome == Answer::done;
    if (is_taken) {
        // Before the commit, as its answer may never come.
        for (size_t i = 0; i < batches.size(); i++) from.set_in_doubt(*batches[i], first_rows_[i]);
        connection.commit();
        answer = tables_.wait();
        if (answer.outcome == Answer::done) return {Course::stored};
    }
    if (answer.outcome == Answer::refused) {
        connection.rollback();
        // A server that ends may refuse what it has stored.
        if (tables_.wait().outcome == Answer::lost) answer.outcome = Answer::lost;
    }
    // Before the commit was sent, a lost connection can't have stored anything. After it, the
    // first row's id is what one can look for.
    if (answer.outcome == Answer::lost)
        return {!is_taken                            ? Course::lost
                : tables_.schema() == LogSchema::v6x ? Course::lost_commit  // nobody can tell
                                                     : Course::in_doubt};
    // The outcome is certain now, so an empty first row takes the mark back.
    for (LogBatch* batch : batches) from.set_in_doubt(*batch, {});
    return {is_taken ? Course::undone : Course::refused, answer.reason};
}

// The first answer is the verdict on the row; the second matters only if the connection is lost
// during the rollback.
Answer LogTransaction::try_row(LogTables& tables, const LogRow& row) {
    DatabaseConnection& connection = tables.connection();
    connection.begin();
    tables.insert(row);
    tables.insert_waiting();
    // Deferred constraints would speak only at a commit, which never comes here.
    if (const std::string check = tables.statements().check_now(); !check.empty()) connection.execute(check);
    const Answer answer = tables.wait();
    connection.rollback();
    return tables.wait().outcome == Answer::lost ? Answer{Answer::lost} : answer;
}
