// Making the pairs of extended lists, and reading one.
#include <cstdlib>
#include <limits>

#include "foundation/lists/pairs.h"
#include "foundation/lists/xkvlist_record.h"
#include "foundation/text/text.h"

using namespace quorvane;

namespace {

std::vector<char> binary(const void* data, int length) {
    const char* begin = static_cast<const char*>(data);
    return length > 0 && data ? std::vector<char>(begin, begin + length) : std::vector<char>();
}
std::wstring wide(const wchar_t* from) {
    return from ? wide_units(from) : std::wstring();
}
SubList copy(const XKVList* from) {
    return SubList(XKVListDup(from));
}

XKVPair* make(XKVKey key, XKVValue value, int user_type = 0) {
    return new XKVPair{std::move(key), std::move(value), static_cast<uint8_t>(user_type)};
}

// Nothing for no pair or a value of another type.
template <class Value>
const Value* value_of(const XKVPair* pair) {
    return pair ? std::get_if<Value>(&pair->value) : nullptr;
}

// Toward zero, and the nearest there is for what does not fit.
template <class Integer>
Integer truncated(double value) {
    constexpr auto least = std::numeric_limits<Integer>::min();
    constexpr auto most = std::numeric_limits<Integer>::max();
    if (!(value > static_cast<double>(least))) return value == value ? least : 0;
    return value < static_cast<double>(most) ? static_cast<Integer>(value) : most;
}

}  // namespace

XKVPair* XKVPairString(const char* key, const char* value) {
    return make(text(key), text(value));
}
XKVPair* XKVPairInt(const char* key, int value) {
    return make(text(key), value);
}
XKVPair* XKVPairBinary(const char* key, const void* data, int length) {
    return make(text(key), binary(data, length));
}
XKVPair* XKVPairList(const char* key, const XKVList* value) {
    return make(text(key), copy(value));
}
XKVPair* XKVPairListPtr(const char* key, XKVList* value) {
    return make(text(key), SubList(value));
}
XKVPair* XKVPairEmpty(const char* key) {
    return make(text(key), std::monostate());
}
XKVPair* XKVPairUnicode(const char* key, const wchar_t* value) {
    return make(text(key), wide(value));
}
XKVPair* XKVPairLong(const char* key, ulong64_t value) {
    return make(text(key), value);
}
XKVPair* XKVPairFloat(const char* key, double value) {
    return make(text(key), value);
}

XKVPair* XKVuPairString(const char* key, int utype, const char* value) {
    return make(text(key), text(value), utype);
}
XKVPair* XKVuPairInt(const char* key, int utype, int value) {
    return make(text(key), value, utype);
}
XKVPair* XKVuPairBinary(const char* key, int utype, const void* data, int length) {
    return make(text(key), binary(data, length), utype);
}
XKVPair* XKVuPairList(const char* key, int utype, const XKVList* value) {
    return make(text(key), copy(value), utype);
}
XKVPair* XKVuPairEmpty(const char* key, int utype) {
    return make(text(key), std::monostate(), utype);
}
XKVPair* XKVuPairUnicode(const char* key, int utype, const wchar_t* value) {
    return make(text(key), wide(value), utype);
}
XKVPair* XKVuPairLong(const char* key, int utype, ulong64_t value) {
    return make(text(key), value, utype);
}
XKVPair* XKVuPairFloat(const char* key, int utype, double value) {
    return make(text(key), value, utype);
}

XKVPair* XKiVPairString(int id, const char* value) {
    return make(id, text(value));
}
XKVPair* XKiVPairInt(int id, int value) {
    return make(id, value);
}
XKVPair* XKiVPairBinary(int id, const void* data, int length) {
    return make(id, binary(data, length));
}
XKVPair* XKiVPairList(int id, const XKVList* value) {
    return make(id, copy(value));
}
XKVPair* XKiVPairListPtr(int id, XKVList* value) {
    return make(id, SubList(value));
}
XKVPair* XKiVPairEmpty(int id) {
    return make(id, std::monostate());
}
XKVPair* XKiVPairUnicode(int id, const wchar_t* value) {
    return make(id, wide(value));
}
XKVPair* XKiVPairLong(int id, ulong64_t value) {
    return make(id, value);
}
XKVPair* XKiVPairFloat(int id, double value) {
    return make(id, value);
}

int XKVPairFree(XKVPair* pair) {
    if (!pair || pair->list) return 0;
    delete pair;
    return 1;
}

XKVPair* XKVPairDup(const XKVPair* pair) {
    return pair ? make(pair->key, pair->value, pair->user_type) : nullptr;
}

int XKVListType(const XKVPair* pair) {
    return pair ? static_cast<int>(pair->value.index()) : XKVTypeIncorrect;
}
int XKVListKType(const XKVPair* pair) {
    return pair ? static_cast<int>(pair->key.index()) : -1;
}
int XKVListUType(const XKVPair* pair) {
    return pair ? pair->user_type : 0;
}

const char* XKVListKey(const XKVPair* pair) {
    const auto* key = pair ? std::get_if<std::string>(&pair->key) : nullptr;
    return key ? key->c_str() : nullptr;
}
int XKiVListKey(const XKVPair* pair) {
    const int* key = pair ? std::get_if<int>(&pair->key) : nullptr;
    return key ? *key : -1;
}

const char* XKVListStringValue(const XKVPair* pair) {
    if (const auto* text = value_of<std::string>(pair)) return text->c_str();
    return value_of<std::monostate>(pair) ? "" : nullptr;
}
const wchar_t* XKVListUnicodeValue(const XKVPair* pair) {
    if (const auto* text = value_of<std::wstring>(pair)) return text->c_str();
    return value_of<std::monostate>(pair) ? L"" : nullptr;
}
XKVList* XKVListListValue(const XKVPair* pair) {
    const auto* list = value_of<SubList>(pair);
    return list ? list->list.get() : nullptr;
}

const void* XKVListBinaryValue(const XKVPair* pair) {
    if (const auto* bytes = value_of<std::vector<char>>(pair)) return bytes->data();
    if (const auto* number = value_of<int>(pair)) return number;
    if (const auto* number = value_of<ulong64_t>(pair)) return number;
    if (const auto* number = value_of<double>(pair)) return number;
    return XKVListStringValue(pair);
}
int XKVListBinaryLength(const XKVPair* pair) {
    switch (XKVListType(pair)) {
        case XKVTypeString:
            return static_cast<int>(std::get<std::string>(pair->value).size());
        case XKVTypeInt:
            return sizeof(int);
        case XKVTypeBinary:
            return static_cast<int>(std::get<std::vector<char>>(pair->value).size());
        case XKVTypeEmpty:
            return 0;
        case XKVTypeLong:
        case XKVTypeFloat:
            return 8;
        default:
            return -1;
    }
}

int XKVListIntValue(const XKVPair* pair) {
    if (const auto* text = value_of<std::string>(pair)) return std::atoi(text->c_str());
    if (const auto* number = value_of<int>(pair)) return *number;
    if (const auto* number = value_of<ulong64_t>(pair)) return static_cast<int>(*number);
    if (const auto* number = value_of<double>(pair)) return truncated<int>(*number);
    return 0;
}
ulong64_t XKVListLongValue(const XKVPair* pair) {
    if (const auto* number = value_of<int>(pair)) return static_cast<ulong64_t>(*number);
    if (const auto* number = value_of<ulong64_t>(pair)) return *number;
    if (const auto* number = value_of<double>(pair))
        return *number < 0 ? static_cast<ulong64_t>(truncated<long long>(*number))
                           : truncated<ulong64_t>(*number);
    return 0;
}
double XKVListFloatValue(const XKVPair* pair) {
    if (const auto* number = value_of<int>(pair)) return *number;
    if (const auto* number = value_of<ulong64_t>(pair)) return static_cast<double>(*number);
    if (const auto* number = value_of<double>(pair)) return *number;
    return 0;
}
