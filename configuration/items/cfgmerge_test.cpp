/*
 * Checks through ConfCompareDelta and ConfMergeDelta how two deltas are compared and folded
 * together. Most cases use small deltas of a place, with a list of numbers, a contents part and
 * key-value lists. Others use groups, persons and applications to reach nested parts, a part that
 * is absent, and lists of texts. Comparison is not symmetric, so the order of the arguments
 * matters throughout.
 */
#include "configuration/items/cfgmerge.h"

#include <gtest/gtest.h>

#include <utility>

#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

Owned<CfgDeltaPlace> place_delta(std::initializer_list<unsigned long> deleted_dns) {
    // The second argument, 1, asks for the delta of the type and not for the object itself.
    Owned<CfgDeltaPlace> delta(ConfAllocObject(CFGPlace, 1));
    delta->deletedDNDBIDs = list_of(deleted_dns);
    return delta;
}

// The first delta is the one already at hand, the second the one asked about. [5] brings nothing
// to [5,7], so 0, while [5,7] brings 7 to [5], so 1.
TEST(DeltaComparison, AsksWhetherTheSecondBringsMore) {
    const auto more = place_delta({5, 7}), less = place_delta({5});
    EXPECT_EQ(ConfCompareDelta(CFGPlace, more.get(), less.get()), 0);
    EXPECT_EQ(ConfCompareDelta(CFGPlace, less.get(), more.get()), 1);
    // The same two deltas gave 1 above. Here the type has no delta record, and that gives 0 before
    // they are looked at.
    EXPECT_EQ(ConfCompareDelta(45, less.get(), more.get()), 0);
    more->deltaPlace->DBID = 9;  // of which object they are doesn't matter
    EXPECT_EQ(ConfCompareDelta(CFGPlace, more.get(), less.get()), 0);
    less->deletedUserProperties = TKVListCreate();  // deletes everything
    EXPECT_EQ(ConfCompareDelta(CFGPlace, more.get(), less.get()), 1);
    // Made by new_record and not by ConfAllocObject, such a delta is found to differ even from
    // itself.
    const Owned<CfgDeltaPlace> hollow(new_record(*type_of<CfgDeltaPlace>.record));
    EXPECT_EQ(ConfCompareDelta(CFGPlace, hollow.get(), hollow.get()), 1);
}

TEST(DeltaComparison, EntriesMatchByTheirFirstFields) {
    const auto delta = [](int value) {
        Owned<CfgDeltaStatDay> delta(ConfAllocObject(CFGStatDay, 1));
        // The first two fields are integers and match together: 3, 10 against 3, 20 is another
        // entry, although the first field is the same.
        delta->changedStatIntervals = list_of<CfgStatInterval>({{3, value, value, 0, 0}});
        return delta;
    };
    EXPECT_EQ(ConfCompareDelta(CFGStatDay, delta(10).get(), delta(10).get()), 0);
    EXPECT_EQ(ConfCompareDelta(CFGStatDay, delta(10).get(), delta(20).get()), 1);
}

TEST(DeltaMerge, AddsWhatTheFirstLacks) {
    const auto dst = place_delta({1, 2}), src = place_delta({2, 3, 3});
    dst->deltaPlace->siteDBID = 5;
    // Set in the destination only. The source leaves it at 0, which must not wipe it out.
    dst->deltaPlace->contractDBID = 6;
    dst->deltaPlace->name = StringCreate("old");
    src->deltaPlace->siteDBID = 5;  // the same change twice takes it back
    src->deltaPlace->name = StringCreate("new");
    src->changedUserProperties = TKVListCreate();
    TKVListAddInt(src->changedUserProperties, "n", 1);
    // Taken before the merge and compared at the end, to show that the source is only read.
    const std::string source = src.text();
    EXPECT_EQ(ConfMergeDelta(CFGPlace, dst.get(), src.get()), 0);
    EXPECT_EQ(describe_list(type_of<unsigned long>, dst->deletedDNDBIDs), "[1,2,3,]");
    EXPECT_EQ(dst->deltaPlace->siteDBID, 0u);
    EXPECT_EQ(dst->deltaPlace->contractDBID, 6u);
    EXPECT_STREQ(dst->deltaPlace->name, "new");
    EXPECT_EQ(TKVListGetIntValue(dst->changedUserProperties, "n"), 1);
    EXPECT_EQ(dst->deletedUserProperties, nullptr);  // an empty one would delete everything
    EXPECT_EQ(src.text(), source);
}

TEST(DeltaMerge, TakesTheGroupPartTheAgentPartAndTextKeysToo) {
    const Owned<CfgDeltaAgentGroup> group(ConfAllocObject(CFGAgentGroup, 1)),
        renamed(ConfAllocObject(CFGAgentGroup, 1));
    // Each group delta sets another field two levels down, so both values survive only if the
    // merge goes into the nested part and doesn't replace it.
    group->deltaGroupInfo->deltaGroup->siteDBID = 5;
    renamed->deltaGroupInfo->deltaGroup->name = StringCreate("name");
    ConfMergeDelta(CFGAgentGroup, group.get(), renamed.get());
    EXPECT_STREQ(group->deltaGroupInfo->deltaGroup->name, "name");
    EXPECT_EQ(group->deltaGroupInfo->deltaGroup->siteDBID, 5u);

    const Owned<CfgDeltaPerson> person(ConfAllocObject(CFGPerson, 1)), agent(ConfAllocObject(CFGPerson, 1));
    // Leaves the person without an agent part, so the merge has to copy the whole part from the
    // other delta. The exchange sets the field to null, or its owner would free the part a second
    // time.
    free_item(type_of<CfgDeltaAgentInfo>, std::exchange(person->deltaAgentInfo, nullptr));
    agent->deltaAgentInfo->deletedSkillDBIDs = list_of<unsigned long>({8});
    ConfMergeDelta(CFGPerson, person.get(), agent.get());
    EXPECT_EQ(describe_list(type_of<unsigned long>, person->deltaAgentInfo->deletedSkillDBIDs), "[8,]");

    const Owned<CfgDeltaApplication> one(ConfAllocObject(CFGApplication, 1)),
        two(ConfAllocObject(CFGApplication, 1));
    one->deletedPortInfos = list_of_texts({"a"});
    // Texts match by what they say and not by address: "a" is found in the destination, so only
    // "b" is added, at the end.
    two->deletedPortInfos = list_of_texts({"b", "a"});
    ConfMergeDelta(CFGApplication, one.get(), two.get());
    EXPECT_EQ(describe_list(type_of<char>, one->deletedPortInfos), "[a,b,]");
}

}  // namespace
