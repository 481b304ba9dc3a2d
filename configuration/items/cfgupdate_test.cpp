/*
 * Checks the update rules from the smallest piece upwards: single numbers, texts, lists, then
 * whole objects through ConfUpdateObject. The list cases go through a helper that applies three
 * delta lists and writes the outcome as text. The folder and person cases take their delta from
 * ConfDiffObject, so they check that diff and update agree on what a delta means.
 */
#include "configuration/items/cfgupdate.h"

#include <gtest/gtest.h>

#include <utility>

#include "configuration/items/cfgdiff.h"
#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

TEST(Update, ANumberEqualToThePresentOneMeansZero) {
    int number = 5;
    for (const auto& [change, expected] : {std::pair{0, 5}, {5, 0}, {7, 7}}) {
        // The update overwrites the number, so each round has to start from 5 again.
        number = 5;
        update_number(type_of<int>, &number, &change);
        EXPECT_EQ(number, expected);
    }
}

TEST(Update, ATextIsReplacedUnlessItIsEqual) {
    char* text = nullptr;
    update_text(text, "a");
    const char* first = text;
    update_text(text, "a");
    update_text(text, nullptr);
    // Comparing the pointers, not the contents, shows that neither an equal text nor a null one
    // replaced the memory.
    EXPECT_EQ(text, first);
    // An empty text is a value and replaces "a"; only null stands for no change.
    update_text(text, "");
    EXPECT_STREQ(text, "");
    StringDelete(text);
}

// Gives the list as "id:level " for each element, or "none" when update_list has made it null,
// which sets that apart from an empty list. The deletions are bare ids, not skill levels.
std::string updated(std::initializer_list<CfgSkillLevel> present, std::initializer_list<CfgSkillLevel> added,
                    std::initializer_list<CfgSkillLevel> changed,
                    std::initializer_list<unsigned long> deleted) {
    const Type type = type_of<CfgSkillLevel>;
    LIST *list = list_of(present), *to_add = list_of(added), *to_change = list_of(changed),
         *to_delete = list_of(deleted);
    update_list(type, list, to_add, to_change, to_delete);
    std::string text = list ? "" : "none";
    for (PNODE node = list ? list->pNodeHead : nullptr; node; node = node->pNodeNext) {
        const auto& skill = *static_cast<CfgSkillLevel*>(node->pObject);
        text += std::to_string(skill.skillDBID) + ':' + std::to_string(skill.level) + ' ';
    }
    free_list(type, list);
    // The list holds copies of what it gained, so the delta lists are still whole and are freed on
    // their own.
    free_list(type, to_add);
    free_list(type, to_change);
    free_list(type_of<unsigned long>, to_delete);
    return text;
}

TEST(Update, AListLosesThenGainsThenChangesElements) {
    // An empty initializer makes an empty list, not a null one. Id 7 matches nothing and is passed
    // over.
    EXPECT_EQ(updated({{1, 1}, {2, 2}}, {}, {}, {1, 7}), "2:2 ");
    EXPECT_EQ(updated({{1, 1}, {2, 2}}, {{1, 9}}, {}, {}), "1:1 2:2 ");   // it has that one already
    EXPECT_EQ(updated({{1, 1}, {2, 2}}, {{1, 9}}, {}, {1}), "2:2 1:9 ");  // here it doesn't any more
    // Of the two entries with key 2 only the first goes in, as 2:2, and the change then sets it to
    // 5.
    EXPECT_EQ(updated({{1, 1}}, {{2, 2}, {2, 3}}, {{2, 5}}, {}), "1:1 2:5 ");
    // The change to level 1 equals the present level of the first element, so that becomes 0. The
    // second element with key 1 isn't reached, and key 3 isn't there to change.
    EXPECT_EQ(updated({{1, 1}, {1, 2}}, {}, {{1, 1}, {3, 3}}, {}), "1:0 1:2 ");
    EXPECT_EQ(updated({{1, 1}, {1, 2}}, {}, {}, {1}), "1:2 ");
    EXPECT_EQ(updated({{1, 1}}, {}, {}, {1}), "none");
    EXPECT_EQ(updated({}, {}, {}, {}), "none");
}

TEST(Update, AnEmptyListStaysWhenNoDeltaListConcernsIt) {
    LIST* list = ListCreate();
    LIST* const before = list;
    update_list(type_of<unsigned long>, list, nullptr, nullptr, nullptr);
    EXPECT_EQ(list, before);
    ListDelete(list);
}

TEST(Update, AFolderGetsItsNewOwnerAndParent) {
    const Owned<CfgFolder> before(ConfAllocObject(CFGFolder, 0)), after(ConfAllocObject(CFGFolder, 0));
    before->ownerID = {1, 2, CFGTenant};
    after->ownerID = {1, 3, CFGTenant};
    after->parentID = {1, 4, CFGFolder};
    void* delta = nullptr;
    ASSERT_EQ(ConfDiffObject(CFGFolder, before.get(), after.get(), &delta), 1);
    const Owned<CfgDeltaFolder> owned(delta);
    // Both owners have CSID 1, so the delta notes 0 for it, and the update must leave the 1 in
    // place.
    EXPECT_EQ(owned->deltaFolder->ownerID.CSID, 0u);
    ConfUpdateObject(CFGFolder, before.get(), delta);
    EXPECT_EQ(before.text(), after.text());
}

TEST(Update, APersonCanBecomeAnAgent) {
    const Owned<CfgPerson> person(ConfAllocObject(CFGPerson, 0)), agent(ConfAllocObject(CFGPerson, 0));
    // The exchange leaves null in the person, so the structure freed here isn't reached again
    // through its owner.
    free_item(type_of<CfgAgentInfo>, std::exchange(person->agentInfo, nullptr));
    agent->agentInfo->placeDBID = 5;
    ListDelete(agent->agentInfo->skillLevels);
    agent->agentInfo->skillLevels = list_of<CfgSkillLevel>({{1, 2}});
    void* delta = nullptr;
    ASSERT_EQ(ConfDiffObject(CFGPerson, person.get(), agent.get(), &delta), 1);
    const Owned<CfgDeltaPerson> owned(delta);
    // There is no agent part to compare with, so no nested delta is made. The whole part comes in
    // the embedded person, and update_structure allocates it before filling it.
    EXPECT_EQ(owned->deltaAgentInfo, nullptr);
    ConfUpdateObject(CFGPerson, person.get(), delta);
    EXPECT_EQ(person.text(), agent.text());
}

TEST(Update, NeedsTheObjectInsideTheDeltaExceptForGroups) {
    const Owned<CfgPlace> place(ConfAllocObject(CFGPlace, 0));
    const Owned<CfgDeltaPlace> place_delta(new_record(*type_of<CfgDeltaPlace>.record));
    ListAddTail(place->DNDBIDs, alloc_item(type_of<unsigned long>, nullptr, {true, false}));
    place_delta->deletedDNDBIDs = list_of<unsigned long>({0});
    ConfUpdateObject(CFGPlace, place.get(), place_delta.get());
    // The delta asks for a deletion, yet the entry stays: without an embedded place
    // ConfUpdateObject does nothing.
    EXPECT_EQ(place->DNDBIDs->nObjectsCount, 1u);

    const Owned<CfgAgentGroup> group(new_record(*type_of<CfgAgentGroup>.record));
    const Owned<CfgDeltaAgentGroup> group_delta(ConfAllocObject(CFGAgentGroup, 1));
    group_delta->addedAgentDBIDs = list_of<unsigned long>({7});
    ConfUpdateObject(CFGAgentGroup, group.get(), group_delta.get());
    EXPECT_EQ(describe_list(type_of<unsigned long>, group->agentDBIDs), "[7,]");
    // The group's list grows through the delta's own added list, but without values from an
    // embedded object no missing structure is made.
    EXPECT_EQ(group->groupInfo, nullptr);
}

}  // namespace
