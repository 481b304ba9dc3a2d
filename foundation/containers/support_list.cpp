#include "foundation/containers/support_list.h"

#include <climits>
#include <cstdlib>

#include "foundation/memory/allocator.h"

namespace {

PNODE allocate_node() {
    return static_cast<PNODE>(SpecialAlloc(sizeof(NODE)));
}
void free_node(PNODE node) {
    SpecialFree(node);
}

LIST_MEMORY_ALLOCATE node_allocate = allocate_node;
LIST_MEMORY_DEALLOCATE node_deallocate = free_node;

PNODE insert(PLIST list, PNODE previous, PNODE next, PVOID object) {
    const PNODE node = node_allocate();
    *node = {next, previous, object};
    (previous ? previous->pNodeNext : list->pNodeHead) = node;
    (next ? next->pNodePrev : list->pNodeTail) = node;
    list->nObjectsCount++;
    return node;
}

template <class Fits>
PNODE find(PLIST list, Fits fits) {
    PNODE node = list ? list->pNodeHead : nullptr;
    while (node && !fits(node->pObject)) node = node->pNodeNext;
    return node;
}

}  // namespace

void* SpecialAlloc(size_t szTotalBytes) {
    return tmalloc(szTotalBytes <= INT_MAX ? static_cast<int>(szTotalBytes) : -1);  // -1: refused as too much
}
void SpecialFree(PVOID pvoid) {
    free(pvoid);
}

PLIST ListCreate() {
    const auto list = static_cast<PLIST>(SpecialAlloc(sizeof(LIST)));
    InitList(list);
    return list;
}
void InitList(PLIST pList) {
    *pList = {};
}
void ListDelete(PLIST pList) {
    ListRemoveAllNodes(pList);
    SpecialFree(pList);
}

PNODE ListAddHead(PLIST pList, PVOID pObj) {
    return insert(pList, nullptr, pList->pNodeHead, pObj);
}
PNODE ListAddTail(PLIST pList, PVOID pObj) {
    return insert(pList, pList->pNodeTail, nullptr, pObj);
}

void ListRemoveNode(PLIST pList, PNODE pNode) {
    (pNode->pNodePrev ? pNode->pNodePrev->pNodeNext : pList->pNodeHead) = pNode->pNodeNext;
    (pNode->pNodeNext ? pNode->pNodeNext->pNodePrev : pList->pNodeTail) = pNode->pNodePrev;
    pList->nObjectsCount--;
    node_deallocate(pNode);
}
void ListRemoveAllNodes(PLIST pList) {
    while (pList && pList->pNodeHead) ListRemoveNode(pList, pList->pNodeHead);
}

PNODE ListFindByPtr(PLIST pList, PVOID pObj) {
    return find(pList, [=](PVOID object) { return object == pObj; });
}
PNODE ListFindByData(PLIST pList, PVOID pObjPattern, ObjectCompareProc pfnObjectCompare) {
    return find(pList, [=](PVOID object) { return pfnObjectCompare(pObjPattern, object) == 0; });
}

void __install_list_block_allocator(LIST_MEMORY_ALLOCATE lpfnAllocate,
                                    LIST_MEMORY_DEALLOCATE lpfnDeallocate) {
    if (!lpfnAllocate || !lpfnDeallocate || lpfnAllocate == node_allocate ||
        lpfnDeallocate == node_deallocate)
        return;
    node_allocate = lpfnAllocate;
    node_deallocate = lpfnDeallocate;
}
