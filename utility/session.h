// The connection to Kestrin: one log-in at a time, and what can be asked there. A request that takes longer
// than the log-in allows ends the process.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "configuration/items/cfgalloc.h"
#include "utility/command_line.h"

// While one of these lives, the process ends with exit code 30 when the seconds are over. Nothing is written
// then that still waits for its way out.
class TimeLimit {
public:
    explicit TimeLimit(int seconds);
    ~TimeLimit();
    TimeLimit(const TimeLimit&) = delete;
    TimeLimit& operator=(const TimeLimit&) = delete;
};

class Session {
public:
    Session() = default;
    ~Session() { close(); }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

    EUtilResultCode log_in(const Operation& operation);  // in place of the log-in before

    // Those that match the filter, in Kestrin's order; urcObjectNotFound when there are none.
    EUtilResultCode read(int type, TKVList* filter, std::vector<quorvane::Item>& objects) const;
    EUtilResultCode change(int type, void* delta) const;
    EUtilResultCode print_versions() const;

    // A text of the command line in the encoding that Kestrin has; nothing when it can't be told in that.
    std::optional<std::string> encode(const std::string& text) const;

private:
    unsigned long open(const Operation& operation);
    void close();
    template <class Request>
    EUtilResultCode ask(bool is_reading, Request request) const;

    int handle_ = 0;  // none
    int timeout_ = 0;
};
