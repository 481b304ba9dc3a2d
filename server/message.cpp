/*
 * Unpacks the attributes of a message into the fields of CGQVMessageInt. After the head, read goes
 * through the attributes one by one and gives those with ids up to QVATTR_DATA_LIST to take, which
 * stores the value and tells whether its type can be used. Broken bytes end the reading at once,
 * while a wrong type is only noted, as a later attribute with the same id can still put it right.
 */
#include "server/message.h"

#include <algorithm>

namespace {

// A pointer to the member lets take set all these plain numbers in one place. Null means that the
// id needs its own case there, or none.
constexpr int CGQVMessageInt::*number_at(gc_id_t id) {
    switch (id) {
        case QVATTR_TYPE:
            return &CGQVMessageInt::type;
        case QVATTR_PRIORITY:
            return &CGQVMessageInt::priority;
        case QVATTR_ORIGIN:
            return &CGQVMessageInt::origin;
        case QVATTR_KEY_FLAGS:
            return &CGQVMessageInt::key_flags;
        case QVATTR_KEY_INT:
            return &CGQVMessageInt::int_key;
        case QVATTR_SUBSCRIBED_TYPE:
            return &CGQVMessageInt::subscribed_type;
        default:
            return nullptr;
    }
}

bool is_binary(const gc_attr_t& attribute) {
    return attribute.type == attr_bstring || attribute.type == attr_binary;
}

}  // namespace

// Of attributes with the same id the last one counts.
bool CGQVMessageInt::take(const gc_attr_t& attribute) {
    // Stands for a number of the wrong type as well: key flags then become 0, that is, none set,
    // and other numbers -1.
    const int absent = attribute.id == QVATTR_KEY_FLAGS ? 0 : -1;
    const int number = attribute.type == attr_int ? static_cast<int>(attribute.value.lval) : absent;
    const std::string_view text(attribute.size ? attribute.value.data : "", attribute.size);
    if (int CGQVMessageInt::*field = number_at(attribute.id)) {
        this->*field = number;
        return true;
    }
    switch (attribute.id) {
        case QVATTR_GUID:
            guid.Data1 = static_cast<uint32_t>(number);
            break;
        case QVATTR_GUID + 1:
            guid.Data2 = static_cast<uint16_t>(number);
            break;
        case QVATTR_GUID + 2:
            guid.Data3 = static_cast<uint16_t>(number);
            break;
        case QVATTR_GUID_END:
            // Data4 has a fixed size, so another length is left out and the old bytes stay.
            if (text.size() == sizeof guid.Data4) std::copy(text.begin(), text.end(), guid.Data4);
            break;
        case QVATTR_KEY_ULONG:
            ulong_key = static_cast<uint32_t>(number);
            break;
        case QVATTR_KEY_TEXT:
            text_key = text;
            return attribute.type == attr_string;
        case QVATTR_DATA:
            data = is_binary(attribute) ? text : std::string_view();
            break;
        // Only the type of a list is looked at here; its contents aren't stored.
        case QVATTR_KEY_LIST:
        case QVATTR_DATA_LIST:
            return is_binary(attribute);
        default:
            break;
    }
    return true;
}

CGQVMessageInt::Content CGQVMessageInt::read() {
    ByteReader in(packed.data(), packed.size());
    in.take(message_head_size);  // the count of attributes wraps at 256, and the type stands in one of them
    uint32_t unusable = 0;       // a bit for each id whose last attribute has the wrong type
    long announced_data = 0;
    while (in.left() > 0) {
        gc_attr_t attribute;
        if (read_attribute(in, attribute).format) return Content::Malformed;
        if (attribute.id == QVATTR_DATA_LENGTH)
            announced_data = attribute.type == attr_int ? static_cast<long>(attribute.value.lval) : 0;
        if (attribute.id <= QVATTR_DATA_LIST) {
            // The shift needs ids below 32. A text key that comes first as a number and then as a
            // string sets its bit and clears it again, and the message is fine.
            const uint32_t bit = 1u << attribute.id;
            unusable = take(attribute) ? unusable & ~bit : unusable | bit;
        }
    }
    if (in.failed()) return Content::Malformed;
    // Data whose length differs from the announced one is dropped, but the message isn't refused
    // for it: 10 announced and 8 there gives empty data. Without an announcement the length counts
    // as 0.
    if (announced_data != static_cast<long>(data.size())) data = {};
    return unusable ? Content::Unusable : Content::Fine;
}
