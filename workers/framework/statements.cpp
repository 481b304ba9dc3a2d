#include "workers/framework/statements.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "foundation/text/names.h"

namespace {

constexpr std::pair<std::string_view, Keyword> keywords[] = {{"select", Keyword::select},
                                                             {"begin", Keyword::begin},
                                                             {"commit", Keyword::commit},
                                                             {"rollback", Keyword::rollback}};

// Up to the next word: any, or one outside of literals, quoted names and comments. Whether a semicolon was on
// the way.
bool skip_to_word(std::string_view& text, bool any) {
    bool ends_statement = false;
    const auto skip = [&text](size_t begin, std::string_view end) {
        const size_t at = text.find(end, begin);
        text.remove_prefix(at == text.npos ? text.size() : at + end.size());
    };
    while (!text.empty() && !is_word(text.front())) {
        ends_statement |= text.front() == ';';
        if (any)
            text.remove_prefix(1);
        else if (text.starts_with("--"))
            skip(2, "\n");
        else if (text.starts_with("/*"))
            skip(2, "*/");
        else if (text.front() == '\'' || text.front() == '"')
            skip(1, text.substr(0, 1));
        else
            text.remove_prefix(1);
    }
    return ends_statement;
}

// Takes the next word, in lower case; empty before any other character.
std::string next_word(std::string_view& text) {
    skip_blanks(text);
    std::string word;
    for (; !text.empty() && (is_word(text.front()) || text.front() & 0x80); text.remove_prefix(1))
        word += quorvane::small_letter(text.front());
    return word;
}

bool is_one_of(std::span<const std::string_view> words, std::string_view word) {
    return std::ranges::find(words, word) != words.end();
}

}  // namespace

Keyword keyword_of(std::string_view sql) {
    sql.remove_prefix(std::min(sql.find_first_not_of(' '), sql.size()));
    if (!sql.empty() && sql.front() < ' ') return Keyword::none;
    const auto* found =
        std::ranges::find(keywords, next_word(sql), &std::pair<std::string_view, Keyword>::first);
    if (found == std::end(keywords)) return Keyword::none;
    const Keyword keyword = found->second;
    if (keyword == Keyword::select) return keyword;

    sql = sql.substr(0, sql.find_last_not_of(" \t\r\n;") + 1);
    if (sql.find(';') != sql.npos) return Keyword::none;
    std::string next = next_word(sql);
    if (next == "work" || next == "tran" || next == "transaction") next = next_word(sql);
    if (keyword == Keyword::begin) return next.empty() && sql.empty() ? keyword : Keyword::none;
    // A vendor's own additions don't change that the transaction ends.
    constexpr std::string_view others[] = {"to", "prepared", "force", "and"};
    return is_one_of(others, next) ? Keyword::none : keyword;
}

bool may_be_query(std::string_view sql) {
    constexpr std::string_view queries[] = {"select", "with", "values", "table", "explain", "execute"};
    skip_to_word(sql, false);
    return is_one_of(queries, next_word(sql));
}

bool may_change(std::string_view sql) {
    constexpr std::string_view changes[] = {"insert", "update", "delete", "merge"};
    constexpr std::string_view of_locks[] = {"for", "key", "keep"};  // SELECT ... FOR NO KEY UPDATE
    // Databases differ in where a literal with one of these ends, or a comment with another in it. There
    // every word counts.
    const bool is_in_doubt = sql.find_first_of("\\$") != sql.npos || sql.find("/*") != sql.rfind("/*");
    std::string last;
    for (;;) {
        const bool ends_statement = skip_to_word(sql, is_in_doubt);
        if (sql.empty()) return false;
        std::string word = next_word(sql);
        const bool is_first = last.empty();
        if (word == "call" && (is_first || is_in_doubt)) return true;
        if (!is_first && (ends_statement || (is_one_of(changes, word) && !is_one_of(of_locks, last))))
            return true;
        last = std::move(word);
    }
}
