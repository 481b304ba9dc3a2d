// What a worker understands of a statement.
#pragma once

#include <string_view>

// Letters, digits and underscores: what the names of placeholders and parameters are made of.
constexpr bool is_word(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

enum class Keyword { none, select, begin, commit, rollback };

// None for what only begins like a transaction's statement: blocks, savepoints, prepared transactions, and
// several statements in one text.
Keyword keyword_of(std::string_view sql);
