/*
 * Turns the results of storing records into one alarm and a limited number of messages. A refusal
 * raises the alarm once; a success takes it back, at once or in a later tell_rest(). Records set
 * aside are told one by one or, when there are too many, as a number.
 */
#include "server/log_database/refusal_report.h"

namespace {
constexpr auto period = std::chrono::minutes(1);
}

RefusalReport::~RefusalReport() {
    tell_more(aside_.rest());
}

void RefusalReport::refused() {
    is_over_ = false;
    if (!std::exchange(is_alarm_given_, true))
        alarm_(11052, "Insertion of log message into the log database failed.");
}

void RefusalReport::takes_nothing(const std::string& reason) {
    refused();
    if (Clock::now() < next_reason_) return;
    next_reason_ = Clock::now() + period;
    events().message(11005, reason.c_str());
}

void RefusalReport::stored() {
    // Cleared, so that the next failure tells its reason without waiting for the minute to pass.
    next_reason_ = {};
    is_over_ = true;
    take_back_alarm();
}

// When they come too often, the alarm stays for the rest of the minute.
void RefusalReport::take_back_alarm() {
    // happened() comes last, so it is asked only when there is an alarm to take back.
    if (!is_alarm_given_ || !is_over_ || !alarms_.happened()) return;
    is_alarm_given_ = false;
    alarm_(11053, "Insertion of log message succeed, recovered from previous failure.");
}

void RefusalReport::set_aside(const TLogMessage& record, const std::string& reason) {
    reason_ = reason;
    const int count = aside_.happened();
    // The current record gets its own message, so the number is one less; 0 and -1 tell nothing.
    tell_more(count - 1);
    if (count > 0) events().message(11007, record.ID, record.appname, reason.c_str(), record.text);
}

void RefusalReport::tell_rest() {
    tell_more(aside_.happened(0));
    take_back_alarm();
}

void RefusalReport::tell_more(int count) const {
    if (count > 0) events().message(11008, count, reason_.c_str());
}

void RefusalReport::dropped(const TLogMessage& record, const std::string& reason) {
    events().message(11006, record.ID, record.appname, reason.c_str(), record.text);
}
