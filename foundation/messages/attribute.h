// One attribute as it stands on the wire: the codec under the chain of message.h and under GCMessage and
// GCIMessage.
//
//   id (4 bytes), letter, value
//   'i' 4 bytes   'l' 8 bytes   's' 2-byte length, text   'S' 4-byte length, text
//   'b' 2-byte length that counts itself, bytes           'B' 4-byte length, bytes
#pragma once

#include "foundation/bytes.h"
#include "foundation/messages/message.h"

namespace quorvane {

struct WireAttribute {
    gc_id_t id;
    msg_attr_type_t type;
    size_t size;  // of the text or bytes, without their length field
    union {
        ulong64_t lval;    // an integer widened with its sign, or a long
        const char* data;  // into the buffer that was read
    } value;
};

constexpr size_t message_head_size = 5;         // count byte and message id
constexpr size_t longest_bstring = 0xFFFF - 2;  // longer bytes travel as attr_binary

WireAttribute number_attribute(gc_id_t id, msg_attr_type_t type, ulong64_t value);
WireAttribute string_attribute(gc_id_t id, const char* text, size_t length);
WireAttribute binary_attribute(gc_id_t id, const void* data,
                               size_t length);  // attr_bstring when it is short enough

size_t attribute_size(const WireAttribute& attribute);
void write_attribute(ByteWriter& out, const WireAttribute& attribute);

// Why an attribute is no good: a format for printf, and its two values.
struct AttributeFault {
    const char* format = nullptr;
    int value = 0;
    int offset = 0;
};
AttributeFault read_attribute(ByteReader& in, WireAttribute& attribute);  // no format: it is fine

}  // namespace quorvane
