/*
 * Reduces SQL to the text outside its quotes and comments, so that a search in it isn't misled by
 * what they contain. bare_text() looks at how the rest of the text begins, asks a helper for the
 * size of that piece, appends a short replacement or one copied character, and moves on by that
 * size. only_changes_rows() searches the result for a second statement.
 */
#include "workers/postgresql/statement_text.h"

#include <algorithm>
#include <cstddef>

#include "foundation/text/names.h"
#include "workers/framework/statements.h"

namespace {

constexpr char blanks[] = " \t\r\n\f\v";

bool is_in_name(char c) {
    return is_word(c) || c == '$' || c & 0x80;
}

// Each of these answers the size of what a text begins with, which may lack its end.

size_t up_to(std::string_view end, std::string_view text, size_t from) {
    const size_t at = text.find(end, from);
    return at == text.npos ? text.size() : at + end.size();
}

size_t comment(std::string_view text) {  // others may stand in it
    size_t size = 2;
    for (int depth = 1; depth > 0 && size < text.size();) {
        const std::string_view mark = text.substr(size, 2);
        if (mark == "/*") depth++;
        if (mark == "*/") depth--;
        size += mark == "/*" || mark == "*/" ? 2 : 1;
    }
    return size;
}

size_t literal(std::string_view text, bool has_escapes) {  // up to its next quote, which may be a double one
    size_t size = 1;
    while (size < text.size() && text[size] != '\'') size += has_escapes && text[size] == '\\' ? 2 : 1;
    // An unclosed literal has no quote to count, and an escape at the very end steps past the
    // text, so the sum is capped.
    return std::min(size + 1, text.size());
}

size_t dollar_literal(std::string_view text) {  // "$$...$$" or "$name$...$name$"; 0: none
    const size_t end = text.find('$', 1);
    // A digit can't begin the name between dollars, so "$1" stays a parameter.
    if (end == text.npos || (text[1] >= '0' && text[1] <= '9') ||
        !std::all_of(text.begin() + 1, text.begin() + static_cast<std::ptrdiff_t>(end), is_in_name))
        return 0;
    return up_to(text.substr(0, end + 1), text, end + 1);
}

}  // namespace

std::string bare_text(std::string_view sql, bool plain_literals_have_escapes) {
    std::string bare;
    bool has_escapes = false;  // the last literal
    while (!sql.empty()) {
        size_t size = 0;
        const char* place = " ";
        if (sql.starts_with("--")) {
            size = std::min(sql.find_first_of("\r\n"), sql.size());
        } else if (sql.starts_with("/*")) {
            size = comment(sql);
        } else if (sql.front() == '"') {
            size = up_to("\"", sql, 1);
            place = "\"\"";
        } else if (sql.front() == '\'') {
            // Literals with only blanks between them may be one to the server, so the later one
            // keeps the escapes of the first. Comments are blanks in bare by now.
            const size_t last = bare.find_last_not_of(blanks);
            const bool continues = last != bare.npos && bare[last] == '\'';
            // The E must be a word of its own: in type'a' it only ends a name.
            const bool is_marked = !bare.empty() && (bare.back() == 'E' || bare.back() == 'e') &&
                                   (bare.size() == 1 || !is_in_name(bare[bare.size() - 2]));
            if (!continues) has_escapes = is_marked || plain_literals_have_escapes;
            size = literal(sql, has_escapes);
            place = "''";
        } else if (sql.front() == '$' && (bare.empty() || !is_in_name(bare.back()))) {
            size = dollar_literal(sql);
        }
        if (size == 0) {
            bare += sql.front();
            size = 1;
        } else {
            bare += place;
        }
        sql.remove_prefix(size);
    }
    return bare;
}

bool begins_with(std::string_view sql, std::initializer_list<std::string_view> words) {
    sql.remove_prefix(std::min(sql.find_first_not_of(blanks), sql.size()));
    return std::ranges::any_of(words, [sql](std::string_view word) {
        return quorvane::same_name(sql.substr(0, word.size()), word) &&
               (sql.size() == word.size() || !is_in_name(sql[word.size()]));
    });
}

bool only_changes_rows(std::string_view sql, bool plain_literals_have_escapes) {
    if (!begins_with(sql, {"insert", "update", "delete"})) return false;
    // Without a semicolon there is just one statement, which spares the walk through a long text.
    if (sql.find(';') == sql.npos) return true;
    const std::string bare = bare_text(sql, plain_literals_have_escapes);
    // "DELETE from a; ; -- b" passes, because its comment has become a blank.
    const size_t end = bare.find(';');
    return end == bare.npos || bare.find_first_not_of(" \t\r\n\f\v;", end) == bare.npos;
}
