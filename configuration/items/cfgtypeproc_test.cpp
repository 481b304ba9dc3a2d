/*
 * Runs typed processor templates through a round trip: make an object, copy it, change the copy,
 * diff the two into a delta, apply the delta to the first and check that they compare equal. The
 * first test does so for a whole object and checks a bare number as well. The second does it for a
 * list.
 */
#include "configuration/items/cfgtypeproc.h"

#include <gtest/gtest.h>

#include "configuration/items/cfglistproc.h"

namespace {

TEST(TypedOperations, ServeObjectsTextsNumbersAndLists) {
    using Skill = cfg_type_processor<CfgSkill>;
    CfgSkill* before = Skill::alloc(nullptr, {true, false});
    CfgSkill* after = Skill::copy(before, CM_COPYALL);
    char name[] = "name";
    EXPECT_STREQ((cfg_diff_processor<char, char>::update_type(after->name, name)), "name");
    EXPECT_NE(Skill::compare(before, after, false, false), 0);

    using Change = cfg_diff_processor<CfgSkill, CfgDeltaSkill>;
    CfgDeltaSkill* delta = nullptr;
    EXPECT_EQ(Change::diff_type(before, after, delta), 1);
    // The update returns the object it was given, changed in place, so before is still freed just
    // once.
    EXPECT_EQ(Change::update_type(before, delta), before);
    EXPECT_EQ(Skill::compare(before, after, false, false), 0);
    EXPECT_EQ((cfg_diff_test_processor<CfgDeltaSkill, CfgDeltaSkill>::diff_delta_list(delta, delta)), 0);
    EXPECT_EQ(cfg_delta_merger<CfgDeltaSkill>::merge_delta(delta, delta), 0);
    cfg_type_processor<CfgDeltaSkill>::free(delta);
    Skill::free(before);
    Skill::free(after);

    int five = 5, zero = 0, target = 0, *place = &target;
    // Going from 5 to 0 can't be noted as 0, which means no change in a delta, so the present
    // value 5 is noted.
    EXPECT_EQ((cfg_diff_processor<int, int>::diff_type(&five, &zero, place)), 1);
    EXPECT_EQ(target, 5);
}

TEST(TypedOperations, LeaveChangesOutWhereADeltaHasNoListForThem) {
    using Skills = cfg_list_processor<CfgSkillLevel>;
    CfgSkillLevel low{1, 1}, high{1, 2};
    LIST *before = Skills::alloc(nullptr, {false, false}), *after = Skills::alloc(nullptr, {false, false});
    ListAddTail(before, cfg_type_processor<CfgSkillLevel>::copy(&low, CM_COPYALL));
    ListAddTail(after, cfg_type_processor<CfgSkillLevel>::copy(&high, CM_COPYALL));
    LIST *added = nullptr, *changed = nullptr, *deleted = nullptr;
    // Both skills have key 1, so level 1 against 2 is a change, neither an addition nor a
    // deletion. Passing added in the place of changed says that there is no list for changes, and
    // the result is 0.
    EXPECT_EQ(Skills::diff(before, after, added, added, deleted), 0);
    EXPECT_EQ(Skills::diff(before, after, added, changed, deleted), 1);
    Skills::update(before, added, changed, deleted);
    EXPECT_EQ(Skills::compare(before, after, false), 0);
    for (LIST* list : {before, after, changed}) Skills::free(list);
}

}  // namespace
