// The module's lines in the log of the program that loaded it.
#pragma once

#include "foundation/threads/threads.h"  // IGLog

namespace quorvane {

extern IGLog* module_log;       // null until the program gives one
extern int module_log_details;  // above 0: also what went well

template <class... Arguments>
void log_failure(const char* format, Arguments... arguments) {
    if (module_log) module_log->printf(format, arguments...);
}

template <class... Arguments>
void log_detail(const char* format, Arguments... arguments) {
    if (module_log && module_log_details > 0) module_log->printf(format, arguments...);
}

// An event of its own number, which has the same text in logging/common.lms.
template <class... Arguments>
void log_event(int number, const char* format, Arguments... arguments) {
    if (module_log) module_log->logMessage(number, const_cast<char*>(format), arguments...);
}

}  // namespace quorvane
