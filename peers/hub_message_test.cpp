/*
 * Holds the wire format to bytes written out by hand, so that a change on both the packing and the
 * unpacking side can't go unnoticed. One message with nearly all attributes is read, checked field
 * by field and packed again; a table of short packets shows what is tolerated and what is refused;
 * lists make the round trip on their own.
 */
#include "peers/hub_message.h"

#include <gtest/gtest.h>

#include "peers/testing.h"

namespace {

const char* const every_attribute =
    "0F 0000044D"              // 15 attributes, type 1101
    "0000000F 62 0005 616263"  // data
    "00000010 69 00000003"     // their length
    "0000000E 69 000000CA"     // names type 202
    "0000000C 69 6553F100"     // time generated
    "0000000A 73 0003 6B6579"  // key text
    "00000009 69 F0000000"     // unsigned-long key
    "00000008 69 FFFFFFFE"     // integer key
    "00000007 69 00000007"     // all three
    "00000006 69 00000070"     // origin
    "00000005 69 00000001"     // high priority
    "00000004 69 0000044D"     // type
    "00000003 62 000A 88990A0B0C0D0E0F"
    "00000002 69 00001677"
    "00000001 69 00004455"
    "00000000 69 F0112233";  // GUID

// Besides the values, this fixes the order of the attributes, so moving a call in QVMessage2msg
// breaks it although any reader would still understand the packet.
TEST(HubMessage, TravelsAsWrittenDown) {
    const std::string packed = bytes(every_attribute);
    const QVMessageOwner form = unpack_hub_message(packed.data(), packed.size());
    ASSERT_TRUE(form);
    char guid[g_uuid_text_size];
    g_uuid_to_string(&form->msgGUID, guid);
    EXPECT_STRCASEEQ(guid, "f0112233-4455-1677-8899-0a0b0c0d0e0f");
    EXPECT_EQ(form->msgType, QVMSG_LOG_RECORD);
    EXPECT_EQ(form->msgPriority, QVMSG_PRIORITY_HIGH);
    EXPECT_EQ(form->msgOrigin, 112);
    EXPECT_EQ(form->msgKey.iFlags, QVKEY_INT | QVKEY_ULONG | QVKEY_TEXT);
    // FFFFFFFE is read with its sign, while the unsigned-long key below must keep its top bit as a
    // value.
    EXPECT_EQ(form->msgKey.iKeyValue, -2);
    EXPECT_EQ(form->msgKey.ulKeyValue, 0xF0000000u);
    EXPECT_STREQ(form->msgKey.szKeyValue, "key");
    // 6553F100 in hexadecimal.
    EXPECT_EQ(form->timeGenerated, 1700000000);
    EXPECT_EQ(form->mtSubscrType, QVMSG_SUBSCRIBE_TYPE);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(form->pvData), size_t(form->lDataLength)), "abc");
    // Works only because the packet has no time received, which packing leaves out.
    EXPECT_EQ(pack_hub_message(form.get()), packed);
}

TEST(HubMessage, TakesWhatIsMissingAsNoneAndRefusesOtherTypes) {
    struct {
        const char* digits;
        bool accepted;
    } const cases[] = {
        {"00 00000065", true},
        {"02 00000065  0000000F 62 0005 616263  00000010 69 00000004", true},  // a wrong length: no data
        {"01 00000065  0000000A 69 00000001", false},                          // the key text as a number
        {"01 00000065  0000000B 73 0001 61", false},                           // the key list as a text
        {"01 00000065  00000011 69 00000001", false},                          // the data list as a number
        {"01 00000065  0000000F 62 0005 6162", false},                         // cut off
    };
    for (auto& c : cases) {
        const std::string packed = bytes(c.digits);
        const QVMessageOwner form = unpack_hub_message(packed.data(), packed.size());
        ASSERT_EQ(form != nullptr, c.accepted) << c.digits;
        // A refused packet gives no form to look at.
        if (!form) continue;
        // The head says 0x65, which is 101, but the type is taken from attribute 4 alone, and that
        // is absent here.
        EXPECT_EQ(form->msgType, 0);
        EXPECT_EQ(form->msgKey.iFlags, 0);
        // Zeros, and not the present time or the new GUID with which qvAllocMessage starts a form.
        EXPECT_EQ(form->timeGenerated, 0);
        EXPECT_TRUE(g_uuid_is_nil(&form->msgGUID));
        EXPECT_EQ(form->pvData, nullptr);
    }
}

TEST(HubMessage, CarriesLists) {
    const QVMessageOwner form(qvAllocMessage());
    // The form owns both lists from here on and frees them with itself. No key flag is set, as
    // lists travel without one.
    form->pkvlKey = TKVListFromString("(\"a\"=1)");
    form->pkvlData = TKVListFromString("(\"b\"=\"text\")");
    const std::string packed = pack_hub_message(form.get());
    const QVMessageOwner back = unpack_hub_message(packed.data(), packed.size());
    ASSERT_TRUE(back);
    EXPECT_EQ(TKVListGetIntValue(back->pkvlKey, "a"), 1);
    EXPECT_STREQ(TKVListGetStringValue(back->pkvlData, "b"), "text");
}

}  // namespace
