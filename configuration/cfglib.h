// The configuration items, plain structures that own all they point to, and what can be done with a whole
// item. Texts and structures come from malloc(); those of an item that was read may be null, and so may its
// lists.
//
// An item is named by a number: an object or its delta by the object type, a structure by its id in the
// dictionary (1011 to 1046), a brief by its object type (3, 7, 21). A number that names nothing gives null,
// or does nothing. Only the thread that has an item to itself may pass it here: even comparing sorts its
// lists.
#pragma once

#include <ctime>

#include "configuration/cfgenum.h"

struct _LIST;
struct kv_list;
using LIST = _LIST;
using TKVList = kv_list;
using BOOL = int;

#define RECORD(family, id, type, name) \
    struct _##type;                    \
    using type = _##type;
#include "configuration/model/records.def"

using CfgACEs = CfgACE[1];

#define RECORD(family, id, type, name) struct _##type {
#define FIELD(type, name, ...) type name{};
#define LISTOF(element, name, ...) LIST* name{};
#define END() \
    }         \
    ;
#include "configuration/model/records.def"

// A new item. Its lists are there and empty, its nested structures are there, all else is 0 or null; with
// defaults, texts are "" and fields have the dictionary's defaults. A new delta has no lists.
void* ConfAllocObject(int type, BOOL is_delta);
void* ConfAllocObjectEx(int type);  // with defaults
void* ConfAllocStruct(int structType, BOOL fl_init);
void* ConfAllocBrief(int objectType);

void ConfFreeObject(int type, void* object, BOOL is_delta);
void ConfFreeObjectList(int type, LIST* list);  // frees the objects; the list still points to them
void ConfFreeStruct(int structType, void* object);
void ConfFreeDeltaStruct(int structType, void* object);  // 1011 or 1012
void ConfFreeBrief(int type, void* object);

// A copy that shares nothing with its source.
void* ConfCopyObject(int type, void* source, BOOL is_delta);
void* ConfCopyStruct(int structType, void* source);
void* ConfCopyBrief(int type, void* source);
void* ConfCopyDeltaStruct(int structType, void* source);  // 1011 or 1012

// 0 for equal objects, 1 for different ones, -1 without two objects of a known type. Objects that lack
// the same structure are different here, but not to ConfIsSameObject.
int ConfCompareObject(int type, void* object1, void* object2);

// Builds the delta that leads from the first object to the second. 1 when they differ: the delta is the
// caller's. An absent object differs too, but leaves the slot alone: set it to null first, and test both.
// No delta says that a structure is gone. An empty list in `deletedOptions` means all.
int ConfDiffObject(int object_type, void* object1, void* object2, void** delta_object);
// Whether there is no difference. It touches neither, while the others sort their lists, whose order may
// count.
bool ConfIsSameObject(int object_type, const void* object1, const void* object2);

// The same for the objects inside deltas: an absent structure counts as an empty one, passwords are passed
// over.
int ConfDiffTestObject(int object_type, void* object1, void* object2, void** delta_object);

// Applies a delta to an object in place, and returns the object. The delta is only read.
void* ConfUpdateObject(int object_type, void* object, void* delta);

// 0 when `src` brings nothing that `dst` lacks. What only `dst` holds in its lists is no difference.
int ConfCompareDelta(int object_type, void* dst, void* src);

// Adds to `dst` what `src` carries; 0.
int ConfMergeDelta(int object_type, void* dst, void* src);

// Add an entry to an access-control list, and remove one. Both give the list that takes the place of the
// given one, which is gone; or the given one when there is nothing to do. An object can have several entries:
// all of them are removed.
CfgACL* ConfAddACE(CfgACL* acl, const CfgACE* ace);
CfgACL* ConfRemoveACE(CfgACL* acl, const CfgID* id);
