// Lines on standard output or standard error, where others print, too: the program with printf(), and other
// processes. Whoever should read them may stand still or be gone, which neither ends the program nor keeps it
// from ending.
#pragma once

#include <cstdio>
#include <string_view>

namespace quorvane {

// Everybody's lines stay whole. False when some of these are lost: the reader is gone, or had no room for so
// many milliseconds; -1 waits for him.
bool print_lines(FILE* stream, std::string_view lines, int patience);

}  // namespace quorvane
