/*
 * Keeps packed records in one string under a lock until a reader takes them all. What finds no
 * room is counted, with a copy of the first such record. Taking swaps everything out and, with the
 * lock released, makes that copy into a closing note: its text, priority, id and category are
 * replaced, and its other fields stay.
 */
#include "logging/outputs/waiting_records.h"

#include <memory>
#include <utility>

#include "foundation/containers/spool_file.h"
#include "foundation/text/gprintf.h"

namespace quorvane {

bool WaitingRecords::add(std::string_view packed) {
    std::lock_guard guard(lock_);
    const bool first = records_.empty() && lost_ == 0;
    const size_t before = records_.size();
    // After one loss even records that would fit are only counted, so that a single note at the
    // end marks the whole gap.
    if (lost_ == 0 && records_.size() + packed.size() <= most)
        append_spool_record(records_, {packed});
    else if (lost_++ == 0)
        first_lost_ = packed;
    // Growing from 1,048,000 to 1,049,000 bytes takes the quotient from 0 to 1, and gives true.
    return first || before / many != records_.size() / many;
}

std::string WaitingRecords::take() {
    std::unique_lock guard(lock_);
    std::string records = std::exchange(records_, {});
    const size_t lost = std::exchange(lost_, 0);
    const std::string first_lost = std::exchange(first_lost_, {});
    guard.unlock();
    if (lost > 0) append_loss_note(records, first_lost, lost, "they came faster than they could leave");
    return records;
}

size_t WaitingRecords::size() const {
    std::lock_guard guard(lock_);
    return records_.size();
}

void log_make_loss_note(TLogMessage& record, size_t lost, const char* reason) {
    record.priority = LOG_MSG_ERROR;
    record.ID = record.category = 0;
    record.data = nullptr;
    format_text(record.text, sizeof record.text, "%lu records were lost here: %s",
                static_cast<unsigned long>(lost), reason);
}

void append_loss_note(std::string& records, std::string_view packed_neighbour, size_t lost,
                      const char* reason) {
    const auto note = std::make_unique<TLogMessage>();
    logUnPackLogMessage(note.get(), packed_neighbour.data(), packed_neighbour.size());
    logNetFreeMessageData(note.get());
    log_make_loss_note(*note, lost, reason);
    append_spool_record(records, {log_pack(*note)});
}

}  // namespace quorvane
