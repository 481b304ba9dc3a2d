#include "foundation/lists/pairs.h"

#include <algorithm>

#include "foundation/memory/allocator.h"

char* copy_text(std::string_view text) {
    char* copy = static_cast<char*>(tmalloc(static_cast<int>(text.size() + 1)));
    *std::copy(text.begin(), text.end(), copy) = '\0';
    return copy;
}

namespace {

wchar_t* new_wide(size_t units) {
    if (!units) return nullptr;
    return static_cast<wchar_t*>(tcalloc(static_cast<int>(units + 1), sizeof(wchar_t)));
}

bool needs_surrogates(wchar_t character) {
    return character > 0xFFFF && character <= 0x10FFFF;
}

}  // namespace

wchar_t* copy_wide(const wchar_t* text, size_t length, int& units) {
    units = static_cast<int>(length + std::count_if(text, text + length, needs_surrogates));
    wchar_t* copy = new_wide(units);
    for (wchar_t* to = copy; length--; text++) {
        if (needs_surrogates(*text)) {
            *to++ = 0xD800 + ((*text - 0x10000) >> 10);
            *to++ = 0xDC00 + (*text & 0x3FF);
        } else {
            *to++ = *text;
        }
    }
    return copy;
}

wchar_t* read_wide(std::string_view packed) {
    const size_t units = packed.size() / 2;
    wchar_t* text = new_wide(units);
    ByteReader in(packed.data(), packed.size());
    for (size_t i = 0; i < units; i++) text[i] = in.u16();
    return text;
}

void write_wide(ByteWriter& out, const wchar_t* text, size_t units) {
    while (units--) out.u16(static_cast<uint16_t>(*text++));
}

PackedPair read_pair(ByteReader& in) {
    PackedPair pair;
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

void write_list_head(ByteWriter& out, uint8_t* head, size_t total, size_t pairs) {
    if (pairs > 0xFFFF) out.fail();
    if (out.failed()) return;
    ByteWriter header(head, 4);
    header.u16(static_cast<uint16_t>(total > 0xFFFF ? 0 : total));
    header.u16(static_cast<uint16_t>(pairs));
}
