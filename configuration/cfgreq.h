// The messages between Kestrin and its clients, for both sides: what a message carries, and in which form at
// which protocol.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "configuration/cfgmessage.h"
#include "configuration/dictionary/cfgschema.h"
#include "configuration/items/cfgalloc.h"
#include "foundation/lists/kvlist.h"

// A message: its id, and values by attribute (IATRCFG_ an integer, SATRCFG_ a text, BATRCFG_ a list). The
// dictionary's row of the message says which attributes it can carry; no others travel.
class cfg_message {
public:
    explicit cfg_message(int id = 0) : id_(id) {}

    int id() const { return id_; }
    const char* name() const;           // for the log; "unknown message" without a row
    const cfglib_message* row() const;  // null for an id that the dictionary doesn't have

    void set_int(int attribute, int value) { value_of(attribute) = value; }
    void set_string(int attribute, std::string_view text) { value_of(attribute) = std::string(text); }
    void set_list(int attribute, const TKVList* list) { value_of(attribute) = KVListOwner(TKVListDup(list)); }

    // Absent values read as 0 or null. What is returned belongs to the message.
    int get_int(int attribute) const;
    // DBIDs, error words and times have no sign.
    unsigned long get_word(int attribute) const { return static_cast<unsigned>(get_int(attribute)); }
    const char* get_string(int attribute) const;
    TKVList* get_list(int attribute) const;
    bool has(int attribute) const { return find(attribute); }

    std::string encode() const;  // empty when memory runs out, or a list is too long to travel
    // False for bytes that are no message, or one whose values are not what their attributes say. A message
    // without a row has its request id alone.
    static bool decode(const void* data, size_t size, cfg_message& message);

private:
    using Value = std::variant<int, std::string, KVListOwner>;
    struct Entry {
        int attribute;
        Value value;
    };
    const Value* find(int attribute) const;
    Value& value_of(int attribute);  // made when absent

    int id_;
    std::vector<Entry> values_;
};

namespace quorvane {

// The event that completes a request of this message id. An error completes any.
int completing_event(int request);

// The configuration items that a text attribute holds: objects, deltas, briefs or structures, as the row of
// the message says, of the type that stands in IATRCFG_OBJECTTYPE. Only tagged texts hold more than one.
// False when one of them can't be written or read; without the key that can be their passwords.
bool pack_items(cfg_message& message, int attribute, int protocol, std::span<const void* const> items);
bool unpack_items(const cfg_message& message, int attribute, int protocol, std::vector<Item>& items);

// A password as it travels. False for one that isn't empty when there is no key.
bool pack_password(std::string_view password, int protocol, std::string& text);
bool unpack_password(std::string_view text, int protocol, std::string& password);

}  // namespace quorvane

// Error words: what went wrong, with an object of which type, and with which of its attributes.
constexpr unsigned long cfg_error(int error_type, int object_type = 0, int attribute = 0) {
    return static_cast<unsigned long>(error_type | object_type << 8 | attribute << 16);
}
