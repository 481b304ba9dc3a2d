/*
 * Checks the packed form of a record against bytes written out by hand, in both directions, and
 * then attribute blocks, hidden passwords and the lists that name hubs. from_hexadecimal() turns
 * readable digits into bytes, and the constants made with it serve several tests, whole, cut short
 * or altered by a byte. pack() leads back from a record to its bytes. A record with attached data
 * goes to logNetFreeMessageData() before it is filled again, since that data comes from malloc.
 */
#include "logging/log_record.h"

#include <gtest/gtest.h>

#include <cstring>

#include "connection/connlib.h"
#include "logging/testing.h"

namespace {

// Two digits are taken at once and the loop steps over the second, so blanks may stand between the
// pairs but not inside one.
std::string from_hexadecimal(const char* digits) {
    std::string bytes;
    for (; *digits; digits++)
        if (*digits != ' ') {
            bytes += static_cast<char>(std::stoi(std::string(digits, 2), nullptr, 16));
            digits++;
        }
    return bytes;
}

const std::string attributes = from_hexadecimal("000D 0001 00 0003 494944 0001 37");  // IID = 7
// After 0A and the message id 0x44D = 1101, five bytes in all, each attribute has four bytes of
// field number, a type letter (69 is i, 73 is s, 62 is b) and its value. A number takes 9 bytes
// with all that. A text has its length in two bytes before it and no zero behind it. The length of
// the data counts its own two bytes: 0x0F = 15 for a block of 13.
const std::string packed_record = from_hexadecimal(
    "0A 0000044D"
    "00000001 69 6553F100  00000003 69 00000004  00000005 69 000013C4  00000008 69 0000002A"
    "00000009 69 00000070  0000000B 73 0003 687562  0000000C 73 0005 686F737431"
    "0000000F 73 0013 4170706C69636174696F6E2073746172746564"
    "00000012 62 000F 000D 0001 00 0003 494944 0001 37  00000013 69 00000002");

std::string pack(const TLogMessage& record) {
    // Far less than the 127 bytes of packed_record, so the message must find more room as it
    // fills. The result is therefore read from get_buffer() and not from here.
    char buffer[16];
    GCMessage packed(log_record_message, buffer, sizeof buffer);
    const int size = logPackLogMessage2(&record, &packed);
    return size < 0 ? "failed" : std::string(packed.get_buffer(), static_cast<size_t>(size));
}

TEST(LogRecord, TravelsAsItsBytes) {
    ASSERT_EQ(packed_record.size(), 127u);
    TLogMessage record;
    ASSERT_EQ(logUnPackLogMessage(&record, packed_record.data(), packed_record.size()), 0);
    EXPECT_EQ(record.timeGenerated, 1700000000);
    EXPECT_EQ(record.priority, LOG_MSG_ERROR);
    // Not among the bytes: unpacking derives it from the priority, 1 << (4 - 1) = 8. Nor does
    // is_external travel, which unpacking sets as well.
    EXPECT_EQ(record.priorityMask, 8);
    EXPECT_EQ(record.ID, 5060);
    EXPECT_EQ(record.appType, 42);
    EXPECT_EQ(record.appDBID, 112);
    EXPECT_STREQ(record.appname, "hub");
    EXPECT_STREQ(record.hostname, "host1");
    EXPECT_STREQ(record.text, "Application started");
    EXPECT_EQ(std::string(record.data, static_cast<size_t>(record.datalen)), attributes);
    EXPECT_EQ(record.dataFmt, LOG_DATA_FMT_ATTRIBUTES);
    EXPECT_EQ(record.is_external, 1);
    EXPECT_EQ(pack(record), packed_record);
    EXPECT_EQ(logNetFreeMessageData(&record), 0);
    EXPECT_EQ(record.data, nullptr);
    EXPECT_EQ(logNetFreeMessageData(nullptr), log_bad_argument);
}

TEST(LogRecord, RefusesWhatIsNone) {
    TLogMessage record;
    // An end between attributes leaves a whole record from the third on.
    for (size_t size = 0; size < packed_record.size(); size++) {
        const std::string cut = packed_record.substr(0, size);  // its end is known to the sanitizers
        const int result = logUnPackLogMessage(&record, cut.data(), cut.size());
        // The head and three numbers make 5 + 3 * 9 = 32 bytes, a fourth number 41, a fifth 50.
        // The ends at 5, 14 and 23 don't count, as the ID of the event is the third attribute and
        // no record goes without it.
        const bool whole =
            size == 32 || size == 41 || size == 50 || size == 60 || size == 72 || size == 98 || size == 118;
        EXPECT_EQ(result, whole ? 0 : log_bad_argument) << size;
        logNetFreeMessageData(&record);
    }
    std::string other_message = packed_record, text_as_id = packed_record;
    other_message[4]++;
    // The third attribute ends with byte 31, and its type letter stands four bytes before that:
    // the ID now claims to be a text.
    text_as_id[31 - 4] = 's';
    // The last two name a field twice, first the time and then the unknown field 0x20. An unknown
    // field that comes once is passed over, as the next test shows.
    for (const std::string& bytes :
         {other_message, text_as_id, packed_record + packed_record.substr(5, 9),
          packed_record + from_hexadecimal("00000020 69 00000000 00000020 69 00000000")})
        EXPECT_EQ(logUnPackLogMessage(&record, bytes.data(), bytes.size()), log_bad_argument);
    // The repeated fields stand behind the data block, and even a refusal that late must leave
    // nothing attached.
    EXPECT_EQ(record.data, nullptr);
    EXPECT_EQ(logUnPackLogMessage(nullptr, packed_record.data(), packed_record.size()), log_bad_argument);
}

TEST(LogRecord, KeepsWhatFits) {
    GCMessage packed(log_record_message, nullptr, 0);
    packed.add_int_attrib(5, 1);
    packed.add_int_attrib(77, 1);  // of a later version
    // 254 letters and a character of two bytes make 256, one more than fits before the closing
    // zero. A cut after 255 would leave half a character, so both of its bytes go.
    packed.add_string_attrib(11, (std::string(254, 'a') + "\xC3\xA4").c_str());
    packed.add_string_attrib(15, std::string(20000, 'b').c_str());
    TLogMessage record;
    ASSERT_EQ(logUnPackLogMessage(&record, packed.get_buffer(), packed.get_size()), 0);
    EXPECT_EQ(record.appname, std::string(254, 'a'));
    EXPECT_EQ(record.text, std::string(log_text_size - 1, 'b'));
    EXPECT_EQ(record.priorityMask, 0);

    record = {};
    const std::string smallest = pack(record);  // its time is the present one
    ASSERT_EQ(logUnPackLogMessage(&record, smallest.data(), smallest.size()), 0);
    EXPECT_NEAR(log_time(record), time(nullptr), 5);
    // A head of 5 bytes and three numbers of 9 each. Fields that are empty are left out.
    EXPECT_EQ(smallest.size(), 5u + 3 * 9);
}

TEST(LogRecord, ListsAttachedAttributes) {
    TLogAttributes* list = nullptr;
    ASSERT_EQ(logParseAttributes(attributes.data(), 13, &list), 0);
    ASSERT_EQ(list->count, 1);
    EXPECT_STREQ(list->attributes[0].name, "IID");
    EXPECT_STREQ(list->attributes[0].value, "7");
    EXPECT_EQ(logDeleteAttributes2(list), 0);
    EXPECT_EQ(logDeleteAttributes2(nullptr), log_bad_argument);

    // In turn: no bytes, a size of 4 with 2 bytes there, a size of 5 with 4 there, two attributes
    // announced but one present, a first byte that isn't zero, a value longer than the rest, and
    // 65535 attributes in 9 bytes.
    for (const char* bad :
         {"", "0004", "0005 0000", "000D 0002 00 0003 494944 0001 37", "000D 0001 01 0003 494944 0001 37",
          "000D 0001 00 0003 494944 0002 37", "0009 FFFF 00 0000 0000"}) {
        const std::string block = from_hexadecimal(bad);
        EXPECT_EQ(logParseAttributes(block.data(), static_cast<int>(block.size()), &list), log_bad_argument)
            << bad;
    }
}

TEST(LogRecord, HidesPasswords) {
    EXPECT_EQ(log_attributes_without_secrets(attributes.data(), 13), attributes);
    // With a name of 11 letters the block has 4 + 1 + 2 + 11 + 2 + 1 = 21 = 0x15 bytes. Seven
    // stars for the one digit make it 27 = 0x1B, so both the size of the block and that of the
    // value are written anew.
    const std::string secret =
        from_hexadecimal("0015 0001 00") + std::string("\0\x0BOldPassWord", 13) + from_hexadecimal("0001 37");
    EXPECT_EQ(log_attributes_without_secrets(secret.data(), static_cast<int>(secret.size())),
              from_hexadecimal("001B 0001 00") + std::string("\0\x0BOldPassWord\0\x07*******", 22));
    EXPECT_EQ(log_attributes_without_secrets(secret.data(), 3), "");

    const auto filtered = [](const char* rule) {
        const KVListOwner rules(TKVListFromString(rule));
        testing::internal::CaptureStderr();
        ConnSetTKVListPrintFilter(nullptr, rules.get());
        const std::string block = log_attributes_without_secrets(attributes.data(), 13);
        // The filter would outlast this call, so it is taken off before the rules are freed and
        // before another test shows a list.
        ConnSetTKVListPrintFilter(nullptr, nullptr);
        testing::internal::GetCapturedStderr();
        return block;
    };
    // A value hidden by a rule becomes four stars, a password seven. Skipping takes the whole
    // attribute out and leaves a block of 4 bytes that counts none.
    EXPECT_TRUE(filtered("IID=hide").ends_with(std::string("\0\x04****", 6)));
    EXPECT_EQ(filtered("IID=skip"), from_hexadecimal("0004 0000"));
}

TEST(LogRecord, AClusterNamesOneOrTwoHubs) {
    const KVListOwner pair(logCreateClusterEx("a", 1, 101, "A", "b", 2, 102, nullptr));
    const TKVList* backup = TKVListGetListValue(pair.get(), "backup");
    EXPECT_STREQ(TKVListGetStringValue(TKVListGetListValue(pair.get(), "primary"), "name"), "A");
    EXPECT_STREQ(TKVListGetStringValue(backup, "host"), "b");
    EXPECT_EQ(TKVListGetIntValue(backup, "port"), 2);
    EXPECT_EQ(TKVListGetIntValue(backup, "dbid"), 102);
    // A name that is null makes no pair at all, not an empty one.
    EXPECT_EQ(TKVListGetPair(backup, "name"), nullptr);
    const KVListOwner one(logCreateClusterEx("a", 1, 101, nullptr, nullptr, 0, 0, nullptr));
    EXPECT_EQ(TKVListGetPair(one.get(), "backup"), nullptr);
    EXPECT_EQ(logCreateClusterEx(nullptr, 1, 101, "A", nullptr, 0, 0, nullptr), nullptr);
    EXPECT_EQ(logCreateClusterEx("a", 1, 101, "A", "b", 1, 101, "B"), nullptr);
}

}  // namespace
