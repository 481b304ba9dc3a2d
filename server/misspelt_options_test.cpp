#include "server/misspelt_options.h"

#include <gmock/gmock.h>

namespace {

TEST(MisspeltOptions, AreThoseNearlyLikeOneOfOurs) {
    const struct {
        const char *section, *name, *meant;  // empty: it is right, or somebody else's
    } cases[] = {
        {"messages", "db_storge", "db_storage"},
        {"messages", "db-storage", "db_storage"},
        {"messages", "DB_Storage", ""},
        {"messages", "#db_storage", ""},
        {"Log", "verbos", "verbose"},
        {"log", "time_format", ""},
        {"log", "x-conn-debug-ipa", "x-conn-debug-api"},
        {"log", "memory", ""},
        {"common", "rebind-dealy", "rebind-delay"},
        {"TarnwickThread", "postgre_nam", "tarnwick/postgre_name"},
        {"TarnwickThread", "postgre_name", "tarnwick/postgre_name"},
        {"TarnwickThread", "tarnwick/postgre_nme", "tarnwick/postgre_name"},
        {"TarnwickThread", "tarnwick/mssql/utf8-ucs2", ""},
        {"TarnwickThread", "hangup_id", ""},
        {"any", "db_storge", ""},
    };
    for (const auto& [section, name, meant] : cases) {
        const KVListOwner options(TKVListCreate());
        TKVList* const list = TKVListCreate();
        TKVListAddString(list, name, "1");
        TKVListInsertList(options.get(), section, list);
        const auto found = misspelt_options(options.get());
        const auto names_it = testing::HasSubstr("'" + std::string(meant) + "' may be meant");
        EXPECT_EQ(found.size(), *meant ? 1u : 0u) << name;
        EXPECT_THAT(found, testing::Each(names_it));
    }
}

}  // namespace
