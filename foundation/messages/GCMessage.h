// Writes and reads binary attribute messages without building a chain: GCMessage appends attributes to a
// buffer, GCIMessage finds them in place in received bytes.
#pragma once

#include <bitset>
#include <cstdarg>
#include <cstddef>
#include <string_view>

#include "foundation/messages/attribute.h"

// A growing buffer: the caller's at first, the heap's once that is full.
class GCRawMessage {
public:
    GCRawMessage(void* buffer, size_t size);  // without a buffer: `size` bytes of the heap, or 1024
    virtual ~GCRawMessage();
    GCRawMessage(const GCRawMessage&) = delete;
    GCRawMessage& operator=(const GCRawMessage&) = delete;

    char* get_buffer() const { return buffer; }
    size_t get_size() const { return offset; }
    void put(int c);  // these three expect the room that check_size made
    void put_int(int i);
    void put(const void* data, int size);
    int check_size(size_t n);
    int realloc_buffer(size_t n);

protected:
    char* buffer;
    char* usr_buffer;
    size_t offset = 0;
    size_t bsize;
};

// Each add_ gives the message's size, or 0 when there was no room and nothing was written.
class GCMessage : public GCRawMessage {
public:
    GCMessage(unsigned msgId, void* buffer, size_t size);

    size_t add_int_attrib(gc_id_t id, long value);
    size_t add_string_attrib(gc_id_t id, const char* value);
    size_t add_string_attrib_with_length(gc_id_t id, const char* value, int length);
    size_t add_binary_attrib(gc_id_t id, const void* data, int len);
    size_t add_kvlist_attrib(gc_id_t id, const TKVList* list);

private:
    size_t add(const quorvane::WireAttribute& attribute);
};

// An attribute of a read message. Its data stands in the buffer that was read.
union gc_attr_value_t {
    ulong64_t lval;    // an integer widened with its sign, or a long
    const char* data;  // a bstring's begins with its 2-byte length field
};
struct gc_attr_t {
    msg_attr_type_t type;
    gc_id_t id;
    size_t size;  // of the data, with a bstring's length field; an integer's is its value
    gc_attr_value_t value;

    std::string_view bytes() const {  // of a text, a bstring or a binary, without length fields
        return type == attr_bstring ? std::string_view(value.data + 2, size - 2)
                                    : std::string_view(value.data, size);
    }
};

// The buffer must outlive the reader. Of attributes with the same id the first on the wire counts. A getter
// that finds no fitting attribute reports it through error() and returns below 0; is_present() and the dup_
// members report nothing. `size` with all bits set means: as many attributes as the count byte says; for
// bytes from outside always give the real size, and let the reader be quiet, or a peer can fill our logs.
class GCIMessage {
public:
    enum Reports : bool { reported, quiet };  // a quiet reader only keeps is_error()

    GCIMessage(const void* data, size_t size, Reports reports = reported);
    GCIMessage(const GCIMessage&) = delete;
    GCIMessage& operator=(const GCIMessage&) = delete;

    int get_id() const { return msgid; }
    int is_error() const { return iserror; }
    const gc_attr_t* get_attr(gc_id_t id) const;
    bool is_present(gc_id_t id) const;
    bool is_present(gc_id_t id, int type) const;

    int get_attr_type(gc_id_t id, int* type);
    int get_int(gc_id_t id, int* value);
    int get_int(gc_id_t id, long* value);
    int get_long(gc_id_t id, ulong64_t* value);
    int get_bstring(gc_id_t id, const char** data);
    int get_binary(gc_id_t id, const char** data);
    int get_binary(gc_id_t id, void* dst, size_t dstsize);
    int get_string(gc_id_t id, char* str, int size);  // an empty text leaves `str` as it was
    char* dup_string(gc_id_t id, const char* dflt = nullptr);
    char* dup_binary(gc_id_t id);
    TKVList* dup_kvlist(gc_id_t id) const;

    void error(const char* fmt, ...) __attribute__((format(printf, 2, 3)));

protected:
    virtual void error(va_list args, const char* fmt);  // to standard error

private:
    void unpack();
    void keep(const quorvane::WireAttribute& attribute);
    // 0 and the attribute when it has the type (-1: any) and the caller a place for it. Else what is wrong,
    // reported.
    int want(const gc_attr_t*& found, gc_id_t id, const char* member, const char* param, const void* place,
             int type, int or_type = -1);

    int msgid = 0;
    std::bitset<256> present;  // which entries of `cache` hold something; the others are never touched
    gc_attr_t cache[256];      // attributes 0 to 255 at their id
    gc_attr_t list[256];       // the others, in wire order
    int count = 0;             // of `list`
    const void* data;
    size_t size;
    Reports reports;
    int iserror = 0;
};
