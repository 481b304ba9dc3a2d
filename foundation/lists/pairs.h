// What the list code shares below its public functions: pairs made directly, with any key; wide texts, which
// are kept as the 16-bit units that travel; and one pair of the packed form, which extended lists take, too.
#pragma once

#include <string>
#include <string_view>

#include "foundation/bytes.h"
#include "foundation/lists/kvlist.h"

namespace quorvane {

char* copy_text(std::string_view text);  // with a closing zero

// A new last pair, whose value the caller sets; the pair then owns it.
TKVPair* append_pair(TKVList* list, std::string_view key, TKVType type, int length);

void append_wide(TKVList* list, std::string_view key, const std::wstring& units);
void append_copy(TKVList* list, const TKVPair& pair);

std::wstring wide_units(std::wstring_view text);  // a character above U+FFFF becomes its two surrogates
std::wstring read_wide(std::string_view packed);  // an odd last byte is ignored
void write_wide(ByteWriter& out, std::wstring_view units);

struct PackedPair {
    int type;  // 0 to 127, not only those of TKVType
    std::string_view key;
    std::string_view value;  // four bytes at least for a KVTypeInt
};
PackedPair read_pair(ByteReader& in);

constexpr size_t packed_pair_size(size_t key_length, size_t value_length) {
    return 5 + key_length + value_length + (value_length > 0xFFFF ? 2 : 0);
}
void write_pair_head(ByteWriter& out, int type, std::string_view key, size_t value_length);

// The list's header, in the four bytes that were left for it before `total` was known.
void write_list_head(ByteWriter& out, uint8_t* head, size_t total, size_t pairs);

}  // namespace quorvane
