/*
 * Tells whether a text is ASCII, UTF-8 or something else, and turns the last kind into UTF-8.
 * Everything rests on first_character(), which checks one character at the start; count() walks a
 * text with it. By these counts to_utf8() decides between mending a damaged UTF-8 text and
 * converting all of it from a code page with iconv.
 */
#include "server/log_database/tables/letters.h"

#include <iconv.h>

#include <algorithm>
#include <cctype>
#include <optional>

#include "foundation/text/transcoder.h"

namespace {

constexpr const char* usual_code_page = "WINDOWS-1252";

bool is_ascii(char byte) {
    return !(byte & 0x80);
}

// How many bytes the first character takes; 0: it isn't UTF-8.
size_t first_character(std::string_view text) {
    // Behind the end a zero is read, which never continues a character, so one that is cut short
    // fails the check below without a look at the size.
    const auto byte = [&](size_t at) -> unsigned char { return at < text.size() ? text[at] : '\0'; };
    const unsigned first = byte(0), second = byte(1);
    // The second ones that would make a character with a shorter form, half of a pair, or one behind the
    // last.
    if ((first == 0xE0 && second < 0xA0) || (first == 0xED && second >= 0xA0) ||
        (first == 0xF0 && second < 0x90) || (first == 0xF4 && second >= 0x90))
        return 0;
    // Bytes from 0x80 to 0xC1 can't begin a character: they continue one, or would start a
    // needlessly long form. 0xE2 asks for 3 bytes. From 0xF5 on the 4 is only provisional and is
    // refused in the last line.
    const size_t size = first < 0x80 ? 1 : first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : 4;
    for (size_t i = 1; i < size; i++)
        if ((byte(i) & 0xC0) != 0x80) return 0;
    return first < 0xF5 ? size : 0;
}

struct Count {
    size_t letters = 0, others = 0;  // beyond ASCII: of UTF-8, and bytes that are none of it
};
Count count(std::string_view text) {
    Count count;
    while (true) {
        text.remove_prefix(std::find_if_not(text.begin(), text.end(), is_ascii) - text.begin());
        if (text.empty()) return count;
        const size_t size = first_character(text);
        (size ? count.letters : count.others)++;
        text.remove_prefix(std::max<size_t>(size, 1));
    }
}

// Bytes at the end: of a letter within which the text was cut.
size_t cut_off(std::string_view text) {
    for (size_t size = 1; size <= std::min<size_t>(text.size(), 3); size++) {
        const std::string last(text.substr(text.size() - size));
        // The tail is filled up with continuing bytes. For E2 82 the last byte alone begins
        // nothing, but both together make a character of 3 bytes where only 2 are there, so 2 are
        // cut off.
        if (first_character(last + "\xBF\xBF\xBF") > size) return size;
    }
    return 0;
}

std::string without_others(std::string_view text) {
    std::string kept;
    while (!text.empty()) {
        const size_t size = first_character(text);
        kept += size ? text.substr(0, size) : "?";
        text.remove_prefix(std::max<size_t>(size, 1));
    }
    return kept;
}

// Owns the iconv handle, hence no copies: two owners would close it twice.
class Converter {
public:
    explicit Converter(const std::string& code_page)
        : code_page_(code_page), handle_(iconv_open("UTF-8", code_page.c_str())) {
        // code_page_ keeps the name that was asked for, so to_utf8() recognizes the converter next
        // time instead of opening it again.
        if (!is_there()) handle_ = iconv_open("UTF-8", usual_code_page);
    }
    ~Converter() {
        if (is_there()) iconv_close(handle_);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    const std::string& code_page() const { return code_page_; }

    std::string convert(std::string_view text) const {
        if (!is_there()) return without_others(text);
        constexpr size_t most_growth = 4;  // bytes for a byte
        std::string converted(most_growth * text.size(), '\0');
        char *in = const_cast<char*>(text.data()), *out = converted.data();
        size_t in_left = text.size(), out_left = converted.size();
        while (iconv(handle_, &in, &in_left, &out, &out_left) == static_cast<size_t>(-1) && in_left &&
               out_left) {
            // iconv has moved both pointers up to the byte it can't convert. That one is replaced,
            // and the loop goes on behind it.
            in++, in_left--;
            *out++ = '?', out_left--;
        }
        converted.resize(out - converted.data());
        return converted;
    }

private:
    bool is_there() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

    const std::string code_page_;
    iconv_t handle_;
};

}  // namespace

Letters letters_of(std::string_view text) {
    const Count found = count(text);
    return found.others ? Letters::foreign : found.letters ? Letters::utf8 : Letters::ascii;
}

const std::string& senders_code_page() {
    static const std::string code_page = [] {
        std::string local = GStringTranscoder::GetInstance().GetOSCodePage(G_LOCAL_CP);
        local.erase(std::min(local.find('@'), local.size()));  // as in de_DE.ISO-8859-15@euro
        std::string name;                                      // of which there are many forms
        // "ISO-8859-1" becomes "iso88591" and is replaced; "ISO-8859-15" becomes "iso885915" and
        // is returned as the system spells it.
        for (const unsigned char c : local)
            if (std::isalnum(c)) name += static_cast<char>(std::tolower(c));
        return name == "utf8" || name == "iso88591" ? usual_code_page : local;
    }();
    return code_page;
}

std::string to_utf8(std::string_view text, const std::string& code_page) {
    // A cut letter mustn't count against UTF-8: "5 € und " with E2 82 at its end has one letter
    // and no others, but would have two others with the tail. On a tie the text is converted.
    const Count found = count(text.substr(0, text.size() - cut_off(text)));
    if (found.letters > found.others) return without_others(text);
    // One for each thread, as an iconv handle has a state that threads can't share.
    static thread_local std::optional<Converter> converter;
    if (!converter || converter->code_page() != code_page) converter.emplace(code_page);
    return converter->convert(text);
}
