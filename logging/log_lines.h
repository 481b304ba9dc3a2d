// A record as text, for people:
//
//   10:15:30.123 standard 05060 Application started
//   10:15:30.123 standard host1 hub VTRX-42-05060 Application started
//   <tab>name = value                                  for each attached attribute
//   <tab>00000000   61 62 ...                          for the first of other attached data
#pragma once

#include <string>

#include "logging/log_options.h"

void append_log_lines(std::string& text, const TLogMessage& record, const TLogOptions& options);
