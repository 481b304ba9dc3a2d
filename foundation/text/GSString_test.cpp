/*
 * Checks the string through its public interface, including what callers normally don't notice:
 * whether two strings share a block. Equal addresses from CStr show sharing, and nRefs shows how
 * many strings take part. Most tests run in the C locale; those on multibyte text use a fixture
 * that switches the locale and back.
 */
#include "foundation/text/GSString.h"

#include <gtest/gtest.h>

#include <clocale>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace {

TEST(GSString, CopiesShareTheirTextUntilOneChanges) {
    const CGSString first("abc");
    CGSString copy = first;
    EXPECT_EQ(copy.CStr(), first.CStr());
    EXPECT_EQ(first.GetData()->nRefs, 2);
    copy += 'd';
    EXPECT_STREQ(copy, "abcd");
    EXPECT_STREQ(first, "abc");
    EXPECT_EQ(first.GetData()->nRefs, 1);
    // Left(5) covers all of "abc", so the string itself is returned, block included.
    EXPECT_EQ(first.Left(5).CStr(), first.CStr());
    copy = first;
    copy.SetAt(0, 'X');
    EXPECT_STREQ(first, "abc");
    // The block is the string's own and has room for 3, so "bc" moves to the front within it.
    copy = copy.CStr() + 1;  // a part of its own text
    EXPECT_STREQ(copy, "bc");
    // Four characters don't fit into the room of 3, so the source must outlive the move to a new
    // block.
    copy += copy;
    EXPECT_STREQ(copy, "bcbc");
}

TEST(GSString, EmptyTextsAreOne) {
    const char* nothing = nullptr;
    const CGSString abc("abc");
    CGSString emptied = abc;
    emptied.Empty();
    // Each way to make an empty text must end at the static block: null, zero or negative lengths,
    // a slice past the end, Empty and an empty sum.
    for (const CGSString& text : {CGSString(nothing), CGSString(""), CGSString('x', 0), CGSString(abc, -1),
                                  abc.Mid(10), emptied, CGSString() + nothing, CGSString(L"")})
        EXPECT_EQ(text.CStr(), GCSSGetEmptyString().CStr());
    // Asking for room must give this string a block of its own, or the 'a' would show up in all
    // empty strings.
    CGSString written;
    written.ReleaseBuffer();
    *written.GetBuffer(1) = 'a';
    written.ReleaseBuffer(1);
    EXPECT_STREQ(written, "a");
    EXPECT_TRUE(GCSSGetEmptyString().IsEmpty());
}

TEST(GSString, LockedTextIsNotShared) {
    CGSString locked("abc");
    char* buffer = locked.LockBuffer();
    CGSString copy = locked;
    EXPECT_NE(copy.CStr(), buffer);
    EXPECT_EQ(copy.GetData()->nRefs, 1);
    // The new text fits and is written in place, so `buffer` stays valid while locked.
    locked = CGSString("xy");
    EXPECT_EQ(locked.CStr(), buffer);
    EXPECT_STREQ(buffer, "xy");
    locked.UnlockBuffer();
    copy = locked;
    EXPECT_EQ(copy.CStr(), buffer);
    // The shared block has room for 3 with 2 in use; `copy` moves to one of exactly 2.
    copy.FreeExtra();
    EXPECT_EQ(copy.GetAllocLength(), 2);
}

TEST(GSString, SlicesAndSearches) {
    const CGSString text("abcdef");
    EXPECT_STREQ(text.Mid(1, 100), "bcdef");
    EXPECT_STREQ(text.Mid(-3, 2), "ab");
    EXPECT_STREQ(text.Left(-1), "");
    EXPECT_STREQ(text.Right(2), "ef");
    EXPECT_STREQ(text.SpanExcluding("fd"), "abc");
    EXPECT_STREQ(text.SpanIncluding("cab"), "abc");
    EXPECT_EQ(text.Find('c'), 2);
    EXPECT_EQ(text.Find('c', 3), -1);
    EXPECT_EQ(text.Find('c', 6), -1);
    EXPECT_EQ(text.Find("cd", 1), 2);
    EXPECT_EQ(text.Find("", 6), 6);
    EXPECT_EQ(text.Find("b", 7), -1);
    EXPECT_EQ(CGSString("a/b/c").ReverseFind('/'), 3);
    EXPECT_EQ(text.FindOneOf("xdc"), 2);
    EXPECT_EQ(text.Compare(nullptr), 1);
    EXPECT_TRUE(text == "abcdef" && text == CGSString("abcdef") && text != "abc");
}

TEST(GSString, IsSortedByItsTextAndAPointerIntoItByAddress) {
    const std::set<CGSString> words = {"b", "a", "b"};
    EXPECT_EQ(words.size(), 2u);
    EXPECT_STREQ(*words.begin(), "a");
    const CGSString text("ba");
    // By text "ba" would come after "a". The comparison template takes two strings only, so here
    // the string turns into a pointer, and offset 0 lies before offset 1.
    EXPECT_TRUE(text < text.CStr() + 1);
}

TEST(GSString, Edits) {
    CGSString text("aaaa");
    EXPECT_EQ(text.Replace("aa", "b"), 2);
    EXPECT_STREQ(text, "bb");
    EXPECT_EQ(text.Replace("", "x"), 0);
    EXPECT_EQ(text.Replace('b', 'c'), 2);
    EXPECT_EQ(text.Replace("c", "long "), 2);
    EXPECT_STREQ(text, "long long ");
    text = "hello";
    EXPECT_EQ(text.Remove('l'), 2);
    EXPECT_STREQ(text, "heo");
    EXPECT_EQ(text.Insert(99, "z"), 4);
    EXPECT_EQ(text.Insert(-1, '>'), 5);
    EXPECT_STREQ(text, ">heoz");
    EXPECT_EQ(text.DeleteChars(1, 2), 5);
    EXPECT_STREQ(text, ">oz");
    EXPECT_EQ(text.DeleteChars(2, 99), 3);
    EXPECT_STREQ(text, ">o");
    // Zero bytes inside the text don't end a replacement: 5 bytes, with two of them doubled, make
    // 7.
    const CGSString zeros("a\0b\0b", 5);
    text = zeros;
    EXPECT_EQ(text.Replace("b", "cc"), 2);
    EXPECT_EQ(text.GetLength(), 7);
}

TEST(GSString, Trims) {
    CGSString text("  x ");
    text.TrimLeft();
    EXPECT_STREQ(text, "x ");
    text.TrimRight();
    EXPECT_STREQ(text, "x");
    text = "a.b..";
    text.TrimRight(".");
    EXPECT_STREQ(text, "a.b");
    // An empty set trims nothing, so the 'a' is still there for the next call.
    text.TrimLeft("");
    text.TrimLeft('a');
    EXPECT_STREQ(text, ".b");
}

TEST(GSString, Hash) {
    EXPECT_EQ(CGSString("ab").GetHashNumber(), 971u);
    EXPECT_EQ(CGSString("\xFF").GetHashNumber(), UINT64_MAX);
    EXPECT_EQ(CGSString().GetHashNumber(), 0u);
}

TEST(GSString, FormatsAsTheCLibraryDoesAlsoFromItsOwnText) {
    CGSString text;
    text.Format("%*.*f|%s|%lld", 5, 2, 3.14159, "x", 1LL << 40);
    EXPECT_STREQ(text, " 3.14|x|1099511627776");
    // The arguments point into the text that is being replaced, so the result must be complete
    // before the old block changes.
    text.Format("%s and %s", text.CStr(), text.CStr());
    EXPECT_EQ(text.GetLength(), 21 + 5 + 21);
    // 1e300 has 301 digits before the point; the point and 400 decimals add 401.
    EXPECT_EQ(CGSString::FormatString("%.400f", 1e300).GetLength(), 301 + 401);
}

class GSStringInUtf8 : public testing::Test {
protected:
    void SetUp() override {
        if (!setlocale(LC_CTYPE, "C.UTF-8")) GTEST_SKIP() << "the locale C.UTF-8 is missing";
    }
    // The locale belongs to the whole process, so it is put back for the tests that follow.
    void TearDown() override { setlocale(LC_CTYPE, "C"); }
};

TEST_F(GSStringInUtf8, WideTextIsKeptWhole) {
    EXPECT_STREQ(CGSString(L"\u20ac\U0001F600\u20ac"), "\u20ac\U0001F600\u20ac");
}

TEST_F(GSStringInUtf8, TrimmingDoesNotSplitCharacters) {
    CGSString text("\u00e8\u00e9");  // C3 A8 C3 A9
    text.TrimRight("\u00e9");
    EXPECT_STREQ(text, "\u00e8");
    // The two characters share their first byte, C3. Trimming byte by byte would take it from the
    // one that must stay.
    text.TrimLeft("\u00e9");
    EXPECT_STREQ(text, "\u00e8");
}

TEST(GSString, CopiesLiveOnOtherThreads) {
    const CGSString shared("shared text");
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([copy = shared]() mutable {
            for (int round = 0; round < 2000; round++) {
                CGSString own = copy;
                own += 'x';
                // Cuts the 'x' off again, which gives `copy` a block of its own and lets go of the
                // one shared with the other threads.
                copy = own.Left(11);
            }
            EXPECT_STREQ(copy, "shared text");
        });
    for (auto& thread : threads) thread.join();
    // The threads' copies are gone after the joins, so a higher count would mean a lost decrement.
    EXPECT_EQ(shared.GetData()->nRefs, 1);
}

}  // namespace
