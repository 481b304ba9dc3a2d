/*
 * Small helpers for C strings and for turning numbers and times into text. StringCreate, StringCat
 * and StringReplace give heap text that the caller owns and ends with StringDelete; the latter two
 * also free the text they replace. Splitting and trimming work within the given text and return
 * pointers into it. The number and time functions return a buffer of the calling thread, valid
 * until its next call of the same function.
 */
#include "foundation/text/heap_strings.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "foundation/files/clock.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/names.h"
#include "foundation/text/safe.h"
#include "foundation/version.h"

namespace {

constexpr const char* trim_str = " \t";

}  // namespace

char* StringCreate(const char* psz) {
    return tstrdup(psz);
}
void StringDelete(char* psz) {
    free(psz);
}
int StringLength(const char* psz) {
    return safe_strlen(psz);
}

// The old text is freed only after both parts are copied, so `psz2` may point into it. Pointers
// into the old text are invalid afterwards.
char* StringCat(char** psz1, const char* psz2) {
    const int length1 = StringLength(*psz1), length2 = StringLength(psz2);
    char* both = static_cast<char*>(tmalloc(length1 + length2 + 1));
    safe_memcpy(both, *psz1, length1);
    safe_memcpy(both + length1, psz2, length2);
    both[length1 + length2] = '\0';
    StringDelete(*psz1);
    return *psz1 = both;
}

char* StringReplace(char** ppszOld, const char* psz) {
    // Equal text keeps its memory, and pointers to it stay valid.
    if (*ppszOld && safe_strcmp(*ppszOld, psz) == 0) return *ppszOld;
    char* copy = StringCreate(psz);  // first, as `psz` may be a part of the old text
    StringDelete(*ppszOld);
    return *ppszOld = copy;
}

int StringICompare(const char* psz1, const char* psz2) {
    return psz1 && psz2 ? quorvane::compare_names(psz1, psz2) : -1;
}

// Cuts at the last separator: "a.b.c" at '.' leaves "a.b" and returns "c". Without a separator the
// whole text comes back.
char* StringSplit(char* psz, char SplitChar) {
    char* last = psz ? strrchr(psz, SplitChar) : nullptr;
    if (!last) return psz;
    *last = '\0';
    return last + 1;
}

char* StringToken(char* pszThis, const char* pszDelims, char** ppszNext) {
    return strtok_r(pszThis, pszDelims, ppszNext);
}

// The result may lie behind the start of the allocation, so StringDelete needs the original
// pointer.
char* StringTrimLeft(char* string) {
    return string + strspn(string, trim_str);
}
char* StringTrimRight(char* string) {
    // The check against the start comes first, as a text of blanks alone shrinks to nothing.
    for (char* end = string + strlen(string); end > string && strchr(trim_str, end[-1]);) *--end = '\0';
    return string;
}
char* StringTrimBoth(char* string) {
    return StringTrimLeft(StringTrimRight(string));
}

// Rounds to the nearest for positive numbers, halves upwards: 7 / 2 has quotient 3 and rest 1, and
// 4 * 2 - 7 = 1, so it gives 4, while 7 / 3 stays 2. A zero divisor gives -1.
int DivideInts(int nDivident, int nDivisor) {
    if (nDivisor == 0) return -1;
    const int64_t a = nDivident, b = nDivisor, quotient = a / b, rest = a % b;
    return static_cast<int>(rest >= (quotient + 1) * b - a ? quotient + 1 : quotient);
}

const char* My_itoa(unsigned value) {
    thread_local char text[12];
    return safe_ultoa(value, text, 10);
}
const char* My_itoas(int value) {
    thread_local char text[12];
    return safe_itoa(value, text, 10);
}
const char* My_ltoa(unsigned long value) {
    thread_local char text[24];
    return safe_ultoa(value, text, 10);
}

const char* GetDateTimeString(time_t time) {
    thread_local char text[32] = "";
    thread_local time_t lastInvocation = 0;
    // Repeated calls for the same second skip the conversion. A time that can't be converted is
    // remembered too, with an empty text.
    if (time == lastInvocation) return text;
    lastInvocation = time;
    tm broken_down;
    if (!g_localtime(&time, &broken_down) ||
        strftime(text, sizeof text, "[%m/%d/%y %H:%M:%S]", &broken_down) == 0)
        text[0] = '\0';
    return text;
}

const char* supportlib_get_version_info() {
    return system_version;
}
