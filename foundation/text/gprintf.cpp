/*
 * Formats printf-like text into a GSTRBUF, which is either fixed in size or moves to the heap as
 * it grows. s_doprnt walks the format, hands ordinary text to Output, and turns each '%' into a
 * Conversion that decides which type is taken from the argument list. The write functions render
 * the value as prefix, zeros and text, and write_field pads them to the width. Output keeps track
 * of room, count and failure, so the renderers need not check anything. parse_printf uses the same
 * reader and type table without touching arguments, so its answer agrees with what printing would
 * consume.
 */
#include "foundation/text/gprintf.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string>
#include <string_view>
#include <type_traits>

using namespace quorvane;

namespace {

// As read_conversion leaves it, the width is never negative, the precision is -1 or more, and
// `left` and `zero` are never both set.
struct Conversion {
    bool left = false;       // '-'
    bool sign = false;       // '+'
    bool blank = false;      // ' '
    bool alternate = false;  // '#'
    bool zero = false;       // '0'
    int width = 0;
    int precision = -1;    // none
    char modifier = '\0';  // h, l, L or none
    char kind = '\0';      // the conversion character, zero at the end of the format
};

// Stops growing at INT_MAX instead of overflowing; the 64-bit sum has room for one more digit.
// Without digits it gives 0, so "%.d" means precision 0 and not none.
int read_number(const char*& at) {
    int64_t number = 0;
    for (; *at >= '0' && *at <= '9'; at++) number = std::min<int64_t>(number * 10 + (*at - '0'), INT_MAX);
    return static_cast<int>(number);
}

// Reads a conversion from its '%' on and leaves `at` behind it. `next_int` gives the argument for a '*'.
template <class NextInt>
Conversion read_conversion(const char*& at, NextInt next_int) {
    Conversion c;
    for (at++;; at++) {
        if (*at == ' ')
            c.blank = true;
        else if (*at == '#')
            c.alternate = true;
        else if (*at == '+')
            c.sign = true;
        else if (*at == '-')
            c.left = true;
        else if (*at == '0')
            c.zero = true;
        else
            break;
    }
    if (*at == '*') {
        at++;
        const int width = next_int();
        // A negative width from an argument means the '-' flag and its absolute value. It is
        // widened first, as INT_MIN has no positive int; that one ends as INT_MAX.
        if (width < 0) c.left = true;
        c.width = static_cast<int>(std::min<int64_t>(std::abs(int64_t{width}), INT_MAX));
    } else {
        c.width = read_number(at);
    }
    if (*at == '.') {
        at++;
        if (*at == '*') {
            at++;
            // A negative precision from an argument counts as none.
            c.precision = std::max(next_int(), -1);
        } else {
            c.precision = read_number(at);
        }
    }
    // Has to come after the width, because a '*' can still set `left`. So "%-05s" pads "ab" with
    // blanks on the right.
    if (c.left) c.zero = false;
    // Takes one modifier at most. In "%lld" the second l therefore becomes the kind, which
    // argument_of doesn't know.
    if (*at == 'h' || *at == 'l' || *at == 'L') c.modifier = *at++;
    c.kind = *at;
    // Stays on the terminator when the format ends inside a conversion, so that the caller's loop
    // finds the end.
    if (*at) at++;
    return c;
}

// Decides what is read from the argument list, so a wrong entry would shift all arguments that
// follow. The modifier h changes nothing here, as a short is promoted to int when passed. '%', the
// zero at the end of the format and other kinds not listed give SP_UNKNOWN.
FMTSPEC argument_of(const Conversion& c) {
    switch (c.kind) {
        case 'd':
        case 'i':
            return c.modifier == 'l' ? SP_LONG : SP_INT;
        case 'u':
        case 'o':
        case 'x':
        case 'X':
        case 'b':
            return c.modifier == 'l' ? SP_ULONG : SP_UINT;
        case 'p':
            return SP_ULONG;
        case 'c':
            return SP_INT;
        case 's':
            return SP_PCHAR;
        case 'S':
            return SP_PWCHAR;
        case 'e':
        case 'E':
        case 'f':
        case 'g':
        case 'G':
            return c.modifier == 'L' ? SP_LDOUBLE : SP_DOUBLE;
        default:
            return SP_UNKNOWN;
    }
}

// Appends to a print buffer. Once something has not fitted, nothing more is written or counted.
class Output {
public:
    explicit Output(GSTRBUF* buffer) : buffer_(buffer) {}

    // Ordinary text counts as far as it fits, a piece of a field in full.
    void literal(std::string_view text) { write(text, false); }
    void piece(std::string_view text) { write(text, true); }
    // A negative count writes nothing, so write_field can pass its padding unchecked.
    void piece(char c, int64_t count) {
        write(
            std::max<int64_t>(count, 0), [c](char* to, size_t, size_t n) { memset(to, c, n); }, true);
    }

    // Puts the terminator, which isn't counted. Characters written, or below zero when something did not fit.
    int finish() {
        // The terminator needs a free byte too: a growing buffer is enlarged for it, while a fixed
        // one of 8 bytes that holds 8 characters gives -8.
        if (!failed_ && has_room()) {
            *buffer_->ptr = '\0';
            return clamp(count_);
        }
        // A failure with nothing counted gives -1, as 0 would look like an empty success. An empty
        // text in a buffer of size 0 did not fail and does give 0.
        return failed_ && count_ == 0 ? -1 : -clamp(count_);
    }

private:
    void write(std::string_view text, bool in_full) {
        write(
            text.size(), [text](char* to, size_t from, size_t n) { memcpy(to, text.data() + from, n); },
            in_full);
    }
    static int clamp(int64_t count) { return static_cast<int>(std::min<int64_t>(count, INT_MAX)); }

    // Writes in as many parts as the buffer needs to grow. `fill` gets the target, the offset of
    // the part within the piece and its length.
    template <class Fill>
    void write(size_t length, Fill fill, bool in_full) {
        if (failed_) return;
        size_t done = 0;
        while (done < length) {
            if (!has_room()) {
                failed_ = true;
                break;
            }
            const size_t part = std::min(length - done, static_cast<size_t>(buffer_->rsize));
            fill(buffer_->ptr, done, part);
            buffer_->ptr += part;
            buffer_->rsize -= static_cast<int>(part);
            done += part;
        }
        // With 8 bytes, "abcd" and then a field "efghijk" count 4 + 7 = 11, although only 8 were
        // written. Ordinary text that is cut counts just the written part. A field of which
        // nothing fits into a still empty output counts 0, which finish turns into -1.
        count_ += !failed_ || (in_full && count_ + done > 0) ? length : done;
    }

    bool has_room() {
        if (buffer_->rsize > 0) return true;
        // gstrexpand insists on appending a character, so it gets a dummy, and the two steps below
        // take that back to leave its place free.
        if (gstrexpand(buffer_, '\0') < 0) return false;
        buffer_->ptr--;
        buffer_->rsize++;
        return true;
    }

    GSTRBUF* buffer_;
    // In 64 bits, as several huge widths could pass INT_MAX before clamp cuts the sum.
    int64_t count_ = 0;
    bool failed_ = false;
};

// Writes a field: `text` after `prefix` and as many zeros, padded to the width. A prefix stays in front of
// the zeros that pad.
void write_field(Output& out, const Conversion& c, std::string_view prefix, int64_t zeros,
                 std::string_view text) {
    // Negative when the field is already wider than asked. For "%05d" and -42 it is 5 - 3 = 2: as
    // zeros it goes behind the sign and gives "-0042", otherwise as blanks to one side.
    const int64_t padding = c.width - static_cast<int64_t>(prefix.size() + text.size()) - zeros;
    if (c.zero)
        zeros += std::max<int64_t>(padding, 0);
    else if (!c.left)
        out.piece(' ', padding);
    out.piece(prefix);
    out.piece('0', zeros);
    out.piece(text);
    if (c.left) out.piece(' ', padding);
}

// The minus wins over '+', and '+' over the blank. Only signed integers and floating-point numbers
// ask for it, so "%+u" prints no sign.
const char* sign_of(const Conversion& c, bool negative) {
    return negative ? "-" : c.sign ? "+" : c.blank ? " " : "";
}

// Expects the value without its sign, which travels in `prefix`.
void write_integer(Output& out, Conversion c, const char* prefix, uint64_t magnitude) {
    const int radix = c.kind == 'o' ? 8 : c.kind == 'b' ? 2 : strchr("xXp", c.kind) ? 16 : 10;
    // Enough for 64 bits in binary, the longest case.
    char digits[64];
    char* end = std::to_chars(digits, digits + sizeof digits, magnitude, radix).ptr;
    if (c.kind == 'X')
        std::transform(digits, end, digits, [](char d) { return d >= 'a' ? d - 'a' + 'A' : d; });
    // Zero with precision 0 has no digits at all; a prefix or sign is still written.
    if (magnitude == 0 && c.precision == 0) end = digits;
    // A precision sets the least number of digits and overrides the '0' flag: "%08.3d" of 5 gives
    // five blanks and "005".
    if (c.precision >= 0 && c.kind != 'p') c.zero = false;
    const int64_t zeros = std::max<int64_t>(c.precision - (end - digits), 0);
    write_field(out, c, prefix, zeros, {digits, end});
}

void write_signed(Output& out, const Conversion& c, long value) {
    // Negated as an unsigned number, which is defined for the lowest long too, where negating the
    // signed value would overflow.
    const auto bits = static_cast<uint64_t>(int64_t{value});
    write_integer(out, c, sign_of(c, value < 0), value < 0 ? -bits : bits);
}

void write_unsigned(Output& out, const Conversion& c, unsigned long value) {
    const char* prefix = "";
    // The octal prefix comes in addition to the digits, even for zero, so "%#o" of 0 gives "00".
    // The hexadecimal ones are left out for zero.
    if (c.alternate && c.kind == 'o') prefix = "0";
    if (c.alternate && value != 0 && c.kind == 'x') prefix = "0x";
    if (c.alternate && value != 0 && c.kind == 'X') prefix = "0X";
    write_integer(out, c, prefix, value);
}

// The C library renders the number, without a width: the padding is the same for all fields.
template <class Float>
void write_float(Output& out, Conversion c, Float value) {
    // Bounds the output of snprintf to the array: the longest number takes 4933 + 1 + 1024
    // characters.
    constexpr int most_precision = 1024;
    char text[5000 + most_precision];  // the longest long double has 4933 digits before its point
    std::string format = c.alternate ? "%#.*" : "%.*";
    if (std::is_same_v<Float, long double>) format += 'L';
    format += c.kind;
    // A precision of -1 passed through the '*' counts as none for the C library, which then uses
    // its default. The sign is taken off here and written by write_field, so that zeros can go
    // between it and the digits. signbit also catches -0.0, which a comparison with 0 would miss.
    const int length = snprintf(text, sizeof text, format.c_str(), std::min(c.precision, most_precision),
                                std::signbit(value) ? -value : value);
    // Infinity and NaN are padded with blanks, as zeros in front of them would make no number.
    if (!std::isfinite(value)) c.zero = false;
    write_field(out, c, sign_of(c, std::signbit(value)), 0, {text, static_cast<size_t>(std::max(length, 0))});
}

void write_wide(Output& out, Conversion c, const wchar_t* value) {
    c.zero = false;
    // The -1 becomes the largest size_t. With a real limit, narrow stops before a character that
    // would pass it, so none is cut in the middle.
    const size_t most = static_cast<size_t>(c.precision);  // -1: any number
    write_field(out, c, "", 0, narrow(value ? value : L"(null)", most));
}

int s_doprnt(GSTRBUF* buffer, const char* format, va_list list) {
    if (!buffer || !format) return -1;
    Output out(buffer);
    va_list args;
    // The conversions consume the copy, so the caller's list keeps its place.
    va_copy(args, list);
    while (*format) {
        if (*format != '%') {
            const char* end = strchrnul(format, '%');
            out.literal({format, end});
            format = end;
            continue;
        }
        // Arguments for '*' are taken here, before the value itself, which is their order in the
        // call.
        const Conversion c = read_conversion(format, [&args] { return va_arg(args, int); });
        switch (argument_of(c)) {
            case SP_INT: {
                // A short arrives as an int and is cut back below, so "%hd" of 65537 prints 1.
                const int value = va_arg(args, int);
                const char character = static_cast<char>(value);
                if (c.kind == 'c')
                    write_field(out, c, "", 0, {&character, 1});
                else
                    write_signed(out, c, c.modifier == 'h' ? static_cast<short>(value) : value);
                break;
            }
            case SP_UINT: {
                const unsigned value = va_arg(args, unsigned);
                write_unsigned(out, c, c.modifier == 'h' ? static_cast<unsigned short>(value) : value);
                break;
            }
            case SP_LONG:
                write_signed(out, c, va_arg(args, long));
                break;
            case SP_ULONG:
                write_unsigned(out, c, va_arg(args, unsigned long));
                break;
            case SP_PCHAR: {
                const char* text = va_arg(args, const char*);
                if (!text) text = "(null)";
                // With a precision, no more than that many bytes are looked at, so the text needs
                // no terminator within them.
                write_field(out, c, "", 0,
                            {text, c.precision < 0 ? strlen(text) : strnlen(text, c.precision)});
                break;
            }
            case SP_PWCHAR:
                write_wide(out, c, va_arg(args, const wchar_t*));
                break;
            case SP_DOUBLE:
                write_float(out, c, va_arg(args, double));
                break;
            case SP_LDOUBLE:
                write_float(out, c, va_arg(args, long double));
                break;
            default:
                // Writes the character itself, which makes "%%" a percent sign. When the format
                // breaks off after '%', this is a zero character, and it counts: "ab%" gives 3.
                // The output ends here, as the type of the next argument can no longer be known.
                out.literal({&c.kind, 1});
                format = "";
        }
    }
    va_end(args);
    return out.finish();
}

}  // namespace

int vgsnprintf(char* buffer, unsigned size, const char* format, va_list args) {
    const int bytes = static_cast<int>(size);
    // The flags are 0, so gstrexpand refuses and the buffer never leaves the caller's memory.
    GSTRBUF fixed = {buffer, buffer, buffer, 0, bytes, bytes};
    return s_doprnt(&fixed, format, args);
}

int gsnprintf(char* buffer, unsigned size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int result = vgsnprintf(buffer, size, format, args);
    va_end(args);
    return result;
}

int quorvane::format_text(char* buffer, size_t size, const char* format, ...) {
    if (!buffer || size == 0) return 0;
    // The engine is told of one byte less, which stays free for the terminator set at the end.
    const size_t room = std::min<size_t>(size, INT_MAX) - 1;
    buffer[0] = '\0';
    va_list args;
    va_start(args, format);
    int length = vgsnprintf(buffer, static_cast<unsigned>(room), format, args);
    va_end(args);
    // A negative result means that all of the room was filled. For size 5 and 12345 the engine
    // writes "1234" and returns -5, and the length becomes 4. Without a format nothing was
    // written.
    if (length < 0) length = format ? static_cast<int>(room) : 0;
    buffer[length] = '\0';
    return length;
}

std::string quorvane::format_text(const char* format, va_list args) {
    char storage[1024];
    GSTRBUF buffer;
    gstrinit(&buffer, storage, sizeof storage, 1);
    // `str` is read only after the call, since growing moves it, and copied before gstrfree
    // releases it.
    const std::string text = vgssnprintf(&buffer, format, args) > 0 ? buffer.str : "";
    gstrfree(&buffer);
    return text;
}

std::string quorvane::narrow(const wchar_t* text, size_t most) {
    std::string result;
    char bytes[MB_LEN_MAX];
    mbstate_t state = {};
    for (; text && *text; text++) {
        // `state` carries the shift state of encodings that have one from character to character.
        // The subtraction can't wrap, as the result never exceeds `most`.
        const size_t length = wcrtomb(bytes, *text, &state);
        if (length == static_cast<size_t>(-1) || length > most - result.size()) break;
        result.append(bytes, length);
    }
    return result;
}

int gstrinit(GSTRBUF* buffer, char* storage, int size, int flags) {
    if (!buffer) return -1;
    *buffer = {storage, nullptr, nullptr, 0, 0, 0};
    if (!storage) {
        // Without the caller's storage the buffer must be allowed to grow. `static_storage` then
        // stays null, which is how gstrexpand and gstrfree tell that the text is on the heap.
        if (flags == 0 || size < 0) return -1;
        if (size == 0) size = 1000;
        storage = static_cast<char*>(malloc(size));
        if (!storage) return -1;
    }
    if (size != 0) storage[0] = '\0';
    buffer->ptr = buffer->str = storage;
    buffer->flags = flags;
    buffer->rsize = buffer->size = size;
    return 0;
}

// Appends because finish writes the terminator without moving `ptr`, so the next call overwrites
// it.
int vgssnprintf(GSTRBUF* buffer, const char* format, va_list args) {
    return s_doprnt(buffer, format, args);
}

int gssnprintf(GSTRBUF* buffer, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int result = vgssnprintf(buffer, format, args);
    va_end(args);
    return result;
}

int gstrreset(GSTRBUF* buffer) {
    if (!buffer) return -1;
    buffer->ptr = buffer->str;
    buffer->rsize = buffer->size;
    return 0;
}

// Storage from the caller is left as it is. After heap text is freed, size and flags are 0, so the
// buffer needs gstrinit before it can take text again.
int gstrfree(GSTRBUF* buffer) {
    if (!buffer) return -1;
    if (buffer->str != buffer->static_storage) {
        free(buffer->str);
        *buffer = {buffer->static_storage, nullptr, nullptr, 0, 0, 0};
    }
    return 0;
}

// Must be called on a full buffer only: all `size` bytes are taken as text, and `next` goes right
// behind them.
int gstrexpand(GSTRBUF* buffer, char next) {
    if (!buffer || (buffer->flags & 3) == 0) return -1;
    // Half as much again and 1000 more: 4 bytes become 4 + 2 + 1000 = 1006, of which 1001 are free
    // after `next`.
    const int64_t size = int64_t{buffer->size} + buffer->size / 2 + 1000;
    if (size > INT_MAX) return -1;
    const bool on_heap = buffer->str != buffer->static_storage;
    // Moving heap text is left to realloc; the caller's storage can't be passed to it and is
    // copied below. When it fails, the old text and the buffer stay as they were.
    auto* storage = static_cast<char*>(realloc(on_heap ? buffer->str : nullptr, size));
    if (!storage) return -1;
    if (!on_heap && buffer->str) memcpy(storage, buffer->str, buffer->size);

    const int used = buffer->size;
    storage[used] = next;
    buffer->str = storage;
    buffer->ptr = storage + used + 1;
    buffer->size = static_cast<int>(size);
    buffer->rsize = buffer->size - used - 1;
    return buffer->rsize;
}

int parse_printf(FMTINFO* info, const char* format, ...) {
    if (!info) return 0;
    info->count = 0;
    const auto record = [info](FMTSPEC spec) {
        // Further arguments are dropped once the array is full, so the count never passes its
        // size.
        if (info->count < static_cast<int>(std::size(info->spec))) info->spec[info->count++] = spec;
    };
    // A '*' records an int before the type of its conversion. An unknown conversion is recorded
    // and ends the scan, as it would end the output: "%d %% %s" gives two entries.
    while (format && *(format = strchrnul(format, '%'))) {
        const Conversion c = read_conversion(format, [&record] {
            record(SP_INT);
            return 0;
        });
        const FMTSPEC spec = argument_of(c);
        record(spec);
        if (spec == SP_UNKNOWN) break;
    }
    return info->count;
}

const char* getcargtype(int spec) {
    // Indexed by FMTSPEC, so the names have to keep the order of the enumerators.
    static constexpr const char* specstr[SP_MAX] = {
        "unknown",       "char",        "int",          "unsigned",       "long",
        "unsigned long", "const char*", "const short*", "const int*",     "const long*",
        "double",        "long double", "const void*",  "const wchar_t*",
    };
    return specstr[spec >= 0 && spec < SP_MAX ? spec : SP_UNKNOWN];
}
