// Encrypted passwords for command lines and input files: the Tiny Encryption Algorithm, its result written as
// hexadecimal digits. Keys have 16 characters.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct tea_crypter {
    // Nothing for a text above 127 characters, or a key that is none.
    static std::optional<std::string> encrypt(std::string_view text, std::string_view key);
    // Nothing for what `encrypt` can't have written. A wrong key gives a wrong text.
    static std::optional<std::string> decrypt(std::string_view digits, std::string_view key);

    static std::string default_key();  // BRISLET_TEA_KEY in the environment, or the built-in one
};
