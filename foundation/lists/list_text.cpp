// The one-line text forms of both kinds of list. Extended lists know more kinds of keys and values and take
// spaces between the tokens; all else is one form.
#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/list_text.h"
#include "foundation/lists/pairs.h"
#include "foundation/lists/xkvlist_record.h"
#include "foundation/memory/allocator.h"
#include "foundation/text/names.h"

using namespace quorvane;

namespace {

// Builds the text piece by piece, in a form that TextReader can take apart again.
class TextWriter {
public:
    std::string text;

    // A backslash goes before quotes and backslashes, which take_into() removes again on reading.
    void quoted(std::string_view value) {
        text += '"';
        for (const char c : value) {
            if (c == '"' || c == '\\') text += '\\';
            text += c;
        }
        text += '"';
    }
    void binary(const void* data, size_t length) {
        text += '[' + std::to_string(length) + ']';
        for (size_t i = 0; i < length; i++) hexadecimal(static_cast<const uint8_t*>(data)[i], 2);
    }
    // Characters below 256 become one byte each, others a backslash and four hexadecimal digits.
    // Here a backslash only introduces a code, so a quote can't be escaped by one and is written
    // as \0022.
    void wide(std::wstring_view value) {
        text += "L\"";
        for (const auto c : value) {
            if (c < 256 && c != '"' && c != '\\') {
                text += static_cast<char>(c);
            } else {
                text += '\\';
                hexadecimal(static_cast<uint16_t>(c), 4);
            }
        }
        text += '"';
    }
    // Writes exactly the given number of digits, highest first, with leading zeros. For 0xAF and
    // two digits the shifts are 4 and 0, giving A and F.
    void hexadecimal(ulong64_t value, int digits) {
        while (digits-- > 0) text += "0123456789ABCDEF"[value >> 4 * digits & 15];
    }
    // A whole number gets .0 appended, so 2 becomes 2.0; without it the reader would take it for
    // an integer.
    void floating(double value) {
        const std::string number = write_float(value);
        text += number;
        if (number.find_first_of(".e") == number.npos) text += ".0";
    }
};

void write(TextWriter& out, const TKVList* list) {
    out.text += '(';
    for (const TKVPair* pair = list->list; pair; pair = pair->kv_next) {
        if (pair->kv_prev) out.text += ',';
        out.quoted(pair->key);
        out.text += '=';
        const auto& value = pair->_value;
        const size_t length = static_cast<size_t>(pair->length);
        switch (pair->type) {
            case KVTypeString:
                out.quoted(value._string_value);
                break;
            case KVTypeInt:
                out.text += std::to_string(value._int_value);
                break;
            case KVTypeBinary:
                out.binary(value._binary_value, length);
                break;
            case KVTypeList:
                write(out, value._list_value);
                break;
            case KVTypeUnicode:
                // The length counts bytes, and each unit has two.
                out.wide({value._unicode_value, length / 2});
                break;
            default:
                break;
        }
    }
    out.text += ')';
}

// False when a packed form can't be read.
bool write(TextWriter& out, XKVList* list) {
    if (!list) return out.text += "()", true;
    if (!xkvl_unpack(list)) return false;
    // Stays false once a nested list has failed. The nested write stands before the && so that it
    // runs in any case.
    bool readable = true;
    out.text += '(';
    for (const XKVPair& pair : *list) {
        if (pair.prev) out.text += ',';
        std::visit(ByType{[&](const std::string& key) { out.quoted(key); },
                          [&](int id) { out.text += std::to_string(id); }},
                   pair.key);
        // User type 0 means none and is not written.
        if (pair.user_type) out.text += '@' + std::to_string(pair.user_type);
        out.text += '=';
        std::visit(ByType{[&](const std::string& text) { out.quoted(text); },
                          [&](int number) { out.text += std::to_string(number); },
                          [&](const std::vector<char>& bytes) { out.binary(bytes.data(), bytes.size()); },
                          [&](const SubList& sub) { readable = write(out, sub.list.get()) && readable; },
                          [](std::monostate) {}, [&](const std::wstring& wide) { out.wide(wide); },
                          [&](ulong64_t number) { out.text += "0x", out.hexadecimal(number, 16); },
                          [&](double number) { out.floating(number); }},
                   pair.value);
    }
    out.text += ')';
    return readable;
}

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
// Unlike std::isalnum, these tests don't depend on the locale and accept negative char values.
bool is_alphanumeric(char c) {
    return is_digit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}
bool is_space(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
// Anything that is no digit counts as 0, so damaged input still yields a value.
int hexadecimal_digit(char c) {
    return std::max(hex_digit(c), 0);
}

// Never fails: a text that makes no sense gives what could be made of it.
class TextReader {
public:
    // Keeps only the pointer, so the text must outlive the reader. Null is read as an empty text.
    TextReader(const char* text, bool extended) : at_(text ? text : ""), extended_(extended) {}

    // The opening parenthesis may be missing, so a=1 and (a=1) give the same list. What follows
    // the closing one is ignored.
    XKVListOwner read() {
        if (*at_ == '(') at_++;
        return list(1);
    }

private:
    // From behind the opening parenthesis to behind the closing one.
    XKVListOwner list(int depth) {
        XKVListOwner list(XKVListCreate());
        skip_spaces();
        while (*at_ && *at_ != ')') {
            // Keys are read by the same method as values and then sorted by type. In the plain
            // form a leading digit makes a number, which is no valid key there: 1=a ends the list.
            XKVValue token = value(depth);
            XKVPair* pair;
            if (const auto* text = std::get_if<std::string>(&token)) {
                pair = new XKVPair{*text, std::monostate()};
            } else if (const auto* id = extended_ ? std::get_if<int>(&token) : nullptr) {
                pair = new XKVPair{*id, std::monostate()};
            } else {
                leave();  // no other value can be a key
                break;
            }
            skip_spaces();
            // Reached only behind a quoted or numeric key; a bare word takes the @ as one of its
            // own characters.
            if (extended_ && *at_ == '@') {
                at_++;
                skip_spaces();
                // Kept in eight bits, so 258 becomes 2. atoi doesn't move the position, hence the
                // value that is read next and thrown away.
                pair->user_type = static_cast<uint8_t>(std::atoi(at_));
                value(depth);
                skip_spaces();
            }
            const bool has_value = *at_ == '=';
            if (has_value) {
                at_++;
                skip_spaces();
            }
            // For a key without an equals sign the plain form reads on and finds an empty text, so
            // a,b gives a the value "". The extended form leaves the value unset.
            if (has_value || !extended_) pair->value = value(depth);
            // Commas and blanks in a row are then skipped together: a=1,,b=2 makes two pairs.
            XKVListAddPair(list.get(), pair);
            while (*at_ == ',' || (extended_ ? is_space(*at_) : *at_ == ' ' || *at_ == '\t')) at_++;
        }
        // Steps over the closing parenthesis, also after leave(), so the enclosing list can go on.
        // An unclosed list just ends with the text.
        if (*at_) at_++;
        return list;
    }

    // The first character decides the type. What fits no other form is a bare word, and so is an L
    // without a quote behind it.
    XKVValue value(int depth) {
        if (is_digit(*at_)) return number();
        if (*at_ == '[') return binary();
        if (*at_ == '(') {
            at_++;
            // The limit keeps a deeply nested text from using up the stack. A list beyond it is
            // skipped as a whole and gives an empty SubList.
            if (depth < max_list_depth) return SubList(list(depth + 1).release());
            leave();
            if (*at_) at_++;
            return SubList(nullptr);
        }
        if (*at_ == 'L' && (at_[1] == '"' || at_[1] == '\'')) return wide();
        return *at_ == '"' || *at_ == '\'' ? quoted() : bare();
    }

    XKVValue number() {
        // Setting bit 0x20 turns X into x, so both are accepted. Such a number is 64 bits wide
        // even if it is small; with more than 16 digits the first are shifted out.
        if (extended_ && at_[0] == '0' && (at_[1] | 0x20) == 'x') {
            ulong64_t value = 0;
            for (at_ += 2; std::isxdigit(static_cast<unsigned char>(*at_)); at_++)
                value = value << 4 | hexadecimal_digit(*at_);
            while (is_alphanumeric(*at_)) at_++;
            return value;
        }
        const char* end = at_;
        while (is_digit(*end)) end++;
        // The test for the end is needed because strchr also finds the terminating zero of its
        // string.
        if (extended_ && *end && std::strchr(".eE", *end)) return read_float(at_, &at_);
        // Read as 64 bits and then cut to int, so 4294967295 gives -1.
        const int value = static_cast<int>(std::strtoll(at_, nullptr, 10));
        at_ = end;
        return value;
    }

    // "[4]AB" is four bytes, of which the digits tell the first.
    XKVValue binary() {
        const long long count = std::strtoll(at_ + 1, nullptr, 10);
        while (*at_ && *at_++ != ']') {
        }
        const char* digits = at_;
        while (is_alphanumeric(*at_)) at_++;
        // Rounded up, since an odd last digit still makes a byte: three digits count as two bytes.
        const long long given = (at_ - digits + 1) / 2;
        // A few bytes may be left out, but no number in a text may ask for all memory.
        if (count < 1 || count > given + 1024) return std::vector<char>();
        // Starts as zeros, which remain where digits are missing. [2]ABC gives AB and C0, and
        // digits beyond the count are dropped.
        std::vector<char> bytes(static_cast<size_t>(count));
        for (char& byte : bytes) {
            if (digits == at_) break;
            const int high = hexadecimal_digit(*digits++);
            const int low = digits == at_ ? 0 : hexadecimal_digit(*digits++);
            byte = static_cast<char>(high << 4 | low);
        }
        return bytes;
    }

    XKVValue wide() {
        const char quote = at_[1];
        std::wstring text;
        // A code may be cut short by the closing quote: \41 at the end gives 0x41.
        for (at_ += 2; *at_ && *at_ != quote;) {
            const bool coded = *at_ == '\\';
            // Without the cast to unsigned, a byte such as E9 could become a negative value
            // instead of 00E9.
            wchar_t character = coded ? 0 : static_cast<unsigned char>(*at_);
            at_++;
            for (int i = 0; coded && i < 4 && *at_ && *at_ != quote; i++)
                character = static_cast<wchar_t>(character << 4 | hexadecimal_digit(*at_++));
            text += character;
        }
        if (*at_) at_++;
        return text;
    }

    // Either quote may open the text, and the other kind can then stand inside without a
    // backslash.
    XKVValue quoted() {
        const char quote = *at_++;
        std::string text;
        while (*at_ && *at_ != quote) take_into(text);
        if (*at_) at_++;
        return text;
    }

    // Ends at a closing parenthesis, comma or equals sign unless a backslash precedes it. The
    // extended form trims blanks at the end, so that a = 1 has the key a.
    XKVValue bare() {
        std::string text;
        while (*at_ && !std::strchr("),=", *at_)) take_into(text);
        while (extended_ && !text.empty() && is_space(text.back())) text.pop_back();
        return text;
    }

    // One character, or the one behind a backslash.
    void take_into(std::string& text) {
        // A backslash at the very end adds nothing, and the position stays on the terminating
        // zero.
        if (*at_ == '\\') at_++;
        if (*at_) text += *at_++;
    }

    // To the end of a list that can't be read on.
    void leave() {
        // Starts at 1 for the list already entered and stops on its closing parenthesis, not
        // behind it; the callers step over that one.
        for (int open = 1; *at_; at_++) {
            if (*at_ == '\\' && at_[1])
                at_++;
            else if (*at_ == '(')
                open++;
            else if (*at_ == ')' && --open == 0)
                return;
        }
    }

    void skip_spaces() {
        while (extended_ && is_space(*at_)) at_++;
    }

    // Shared by all the methods: each leaves it behind what it has taken, where the next goes on.
    const char* at_;
    const bool extended_;
};

TKVList* plain_list(const XKVList& from) {
    TKVList* list = TKVListCreate();
    for (const XKVPair& pair : from) {
        // Would throw for a numeric key, but the plain reader makes pairs with text keys only.
        const std::string& key = std::get<std::string>(pair.key);
        // The catch-all at the end drops kinds that plain lists don't have. It matches a double or
        // a 64-bit number exactly, so these aren't converted to int by the handler for numbers.
        std::visit(
            ByType{[&](const std::string& text) {
                       const int length = static_cast<int>(text.size());
                       append_pair(list, key, KVTypeString, length)->_value._string_value = copy_text(text);
                   },
                   [&](int number) { append_pair(list, key, KVTypeInt, 4)->_value._int_value = number; },
                   [&](const std::vector<char>& bytes) {
                       const int length = static_cast<int>(bytes.size());
                       append_pair(list, key, KVTypeBinary, length)->_value._p =
                           tmemdup(bytes.data(), length);
                   },
                   [&](const SubList& sub) {
                       // A list that was nested too deeply is left out together with its key.
                       if (!sub.list) return;
                       // Built before its pair is appended, because the pair's length is the
                       // packed size of the finished list.
                       TKVList* nested = plain_list(*sub.list);
                       append_pair(list, key, KVTypeList, TKVListPackedSize(nested))->_value._list_value =
                           nested;
                   },
                   [&](const std::wstring& wide) { append_wide(list, key, wide); }, [](auto) {}},
            pair.value);
    }
    return list;
}

}  // namespace

std::string quorvane::kvlist_text(const TKVList* list) {
    if (!list) return "NULL";
    TextWriter out;
    write(out, list);
    return out.text;
}

char* TKVListToString(const TKVList* list) {
    return copy_text(kvlist_text(list));
}

TKVList* TKVListFromString(const char* str) {
    // The list that was read lives until the end of this statement, and plain_list copies what it
    // needs from it.
    return plain_list(*TextReader(str, false).read());
}

std::string quorvane::xkvlist_text(XKVList* list) {
    if (!list) return "NULL";
    TextWriter out;
    // If any part is unreadable, the text written so far is thrown away and only the marker is
    // returned.
    return write(out, list) ? out.text : "**Corrupted**";
}

char* XKVListToString(XKVList* list) {
    return copy_text(xkvlist_text(list));
}

XKVList* XKVListFromString(const char* text) {
    return TextReader(text, true).read().release();
}
