/*
 * Checks that copies keep the difference between absent and empty, and that CM_ALLOCKEY yields the
 * entry by which a delta names a deleted element.
 */
#include "configuration/items/cfgcopy.h"

#include <gtest/gtest.h>

#include <utility>

#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

TEST(Copies, AbsentAndEmptyStayWhatTheyAre) {
    const Owned<CfgPlace> place(ConfAllocObject(CFGPlace, 0));
    place->name = StringCreate("");
    TKVListFree(std::exchange(place->userProperties, nullptr));
    const Owned<CfgPlace> copy(ConfCopyObject(CFGPlace, place.get(), 0));
    // An empty text must not turn into null, although a comparison would treat the two as equal.
    EXPECT_STREQ(copy->name, "");
    EXPECT_EQ(copy->userProperties, nullptr);
    ASSERT_NE(copy->DNDBIDs, nullptr);
    EXPECT_EQ(copy->DNDBIDs->nObjectsCount, 0u);
    EXPECT_EQ(ConfCopyObject(CFGPlace, nullptr, 0), nullptr);
    // These numbers name no structure, so the place is just a pointer that is not null and is not
    // read as one.
    EXPECT_EQ(ConfCopyStruct(1016, place.get()), nullptr);
    EXPECT_EQ(ConfCopyDeltaStruct(4, place.get()), nullptr);
}

TEST(Copies, ADeletedElementIsNamedByItsKey) {
    char id[] = "main";
    LIST* ports = list_of<CfgPortInfo>({{.id = id}, {.id = nullptr}});
    LIST* ids = copy_list(type_of<CfgPortInfo>, ports, CM_ALLOCKEY);
    // The port without an id yields "", which is listed first.
    EXPECT_EQ(describe_list(type_of<char>, ids), "[,main,]");
    free_list(type_of<char>, ids);
    free_list(type_of<CfgPortInfo>, ports);

    const CfgObjectResource resource{
        .resourceType = CfgResourceType(3), .objectDBID = 6, .objectType = CFGHost};
    const Owned<CfgID> named(copy_item(type_of<CfgObjectResource>, &resource, CM_ALLOCKEY));
    EXPECT_EQ(named.text(), "CSID: 3\nDBID: 6\ntype: 10\n");

    const CfgCampaignGroupInfo group{.groupDBID = 5, .groupType = CFGAgentGroup};
    void* key = copy_item(type_of<CfgCampaignGroupInfo>, &group, CM_ALLOCKEY);
    EXPECT_EQ(load<unsigned long>(key), 5u);
    // The key is a number allocated by itself, so it is released by the key's type, not the
    // record's.
    free_item(type_of<unsigned long>, key);
}

}  // namespace
