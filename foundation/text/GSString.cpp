/*
 * Keeps strings in blocks of a header, the characters and a closing zero, and copies a block only
 * when a string that shares it changes. A string holds just a pointer to its first character;
 * count, length and room are found by stepping back to the header. Writers go through assign,
 * append or GetBuffer, which ask is_writable whether the block may be changed in place and
 * otherwise give the string a block of its own. Trims, slices and replacements work on views or a
 * temporary std::string and store just the finished text.
 */
#include "foundation/text/GSString.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include <new>
#include <string>
#include <utility>

#include "foundation/text/gprintf.h"
#include "foundation/text/text.h"

using quorvane::narrow;
using quorvane::text;

namespace {

// Shared by all empty strings; never counted, written or freed.
struct EmptyBlock {
    // The count of -1 sends operator= down its copying path for an empty source, so this count
    // never changes.
    CGSStringData data = {{-1}, 0, 0};
    char text[1] = "";
};
// Initialized before any code runs, so global strings in other files can be built in any order.
constinit EmptyBlock empty_block;

CGSStringData* data_of(char* text) {
    return reinterpret_cast<CGSStringData*>(text) - 1;
}

void set_length(char* text, size_t length) {
    data_of(text)->nDataLength = static_cast<long>(length);
    text[length] = '\0';
}

// A block of its own for `size` characters, all of them in use.
char* new_block(size_t size) {
    if (size == 0) return empty_block.text;
    void* block = ::operator new(sizeof(CGSStringData) + size + 1);
    char* text = reinterpret_cast<char*>(new (block) CGSStringData{{1}, 0, static_cast<long>(size)} + 1);
    // This zero at the end of the room stays as long as callers write within the room, and so
    // bounds the strlen in ReleaseBuffer.
    set_length(text, size);
    return text;
}

// A count of 1 falls to 0 and a locked block's -1 to -2, so both are freed by their one owner; 2
// falls to 1 and the block lives on. As the step is atomic, just one of several threads sees the
// last count.
void release_block(char* text) {
    if (text != empty_block.text && --data_of(text)->nRefs <= 0) ::operator delete(data_of(text));
}

// True when the block belongs to one string, which may write up to `size` characters into it.
bool is_writable(char* text, size_t size) {
    // A locked block, with -1, passes too, as it has one owner. A count of 1 can't rise meanwhile
    // on another thread, since a new sharer would have to copy this very string.
    const CGSStringData* data = data_of(text);
    return text != empty_block.text && data->nRefs <= 1 && static_cast<size_t>(data->nAllocLength) >= size;
}

// The character that `text` begins with: one byte, or two in the encodings that have such characters.
std::string_view first_character(std::string_view text) {
    // `text` must not be empty. Bytes from 0x80 up are judged by the locale; when mbrlen finds an
    // invalid or longer sequence, one byte is taken, so the loops below still advance.
    if (static_cast<signed char>(text[0]) >= 0) return text.substr(0, 1);
    mbstate_t state = {};
    return text.substr(0, mbrlen(text.data(), std::min<size_t>(text.size(), 2), &state) == 2 ? 2 : 1);
}

bool is_space(std::string_view character) {
    return isspace(static_cast<unsigned char>(character[0]));
}

// Looks for the whole character, so one byte of a two-byte character is not enough. The set is
// held as a view and must outlive the predicate; an empty set matches nothing.
auto is_one_of(std::string_view set) {
    return [set](std::string_view character) { return set.find(character) != set.npos; };
}

template <class Predicate>
std::string_view without_leading(std::string_view text, Predicate unwanted) {
    while (!text.empty() && unwanted(first_character(text))) text.remove_prefix(first_character(text).size());
    return text;
}

// Walks from the front, as characters can't be told from behind.
template <class Predicate>
std::string_view without_trailing(std::string_view text, Predicate unwanted) {
    // Moves past each character worth keeping: for "a.b.." without "." it goes to 1, then 3, and
    // the last two dots leave it there.
    size_t end = 0;
    for (size_t at = 0; at < text.size();) {
        const std::string_view character = first_character(text.substr(at));
        at += character.size();
        if (!unwanted(character)) end = at;
    }
    return text.substr(0, end);
}

int position(const char* found, const char* text) {
    return found ? static_cast<int>(found - text) : -1;
}

}  // namespace

CGSString::CGSString() : m_pchData(empty_block.text) {}
// Starts as the empty text, since assign reads the header of the block that the string already
// has.
CGSString::CGSString(std::string_view text) : CGSString() {
    assign(text);
}
CGSString::CGSString(const CGSString& other) : CGSString() {
    *this = other;
}
CGSString::CGSString(char ch, int nRepeat) : CGSString(std::string(std::max(nRepeat, 0), ch)) {}
CGSString::CGSString(const char* text) : CGSString(std::string_view(::text(text))) {}
CGSString::CGSString(const char* text, int nLength)
    : CGSString(std::string_view(::text(text), text ? std::max(nLength, 0) : 0)) {}
CGSString::CGSString(const unsigned char* text, int nLength)
    : CGSString(reinterpret_cast<const char*>(text), nLength) {}
CGSString::CGSString(const wchar_t* text) : CGSString(narrow(text)) {}
CGSString::~CGSString() {
    release_block(m_pchData);
}

// Shares the other's text, unless one of the two has locked its own.
CGSString& CGSString::operator=(const CGSString& other) {
    if (m_pchData == other.m_pchData) return *this;
    // The static block has -1 as well but is no lock, so an empty string can start to share.
    const bool locked = GetData()->nRefs < 0 && m_pchData != empty_block.text;
    if (locked || other.GetData()->nRefs < 0) {
        // Copies the characters. A locked string takes them in place if they fit, so that the
        // pointer from LockBuffer stays good; a locked source may still be written to by its
        // owner.
        assign(other.CStr());
    } else {
        ++other.GetData()->nRefs;
        release_block(std::exchange(m_pchData, other.m_pchData));
    }
    return *this;
}

CGSString& CGSString::operator=(const char* text) {
    return assign(::text(text)), *this;
}
CGSString& CGSString::operator=(char ch) {
    return assign({&ch, 1}), *this;
}
CGSString& CGSString::operator=(const wchar_t* text) {
    return assign(narrow(text)), *this;
}
CGSString& CGSString::operator+=(const CGSString& text) {
    return append(text.view()), *this;
}
CGSString& CGSString::operator+=(const char* text) {
    return append(::text(text)), *this;
}
CGSString& CGSString::operator+=(char ch) {
    return append({&ch, 1}), *this;
}

CGSString CGSString::concatenate(std::string_view a, std::string_view b) {
    CGSString result;
    result.m_pchData = new_block(a.size() + b.size());
    a.copy(result.m_pchData, a.size());
    b.copy(result.m_pchData + a.size(), b.size());
    return result;
}

CGSString operator+(const CGSString& a, const CGSString& b) {
    return CGSString::concatenate(a.view(), b.view());
}
CGSString operator+(const CGSString& a, const char* b) {
    return CGSString::concatenate(a.view(), text(b));
}
CGSString operator+(const char* a, const CGSString& b) {
    return CGSString::concatenate(text(a), b.view());
}
CGSString operator+(const CGSString& a, char b) {
    return CGSString::concatenate(a.view(), {&b, 1});
}
CGSString operator+(char a, const CGSString& b) {
    return CGSString::concatenate({&a, 1}, b.view());
}

// Replaces the whole text, in place when the block is this string's own and has room. The new text may be a
// part of the old one.
void CGSString::assign(std::string_view text) {
    if (is_writable(m_pchData, text.size())) {
        memmove(m_pchData, text.data(), text.size());
        set_length(m_pchData, text.size());
    } else {
        // Copied before the release, which may free the block that `text` points into.
        char* block = new_block(text.size());
        text.copy(block, text.size());
        release_block(std::exchange(m_pchData, block));
    }
}

void CGSString::append(std::string_view text) {
    const size_t length = GetData()->nDataLength;
    if (text.empty()) return;
    // New blocks have no spare room, so appending to a full one copies the whole text. Room
    // reserved with GetBuffer avoids that.
    if (is_writable(m_pchData, length + text.size())) {
        memmove(m_pchData + length, text.data(), text.size());
        set_length(m_pchData, length + text.size());
    } else {
        // `longer` takes the old block and releases it at the end of this scope, after `text`,
        // perhaps a part of it, has been copied.
        CGSString longer = concatenate(view(), text);
        std::swap(m_pchData, longer.m_pchData);
    }
}

void CGSString::Empty() {
    // A locked string keeps its block and is emptied in place; another one just lets go of its
    // block, which its copies keep.
    if (GetData()->nRefs < 0)
        assign("");
    else
        release_block(std::exchange(m_pchData, empty_block.text));
}

void CGSString::SetAt(int nIndex, char ch) {
    if (nIndex >= 0 && nIndex < GetLength()) GetBuffer(0)[nIndex] = ch;
}

int CGSString::Compare(const char* text) const {
    return text ? strcmp(m_pchData, text) : 1;
}
int CGSString::Collate(const char* text) const {
    return text ? strcoll(m_pchData, text) : 1;
}
bool operator==(const CGSString& a, const CGSString& b) {
    return a.Compare(b.CStr()) == 0;
}
bool operator==(const CGSString& a, const char* b) {
    return a.Compare(b) == 0;
}

// Bytes count as signed whatever char is on the platform, and the sum wraps at 64 bits: "ab" gives
// 97 * 9 + 98 = 971, and the byte 0xFF alone counts as -1 and gives 2^64 - 1.
uint64_t CGSString::GetHashNumber() const {
    uint64_t hash = 0;
    for (const char c : view()) hash = hash * 9 + static_cast<uint64_t>(int64_t{static_cast<signed char>(c)});
    return hash;
}
// The hash is unsigned, so the result lies from 0 to base - 1. A base below 1 gives 0 instead of a
// division by zero.
long CGSString::operator%(long base) const {
    return base > 0 ? static_cast<long>(GetHashNumber() % static_cast<uint64_t>(base)) : 0;
}

int CGSString::Find(char ch, int nStart) const {
    return nStart < GetLength() ? position(strchr(m_pchData + nStart, ch), m_pchData) : -1;
}
// Unlike the search for one character, this may start at the very end, so that an empty lpszSub is
// found there: in "abcdef" from 6, at 6.
int CGSString::Find(const char* lpszSub, int nStart) const {
    return lpszSub && nStart <= GetLength() ? position(strstr(m_pchData + nStart, lpszSub), m_pchData) : -1;
}
int CGSString::ReverseFind(char ch) const {
    return position(strrchr(m_pchData, ch), m_pchData);
}
int CGSString::FindOneOf(const char* lpszCharSet) const {
    return position(strpbrk(m_pchData, text(lpszCharSet)), m_pchData);
}

CGSString CGSString::Mid(int nFirst, int nCount) const {
    const size_t first = std::clamp(nFirst, 0, GetLength());
    const std::string_view part = view().substr(first, std::max(nCount, 0));
    // When nothing is cut off, the result is a copy of this string and shares its block, unless
    // that is locked.
    return part.size() == view().size() ? *this : CGSString(part);
}
CGSString CGSString::Mid(int nFirst) const {
    return Mid(nFirst, INT_MAX);
}
CGSString CGSString::Left(int nCount) const {
    return Mid(0, nCount);
}
CGSString CGSString::Right(int nCount) const {
    // In a text of 6, a count of 2 starts at 4, a negative one at 6 and one of 99 at 0.
    return Mid(GetLength() - std::clamp(nCount, 0, GetLength()));
}
CGSString CGSString::SpanIncluding(const char* lpszCharSet) const {
    return Left(static_cast<int>(strspn(m_pchData, text(lpszCharSet))));
}
CGSString CGSString::SpanExcluding(const char* lpszCharSet) const {
    return Left(static_cast<int>(strcspn(m_pchData, text(lpszCharSet))));
}

// With nothing trimmed there is no assign, so a shared block stays shared.
void CGSString::keep(std::string_view part) {
    if (part.size() < view().size()) assign(part);
}
void CGSString::TrimLeft() {
    keep(without_leading(view(), is_space));
}
void CGSString::TrimRight() {
    keep(without_trailing(view(), is_space));
}
void CGSString::TrimLeft(char ch) {
    keep(without_leading(view(), is_one_of({&ch, 1})));
}
void CGSString::TrimRight(char ch) {
    keep(without_trailing(view(), is_one_of({&ch, 1})));
}
void CGSString::TrimLeft(const char* lpszCharSet) {
    keep(without_leading(view(), is_one_of(text(lpszCharSet))));
}
void CGSString::TrimRight(const char* lpszCharSet) {
    keep(without_trailing(view(), is_one_of(text(lpszCharSet))));
}

int CGSString::replace_all(std::string_view old_text, std::string_view new_text) {
    std::string result;
    int count = 0;
    // `old_text` must not be empty, or this wouldn't advance; Replace sees to that. Going on by
    // whole characters, a match can't start at the second byte of a two-byte one. Replaced text
    // isn't searched again: "aaaa" with "b" for "aa" gives "bb" and a count of 2.
    for (std::string_view rest = view(); !rest.empty();) {
        const bool found = rest.starts_with(old_text);
        const std::string_view character = found ? old_text : first_character(rest);
        result += found ? new_text : character;
        rest.remove_prefix(character.size());
        count += found;
    }
    if (count > 0) assign(result);
    return count;
}
int CGSString::Replace(char chOld, char chNew) {
    return chOld == chNew ? 0 : replace_all({&chOld, 1}, {&chNew, 1});
}
int CGSString::Replace(const char* lpszOld, const char* lpszNew) {
    return lpszOld && *lpszOld ? replace_all(lpszOld, text(lpszNew)) : 0;
}
int CGSString::Remove(char ch) {
    return replace_all({&ch, 1}, "");
}

int CGSString::Insert(int nIndex, char ch) {
    return splice(nIndex, 0, {&ch, 1});
}
int CGSString::Insert(int nIndex, const char* text) {
    return splice(nIndex, 0, ::text(text));
}
int CGSString::DeleteChars(int nIndex, int nCount) {
    const int length = GetLength();
    splice(nIndex, nCount, "");
    return length;
}
int CGSString::splice(int nIndex, int nCount, std::string_view text) {
    // Worked out on a copy, as `text` may be a part of this string. The index is held within the
    // text, so 99 means its end and -1 its front, and std::string cuts the count at the end.
    std::string result(view());
    result.replace(std::clamp(nIndex, 0, GetLength()), std::max(nCount, 0), text);
    if (result != view()) assign(result);
    return GetLength();
}

char* CGSString::GetBuffer(int nMinBufLength) {
    const std::string_view text = view();
    // Never less than the text, so a small or negative request loses nothing: GetBuffer(10) on
    // "abc" makes room for 10 and leaves the length at 3.
    const size_t size = std::max<size_t>(std::max(nMinBufLength, 0), text.size());
    if (!is_writable(m_pchData, size)) {
        char* block = new_block(size);
        // For size 0 the block is the static one, which must not be written, not even with the
        // zero it has.
        if (size > 0) {
            text.copy(block, text.size());
            set_length(block, text.size());
        }
        release_block(std::exchange(m_pchData, block));
    }
    return m_pchData;
}
char* CGSString::GetBufferSetLength(int nNewLength) {
    GetBuffer(nNewLength);
    ReleaseBuffer(std::max(nNewLength, 0));
    return m_pchData;
}
void CGSString::ReleaseBuffer(int nNewLength) {
    // Parts the string from its copies before the length in the header changes.
    GetBuffer(0);
    if (m_pchData == empty_block.text) return;
    const size_t length = nNewLength < 0 ? strlen(m_pchData) : nNewLength;
    set_length(m_pchData, std::min<size_t>(length, GetData()->nAllocLength));
}
char* CGSString::LockBuffer() {
    GetBuffer(0);
    // GetBuffer has made this string the one owner, so the count can be overwritten. With -1,
    // operator= copies the text instead of sharing it.
    if (m_pchData != empty_block.text) GetData()->nRefs = -1;
    return m_pchData;
}
void CGSString::UnlockBuffer() {
    if (m_pchData != empty_block.text) GetData()->nRefs = 1;
}
void CGSString::FreeExtra() {
    if (GetData()->nAllocLength == GetData()->nDataLength) return;
    // Built from the view to get a block of exact size; a copy of the string itself would share
    // the old one.
    CGSString exact(view());
    std::swap(m_pchData, exact.m_pchData);
}

void CGSString::FormatV(const char* format, va_list args) {
    if (!format) return;
    // The first vsnprintf uses up its list, so measuring needs a copy.
    va_list measured;
    va_copy(measured, args);
    const int length = vsnprintf(nullptr, 0, format, measured);
    va_end(measured);

    std::string result(std::max(length, 0), '\0');  // an argument may be this very text
    // If measuring failed, there is room for the closing zero alone, and the text becomes empty.
    vsnprintf(result.data(), result.size() + 1, format, args);
    assign(result.c_str());
}
void CGSString::Format(const char* format, ...) {
    va_list args;
    va_start(args, format);
    FormatV(format, args);
    va_end(args);
}
CGSString CGSString::FormatStringV(const char* format, va_list args) {
    CGSString result;
    result.FormatV(format, args);
    return result;
}
CGSString CGSString::FormatString(const char* format, ...) {
    va_list args;
    va_start(args, format);
    CGSString result = FormatStringV(format, args);
    va_end(args);
    return result;
}

int CGSString::GetGSStringPoolStatistics(int**, int*) {
    return -1;
}

const CGSString& GCSSGetEmptyString() {
    static const CGSString empty;
    return empty;
}
