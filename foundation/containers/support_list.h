// The doubly linked list of object pointers behind the list-valued properties of configuration objects, and
// the allocation of those objects. A list never owns what its nodes point to, and its owner guards it.
#pragma once

#include <cstddef>

using PVOID = void*;

void* SpecialAlloc(size_t szTotalBytes);  // never nothing: see tmalloc
void SpecialFree(PVOID pvoid);

struct _NODE {
    _NODE* pNodeNext;
    _NODE* pNodePrev;
    PVOID pObject;
};
using NODE = _NODE;
using PNODE = _NODE*;

struct _LIST {
    PNODE pNodeHead;
    PNODE pNodeTail;
    unsigned nObjectsCount;
};
using LIST = _LIST;
using PLIST = _LIST*;

using ObjectCompareProc = int (*)(PVOID pattern, PVOID object);  // 0 for a match

PLIST ListCreate();
void InitList(PLIST pList);  // makes a list of the caller's empty, freeing nothing
void ListDelete(PLIST pList);
PNODE ListAddHead(PLIST pList, PVOID pObj);
PNODE ListAddTail(PLIST pList, PVOID pObj);
void ListRemoveNode(PLIST pList, PNODE pNode);  // a node of this very list
void ListRemoveAllNodes(PLIST pList);

// The first node from the head that fits; nothing for no list.
PNODE ListFindByPtr(PLIST pList, PVOID pObj);
PNODE ListFindByData(PLIST pList, PVOID pObjPattern, ObjectCompareProc pfnObjectCompare);

// Replaces where all lists of the process get their nodes from; to be called before any list is filled.
// Ignored unless both functions are given and new.
using LIST_MEMORY_ALLOCATE = PNODE (*)();
using LIST_MEMORY_DEALLOCATE = void (*)(PNODE);
void __install_list_block_allocator(LIST_MEMORY_ALLOCATE lpfnAllocate, LIST_MEMORY_DEALLOCATE lpfnDeallocate);
