// AES (FIPS-197) in ECB mode with padding, the cipher text as hexadecimal digits: the form in which passwords
// travel and rest inside configuration objects.
#pragma once

#include <cstdint>

struct AESKeyInstance {
    uint8_t direction;     // 0 encrypts, 1 decrypts
    int keyLen;            // in bits
    char keyMaterial[65];  // the key in hexadecimal
    int Nr;                // rounds; 0: no key was built
    uint8_t rk[15][16];    // a key for each round
};

// 1, or -2 for a key length other than 128, 192 and 256 or a bad digit, -3 without an instance. No material:
// the text already in the instance.
int GAESMakeKey(AESKeyInstance* key, int isDecrypt, int keyLength, const char* keyMaterial);

// All give the length of the output, or 0 without input, -5 without a key for this direction, -8 for cipher
// text that can't be one, -10 for input that is too long.
int GAESEncrypt(const AESKeyInstance* key, const void* in, int length, void* out);  // 16 * (length / 16 + 1)
int GAESDecrypt(const AESKeyInstance* key, const void* in, int length, void* out);  // less than `length`

// The same with hexadecimal cipher text: up to 255 bytes in, or up to 512 digits. The output ends with a
// zero.
int GAESEncryptHex(const AESKeyInstance* key, const void* in, int length, char* out);
int GAESDecryptHex(const AESKeyInstance* key, const char* in, int length, void* out);
