/*
 * Pins the wire format down to single bytes, and the order in which chains are built, found and
 * repacked. Most tests build a message, pack it with packed and compare the result with literal
 * bytes or feed it back through read and read_all, which stand for the counted and the uncounted
 * unpacking. The fixture gathers printed reports in a string, so that tests can also check what is
 * said or left unsaid.
 */
#include "foundation/messages/message.h"

#include <gtest/gtest.h>

#include "foundation/lists/testing.h"
#include "foundation/text/print_hook.h"

namespace {

// Collects what the libraries print.
class Messages : public testing::Test {
protected:
    void SetUp() override {
        // The callback captures nothing, so the string reaches it through the stream argument.
        // Reports longer than 199 characters are cut.
        comlib_set_print_func(&printed, [](void* stream, int, const char* format, va_list args) {
            char line[200];
            const int length = vsnprintf(line, sizeof line, format, args);
            *static_cast<std::string*>(stream) += line;
            return length;
        });
    }
    // The hook holds a pointer to `printed`, which dies with the fixture.
    void TearDown() override { comlib_set_print_func(nullptr, nullptr); }

    std::string printed;
};

std::string packed(const message* msg) {
    std::string buffer(msg_get_packed_size(msg), '\0');
    // The buffer has just the size that msg_get_packed_size gave, so one byte too few there shows
    // up as "(none)".
    return msg_pack(msg, buffer.data(), int(buffer.size())) ? buffer : "(none)";
}

MessageOwner read(const std::string& from) {
    return MessageOwner(msg_unpack(from.data(), from.size()));
}
MessageOwner read_all(const std::string& from) {
    return MessageOwner(msg_unpack0(from.data(), from.size()));
}

// The count byte announces two attributes and the message id is 7; text2 and int1 below are the
// attributes that fill it.
const std::string head = bytes("02 00 00 00 07");
const std::string text2 = bytes("00 00 00 02 73 00 02 61 62");
const std::string int1 = bytes("00 00 00 01 69 00 00 00 05");

TEST_F(Messages, TravelNewestFirst) {
    MessageOwner msg(msg_create(7));
    msg_add_int_attrib(msg.get(), 1, 5);
    msg_add_string_attrib(msg.get(), 2, "ab");
    EXPECT_EQ(packed(msg.get()), head + text2 + int1);
    EXPECT_EQ(packed(read(head + text2 + int1).get()), head + int1 + text2);
    EXPECT_EQ(packed(MessageOwner(msg_copy(msg.get())).get()), head + int1 + text2);

    // The message takes 5 + 9 + 9 = 23 bytes, so this buffer is one short.
    char buffer[22];
    EXPECT_EQ(msg_pack(msg.get(), buffer, sizeof buffer), 0);
}

TEST_F(Messages, FindTheAttributeAddedLast) {
    MessageOwner msg(msg_create(7));
    msg_add_int_attrib(msg.get(), 5, 1);
    msg_add_int_attrib(msg.get(), 5, 2);
    EXPECT_EQ(msg_get_int_attrib_value(msg.get(), 5), 2);
    // Unpacking turned the chain round, so the attribute added first is now in front.
    EXPECT_EQ(msg_get_int_attrib_value(read(packed(msg.get())).get(), 5), 1);
    msg_add_string_attrib_from_int(msg.get(), 5, -3);
    // The newer string under the same id hides both integers.
    EXPECT_EQ(msg_get_int_attrib_value(msg.get(), 5), -1);
    EXPECT_STREQ(msg_get_string_attrib_value(msg.get(), 5), "-3");
    msg_delete_attrib(msg.get(), 5);
    msg_delete_attrib(msg.get(), 6);
    // Deleting removed only the string, and deleting the absent id 6 changed nothing, so the
    // integer added second is found again.
    EXPECT_EQ(msg_get_int_attrib_value(msg.get(), 5), 2);
}

TEST_F(Messages, CarryEveryType) {
    MessageOwner msg(msg_create(1));
    KVListOwner list(TKVListCreate());
    TKVListAddInt(list.get(), "a", 1);
    msg_add_int_attrib(msg.get(), 1, 0xFFFFFFFF);
    msg_add_long_attrib(msg.get(), 2, 0x0102030405060708);
    msg_add_kvlist(msg.get(), 3, list.get());
    // The list's 00 0E is its own length of 14, counting itself, and serves as the attribute's
    // length without a second one.
    EXPECT_EQ(packed(msg.get()), bytes("03 00 00 00 01"
                                       " 00 00 00 03 62 00 0E 00 01 01 00 01 61 00 04 00 00 00 01"
                                       " 00 00 00 02 6C 01 02 03 04 05 06 07 08"
                                       " 00 00 00 01 69 FF FF FF FF"));

    TKVListAddString(list.get(), "long", std::string(70000, 'x').c_str());
    msg_add_kvlist(msg.get(), 4, list.get());
    // These four lengths sit on both sides of the limits: 65535 and 65536 for text, 65533 and
    // 65534 for bytes.
    msg_add_string_attrib(msg.get(), 5, std::string(65535, 's').c_str());
    msg_add_string_attrib(msg.get(), 6, std::string(65536, 'S').c_str());
    msg_add_binary_attrib(msg.get(), 7, std::string(65533, 'b').data(), 65533);
    msg_add_binary_attrib(msg.get(), 8, std::string(65534, 'B').data(), 65534);
    const std::string whole = packed(msg.get());
    for (const auto& reread : {read(whole), read_all(whole)}) {
        // Reading reverses the chain and copying reverses it again, so the bytes must match the
        // first packing exactly.
        EXPECT_EQ(packed(MessageOwner(msg_copy(reread.get())).get()), whole);
        // Only the low 32 bits travelled, and FF FF FF FF is widened with its sign.
        EXPECT_EQ(msg_get_int_attrib_value(reread.get(), 1), -1);
        for (gc_id_t id : {3, 4})
            EXPECT_EQ(
                TKVListGetIntValue(KVListOwner(msg_get_kvlist_attrib_value(reread.get(), id)).get(), "a"), 1);
        EXPECT_EQ(msg_find_attrib(reread.get(), 7)->attr_type, attr_bstring);
        EXPECT_EQ(msg_find_attrib(reread.get(), 8)->attr_type, attr_binary);
        int length;
        EXPECT_EQ(*msg_get_binary_attrib_value(reread.get(), 8, &length), 'B');
        EXPECT_EQ(length, 65534);
    }
}

TEST_F(Messages, CountWrapsAbove255Attributes) {
    MessageOwner msg(msg_create(1));
    for (int i = 0; i < 300; i++) msg_add_int_attrib(msg.get(), i, i);
    const std::string whole = packed(msg.get());
    // The count byte keeps 300 - 256 = 44, though all 300 attributes are written.
    EXPECT_EQ(whole[0], 44);
    EXPECT_NE(printed.find("more then 255"), printed.npos);
    const auto attributes = [](const MessageOwner& msg) {
        msg_iter_t it;
        int count = 0;
        for (msg_iter_init(msg.get(), &it); msg_iter_next_attrib(&it);) count++;
        return count;
    };
    EXPECT_EQ(attributes(read(whole)), 44);
    EXPECT_EQ(attributes(read_all(whole)), 300);
}

TEST_F(Messages, RefuseDamagedBytes) {
    // The head promises two attributes, but msg_unpack0 ignores that and accepts none; packing
    // again writes the true count, 0.
    EXPECT_EQ(packed(read_all(head).get()), bytes("00 00 00 00 07"));
    for (const auto& [attribute, report] : {
             // FF FF FF FE is above INT_MAX and prints as -2, while 7F FF FF FF passes that limit
             // and fails for want of bytes. The offset 10 is the head of 5, the id of 4 and the
             // letter.
             std::pair{"00 00 00 01 53 FF FF FF FE", "unpack_message: bad string_attrib length -2\n"},
             {"00 00 00 01 42 FF FF FF FE", "unpack_message: bad binary_attrib length -2\n"},
             {"00 00 00 01 62 00 01", "unpack_message: bad bstring_attrib length 1\n"},
             {"00 00 00 01 78", "unpack_message: bad attr_type 0x78 @10\n"},
             {"00 00 00 01 73 00 05 61 62", "unpack_message: message cut short\n"},
             {"00 00 00 01 42 7F FF FF FF 61 62", "unpack_message: message cut short\n"},
             {"00 00 00 01", "unpack_message: message cut short\n"},
         }) {
        printed.clear();
        EXPECT_EQ(read_all(head + bytes(attribute)), nullptr);
        // msg_unpack0 refuses the same bytes without a word; only the counted reading reports.
        EXPECT_EQ(printed, "");
        EXPECT_EQ(read(head + bytes(attribute)), nullptr);
        EXPECT_EQ(printed, report);
    }
    // Four bytes remain: one is taken as the count, which leaves three for a four-byte id.
    EXPECT_EQ(read(head.substr(1)), nullptr);
    EXPECT_EQ(read(head + int1), nullptr);  // the count promises a second one
}

}  // namespace
