// The binary attribute message: an id and a chain of typed attributes, the body of nearly every protocol
// here. New attributes go to the front of the chain, and lookups start there: the one added last is found.
// The wire carries the chain from the front, so unpacking reverses it. GCMessage.h has a writer and a reader
// without a chain.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "foundation/lists/kvlist.h"

using ulong64_t = unsigned long long;

enum msg_attr_type_t : int { attr_int, attr_string, attr_bstring, attr_long, attr_binary };

using gc_id_t = uint32_t;

struct attrib {
    gc_id_t attr_id;
    msg_attr_type_t attr_type;
    union {
        unsigned long _attr_int_value;  // its low 32 bits travel
        ulong64_t _attr_long_value;
        char* _attr_string_value;
        unsigned char* _attr_bstring_value;  // 2-byte length that counts itself, then the data
        unsigned char* _attr_binary_value;   // 4-byte length of the data, then the data
    } _attr_value_union;
    attrib* attr_next;
};
using attrib_t = attrib;

struct message {
    unsigned msg_id;
    attrib* msg_attr_list;
};
using message_t = message;

struct msg_iter_tag {
    message* _msg;
    attrib _attr;
    long _reserved[2];
};
using msg_iter_t = msg_iter_tag;

struct linkable_message {
    message msg;
    linkable_message* prev;
    linkable_message* next;
};
using linkable_message_t = linkable_message;

extern int msg_pack_mode;  // other than 0: msg_pack does not warn about more than 255 attributes

message* msg_create(unsigned msg_id);
void msg_delete(message* msg);
struct MessageDeleter {
    void operator()(message* msg) const { msg_delete(msg); }
};
using MessageOwner = std::unique_ptr<message, MessageDeleter>;

message* msg_copy(const message* msg);  // its chain runs the other way round
int msg_copy_all_attribs(const message* src, message* dst);
int msg_copy_attrib(const message* src, message* dst, gc_id_t id);
linkable_message* msg_make_linkable(message* msg);  // `msg` is gone

// All copy their value.
void msg_add_int_attrib(message* msg, gc_id_t id, long value);
void msg_add_long_attrib(message* msg, gc_id_t id, ulong64_t value);
void msg_add_string_attrib(message* msg, gc_id_t id, const char* value);
void msg_add_string_with_length(message* msg, gc_id_t id, const char* value, int length);
void msg_add_string_attrib_from_int(message* msg, gc_id_t id, int value);
void msg_add_binary_attrib(message* msg, gc_id_t id, const void* value, int length);
void msg_add_bstring_attrib(message* msg, gc_id_t id, const void* value);
void msg_add_kvlist(message* msg, gc_id_t id, const TKVList* list);

// What is returned belongs to the message, except lists. An absent integer reads as -1.
attrib* msg_find_attrib(const message* msg, gc_id_t id);
long msg_get_int_attrib_value(const message* msg, gc_id_t id);
ulong64_t msg_get_long_attrib_value(const message* msg, gc_id_t id);
const char* msg_get_string_attrib_value(const message* msg, gc_id_t id);
const unsigned char* msg_get_bstring_attrib_value(const message* msg, gc_id_t id);
int msg_get_binary_length(const attrib* attr);
const unsigned char* msg_get_binary_value(const attrib* attr);
const unsigned char* msg_get_binary_attrib_value(const message* msg, gc_id_t id, int* len);
TKVList* msg_get_kvlist_value(const attrib* attr);
TKVList* msg_get_kvlist_attrib_value(const message* msg, gc_id_t id);

void msg_delete_attrib(message* msg, gc_id_t id);
void msg_iter_init(message* msg, msg_iter_t* it);
attrib* msg_iter_next_attrib(msg_iter_t* it);

int msg_get_packed_size(const message* msg);
int msg_pack(const message* msg, void* buffer, int length);  // bytes written, or 0
void hton_long64(const void* src, void* dst);

// Nothing for malformed bytes; neither reads beyond `length`. msg_unpack reads as many attributes as the
// count byte says, msg_unpack0 all that there are, also more than 255.
message* msg_unpack(const void* buffer, size_t length);
message* msg_unpack0(const void* buffer, size_t length);
