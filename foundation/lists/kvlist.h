// The ordered list of typed key-value pairs that carries options, properties and message payloads. Keys may
// repeat; a lookup takes the first pair that fits. A list owns its pairs, a pair its key and value.
#pragma once

#include <cwchar>
#include <memory>

enum TKVType : int {
    KVTypeIncorrect = -1,
    KVTypeString = 0,
    KVTypeInt = 1,
    KVTypeBinary = 2,
    KVTypeList = 3,
    KVTypeUnicode = 4,
};

enum TKVResult : int {
    KVResultError = -1,  // no list or no key
    KVResultNotFound = 0,
    KVResultSuccessful = 1,
};

struct kv_list;

struct _kv_pair {
    TKVType type;
    char* key;
    // Bytes of a text or binary; 4 for an integer; twice the characters of a wide text. For a list its packed
    // size, which every computation of a packed size stores anew, hence mutable.
    mutable int length;
    union {
        char* _string_value;
        int _int_value;
        unsigned char* _binary_value;
        kv_list* _list_value;
        wchar_t* _unicode_value;
        void* _p;
    } _value;
    _kv_pair* kv_next;
    _kv_pair* kv_prev;
};
using TKVPair = _kv_pair;

struct kv_list {
    TKVPair* list;     // the first pair
    TKVPair* current;  // what TKVListNextPair returns next
    TKVPair* tail;
};
using TKVList = kv_list;

TKVList* TKVListCreate();
int TKVListFree(TKVList* list);  // 1, or -1 for none
struct KVListDeleter {
    void operator()(TKVList* list) const { TKVListFree(list); }
};
using KVListOwner = std::unique_ptr<TKVList, KVListDeleter>;

int kv_list_free(TKVList* list);  // 0, or -1 for none
int TKVListDeleteAll(TKVList* list);
int TKVListFreePair(TKVPair* pair);  // one that is in no list

// 1, or -1 without a list, a value or a non-empty key. All values are copied but the one inserted.
int TKVListAddString(TKVList* list, const char* key, const char* value);
int TKVListAddInt(TKVList* list, const char* key, int value);
int TKVListAddBinary(TKVList* list, const char* key, const void* mem, int length);
int TKVListAddList(TKVList* list, const char* key, const TKVList* value);
int TKVListInsertList(TKVList* list, const char* key, TKVList* value);  // takes the value over
int TKVListAddUnicode(TKVList* list, const char* key, const wchar_t* value);

// The older form, which also takes an empty key: 0 or -1. An integer travels in the place of `val`; `len`
// counts bytes, or the characters of a wide text.
int add_kv_pair_to_kv_list(TKVList* list, const char* key, int type, const void* val, int len);

// What is returned belongs to the list.
TKVPair* TKVListGetPair(const TKVList* list, const char* key, TKVResult* result = nullptr);
const char* TKVListGetStringValue(const TKVList* list, const char* key, TKVResult* result = nullptr);
int TKVListGetIntValue(const TKVList* list, const char* key, TKVResult* result = nullptr);
const unsigned char* TKVListGetBinaryValue(const TKVList* list, const char* key, TKVResult* result = nullptr);
TKVList* TKVListGetListValue(const TKVList* list, const char* key, TKVResult* result = nullptr);
const wchar_t* TKVListGetUnicodeValue(const TKVList* list, const char* key, TKVResult* result = nullptr);
TKVPair* TKVListGetPairIC(const TKVList* list, const char* key, int* result = nullptr);  // as tstrcasecmp

// The same, ignoring letter case but telling '_' from '-'.
int TKVListGetIntValueU(const TKVList* udata, const char* key, int* result = nullptr);
const char* TKVListGetStringValueU(const TKVList* udata, const char* key, int* result = nullptr);
TKVList* TKVListGetListValueU(const TKVList* udata, const char* key, int* result = nullptr);

TKVPair* TKVListExtract(TKVList* list, const char* key);  // the caller's from now on
int TKVListUnlinkPair(TKVList* list, TKVPair* pair);
int TKVListDeletePair(TKVList* list, const char* key);  // every pair of that key; 1 if there was one

TKVList* TKVListDup(const TKVList* list);
TKVList* dup_kv_list(const TKVList* list);
void merge_kv_list(TKVList* list, const TKVList* added);
void update_kv_list(TKVList* list, const TKVList* new_data);  // replaces the pairs whose keys are in new_data

int TKVListInitScanLoop(TKVList* list);
TKVPair* TKVListNextPair(TKVList* list);
int TKVListType(const TKVPair* pair);
const char* TKVListKey(const TKVPair* pair);
int TKVListIntValue(const TKVPair* pair);
char* TKVListStringValue(const TKVPair* pair);
unsigned char* TKVListBinaryValue(const TKVPair* pair);
TKVList* TKVListListValue(const TKVPair* pair);
wchar_t* TKVListUnicodeValue(const TKVPair* pair);
int TKVListBinaryLength(const TKVPair* pair);

// The one-line text form: ("key"="text","n"=5,"list"=("a"=1)). The writer is exact, the reader takes what it
// can, negative numbers as texts.
char* TKVListToString(const TKVList* list);  // the caller frees it
TKVList* TKVListFromString(const char* str);
