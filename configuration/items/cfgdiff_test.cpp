/*
 * Checks the deltas between pairs of objects: which fields they carry, how values that vanish are
 * shown, and where the two ways of comparing part. Most cases start from two bare objects, change
 * one of them and pass both through a helper, which also checks that a reported difference comes
 * with a delta. The last cases run diff_lists on plain numbers.
 */
#include "configuration/items/cfgdiff.h"

#include <gtest/gtest.h>

#include <utility>

#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

template <class Delta>
Owned<Delta> diff(int type, const Item& before, const Item& after,
                  decltype(&ConfDiffObject) how = ConfDiffObject) {
    void* delta = nullptr;
    const int differs = how(type, before.get(), after.get(), &delta);
    EXPECT_EQ(differs, delta != nullptr);
    return Owned<Delta>(delta);
}

TEST(Diff, AnAbsentObjectIsADifferenceWithoutADelta) {
    const Owned<CfgSkill> skill(ConfAllocObject(CFGSkill, 0));
    int untouched = 0;
    // Starts at a local's address, so that a delta left alone can be told from one set to null.
    void* delta = &untouched;
    EXPECT_EQ(ConfDiffObject(CFGSkill, skill.get(), nullptr, &delta), 1);
    EXPECT_EQ(ConfDiffObject(45, skill.get(), skill.get(), &delta), 0);
    EXPECT_EQ(delta, &untouched);
    EXPECT_EQ(ConfDiffObject(CFGSkill, skill.get(), skill.get(), &delta), 0);
    EXPECT_EQ(delta, nullptr);
}

TEST(Diff, CarriesOnlyWhatChanged) {
    const Owned<CfgHost> before(ConfAllocObject(CFGHost, 0)), after(ConfAllocObject(CFGHost, 0));
    before->DBID = 5;
    before->state = CFGEnabled;  // becomes 0, and travels as what it was
    after->IPaddress = StringCreate("10.0.0.1");
    const auto delta = diff<CfgDeltaHost>(CFGHost, before, after);
    // The keys come from `before`. The DBID of `after` is still 0, and that is not reported as a
    // change.
    EXPECT_EQ(delta->deltaHost->DBID, 5u);
    EXPECT_EQ(delta->deltaHost->state, CFGEnabled);
    EXPECT_STREQ(delta->deltaHost->IPaddress, "10.0.0.1");
    EXPECT_EQ(delta->deltaHost->name, nullptr);
    EXPECT_EQ(delta->deltaHost->OSinfo, nullptr);
    EXPECT_EQ(delta->deltaHost->resources, nullptr);
    EXPECT_EQ(delta->deletedUserProperties, nullptr);
}

TEST(Diff, AStructureThatDisappearsLeavesNoTrace) {
    const Owned<CfgHost> with(ConfAllocObject(CFGHost, 0)), without(ConfAllocObject(CFGHost, 0));
    free_item(type_of<CfgOS>, std::exchange(without->OSinfo, nullptr));
    // The helper has checked that there is a delta, so the loss is noticed although the field is
    // null.
    EXPECT_EQ(diff<CfgDeltaHost>(CFGHost, with, without)->deltaHost->OSinfo, nullptr);
    EXPECT_NE(diff<CfgDeltaHost>(CFGHost, without, with)->deltaHost->OSinfo, nullptr);
    // Inside deltas it merely had nothing to say.
    EXPECT_EQ(diff<CfgDeltaHost>(CFGHost, with, without, ConfDiffTestObject), nullptr);
    with->OSinfo->OSversion = StringCreate("12");
    const auto delta = diff<CfgDeltaHost>(CFGHost, with, without, ConfDiffTestObject);
    // The absent structure is compared as an empty one, so the lost "12" appears as "", not as
    // null.
    EXPECT_STREQ(delta->deltaHost->OSinfo->OSversion, "");
}

TEST(Diff, PasswordsDifferOnlyBetweenObjects) {
    const Owned<CfgTenant> before(ConfAllocObject(CFGTenant, 0)), after(ConfAllocObject(CFGTenant, 0));
    after->password = StringCreate("secret");
    EXPECT_NE(diff<CfgDeltaTenant>(CFGTenant, before, after), nullptr);
    EXPECT_EQ(diff<CfgDeltaTenant>(CFGTenant, before, after, ConfDiffTestObject), nullptr);
}

TEST(Diff, AGroupsDeltaNamesTheGroupAndHasNoPlaceForItsType) {
    const Owned<CfgDNGroup> before(ConfAllocObject(CFGDNGroup, 0)), after(ConfAllocObject(CFGDNGroup, 0));
    before->groupInfo->DBID = 5;
    after->type = CfgDNGroupType(2);
    // The delta has no embedded record to hold the type, so the change goes unreported, and the
    // delta that already named group 5 is released.
    EXPECT_EQ(diff<CfgDeltaDNGroup>(CFGDNGroup, before, after), nullptr);
    ListDelete(after->DNs);
    // The list before was empty, so this one is copied whole into the added elements and nothing
    // can count as changed.
    after->DNs = list_of<CfgDNInfo>({{1, 2}});
    const auto delta = diff<CfgDeltaDNGroup>(CFGDNGroup, before, after);
    EXPECT_EQ(delta->deltaGroupInfo->deltaGroup->DBID, 5u);
    EXPECT_EQ(delta->addedDNs->nObjectsCount, 1u);
    EXPECT_EQ(delta->changedDNs, nullptr);
}

std::string diff_identifiers(std::initializer_list<unsigned long> before,
                             std::initializer_list<unsigned long> after) {
    const Type type = type_of<unsigned long>;
    LIST *old_list = list_of(before), *new_list = list_of(after), *added = nullptr, *deleted = nullptr;
    // Passes no list for changed elements, and the other two start as null, as the result depends
    // on them.
    const bool differs = diff_lists(type, old_list, new_list, added, nullptr, deleted);
    EXPECT_EQ(differs, added || deleted);
    const std::string text = describe_list(type, added) + describe_list(type, deleted);
    for (LIST* list : {old_list, new_list, added, deleted}) free_list(type, list);
    return text;
}

TEST(Diff, RepeatedElementsPairOffOneByOne) {
    // Sorted, these are 1, 2, 3 and 3, 4: the 3 pairs off, 4 is added, 1 and 2 are deleted.
    EXPECT_EQ(diff_identifiers({3, 1, 2}, {4, 3}), "[4,][1,2,]");
    EXPECT_EQ(diff_identifiers({7, 7}, {7}), "[][7,]");
    // With nothing before, the list is copied unsorted as 2, 1; it is describe_list that shows it
    // in order.
    EXPECT_EQ(diff_identifiers({}, {2, 1}), "[1,2,][]");
    EXPECT_EQ(diff_identifiers({}, {}), "[][]");
}

}  // namespace
