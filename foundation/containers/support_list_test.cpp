#include "foundation/containers/support_list.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

namespace {

std::vector<PVOID> forward(PLIST list) {
    std::vector<PVOID> objects;
    for (PNODE node = list->pNodeHead; node; node = node->pNodeNext) objects.push_back(node->pObject);
    EXPECT_EQ(list->nObjectsCount, objects.size());
    return objects;
}
std::vector<PVOID> backward(PLIST list) {
    std::vector<PVOID> objects;
    for (PNODE node = list->pNodeTail; node; node = node->pNodePrev) objects.push_back(node->pObject);
    return objects;
}

TEST(SupportList, KeepsOrderAndCountThroughEveryKindOfRemoval) {
    using testing::ElementsAre, testing::IsEmpty;
    int a = 1, b = 2, c = 3;
    PLIST list = ListCreate();
    PNODE node_b = ListAddTail(list, &b);
    PNODE node_c = ListAddTail(list, &c);
    PNODE node_a = ListAddHead(list, &a);
    EXPECT_THAT(forward(list), ElementsAre(&a, &b, &c));
    EXPECT_THAT(backward(list), ElementsAre(&c, &b, &a));

    EXPECT_EQ(ListFindByPtr(list, &b), node_b);
    auto differs = [](PVOID pattern, PVOID object) {
        return *static_cast<int*>(pattern) - *static_cast<int*>(object);
    };
    int three = 3, four = 4;
    EXPECT_EQ(ListFindByData(list, &three, differs), node_c);
    EXPECT_EQ(ListFindByData(list, &four, differs), nullptr);
    EXPECT_EQ(ListFindByPtr(nullptr, &b), nullptr);

    ListRemoveNode(list, node_b);
    EXPECT_THAT(forward(list), ElementsAre(&a, &c));
    EXPECT_THAT(backward(list), ElementsAre(&c, &a));
    ListRemoveNode(list, node_a);
    ListRemoveNode(list, node_c);
    EXPECT_THAT(forward(list), IsEmpty());
    EXPECT_THAT(backward(list), IsEmpty());
    ListAddTail(list, &a);
    ListDelete(list);
}

int nodes_out = 0;

TEST(SupportList, TakesItsNodesFromAnInstalledAllocator) {
    auto take = [] { return nodes_out++, new NODE; };
    auto give_back = [](PNODE node) { nodes_out--, delete node; };
    _LIST list;
    InitList(&list);

    __install_list_block_allocator(take, nullptr);
    __install_list_block_allocator(nullptr, give_back);
    ListAddTail(&list, nullptr);
    ListRemoveAllNodes(&list);
    EXPECT_EQ(nodes_out, 0);

    __install_list_block_allocator(take, give_back);
    ListAddTail(&list, nullptr);
    ListAddTail(&list, nullptr);
    EXPECT_EQ(nodes_out, 2);
    ListRemoveAllNodes(&list);
    EXPECT_EQ(nodes_out, 0);
    EXPECT_EQ(list.nObjectsCount, 0u);
}

}  // namespace
