// What goes wrong with the log itself is told on standard error, with the time: in the log it could bring on
// more of the same. It waits for nobody who should read it.
#pragma once

namespace quorvane {

void tell_log_trouble(const char* format, ...) __attribute__((format(printf, 1, 2)));  // one line

}  // namespace quorvane
