/*
 * Packs messages with GCMessage and checks what read() makes of them: the values it finds, the
 * defaults for absent attributes, and its verdict on cut messages and wrong types.
 */
#include "server/clients/message.h"

#include <gtest/gtest.h>

#include "foundation/messages/GCMessage.h"

namespace {

// The message only gets views into the buffer of `packed`, which must outlive it.
CGQVMessageInt::Content read(CGQVMessageInt& message, const GCMessage& packed) {
    message.packed = {packed.get_buffer(), packed.get_size()};
    return message.read();
}

TEST(Message, IsReadInPlace) {
    GCMessage packed(1101, nullptr, 0);
    packed.add_int_attrib(QVATTR_TYPE, 1);  // of equal ids the last one counts
    packed.add_int_attrib(QVATTR_KEY_ULONG, -1);
    packed.add_string_attrib(QVATTR_KEY_TEXT, "key");
    // Has to equal the size of the data, here 4, or read() leaves the data empty and still answers
    // Fine.
    packed.add_int_attrib(QVATTR_DATA_LENGTH, 4);
    packed.add_binary_attrib(QVATTR_DATA, "data", 4);
    packed.add_int_attrib(QVATTR_TYPE, 1101);
    CGQVMessageInt message;
    ASSERT_EQ(read(message, packed), CGQVMessageInt::Content::Fine);
    EXPECT_EQ(message.type, 1101);
    EXPECT_EQ(message.ulong_key, 0xFFFFFFFF);
    EXPECT_EQ(message.text_key, "key");
    EXPECT_EQ(message.data, "data");
    EXPECT_EQ(message.key_flags, 0) << "absent";
    EXPECT_EQ(message.int_key, -1) << "absent";
    EXPECT_GE(message.data.data(), message.packed.data());

    int readable = 0;
    for (size_t size = 0; size < message.packed.size(); size++) {
        CGQVMessageInt cut;
        cut.packed = message.packed.substr(0, size);
        readable += cut.read() == CGQVMessageInt::Content::Fine;
    }
    // The head alone, and the head with the first one to five of the six attributes. The whole
    // message isn't among the cuts.
    EXPECT_EQ(readable, 6) << "only where an attribute ends";
}

TEST(Message, WithAnAttributeOfTheWrongTypeIsUnusable) {
    for (const int id : {QVATTR_KEY_TEXT, QVATTR_KEY_LIST, QVATTR_DATA_LIST}) {
        GCMessage packed(500, nullptr, 0);
        packed.add_int_attrib(id, 1);
        CGQVMessageInt message;
        EXPECT_EQ(read(message, packed), CGQVMessageInt::Content::Unusable) << id;
    }
    GCMessage corrected(500, nullptr, 0);
    corrected.add_int_attrib(QVATTR_KEY_TEXT, 1);
    // Takes the place of the integer before read() judges any type.
    corrected.add_string_attrib(QVATTR_KEY_TEXT, "the last one counts");
    CGQVMessageInt message;
    EXPECT_EQ(read(message, corrected), CGQVMessageInt::Content::Fine);
}

}  // namespace
