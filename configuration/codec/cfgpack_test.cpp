/*
 * Packs items with the name-and-value and the tagged packer, then compares the text with a fixed
 * one or reads it back and compares what describe() tells of both items. The helpers packed() and
 * unpacked() use a new packer for each call, so writer and reader share just the text, and must be
 * given the same protocol and marks. An empty text or an empty handle stands for a refusal. Two
 * settings outlive a packer: aes_crypter, which the fixture sets and clears, and the pack type of
 * free-standing texts, which its test puts back at the end.
 */
#include "configuration/codec/cfgpack.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "configuration/cfgdesc.h"
#include "configuration/items/testing.h"

using namespace quorvane;

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The readable marks serve the texts spelled out below; the other two sets are those in which each
// form makes the round trip.
constexpr auto text_marks = cfg_std_packer::STD_CFGTEXT_SEPARATORS;
constexpr auto old_marks = cfg_std_packer::STD_CFGLIB_SEPARATORS;
constexpr auto new_marks = cfg_std_packer::STD_CFGLIBEX_SEPARATORS;

// The key has to be there before an item with a password is written in the tagged form from
// protocol 365 on, or nothing is written. Clearing it afterwards keeps it from tests outside the
// fixture.
struct Packing : testing::Test {
    Packing() { aes_crypter = cfg_aes_crypter("000102030405060708090A0B0C0D0E0F"); }
    ~Packing() override { aes_crypter = cfg_aes_crypter(nullptr); }
};

// The deleter carries the type of the item, so a handle must be made with the type that the item
// really has.
template <class T>
using Owned = std::unique_ptr<T, FreeItem>;
template <class T>
Owned<T> make_empty() {
    return {static_cast<T*>(new_record(*type_of<T>.record)), {type_of<T>}};
}

// Brings a field to the state in which a reader leaves one that the text doesn't carry: zeros for
// a value inside the record, null for a pointer.
void clear(const Field& field, char* place) {
    if (field.held == Held::inside) {
        std::memset(place, 0, size_of(field.type));
        return;
    }
    void* const item = load<void*>(place);
    // What the pointer held is freed first, since the owner of the record can no longer reach it
    // once null is stored.
    field.held == Held::list ? free_list(field.type, static_cast<LIST*>(item)) : free_item(field.type, item);
    store<void*>(place, nullptr);
}

// Leaves of a record, and of all within, what travels at the protocol.
void reduce(const Record& record, void* item, int protocol, bool is_bare = false) {
    for (const Field& field : record.fields) {
        char* const place = place_of(item, field);
        // Of a bare record just the first field stays. A connection at protocol 353 keeps
        // appServerDBID and loses timoutLocal. Comparing addresses works because `field` refers to
        // the entry in record.fields itself.
        if (field.min_protocol > protocol || (is_bare && &field != &record.fields.front())) {
            clear(field, place);
        } else if (field.type.kind == Kind::record && field.held == Held::list) {
            // Bareness belongs to the list that holds the records, so it is worked out here and
            // passed down. The list must not be null.
            for (NODE* node = load<LIST*>(place)->pNodeHead; node; node = node->pNodeNext)
                reduce(*field.type.record, node->pObject, protocol, protocol <= field.bare_protocol);
        } else if (field.type.kind == Kind::record) {
            // A record held apart is behind a pointer, otherwise it lies at `place` itself.
            // Neither is ever bare, so the default applies.
            reduce(*field.type.record, field.held == Held::apart ? load<void*>(place) : place, protocol);
        }
    }
}

// The text with the marks as people can read them. Nothing when the item can't be written.
template <class Packer>
std::string packed(Type type, const void* item, int protocol = 380, const char* marks = text_marks) {
    Packer packer(1024);
    packer.set_separators(marks);
    packer.set_protocol_id(protocol);
    // Without a name the text begins at the mark of the record, as in "{DBID=101", and not with
    // "CfgSkill=".
    if (!pack_item(packer, nullptr, type.record->id, type, item)) return {};
    packer.terminate();
    return packer.str();
}
template <class Packer, class T>
std::string packed(const Owned<T>& item, int protocol = 380, const char* marks = text_marks) {
    return packed<Packer>(type_of<T>, item.get(), protocol, marks);
}

// Nothing when the text is refused.
template <class Packer>
Item unpacked(Type type, std::string_view text, int protocol = 380, const char* marks = text_marks) {
    Packer packer(text.data(), text.size());
    packer.set_separators(marks);
    packer.set_protocol_id(protocol);
    void* item = nullptr;
    const bool read = unpack_item(packer, type, item);
    // A failed read can leave a half-filled item behind. The handle takes it before the result is
    // looked at, so that reset() frees it.
    Item owned(item, {type});
    if (!read) owned.reset();
    return owned;
}

// Every record comes back equal in both forms at every protocol, but for what the protocol doesn't carry.
TEST_F(Packing, EveryRecordComesBack) {
    // Two pairs stand on either side of a change: connections become whole records from 354 on,
    // and passwords are encrypted in the tagged form from 365 on.
    for (const int protocol : {300, 353, 354, 364, 365, 380})
        for (const Record& record : records) {
            const Type type{Kind::record, &record};
            const Item item = filled_item(record, 1, 2);
            const std::string old_text = packed<cfg_old_packer>(type, item.get(), protocol, old_marks);
            const std::string new_text = packed<cfg_new_packer>(type, item.get(), protocol, new_marks);
            const Item from_old = unpacked<cfg_old_packer>(type, old_text, protocol, old_marks);
            const Item from_new = unpacked<cfg_new_packer>(type, new_text, protocol, new_marks);
            ASSERT_TRUE(from_old && from_new) << record.name << " at " << protocol;
            // Both texts are written from the full item, so the packers themselves must leave out
            // what the protocol doesn't carry. Reducing it earlier would hide a field sent too
            // soon.
            reduce(record, item.get(), protocol);
            const std::string expected = describe(record, item.get());
            EXPECT_EQ(describe(record, from_old.get()), expected) << record.name << " at " << protocol;
            EXPECT_EQ(describe(record, from_new.get()), expected) << record.name << " at " << protocol;
        }
}

TEST_F(Packing, WritesTheTextsThatPeersKnow) {
    const auto skill = make_empty<CfgSkill>();
    skill->DBID = 101;
    // The two blanks at the end don't travel: both expected texts have "Sales" alone.
    skill->name = StringCreate("Sales  ");
    skill->tenantDBID = 1;
    skill->state = CFGEnabled;
    TKVList* const section = TKVListCreate();
    TKVListAddString(section, "lang", "en");
    TKVListAddInt(section, "level", 3);
    skill->userProperties = TKVListCreate();
    TKVListInsertList(skill->userProperties, "opts", section);
    EXPECT_EQ(packed<cfg_old_packer>(skill),
              "{DBID=101,name='Sales',tenantDBID=1,state=1,userProperties=(opts=(lang='en',level=3))}");
    // Of the four commas at the end, the first ends the number 3, and the others close "opts",
    // userProperties and the record.
    EXPECT_EQ(packed<cfg_new_packer>(skill), R"("}"(101,")Sales,"(1,"(1,"]"opts]"lang)en,"level(3,,,,)");

    const auto acl = make_empty<CfgACL>();
    EXPECT_EQ(packed<cfg_old_packer>(acl), "{objectID={CSID=0,DBID=0,type=0},count=0,ACEs=NIL}");
    // Here the fields keep their names in the tagged form too. An absent list is its name followed
    // at once by the end mark; the last comma closes the record.
    EXPECT_EQ(packed<cfg_new_packer>(acl), R"("}"objectID}"(0,"(0,"(0,,"count(0,"ACEs,,)");
    // The count agrees with the two entries of the list; a reader refuses the text when it
    // doesn't.
    const Item entries = filled_item(*type_of<CfgACL>.record, 0, 5);
    EXPECT_EQ(
        packed<cfg_old_packer>(type_of<CfgACL>, entries.get()),
        "{objectID={CSID=1,DBID=2,type=10},count=2,ACEs=[ACEs={ID={CSID=1,DBID=3,type=3},accessMask=15},"
        "ACEs={ID={CSID=1,DBID=4,type=3},accessMask=20}]}");
}

// Readers go by position: a field too many or too few, and all behind it are misread. So what a released
// protocol carries never changes. A new field comes with a new protocol and leaves this number as it is.
TEST_F(Packing, CarriesWhatPeersOfReleasedProtocolsExpect) {
    // Each character is added after multiplying by 31, so order counts: "ab" gives 97 * 31 + 98 =
    // 3105, "ba" gives 3135. The unsigned type wraps around on overflow, which is well defined.
    uint32_t fingerprint = 0;
    for (int protocol = 300; protocol <= 380; protocol++)
        for (const Record& record : records) {
            // An empty item is enough, as a field without a value still shows its name and place,
            // with 0 or NIL. This form is used because it names the fields, so a renamed one
            // changes the number as well.
            const Item item = own(record, new_record(record));
            const Type type{Kind::record, &record};
            for (const char c : packed<cfg_old_packer>(type, item.get(), protocol))
                fingerprint = fingerprint * 31 + c;
        }
    EXPECT_EQ(fingerprint, 335208836u);
}

TEST_F(Packing, FollowsTheProtocolOfThePeer) {
    // Protocol 304 extended two objects so that an older reader still finds their end.
    const auto delta = make_empty<CfgDeltaDN>();
    const std::string old_fields =
        "{deltaDN=NIL,deletedDestDNDBIDs=NIL,deletedUserProperties=NIL,changedUserProperties=NIL}";
    EXPECT_EQ(packed<cfg_old_packer>(delta, 303), old_fields);
    // The whole text of protocol 303 stays in front, its closing mark included. The new field
    // follows behind it, and a second mark closes the longer record.
    EXPECT_EQ(packed<cfg_old_packer>(delta, 304), old_fields + ",deletedAccessNumbers=NIL}");

    // An application's connections are bare DBIDs up to 353.
    const auto application = make_empty<CfgApplication>();
    const auto connection = static_cast<CfgConnInfo*>(new_record(*type_of<CfgConnInfo>.record));
    connection->appServerDBID = 102;
    // Not zero, so that the texts differ: at 353 the 7 is lost, at 354 it is written.
    connection->timoutLocal = 7;
    application->appServerDBIDs = ListCreate();
    ListAddTail(application->appServerDBIDs, connection);
    EXPECT_THAT(packed<cfg_old_packer>(application, 353), HasSubstr("appServerDBIDs=[102],"));
    EXPECT_THAT(packed<cfg_old_packer>(application, 354),
                HasSubstr("appServerDBIDs=[{appServerDBID=102,connProtocol=NIL,timoutLocal=7,"
                          "timoutRemote=0,traceMode=0}],"));

    // Passwords are hidden from 365 on, and only in the tagged form.
    application->password = StringCreate("secret");
    application->options = TKVListCreate();
    TKVListAddString(application->options, "password", "secret");
    // The key is compared with its case: this option stays readable where the one in small letters
    // is encrypted.
    TKVListAddString(application->options, "Password", "open");
    EXPECT_THAT(packed<cfg_old_packer>(application, 365),
                AllOf(HasSubstr("password='secret',type"), HasSubstr("(password='secret',Password='open')")));
    EXPECT_THAT(packed<cfg_new_packer>(application, 364),
                AllOf(HasSubstr(")secret,"), HasSubstr("password)secret,")));
    // Equal texts under the fixture's key give equal digits, in the field as in the option, so the
    // expected text can be fixed.
    EXPECT_THAT(packed<cfg_new_packer>(application, 365),
                AllOf(Not(HasSubstr("secret")), HasSubstr(")A39859BFF58E30EB1323A4BE1A71D952,"),
                      HasSubstr("password)A39859BFF58E30EB1323A4BE1A71D952,\"Password)open,")));
    // Without a key the whole item is refused; the password isn't sent in readable form instead.
    aes_crypter = cfg_aes_crypter(nullptr);
    EXPECT_EQ(packed<cfg_new_packer>(application, 365), "");
    // Writers go by is_secret and not by the name, so a new password field without the mark fails
    // here, and so does a mark on another field.
    for (const Record& record : records)
        for (const Field& field : record.fields)
            EXPECT_EQ(field.is_secret, std::strcmp(field.name, "password") == 0) << record.name;
}

// A text or key arrives as it was, or isn't sent at all.
TEST_F(Packing, EscapesMarksOrRefusesThem) {
    const auto skill = make_empty<CfgSkill>();
    for (const char* name : {"it's", "\\", "a,b=c", "\x1F{\x1E", "\x17\x18"}) {
        StringReplace(&skill->name, name);
        const Item read = unpacked<cfg_old_packer>(
            type_of<CfgSkill>, packed<cfg_old_packer>(skill, 380, old_marks), 380, old_marks);
        ASSERT_TRUE(read) << name;
        EXPECT_STREQ(static_cast<CfgSkill*>(read.get())->name, name);
        // The tagged form refuses control characters. Looking at the first character is enough,
        // since a name in this array either begins with one or has none: "it's" is written,
        // "\x17\x18" is not.
        EXPECT_EQ(packed<cfg_new_packer>(skill, 380, new_marks).empty(), *name < ' ') << name;
    }

    StringReplace(&skill->name, "x");
    skill->userProperties = TKVListCreate();
    // Unlike texts, keys aren't escaped in the name-and-value form, so it refuses all three. The
    // tagged form takes "a=b", the one key whose second character is '='; for "\x1F" that
    // character is the terminating null.
    for (const char* key : {"a=b", "a\x18", "\x1F"}) {
        TKVListDeleteAll(skill->userProperties);
        TKVListAddInt(skill->userProperties, key, 1);
        EXPECT_EQ(packed<cfg_old_packer>(skill, 380, old_marks), "") << key;
        EXPECT_EQ(packed<cfg_new_packer>(skill, 380, new_marks).empty(), key[1] != '=') << key;
    }

    // A list whose every pair is left out is still a list.
    TKVListDeleteAll(skill->userProperties);
    TKVListAddUnicode(skill->userProperties, "wide", L"text");
    // An empty list is written as (), a null one would be NIL.
    EXPECT_THAT(packed<cfg_old_packer>(skill), HasSubstr("userProperties=()}"));
}

// Lists within lists, userProperties counted as the first. A depth of 2 adds one "a=(" and two
// closing marks: "userProperties=(a=())}".
std::string nested_pairs(int depth) {
    std::string text = "{DBID=1,name='x',tenantDBID=1,state=1,userProperties=(";
    for (int i = 1; i < depth; i++) text += "a=(";
    return text + std::string(depth, ')') + "}";
}

TEST_F(Packing, RefusesDamagedTexts) {
    // Whatever is missing at the end of a name-and-value text shows.
    for (const Record& record : records) {
        const Type type{Kind::record, &record};
        const Item item = filled_item(record, 1, 2);
        const std::string text = packed<cfg_old_packer>(type, item.get());
        // The steps grow with the size, so that a long text doesn't need a read for each
        // character: 1 below 50, 2 from 50 on, 3 from 100 on. The whole text is never among the
        // cuts.
        for (size_t size = 0; size < text.size(); size += 1 + size / 50)
            EXPECT_FALSE(unpacked<cfg_old_packer>(type, text.substr(0, size)))
                << record.name << " cut at " << size;
    }

    // The deepest nesting that a reader accepts, and one more.
    EXPECT_TRUE(unpacked<cfg_old_packer>(type_of<CfgSkill>, nested_pairs(64)));
    EXPECT_FALSE(unpacked<cfg_old_packer>(type_of<CfgSkill>, nested_pairs(65)));

    const std::string id = "{CSID=0,DBID=0,type=0}", entry = "{ID=" + id + ",accessMask=1}";
    // The list has two entries, so 2 would be right. One too few, one too many, a negative number
    // and the largest int are refused alike.
    for (const char* count : {"-1", "1", "3", "2147483647"})
        EXPECT_FALSE(unpacked<cfg_old_packer>(
            type_of<CfgACL>, "{objectID=" + id + ",count=" + count + ",ACEs=[" + entry + "," + entry + "]}"))
            << count;

    const std::string start = "{DBID=1,name='x',tenantDBID=1,state=1,userProperties=(";
    // Among them are a list and a record of the kinds that pairs can't hold, a text without its
    // closing quote and a name without a value.
    for (const char* pairs : {"a=[1]", "a={b=1}", "a=NIL", "a=\"0\"", "a=\"zz\"", "a=x", "a='b", "a"})
        EXPECT_FALSE(unpacked<cfg_old_packer>(type_of<CfgSkill>, start + pairs + ")}")) << pairs;
    const std::string tagged = R"("}"(1,")x,"(1,"(1,"])";
    // The good text comes first: it shows that the common start is in order, so the refusals below
    // are due to the pair. Its three commas end the number, the list and the record.
    EXPECT_TRUE(unpacked<cfg_new_packer>(type_of<CfgSkill>, tagged + "\"a(1,,,"));
    // The two commas added here would close the list and the record. In the last case the mark
    // before the name is missing.
    for (const char* pairs : {"\"a['1,,", "\"a},", "\"a,", "\"a{0,", "\"a", "a(1,"})
        EXPECT_FALSE(unpacked<cfg_new_packer>(type_of<CfgSkill>, tagged + pairs + ",,")) << pairs;
}

// As the dates from 2038 on where a long has 4 bytes.
TEST_F(Packing, ANumberThatDoesNotFitBecomesTheLastThatDoes) {
    for (const char* number : {"4102444800", "99999999999999999999"}) {
        const Item event =
            unpacked<cfg_old_packer>(type_of<CfgAlarmEvent>, std::string("{logEventID=") + number +
                                                                 ",selectionMode=3,appType=0,appDBID=0}");
        ASSERT_TRUE(event);
        // 4102444800 is kept where a long has 8 bytes and becomes 2147483647 where it has 4. The
        // longer number is too much even for strtoull, which returns its maximum, and min() brings
        // that down to LONG_MAX.
        EXPECT_EQ(static_cast<CfgAlarmEvent*>(event.get())->logEventID,
                  std::min<unsigned long long>(strtoull(number, nullptr, 10), LONG_MAX));
    }
}

TEST(ItemHandle, KnowsItemsByNameAndNumber) {
    // Two names can share a number, as the two with 8 do. Case matters, and a structure's name
    // gives an empty handle although structures have numbers.
    const struct {
        const char* name;
        int item_class, type;
    } names[] = {{"CfgHost", COCT_OBJECT, 10},       {"CfgDeltaXRMReseller", COCT_DELTA, 39},
                 {"ZuvIzavice", COCT_OBJECT, 8},     {"CfgService", COCT_OBJECT, 8},
                 {"CfgDeltaService", COCT_DELTA, 8}, {"cfghost", COCT_UNKNOWN, 0},
                 {"CfgID", COCT_UNKNOWN, 0},         {nullptr, COCT_UNKNOWN, 0}};
    for (const auto& expected : names) {
        const cfgobj_processor item(expected.name);
        EXPECT_EQ(item.object_class, expected.item_class) << expected.name;
        EXPECT_EQ(item.object_type, expected.type) << expected.name;
    }

    // What doesn't travel alone is left out, and that is no failure.
    cfg_old_packer packer(0);
    CfgUpdatePackageRecord package{};
    EXPECT_TRUE(cfgobj_processor(COCT_STRUCT, 1042, &package).pack(packer));
    EXPECT_TRUE(cfgobj_processor(COCT_BRIEF, 9, &package).pack(packer));
    EXPECT_STREQ(packer.str(), "");
    // An object with a known number must have data; a null one is a failure and not an omission.
    EXPECT_FALSE(cfgobj_processor(COCT_OBJECT, 9, nullptr).pack(packer));

    packer.set_separators(text_marks);
    packer.set_buffer("{packageVersion='8.5',packageStatus=1,packageDateTime=NIL}", 0);
    // The structure that pack() left out above can still be read. There is no item yet, so
    // unpack() makes one, which is freed below.
    cfgobj_processor read(COCT_STRUCT, 1042, nullptr);
    EXPECT_TRUE(read.unpack(packer));
    ASSERT_TRUE(read.object_data);
    EXPECT_STREQ(static_cast<CfgUpdatePackageRecord*>(read.object_data)->packageVersion, "8.5");
    ConfFreeStruct(1042, read.object_data);
}

// As the answers of the configuration service carry them.
TEST(ItemHandle, ReadsOneItemAfterTheOther) {
    cfg_new_packer packer(0);
    CfgID id{1, 2, CFGHost};
    for (id.DBID = 10; id.DBID < 13; id.DBID++)
        ASSERT_TRUE(cfgobj_processor(COCT_STRUCT, 1033, &id).pack(packer));
    // The text is copied out before set_buffer() gives the same packer something to read.
    const std::string text = packer.str();
    packer.set_buffer(text.data(), text.size());
    for (unsigned long expected = 10; expected < 13; expected++) {
        // A fresh handle with null data for each round, so that each read makes an item of its
        // own. The packer carries on where the last read ended.
        cfgobj_processor item(COCT_STRUCT, 1033, nullptr);
        ASSERT_TRUE(item.unpack(packer));
        const Item owned(item.object_data, {type_of<CfgID>});
        EXPECT_EQ(static_cast<CfgID*>(owned.get())->DBID, expected);
    }
    EXPECT_EQ(packer.str_size(), static_cast<int>(text.size()));
}

TEST(FreeStandingText, ComesBackUnderItsPackType) {
    const Record& record = *type_of<CfgHost>.record;
    const Item host = filled_item(record, 201, 1);
    for (const _CfgPackCodeType pack_type : {CFGPackCode1, CFGPackCode2}) {
        ConfSetPackCodeType(pack_type);
        char* const old_text = PackCfgObjectToStringEx(host.get(), CFGHost, 0);
        char* const new_text = PackCfgObjectToStringNew(host.get(), CFGHost, 0);
        // The name in front is what lets the reader find out type and class by itself.
        if (pack_type == CFGPackCode1) {
            EXPECT_THAT(old_text, testing::StartsWith("CfgHost={DBID="));
        }

        // Both start with a wrong value, so the checks below show that the reader has set them.
        int type = 0, is_delta = 1;
        void* read = UnpackCfgObjectFromString(old_text, &type, &is_delta);
        EXPECT_EQ(type, CFGHost);
        EXPECT_EQ(is_delta, 0);
        EXPECT_EQ(describe(record, read), describe(record, host.get()));
        ConfFreeObject(type, read, 0);
        // A tagged text doesn't say what it holds, so this call depends on the type and is_delta
        // that the read before has left.
        read = UnpackCfgObjectFromStringNew(new_text, &type, &is_delta);
        EXPECT_EQ(describe(record, read), describe(record, host.get()));
        ConfFreeObject(type, read, 0);

        // Without the pointers nothing tells the type, and the text is refused.
        EXPECT_FALSE(UnpackCfgObjectFromStringNew(new_text, nullptr, nullptr));
        // The other pack type has other marks, under which the old text can't be read.
        ConfSetPackCodeType(pack_type == CFGPackCode1 ? CFGPackCode2 : CFGPackCode1);
        EXPECT_FALSE(UnpackCfgObjectFromString(old_text, &type, &is_delta));
        free(old_text);
        free(new_text);
    }
    // The last round leaves CFGPackCode1 set, and the setting holds beyond this test.
    ConfSetPackCodeType(CFGPackCode2);
}

}  // namespace
