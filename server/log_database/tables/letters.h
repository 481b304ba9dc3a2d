// Texts come in the encoding of their sender, which no record names.
#pragma once

#include <string>
#include <string_view>

enum class Letters { ascii, utf8, foreign };
Letters letters_of(std::string_view text);

// In which foreign texts count as written: the local code page, or Windows-1252 where that is UTF-8 or
// ISO-8859-1.
const std::string& senders_code_page();

// Of a foreign text. What is no letter there becomes a question mark; of a text that is UTF-8 but for some
// bytes, as one that was cut within a letter, only these.
std::string to_utf8(std::string_view text, const std::string& code_page = senders_code_page());
