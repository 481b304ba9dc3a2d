/*
 * Checks the AES calls against known cipher texts, then at their size limits and with keys and
 * cipher texts that they must refuse. Most tests build a pair of instances from one hexadecimal
 * key through Keys, as an instance works in one direction only. The known answers cover the three
 * key lengths and texts on both sides of a block boundary, in raw and in hexadecimal form.
 */
#include "foundation/text/aes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

struct Keys {
    AESKeyInstance encrypt, decrypt;

    // A hexadecimal digit carries 4 bits, so 32, 48 and 64 digits ask for keys of 128, 192 and 256
    // bits. The direction 5 checks that a value other than 1 also gives a decrypting key.
    explicit Keys(const std::string& material) {
        const int bits = static_cast<int>(material.size()) * 4;
        EXPECT_EQ(GAESMakeKey(&encrypt, 0, bits, material.c_str()), 1);
        EXPECT_EQ(GAESMakeKey(&decrypt, 5, bits, material.c_str()), 1);
    }
};

// Its first 32, 48 or 64 digits serve as keys. The capital letters come only after the 48th digit,
// so the longest key also tries mixed case.
const std::string counting_key = "000102030405060708090a0b0c0d0e0f101112131415161718191A1B1C1D1E1F";

TEST(Aes, StandardExamples) {
    uint8_t plain[16], cipher[32];
    for (int i = 0; i < 16; i++) plain[i] = static_cast<uint8_t>(i * 0x11);
    const struct {
        int digits;
        const char* block;
    } known[] = {
        {32, "\x69\xc4\xe0\xd8\x6a\x7b\x04\x30\xd8\xcd\xb7\x80\x70\xb4\xc5\x5a"},
        {48, "\xdd\xa9\x7c\xa4\x86\x4c\xdf\xe0\x6e\xaf\x70\xa0\xec\x0d\x71\x91"},
        {64, "\x8e\xa2\xb7\xca\x51\x67\x45\xbf\xea\xfc\x49\x90\x4b\x49\x60\x89"},
    };
    for (const auto& [digits, block] : known) {
        const Keys keys(counting_key.substr(0, digits));
        // A full block of text gains a whole block of padding, 16 * (16 / 16 + 1) = 32 bytes; only
        // the first block has a known answer here.
        ASSERT_EQ(GAESEncrypt(&keys.encrypt, plain, 16, cipher), 32);
        EXPECT_TRUE(std::equal(cipher, cipher + 16, reinterpret_cast<const uint8_t*>(block))) << digits;
    }
}

// Cipher texts by `openssl enc -aes-<bits>-ecb -K <key>`.
TEST(Aes, AgreesWithOpenssl) {
    const std::string key = counting_key.substr(0, 32);
    const struct {
        std::string key, text, cipher;
    } known[] = {
        {key, "a", "FE123486508B0EB503A8468388EF5812"},
        {key, "fifteen bytes..", "2FCF370C598797483173DB6A2B39499E"},
        {key, "sixteen bytes...", "61337504674A7907E882EC81498133F5954F64F2E4E86E9EEE82D20216684899"},
        {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b",
         "The hub that drops an alarm has no friends left.",
         "B4CEEDA5B50C0CA96DF01AE7DC15C230C5BEF453533D2E939A4B5DD0017E774C"
         "41E4000E5C6D6FD8493534387321D566DAA0AF074BD8083C8A32D4FC563C55CC"},
        {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4", std::string(33, 'x'),
         "74F4DF9E018755F2F79FF971E953E5C774F4DF9E018755F2F79FF971E953E5C7E4A5FAFBD8C9C17D697B0EF957DA4202"},
    };
    for (const auto& [material, text, cipher] : known) {
        const Keys keys(material);
        char written[200], read[100];
        ASSERT_EQ(GAESEncryptHex(&keys.encrypt, text.data(), static_cast<int>(text.size()), written),
                  static_cast<int>(cipher.size()));
        EXPECT_EQ(written, cipher);
        ASSERT_EQ(GAESDecryptHex(&keys.decrypt, written, static_cast<int>(cipher.size()), read),
                  static_cast<int>(text.size()));
        EXPECT_EQ(read, text);
    }
}

TEST(Aes, SizesAtTheLimits) {
    const Keys keys(counting_key.substr(0, 32));
    const std::string text(256, 'p');
    // The question marks show that even an empty input has the terminator written.
    char cipher[513] = "?", read[257] = "?";
    EXPECT_EQ(GAESEncryptHex(&keys.encrypt, text.data(), 0, cipher), 0);
    EXPECT_STREQ(cipher, "");
    EXPECT_EQ(GAESEncryptHex(&keys.encrypt, text.data(), 256, cipher), -10);
    // 255 bytes are padded to 256, which makes 512 digits, and with the terminator they fill the
    // array exactly.
    ASSERT_EQ(GAESEncryptHex(&keys.encrypt, text.data(), 255, cipher), 512);
    ASSERT_EQ(GAESDecryptHex(&keys.decrypt, cipher, 512, read), 255);
    EXPECT_EQ(read, text.substr(0, 255));
    // 544 digits would be 17 blocks. The length has to be refused before the digits are read,
    // since the array ends after 513 characters.
    EXPECT_EQ(GAESDecryptHex(&keys.decrypt, cipher, 544, read), -10);
}

TEST(Aes, RefusesBadKeysAndCipherTexts) {
    Keys keys(counting_key.substr(0, 32));
    char cipher[65], read[65];
    ASSERT_EQ(GAESEncryptHex(&keys.encrypt, "password", 8, cipher), 32);
    EXPECT_EQ(GAESDecryptHex(&keys.encrypt, cipher, 32, read), -5);
    EXPECT_EQ(GAESEncryptHex(&keys.decrypt, "password", 8, read), -5);
    EXPECT_STREQ(read, "");
    // 30 digits are 15 bytes, which is no whole block.
    EXPECT_EQ(GAESDecryptHex(&keys.decrypt, cipher, 30, read), -8);
    EXPECT_EQ(GAESDecryptHex(&keys.decrypt, "61337504674A7907E882EC81498133F5", 32, read), -8);  // no padding
    EXPECT_EQ(GAESDecryptHex(&keys.decrypt, "not hexadecimal digits at all...", 32, read), -8);

    EXPECT_EQ(GAESMakeKey(nullptr, 0, 128, ""), -3);
    EXPECT_EQ(GAESMakeKey(&keys.encrypt, 0, 127, counting_key.c_str()), -2);
    EXPECT_EQ(GAESMakeKey(&keys.encrypt, 0, 128, "000102030405060708090a0b0c0d0e0G"), -2);
    EXPECT_EQ(GAESMakeKey(&keys.encrypt, 0, 128, "0001"), -2);
    // The key worked at the start of the test; the failed calls since then must have left the
    // instance without one.
    EXPECT_EQ(GAESEncryptHex(&keys.encrypt, "password", 8, cipher), -5);
}

}  // namespace
