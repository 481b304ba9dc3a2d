// For tests: a folder of their own, and records.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

#include "foundation/files/files.h"
#include "foundation/files/whole_file.h"
#include "foundation/testing.h"
#include "logging/catalogue.h"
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

// A program's own events.
constexpr char program_events[] =
    "\nLMS|program|8.5.100\n"
    "12002|4|VTRX_12002|Message from client %d cannot be read, %lu bytes|1\n"
    "12003|4|VTRX_12003|Registration of client %d cannot be answered\n"
    "13001|4|VTRX_13001|Message %lu, type %d, from client %d not delivered to all|1\n"
    "23000|1|VTRX_23000|Message %lu, type %d, received from client %d\n"
    "24000|4|VTRX_24000|Control agent asks for run mode %d\n";

// A message file begins with its right checksum, and each line behind its head is an event of its own.
inline void expect_whole_message_file(const std::string& path) {
    const std::string file = read_whole_file(path).value_or("");
    char checksum[9];
    snprintf(checksum, sizeof checksum, "%08X", fget_crc(path.c_str(), 8));
    ASSERT_EQ(file.substr(0, 8), checksum) << path << " must begin with the second";
    LogCatalogue events;
    events.load(path, nullptr);
    EXPECT_EQ(events.size() + 2, static_cast<size_t>(std::count(file.begin(), file.end(), '\n')));
}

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
