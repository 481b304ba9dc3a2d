/*
 * Checks what a new item holds in each mode: a bare one has nested records and empty lists but
 * null texts and zero numbers, an initialised one has its texts and defaults too, and a delta has
 * no lists. Numbers that name no type must give null and leave the caller's memory alone.
 */
#include "configuration/items/cfgalloc.h"

#include <gtest/gtest.h>

#include "configuration/items/testing.h"

namespace {

TEST(Allocation, ANewObjectHasItsListsAndStructures) {
    const Owned<CfgApplication> bare(ConfAllocObject(CFGApplication, 0));
    EXPECT_EQ(bare->name, nullptr);
    EXPECT_EQ(bare->state, CFGNoObjectState);
    EXPECT_EQ(bare->portInfos->nObjectsCount, 0u);
    EXPECT_EQ(bare->options->list, nullptr);
    EXPECT_EQ(bare->serverInfo->timeout, 0);

    const Owned<CfgApplication> ready(ConfAllocObjectEx(CFGApplication));
    EXPECT_STREQ(ready->name, "");
    EXPECT_EQ(ready->state, CFGEnabled);
    EXPECT_EQ(ready->startupTimeout, 90);
    EXPECT_EQ(ready->isPrimary, CFGTrue);
    EXPECT_EQ(ready->serverInfo->timeout, 10);
}

TEST(Allocation, DefaultsCanBeTextsAndMasks) {
    const Owned<CfgConnInfo> connection(ConfAllocStruct(1038, 1));
    EXPECT_STREQ(connection->id, "default");
    EXPECT_STREQ(connection->description, "");
    const Owned<CfgAppServicePermission> permission(ConfAllocStruct(1025, 1));
    EXPECT_EQ(permission->permissionMask, ~0ul);
}

TEST(Allocation, ANewDeltaHasNoLists) {
    // The -1 asks for a delta. Its nested records are there all the same, so the lists can be
    // looked up through them.
    const Owned<CfgDeltaPerson> delta(ConfAllocObject(CFGPerson, -1));
    const CfgPerson& person = *delta->deltaPerson;
    EXPECT_EQ(person.appRanks, nullptr);
    EXPECT_EQ(person.userProperties, nullptr);
    EXPECT_EQ(person.agentInfo->skillLevels, nullptr);
    EXPECT_EQ(delta->deltaAgentInfo->deletedSkillDBIDs, nullptr);
}

TEST(Allocation, OtherNumbersNameNothing) {
    for (const int type : {-1, 0, 45, 1011, 1'000'000}) {
        EXPECT_EQ(ConfAllocObject(type, 0), nullptr);
        EXPECT_EQ(ConfAllocObject(type, 1), nullptr);
        EXPECT_EQ(ConfAllocBrief(type), nullptr);
        int untouched = 0;
        // The address is that of a local variable, so a release that went ahead for an unknown
        // number would free stack memory.
        ConfFreeObject(type, &untouched, 1);
    }
    for (const int id : {0, 9, 1010, 1016, 1039, 1043, 1047}) EXPECT_EQ(ConfAllocStruct(id, 0), nullptr);
}

}  // namespace
