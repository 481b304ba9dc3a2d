#include "foundation/text/safe.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "foundation/text/names.h"

using namespace quorvane;

namespace {

// The order of two texts of which one or both are missing.
template <class Compare>
int compare_nullable(const char* s1, const char* s2, Compare compare) {
    return s1 && s2 ? compare(s1, s2) : (s1 != nullptr) - (s2 != nullptr);
}

}  // namespace

int safe_strlen(const char* s) {
    return s ? static_cast<int>(strlen(s)) : 0;
}
const char* strend(const char* s) {
    return s + strlen(s);
}
int safe_strcmp(const char* s1, const char* s2) {
    return compare_nullable(s1, s2, strcmp);
}
int safe_stricmp(const char* s1, const char* s2) {
    return compare_nullable(s1, s2, compare_names);
}

char* safe_strcpy(char* s1, const char* s2) {
    if (s1 && s1 != s2) strcpy(s1, s2 ? s2 : "");
    return s1;
}

char* safe_strncpy(char* s1, const char* s2, size_t size) {
    if (s1 && s2 && size) strncpy(s1, s2, size);
    return s1;
}

char* safe_strcat(char* s1, const char* s2) {
    if (s1 && s2 && s1 != s2) strcat(s1, s2);
    return s1;
}

char* safe_strncat(char* s1, const char* s2, size_t size) {
    if (s1 && s2 && size && s1 != s2) strncat(s1, s2, size);
    return s1;
}

const char* safe_strchr(const char* s, int c) {
    return s ? strchr(s, c) : nullptr;
}

const char* safe_stristr(const char* s, const char* sub_s) {
    if (!s || !sub_s) return nullptr;
    const char* end = strend(s);
    const char* found = std::search(s, end, sub_s, strend(sub_s),
                                    [](char a, char b) { return small_letter(a) == small_letter(b); });
    return found == end && *sub_s ? nullptr : found;
}

char* safe_strtoupper(char* s) {
    for (char* at = s; at && *at; at++) *at = capital_letter(*at);
    return s;
}

void* safe_memcpy(void* dest, const void* src, size_t length) {
    return dest && src ? memcpy(dest, src, length) : nullptr;
}

char* safe_strnew(const char* s) {
    return s ? strdup(s) : nullptr;
}
char* safe_strnnew(const char* s, size_t n) {
    return strndup(s, n);
}
char* safe_strdup(const char* s) {
    return safe_strnew(s);
}

char* safe_strtrim(const char* s, char trim) {
    if (!s) return nullptr;
    const char* end = strend(s);
    while (s < end && *s == trim) s++;
    while (s < end && end[-1] == trim) end--;
    return strndup(s, end - s);
}

void safe_delete(char** s) {
    if (!s) return;
    free(*s);
    *s = nullptr;
}

void safe_xtoa(unsigned long val, char* buf, unsigned radix, int is_neg) {
    if (!buf || radix < 2 || radix > 16) return;
    if (is_neg) {
        *buf++ = '-';
        val = -val;
    }
    *std::to_chars(buf, buf + sizeof val * 8, val, static_cast<int>(radix)).ptr = '\0';
}

char* safe_itoa(int val, char* buf, int radix) {
    const bool sign = radix == 10 && val < 0;
    safe_xtoa(sign ? static_cast<unsigned long>(val) : static_cast<unsigned>(val), buf, radix, sign);
    return buf;
}

char* safe_ltoa(long val, char* buf, int radix) {
    safe_xtoa(static_cast<unsigned long>(val), buf, radix, radix == 10 && val < 0);
    return buf;
}

char* safe_ultoa(unsigned long val, char* buf, int radix) {
    safe_xtoa(val, buf, radix, 0);
    return buf;
}

int safe_bintohex(const void* data, int length, char* buff) {
    if (!buff) return 0;
    if (!data) length = 0;
    for (int i = 0; i < length; i++, buff += 2) {
        const unsigned char byte = static_cast<const unsigned char*>(data)[i];
        buff[0] = "0123456789ABCDEF"[byte >> 4];
        buff[1] = "0123456789ABCDEF"[byte & 15];
    }
    *buff = '\0';
    return std::max(length, 0);
}

long long safe_strtoll(const char* nptr, int base) {
    if (!nptr) return 0;
    while (isspace(static_cast<unsigned char>(*nptr))) nptr++;
    const bool negative = *nptr == '-';
    if (negative) nptr++;

    unsigned long long value = 0;
    for (;; nptr++) {
        const int digit = hex_digit(*nptr);
        if (digit < 0 || (digit > 9 && base != 16)) return static_cast<long long>(negative ? -value : value);
        value = value * base + digit;
    }
}

unsigned long long safe_strtoull(const char* nptr, int base) {
    return safe_strtoll(nptr, base);
}
unsigned long safe_strtoul(const char* nptr, int base) {
    return nptr ? strtoul(nptr, nullptr, base) : 0;
}

int safe_hexdump(FILE* stream, const void* data, unsigned long length) {
    if (!stream || !data || length == 0) return -1;
    constexpr unsigned long width = 16;
    const auto* bytes = static_cast<const unsigned char*>(data);
    int written = 0;
    for (unsigned long offset = 0; offset < length; offset += width) {
        written += fprintf(stream, "%08lx   ", offset);
        std::string characters;
        for (unsigned long i = offset; i < offset + width; i++) {
            written += fprintf(stream, "%02x ", i < length ? bytes[i] : 0);
            characters += i >= length ? ' ' : isprint(bytes[i]) ? static_cast<char>(bytes[i]) : '.';
        }
        written += fprintf(stream, "  %s\n", characters.c_str());
    }
    return written;
}

namespace {

constexpr const char* words_end = "Vtnm.hby2Opanki";

// Cuts `rest` at its first delimiter: gives what stands before it and moves `rest` behind it, to null after
// the last word.
std::string_view next_word(const char*& rest, char delimiter) {
    const char* word = rest;
    const char* end = strchrnul(word, delimiter);
    rest = *end ? end + 1 : nullptr;
    return {word, static_cast<size_t>(end - word)};
}

}  // namespace

void str_parse2words(const char* line, char*** words, char delimiter) {
    if (!words) return;
    *words = nullptr;
    if (!line) return;
    const size_t count = 1 + std::count(line, strend(line), delimiter);
    *words = static_cast<char**>(malloc((count + 1) * sizeof(char*)));
    char** word = *words;
    while (line) {
        const std::string_view text = next_word(line, delimiter);
        *word++ = strndup(text.data(), text.size());
    }
    *word = strdup(words_end);
}

void str_dumpwords(const char* title, char** words) {
    if (title) printf("%s\n", title);
    for (int i = 0; words && strcmp(words[i], words_end) != 0; i++)
        printf("word %d = '%s'\n", i + 1, words[i]);
}

void str_deletewords(char*** words) {
    if (!words || !*words) return;
    char** word = *words;
    for (; strcmp(*word, words_end) != 0; word++) free(*word);
    free(*word);
    free(*words);
    *words = nullptr;
}

int cmp_versions(const char* version1, const char* version2) {
    while (version1 && version2) {
        const int order = next_word(version1, '.').compare(next_word(version2, '.'));
        if (order != 0) return order < 0 ? -1 : 1;
    }
    return (version1 != nullptr) - (version2 != nullptr);
}

int TKVListGetBooleanU(const char* value) {
    struct Word {
        const char* text;
        int result;
    };
    static constexpr Word known[] = {
        {"true", 0},  {"t", 0}, {"on", 0},  {"yes", 0}, {"y", 0}, {"1", 0}, {"\x89\x88\x8F", 0},
        {"false", 1}, {"f", 1}, {"off", 1}, {"no", 1},  {"n", 1}, {"0", 1}, {"\x89\x9F\x80\x8F", 1},
    };
    char* trimmed = safe_strtrim(value, ' ');
    int result = -1;
    for (const Word& word : known)
        if (safe_stricmp(trimmed, word.text) == 0) result = word.result;
    free(trimmed);
    return result;
}
