// For the tests of lists and messages.
#pragma once

#include <cstdlib>
#include <sstream>
#include <string>

// "0A FF" as two bytes.
inline std::string bytes(const char* hexadecimal) {
    std::istringstream in(hexadecimal);
    std::string result;
    for (int byte; in >> std::hex >> byte;) result += static_cast<char>(byte);
    return result;
}

// A text, or `length` bytes, that the caller had to free.
inline std::string taken(char* block, int length = -1) {
    if (!block) return "(none)";
    const std::string result = length < 0 ? std::string(block) : std::string(block, length);
    free(block);
    return result;
}
