// A record as text, for people:
//
//   10:15:30.123 standard 05060 Application started
//   10:15:30.123 standard host1 hub VTRX-42-05060 Application started
//   2024-03-02T00:00:03.123 standard 05060 ...         the first line of another day
//   <tab>name = value                                  for each attached attribute
//   <tab>00000000   61 62 ...                          for the first of other attached data
#pragma once

#include <ctime>
#include <string>

#include "logging/log_options.h"

namespace quorvane {

void append_log_lines(std::string& text, const TLogMessage& record, const TLogOptions& options,
                      bool with_date = false);

// The day that a log has come to.
class LogDay {
public:
    bool is_over(const TLogMessage& next, bool utc);  // then the next record begins another

private:
    int day_ = -1;        // of the year; -1: there was no record yet
    time_t quarter_ = 0;  // of an hour, since 1970
};

}  // namespace quorvane
