// The extended key-value list: keys are texts or integers, there are more value types, a pair may carry a
// user type from 1 to 255, and a list received in packed form stays packed until something needs its pairs.
// Hence even a lookup changes the list: one thread at a time.
//
// A list owns its pairs, a pair its key and value. A pair that is already in a list is copied when it is
// added to one; a free-standing pair is handed over.
#pragma once

#include <cstdio>
#include <cwchar>
#include <memory>
#include <string>

#include "foundation/messages/message.h"  // ulong64_t

struct xkv_list_tag;
struct xkv_pair_tag;
using XKVList = xkv_list_tag;
using XKVPair = xkv_pair_tag;

enum XKVType : int {
    XKVTypeIncorrect = -1,
    XKVTypeString = 0,
    XKVTypeInt = 1,
    XKVTypeBinary = 2,
    XKVTypeList = 3,
    XKVTypeEmpty = 4,
    XKVTypeUnicode = 5,
    XKVTypeLong = 6,
    XKVTypeFloat = 7,
    XKVTypeEnum = 8,
};

enum XKVKeyType : int { XKVKeyString = 0, XKVKeyInt = 1 };

enum XKVResult : int {
    XKVResultError = -1,
    XKVResultNotFound = 0,
    XKVResultWarning = 0,
    XKVResultSuccessful = 1,
    XKVResultOk = 1,
};

enum XKVFormat : int {
    XKVFormatDefault = 0,  // unpacked
    XKVFormatUnpacked = 0x100000,
    XKVFormatPacked = 0x200000,  // the own layout
    XKVFormatKVList = 0x210000,  // the layout of TKVList
    XKVFormatPackedAlt = 0x220000,
    XKVFormatXKVList = 0x240000,    // the own layout
    XKVFormatUnpackNow = 0x400000,  // for XKVListFromBuffer, with a packed form
};

enum XKVUpdateMode : int {
    XKVUpdateMerge = 0,         // replace what matches, append the rest
    XKVUpdateExisting = 0x100,  // replace what matches
    XKVUpdateAppend = 0x200,
    XKVUpdateDelete = 0x300,
    XKVUpdateByElement = 0x20,      // match by element name
    XKVUpdateRecursive = 0x800000,  // where both sides hold a list, treat that
};

XKVList* XKVListCreate();
XKVList* XKVListCreateEx(int fmt, int initial_size);  // the size is only a hint
int XKVListFree(XKVList* list);
struct XKVListDeleter {
    void operator()(XKVList* list) const { XKVListFree(list); }
};
using XKVListOwner = std::unique_ptr<XKVList, XKVListDeleter>;
int XKVListDeleteAll(XKVList* list);
XKVList* XKVListDup(const XKVList* list);  // in the same form
XKVList* XKVListDupEx(const XKVList* list, int fmt);

// Free-standing pairs.
XKVPair* XKVPairString(const char* key, const char* value);
XKVPair* XKVPairInt(const char* key, int value);
XKVPair* XKVPairBinary(const char* key, const void* data, int length);
XKVPair* XKVPairList(const char* key, const XKVList* value);
XKVPair* XKVPairListPtr(const char* key, XKVList* value);  // takes the list over
XKVPair* XKVPairEmpty(const char* key);
XKVPair* XKVPairUnicode(const char* key, const wchar_t* value);
XKVPair* XKVPairLong(const char* key, ulong64_t value);
XKVPair* XKVPairFloat(const char* key, double value);

XKVPair* XKVuPairString(const char* key, int utype, const char* value);
XKVPair* XKVuPairInt(const char* key, int utype, int value);
XKVPair* XKVuPairBinary(const char* key, int utype, const void* data, int length);
XKVPair* XKVuPairList(const char* key, int utype, const XKVList* value);
XKVPair* XKVuPairEmpty(const char* key, int utype);
XKVPair* XKVuPairUnicode(const char* key, int utype, const wchar_t* value);
XKVPair* XKVuPairLong(const char* key, int utype, ulong64_t value);
XKVPair* XKVuPairFloat(const char* key, int utype, double value);

XKVPair* XKiVPairString(int id, const char* value);
XKVPair* XKiVPairInt(int id, int value);
XKVPair* XKiVPairBinary(int id, const void* data, int length);
XKVPair* XKiVPairList(int id, const XKVList* value);
XKVPair* XKiVPairListPtr(int id, XKVList* value);
XKVPair* XKiVPairEmpty(int id);
XKVPair* XKiVPairUnicode(int id, const wchar_t* value);
XKVPair* XKiVPairLong(int id, ulong64_t value);
XKVPair* XKiVPairFloat(int id, double value);

int XKVPairFree(XKVPair* pair);  // 0 for a pair that is in a list
XKVPair* XKVPairDup(const XKVPair* pair);

int XKVListType(const XKVPair* pair);
int XKVListKType(const XKVPair* pair);
int XKVListUType(const XKVPair* pair);
const char* XKVListKey(const XKVPair* pair);
int XKiVListKey(const XKVPair* pair);
const char* XKVListStringValue(const XKVPair* pair);
const wchar_t* XKVListUnicodeValue(const XKVPair* pair);
XKVList* XKVListListValue(const XKVPair* pair);
const void* XKVListBinaryValue(const XKVPair* pair);
int XKVListBinaryLength(const XKVPair* pair);
int XKVListIntValue(const XKVPair* pair);
ulong64_t XKVListLongValue(const XKVPair* pair);
double XKVListFloatValue(const XKVPair* pair);

// 1, or -1 for no list or one whose packed form can't be read.
int XKVListAddPair(XKVList* list, XKVPair* pair);
int XKVListAddPairBefore(XKVList* list, XKVPair* pair, XKVPair* where);
int XKVListAddPairAfter(XKVList* list, XKVPair* pair, XKVPair* where);
int XKVListAddString(XKVList* list, const char* key, const char* value);
int XKVListAddInt(XKVList* list, const char* key, int value);
int XKVListAddBinary(XKVList* list, const char* key, const void* data, int length);
int XKVListAddList(XKVList* list, const char* key, const XKVList* value);
int XKVListAddListPtr(XKVList* list, const char* key,
                      XKVList* value);  // takes the list over, unless it fails
int XKVListAddEmpty(XKVList* list, const char* key);
int XKVListAddUnicode(XKVList* list, const char* key, const wchar_t* value);
int XKVListAddLong(XKVList* list, const char* key, ulong64_t value);
int XKVListAddFloat(XKVList* list, const char* key, double value);

// The first match. `result`: 1 found, 0 not, -1 unreadable or of a type that doesn't convert. A text converts
// to int only: as a long or float it is 0, and found.
XKVPair* XKVListGetPair(XKVList* list, const char* key, int* result = nullptr);
XKVPair* XKiVListGetPair(XKVList* list, int id, int* result = nullptr);
XKVPair* XKVListGetElem(XKVList* list, const char* tag,
                        int* result = nullptr);  // "name" finds "name id=5", too
const char* XKVListGetStringValue(XKVList* list, const char* key, int* result = nullptr);
const char* XKiVListGetStringValue(XKVList* list, int id, int* result = nullptr);
const wchar_t* XKVListGetUnicodeValue(XKVList* list, const char* key, int* result = nullptr);
int XKVListGetIntValue(XKVList* list, const char* key, int* result = nullptr);  // -1 when absent
int XKiVListGetIntValue(XKVList* list, int id, int* result = nullptr);
ulong64_t XKVListGetLongValue(XKVList* list, const char* key, int* result = nullptr);
ulong64_t XKiVListGetLongValue(XKVList* list, int id, int* result = nullptr);
double XKVListGetFloatValue(XKVList* list, const char* key, int* result = nullptr);
double XKiVListGetFloatValue(XKVList* list, int id, int* result = nullptr);
const void* XKVListGetBinaryValue(XKVList* list, const char* key, int* result, int* length);
const void* XKiVListGetBinaryValue(XKVList* list, int id, int* result, int* length);
XKVList* XKVListGetListValue(XKVList* list, const char* key, int* result = nullptr);
XKVList* XKiVListGetListValue(XKVList* list, int id, int* result = nullptr);

// The cursor is the pair returned last. The three searches don't unpack: -1 on a list still packed.
int XKVListInitScanLoop(XKVList* list);
XKVPair* XKVListNextPair(XKVList* list);
XKVPair* XKVListGetNextPair(XKVList* list, const char* key, int* result = nullptr);
XKVPair* XKiVListGetNextPair(XKVList* list, int id, int* result = nullptr);
XKVPair* XKVListGetNextElem(XKVList* list, const char* tag, int* result = nullptr);
int XKVListGetNumOfPairs(XKVList* list);
int XKVListIsEmpty(const XKVList* list);

int XKVListRemovePair(XKVList* list, XKVPair* pair);
int XKVListDeletePair(XKVList* list, const char* key);
int XKVListReplacePair(XKVList* list, XKVPair* old_pair, XKVPair* new_pair);
int XKVListReplaceInt(XKVList* list, const char* key, int value);
int XKVListReplaceString(XKVList* list, const char* key, const char* value);
int XKVListUpdate(XKVList* list, XKVList* delta, int mode);
XKVList* XKVListFindSublist();  // always nothing

// Packed forms. The bytes that XKVListGetPacked returns belong to the list, which is packed from then on.
const void* XKVListGetPacked(XKVList* list, int fmt, int* length);
int XKVListPackToBuffer(XKVList* list, int fmt, void* buffer, int buffer_length);  // bytes written, or -1
int XKVListPackedSize(XKVList* list, int fmt);  // room that packing needs at most, or -1
XKVList* XKVListFromBuffer(const void* buffer, int length, int fmt);

// The one-line text form, exact, and the reader that takes what it can, negative numbers as texts.
char* XKVListToString(XKVList* list);  // the caller frees it
XKVList* XKVListFromString(const char* text);

// For people, with the installed print filter applied: the text form for traces, and dumps over several
// lines.
std::string printable_text(XKVList* list);
int XKVListPrint(FILE* stream, XKVList* list, const char* header);
int XKVListPrintXML(FILE* stream, XKVList* list, const char* tag);
