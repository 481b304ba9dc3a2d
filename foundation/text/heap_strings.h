// Texts on the heap as the configuration objects hold them, and the texts of numbers and dates that go into
// them. What is made here ends with StringDelete or SpecialFree.
#pragma once

#include <ctime>

char* StringCreate(const char* psz);  // a copy; null for null
void StringDelete(char* psz);
int StringLength(const char* psz);
char* StringCat(char** psz1, const char* psz2);          // appends to *psz1, which moves
char* StringReplace(char** ppszOld, const char* psz);    // an equal text stays where it is
int StringICompare(const char* psz1, const char* psz2);  // -1 when either is null

// These work inside the text they are given.
char* StringSplit(char* psz, char SplitChar);  // cuts at the last SplitChar; what follows it, or all
char* StringToken(char* pszThis, const char* pszDelims, char** ppszNext);  // null: goes on from *ppszNext
char* StringTrimLeft(char* string);                                        // blanks and tabs
char* StringTrimRight(char* string);
char* StringTrimBoth(char* string);

int DivideInts(int nDivident, int nDivisor);  // rounded, halves up; -1 for a zero divisor

// Each function keeps its text for each thread, until that thread's next call.
const char* My_itoa(unsigned value);
const char* My_itoas(int value);
const char* My_ltoa(unsigned long value);
const char* GetDateTimeString(time_t time);  // [MM/DD/YY HH:MM:SS], local; empty until a time was asked for

// Places for a debugger to stop at; they do nothing.
inline void DebugFatalErrorBreak(const char* /*pszText*/, const char* /*pszFile*/, int /*nLine*/) {}
inline void SpecialDebugBreak() {}
inline void StringPrint(const char* /*pszFormat*/, ...) {}
inline void StringIndent(int /*nSpaces*/) {}

const char* supportlib_get_version_info();
