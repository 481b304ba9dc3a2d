// A message on its way through the server: the bytes as they came, which are what subscribers get, and what
// the server needs to know of them, read in place.
#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/messages/attribute.h"
#include "peers/hub_message.h"

class CGQVClientProxy;

struct CGQVMessageInt {
    uint64_t id = 0;                    // counts the messages of this run, from 1
    CGQVClientProxy* sender = nullptr;  // nothing for the server's own events
    std::string_view packed;
    const char* packet = nullptr;  // as ConnMessage tells

    // A number that the message doesn't tell, or not as an integer, is -1. But then it has no keys.
    _G_UUID guid{};
    int type = -1;
    int priority = -1;
    int origin = -1;
    int key_flags = 0;  // TQVKeyFlag
    int int_key = -1;
    uint32_t ulong_key = -1;
    std::string_view text_key;
    int subscribed_type = -1;
    std::string_view data;  // of a log record: the packed record

    enum class Content { Fine, Malformed, Unusable };  // unusable: an attribute has the wrong type
    Content read();                                    // takes it from `packed`

    // What decides about its recipients, unless it is meant for the server itself.
    struct Address {
        int type, key_flags, int_key;
        uint32_t ulong_key;
        bool operator==(const Address&) const = default;
    };
    Address address() const { return {type, key_flags, int_key, ulong_key}; }
};
