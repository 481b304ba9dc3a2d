/*
 * Writes messages with GCMessage and compares them byte by byte with the expected wire form, or
 * reads them back through a GCIMessage. Reader collects the reports of failing getters in a
 * string, while reports made during a parse are caught from standard error. The limits get most
 * attention: a full buffer, the longest bstring, a text that just fits, and damaged bytes. As a
 * reader only points into the bytes, the message it reads has to stay alive and unchanged.
 */
#include "foundation/messages/GCMessage.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/testing.h"
#include "foundation/testing.h"

namespace {

std::string written(const GCMessage& message) {
    return {message.get_buffer(), message.get_size()};
}

// Collects the reports that come after the parse.
class Reader : public GCIMessage {
public:
    // The parse runs in the base constructor, when the override below is not yet in force; its
    // reports go to standard error, and only is_error() shows them here.
    explicit Reader(const GCMessage& from) : GCIMessage(from.get_buffer(), from.get_size()) {}
    std::string reports;

protected:
    void error(va_list args, const char* fmt) override {
        char line[200];
        vsnprintf(line, sizeof line, fmt, args);
        reports += line;
    }
};

TEST(GCMessage, WritesInTheOrderOfTheCalls) {
    GCMessage message(7, nullptr, 0);
    EXPECT_EQ(written(message), bytes("00 00 00 00 07"));
    // The head takes 5 bytes and an integer 4 for the id, 1 for the type and 4 for the value: 14.
    // The text adds 4 + 1, a two-byte length and 2 characters: 23.
    EXPECT_EQ(message.add_int_attrib(1, 5), 14u);
    EXPECT_EQ(message.add_string_attrib(2, "ab"), 23u);
    EXPECT_EQ(written(message),
              bytes("02 00 00 00 07  00 00 00 01 69 00 00 00 05  00 00 00 02 73 00 02 61 62"));
    // A refused attribute gives 0 and must leave neither bytes nor a changed size behind.
    EXPECT_EQ(message.add_string_attrib(3, nullptr), 0u);
    EXPECT_EQ(message.add_binary_attrib(3, "x", -1), 0u);
    EXPECT_EQ(message.get_size(), 23u);
}

TEST(GCMessage, MovesToTheHeapWhenTheBufferIsFull) {
    // One byte more than the message is told of, as a guard: a write past the 16 bytes would
    // change the 'x'.
    char buffer[16 + 1];
    buffer[16] = 'x';
    GCMessage message(7, buffer, 16);
    message.add_int_attrib(1, 5);
    message.add_binary_attrib(2, std::string(40, 'b').data(), 40);
    for (int i = 0; i < 300; i++) message.add_string_attrib(i, "some text");
    EXPECT_EQ(buffer[16], 'x');
    // The move copies the message, so the caller's buffer keeps its state from before: one
    // attribute, counted as 1.
    EXPECT_EQ(std::string(buffer, 14), bytes("01 00 00 00 07  00 00 00 01 69 00 00 00 05"));
    EXPECT_NE(message.get_buffer(), buffer);
    // The binary takes 4 + 1 + 2 + 40 = 47 bytes, and each text 4 + 1 + 2 + 9 = 16.
    EXPECT_EQ(message.get_size(), 5u + 9 + 47 + 300 * 16);

    // Too small even for the head, which therefore has to go to the heap at once.
    char tiny[2];
    EXPECT_EQ(written(GCMessage(7, tiny, sizeof tiny)), bytes("00 00 00 00 07"));
}

TEST(GCIMessage, ReadsWhatWasWritten) {
    KVListOwner list(TKVListCreate());
    TKVListAddInt(list.get(), "a", 1);
    // With the 70000 characters its packed form exceeds 65535 bytes, so it travels as a binary,
    // while the short list travels as a bstring.
    KVListOwner long_list(TKVListDup(list.get()));
    TKVListAddString(long_list.get(), "b", std::string(70000, 'x').c_str());

    GCMessage message(7, nullptr, 0);
    message.add_int_attrib(1, -5);
    message.add_string_attrib(300, "abc");
    message.add_binary_attrib(70000, "0123456789", 10);
    message.add_kvlist_attrib(4, list.get());
    message.add_kvlist_attrib(5, long_list.get());
    // The length field counts its own two bytes: 65533 + 2 = 65535 is the most it can hold, so one
    // byte more has to become a binary.
    message.add_binary_attrib(6, std::string(65533, 'b').data(), 65533);
    message.add_binary_attrib(7, std::string(65534, 'B').data(), 65534);

    Reader reader(message);
    int number = 0;
    long wide = 0;
    const char* data = nullptr;
    char text[8];
    EXPECT_EQ(reader.get_id(), 7);
    EXPECT_EQ(reader.get_int(1, &number), 0);
    EXPECT_EQ(number, -5);
    EXPECT_EQ(reader.get_int(1, &wide), 0);
    EXPECT_EQ(wide, -5);
    // Exactly enough: three characters and the closing zero.
    EXPECT_EQ(reader.get_string(300, text, 4), 3);
    EXPECT_STREQ(text, "abc");
    // Only the first 8 of the 10 bytes are copied, without a closing zero.
    EXPECT_EQ(reader.get_binary(70000, text, sizeof text), 0);
    EXPECT_EQ(std::string(text, 8), "01234567");
    int packed_length;
    const std::string packed = taken(TKVListPack(list.get(), &packed_length), 14);
    EXPECT_EQ(std::string(data, reader.get_bstring(4, &data)), packed);
    EXPECT_EQ(TKVListGetIntValue(KVListOwner(reader.dup_kvlist(4)).get(), "a"), 1);
    EXPECT_EQ(TKVListGetIntValue(KVListOwner(reader.dup_kvlist(5)).get(), "a"), 1);
    EXPECT_TRUE(reader.is_present(6, attr_bstring));
    EXPECT_TRUE(reader.is_present(7, attr_binary));
    EXPECT_EQ(taken(reader.dup_string(300)), "abc");
    EXPECT_EQ(taken(reader.dup_string(301, "default")), "default");
    EXPECT_EQ(taken(reader.dup_binary(70000)), "0123456789");
    // What applications read themselves: an integer's size is its value, a bstring begins with its length.
    EXPECT_EQ(reader.get_attr(1)->size, size_t(-5));
    EXPECT_EQ(std::string(reader.get_attr(4)->value.data, reader.get_attr(4)->size), packed);
    EXPECT_EQ(reader.get_attr(300)->bytes(), "abc");
    EXPECT_EQ(reader.get_attr(70000)->bytes(), "0123456789");
    // An absent id on each of the two lookup paths: 301 is searched in the list, 200 is looked up
    // in the table.
    EXPECT_FALSE(reader.is_present(301));
    EXPECT_FALSE(reader.is_present(200));
    EXPECT_FALSE(reader.is_error());
    EXPECT_EQ(reader.reports, "");
}

TEST(GCIMessage, ReportsWhatDoesNotFit) {
    GCMessage message(7, nullptr, 0);
    message.add_string_attrib(1, "abc");
    message.add_binary_attrib(2, "123456", 6);
    Reader reader(message);
    int number;
    char text[8];
    // One call for each negative code, in the order -1 to -5. None of them may stop the reader
    // from answering the next.
    EXPECT_EQ(reader.get_int(3, &number), -1);
    EXPECT_EQ(reader.get_int(1, &number), -2);
    EXPECT_EQ(reader.get_string(1, text, 0), -3);
    EXPECT_EQ(reader.get_string(1, text, 3), -4);
    EXPECT_EQ(reader.get_binary(2, text, 8), -5);
    EXPECT_TRUE(reader.is_error());
    EXPECT_EQ(reader.reports,
              "attr not found 3\n"
              "invalid attr 1 type, expected 0, present 1\n"
              "invalid get_string param str or size, attr_id 1\n"
              "string attr 1 too long, expected 3 present 3\n"
              "data attr 2 size mismatch, expected 8 present 6\n");
}

TEST(GCIMessage, ReportsAlsoWhenWhoeverReadsThatHasEnded) {
    // Standard error now leads to a pipe without a reader. The parse of the empty message and the
    // getter both report into it, and reaching the comparison at all shows that the process
    // survived.
    const Redirection errors(STDERR_FILENO, broken_pipe());
    int number;
    EXPECT_EQ(GCIMessage("", 0).get_int(3, &number), -1);
}

TEST(GCIMessage, KeepsTheFirstOfDuplicatesAndStopsAtDamage) {
    // The count byte says 3, but only two attributes follow, both with id 5 and with the values 1
    // and 2. With a size given that count does not matter; the duplicate is what makes it an
    // error.
    const std::string start = bytes("03 00 00 00 07  00 00 00 05 69 00 00 00 01  00 00 00 05 69 00 00 00 02");
    // What follows the duplicates: nothing, a text that announces five bytes but has one, and an
    // attribute of the unknown type 'x'. Attribute 6 must not appear in any of these cases.
    for (const char* rest : {"", "00 00 00 06 73 00 05 61", "00 00 00 06 78 00"}) {
        testing::internal::CaptureStderr();
        GCIMessage reader(start.data(), start.size());
        const std::string all = start + bytes(rest);
        GCIMessage damaged(all.data(), all.size());
        EXPECT_EQ(testing::internal::GetCapturedStderr().find("Duplicate attribute 5\n"), 0u);
        testing::internal::CaptureStderr();
        // The same bytes as for `reader`, but quiet: the error is kept and nothing is printed.
        EXPECT_TRUE(GCIMessage(start.data(), start.size(), GCIMessage::quiet).is_error());
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        int number = 0;
        EXPECT_EQ(damaged.get_int(5, &number), 0);
        EXPECT_EQ(number, 1);
        EXPECT_TRUE(damaged.is_error());
        EXPECT_FALSE(damaged.is_present(6));
    }
    // Without a size the count byte tells where the message ends.
    const std::string counted = bytes("01") + start.substr(1);
    // The count is now 1, so reading ends before the second attribute 5 and no duplicate is met.
    EXPECT_FALSE(GCIMessage(counted.data(), SIZE_MAX).is_error());
}

}  // namespace
