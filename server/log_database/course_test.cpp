/*
 * Plays made-up outcomes to a judge and checks which step a batch ends at, without a database. The
 * tests hold the clock themselves: one time is passed to the judge, and moved by hand where a
 * verdict or a pause has to run out. The judge outlives a single course, so what one batch has
 * shown can decide about the next.
 */
#include "server/log_database/course.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using enum Course::Outcome;
using enum Course::Content;
using Outcomes = std::vector<Course::Outcome>;

struct RefusedBatch : testing::Test {
    Judge judge;
    Judge::Clock::time_point now = Judge::Clock::now();

    // Starts a fresh course at `step` and plays the outcomes to it at one and the same time. The
    // judge isn't reset, which SharesAVerdictForASecond relies on.
    Step after(const Outcomes& outcomes, Course::Content content, Step step = Step::alone,
               const char* reason = "too long") {
        Course course{step};
        for (const auto outcome : outcomes) judge.follow(course, outcome, content, reason, now);
        return course.step;
    }
};

TEST_F(RefusedBatch, EndsAsItsTrialsTell) {
    // Alone, masked, then once_more, where a refusal counts as a fault: the first two lead back to
    // masked, the third falls through to the rules, which tell single from foreign.
    const Outcomes at_fault = {refused, taken, refused, taken, refused, taken, refused};
    const struct {
        const char* what;
        Course::Content content;
        Outcomes outcomes;
        Step end;
    } cases[] = {
        {"several records are refused", several, {refused}, Step::halved},
        {"a commit or its connection fails for the third time", several, {lost, lost, lost}, Step::halved},
        {"twice may be chance", several, {lost, lost}, Step::alone},
        {"a record is refused", single, {refused}, Step::masked},
        {"a record ends each connection", foreign, {lost, lost, lost}, Step::masked},
        {"its texts are at fault", single, {refused, taken}, Step::once_more},
        {"twice may be chance", single, {refused, taken, refused, taken, refused}, Step::masked},
        {"the third time isn't", single, at_fault, Step::dropped},
        {"but its foreign bytes may be all that is", foreign, at_fault, Step::plain},
        {"they aren't",
         foreign,
         {refused, taken, refused, taken, refused, taken, refused, refused},
         Step::dropped},
        {"the tables take nothing", single, {refused, refused, refused}, Step::waits},
        {"they still don't, and it is tried from the start",
         single,
         {refused, refused, refused, refused},
         Step::masked},
        {"they take others", single, {refused, refused, taken}, Step::set_aside},
        {"a commit of several is refused", several, {undone}, Step::halved},
        {"that of a record, which says nothing about it", single, {undone}, Step::waits},
        {"nor about its texts", foreign, {refused, taken, undone}, Step::waits},
        {"nor does one that ends each connection",
         single,
         {lost_commit, lost_commit, lost_commit},
         Step::waits},
    };
    for (const auto& one : cases) {
        // A case that ends as set_aside leaves its reason valid for a second, and the clock stands
        // still here: later records refused as "too long" would skip their trials.
        judge = {};
        EXPECT_EQ(after(one.outcomes, one.content), one.end) << one.what;
    }
}

TEST_F(RefusedBatch, GoesAloneAfterAnyTroubleWithOthers) {
    EXPECT_EQ(after({refused}, several, Step::together), Step::alone);
    EXPECT_EQ(after({lost}, several, Step::together), Step::alone);
}

TEST_F(RefusedBatch, IsSentWholeOnceASampleOfItIsTaken) {
    EXPECT_EQ(after({taken}, several, Step::sample), Step::alone);
    EXPECT_EQ(after({refused}, several, Step::sample), Step::postponed);
}

TEST_F(RefusedBatch, IsSetAsideForItsCommitOnceOthersWereStored) {
    Course course{Step::alone};
    // The first refusal notes that no batch had been stored. While that number stays the same, the
    // batch waits, and each refusal grants others ten more seconds.
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(judge.follow(course, undone, single, "not now", now), Step::waits);
        now += std::chrono::seconds(2);
        EXPECT_TRUE(judge.lets_others_pass(now));
    }
    judge.stored();
    EXPECT_EQ(judge.follow(course, undone, single, "not now", now), Step::set_aside);
}

TEST_F(RefusedBatch, SharesAVerdictForASecond) {
    // Refused, refused with masked texts, and then a good row is taken: the verdict on "too long"
    // holds from here.
    ASSERT_EQ(after({refused, refused, taken}, single), Step::set_aside);
    EXPECT_EQ(after({refused}, single), Step::set_aside);
    EXPECT_EQ(after({refused}, several), Step::halved);
    EXPECT_EQ(after({refused}, single, Step::alone, "not null"), Step::masked);
    // The second is over at exactly its end, since the judge compares with less-than.
    now += std::chrono::seconds(1);
    EXPECT_EQ(after({refused}, single), Step::masked);
}

}  // namespace
