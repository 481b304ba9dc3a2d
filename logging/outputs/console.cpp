/*
 * Gathers formatted log lines in memory and prints them in one go, counting the records whose
 * printing failed.
 */
#include "logging/outputs/console.h"

#include <utility>

#include "logging/printing.h"

namespace quorvane {

void Console::write(const TLogMessage& record) {
    append_log_lines(waiting_, record, options_, day_.is_over(record, options_.utc));
    if (++records_; waiting_.size() >= 64 * 1024) flush();
}

void Console::flush() {
    if (records_ == 0) return;
    std::string text;  // after a loss perhaps behind half a line
    if (lost_ > 0) text = "\n" + std::to_string(lost_) + " records were lost here\n";
    text += std::exchange(waiting_, {});
    const bool written = print_lines(stream_, text, -1);
    const size_t records = std::exchange(records_, 0);
    // Losses add up until a print succeeds: after 3 and then 2 more, the next try announces 5.
    lost_ = written ? 0 : lost_ + records;
}

}  // namespace quorvane
