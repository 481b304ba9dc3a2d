/*
 * Checks the conversion of foreign texts byte by byte, and where the border between UTF-8 and
 * other bytes runs.
 */
#include "server/log_database/tables/letters.h"

#include <gtest/gtest.h>

namespace {

TEST(ForeignTexts, BecomeUtf8) {
    const struct {
        const char *text, *code_page, *utf8;
    } cases[] = {
        {"Gr\xFC\xDF"
         "e aus K\xF6ln: 5 \x80",
         "WINDOWS-1252", "Grüße aus Köln: 5 €"},
        {"no letter: \x81", "WINDOWS-1252", "no letter: ?"},
        {"\xEF\xF0\xE8\xE2\xE5\xF2", "CP1251", "привет"},
        {"Gr\xFC\xDF", "no such code page", "Grüß"},
        {"Grüße aus K\xC3", "WINDOWS-1252", "Grüße aus K?"},  // cut within a letter
        {"Müller aus K\xC3", "WINDOWS-1252", "Müller aus K?"},
        {"5 € und \xE2\x82", "WINDOWS-1252", "5 € und ??"},
        {"Caf\xE9", "WINDOWS-1252", "Café"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(letters_of(one.text), Letters::foreign) << one.utf8;
        EXPECT_EQ(to_utf8(one.text, one.code_page), one.utf8);
        EXPECT_NE(letters_of(one.utf8), Letters::foreign) << one.utf8;
    }
}

TEST(ForeignTexts, AreToldFromUtf8) {
    EXPECT_EQ(letters_of(""), Letters::ascii);
    EXPECT_EQ(letters_of("Gruss"), Letters::ascii);
    EXPECT_EQ(letters_of("Grüße 漢字 😀 \xF4\x8F\xBF\xBF"), Letters::utf8);
    // Among them are forms longer than needed, half of a pair, a value behind the last character,
    // a lone continuing byte and a cut letter. One such byte after a good letter is enough.
    for (const char* none : {"\xC0\x80", "\xE0\x80\x80", "\xED\xA0\x80", "\xF0\x80\x80\x80",
                             "\xF4\x90\x80\x80", "\xF5\x80\x80\x80", "\x80", "\xE6\xBC", "ü\xFF"})
        EXPECT_EQ(letters_of(none), Letters::foreign);
}

}  // namespace
