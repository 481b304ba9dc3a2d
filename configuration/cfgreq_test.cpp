/*
 * Checks messages from several sides: the exact bytes of one registration, a round trip for each
 * row of the dictionary, and the bytes that decode must accept or refuse. The helper bytes turns
 * hex digits into data, and sent takes a message through encode and decode. Items and passwords go
 * through their pack functions and back, which depends on the global aes_crypter. The Messages
 * fixture therefore sets a key before each of its tests and takes it away afterwards.
 */
#include "configuration/cfgreq.h"

#include <gtest/gtest.h>

#include "configuration/cfgdesc.h"
#include "configuration/codec/cfgpackutil.h"
#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

// aes_crypter is global, so a key left behind would reach tests that didn't ask for it.
struct Messages : testing::Test {
    Messages() { aes_crypter = cfg_aes_crypter("000102030405060708090A0B0C0D0E0F"); }
    ~Messages() override { aes_crypter = cfg_aes_crypter(nullptr); }
};

// Digits in pairs, blanks anywhere.
std::string bytes(std::string digits) {
    // Blanks must go before the digits are taken in twos, or they would shift the pairs: "08 0000"
    // becomes "080000" and then the bytes 8, 0 and 0.
    std::erase(digits, ' ');
    std::string result;
    for (size_t i = 0; i < digits.size(); i += 2)
        result += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
    return result;
}

// A failed decode is reported but doesn't stop the test; the caller then gets the message as
// decode left it.
cfg_message sent(const cfg_message& message) {
    const std::string bytes = message.encode();
    cfg_message read;
    EXPECT_TRUE(cfg_message::decode(bytes.data(), bytes.size(), read)) << message.name();
    return read;
}

TEST_F(Messages, RegisterWithTheBytesThatPeersKnow) {
    std::string password;
    ASSERT_TRUE(pack_password("secret", 380, password));
    cfg_message message(MSGCFG_CLIENTREGISTER);
    message.set_int(IATRCFG_CLIENTENCODING, CFGLocalEncoding);
    message.set_string(SATRCFG_PROTOCOL, cfg_connection_manager::get_protocol_str(380));
    message.set_string(SATRCFG_PROTOCOLEX, cfg_connection_manager::get_protocol_str(380));
    message.set_string(SATRCFG_USERPASS, password);
    message.set_string(SATRCFG_USERNAME, "admin");
    message.set_string(SATRCFG_APPNAME, "brislet");
    message.set_int(IATRCFG_APPTYPE, CFGDorvex);
    message.set_int(IATRCFG_REQUESTID, 2);
    message.set_int(IATRCFG_DBID, 7);  // not a part of this message: stays at home
    // The first byte counts the values, and four bytes give the message id. Each value has four
    // bytes of attribute, a letter (69 is i, 73 is s) and its content: four bytes for an integer,
    // or a text after two bytes of length, such as 0007 for "brislet". Nine values are set above
    // and eight travel, in an order that isn't that of the calls.
    EXPECT_EQ(message.encode(),
              bytes("08 00000003  00000002 69 00000002  0000000D 69 00000035"
                    "00000005 73 0007 627269736C6574  00000003 73 0005 61646D696E"
                    "00000004 73 0020 4133393835394246463538453330454231333233413442453141373144393532"
                    "00000001 73 0014 43666750726F746F636F6C20352E312E332E3830"
                    "00000029 73 0014 43666750726F746F636F6C20352E312E332E3830  00000049 69 00000000"));
}

TEST_F(Messages, CarryEveryValueOfTheirRows) {
    const cfglib_schema& dictionary = cfg_dictionary();
    const KVListOwner list(TKVListCreate());
    TKVListAddInt(list.get(), "dbid", 101);
    const std::string long_text(70000, 'x');
    cfglib_table<cfglib_message>::Cursor cursor = nullptr;
    while (const cfglib_message* row = dictionary.get_message(cursor)) {
        cfg_message message(static_cast<int>(row->id));
        for (auto* node = row->params.get_first_node(); node; node = row->params.get_next_node(node)) {
            const int id = static_cast<int>(node->Value.attr_id);
            // The first letter of the attribute's name tells which setter fits.
            const char kind = dictionary.get_messageattribute(id)->name[0];
            if (kind == 'I') message.set_int(id, -id);
            // 70000 bytes are more than a length of two bytes can count, which ends at 65535.
            // Attributes with even ids get this text, the others the short one.
            if (kind == 'S') message.set_string(id, id % 2 ? "text" : long_text);
            if (kind == 'B') message.set_list(id, list.get());
        }
        const cfg_message read = sent(message);
        EXPECT_EQ(read.id(), message.id());
        EXPECT_EQ(read.encode(), message.encode()) << row->name.CStr();
        // The first byte is the count of values, so this fails when encode leaves out an attribute
        // that the row lists.
        EXPECT_EQ(static_cast<unsigned char>(read.encode()[0]), row->params.count()) << row->name.CStr();
    }
    EXPECT_EQ(sent(cfg_message(MSGCFG_GETSCHEMAINFO)).get_int(IATRCFG_REQUESTID), 0);
    EXPECT_EQ(sent(cfg_message(MSGCFG_GETSCHEMAINFO)).get_string(SATRCFG_PROTOCOL), nullptr);
}

TEST_F(Messages, AreReadWithCare) {
    const struct {
        const char* bytes;
        bool is_read;
    } cases[] = {
        {"00 0000000A", true},
        {"02 0000000A 0000000A 69 00000009 00000002 69 00000001", true},   // in any order
        {"02 0000000A 000000FF 73 0001 61 00000002 69 00000001", true},    // with an unknown attribute
        {"01 00000FFF 00000002 69 00000001", true},                        // an unknown message
        {"01 0000000A 0000000A 73 0001 61", false},                        // a text for an integer
        {"01 0000000A 0000000F 69 00000001", false},                       // an integer for a list
        {"01 0000000A 0000000F 62 0003 00", false},                        // no list inside
        {"01 00000002 0000002D 73 0003 610062", false},                    // a zero inside
        {"02 0000000A 00000002 69 00000001 00000002 69 00000002", false},  // twice
        {"01 0000000A 00000002 69 0000", false},
        {"01 00", false},
        {"", false},
    };
    // decode must refuse bad bytes silently; reporting them is left to its caller, as
    // CfgSession::read does.
    testing::internal::CaptureStderr();
    for (const auto& expected : cases) {
        const std::string received = bytes(expected.bytes);
        cfg_message message;
        EXPECT_EQ(cfg_message::decode(received.data(), received.size(), message), expected.is_read)
            << expected.bytes;
        // Five bytes are the count and the id alone. The longer ones that are accepted carry
        // attribute 2 with the value 1, so the request id must survive an unknown attribute or an
        // unknown message.
        if (expected.is_read && received.size() > 5) {
            EXPECT_EQ(message.get_int(IATRCFG_REQUESTID), 1);
        }
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

TEST_F(Messages, AreCompletedByTheirAnswers) {
    // Pairs of request id and event. Several requests can share an event, as 3 and 40 share 12.
    const int cases[][2] = {{49, 48}, {3, 12}, {40, 12}, {43, 29}, {6, 1},  {5, 2}, {78, 1},
                            {77, 2},  {10, 8}, {83, 8},  {28, 8},  {34, 8}, {8, 5}, {7, 3},
                            {9, 4},   {45, 3}, {94, 44}, {41, 20}, {98, 50}};
    for (const auto& [request, event] : cases) EXPECT_EQ(completing_event(request), event) << request;
}

// Every form in which objects and deltas travel.
TEST_F(Messages, CarryItems) {
    const struct {
        int message, protocol;
        Family family;
        int count;
    } cases[] = {
        {MSGCFG_OBJECTINFO, 380, Family::object, 1},   {MSGCFG_OBJECTINFO2, 380, Family::object, 3},
        {MSGCFG_OBJECTADDED, 365, Family::object, 1},  {MSGCFG_OBJECTADDED2, 380, Family::object, 1},
        {MSGCFG_CHANGEOBJECT, 359, Family::delta, 1},  {MSGCFG_CHANGEOBJECT, 360, Family::delta, 1},
        {MSGCFG_OBJECTCHANGED, 380, Family::delta, 1}, {MSGCFG_OBJECTCHANGED2, 380, Family::delta, 1}};
    for (const auto& each : cases) {
        const Record& record = *find_record(each.family, CFGHost);
        std::vector<Item> items;
        std::vector<const void*> pointers;
        // The pointers go to the objects and not to the Items that own them, so they stay good
        // when the growing vector moves its Items.
        for (int i = 0; i < each.count; i++)
            pointers.push_back(items.emplace_back(filled_item(record, 201 + i, 1)).get());
        cfg_message message(each.message);
        message.set_int(IATRCFG_OBJECTTYPE, CFGHost);
        ASSERT_TRUE(pack_items(message, SATRCFG_OBJECT, each.protocol, pointers)) << message.name();
        std::vector<Item> read;
        ASSERT_TRUE(unpack_items(sent(message), SATRCFG_OBJECT, each.protocol, read)) << message.name();
        ASSERT_EQ(read.size(), items.size()) << message.name();
        // A copy, because the next pack_items replaces the text inside the message.
        const std::string text = message.get_string(SATRCFG_OBJECT);
        pointers.assign({});
        // What was read is packed again: the same text means that no field was lost or changed on
        // the way.
        for (const Item& item : read) pointers.push_back(item.get());
        ASSERT_TRUE(pack_items(message, SATRCFG_OBJECT, each.protocol, pointers)) << message.name();
        EXPECT_EQ(message.get_string(SATRCFG_OBJECT), text);
        for (const char* damaged : {"CfgHost", "x", "\x17", "\x17\x19"}) {
            message.set_string(SATRCFG_OBJECT, damaged);
            EXPECT_FALSE(unpack_items(message, SATRCFG_OBJECT, each.protocol, read)) << message.name();
        }
        message.set_int(IATRCFG_OBJECTTYPE, 45);
        EXPECT_FALSE(unpack_items(message, SATRCFG_OBJECT, each.protocol, read)) << message.name();
    }
}

TEST_F(Messages, HidePasswordsFromTheProtocolOnThatCan) {
    // The border lies between 364, where the password travels as it is, and 365, where it becomes
    // 32 hex digits.
    std::string text, password;
    EXPECT_TRUE(pack_password("secret", 364, text));
    EXPECT_EQ(text, "secret");
    EXPECT_TRUE(pack_password("secret", 365, text));
    EXPECT_EQ(text, "A39859BFF58E30EB1323A4BE1A71D952");
    EXPECT_TRUE(unpack_password(text, 365, password));
    EXPECT_EQ(password, "secret");
    aes_crypter = cfg_aes_crypter(nullptr);
    EXPECT_FALSE(pack_password("secret", 365, text));
    // text still held the digits of the previous call; a refusal must not leave them there. An
    // empty password needs no key.
    EXPECT_EQ(text, "");
    EXPECT_TRUE(pack_password("", 365, text));
}

TEST(ProtocolText, NamesAProtocol) {
    for (const int protocol : {300, 306, 380, 999})
        EXPECT_EQ(cfg_connection_manager::get_protocol_id(
                      cfg_connection_manager::get_protocol_str(protocol).c_str()),
                  protocol);
    for (const char* text : {"", "CfgProtocol 5.1.3.8", "CfgProtocol 5.1.3.800", "CfgProtocol 5.1.3.80 ",
                             "LOCALE", "CfgProtocol 5.1.-3.80"})
        EXPECT_EQ(cfg_connection_manager::get_protocol_id(text), 0) << text;
    EXPECT_EQ(cfg_connection_manager::get_protocol_id(nullptr), 0);
}

}  // namespace
