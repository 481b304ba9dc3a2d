// Which statements a worker does by its own means.
#pragma once

#include <string_view>

enum class Keyword { none, select, begin, commit, rollback };

// None for what only begins like a transaction's statement: blocks, savepoints, prepared transactions, and
// several statements in one text.
Keyword keyword_of(std::string_view sql);
