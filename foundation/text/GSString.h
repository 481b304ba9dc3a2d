// The system's owned string of bytes. Copies share one counted block until one of them changes, so copying is
// one atomic step. An object belongs to one thread at a time; copies of it may live on others.
#pragma once

#include <atomic>
#include <compare>
#include <concepts>
#include <cstdarg>
#include <cstdint>
#include <string_view>

// Heads every block; the characters and a terminating zero follow.
struct CGSStringData {
    std::atomic<int> nRefs;  // strings that share the block; -1: locked to one, or the static empty text
    long nDataLength;
    long nAllocLength;  // room for text
};

class CGSString {
public:
    CGSString();
    CGSString(const CGSString& other);
    CGSString(char ch, int nRepeat);
    CGSString(const char* text);  // null: empty, here and in all that follows
    CGSString(const char* text, int nLength);
    CGSString(const unsigned char* text, int nLength);
    CGSString(const wchar_t* text);  // into the locale's encoding
    ~CGSString();

    CGSString& operator=(const CGSString& other);
    CGSString& operator=(const char* text);
    CGSString& operator=(char ch);
    CGSString& operator=(const wchar_t* text);
    CGSString& operator+=(const CGSString& text);
    CGSString& operator+=(const char* text);
    CGSString& operator+=(char ch);
    void Empty();

    int GetLength() const { return static_cast<int>(GetData()->nDataLength); }
    bool IsEmpty() const { return GetLength() == 0; }
    operator const char*() const { return m_pchData; }
    const char* CStr() const { return m_pchData; }
    char GetAt(int nIndex) const { return m_pchData[nIndex]; }
    void SetAt(int nIndex, char ch);  // inside the text
    CGSStringData* GetData() const { return reinterpret_cast<CGSStringData*>(m_pchData) - 1; }
    int GetAllocLength() const { return static_cast<int>(GetData()->nAllocLength); }

    int Compare(const char* text) const;  // 1 for null
    int Collate(const char* text) const;
    uint64_t GetHashNumber() const;
    long operator%(long base) const;  // the hash modulo `base`

    // Positions are byte offsets, -1 for none. Searches end at the first zero byte.
    int Find(char ch, int nStart = 0) const;
    int Find(const char* lpszSub, int nStart = 0) const;
    int ReverseFind(char ch) const;
    int FindOneOf(const char* lpszCharSet) const;

    // Whatever lies outside the text is left out.
    CGSString Mid(int nFirst, int nCount) const;
    CGSString Mid(int nFirst) const;
    CGSString Left(int nCount) const;
    CGSString Right(int nCount) const;
    CGSString SpanIncluding(const char* lpszCharSet) const;
    CGSString SpanExcluding(const char* lpszCharSet) const;

    void TrimLeft();  // white space
    void TrimRight();
    void TrimLeft(char ch);
    void TrimRight(char ch);
    void TrimLeft(const char* lpszCharSet);
    void TrimRight(const char* lpszCharSet);
    int Replace(char chOld, char chNew);                    // how many were replaced
    int Replace(const char* lpszOld, const char* lpszNew);  // how many were replaced
    int Remove(char ch);                                    // how many were removed
    int Insert(int nIndex, char ch);                        // the new length
    int Insert(int nIndex, const char* text);               // the new length
    int DeleteChars(int nIndex, int nCount);                // the length before

    // To write into the text directly: GetBuffer, then ReleaseBuffer with the new length, -1 to measure it.
    char* GetBuffer(int nMinBufLength);
    char* GetBufferSetLength(int nNewLength);
    void ReleaseBuffer(int nNewLength = -1);
    char* LockBuffer();  // until UnlockBuffer copies of this string don't share its text
    void UnlockBuffer();
    void FreeExtra();

    // By the C library's printf. No format: unchanged.
    void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void FormatV(const char* format, va_list args);
    static CGSString FormatString(const char* format, ...) __attribute__((format(printf, 1, 2)));
    static CGSString FormatStringV(const char* format, va_list args);

    static int GetGSStringPoolStatistics(int** data, int* nelem);  // -1: strings are not pooled

private:
    friend CGSString operator+(const CGSString& a, const CGSString& b);
    friend CGSString operator+(const CGSString& a, const char* b);
    friend CGSString operator+(const char* a, const CGSString& b);
    friend CGSString operator+(const CGSString& a, char b);
    friend CGSString operator+(char a, const CGSString& b);

    explicit CGSString(std::string_view text);
    static CGSString concatenate(std::string_view a, std::string_view b);
    std::string_view view() const { return {m_pchData, static_cast<size_t>(GetData()->nDataLength)}; }
    void assign(std::string_view text);
    void append(std::string_view text);
    void keep(std::string_view part);
    int splice(int nIndex, int nCount, std::string_view text);  // the new length
    int replace_all(std::string_view old_text, std::string_view new_text);

    char* m_pchData;  // never null
};

bool operator==(const CGSString& a, const CGSString& b);
bool operator==(const CGSString& a, const char* b);
// For two strings only: a pointer into a text is compared by address, also with the string itself.
template <std::same_as<CGSString> String>
std::strong_ordering operator<=>(const String& a, const String& b) {
    return a.Compare(b) <=> 0;
}

const CGSString& GCSSGetEmptyString();
