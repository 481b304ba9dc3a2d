// The system's own formatted print, behind every log text. It knows the conversions d i u o x X b p c s S e E
// f g G with the modifiers h l L: write 64-bit numbers with "%ld". "%%" and whatever it doesn't know, "%lld"
// included, write one character and end the output.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <string>

namespace quorvane {

// Like snprintf, cut to what fits and always terminated. The length of the text in the buffer.
int format_text(char* buffer, size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));
std::string format_text(const char* format, va_list args);  // the whole text, however long

// In the locale's encoding, up to the first character that it doesn't have, and up to so many bytes.
std::string narrow(const wchar_t* text, size_t most = std::string::npos);

}  // namespace quorvane

// The bare engine: a buffer filled to its last byte has no terminator, and the result is then negative.
int gsnprintf(char* buffer, unsigned size, const char* format, ...) __attribute__((format(printf, 3, 4)));
int vgsnprintf(char* buffer, unsigned size, const char* format, va_list args);

// A text that successive calls append to. Begin with gstrinit, read `str` after the last call, as it moves
// when the buffer grows, and end with gstrfree.
struct _GSTRBUF {
    char* static_storage;  // the caller's, never freed; or null
    char* ptr;             // where the next character goes
    char* str;             // the text: in the caller's storage, or on the heap once it has grown
    int flags;             // 0: never grows
    int rsize;             // bytes free from `ptr` on
    int size;              // bytes of the storage
};
using GSTRBUF = _GSTRBUF;

int gstrinit(GSTRBUF* buffer, char* storage, int size, int flags);  // 0 or -1; no storage: on the heap
int gssnprintf(GSTRBUF* buffer, const char* format, ...) __attribute__((format(printf, 2, 3)));
int vgssnprintf(GSTRBUF* buffer, const char* format, va_list args);  // characters appended, or negative
int gstrreset(GSTRBUF* buffer);                                      // back to the start
int gstrfree(GSTRBUF* buffer);
int gstrexpand(GSTRBUF* buffer, char next);  // grows and appends `next`; the bytes then free, or -1

// What arguments a format takes.
enum FMTSPEC : int {
    SP_UNKNOWN,
    SP_CHAR,
    SP_INT,
    SP_UINT,
    SP_LONG,
    SP_ULONG,
    SP_PCHAR,
    SP_PSHORT,
    SP_PINT,
    SP_PLONG,
    SP_DOUBLE,
    SP_LDOUBLE,
    SP_PVOID,
    SP_PWCHAR,
    SP_MAX
};

struct FMTINFO {
    int count;
    FMTSPEC spec[255];
};

int parse_printf(FMTINFO* info, const char* format, ...);  // the count; the arguments are not read
const char* getcargtype(int spec);                         // the type's name in C
