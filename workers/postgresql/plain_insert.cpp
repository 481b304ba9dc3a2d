#include "workers/postgresql/plain_insert.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <system_error>

#include "foundation/text/names.h"
#include "workers/framework/statements.h"

using quorvane::same_name;

namespace {

// The next piece of a statement: a word, which may have dots, or else a single character.
std::string_view next_piece(std::string_view& text) {
    skip_blanks(text);
    const auto end =
        std::find_if_not(text.begin(), text.end(), [](char c) { return is_word(c) || c == '.'; });
    const auto piece = text.substr(0, std::max<size_t>(static_cast<size_t>(end - text.begin()), 1));
    text.remove_prefix(piece.size());
    return piece;
}

bool is_name(std::string_view piece) {
    return !piece.empty() && is_word(piece[0]);
}

bool continues(std::string_view& text, std::initializer_list<std::string_view> pieces) {
    return std::ranges::all_of(
        pieces, [&text](std::string_view piece) { return same_name(next_piece(text), piece); });
}

// "nextval('name')"
bool take_next_number(std::string_view& text) {
    return continues(text, {"nextval", "(", "'"}) && is_name(next_piece(text)) && continues(text, {"'", ")"});
}

// A literal without its quotes. Backslashes have to be doubled, where the literal says that they are escapes:
// else their meaning depends on the server's settings.
bool take_text(std::string_view& text, std::string& value) {
    const bool has_escapes = text.starts_with("E'");
    if (!has_escapes && !text.starts_with('\'')) return false;
    for (size_t i = has_escapes ? 2 : 1; i < text.size(); i++) {
        const char c = text[i];
        if (c == '\'' || c == '\\') {
            const bool is_double = text.substr(i + 1, 1) == text.substr(i, 1);
            if (c == '\'' && !is_double) {
                text.remove_prefix(i + 1);
                return true;
            }
            // In some encodings the second byte of a character looks like a backslash.
            if (c == '\\' && (!has_escapes || !is_double || text[i - 1] & 0x80)) return false;
            i++;
        }
        value += c;
    }
    return false;
}

// A whole number. Its type, since not every column takes it; null where there is none.
const char* take_number(std::string_view& text, std::string& value) {
    int64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc()) return nullptr;
    value += std::to_string(number);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return number == static_cast<int32_t>(number) ? "::integer" : "::bigint";
}

}  // namespace

InsertedRow row_of_insert(std::string_view text, const std::function<bool(std::string_view& text)>& take) {
    if (!continues(text, {"insert", "into"})) return {};
    const std::string_view table = next_piece(text);
    if (!is_name(table)) return {};
    std::string_view piece = next_piece(text);
    if (piece == "(") {  // the columns
        while (is_name(piece = next_piece(text)) || piece == ",") {
        }
        if (piece != ")") return {};
        piece = next_piece(text);
    }
    if (!same_name(piece, "values")) return {};
    const std::string_view row = text;
    if (!continues(text, {"("})) return {};
    do {
        skip_blanks(text);
        std::string_view rest = text;
        if (take_next_number(rest))
            text = rest;
        else if (!take(text))
            return {};
        piece = next_piece(text);
    } while (piece == ",");
    return piece == ")" && next_piece(text).empty() ? InsertedRow{table, row} : InsertedRow();
}

bool PlainInsert::read(std::string_view sql) {
    statement_.clear();
    texts_.clear();
    size_t count = 0;
    const char* copied = sql.data();
    const auto take = [&](std::string_view& text) {
        statement_.append(copied, text.data());
        const char* type = "";  // the column's
        if (!take_text(text, texts_) && !(type = take_number(text, texts_))) return false;
        texts_ += '\0';
        statement_.append(1, '$').append(std::to_string(++count)).append(type);
        copied = text.data();
        return true;
    };
    table_ = row_of_insert(sql, take).table;
    if (table_.empty()) {
        statement_.clear();
        return false;
    }
    statement_.append(copied, sql.data() + sql.size());
    values_.clear();
    for (const char* text = texts_.data(); values_.size() < count; text += strlen(text) + 1)
        values_.push_back(text);
    return true;
}
