/*
 * Turns short texts into hexadecimal digits and back with a 16-character key, working on each
 * block of eight bytes on its own. `encrypt` fills the last block with zeros and `decrypt` cuts
 * the text at its first zero, so the length is stored nowhere. Both go through `read_word` and
 * `mix`, and have to agree on byte order, rounds and key halves. Nothing is kept between calls.
 */
#include "utility/tea.h"

#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

constexpr size_t longest_text = 127, key_size = 16, block_size = 8, digits_in_block = 2 * block_size;
constexpr uint32_t step = 0x9E3779B9;
constexpr int cycles = 32;

// The first byte is the highest: "AB" at 0 gives 0x41420000.
uint32_t read_word(std::string_view bytes, size_t at) {  // beyond the end there are zeros
    uint32_t word = 0;
    for (size_t i = at; i < at + 4; i++)
        word = word << 8 | (i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0);
    return word;
}

uint32_t mix(uint32_t word, uint32_t sum, std::string_view key, size_t key_half) {
    return ((word << 4) + read_word(key, key_half)) ^ (word + sum) ^
           ((word >> 5) + read_word(key, key_half + 4));
}

}  // namespace

std::optional<std::string> tea_crypter::encrypt(std::string_view text, std::string_view key) {
    if (text.size() > longest_text || key.size() != key_size) return {};
    std::string digits;
    for (size_t at = 0; at < text.size(); at += block_size) {
        uint32_t y = read_word(text, at), z = read_word(text, at + 4), sum = 0;
        for (int i = 0; i < cycles; i++) {
            sum += step;
            y += mix(z, sum, key, 0);
            z += mix(y, sum, key, 8);
        }
        char block[digits_in_block + 1];
        std::snprintf(block, sizeof block, "%08X%08X", y, z);
        digits += block;
    }
    return digits;
}

std::optional<std::string> tea_crypter::decrypt(std::string_view digits, std::string_view key) {
    // The longest text takes 16 blocks with its zeros, hence (127 + 1) * 2 = 256 digits.
    constexpr size_t most_digits = (longest_text + 1) * 2;
    if (digits.size() > most_digits || digits.size() % digits_in_block || key.size() != key_size ||
        digits.find_first_not_of("0123456789ABCDEF") != digits.npos)
        return {};
    std::string text;
    for (; !digits.empty(); digits.remove_prefix(digits_in_block)) {
        const uint64_t block =
            std::strtoull(std::string(digits.substr(0, digits_in_block)).c_str(), nullptr, 16);
        uint32_t y = static_cast<uint32_t>(block >> 32), z = static_cast<uint32_t>(block);
        // Starts at the sum that `encrypt` ended with, modulo 2^32, and is back at zero after 32
        // rounds.
        for (uint32_t sum = step * cycles; sum; sum -= step) {
            // Undone in reverse: z was changed last, with the y that is at hand now.
            z -= mix(y, sum, key, 8);
            y -= mix(z, sum, key, 0);
        }
        for (const uint32_t word : {y, z})
            for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(word >> shift);
    }
    return text.substr(0, text.find('\0'));
}

std::string tea_crypter::default_key() {
    const char* key = std::getenv("BRISLET_TEA_KEY");
    return key ? key : "5E91B2F7-0D3A-6C";
}
