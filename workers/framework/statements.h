// What a worker understands of a statement.
#pragma once

#include <algorithm>
#include <string_view>

// Letters, digits and underscores: what the names of placeholders and parameters are made of.
constexpr bool is_word(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

inline void skip_blanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

enum class Keyword { none, select, begin, commit, rollback };

// None for what only begins like a transaction's statement: blocks, savepoints, prepared transactions, and
// several statements in one text.
Keyword keyword_of(std::string_view sql);

// Whether a text begins as a query may, behind comments and brackets.
bool may_be_query(std::string_view sql);

// Whether a text that gave rows may have done more than read: as a CALL, several statements, or with an
// INSERT, UPDATE, DELETE or MERGE in it.
bool may_change(std::string_view sql);

// The reason to refuse one that only read, where nobody takes rows.
constexpr char unwanted_rows[] =
    "The rows of this statement would be lost: to give them, it has to begin with SELECT, "
    "without a line break or a comment in front";
