/*
 * Checks `tea_crypter` against a known result, by round trips at sizes around the block limits,
 * and with input that has to be refused.
 */
#include "utility/tea.h"

#include <gtest/gtest.h>

TEST(Tea, EncryptsAsPublished) {
    const std::string zeros(16, '\0'), key = tea_crypter::default_key();
    EXPECT_EQ(tea_crypter::encrypt(zeros.substr(0, 8), zeros), "41EA3A0A94BAA940");
    EXPECT_EQ(tea_crypter::encrypt("", key), "");
    for (const size_t size : {0, 1, 8, 9, 120, 121, 127}) {
        const std::string text(size, '\xE9');
        const auto digits = tea_crypter::encrypt(text, key);
        ASSERT_TRUE(digits);
        // Rounds up to whole blocks: 9 bytes take 2 blocks, so 32 digits.
        EXPECT_EQ(digits->size(), (size + 7) / 8 * 16);
        EXPECT_EQ(tea_crypter::decrypt(*digits, key), text);
    }
}

TEST(Tea, RefusesWhatItCannotRead) {
    const std::string key = tea_crypter::default_key(), digits = *tea_crypter::encrypt("secret", key);
    EXPECT_NE(tea_crypter::decrypt(digits, "another key here"), "secret");
    // In turn 15 digits, 17 digits, a full block with a wrong character, and 17 blocks where 16
    // are the most.
    for (const std::string& text :
         {digits.substr(1), digits + "0", "x" + digits.substr(1), std::string(272, '0')})
        EXPECT_FALSE(tea_crypter::decrypt(text, key)) << text;
    for (const std::string& wrong_key : {key.substr(1), key + "0"}) {
        EXPECT_FALSE(tea_crypter::encrypt("secret", wrong_key));
        EXPECT_FALSE(tea_crypter::decrypt(digits, wrong_key));
    }
    EXPECT_FALSE(tea_crypter::encrypt(std::string(128, 'x'), key));
}
