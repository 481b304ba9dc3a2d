// What is kept of workers for the log, as trees of options.
#pragma once

#include <climits>
#include <cstdint>

#include "database/options/properties.h"

namespace quorvane {

// A count among the options: only code can raise it, since setValue() refuses whatever text it
// gets. getValue() writes out the 64-bit number at the moment it is asked, and doesn't use the "0"
// handed to the base.
class GCounter : public GStringProperty {
public:
    explicit GCounter(std::string name) : GStringProperty(std::move(name), "0", 3) {}

    // Written as the postfix form, yet it returns the new count: on a counter at 4, count++ gives
    // 5.
    int64_t operator++(int) { return ++count_; }
    int64_t operator+=(int64_t more) { return count_ += more; }
    PropertyResult setValue(const char* value) override { return refuse(value); }  // it only counts
    std::string getValue() const override { return std::to_string(count_); }

private:
    int64_t count_ = 0;
};

class GStatistics : public GPropertyList {
public:
    // This runs before the members of a derived struct are initialised, so the name is added ahead
    // of their counters.
    GStatistics(std::string name, const std::string& of) : GPropertyList(std::move(name)) {
        add<GStringProperty>("name", "", 3).setValue(of.c_str());
    }
};

// Each reference leads to the property that add() has just made, so code counts through a member
// while the log reads the same number through the list. The order of declaration is the order in
// which they are added.
struct ProcessStatistics : GStatistics {
    ProcessStatistics() : GStatistics("Process manager statistics", "ProcessStatistics") {}
    GCounter& error_start_count = add<GCounter>("error_start_count");
    GCounter& successfully_start_count = add<GCounter>("successfully_start_count");
    GCounter& error_stop_count = add<GCounter>("error_stop_count");
    GCounter& successfully_stop_count = add<GCounter>("successfully_stop_count");
    GCounter& unexpected_terminated = add<GCounter>("unexpected_terminated");
    GCounter& time_expired_count = add<GCounter>("time_expired_count");  // didn't register or end in time
};

// What arrives is counted in WorkerProgram::take(), and only while the worker has a session; what
// goes out is counted in ask().
struct WorkerStatistics : GStatistics {
    explicit WorkerStatistics(const std::string& worker) : GStatistics("Statistics", worker) {}
    GProperty& app_name = add<GStringProperty>("app_name", "TarnwickThread_app", 3);
    GCounter& req_rcvd = add<GCounter>("req_rcvd");
    GCounter& req_sent = add<GCounter>("req_sent");
    GCounter& data_rcvd = add<GCounter>("data_rcvd");  // bytes
    GCounter& data_sent = add<GCounter>("data_sent");
    GCounter& msg_error = add<GCounter>("msg_error");
    GCounter& msg_log = add<GCounter>("msg_log");
};

// A started worker program.
struct ProcessRecord : GPropertyList {
    // The references below are bound before this body runs, so these assignments set the values of
    // the properties.
    ProcessRecord(const std::string& program, int process, int number, int copy) : GPropertyList(program) {
        ospid = process;
        id = number;
        client_copy = copy;
    }
    GIntegerProperty& ospid = add<GIntegerProperty>("pid", "0", 0, INT_MAX);
    GIntegerProperty& id = add<GIntegerProperty>("id", "0", 0, INT_MAX);
    GTimeProperty& expiration_time = add<GTimeProperty>("expiration_time", "0");  // 0: it may go on
    GIntegerProperty& client_copy = add<GIntegerProperty>("client copy", "0", 0, INT_MAX);
    GStringProperty& dravel_name = add<GStringProperty>("Dravel name", "", 3);  // once it has registered
};

}  // namespace quorvane
