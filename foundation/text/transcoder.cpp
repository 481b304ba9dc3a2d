#include "foundation/text/transcoder.h"

#include <iconv.h>

#include <climits>
#include <clocale>
#include <cstdlib>
#include <cstring>

#include "foundation/text/safe.h"

namespace {

constexpr const char* UTF8Locale = "UTF-8";
constexpr const char* defaultLocale = "iso-8859-1";

int convert(const char* source, char* dest, size_t destSize, GCodePage from, GCodePage to) {
    if (!dest || destSize == 0) return 0;
    CGSString result;
    const auto code = GStringTranscoder::GetInstance().Convert(source, result, from, to);
    const bool fits = code == GStringTranscoder::OK && static_cast<size_t>(result.GetLength()) < destSize;
    safe_strcpy(dest, fits ? result.CStr() : "");
    return fits;
}

// The locale in whose encoding texts come from outside the system.
const char* locale_name() {
    const char* name = getenv("VTRX_TRANSLOCALCP");
    if (safe_strlen(name)) return name;
    name = setlocale(LC_CTYPE, nullptr);
    if (strcmp(name, "C") != 0 && strcmp(name, "POSIX") != 0) return name;
    for (const char* variable : {"LC_ALL", "LC_CTYPE", "LANG"})
        if ((name = getenv(variable))) return name;
    return "";
}

}  // namespace

const GStringTranscoder& GStringTranscoder::GetInstance() {
    static const GStringTranscoder instance(DetermineLocalCodePage());
    return instance;
}

std::string GStringTranscoder::DetermineLocalCodePage() {
    const char* dot = strchr(locale_name(), '.');  // "C" and "POSIX" have none
    return dot ? std::string(dot + 1).substr(0, 255) : defaultLocale;
}

const char* GStringTranscoder::GetOSCodePage(GCodePage codePage) const {
    return codePage == G_LOCAL_CP ? m_localCodePage.c_str() : codePage == G_UTF8_CP ? UTF8Locale : nullptr;
}

GStringTranscoder::ReturnCode GStringTranscoder::Convert(const CGSString& source, CGSString& result,
                                                         GCodePage from, GCodePage to) const {
    const CGSString text = source;  // which may be `result`
    result.Empty();
    if (text.IsEmpty()) return OK;
    if (m_localCodePage == UTF8Locale) {
        result = text;
        return OK;
    }
    constexpr int most_growth = 4;  // bytes for a byte
    if (text.GetLength() > INT_MAX / most_growth) return ERROR_MEMORY_ALLOCATION;

    const char *from_name = GetOSCodePage(from), *to_name = GetOSCodePage(to);
    const iconv_t converter = from_name && to_name ? iconv_open(to_name, from_name) : iconv_t(-1);
    if (converter == iconv_t(-1)) return ERROR_TRANSCODER_NOT_AVAILABLE;

    char* in = const_cast<char*>(text.CStr());
    size_t in_left = strlen(in);
    size_t out_left = most_growth * in_left;
    char* const buffer = result.GetBuffer(static_cast<int>(out_left));
    char* out = buffer;
    const bool converted = iconv(converter, &in, &in_left, &out, &out_left) != static_cast<size_t>(-1);
    result.ReleaseBuffer(static_cast<int>(out - buffer));
    iconv_close(converter);
    return converted ? OK : ERROR_TRANSCODING;
}

GStringTranscoder::ReturnCode GStringTranscoder::TranscodeToUTF8(const CGSString& source,
                                                                 CGSString& result) const {
    return Convert(source, result, G_LOCAL_CP, G_UTF8_CP);
}

CGSString GStringTranscoder::GetErrorMessage(ReturnCode code) {
    switch (code) {
        case OK:
            return "Transcoding Successful";
        case ERROR_TRANSCODING:
            return "Transcoding failed";
        case ERROR_TRANSCODER_NOT_AVAILABLE:
            return "UTF8 Transcoder not available";
        case ERROR_MEMORY_ALLOCATION:
            return "Failed to allocate memory for transcoding";
    }
    return "";
}

int convertFromUTF8(const char* source, char* dest, size_t destSize) {
    return convert(source, dest, destSize, G_UTF8_CP, G_LOCAL_CP);
}
int convertToUTF8(const char* source, char* dest, size_t destSize) {
    return convert(source, dest, destSize, G_LOCAL_CP, G_UTF8_CP);
}

std::optional<std::string> local_text_in_utf8(const std::string& text) {
    if (safe_stristr(locale_name(), "UTF-8")) return text;
    CGSString converted;
    if (GStringTranscoder::GetInstance().TranscodeToUTF8(text.c_str(), converted) != GStringTranscoder::OK)
        return {};
    return converted.CStr();
}

size_t UTF8GetSizeByLength(const char* source, size_t length, size_t& bytes) {
    if (!source) return static_cast<size_t>(-1);
    const auto begins_character = [](char c) { return (c & 0xC0) != 0x80; };
    size_t characters = 0;
    const char* at = source;
    for (; *at; at++) {
        if (!begins_character(*at)) continue;
        if (length > 0 && characters == length) break;
        characters++;
    }
    bytes = at - source;
    return characters;
}
