#include "foundation/text/transcoder.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdlib>
#include <cstring>

namespace {

using Transcoder = GStringTranscoder;

// Bytes by the program iconv.
TEST(Transcoder, BothWays) {
    const struct {
        const char *code_page, *utf8, *local;
    } known[] = {
        {"ISO-8859-15", "Gr\u00fc\u00dfe, 10 \u20ac",
         "Gr\xfc\xdf"
         "e, 10 \xa4"},
        {"CP1251", "\u0421\u0438\u0433\u043d\u0430\u043b", "\xd1\xe8\xe3\xed\xe0\xeb"},
        {"UTF-8", "\u20ac", "\u20ac"},
    };
    for (const auto& [code_page, utf8, local] : known) {
        const Transcoder transcoder(code_page);
        CGSString text;
        EXPECT_EQ(transcoder.Convert(utf8, text, G_UTF8_CP, G_LOCAL_CP), Transcoder::OK);
        EXPECT_STREQ(text, local);
        EXPECT_EQ(transcoder.TranscodeToUTF8(text, text), Transcoder::OK);
        EXPECT_STREQ(text, utf8);
    }
}

TEST(Transcoder, TellsWhatWentWrong) {
    CGSString text("before");
    EXPECT_EQ(Transcoder("iso-8859-1").Convert("ab\xC3", text, G_UTF8_CP, G_LOCAL_CP),
              Transcoder::ERROR_TRANSCODING);
    EXPECT_STREQ(text, "ab");
    EXPECT_EQ(Transcoder("no-such-page").TranscodeToUTF8("a", text),
              Transcoder::ERROR_TRANSCODER_NOT_AVAILABLE);
    EXPECT_STREQ(Transcoder::GetErrorMessage(Transcoder::ERROR_TRANSCODER_NOT_AVAILABLE),
                 "UTF8 Transcoder not available");
}

TEST(Transcoder, CodePageComesFromTheEnvironment) {
    const char* const names[] = {"LANG", "LC_CTYPE", "LC_ALL", "VTRX_TRANSLOCALCP"};
    for (const char* name : names) unsetenv(name);
    EXPECT_EQ(Transcoder::DetermineLocalCodePage(), "iso-8859-1");
    const struct {
        const char *name, *value, *code_page;
    } known[] = {
        // each goes before those above it
        {"LANG", "en_US.UTF-8", "UTF-8"},
        {"LC_CTYPE", "POSIX", "iso-8859-1"},
        {"LC_ALL", "de_DE.ISO-8859-15", "ISO-8859-15"},
        {"VTRX_TRANSLOCALCP", "x.CP1251", "CP1251"},
        {"VTRX_TRANSLOCALCP", "CP1251", "iso-8859-1"},
        {"VTRX_TRANSLOCALCP", "", "ISO-8859-15"},  // as if it were unset
    };
    for (const auto& [name, value, code_page] : known) {
        setenv(name, value, 1);
        EXPECT_EQ(Transcoder::DetermineLocalCodePage(), code_page) << name;
    }
    for (const char* name : names) unsetenv(name);
}

// The process's own code page is fixed at first use, hence a process for the test.
TEST(TranscoderDeathTest, IntoABuffer) {
    const auto all_is_well = [] {
        setenv("VTRX_TRANSLOCALCP", "x.ISO-8859-1", 1);
        char text[4] = "?";
        return convertToUTF8("\xE9", text, 3) == 1 && !strcmp(text, "\u00e9") &&
               convertToUTF8("a\xE9", text, 3) == 0 && !*text && convertToUTF8("a\xE9", text, 4) == 1 &&
               convertFromUTF8("\u00e9", text, 2) == 1 && !strcmp(text, "\xE9") &&
               convertFromUTF8("a\xC3", text, 4) == 0 && !*text;
    };
    EXPECT_EXIT(_exit(all_is_well() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(Transcoder, Utf8IsMeasuredInCharacters) {
    const struct {
        size_t length, characters, bytes;
    } known[] = {{2, 2, 3}, {0, 3, 4}, {9, 3, 4}, {3, 3, 4}, {1, 1, 1}};
    for (const auto& [length, characters, expected] : known) {
        size_t bytes = 0;
        EXPECT_EQ(UTF8GetSizeByLength("a\u00e9b", length, bytes), characters);
        EXPECT_EQ(bytes, expected) << length;
    }
    size_t bytes = 7;
    EXPECT_EQ(UTF8GetSizeByLength(nullptr, 1, bytes), static_cast<size_t>(-1));
    EXPECT_EQ(bytes, 7u);
}

}  // namespace
