/*
 * Encrypts and decrypts with AES under keys of 128, 192 or 256 bits, block by block, each block on
 * its own, with padding that tells its own length. GAESMakeKey must come first: it turns hex
 * digits into round keys and fixes the direction, which the other calls check. The hex variants
 * wrap the binary ones with a buffer on the stack, hence their limits on length. Results above 0
 * are sizes, or success for GAESMakeKey; negative ones are errors.
 */
#include "foundation/text/aes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "foundation/text/names.h"
#include "foundation/text/safe.h"

using quorvane::hex_digit;

namespace {

constexpr int block_size = 16;

// Doubles in the field of AES: a bit that leaves the byte is folded back as 0x1B, so 0x80 becomes
// 0x1B.
constexpr uint8_t times_x(uint8_t a) {
    return static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0));
}

// Adds, by exclusive or, the doublings of `a` that the bits of `b` select: 5 times 3 is 5 ^ 10 =
// 15.
constexpr uint8_t multiply(uint8_t a, uint8_t b) {
    uint8_t product = 0;
    for (; b; b >>= 1, a = times_x(a))
        if (b & 1) product ^= a;
    return product;
}

// The standard's substitution: the inverse in its field of 256 bytes, then an affine step.
struct SubstitutionTables {
    std::array<uint8_t, 256> forward = {}, inverse = {};

    constexpr SubstitutionTables() {
        uint8_t power = 1, inverse_power = 1;  // of 3, which generates the field, and of its inverse 0xF6
        // Times 3 is the byte plus its double. The powers of 3 pass through all 255 nonzero bytes
        // before they return to 1, and the second factor keeps each one's inverse beside it.
        do {
            substitute(power, inverse_power);
            power ^= times_x(power);
            inverse_power = multiply(inverse_power, 0xF6);
        } while (power != 1);
        // Zero is no power of 3 and has no inverse; it stands in for its own.
        substitute(0, 0);
    }
    constexpr void substitute(uint8_t byte, uint8_t inverse_byte) {
        uint8_t s = 0x63;
        // Adds the byte rotated by 0 to 4 places. For byte 1, its own inverse, the rotations add
        // up to 0x1F, and 0x63 ^ 0x1F gives 0x7C.
        for (int i = 0; i < 5; i++) s ^= std::rotl(inverse_byte, i);
        forward[byte] = s;
        inverse[s] = byte;
    }
};
constexpr SubstitutionTables tables;

void add_round_key(uint8_t* block, const uint8_t* key) {
    for (int i = 0; i < block_size; i++) block[i] ^= key[i];
}

// Replaces every byte and moves row r of the state, which is kept column by column, r places to the left.
void substitute_and_shift(uint8_t* block, const std::array<uint8_t, 256>& table, int direction) {
    uint8_t from[block_size];
    memcpy(from, block, block_size);
    // Byte i is in row i % 4, and a step of 4 is one column. Byte 1 comes from 5 when encrypting
    // and from 13, which is -3 & 15, when decrypting. Replacing bytes and moving them don't affect
    // each other, so one function serves both ways.
    for (int i = 0; i < block_size; i++) block[i] = table[from[(i + direction * 4 * (i % 4)) & 15]];
}

void mix_columns(uint8_t* block, const uint8_t (&factors)[4]) {
    for (uint8_t* column = block; column < block + block_size; column += 4) {
        uint8_t from[4];
        memcpy(from, column, 4);
        for (int row = 0; row < 4; row++) {
            column[row] = 0;
            // Row 0 with {2, 3, 1, 1} gets 2 * from[0] ^ 3 * from[1] ^ from[2] ^ from[3]. The copy
            // is needed as each row draws on all four old bytes.
            for (int i = 0; i < 4; i++) column[row] ^= multiply(from[(row + i) % 4], factors[i]);
        }
    }
}

void encrypt_block(const AESKeyInstance& key, uint8_t* block) {
    add_round_key(block, key.rk[0]);
    for (int round = 1; round <= key.Nr; round++) {
        substitute_and_shift(block, tables.forward, 1);
        if (round < key.Nr) mix_columns(block, {2, 3, 1, 1});
        add_round_key(block, key.rk[round]);
    }
}

void decrypt_block(const AESKeyInstance& key, uint8_t* block) {
    for (int round = key.Nr; round > 0; round--) {
        add_round_key(block, key.rk[round]);
        // These factors undo {2, 3, 1, 1}. The last round of encryption, undone first, had no
        // mixing.
        if (round < key.Nr) mix_columns(block, {14, 11, 13, 9});
        substitute_and_shift(block, tables.inverse, -1);
    }
    add_round_key(block, key.rk[0]);
}

// The round keys are one row of 4-byte words: the key itself, then each word from the one before it and the
// one a key length before it.
void expand_key(AESKeyInstance& key, const uint8_t* key_bytes) {
    const int key_size = key.keyLen / 8;
    uint8_t* const words = key.rk[0];
    memcpy(words, key_bytes, key_size);
    uint8_t round_constant = 1;
    // Fills one round key more than there are rounds: a 16-byte key with 10 rounds makes 176
    // bytes. Each word needs the one before it, so the order matters.
    for (int at = key_size; at < block_size * (key.Nr + 1); at += 4) {
        uint8_t word[4];
        memcpy(word, words + at - 4, 4);
        if (at % key_size == 0) std::rotate(word, word + 1, word + 4);
        // Keys of 32 bytes get one more substitution halfway through each key length, without
        // rotation or constant.
        if (at % key_size == 0 || (key_size == 32 && at % key_size == 16))
            for (uint8_t& byte : word) byte = tables.forward[byte];
        if (at % key_size == 0) {
            word[0] ^= round_constant;
            round_constant = times_x(round_constant);
        }
        for (int i = 0; i < 4; i++) words[at + i] = words[at + i - key_size] ^ word[i];
    }
}

bool bytes_from_hex(const char* hex, int bytes, uint8_t* out) {
    for (int i = 0; i < bytes; i++) {
        // The second digit is read only if the first is valid, so reading stops at the first bad
        // character.
        const int high = hex_digit(hex[2 * i]), low = high < 0 ? -1 : hex_digit(hex[2 * i + 1]);
        if (low < 0) return false;
        out[i] = static_cast<uint8_t>(high << 4 | low);
    }
    return true;
}

enum Result {
    built = 1,
    bad_key_material = -2,
    no_instance = -3,
    wrong_key = -5,
    bad_data = -8,
    too_long = -10
};

bool has_key(const AESKeyInstance* key, int direction) {
    return key && key->Nr > 0 && key->direction == direction;
}

}  // namespace

int GAESMakeKey(AESKeyInstance* key, int isDecrypt, int keyLength, const char* keyMaterial) {
    if (!key) return no_instance;
    key->direction = isDecrypt != 0;
    // With 0 rounds has_key refuses the key, so one whose setup fails below can't be used.
    key->Nr = 0;
    if (keyLength != 128 && keyLength != 192 && keyLength != 256) return bad_key_material;
    key->keyLen = keyLength;
    // Without new material the digits already in `key` are used.
    if (keyMaterial) {
        strncpy(key->keyMaterial, keyMaterial, keyLength / 4);
        key->keyMaterial[keyLength / 4] = '\0';
    }
    uint8_t bytes[32];
    if (!bytes_from_hex(key->keyMaterial, keyLength / 8, bytes)) return bad_key_material;
    // Gives 10, 12 or 14 rounds for 128, 192 or 256 bits.
    key->Nr = keyLength / 32 + 6;
    expand_key(*key, bytes);
    return built;
}

int GAESEncrypt(const AESKeyInstance* key, const void* in, int length, void* out) {
    if (!has_key(key, 0)) return wrong_key;
    if (!in || length < 1) return 0;
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    // From 1 to 16, so a full last block is followed by one of padding alone: 20 bytes grow to 32,
    // and 16 also to 32. `out` needs room for that.
    const int padding = block_size - length % block_size;
    for (int at = 0; at < length + padding; at += block_size) {
        uint8_t block[block_size];
        memset(block, padding, block_size);
        memcpy(block, from + at, std::min(block_size, length - at));
        encrypt_block(*key, block);
        memcpy(to + at, block, block_size);
    }
    return length + padding;
}

int GAESDecrypt(const AESKeyInstance* key, const void* in, int length, void* out) {
    if (!has_key(key, 1)) return wrong_key;
    if (!in || length < 1) return 0;
    if (length % block_size != 0) return bad_data;
    const auto* from = static_cast<const uint8_t*>(in);
    auto* to = static_cast<uint8_t*>(out);
    // Ends at the last block, which is handled apart so that `out` needs room for the text only,
    // not for its padding.
    for (int at = 0;; at += block_size) {
        uint8_t block[block_size];
        memcpy(block, from + at, block_size);
        decrypt_block(*key, block);
        if (at + block_size < length) {
            memcpy(to + at, block, block_size);
            continue;
        }
        // The last byte tells how many bytes to drop, and those must all have the same value. When
        // this check fails, the earlier blocks are already in `out`.
        const int padding = block[block_size - 1];
        if (padding > block_size) return bad_data;
        const uint8_t* text_end = std::end(block) - padding;
        if (std::any_of(text_end, std::cend(block), [=](uint8_t byte) { return byte != padding; }))
            return bad_data;
        memcpy(to + at, block, block_size - padding);
        return length - padding;
    }
}

int GAESEncryptHex(const AESKeyInstance* key, const void* in, int length, char* out) {
    // 255 bytes are padded to 256, which make 512 digits, the most that GAESDecryptHex takes.
    constexpr int most = 255;
    if (length > most) return too_long;
    uint8_t cipher[most + block_size];
    const int size = GAESEncrypt(key, in, length, cipher);
    safe_bintohex(cipher, size, out);
    return size > 0 ? 2 * size : size;
}

int GAESDecryptHex(const AESKeyInstance* key, const char* in, int length, void* out) {
    constexpr int most = 512;
    if (length > most) return too_long;
    uint8_t cipher[most / 2];
    if (in && length > 0 && !bytes_from_hex(in, length / 2, cipher)) return bad_data;
    const int size = GAESDecrypt(key, in ? cipher : nullptr, length / 2, out);
    // The closing zero needs one byte of room beyond the text. After an error none is written.
    if (size >= 0) static_cast<char*>(out)[size] = '\0';
    return size;
}
