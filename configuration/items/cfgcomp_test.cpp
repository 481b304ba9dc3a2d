/*
 * Checks the order of keys, the sorting of lists and what counts as equal. Most cases build small
 * records by hand and look at the sign of the result; the large list is sorted and then read node
 * by node. The last cases cover absent parts and the entries by which a delta names what it
 * deletes.
 */
#include "configuration/items/cfgcomp.h"

#include <gtest/gtest.h>

#include <utility>

#include "configuration/items/cfgcopy.h"
#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

template <class T>
std::string sorted(std::initializer_list<T> elements) {
    LIST* list = list_of(elements);
    // No sort is called here, so the order the tests expect comes from describe_list.
    std::string text = describe_list(type_of<T>, list);
    free_list(type_of<T>, list);
    return text;
}

TEST(Order, IdentifiersAreUnsignedAndCountsSigned) {
    // Read as signed, ~0ul would be -1 and come before 1.
    EXPECT_EQ(sorted<unsigned long>({~0ul, 1}), "[1," + std::to_string(~0ul) + ",]");
    EXPECT_EQ(sorted<int>({3, -1, 2}), "[-1,2,3,]");
}

TEST(Order, TheKeyIsNotAlwaysTheFirstField) {
    CfgSolutionComponent a{1, CFGTrue, 20}, b{2, CFGTrue, 10};
    const Type type = type_of<CfgSolutionComponent>;
    // The key is the third field: 20 against 10 is positive, although the first fields, 1 and 2,
    // would say the opposite.
    EXPECT_GT(compare_items(type, &a, &b, Compare::keys), 0);
    b.appDBID = 20;
    EXPECT_EQ(compare_items(type, &a, &b, Compare::keys), 0);
    // With equal keys the first field decides in the content pass, and 1 is below 2.
    EXPECT_LT(compare_items(type, &a, &b, Compare::content), 0);
}

// A folder can have this many members; a quadratic sort of them would take minutes.
TEST(Order, FiftyThousandMembersAreSortedAtOnce) {
    LIST* list = ListCreate();
    for (unsigned long i = 0; i < 50'000; ++i) {
        // 7919 and 50,000 have no common factor, so each DBID from 0 to 49,999 comes up exactly
        // once, out of order: 0, 7919, 15838 and so on.
        const CfgID id{1, i * 7919 % 50'000, CFGPerson};
        ListAddTail(list, copy_item(type_of<CfgID>, &id, CM_COPYALL));
    }
    ListAddHead(list, nullptr);  // stays where it is
    sort_list(type_of<CfgID>, list);
    EXPECT_EQ(list->pNodeHead->pObject, nullptr);
    unsigned long expected = 0;
    for (PNODE node = list->pNodeHead->pNodeNext; node; node = node->pNodeNext) {
        ASSERT_EQ(static_cast<CfgID*>(node->pObject)->DBID, expected++);
    }
    free_list(type_of<CfgID>, list);
}

TEST(Comparison, AbsentTextsAndListsAreEmptyButStructuresDiffer) {
    const Owned<CfgApplication> a(ConfAllocObjectEx(CFGApplication)), b(ConfAllocObjectEx(CFGApplication));
    // Each part is freed and its field set to null in one step, so that the release of b does not
    // free it again.
    StringDelete(std::exchange(b->name, nullptr));
    ListDelete(std::exchange(b->portInfos, nullptr));
    TKVListFree(std::exchange(b->options, nullptr));
    EXPECT_EQ(ConfCompareObject(CFGApplication, a.get(), b.get()), 0);
    b->DBID = 1;
    EXPECT_EQ(ConfCompareObject(CFGApplication, a.get(), b.get()), 1);
    free_item(type_of<ZuvIzaver>, std::exchange(b->serverInfo, nullptr));
    // Even the same object differs from itself once a nested record is absent: compare_items gives
    // -1 for two nulls, which is reported as 1.
    EXPECT_EQ(ConfCompareObject(CFGApplication, b.get(), b.get()), 1);
    EXPECT_EQ(ConfCompareObject(CFGApplication, a.get(), nullptr), -1);
    EXPECT_EQ(ConfCompareObject(45, a.get(), b.get()), -1);
}

TEST(Comparison, ADeletedEntryCanBeABareKey) {
    char name[] = "name", code[] = "code";
    const CfgSubcode subcode{name, code};
    const CfgCampaignGroupInfo group{.groupDBID = 5, .groupType = CFGAgentGroup};
    const CfgObjectResource resource{.objectDBID = 6, .objectType = CFGHost};
    const unsigned long five = 5;
    // The two entries differ in type alone, and the 99 must play no part in the match.
    const CfgID host{99, 6, CFGHost}, person{99, 6, CFGPerson};
    EXPECT_EQ(compare_items(type_of<CfgSubcode>, &subcode, "name", Compare::deleted), 0);
    EXPECT_EQ(compare_items(type_of<CfgCampaignGroupInfo>, &group, &five, Compare::deleted), 0);
    EXPECT_EQ(compare_items(type_of<CfgObjectResource>, &resource, &host, Compare::deleted), 0);
    EXPECT_NE(compare_items(type_of<CfgObjectResource>, &resource, &person, Compare::deleted), 0);
}

}  // namespace
