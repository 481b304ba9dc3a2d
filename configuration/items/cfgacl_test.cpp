/*
 * Checks the sizes and contents of access list blocks, then the replacing of a list as entries
 * come and go.
 */
#include "configuration/items/cfgacl.h"

#include <gtest/gtest.h>

#include "configuration/items/testing.h"

namespace {

TEST(AccessControlList, HoldsAsManyEntriesAsItWasMadeFor) {
    using Acl = cfg_acl_processor;
    EXPECT_EQ(Acl::size(0), sizeof(CfgACL));
    EXPECT_EQ(Acl::size(1), sizeof(CfgACL));
    // sizeof(CfgACL) already has room for one entry, so three need two more.
    EXPECT_EQ(Acl::size(3), sizeof(CfgACL) + 2 * sizeof(CfgACE));

    const Owned<CfgACL> list(Acl::create(3)), copy(Acl::create(3));
    CfgACL& acl = *list;
    Acl::add_id(acl, {1, 2, CFGHost});
    // The same person twice: add_ace doesn't look for duplicates.
    for (const unsigned long dbid : {5, 6, 5}) Acl::add_ace(acl, {{1, dbid, CFGPerson}, 7});
    EXPECT_EQ(acl.count, 3);
    EXPECT_TRUE(Acl::find_ace(acl, {1, 6, CFGPerson}));
    EXPECT_FALSE(Acl::find_ace(acl, {0, 6, CFGPerson}));
    Acl::copy(acl, *copy);
    EXPECT_EQ(copy.text(), list.text());
}

TEST(AccessControlList, IsReplacedWhenItsEntriesChange) {
    CfgACL* acl = cfg_acl_processor::create(0);
    const CfgID person{1, 5, CFGPerson}, other{1, 6, CFGPerson};
    for (const CfgID& id : {person, other, person}) {
        const CfgACE ace{id, 7};
        acl = ConfAddACE(acl, &ace);
    }
    EXPECT_EQ(acl->count, 3);
    EXPECT_EQ(ConfAddACE(acl, nullptr), acl);
    // One call removes both entries of the person, so 3 become 1.
    acl = ConfRemoveACE(acl, &person);
    EXPECT_EQ(acl->count, 1);
    EXPECT_TRUE(cfg_acl_processor::find_ace(*acl, other));
    // Nothing left to remove, so the same block comes back.
    EXPECT_EQ(ConfRemoveACE(acl, &person), acl);
    acl = ConfRemoveACE(acl, &other);
    EXPECT_EQ(acl->count, 0);
    // A list without entries is still a block that has to be freed.
    SpecialFree(acl);
}

}  // namespace
