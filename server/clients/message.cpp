#include "server/clients/message.h"

#include <algorithm>
#include <cstring>

using quorvane::ByteReader;
using quorvane::message_head_size;
using quorvane::read_attribute;
using quorvane::WireAttribute;

// Of attributes with the same id the last one counts, so that they are judged once all are seen.
CGQVMessageInt::Content CGQVMessageInt::read() {
    constexpr uint32_t others = QVATTR_DATA_LIST + 1;  // the place of all ids that mean nothing here
    WireAttribute last[others + 1];
    uint32_t seen = 0;  // a bit for each place
    ByteReader in(packed.data(), packed.size());
    in.take(message_head_size);  // the count of attributes wraps at 256, and the type stands in one of them
    while (in.left() > 0) {
        constexpr size_t integer_size = 9;  // of most attributes: asked for at once, and not part by part
        ByteReader rest = in;
        ByteReader integer(rest.take(integer_size), integer_size);
        uint32_t place = std::min(integer.u32(), others);
        if (integer.u8() == 'i') {
            last[place].type = attr_int;
            last[place].value.lval = integer.u32();
            in = rest;
        } else {
            ByteReader any = in;  // a copy, so that `in` stays in registers
            place = std::min(ByteReader(any).u32(), others);
            if (read_attribute(any, last[place]).format) return Content::Malformed;
            in = any;
        }
        seen |= 1u << place;
    }
    if (in.failed()) return Content::Malformed;

    const auto has = [&](int id) { return seen >> id & 1; };
    const auto number = [&](int id, int absent) {
        return has(id) && last[id].type == attr_int ? static_cast<int>(last[id].value.lval) : absent;
    };
    const auto is_binary = [&](int id) {
        return last[id].type == attr_bstring || last[id].type == attr_binary;
    };
    const auto bytes = [&](int id) { return std::string_view(last[id].value.data, last[id].size); };
    for (const int list : {QVATTR_KEY_LIST, QVATTR_DATA_LIST})
        if (has(list) && !is_binary(list)) return Content::Unusable;
    if (has(QVATTR_KEY_TEXT)) {
        if (last[QVATTR_KEY_TEXT].type != attr_string) return Content::Unusable;
        text_key = bytes(QVATTR_KEY_TEXT);
    }
    type = number(QVATTR_TYPE, -1);
    priority = number(QVATTR_PRIORITY, -1);
    origin = number(QVATTR_ORIGIN, -1);
    key_flags = number(QVATTR_KEY_FLAGS, 0);
    int_key = number(QVATTR_KEY_INT, -1);
    ulong_key = static_cast<uint32_t>(number(QVATTR_KEY_ULONG, -1));
    subscribed_type = number(QVATTR_SUBSCRIBED_TYPE, -1);
    guid.Data1 = static_cast<uint32_t>(number(QVATTR_GUID, 0));
    guid.Data2 = static_cast<uint16_t>(number(QVATTR_GUID + 1, 0));
    guid.Data3 = static_cast<uint16_t>(number(QVATTR_GUID + 2, 0));
    if (has(QVATTR_GUID_END) && is_binary(QVATTR_GUID_END) && last[QVATTR_GUID_END].size == sizeof guid.Data4)
        memcpy(guid.Data4, last[QVATTR_GUID_END].value.data, sizeof guid.Data4);
    if (has(QVATTR_DATA) && is_binary(QVATTR_DATA) &&
        number(QVATTR_DATA_LENGTH, 0) == static_cast<long>(last[QVATTR_DATA].size))
        data = bytes(QVATTR_DATA);
    return Content::Fine;
}
