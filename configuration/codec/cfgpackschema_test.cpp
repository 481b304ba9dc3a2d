/*
 * Writes descriptions of a server in readable marks and checks them by their text or by reading
 * them back. The three cases are a new client, which gets no tables, an old one, which gets the
 * whole dictionary, and a locale. A packer's protocol is set to the client's each time, since it
 * decides which properties and styles are written. The locale test adds its locale to the manager
 * of the whole process, where it stays.
 */
#include "configuration/codec/cfgpackschema.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "configuration/codec/cfgpack.h"
#include "foundation/text/heap_strings.h"

using namespace quorvane;

namespace {

using testing::HasSubstr;
using testing::Not;

cfg_old_packer readable_packer(int protocol) {
    cfg_old_packer packer(1024);
    packer.set_separators(cfg_std_packer::STD_CFGTEXT_SEPARATORS);
    packer.set_protocol_id(protocol);
    return packer;
}

TEST(ServerSchema, DescribesTheServerToANewClient) {
    cfg_server_schema server;
    server.server_protocol = 380;
    // Version and host exist from construction on and can be filled at once.
    server.server_version->majorVersion = 8;
    server.server_host->hostPort = StringCreate("2020");
    cfg_old_packer text = readable_packer(380);
    ASSERT_TRUE(cfgobj_processor(COCT_STRUCT, 1010, &server).pack(text));
    EXPECT_STREQ(
        text.str(),
        "CfgLibSchema={protocol='CfgProtocol 5.1.3.80',protocolID=354,errorPackCode=2,packCodeSet=1,"
        "serverVersion={majorVersion=8,minorVersion=0,buildNumber=0,buildIndex=0,version=NIL,"
        "structureVersion=0},serverHostID={hostName=NIL,hostAddress=NIL,port='2020'},itemsNumber=0}");

    // The same packer reads what it wrote, so the text is copied out before set_buffer() replaces
    // it.
    const std::string written = text.str();
    text.set_buffer(written.data(), written.size());
    cfgobj_processor item(COCT_STRUCT, 1010, nullptr);
    ASSERT_TRUE(item.unpack(text));
    const std::unique_ptr<cfg_server_schema> read(static_cast<cfg_server_schema*>(item.object_data));
    // Not the 380 set above: the text tells 354 to clients without a locale.
    EXPECT_EQ(read->server_protocol, 354);
    EXPECT_EQ(read->server_version->majorVersion, 8);
    EXPECT_STREQ(read->server_host->hostPort, "2020");
    EXPECT_FALSE(read->locale);
}

TEST(ServerSchema, CarriesTheDictionaryToAnOldClient) {
    const cfglib_schema& dictionary = *cfg_lib_manager::instance()->get_schema_manager();
    cfg_old_packer text = readable_packer(350);
    // No server is given, so version and host are NIL, and -1 asks for no locale.
    ASSERT_TRUE(dictionary.pack(text, 350, nullptr, -1));
    EXPECT_THAT(text.str(),
                HasSubstr("serverVersion=NIL,serverHostID=NIL,itemsNumber=10,syntaxTable=count=152,[{dwID="));
    EXPECT_THAT(text.str(), HasSubstr("{dwID=34,dwSynxID="));
    EXPECT_THAT(text.str(), HasSubstr(",filterTable=count="));
    // A property goes to those who know it.
    EXPECT_THAT(text.str(), Not(HasSubstr("{dwAttrID=501,")));

    cfg_new_packer tagged(1024);
    EXPECT_FALSE(dictionary.pack(tagged, 350, nullptr, -1));  // it has no place for the counts
}

TEST(ServerSchema, BringsALocaleBack) {
    auto english = std::make_unique<cfg_locale>();
    english->locale_id = 1033;
    english->enums.add(6, "CfgFlag") + cfglib_enumpair{1, "No", 4} + cfglib_enumpair{2, "Yes", 0};
    // An enumerator without values, for the empty list that is looked for below.
    english->enums.add(7, "CfgNothing");
    cfg_lib_manager::instance()->get_locale_manager()->add_locale(std::move(english));

    // One on each side of the limit for styles: 362 gives kind 99 without them, 380 gives kind 100
    // with them.
    for (const int protocol : {362, 380}) {
        cfg_old_packer text = readable_packer(protocol);
        ASSERT_TRUE(cfg_lib_manager::instance()->get_schema_manager()->pack(text, protocol, nullptr, 0));
        std::string written = text.str();
        EXPECT_THAT(written, HasSubstr("protocol='LOCALE'"));
        EXPECT_THAT(written, HasSubstr("briefTable=NIL,enumTable=count=2,[{dwID=6,"));
        EXPECT_THAT(written, HasSubstr("errorTable=NIL,filterTable=NIL}"));
        // As peers write an empty list.
        const size_t empty = written.find("pEnumPairs=[]");
        ASSERT_NE(empty, written.npos);
        // "pEnumPairs=" has 11 characters, so this takes out the opening bracket and leaves
        // "pEnumPairs=]".
        written.erase(empty + 11, 1);

        text.set_buffer(written.data(), written.size());
        cfg_server_schema* read = nullptr;
        EXPECT_TRUE(unpack_server_schema(text, read));
        const std::unique_ptr<cfg_server_schema> server(read);
        // The record doesn't free its locale, so each needs an owner.
        const std::unique_ptr<cfg_locale> locale(read->locale);
        ASSERT_TRUE(locale);
        EXPECT_EQ(locale->locale_version, protocol > 362 ? 100 : 99);
        EXPECT_EQ(locale->enums.count(), 2);
        auto* flag = locale->enums.get(6);
        ASSERT_TRUE(flag);
        EXPECT_STREQ(flag->name, "CfgFlag");
        EXPECT_STREQ(flag->enum_pairs[1]->Value.name, "No");
        // The style 4 of "No" isn't sent at 362, and the reader leaves it at 0.
        EXPECT_EQ(flag->enum_pairs[1]->Value.style, protocol > 362 ? 4 : 0);
    }
}

}  // namespace
