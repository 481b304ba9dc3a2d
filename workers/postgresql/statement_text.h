// How PostgreSQL reads the text of a statement.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

// Without what stands in literals, quoted names and comments. In a literal that doesn't begin with E, a
// backslash is an escape when the server's standard_conforming_strings is off.
std::string bare_text(std::string_view sql, bool plain_literals_have_escapes);

bool begins_with(std::string_view sql, std::initializer_list<std::string_view> words);

// A single INSERT, UPDATE or DELETE: it changes neither what tables are nor how a text is understood.
bool only_changes_rows(std::string_view sql, bool plain_literals_have_escapes);
