/*
 * Checks password encryption against a known result, and the tagged form's list of attribute ids,
 * with the failures of both.
 */
#include "configuration/codec/cfgpackutil.h"

#include <gtest/gtest.h>

namespace {

constexpr char key[] = "000102030405060708090A0B0C0D0E0F";

TEST(PasswordCrypter, EncryptsAsTheConfigurationServiceDoes) {
    const cfg_aes_crypter crypter(key);
    std::string digits, text;
    EXPECT_TRUE(crypter.encrypt("secret", digits));
    EXPECT_EQ(digits, "A39859BFF58E30EB1323A4BE1A71D952");
    EXPECT_TRUE(crypter.decrypt(digits, text));
    EXPECT_EQ(text, "secret");
    // 30 digits are 15 bytes, less than a block of 16, so the call fails and clears the earlier
    // text.
    EXPECT_FALSE(crypter.decrypt(digits.substr(2), text));
    EXPECT_EQ(text, "");
}

TEST(PasswordCrypter, FailsWithoutAProperKeyButForTheEmptyText) {
    // No key, an empty one, one too short, one with a G, which is no hexadecimal digit, and one of
    // 34 digits.
    for (const char* bad : {static_cast<const char*>(nullptr), "", "0001", "000102030405060708090A0B0C0D0E0G",
                            "000102030405060708090A0B0C0D0E0F00"}) {
        const cfg_aes_crypter crypter(bad);
        std::string out = "old";
        EXPECT_FALSE(crypter.encrypt("secret", out));
        EXPECT_EQ(out, "");
        EXPECT_FALSE(crypter.decrypt("A39859BFF58E30EB1323A4BE1A71D952", out));
        EXPECT_TRUE(crypter.encrypt("", out));
    }
}

TEST(TaggedPacker, KeepsTheAnnouncedAttributesInOrderAndOnce) {
    cfg_new_packer packer(0);
    // The literals are split because a hexadecimal escape takes in every hexadecimal digit behind
    // it, so \x1789 would be one character.
    EXPECT_EQ(packer.unpack_format("\x17"
                                   "89\x18\x17"
                                   "34\x18\x17"
                                   "89\x18"),
              true);
    EXPECT_EQ(packer.format(), (std::vector<unsigned>{89, 34}));
    cfg_pack_stream text;
    packer.pack_format(text);
    EXPECT_STREQ(text.str(),
                 "\x17"
                 "89\x18\x17"
                 "34\x18");
    EXPECT_EQ(packer.unpack_format("\x17"
                                   "89\x17"),
              false);
    // The failed call left 89 in the list, so this also shows that the old ids are cleared.
    EXPECT_TRUE(packer.unpack_format(nullptr));
    EXPECT_TRUE(packer.format().empty());
}

}  // namespace
