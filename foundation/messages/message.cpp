/*
 * Keeps a message as a linked chain of attributes that own their values, and moves it to and from
 * bytes through the WireAttribute codec. Adding and unpacking both end in add, which links a new
 * node and stores a private copy; copying and packing go back through wire_form, which only
 * borrows from the node. Messages and attributes come from two pools while values are heap blocks,
 * so each must be released the way it was obtained. known_type has to pass before wire_form is
 * called, because its default branch takes anything else for bytes.
 */
#include "foundation/messages/message.h"

#include <climits>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/pairs.h"
#include "foundation/memory/allocator.h"
#include "foundation/messages/attribute.h"
#include "foundation/text/print_hook.h"

using namespace quorvane;

int msg_pack_mode = 0;

namespace {

// The node is linked before it has a value, so the caller must fill the union at once. The message
// is not checked here; callers rule out null first.
attrib* put_in_front(message* msg, gc_id_t id, msg_attr_type_t type) {
    auto* attribute = static_cast<attrib*>(tmemory_pool_alloc(GetAttributesPool()));
    *attribute = {id, type, {0}, msg->msg_attr_list};
    return msg->msg_attr_list = attribute;
}

// Byte values are kept with their length in front, as they travel.
unsigned char* length_and_bytes(const WireAttribute& from) {
    // Three bytes 61 62 63 become the block 00 05 61 62 63 as attr_bstring, but 00 00 00 03 61 62
    // 63 as attr_binary, whose length leaves itself out.
    const size_t prefix = from.type == attr_binary ? 4 : 2;
    auto* block = static_cast<unsigned char*>(tmalloc(static_cast<int>(prefix + from.size)));
    ByteWriter out(block, prefix + from.size);
    from.type == attr_binary ? out.u32(from.size) : out.u16(from.size + 2);
    out.bytes(from.value.data, from.size);
    return block;
}

void add(message* msg, const WireAttribute& from) {
    // The block size is passed to tmalloc as an int, so the size must leave room for the length in
    // front. A value beyond the limit is dropped without a report.
    if (!msg || from.size > INT_MAX - 8) return;
    auto& value = put_in_front(msg, from.id, from.type)->_attr_value_union;
    switch (from.type) {
        case attr_int:
            value._attr_int_value = static_cast<unsigned long>(from.value.lval);
            break;
        case attr_long:
            value._attr_long_value = from.value.lval;
            break;
        case attr_string:
            // The source may lie inside a received buffer with no zero after it, hence the
            // explicit length. The copy is later measured with strlen.
            value._attr_string_value = copy_text({from.value.data, from.size});
            break;
        case attr_bstring:
        case attr_binary:
            value._attr_binary_value = length_and_bytes(from);
            break;
    }
}

bool known_type(const attrib* attribute) {
    // This relies on the order of the enum: a new type must stand between attr_int and attr_binary
    // to be accepted.
    return attribute->attr_type >= attr_int && attribute->attr_type <= attr_binary;
}

// Expects a known type.
WireAttribute wire_form(const attrib* from) {
    const auto& value = from->_attr_value_union;
    switch (from->attr_type) {
        case attr_int:
            return number_attribute(from->attr_id, attr_int, value._attr_int_value);
        case attr_long:
            return number_attribute(from->attr_id, attr_long, value._attr_long_value);
        case attr_string:
            return string_attribute(from->attr_id, value._attr_string_value,
                                    std::strlen(value._attr_string_value));
        default:
            // The type is chosen anew from the length, so a two-byte value that arrived as
            // attr_binary is copied and packed as attr_bstring.
            return binary_attribute(from->attr_id, msg_get_binary_value(from),
                                    size_t(msg_get_binary_length(from)));
    }
}

void free_attribute(attrib* attribute) {
    // The text and byte pointers share the union's storage, so one member serves to free whichever
    // is there. Numbers own nothing.
    if (attribute->attr_type != attr_int && attribute->attr_type != attr_long)
        free(attribute->_attr_value_union._attr_binary_value);
    tmemory_pool_free(GetAttributesPool(), attribute);
}

// The value of the attribute that a lookup finds, when it has that type.
const attrib* find(const message* msg, gc_id_t id, msg_attr_type_t type) {
    // Only the first attribute with this id is looked at: a newer one of another type hides an
    // older one of the right type.
    const attrib* found = msg_find_attrib(msg, id);
    return found && found->attr_type == type ? found : nullptr;
}

bool holds_bytes(const attrib* attribute) {
    return attribute->attr_type == attr_bstring || attribute->attr_type == attr_binary;
}

// Counted: as many attributes as the count byte says, else all that there are.
message* unpack(const void* buffer, size_t length, bool counted) {
    ByteReader in(buffer, length);
    int left = in.u8();
    // The owner releases a half-built chain on every early return.
    MessageOwner msg(msg_create(in.u32()));
    // With a count, reading stops after that many attributes and ignores any bytes behind them.
    // Without one, the count byte is read but has no say, and the input must end exactly at the
    // end of an attribute.
    while (!in.failed() && (counted ? left-- > 0 : in.left() > 0)) {
        WireAttribute attribute;
        if (const AttributeFault fault = read_attribute(in, attribute); fault.format) {
            if (counted) comlib_printf(0, fault.format, fault.value, fault.offset);
            return nullptr;
        }
        add(msg.get(), attribute);
    }
    // A head shorter than five bytes never enters the loop, so it is refused here.
    return in.failed() ? nullptr : msg.release();
}

}  // namespace

message* msg_create(unsigned msg_id) {
    auto* msg = static_cast<message*>(tmemory_pool_alloc(GetMessagesPool()));
    *msg = {msg_id, nullptr};
    return msg;
}

void msg_delete(message* msg) {
    if (!msg) return;
    while (attrib* attribute = msg->msg_attr_list) {
        // The link has to be moved on before the node goes back to its pool, since the next
        // pointer lives in the node.
        msg->msg_attr_list = attribute->attr_next;
        free_attribute(attribute);
    }
    tmemory_pool_free(GetMessagesPool(), msg);
}

message* msg_copy(const message* msg) {
    if (!msg) return nullptr;
    MessageOwner copy(msg_create(msg->msg_id));
    // An unknown type gives -1, and the owner then deletes the partial copy. An empty message
    // gives 0 and counts as copied.
    if (msg_copy_all_attribs(msg, copy.get()) >= 0) return copy.release();
    comlib_printf(0, "msg_copy: bad attribute type\n");
    return nullptr;
}

// Returns how many attributes were walked, or -1 at the first unknown type, with those before it
// already in `dst`. Source and destination may be the same message: new nodes go in front of the
// walk, so it still ends.
int msg_copy_all_attribs(const message* src, message* dst) {
    int copied = 0;
    if (!src || !dst) return copied;
    for (const attrib* attribute = src->msg_attr_list; attribute;
         attribute = attribute->attr_next, copied++) {
        if (!known_type(attribute)) return -1;
        add(dst, wire_form(attribute));
    }
    return copied;
}

int msg_copy_attrib(const message* src, message* dst, gc_id_t id) {
    const attrib* attribute = msg_find_attrib(src, id);
    // An absent id also returns 0, so the result does not tell whether anything was copied.
    if (!attribute) return 0;
    if (!known_type(attribute)) return -1;
    add(dst, wire_form(attribute));
    return 0;
}

linkable_message* msg_make_linkable(message* msg) {
    if (!msg) return nullptr;
    auto* linkable = static_cast<linkable_message*>(tmalloc(sizeof(linkable_message)));
    *linkable = {*msg, nullptr, nullptr};
    // The chain now belongs to the linkable message, so only the old head is released; msg_delete
    // would free the attributes too. The new block is not from the messages pool, so its `msg`
    // must not be passed to msg_delete.
    tmemory_pool_free(GetMessagesPool(), msg);
    return linkable;
}

void msg_add_int_attrib(message* msg, gc_id_t id, long value) {
    add(msg, number_attribute(id, attr_int, static_cast<ulong64_t>(value)));
}
void msg_add_long_attrib(message* msg, gc_id_t id, ulong64_t value) {
    add(msg, number_attribute(id, attr_long, value));
}
void msg_add_string_attrib(message* msg, gc_id_t id, const char* value) {
    if (value) add(msg, string_attribute(id, value, std::strlen(value)));
}
void msg_add_string_with_length(message* msg, gc_id_t id, const char* value, int length) {
    if (value && length >= 0) add(msg, string_attribute(id, value, size_t(length)));
}
void msg_add_string_attrib_from_int(message* msg, gc_id_t id, int value) {
    msg_add_string_attrib(msg, id, std::to_string(value).c_str());
}
void msg_add_binary_attrib(message* msg, gc_id_t id, const void* value, int length) {
    if (value && length >= 0) add(msg, binary_attribute(id, value, size_t(length)));
}
void msg_add_bstring_attrib(message* msg, gc_id_t id, const void* value) {
    // The length in front counts its own two bytes: 00 05 61 62 63 adds the three bytes from
    // offset 2. A length of 0 or 1 adds nothing.
    const int length = ByteReader(value, 2).u16();
    if (length >= 2) msg_add_binary_attrib(msg, id, static_cast<const char*>(value) + 2, length - 2);
}

void msg_add_kvlist(message* msg, gc_id_t id, const TKVList* list) {
    if (!msg || !list) return;
    int length = 0;
    char* packed = TKVListPack(list, &length);
    if (!packed) {
        comlib_printf(0, "msg_add_kvlist: the list for attribute %u is too large to be packed\n", id);
    } else if (length > 0xFFFF) {
        // This call copies the packed list, so the block is freed afterwards. In the shorter case
        // the attribute takes over the block itself, and free_attribute releases it later.
        msg_add_binary_attrib(msg, id, packed, length);
        free(packed);
    } else {
        // A packed list begins with its own length, so it is a bstring as it stands.
        put_in_front(msg, id, attr_bstring)->_attr_value_union._attr_bstring_value =
            reinterpret_cast<unsigned char*>(packed);
    }
}

attrib* msg_find_attrib(const message* msg, gc_id_t id) {
    attrib* attribute = msg ? msg->msg_attr_list : nullptr;
    while (attribute && attribute->attr_id != id) attribute = attribute->attr_next;
    return attribute;
}

long msg_get_int_attrib_value(const message* msg, gc_id_t id) {
    const attrib* found = find(msg, id, attr_int);
    // A stored -1 is all ones and reads back as -1, the same as an absent attribute; use
    // msg_find_attrib to tell them apart.
    return found ? static_cast<long>(found->_attr_value_union._attr_int_value) : -1;
}
ulong64_t msg_get_long_attrib_value(const message* msg, gc_id_t id) {
    const attrib* found = find(msg, id, attr_long);
    return found ? found->_attr_value_union._attr_long_value : ~0ULL;
}
const char* msg_get_string_attrib_value(const message* msg, gc_id_t id) {
    const attrib* found = find(msg, id, attr_string);
    return found ? found->_attr_value_union._attr_string_value : nullptr;
}
const unsigned char* msg_get_bstring_attrib_value(const message* msg, gc_id_t id) {
    const attrib* found = find(msg, id, attr_bstring);
    return found ? found->_attr_value_union._attr_bstring_value : nullptr;
}

int msg_get_binary_length(const attrib* attr) {
    if (!attr) return -1;
    const unsigned char* block = attr->_attr_value_union._attr_binary_value;
    if (attr->attr_type == attr_binary) return static_cast<int>(ByteReader(block, 4).u32());
    if (attr->attr_type == attr_bstring) return ByteReader(block, 2).u16() - 2;
    comlib_printf(0, "message(2) attr '%d', invalid type '%d'\n", int(attr->attr_id), attr->attr_type);
    return -1;
}

const unsigned char* msg_get_binary_value(const attrib* attr) {
    if (!attr) return nullptr;
    if (holds_bytes(attr))
        return attr->_attr_value_union._attr_binary_value + (attr->attr_type == attr_binary ? 4 : 2);
    comlib_printf(0, "message(1) attr '%d', invalid type '%d'\n", int(attr->attr_id), attr->attr_type);
    return nullptr;
}

const unsigned char* msg_get_binary_attrib_value(const message* msg, gc_id_t id, int* len) {
    const attrib* found = msg_find_attrib(msg, id);
    // An absent attribute sets the length to -1 and returns null. One of another type does the
    // same and is reported by both calls.
    if (len) *len = msg_get_binary_length(found);
    return msg_get_binary_value(found);
}

TKVList* msg_get_kvlist_value(const attrib* attr) {
    if (!attr || !holds_bytes(attr)) return nullptr;
    const unsigned char* data = msg_get_binary_value(attr);
    const int length = msg_get_binary_length(attr);
    // A list kept as attr_bstring shares its first two bytes with the length prefix, so they are
    // given back: a 14-byte list has 12 bytes of data and is unpacked from two bytes earlier. In
    // attr_binary the whole list follows the separate four-byte length.
    return attr->attr_type == attr_bstring ? TKVListUnpack(data - 2, length + 2)
                                           : TKVListUnpack(data, length);
}

TKVList* msg_get_kvlist_attrib_value(const message* msg, gc_id_t id) {
    return msg_get_kvlist_value(msg_find_attrib(msg, id));
}

void msg_delete_attrib(message* msg, gc_id_t id) {
    if (!msg) return;
    // Holding the address of the link rather than the node makes removal at the front the same as
    // further back. Only the first match goes, so an older attribute with that id becomes visible
    // again.
    attrib** link = &msg->msg_attr_list;
    while (*link && (*link)->attr_id != id) link = &(*link)->attr_next;
    if (attrib* found = *link) {
        *link = found->attr_next;
        free_attribute(found);
    }
}

void msg_iter_init(message* msg, msg_iter_t* it) {
    *it = {};
    it->_msg = msg;
    // The attribute inside the iterator acts as a node before the first one; only its next pointer
    // is used.
    it->_attr.attr_next = msg ? msg->msg_attr_list : nullptr;
}

attrib* msg_iter_next_attrib(msg_iter_t* it) {
    attrib* attribute = it->_attr.attr_next;
    // The step is taken before returning, so the caller may delete the attribute just handed out,
    // but not the one after it.
    if (attribute) it->_attr.attr_next = attribute->attr_next;
    return attribute;
}

int msg_get_packed_size(const message* msg) {
    if (!msg) return 0;
    size_t size = message_head_size;
    // Unknown types are skipped here, whereas msg_pack refuses the whole message for them.
    for (const attrib* attribute = msg->msg_attr_list; attribute; attribute = attribute->attr_next)
        if (known_type(attribute)) size += attribute_size(wire_form(attribute));
    return size <= INT_MAX ? static_cast<int>(size) : 0;
}

int msg_pack(const message* msg, void* buffer, int length) {
    if (!msg || length < 0) return 0;
    ByteWriter out(buffer, static_cast<size_t>(length));
    // The count is known only after the walk, so its byte is reserved now and filled in at the
    // end.
    uint8_t* count = out.skip(1);
    out.u32(msg->msg_id);
    int attributes = 0;
    for (const attrib* attribute = msg->msg_attr_list; attribute;
         attribute = attribute->attr_next, attributes++) {
        if (!known_type(attribute)) {
            comlib_printf(0, "pack_message: bad attribute type\n");
            return 0;
        }
        write_attribute(out, wire_form(attribute));
    }
    // Running out of room is checked once, after all writes, so a refused buffer may already be
    // partly filled. It must come before the count is stored, because an empty buffer has no byte
    // for it.
    if (out.failed()) return 0;
    *count = static_cast<uint8_t>(attributes);
    if (attributes > 255 && !msg_pack_mode) {
        comlib_printf(
            0, "The number of attributes in the message more then 255, this could cause the problems\n");
        comlib_printf(0,
                      "To avoid that use msg_unpack0 at receive side and set msg_pack_mode to "
                      "MSG_PACK_MODE_ENHANCED\n");
    }
    return static_cast<int>(out.size());
}

void hton_long64(const void* src, void* dst) {
    ulong64_t value;
    // Copying through a local allows unaligned addresses and lets `src` and `dst` be the same.
    std::memcpy(&value, src, sizeof value);
    ByteWriter(dst, sizeof value).u64(value);
}

message* msg_unpack(const void* buffer, size_t length) {
    return unpack(buffer, length, true);
}
message* msg_unpack0(const void* buffer, size_t length) {
    return unpack(buffer, length, false);
}
