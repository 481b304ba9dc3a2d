/*
 * Runs tables of small lists, written as text, through the updating, diffing and comparing of
 * cfg_kvlist_processor. Results of updates and diffs are turned back into text before they are
 * checked, so the order of pairs counts as well as their values. Wide texts have a test of their
 * own, with lists built by calls. Lists are held by owners, except while a function under test may
 * replace or create them.
 */
#include "configuration/items/cfgkvlist.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "foundation/lists/kvlist.h"

namespace {

// Lists in their text form, but with single quotes.
KVListOwner list(std::string text) {
    // No list at all, as opposed to "()", a list without pairs. The two mean different things to
    // an update, so the tables need both.
    if (text == "NULL") return nullptr;
    std::replace(text.begin(), text.end(), '\'', '"');
    return KVListOwner(TKVListFromString(text.c_str()));
}

std::string text(const kv_list* list) {
    // The text comes from TKVListToString and is released with std::free. A null list has to come
    // out as "NULL" for the tables to match.
    const std::unique_ptr<char, decltype(&std::free)> form(TKVListToString(list), std::free);
    std::string text = form.get();
    std::replace(text.begin(), text.end(), '"', '\'');
    return text;
}

TEST(KeyValueUpdate, DeletesThenAddsThenChanges) {
    // The columns follow the arguments of update(), not the order of the steps. In the first case
    // with sections, 'b' is deleted, 'c'=3 is added, and 'a' is then replaced by 4 and so moves
    // behind 'c'.
    const struct {
        const char *present, *added, *changed, *deleted, *expected;
    } cases[] = {
        {"('a'=1)", "NULL", "NULL", "NULL", "('a'=1)"},
        {"NULL", "NULL", "('a'=1)", "('a'=1)", "NULL"},
        {"NULL", "()", "NULL", "NULL", "()"},
        // An empty list of deletions deletes all; what is added then can be changed at once.
        {"('a'=1)", "NULL", "NULL", "()", "NULL"},
        {"('a'=1)", "('b'=2)", "('b'=3)", "()", "('b'=3)"},
        // Emptied key by key, the list stays.
        {"('a'=1,'b'='x')", "NULL", "NULL", "('a'=0,'b'=0)", "()"},
        // A present number becomes 0; whatever is replaced moves to the end, and all pairs of its key go.
        {"('a'=1,'b'=2,'a'=3)", "('a'=1)", "NULL", "NULL", "('b'=2,'a'=0)"},
        {"('a'='x','b'=2)", "NULL", "('a'='x','c'=1)", "NULL", "('b'=2,'a'='x')"},
        {"('a'=1,'b'=2)", "NULL", "('a'='1')", "NULL", "('b'=2,'a'='1')"},
        // Sections are gone into.
        {"('s'=('a'=1,'b'=2))", "('s'=('c'=3))", "('s'=('a'=4))", "('s'=('b'=0))", "('s'=('c'=3,'a'=4))"},
        {"('s'=('a'=1),'t'=5)", "NULL", "NULL", "('s'=('a'=0))", "('t'=5)"},
        {"('s'=('a'=1),'t'=5)", "NULL", "NULL", "('s'=())", "('t'=5)"},
        {"('s'=('a'=1),'t'=5)", "NULL", "NULL", "('s'='plain')", "('t'=5)"},
        {"('s'='plain')", "('s'=('a'=1))", "NULL", "NULL", "('s'=('a'=1))"},
    };
    for (const auto& c : cases) {
        // Given up by its owner because update() may free the list and set the pointer to null or
        // to another list. An owner still holding the old address would free it again. What comes
        // out gets a new owner below.
        kv_list* present = list(c.present).release();
        const KVListOwner added = list(c.added), changed = list(c.changed), deleted = list(c.deleted);
        cfg_kvlist_processor::update(present, added.get(), changed.get(), deleted.get());
        const KVListOwner updated(present);
        EXPECT_EQ(text(updated.get()), c.expected);
    }
}

TEST(KeyValueDiff, TellsWhatWasAddedChangedAndDeleted) {
    const struct {
        const char *before, *after, *added, *changed, *deleted;
    } cases[] = {
        {"NULL", "()", "NULL", "NULL", "NULL"},
        {"('a'=1,'b'=2)", "('b'=2,'a'=1)", "NULL", "NULL", "NULL"},
        {"NULL", "('a'=1)", "('a'=1)", "NULL", "NULL"},
        {"('a'=1)", "NULL", "NULL", "NULL", "()"},
        // A number that became 0 travels as what it was.
        {"('a'=1,'b'='x')", "('a'=0,'c'=5)", "('c'=5)", "('a'=1)", "('b'='x')"},
        {"('a'=1,'b'='x')", "('a'='1','b'='y')", "NULL", "('a'='1','b'='y')", "NULL"},
        {"('s'=('k'=1,'l'=1),'t'=('x'=1))", "('s'=('l'=2,'m'=1))", "('s'=('m'=1))", "('s'=('l'=2))",
         "('s'=('k'=1),'t'=())"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.after);
        const KVListOwner before = list(c.before), after = list(c.after);
        // They must start as null: a list that stays null is how the diff says it has nothing of
        // that sort, and the table expects "NULL" there.
        kv_list *added = nullptr, *changed = nullptr, *deleted = nullptr;
        const bool differs = cfg_kvlist_processor::diff(before.get(), after.get(), added, changed, deleted);
        // Taken over before the checks, so the lists are freed however these turn out. The raw
        // pointers stay good for reading meanwhile.
        const KVListOwner own_added(added), own_changed(changed), own_deleted(deleted);
        EXPECT_EQ(text(added), c.added);
        EXPECT_EQ(text(changed), c.changed);
        EXPECT_EQ(text(deleted), c.deleted);
        // The result and the lists must agree: true exactly when at least one list was made.
        EXPECT_EQ(differs, added || changed || deleted);
    }
}

TEST(KeyValueUpdate, LeavesWideTextsAlone) {
    const KVListOwner given(TKVListCreate());
    TKVListAddUnicode(given.get(), "w", L"new");
    kv_list* present = TKVListCreate();
    TKVListAddUnicode(present, "w", L"old");
    TKVListAddInt(present, "n", 1);
    // One list serves as additions, changes and deletions at once, so each of the three steps
    // meets a wide text under a key that is present and has to leave it.
    cfg_kvlist_processor::update(present, given.get(), given.get(), given.get());
    cfg_kvlist_processor::update(present, given.get(), nullptr, nullptr);
    EXPECT_STREQ(TKVListGetUnicodeValue(present, "w"), L"old");
    // With the key gone, the same addition finds nothing to spare and appends its pair.
    TKVListDeletePair(present, "w");
    cfg_kvlist_processor::update(present, given.get(), nullptr, nullptr);
    EXPECT_STREQ(TKVListGetUnicodeValue(present, "w"), L"new");
    // The three characters of "new" count for two each, 3 * 2 = 6, with nothing for an end mark.
    EXPECT_EQ(TKVListGetPair(present, "w")->length, 6);
    TKVListFree(present);
}

// The exact results are checked, not just equal or unequal: a missing key gives -1 and another
// type 1. In the case with 'a' twice, only the way back from `b` to `a` meets the second pair, and
// 2 against 1 gives 1.
TEST(KeyValueComparison, GoesByKeyAndType) {
    const struct {
        const char *a, *b;
        int result;
    } cases[] = {
        {"NULL", "()", 0},
        {"NULL", "('a'=1)", -1},
        {"('a'=1,'s'=('b'=2,'c'=3))", "('s'=('c'=3,'b'=2),'a'=1)", 0},
        {"('a'=1)", "('a'='1')", 1},
        {"('a'=1)", "('a'=2)", -1},
        {"('a'=1)", "('a'=1,'a'=2)", 1},
        {"('a'=1,'b'=1)", "('a'=1)", -1},
    };
    for (const auto& c : cases) {
        const KVListOwner a = list(c.a), b = list(c.b);
        EXPECT_EQ(cfg_kvlist_processor::compare(a.get(), b.get()), c.result) << c.b;
    }
}

}  // namespace
