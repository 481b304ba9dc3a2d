/*
 * Turns one attribute into bytes and back without a buffer of its own. A builder fills a
 * WireAttribute that merely points at its text or bytes, attribute_size tells the room it takes,
 * and write_attribute puts it out. read_attribute goes the other way and leaves a pointer into the
 * input, so that memory must outlive the attribute. Size and output must agree for each type,
 * since callers size a buffer by one and fill it by the other.
 */
#include "foundation/messages/attribute.h"

#include <climits>

namespace quorvane {

WireAttribute number_attribute(gc_id_t id, msg_attr_type_t type, ulong64_t value) {
    return {id, type, 0, {.lval = value}};
}
WireAttribute string_attribute(gc_id_t id, const char* text, size_t length) {
    return {id, attr_string, length, {.data = text}};
}
WireAttribute binary_attribute(gc_id_t id, const void* data, size_t length) {
    // The two-byte length counts itself, so 65533 bytes give 65535 and still fit, while 65534 need
    // attr_binary.
    return {id,
            length > longest_bstring ? attr_binary : attr_bstring,
            length,
            {.data = static_cast<const char*>(data)}};
}

size_t attribute_size(const WireAttribute& attribute) {
    constexpr size_t head = 5;  // id and letter
    switch (attribute.type) {
        case attr_int:
            return head + 4;
        case attr_long:
            return head + 8;
        case attr_string:
            // The same limit picks the letter in write_attribute: text of 65535 bytes has a
            // two-byte length, 65536 a four-byte one.
            return head + (attribute.size > 0xFFFF ? 4 : 2) + attribute.size;
        case attr_bstring:
            return head + 2 + attribute.size;
        case attr_binary:
            return head + 4 + attribute.size;
    }
    return 0;
}

void write_attribute(ByteWriter& out, const WireAttribute& attribute) {
    const auto [id, type, size, value] = attribute;
    out.u32(id);
    switch (type) {
        case attr_int:
            out.u8('i');
            out.u32(static_cast<uint32_t>(value.lval));
            return;
        case attr_long:
            out.u8('l');
            out.u64(value.lval);
            return;
        case attr_string:
            out.u8(size > 0xFFFF ? 'S' : 's');
            size > 0xFFFF ? out.u32(static_cast<uint32_t>(size)) : out.u16(static_cast<uint16_t>(size));
            break;
        case attr_bstring:
            out.u8('b');
            out.u16(static_cast<uint16_t>(size + 2));
            break;
        case attr_binary:
            out.u8('B');
            out.u32(static_cast<uint32_t>(size));
            break;
    }
    out.bytes(value.data, size);
}

AttributeFault read_attribute(ByteReader& in, WireAttribute& attribute) {
    // The offset is where reading stopped, not where the attribute starts. A reader that ran out
    // outranks the format passed in, because a length read past the end means nothing.
    const auto fault = [&in](const char* format, size_t value) {
        if (in.failed()) format = "unpack_message: message cut short\n";
        return AttributeFault{format, static_cast<int>(value), static_cast<int>(in.offset())};
    };
    attribute.id = in.u32();
    attribute.size = 0;
    const uint8_t letter = in.u8();
    switch (letter) {
        case 'i':
            attribute.type = attr_int;
            // FF FF FF FF becomes -1 and then 64 one bits, so the sign survives where long is
            // wider than four bytes.
            attribute.value.lval = static_cast<ulong64_t>(static_cast<int32_t>(in.u32()));
            break;
        case 'l':
            attribute.type = attr_long;
            attribute.value.lval = in.u64();
            break;
        case 's':
        case 'S':
            attribute.type = attr_string;
            attribute.size = letter == 's' ? in.u16() : in.u32();
            if (attribute.size > INT_MAX)
                return fault("unpack_message: bad string_attrib length %d\n", attribute.size);
            attribute.value.data = in.text(attribute.size).data();
            break;
        case 'b':
            attribute.type = attr_bstring;
            attribute.size = in.u16();
            // Without this check a length of 1 would wrap to a huge size at the subtraction.
            if (attribute.size < 2)
                return fault("unpack_message: bad bstring_attrib length %d\n", attribute.size);
            attribute.size -= 2;
            attribute.value.data = in.text(attribute.size).data();
            break;
        case 'B':
            attribute.type = attr_binary;
            attribute.size = in.u32();
            if (attribute.size > INT_MAX)
                return fault("unpack_message: bad binary_attrib length %d\n", attribute.size);
            attribute.value.data = in.text(attribute.size).data();
            break;
        default:
            return fault("unpack_message: bad attr_type 0x%x @%d\n", letter);
    }
    // A text or number that runs past the end shows up here, and fault puts its own format in
    // place of the null one.
    return in.failed() ? fault(nullptr, 0) : AttributeFault{};
}

}  // namespace quorvane
