/*
 * Holds the helpers for building and reading list data: copied texts, wide texts as 16-bit units,
 * and the heads of packed pairs and lists. Reading and writing mirror each other, and errors are
 * left in the reader or writer for the caller to check.
 */
#include "foundation/lists/pairs.h"

#include <algorithm>
#include <climits>

#include "foundation/memory/allocator.h"

namespace quorvane {

char* copy_text(std::string_view text) {
    const bool fits = text.size() < INT_MAX;  // else a negative length, which the allocator refuses
    char* copy = static_cast<char*>(tmalloc(fits ? static_cast<int>(text.size() + 1) : -1));
    *std::copy(text.begin(), text.end(), copy) = '\0';
    return copy;
}

std::wstring wide_units(std::wstring_view text) {
    std::wstring units;
    for (const auto character : text) {
        // U+1F600 becomes 0xD83D, from 0xF600 >> 10 = 0x3D, and 0xDE00. The low half needs no
        // subtraction, as 0x10000 has no bits among the lowest ten.
        if (character > 0xFFFF && character <= 0x10FFFF) {
            units += static_cast<wchar_t>(0xD800 + ((character - 0x10000) >> 10));
            units += static_cast<wchar_t>(0xDC00 + (character & 0x3FF));
        } else {
            units += character;
        }
    }
    return units;
}

std::wstring read_wide(std::string_view packed) {
    ByteReader in(packed.data(), packed.size());
    std::wstring units(packed.size() / 2, L'\0');
    for (wchar_t& unit : units) unit = in.u16();
    return units;
}

void write_wide(ByteWriter& out, std::wstring_view units) {
    for (const wchar_t unit : units) out.u16(static_cast<uint16_t>(unit));
}

PackedPair read_pair(ByteReader& in) {
    PackedPair pair;
    // The top bit of the type byte says that the value's length takes four bytes instead of two.
    const int type = in.u8();
    pair.type = type & 0x7F;
    pair.key = in.text(in.u16());
    pair.value = in.text(type & 0x80 ? in.u32() : in.u16());
    if (pair.type == KVTypeInt && pair.value.size() < 4) in.fail();
    return pair;
}

void write_pair_head(ByteWriter& out, int type, std::string_view key, size_t value_length) {
    const bool wide = value_length > 0xFFFF;
    if (key.size() > 0xFFFF) out.fail();
    out.u8(static_cast<uint8_t>(wide ? type | 0x80 : type));
    out.u16(static_cast<uint16_t>(key.size()));
    out.bytes(key.data(), key.size());
    if (wide)
        out.u32(static_cast<uint32_t>(value_length));
    else
        out.u16(static_cast<uint16_t>(value_length));
}

// A total above 0xFFFF does not fit its field and is written as 0. After a failure the head stays
// untouched.
void write_list_head(ByteWriter& out, uint8_t* head, size_t total, size_t pairs) {
    if (pairs > 0xFFFF) out.fail();
    if (out.failed()) return;
    ByteWriter header(head, 4);
    header.u16(static_cast<uint16_t>(total > 0xFFFF ? 0 : total));
    header.u16(static_cast<uint16_t>(pairs));
}

}  // namespace quorvane
