// What a log is to do, as section "log" of the application's options and the command line tell.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "foundation/lists/option.h"
#include "logging/log_record.h"

namespace quorvane {

constexpr int log_nothing = LOG_MSG_ALARM + 1;  // a lowest level that no record has

extern const char* const log_level_names[log_nothing];  // by TLogPriority

struct TLogOptions {
    int verbose = LOG_MSG_ERROR;         // the lowest level logged
    std::map<std::string, int> outputs;  // "stdout", "stderr", "network" or a path: the lowest level it gets
    uint64_t segment_size = 0;           // bytes to a file; 0: any number
    unsigned long segment_hours = 0;     // 0: any time
    unsigned long expire_files = 0;      // how many files are kept; 0: all
    unsigned long expire_days = 0;       // for how long; 0: for good
    bool buffering = false;
    std::string spool;  // the folder of the spool files
    bool iso_time = false;
    bool utc = false;
    bool full_format = false;
    std::string segment_header;       // instead of the one of all logs
    std::vector<std::string> faults;  // a sentence for each value that can't be read
};

// The command line wins. What has a bad value keeps its default.
TLogOptions read_log_options(const TKVList* application_options, int argc, char** argv);
std::vector<Option> all_log_options();

}  // namespace quorvane
