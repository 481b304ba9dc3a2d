// What the log, and those who subscribed to it, hear of records that the database refuses. None of it can
// fill the log, however many there are.
#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "foundation/threads/seldom.h"
#include "logging/log_record.h"
#include "server/events.h"

class RefusalReport {
public:
    using Alarm = std::function<void(HubEvent<> event, const char* text)>;  // for the log and for subscribers
    explicit RefusalReport(Alarm alarm) : alarm_(std::move(alarm)) {}
    ~RefusalReport();  // tells what was only counted

    void refused();                                 // a record or several, whatever becomes of them
    void takes_nothing(const std::string& reason);  // again and again, until something is stored
    void stored();
    void set_aside(const TLogMessage& record, const std::string& reason);
    void dropped(const TLogMessage& record, const std::string& reason);
    void tell_rest();  // likewise, once the minute is over: to be called now and then

private:
    using Clock = std::chrono::steady_clock;
    void take_back_alarm();
    void tell_more(int count) const;

    const Alarm alarm_;
    bool is_alarm_given_ = false;  // and not taken back
    bool is_over_ = false;         // what it was given for
    quorvane::Seldom alarms_{10};
    Clock::time_point next_reason_;
    quorvane::Seldom aside_{100};
    std::string reason_;  // of the last one set aside
};
