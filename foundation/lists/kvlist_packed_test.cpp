/*
 * Pins down the packed bytes of a list, the limits of their fields, what becomes of damaged input,
 * and the calls that a walk makes. Most tests compare whole byte strings through packed and
 * unpacked, so a change of a single byte in the layout shows. The expected bytes are written out
 * by hand in hex instead of being taken from the packer, which would let writer and reader change
 * together unnoticed.
 */
#include "foundation/lists/kvlist_packed.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string_view>

#include "foundation/lists/testing.h"

namespace {

// For a list that can't be packed the block is null and the length 0, and the tests expect the
// text "(none)".
std::string packed(const KVListOwner& list) {
    int length;
    char* block = TKVListPack(list.get(), &length);
    return taken(block, length);
}

KVListOwner unpacked(const std::string& from) {
    return KVListOwner(TKVListUnpack(from.data(), int(from.size())));
}

KVListOwner one_of_each() {
    KVListOwner list(TKVListCreate());
    KVListOwner nested(TKVListCreate());
    // Adding the nested list copies it, so both owners free a list of their own.
    TKVListAddInt(nested.get(), "a", 1);
    TKVListAddString(list.get(), "s", "xy");
    TKVListAddInt(list.get(), "i", -2);
    // The zero byte in front shows that the given length counts, not the end of a text.
    TKVListAddBinary(list.get(), "b", "\x00\xFF", 2);
    TKVListAddList(list.get(), "l", nested.get());
    TKVListAddUnicode(list.get(), "u", L"\u20AC");
    return list;
}

// The total 3A is 58: 4 for the head, then 8, 10, 8, 20 and 8 for the pairs. The list pair takes 6
// bytes around its value of 14, which has a head of its own.
const std::string one_of_each_packed = bytes(
    "00 3A 00 05"
    " 00 00 01 73 00 02 78 79"
    " 01 00 01 69 00 04 FF FF FF FE"
    " 02 00 01 62 00 02 00 FF"
    " 03 00 01 6C 00 0E  00 0E 00 01 01 00 01 61 00 04 00 00 00 01"
    " 04 00 01 75 00 02 20 AC");

TEST(PackedKVList, HasTheLayoutThatTravels) {
    EXPECT_EQ(packed(KVListOwner(TKVListCreate())), bytes("00 04 00 00"));
    EXPECT_EQ(packed(one_of_each()), one_of_each_packed);
    EXPECT_EQ(packed(unpacked(one_of_each_packed)), one_of_each_packed);

    char buffer[100];
    const int size = int(one_of_each_packed.size());
    EXPECT_EQ(pack_kv_list_to_buf(one_of_each().get(), buffer, size), size);
    EXPECT_EQ(pack_kv_list_to_buf(one_of_each().get(), buffer, size - 1), 0);
}

TEST(PackedKVList, LongListsHaveNoTotal) {
    // The text has 4 bytes of list head and 6 of its pair around it, so 65525 characters give
    // exactly 65535 and one more gives 65536, which two bytes can't hold. At 70000 the value's own
    // length outgrows two bytes as well, and the type byte gets the bit 0x80.
    for (const auto& [length, total] :
         {std::pair{65536 - 4 - 6 - 1, 65535}, {65536 - 4 - 6, 0}, {70000, 0}}) {
        KVListOwner list(TKVListCreate());
        TKVListAddString(list.get(), "k", std::string(length, 'x').c_str());
        const std::string bytes = packed(list);
        EXPECT_EQ(uint8_t(bytes[0]) << 8 | uint8_t(bytes[1]), total);
        EXPECT_EQ(bytes[4] & 0x80, length > 65535 ? 0x80 : 0);
        // The caller's length suffices to read a long list, while unpack_kv_list below depends on
        // the header and gets nothing.
        EXPECT_EQ(packed(unpacked(bytes)), bytes);
        EXPECT_EQ(KVListOwner(unpack_kv_list(bytes.data(), bytes.size())) != nullptr, total != 0);
        EXPECT_EQ(taken(pack_kv_list(list.get())) != "(none)", total != 0);
    }
}

TEST(PackedKVList, RefusesWhatItsFieldsCannotHold) {
    KVListOwner many(TKVListCreate());
    // 65535 pairs is the most that the two bytes of the count can express; the pair added
    // afterwards is one too many.
    for (int i = 0; i < 65535; i++) TKVListAddInt(many.get(), "k", i);
    EXPECT_EQ(packed(unpacked(packed(many))), packed(many));
    TKVListAddInt(many.get(), "k", 0);
    EXPECT_EQ(packed(many), "(none)");

    KVListOwner long_key(TKVListCreate());
    KVListOwner outer(TKVListCreate());
    // The key is one byte too long and sits in the nested list, so the failure has to reach the
    // outer one.
    TKVListAddInt(long_key.get(), std::string(65536, 'k').c_str(), 1);
    // The insertion takes the list over, hence the release; otherwise it would be freed twice.
    TKVListInsertList(outer.get(), "l", long_key.release());
    EXPECT_EQ(packed(outer), "(none)");
}

TEST(PackedKVList, ReadsDamagedBytesAsFarAsTheyMakeSense) {
    // Here something can be saved. In the first case the wrong total 4 is ignored and the count 3
    // becomes 1, the number of pairs found.
    for (const auto& [from, expected] : {
             std::pair{"00 04 00 03 01 00 01 61 00 04 00 00 00 01",
                       "00 0E 00 01 01 00 01 61 00 04 00 00 00 01"},
             {"00 00 00 02 09 00 01 61 00 01 78 00 00 01 62 00 00",
              "00 0A 00 01 00 00 01 62 00 00"},  // unknown type
             {"00 00 00 01 04 00 01 61 00 03 00 41 00",
              "00 0C 00 01 04 00 01 61 00 02 00 41"},  // half a unit
             {"00 00 00 02 03 00 01 6C 00 02 00 00 00 00 01 62 00 00",
              "00 0A 00 01 00 00 01 62 00 00"},  // bad nested
         })
        EXPECT_EQ(packed(unpacked(bytes(from))), bytes(expected)) << from;
    // A pair that breaks off or has an impossible size leaves no list at all, even where the head
    // is sound.
    for (const char* from : {
             "00 04 00",
             "00 04 00 01 00 00 02 61",              // the key ends outside
             "00 04 00 01 00 00 01 61 00 02 78",     // the value ends outside
             "00 04 00 01 80 00 01 61 FF FF FF FF",  // so does this one
             "00 04 00 01 01 00 01 61 00 02 00 01",  // an integer of two bytes
         })
        EXPECT_EQ(unpacked(bytes(from)), nullptr) << from;
}

TEST(PackedKVList, NestingHasALimit) {
    std::string bytes = packed(KVListOwner(TKVListCreate()));
    const auto wrap = [](const std::string& inner) {
        const auto number = [](size_t value) { return std::string{char(value >> 8), char(value)}; };
        // The 10 is 4 for the new head and 6 for the pair: type, key length, the key "l" and the
        // value length.
        return number(inner.size() + 10) + number(1) + '\x03' + number(1) + "l" + number(inner.size()) +
               inner;
    };
    // Starting from one empty list, 63 wrappings make 64 levels, the deepest that is read
    // completely.
    for (int depth = 1; depth < max_list_depth; depth++) bytes = wrap(bytes);
    EXPECT_EQ(packed(unpacked(bytes)), bytes);
    // With 6063 wrappings in all the outermost list has 4 + 6063 * 10 = 60634 bytes, so the
    // two-byte lengths written by wrap still hold.
    for (int depth = 0; depth < 6000; depth++) bytes = wrap(bytes);
    int depth = 1;
    const KVListOwner list = unpacked(bytes);
    // The condition steps down a level, so the body is empty. The list at level 64 has lost its
    // pair, which ends the loop.
    for (const TKVList* level = list.get(); (level = TKVListGetListValue(level, "l")); depth++) {
    }
    EXPECT_EQ(depth, max_list_depth);
}

TEST(PackedKVList, CombinesPackedLists) {
    const std::string a = bytes("00 0E 00 01 01 00 01 61 00 04 00 00 00 01");
    const std::string b = bytes("00 0E 00 01 01 00 01 61 00 04 00 00 00 02");
    // Both lists have the key "a": updating replaces the pair and keeps 14 bytes, merging keeps
    // both pairs and gives 4 + 10 + 10 = 24.
    EXPECT_EQ(taken(kv_update_packed_data(a.data(), a.size(), b.data(), b.size()), 14), b);
    EXPECT_EQ(taken(kv_merge_packed_data(a.data(), a.size(), b.data(), b.size()), 24),
              bytes("00 18 00 02") + a.substr(4) + b.substr(4));
    // A second list cut short by a byte counts as absent, a first one cut short leaves nothing to
    // return.
    EXPECT_EQ(taken(kv_merge_packed_data(a.data(), a.size(), b.data(), b.size() - 1), 14), a);
    EXPECT_EQ(taken(kv_merge_packed_data(a.data(), a.size() - 1, b.data(), b.size())), "(none)");
}

// Writes down the calls; a key "stop" ends the walk with 7.
class Recorder : public KVListProcessor {
public:
    std::string calls;

private:
    int note(const char* key, int klen, const std::string& what) {
        calls += std::string(key, klen) + "=" + what + " ";
        return std::string_view(key, klen) == "stop" ? 7 : 0;
    }
    // The comma discards the text and returns 0, which lets the walk go on.
    int OnListBegin(int nodes) override { return calls += "(" + std::to_string(nodes) + " ", 0; }
    int OnString(const char* key, int klen, const char* str, int slen) override {
        return note(key, klen, std::string(str, slen));
    }
    int OnBinary(const char* key, int klen, const void*, int dlen) override {
        return note(key, klen, "binary" + std::to_string(dlen));
    }
    int OnInteger(const char* key, int klen, const void*, int value) override {
        return note(key, klen, std::to_string(value));
    }
    int OnList(const char* key, int klen, const void*, int llen) override {
        return note(key, klen, "list" + std::to_string(llen));
    }
    int OnUnicode(const char* key, int klen, const void*, int slen) override {
        return note(key, klen, "wide" + std::to_string(slen));
    }
    int OnUnknown(const char* key, int klen, const void*, int, int type) override {
        return note(key, klen, "type" + std::to_string(type));
    }
    int OnListEnd() override { return calls += ")", 0; }
};

TEST(KVListWalk, VisitsPackedAndUnpackedLists) {
    Recorder of_packed, of_list, of_empty;
    EXPECT_EQ(KVListProcessData(one_of_each_packed.data(), int(one_of_each_packed.size()), &of_packed), 0);
    EXPECT_EQ(of_packed.calls, "(5 s=xy i=-2 b=binary2 l=list14 u=wide2 )");
    EXPECT_EQ(KVListProcessKVList(one_of_each().get(), &of_list), 0);
    // The same list in memory announces -1 pairs, gives -1 for the nested list and counts four
    // bytes for the wide character instead of two.
    EXPECT_EQ(of_list.calls, "(-1 s=xy i=-2 b=binary2 l=list-1 u=wide4 )");
    EXPECT_EQ(KVListProcessKVList(KVListOwner(TKVListCreate()).get(), &of_empty), 0);
    EXPECT_EQ(of_empty.calls, "(0 )");
}

TEST(KVListWalk, EndsEarly) {
    KVListOwner list(TKVListCreate());
    TKVListAddInt(list.get(), "stop", 1);
    TKVListAddInt(list.get(), "more", 2);
    const std::string whole = packed(list);
    Recorder of_packed, of_list, of_damaged;
    EXPECT_EQ(KVListProcessData(whole.data(), int(whole.size()), &of_packed), 7);
    EXPECT_EQ(KVListProcessKVList(list.get(), &of_list), 7);
    // There is no closing bracket, because OnListEnd isn't called after an early end.
    EXPECT_EQ(of_packed.calls, "(2 stop=1 ");
    EXPECT_EQ(of_list.calls, "(-1 stop=1 ");
    // Eight bytes hold the head, the type, the key length and the first letter of "stop", so the
    // first pair breaks off.
    EXPECT_EQ(KVListProcessData(whole.data(), 8, &of_damaged), KVListBadData);
    EXPECT_EQ(KVListProcessData(whole.data(), 3, &of_damaged), KVListBadArgument);
}

}  // namespace
