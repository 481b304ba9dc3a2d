#include "server/log_database/course.h"

#include <algorithm>
#include <iterator>

namespace {

using enum Course::Outcome;
using enum Course::Content;

// Fewer may be chance: a database whose disk is nearly full, say, refuses now this record, now that.
constexpr int most_losses = 3, most_faults = 3;
constexpr auto verdict_time = std::chrono::seconds(1);

// The first that fits counts.
constexpr struct {
    Step step;
    int outcomes, contents;
    Step next;
} rules[] = {
    {Step::together, not_taken, any, Step::alone},
    {Step::alone, not_taken, several, Step::halved},
    {Step::alone, refused | lost, any, Step::masked},
    {Step::alone, undone, any, Step::waits},  // which says nothing about the record

    {Step::masked, taken | unreadable, any, Step::once_more},  // the fault is in its texts
    {Step::masked, not_taken, any, Step::good_row},
    {Step::good_row, taken, any, Step::set_aside},  // the tables don't fit it
    {Step::good_row, not_taken, any, Step::waits},  // they take nothing

    {Step::once_more, undone, any, Step::waits},
    {Step::once_more, refused, foreign, Step::plain},
    {Step::once_more, not_taken, any, Step::dropped},
    {Step::plain, undone, any, Step::waits},
    {Step::plain, not_taken, any, Step::dropped},

    {Step::sample, taken | unreadable, any, Step::alone},
    {Step::sample, not_taken, any, Step::postponed},
};

}  // namespace

Step Judge::follow(Course& course, Course::Outcome outcome, Course::Content content,
                   const std::string& reason, Clock::time_point now) {
    const Step step = course.step == Step::waits ? Step::alone : course.step;
    if (!is_trial(step)) course.reason = reason;
    if ((outcome == lost || outcome == lost_commit) && ++course.losses < most_losses)
        return course.step = step == Step::together ? Step::alone : step;
    course.losses = 0;
    if (outcome == lost_commit) outcome = undone;  // a server whose log is full, say, ends at each commit
    if (step == Step::alone) course.faults = 0;
    if (step == Step::once_more && outcome == refused && ++course.faults < most_faults)
        return course.step = Step::masked;

    if (outcome == taken) others_end_ = now + verdict_time;
    const auto* rule = std::find_if(std::begin(rules), std::end(rules), [&](const auto& one) {
        return one.step == step && one.outcomes & outcome && one.contents & content;
    });
    course.step = rule->next;
    if (course.step == Step::masked && course.reason == reason_ && now < end_) course.step = Step::set_aside;
    if (step == Step::good_row && course.step == Step::set_aside) {
        reason_ = course.reason;
        end_ = now + verdict_time;
    }
    if (outcome == undone && course.step == Step::waits) {
        if (!course.others) course.others = stored_;
        if (course.others != stored_) course.step = Step::set_aside;
    }
    if (course.step == Step::waits) let_others_pass(now);
    return course.step;
}
