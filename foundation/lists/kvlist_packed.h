// The packed byte form of a TKVList, and the walk over a list, packed or in memory. Lists may nest 64 deep;
// deeper ones are unreadable.
#pragma once

#include <cstddef>

#include "foundation/lists/kvlist.h"

constexpr int max_list_depth = 64;  // of every reader of nested lists, packed or text

int TKVListPackedSize(const TKVList* list);
// The caller frees the block. Nothing for no list, a key above 65535 bytes or more than 65535 pairs.
char* TKVListPack(const TKVList* list, int* len_returned);
char* pack_kv_list(const TKVList* list);                                 // nothing above 65535 bytes, too
int pack_kv_list_to_buf(const TKVList* list, char* buffer, int buflen);  // bytes written, or 0

// Nothing for malformed bytes. No read passes the given length.
TKVList* TKVListUnpack(const void* buffer, int buf_len);
// These take the length from the list's own header, never beyond `available`.
TKVList* unpack_kv_list(const void* buffer, size_t available);
char* kv_dup_packed_data(const void* data, size_t available);
char* kv_update_packed_data(const void* data1, size_t available1, const void* data2, size_t available2);
char* kv_merge_packed_data(const void* data1, size_t available1, const void* data2, size_t available2);

// Receives a list pair by pair. A result other than 0 ends the walk and is its result. Keys and texts come
// with their lengths and without a closing zero. A nested list comes packed, or, with the length -1, as a
// TKVList. Whoever walks on into nested lists stops at max_list_depth: a sender can nest them without end.
class KVListProcessor {
public:
    virtual int OnListBegin(int nodes) = 0;  // -1: some, not counted
    virtual int OnString(const char* key, int klen, const char* str, int slen) = 0;
    virtual int OnBinary(const char* key, int klen, const void* data, int dlen) = 0;
    virtual int OnInteger(const char* key, int klen, const void* data, int value) = 0;
    virtual int OnList(const char* key, int klen, const void* list, int llen) = 0;
    virtual int OnUnicode(const char* key, int klen, const void* str, int slen) = 0;
    virtual int OnUnknown(const char* key, int klen, const void* data, int dlen, int type) = 0;
    virtual int OnListEnd() = 0;

protected:
    ~KVListProcessor() = default;
};

enum : int {
    KVListBadArgument = static_cast<int>(0x80100001),
    KVListBadData = static_cast<int>(0x80100002),
    KVListNoMemory = static_cast<int>(0x80100003),
    KVListNotSupported = static_cast<int>(0x80100005),
};

int KVListProcessData(const void* buffer, int size, KVListProcessor* processor);
int KVListProcessKVList(const TKVList* list, KVListProcessor* processor);
