/*
 * Checks the plain key-value list: lookup, ownership of values, refused input, removal, merging
 * and scanning. Most tests build a list with integers(), change it, and compare keys(), which
 * gives order and content as one string, so that a lost, doubled or misplaced pair shows at once.
 * Several calls pass a list to itself or a part of it, because the source may then change or be
 * freed during the operation.
 */
#include "foundation/lists/kvlist.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Numbers follow their key directly, so a=1 and b=2 give "a1 b2 "; pairs of other types show their
// key alone.
std::string keys(const TKVList* list) {
    std::string result;
    for (const TKVPair* pair = list->list; pair; pair = pair->kv_next)
        result += std::string(pair->key) +
                  (pair->type == KVTypeInt ? std::to_string(pair->_value._int_value) : "") + " ";
    return result;
}

KVListOwner integers(std::initializer_list<std::pair<const char*, int>> pairs) {
    KVListOwner list(TKVListCreate());
    for (auto [key, value] : pairs) TKVListAddInt(list.get(), key, value);
    return list;
}

// The typed getters pass over pairs of another type: Port is first a string and then a number, and
// asking for the number gives 81. A missing pair is reported as not found, a null list or key as
// an error.
TEST(KVList, FindsTheFirstPairOfKeyAndType) {
    KVListOwner list(TKVListCreate());
    TKVListAddString(list.get(), "Port", "80");
    TKVListAddInt(list.get(), "Port", 81);
    TKVListAddInt(list.get(), "log-level", 3);
    TKVResult result;
    EXPECT_EQ(TKVListGetPair(list.get(), "Port")->type, KVTypeString);
    EXPECT_EQ(TKVListGetIntValue(list.get(), "Port", &result), 81);
    EXPECT_EQ(result, KVResultSuccessful);
    EXPECT_EQ(TKVListGetIntValue(list.get(), "port", &result), 0);
    EXPECT_EQ(result, KVResultNotFound);
    EXPECT_EQ(TKVListGetStringValue(nullptr, "port", &result), nullptr);
    EXPECT_EQ(result, KVResultError);

    int code;
    // This lookup ignores case and also takes a hyphen and an underscore as equal. The getters
    // ending in U ignore only case, which is why LOG_LEVEL is not found below.
    EXPECT_STREQ(TKVListGetPairIC(list.get(), "LOG_LEVEL", &code)->key, "log-level");
    EXPECT_EQ(TKVListGetIntValueU(list.get(), "PORT", &code), 81);
    EXPECT_EQ(code, KVResultSuccessful);
    EXPECT_STREQ(TKVListGetStringValueU(list.get(), "PORT"), "80");
    EXPECT_EQ(TKVListGetIntValueU(list.get(), "LOG_LEVEL", &code), 0);
    EXPECT_EQ(code, KVResultNotFound);
    EXPECT_EQ(TKVListGetListValueU(list.get(), nullptr, &code), nullptr);
    EXPECT_EQ(code, KVResultError);
}

TEST(KVList, CopiesValuesAndRefusesNonsense) {
    KVListOwner list(TKVListCreate());
    KVListOwner nested = integers({{"x", 1}});
    EXPECT_EQ(TKVListAddList(list.get(), "copy", nested.get()), 1);
    // Inserting hands over the list itself, hence release(); adding, as above, copies it and
    // leaves the caller's untouched.
    EXPECT_EQ(TKVListInsertList(list.get(), "own", nested.release()), 1);
    // The copy is made before the new pair is linked, so it holds copy and own but not itself.
    EXPECT_EQ(TKVListAddList(list.get(), "itself", list.get()), 1);
    EXPECT_EQ(TKVListGetIntValue(TKVListGetListValue(list.get(), "copy"), "x"), 1);
    EXPECT_EQ(keys(TKVListGetListValue(list.get(), "itself")), "copy own ");

    EXPECT_EQ(TKVListAddBinary(list.get(), "empty", "x", 0), 1);
    EXPECT_EQ(TKVListGetBinaryValue(list.get(), "empty"), nullptr);
    // The last character needs two units: nothing of it may be lost.
    EXPECT_EQ(TKVListAddUnicode(list.get(), "wide", L"a\u20AC\U0001F600"), 1);
    // U+1F600 is stored as two 16-bit units: less 0x10000 it is 0xF600, whose upper ten bits 0x3D
    // give D83D and lower ten 0x200 give DE00. With the first two characters that makes four
    // units, or 8 bytes.
    EXPECT_EQ(TKVListGetUnicodeValue(list.get(), "wide"), std::wstring({L'a', 0x20AC, 0xD83D, 0xDE00}));
    EXPECT_EQ(TKVListBinaryLength(TKVListGetPair(list.get(), "wide")), 8);

    // Each refused call below must leave the list as it was.
    const std::string before = keys(list.get());
    EXPECT_EQ(TKVListAddString(list.get(), "", "x"), -1);
    EXPECT_EQ(TKVListAddString(list.get(), "a", nullptr), -1);
    EXPECT_EQ(TKVListAddBinary(list.get(), "a", "x", -5), -1);
    // A list that owned itself would have no end when walked or freed.
    EXPECT_EQ(TKVListInsertList(list.get(), "a", list.get()), -1);
    EXPECT_EQ(add_kv_pair_to_kv_list(list.get(), "a", 5, "x", 1), -1);
    EXPECT_EQ(add_kv_pair_to_kv_list(list.get(), "a", KVTypeString, "x", -1), -1);
    EXPECT_EQ(keys(list.get()), before);
    // Here success is 0, not 1, and an empty key is accepted, unlike in TKVListAddString. The
    // number travels in the pointer argument itself.
    EXPECT_EQ(add_kv_pair_to_kv_list(list.get(), "", KVTypeInt, reinterpret_cast<void*>(7), 0), 0);
    EXPECT_EQ(TKVListGetIntValue(list.get(), ""), 7);
    // As a walk hands out a list in memory.
    EXPECT_EQ(add_kv_pair_to_kv_list(list.get(), "nested", KVTypeList, integers({{"n", 1}}).get(), -1), 0);
    // The source was a temporary that is gone by now, so the list must hold a copy.
    EXPECT_EQ(keys(TKVListGetListValue(list.get(), "nested")), "n1 ");
    EXPECT_EQ(add_kv_pair_to_kv_list(list.get(), "nested", KVTypeList, nullptr, -1), -1);
}

TEST(KVList, RemovesUpdatesAndMerges) {
    KVListOwner list = integers({{"a", 1}, {"b", 2}, {"a", 3}, {"c", 4}});
    KVListOwner news = integers({{"a", 9}});
    // Both pairs named a are removed before a9 is appended, so the new value stands at the end and
    // not in the old place.
    update_kv_list(list.get(), news.get());
    EXPECT_EQ(keys(list.get()), "b2 c4 a9 ");
    // Merging only appends, which leaves two equal pairs. Merging or updating a list with itself
    // changes nothing.
    merge_kv_list(list.get(), news.get());
    merge_kv_list(list.get(), list.get());
    update_kv_list(list.get(), list.get());
    EXPECT_EQ(keys(list.get()), "b2 c4 a9 a9 ");

    // Unlinks the first match only and passes it to the caller, who must free it.
    TKVListFreePair(TKVListExtract(list.get(), "a"));
    EXPECT_EQ(keys(list.get()), "b2 c4 a9 ");
    // The key given here belongs to the pair being deleted, so it must not be read after the pair
    // is freed.
    EXPECT_EQ(TKVListDeletePair(list.get(), list->tail->key), 1);
    EXPECT_EQ(TKVListDeletePair(list.get(), "a"), 0);
    EXPECT_EQ(TKVListDeletePair(nullptr, "a"), 0);
    // Shows that the tail was moved back when the last pair went; otherwise d would be linked to
    // freed memory.
    TKVListAddInt(list.get(), "d", 5);
    EXPECT_EQ(keys(list.get()), "b2 c4 d5 ");

    TKVListAddList(list.get(), "section", integers({{"b", 6}, {"section", 7}}).get());
    // The source is itself the value of a pair that the update removes, as it contains the key
    // section. Its pairs have to be secured before that removal frees them.
    update_kv_list(list.get(), TKVListGetListValue(list.get(), "section"));
    EXPECT_EQ(keys(list.get()), "c4 d5 b6 section7 ");
}

// The position of the scan is kept in the list, so a removal can correct it: once b is gone, c
// comes next. Emptying the list ends the scan.
TEST(KVList, ScanSurvivesTheRemovalOfAnyPair) {
    KVListOwner list = integers({{"a", 1}, {"b", 2}, {"c", 3}});
    TKVListInitScanLoop(list.get());
    TKVListNextPair(list.get());
    TKVListDeletePair(list.get(), "a");
    TKVListDeletePair(list.get(), "b");  // the one that comes next
    EXPECT_STREQ(TKVListKey(TKVListNextPair(list.get())), "c");
    EXPECT_EQ(TKVListNextPair(list.get()), nullptr);
    TKVListDeleteAll(list.get());
    EXPECT_EQ(TKVListNextPair(list.get()), nullptr);
}

}  // namespace
