// For tests: a folder of their own, and records.
#pragma once

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "foundation/files/whole_file.h"
#include "foundation/testing.h"
#include "logging/log_record.h"
#include "logging/log_server.h"

using namespace quorvane;

inline CGLogServer* program_log;  // what the libraries print and log into

struct TestFolder {
    const TempFolder folder;
    const std::string path = folder.path() + '/';

    std::vector<std::string> files() const {  // sorted
        std::vector<std::string> names;
        for (auto& entry : std::filesystem::directory_iterator(path))
            names.push_back(entry.path().filename());
        std::sort(names.begin(), names.end());
        return names;
    }
    std::string text() const {  // of all files
        std::string all;
        for (auto& name : files()) all += read_whole_file(path + name).value_or("");
        return all;
    }
};

// The application "hub" starts on "host1", in March 2024.
inline TLogMessage log_record(const char* text = "Application started", int priority = LOG_MSG_ERROR) {
    TLogMessage record{};
    record.timeGenerated = 1709288130;
    record.usec = 123456;
    record.priority = priority;
    record.ID = 5060;
    record.appType = 42;
    log_copy_text(record.appname, "hub");
    log_copy_text(record.hostname, "host1");
    log_copy_text(record.text, text);
    return record;
}
