/*
 * Tries the print engine in two ways: by fixed expectations where it has its own rules, and by
 * random comparison with snprintf where both should agree. The fixed tests also cover full
 * buffers, growth to the heap and the listing of a format's argument types. The random test builds
 * formats from flags, widths and precisions and stops at the first difference.
 */
#include "foundation/text/gprintf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <limits>
#include <random>
#include <string>

// The engine's own grammar is what is tried here.
#pragma GCC diagnostic ignored "-Wformat"
#pragma GCC diagnostic ignored "-Wformat-extra-args"
#pragma GCC diagnostic ignored "-Wformat-overflow"
#pragma GCC diagnostic ignored "-Wformat-zero-length"
#pragma GCC diagnostic ignored "-Wformat-security"

using namespace quorvane;

namespace {

// Builds the string from the returned length and not up to a terminator, so that zero characters
// in the output can be compared.
template <class... Arguments>
std::string print(const char* format, Arguments... arguments) {
    char text[500];
    const int length = gsnprintf(text, sizeof text, format, arguments...);
    return length < 0 ? "failed" : std::string(text, length);
}

TEST(FormattedPrint, DiffersFromTheCLibraryWhereItShould) {
    EXPECT_EQ(print("100%% done"), "100%");
    EXPECT_EQ(print("%lld", 5L), "l");
    EXPECT_EQ(print("ab%"), std::string("ab\0", 3));
    // Binary digits: 5 is 101, and the '#' adds no prefix to them.
    EXPECT_EQ(print("%b %08b %#b", 5, 5, 5), "101 00000101 101");
    EXPECT_EQ(print("%#o %#o", 8, 0), "010 00");
    EXPECT_EQ(print("%p %p", nullptr, reinterpret_cast<void*>(0x7f001234)), "0 7f001234");
    // Unlike in the C library, the '0' flag holds for narrow text and characters too, while '-'
    // cancels it.
    EXPECT_EQ(print("%05s|%-05s|%03c", "ab", "ab", 'x'), "000ab|ab   |00x");
    EXPECT_EQ(print("%.3s|%s", nullptr, nullptr), "(nu|(null)");
    EXPECT_EQ(print("%5S|%.2S", L"abc", L"abc"), "  abc|ab");
    EXPECT_EQ(print("%+u", 7), "7");
}

TEST(FormattedPrint, HugePrecisionsAndWideTextsAreBounded) {
    const std::wstring wide(3000, L'w');
    char text[8000];
    // 2000 digits, the bar and 3000 wide characters of one byte each make 5001.
    EXPECT_EQ(gsnprintf(text, sizeof text, "%.2000d|%S", 7, wide.c_str()), 5001);
    // 1e300 has 301 digits before the point, and the precision is cut to 1024.
    EXPECT_EQ(gsnprintf(text, sizeof text, "%.5000f", 1e300), 301 + 1 + 1024);
    EXPECT_EQ(gsnprintf(text, sizeof text, "%.1024Lf", std::numeric_limits<long double>::max()),
              4933 + 1 + 1024);
}

TEST(FormattedPrint, AFullBufferHasNoTerminatorAndANegativeResult) {
    // The calls below are told of 8 bytes at most, so the ninth question mark has to survive, and
    // the array's own terminator still ends the comparison.
    char text[10] = "?????????";
    EXPECT_EQ(gsnprintf(text, 8, "%s", "abcdefg"), 7);
    EXPECT_EQ(gsnprintf(text, 8, "%s", "abcdefgh"), -8);
    EXPECT_STREQ(text, "abcdefgh?");
    // The number takes one byte and " and more" loses its last two characters.
    EXPECT_LT(gsnprintf(text, 8, "%d and more", 1), 0);
    EXPECT_STREQ(text, "1 and mo?");
    EXPECT_EQ(gsnprintf(text, 8, "%s%s%s", "abcd", "efghijk", "lmn"),
              -11);  // ends with the piece that was cut
    // Nothing had to be written, so this is no failure, though there is no place for a terminator.
    EXPECT_EQ(gsnprintf(text, 0, ""), 0);
    EXPECT_EQ(gsnprintf(text, 0, "%s", "abc"), -1);
    EXPECT_EQ(gsnprintf(text, 8, nullptr), -1);
}

TEST(FormattedPrint, FormatTextAlwaysTerminates) {
    char text[5];
    // One of the 5 bytes is kept for the terminator, which leaves four digits.
    EXPECT_EQ(format_text(text, sizeof text, "%d", 12345), 4);
    EXPECT_STREQ(text, "1234");
    EXPECT_EQ(format_text(text, 1, "%d", 12345), 0);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(format_text(text, 0, "%d", 12345), 0);
}

TEST(FormattedPrint, CallsOnOneBufferAppendAndMoveItToTheHeap) {
    // Just enough for "abc" and its terminator, so the first call stays in it and the second has
    // to move.
    char storage[4];
    GSTRBUF buffer;
    ASSERT_EQ(gstrinit(&buffer, storage, sizeof storage, 1), 0);
    EXPECT_EQ(gssnprintf(&buffer, "%s", "abc"), 3);
    EXPECT_EQ(buffer.str, storage);
    EXPECT_EQ(gssnprintf(&buffer, "%d", 42), 2);
    // 4 + 4 / 2 + 1000.
    EXPECT_EQ(buffer.size, 1006);
    // 5 + 2000 characters pass 1006 and force a second growth, this time from heap to heap.
    EXPECT_EQ(gssnprintf(&buffer, "%2000s", "x"), 2000);
    EXPECT_EQ(std::string(buffer.str), "abc42" + std::string(1999, ' ') + "x");
    EXPECT_EQ(gstrreset(&buffer), 0);
    EXPECT_EQ(gssnprintf(&buffer, "again"), 5);
    EXPECT_STREQ(buffer.str, "again");
    EXPECT_EQ(gstrfree(&buffer), 0);

    // No storage and no leave to grow is refused.
    EXPECT_EQ(gstrinit(&buffer, nullptr, 10, 0), -1);
    ASSERT_EQ(gstrinit(&buffer, nullptr, 0, 1), 0);
    EXPECT_EQ(buffer.size, 1000);
    gstrfree(&buffer);
}

TEST(FormattedPrint, TellsTheArgumentsOfAFormat) {
    FMTINFO info;
    // Seven conversions, but the '*' takes an int of its own.
    EXPECT_EQ(parse_printf(&info, "%*d %s %lu %Lf %S %p %c"), 8);
    const FMTSPEC expected[] = {SP_INT, SP_INT, SP_PCHAR, SP_ULONG, SP_LDOUBLE, SP_PWCHAR, SP_ULONG, SP_INT};
    EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), info.spec));
    // "%%" counts as unknown and ends the list, so the "%s" isn't reached.
    EXPECT_EQ(parse_printf(&info, "%d %% %s"), 2);
    EXPECT_EQ(info.spec[1], SP_UNKNOWN);
    EXPECT_STREQ(getcargtype(SP_PWCHAR), "const wchar_t*");
    EXPECT_STREQ(getcargtype(SP_MAX), "unknown");
}

// Prints the same value by the engine and by the C library, with random flags, widths and precisions.
class BesideTheCLibrary {
public:
    // `modifier` and the type of `value` have to match, as both printers read the argument by the
    // format. The angle brackets around the conversion make padding on either side visible.
    template <class Value>
    void try_one(const char* modifier, const char* kinds, const char* flags, Value value) {
        const char kind = kinds[random_() % strlen(kinds)];
        std::string format = "<%";
        // '#' is left out for 'o', where the engine's prefix differs from the C library's.
        for (const char* flag = flags; *flag; flag++)
            if (random_() % 3 == 0 && !(kind == 'o' && *flag == '#')) format += *flag;
        // Widths run from -20 to 39 and precisions from -5 to 24. Negative ones only reach the
        // printers through '*'; in a written format a width that isn't positive drops the
        // precision as well.
        const int width = static_cast<int>(random_() % 60) - 20,
                  precision = static_cast<int>(random_() % 30) - 5;
        const bool stars = random_() % 2;
        if (stars)
            format += "*.*";
        else if (width > 0)
            format += std::to_string(width) + (precision >= 0 ? "." + std::to_string(precision) : "");
        format = format + modifier + kind + ">";

        char ours[700], theirs[700];
        const int length = stars ? gsnprintf(ours, sizeof ours, format.c_str(), width, precision, value)
                                 : gsnprintf(ours, sizeof ours, format.c_str(), value);
        const int expected = stars ? snprintf(theirs, sizeof theirs, format.c_str(), width, precision, value)
                                   : snprintf(theirs, sizeof theirs, format.c_str(), value);
        // A fatal failure leaves only this function, so the loop in the test checks for it itself.
        ASSERT_STREQ(ours, theirs) << format << " " << width << " " << precision;
        ASSERT_EQ(length, expected);
    }

    // Small and large values alike.
    uint64_t bits() {
        // The shift by 0 to 63 bits spreads the magnitudes. The mask is all ones, or zero in about
        // one case of ten, so that zero turns up often.
        return (uint64_t{random_()} << 32 | random_()) >> (random_() % 64) & -(random_() % 10 != 0);
    }

private:
    // A fixed seed, so a failure comes back on the next run.
    std::mt19937 random_{1};
};

TEST(FormattedPrint, PrintsWhatTheCLibraryPrints) {
    BesideTheCLibrary print;
    for (int i = 0; i < 20000 && !testing::Test::HasFatalFailure(); i++) {
        const uint64_t bits = print.bits();
        // When `bits` is zero, the quotient is infinite or NaN, which puts those values to the
        // test as well.
        const auto number =
            static_cast<double>(static_cast<int64_t>(print.bits())) / static_cast<double>(bits);
        print.try_one("", "di", "-+ 0", static_cast<int>(bits));
        print.try_one("l", "di", "-+ 0", static_cast<long>(bits));
        print.try_one("h", "di", "-+ 0", static_cast<int>(bits));
        print.try_one("", "uxXo", "-#0", static_cast<unsigned>(bits));
        print.try_one("l", "uxXo", "-#0", static_cast<unsigned long>(bits));
        print.try_one("", "eEfgG", "-+ #0", number);
        print.try_one("L", "eEfgG", "-+ #0", static_cast<long double>(number));
        print.try_one("", "s", "-", "some text");
    }
}

}  // namespace
