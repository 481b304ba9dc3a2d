// Text helpers that take null for a text that isn't there, instead of faulting: strings, numbers, word lists,
// versions and yes/no words.
#pragma once

#include <cstddef>
#include <cstdio>

// Strings. A null sorts before any text; two nulls are equal.
int safe_strlen(const char* s);
const char* strend(const char* s);  // the terminating zero; `s` must not be null
int safe_strcmp(const char* s1, const char* s2);
int safe_stricmp(const char* s1, const char* s2);
char* safe_strcpy(char* s1, const char* s2);  // no source: `s1` becomes empty
char* safe_strcat(char* s1, const char* s2);  // a text is never appended to itself
// As strncpy: terminated only when `s2` is shorter than `size`.
char* safe_strncpy(char* s1, const char* s2, size_t size);
char* safe_strncat(char* s1, const char* s2, size_t size);
const char* safe_strchr(const char* s, int c);
const char* safe_stristr(const char* s, const char* sub_s);  // ignores letter case
char* safe_strtoupper(char* s);                              // in place
void* safe_memcpy(void* dest, const void* src, size_t length);

// Copies on the heap, released with free() or safe_delete; nothing when memory runs out.
char* safe_strnew(const char* s);
char* safe_strnnew(const char* s, size_t n);  // at most n bytes; `s` must not be null
char* safe_strdup(const char* s);
char* safe_strtrim(const char* s, char trim);  // without the leading and trailing `trim`
void safe_delete(char** s);                    // frees and sets to null

// Numbers to text. The caller's buffer holds 66 bytes for radix 2, 22 for radix 10. A radix outside 2 to 16
// writes nothing. Only radix 10 shows a sign; any other shows the bits.
void safe_xtoa(unsigned long val, char* buf, unsigned radix, int is_neg);
char* safe_itoa(int val, char* buf, int radix);
char* safe_ltoa(long val, char* buf, int radix);
char* safe_ultoa(unsigned long val, char* buf, int radix);
int safe_bintohex(const void* data, int length, char* buff);  // `buff` holds 2 * length + 1; gives `length`

// Text to numbers: 0 for no text.
long long safe_strtoll(const char* nptr, int base);  // knows '-', but neither '+' nor 0x; wraps on overflow
unsigned long long safe_strtoull(const char* nptr, int base);
unsigned long safe_strtoul(const char* nptr, int base);

// Lines of 16 bytes: offset, hexadecimal, characters. Gives the characters written, or -1.
int safe_hexdump(FILE* stream, const void* data, unsigned long length);

// Word lists: heap texts up to a closing entry of their own, which str_deletewords knows.
void str_parse2words(const char* line, char*** words, char delimiter);
void str_dumpwords(const char* title, char** words);
void str_deletewords(char*** words);

// -1, 0 or 1. The parts between the dots compare as text: "10" comes before "9".
int cmp_versions(const char* version1, const char* version2);

// Mind the sense: 0 for "true", "on", "yes" and their kind, 1 for "false" and its kind, -1 for neither.
int TKVListGetBooleanU(const char* value);
