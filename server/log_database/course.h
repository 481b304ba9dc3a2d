// What a batch of log records goes through when the database doesn't take it, up to its end: in the tables,
// among the records set aside, or nowhere. The table in course.cpp tells all of it; the writer only sends
// what a batch's step says.
#pragma once

#include <chrono>
#include <optional>
#include <string>

enum class Step : char {
    // What is sent for the batch next:
    together,   // the batch, in one transaction with others
    alone,      // the batch
    masked,     // a trial: the record with x for each letter of its texts
    good_row,   // a trial: the row that was stored last, with present times
    once_more,  // the record as it came, since the trouble may just have ended
    plain,      // the record without the bytes that a database may not know
    sample,     // a trial: any record of a batch that was set aside
    waits,      // the batch, after a pause, since the database takes nothing

    // Or else what becomes of it:
    halved,
    set_aside,  // in the second queue, since the database takes others
    postponed,  // to the end of the second queue
    dropped,
};

// A trial is one row, and never committed.
constexpr bool is_trial(Step step) {
    return step == Step::masked || step == Step::good_row || step == Step::sample;
}

constexpr bool is_end(Step step) {
    return step == Step::set_aside || step == Step::postponed || step == Step::dropped;
}

struct Course {
    // How a step went. These and the next ones are bits, so that a rule may speak of several.
    enum Outcome {
        taken = 1,       // a trial
        unreadable = 2,  // a trial of what is no log record: when it is sent, it is left out
        refused = 4,     // by the database
        undone = 8,      // at the commit, by a database that had taken all of it
        lost = 16,       // the connection ended before the commit
        not_taken = refused | undone | lost,
        lost_commit = 32,  // the connection ended at the commit, which didn't come true

        // These are no matter for a judge:
        stored = 64,
        left_out = 128,  // nothing of it is for the tables, or it was stored before
        in_doubt = 256,  // the commit was sent, and not answered
        not_sent = 512,  // the step is still to be taken
    };
    enum Content {
        several = 1,  // records
        foreign = 2,  // a single one, with bytes that a database may not know
        single = 4,   // one without them
        any = several | foreign | single,
    };

    Step step = Step::together;
    int losses = 0;                     // connections that ended over it
    int faults = 0;                     // of its texts: the record was refused, and taken with other letters
    std::string reason = {};            // why the records themselves were refused last
    std::optional<size_t> others = {};  // how many had been stored when its commit was first refused
};

class Judge {
public:
    using Clock = std::chrono::steady_clock;

    // The batch's next step, now that the present one went like this. `reason`: the database's.
    Step follow(Course& course, Course::Outcome outcome, Course::Content content, const std::string& reason,
                Clock::time_point now = Clock::now());

    void stored() { stored_++; }  // a batch
    // A trial has shown within the last second that the database takes others, or one waits until it does.
    void let_others_pass(Clock::time_point now = Clock::now()) { others_end_ = now + time_for_others; }
    bool lets_others_pass(Clock::time_point now = Clock::now()) const { return now < others_end_; }

private:
    static constexpr auto time_for_others =
        std::chrono::seconds(10);  // longer than the pause of one that waits

    size_t stored_ = 0;
    Clock::time_point others_end_;  // of the time for them
    // To judge a record takes two trials. Until then, others refused for the same reason are set aside with
    // it.
    std::string reason_;
    Clock::time_point end_;
};
