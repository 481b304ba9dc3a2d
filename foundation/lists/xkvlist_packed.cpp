// The two packed layouts of extended lists: their own and that of TKVList.
//
// The own one: C5 60, the pairs, ED. A pair: type and key kind in one byte, the user type if there is one,
// key, value. Its numbers take 7 bits a byte, the highest first; bit 7 marks the last byte, and FF in front a
// negative one.
#include <algorithm>
#include <charconv>
#include <climits>
#include <clocale>
#include <cstdlib>
#include <utility>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/lists/pairs.h"
#include "foundation/lists/xkvlist_record.h"

using namespace quorvane;

namespace {

// Sizes, writes and reads extended lists in two binary layouts and converts lists between forms. A
// Layout table supplies the functions for one layout; the shared packed_size, write and read call
// through it, for nested lists too. Packing takes two passes: sizing, which also finds out whether
// the layout can carry the list, then writing. Reading handles one level and leaves nested lists
// packed until they are needed. A list's form tells whether its pairs or its packed bytes count,
// and even sizing may unpack it.
constexpr long long cannot = -1;  // the size of what a layout does not carry

struct Layout {
    int form;
    std::string_view empty;  // the empty list, and what every other one has around its pairs
    size_t most_pairs;
    long long (*pair_size)(const XKVPair&);
    void (*write)(ByteWriter&, const XKVList&);
    bool (*read)(ByteReader&, XKVList&);
};
extern const Layout own_layout, kvlist_layout;

// Null for an unknown format and for the unpacked one. Aliases are resolved first, so
// XKVFormatPacked finds the own layout.
const Layout* layout_of(int fmt) {
    fmt = xkvl_verify_fmt(fmt);
    return fmt == own_layout.form ? &own_layout : fmt == kvlist_layout.form ? &kvlist_layout : nullptr;
}

// The most that packing takes.
long long packed_size(XKVList* list, const Layout& layout) {
    if (!list) return static_cast<long long>(layout.empty.size());
    // Bytes already in this layout are counted as they stand; that they can be read is not
    // established here.
    if (list->form == layout.form) return static_cast<long long>(list->packed.size());
    if (!xkvl_unpack(list)) return cannot;
    long long size = static_cast<long long>(layout.empty.size());
    size_t pairs = 0;
    for (const XKVPair& pair : *list) {
        const long long more = ++pairs > layout.most_pairs ? cannot : layout.pair_size(pair);
        if (more == cannot || (size += more) > INT_MAX) return cannot;
    }
    return size;
}

void write(ByteWriter& out, XKVList* list, const Layout& layout) {
    if (!list)
        out.bytes(layout.empty.data(), layout.empty.size());
    else if (list->form == layout.form)
        out.bytes(list->packed.data(), list->packed.size());
    else if (xkvl_unpack(list))
        layout.write(out, *list);
    else
        out.fail();
}

bool read(std::string_view packed, const Layout& layout, XKVList& list) {
    if (packed.empty()) return true;
    ByteReader in(packed.data(), packed.size());
    // A nested list is one level deeper than its parent, so the limit bounds the recursion. A
    // failed read can leave pairs behind, which the caller has to drop.
    return list.depth <= max_list_depth && layout.read(in, list) && !in.failed();
}

XKVList* new_packed(std::string_view packed, const Layout& layout, int depth) {
    XKVList* list = XKVListCreate();
    list->form = layout.form;
    list->depth = depth;
    list->packed = packed;
    return list;
}

// Texts end at their first zero, as they do for whoever asks for them.
std::string up_to_zero(std::string_view text) {
    return std::string(text.substr(0, text.find('\0')));
}

// The numbers of the own layout.

int number_size(int number) {
    // Negating INT_MIN would overflow. Its magnitude, 0x80000000, needs five groups of seven bits,
    // and the mark makes six.
    if (number == INT_MIN) return 6;
    if (number < 0) return 1 + number_size(-number);
    // 127 is not among those of one byte: it would be the mark of a negative number.
    return number <= 126 ? 1 : number <= 0x3FFF ? 2 : number <= 0x1FFFFF ? 3 : number <= 0xFFFFFFF ? 4 : 5;
}
int number_size(size_t number) {
    return number_size(static_cast<int>(std::min<size_t>(number, INT_MAX)));
}

// Pads with zero groups in front when given more bytes than needed: 3 in two bytes is 00 83, which
// still reads as 3.
void write_magnitude(ByteWriter& out, uint32_t number, int bytes) {
    while (bytes-- > 0) out.u8(static_cast<uint8_t>((number >> 7 * bytes & 0x7F) | (bytes ? 0 : 0x80)));
}

// 300 is 2 * 128 + 44 and becomes 02 AC; -1 becomes FF 81. 127 becomes 00 FF, since FF alone would
// read as the mark.
void write_number(ByteWriter& out, int number) {
    const bool negative = number < 0;
    if (negative) out.u8(0xFF);
    write_magnitude(out, negative ? 0u - static_cast<uint32_t>(number) : static_cast<uint32_t>(number),
                    number_size(number) - negative);
}

int read_number(ByteReader& in) {
    bool negative = false;
    uint8_t byte = in.u8();
    // FF is a mark only in front; further on it is a last byte with all seven bits set. A second
    // mark cancels the first.
    for (; byte == 0xFF; byte = in.u8()) negative = !negative;
    uint32_t number = byte & 0x7F;
    while (!(byte & 0x80) && !in.failed()) {
        byte = in.u8();
        number = number << 7 | (byte & 0x7F);
    }
    return static_cast<int>(negative ? 0 - number : number);
}

// A length and as many bytes; texts have a zero behind them.

template <class Bytes>
long long counted_size(const Bytes& bytes) {
    return number_size(bytes.size()) + static_cast<long long>(bytes.size());
}

template <class Bytes>
void write_counted(ByteWriter& out, const Bytes& bytes) {
    write_number(out, static_cast<int>(bytes.size()));
    out.bytes(bytes.data(), bytes.size());
}
void write_text(ByteWriter& out, const std::string& text) {
    write_counted(out, text);
    out.u8(0);
}

std::string_view read_counted(ByteReader& in) {
    const int length = read_number(in);
    if (length < 0) in.fail();
    return in.text(static_cast<size_t>(length));
}
std::string read_text(ByteReader& in) {
    const std::string_view text = read_counted(in);
    // The zero is not counted in the length, so it must be consumed here or the next field would
    // start a byte early.
    if (in.u8() != 0) in.fail();
    return up_to_zero(text);
}

// The own layout.

long long own_pair_size(const XKVPair& pair) {
    // An int of 300 under the integer key 5 takes 1 byte for the head, 1 for the key and 2 for the
    // value. With the 3 bytes of the empty list that makes 7: C5 60 11 85 02 AC ED.
    const long long key = std::visit(ByType{[](const std::string& text) { return counted_size(text) + 1; },
                                            [](int id) -> long long { return number_size(id); }},
                                     pair.key);
    const long long value = std::visit(
        ByType{[](const std::string& text) { return counted_size(text) + 1; },
               [](int number) -> long long { return number_size(number); },
               [](const std::vector<char>& bytes) { return counted_size(bytes); },
               [](const SubList& sub) {
                   const long long size = packed_size(sub.list.get(), own_layout);
                   return size == cannot ? cannot : size + 5;  // the widest length
               },
               [](std::monostate) -> long long { return 0; },
               [](const std::wstring& wide) -> long long {
                   return number_size(2 * wide.size()) + 2 * wide.size() + 1;
               },
               [](ulong64_t) -> long long { return 8; },
               [](double) -> long long { return 25; }},  // the longest text, its length and its zero
        pair.value);
    return value == cannot ? cannot : 1 + (pair.user_type != 0) + key + value;
}

// The list is written before its length is known, so the length gets as many bytes as it could need.
void write_sub_list(ByteWriter& out, XKVList* list) {
    // With 1000 bytes left the field is two bytes wide, and an empty list's length of 3 goes in as
    // 00 83. A one-byte field means at most 126 bytes left, so the length can't come out as FF,
    // the negative mark. The same list may take more bytes in a larger buffer.
    const int width = number_size(out.left());
    uint8_t* length = out.skip(static_cast<size_t>(width));
    const size_t start = out.size();
    write(out, list, own_layout);
    if (out.failed()) return;
    ByteWriter field(length, static_cast<size_t>(width));
    write_magnitude(field, static_cast<uint32_t>(out.size() - start), width);
}

void write_own(ByteWriter& out, const XKVList& list) {
    out.u16(0xC560);
    for (const XKVPair& pair : list) {
        // The low four bits hold the type, bit 4 the key kind, and bit 7 announces a user type: an
        // int under an integer key with a user type gives 91. The variant indexes are written as
        // they are, so reordering the alternatives would change the format.
        out.u8(
            static_cast<uint8_t>(pair.value.index() | pair.key.index() << 4 | (pair.user_type ? 0x80 : 0)));
        if (pair.user_type) out.u8(pair.user_type);
        std::visit(ByType{[&](const std::string& text) { write_text(out, text); },
                          [&](int id) { write_number(out, id); }},
                   pair.key);
        std::visit(
            ByType{[&](const std::string& text) { write_text(out, text); },
                   [&](int number) { write_number(out, number); },
                   [&](const std::vector<char>& bytes) { write_counted(out, bytes); },
                   [&](const SubList& sub) { write_sub_list(out, sub.list.get()); }, [](std::monostate) {},
                   [&](const std::wstring& wide) {
                       write_number(out, static_cast<int>(2 * wide.size()));
                       write_wide(out, wide);
                   },
                   [&](ulong64_t number) { out.u64(number); },
                   [&](double number) { write_text(out, write_float(number)); }},
            pair.value);
    }
    out.u8(0xED);
}

XKVKey read_own_key(ByteReader& in, int kind) {
    if (kind == XKVKeyString) return read_text(in);
    if (kind != XKVKeyInt) in.fail();
    return read_number(in);
}

XKVValue read_own_value(ByteReader& in, int type, int depth) {
    switch (type) {
        case XKVTypeString:
            return read_text(in);
        case XKVTypeInt:
            return read_number(in);
        case XKVTypeBinary: {
            const std::string_view bytes = read_counted(in);
            return std::vector<char>(bytes.begin(), bytes.end());
        }
        case XKVTypeList:
            // The nested bytes are not looked into, so an unreadable sub-list leaves its parent
            // readable and shows only when it is unpacked itself.
            return SubList(new_packed(read_counted(in), own_layout, depth + 1));
        case XKVTypeUnicode:
            return read_wide(read_counted(in));
        case XKVTypeLong:
            return ulong64_t(in.u64());
        case XKVTypeFloat:
            return read_float(read_text(in).c_str());
        default:
            if (type != XKVTypeEmpty) in.fail();
            return std::monostate();
    }
}

bool read_own(ByteReader& in, XKVList& list) {
    if (in.u16() != 0xC560) return false;
    while (in.left() && !in.failed()) {
        const uint8_t head = in.u8();
        // No pair starts with ED, which would mean type 13 and key kind 6. The end of the bytes
        // ends the list, too, and what follows ED is ignored.
        if (head == 0xED) break;
        const uint8_t user_type = head & 0x80 ? in.u8() : 0;
        XKVKey key = read_own_key(in, head >> 4 & 7);
        XKVValue value = read_own_value(in, head & 15, list.depth);
        if (!in.failed()) XKVListAddPair(&list, new XKVPair{std::move(key), std::move(value), user_type});
    }
    return true;
}

// The layout of TKVList.

struct KVForm {
    int type;          // KVTypeIncorrect: it has no place there
    long long length;  // of the value
};

KVForm kv_form(const XKVValue& value) {
    return std::visit(ByType{[](const std::string& text) {
                                 return KVForm{KVTypeString, (long long)text.size()};
                             },
                             [](int) {
                                 return KVForm{KVTypeInt, 4};
                             },
                             [](const std::vector<char>& bytes) {
                                 return KVForm{KVTypeBinary, (long long)bytes.size()};
                             },
                             [](const SubList& sub) {
                                 return KVForm{KVTypeList, packed_size(sub.list.get(), kvlist_layout)};
                             },
                             [](const std::wstring& wide) {
                                 return KVForm{KVTypeUnicode, 2 * (long long)wide.size()};
                             },
                             [](auto) {
                                 // Empty, long and float values end up here, as this layout has no
                                 // type for them.
                                 return KVForm{KVTypeIncorrect, cannot};
                             }},
                      value);
}

// The length of a sub-list must be exact here, not just large enough as in the own layout:
// write_kv puts it into the pair's head before the list itself is written.
long long kv_pair_size(const XKVPair& pair) {
    const auto* key = std::get_if<std::string>(&pair.key);
    const long long length = kv_form(pair.value).length;
    if (!key || key->size() > 0xFFFF || pair.user_type || length == cannot) return cannot;
    return static_cast<long long>(packed_pair_size(key->size(), static_cast<size_t>(length)));
}

// Expects that the size was found, so that every pair has its place.
void write_kv(ByteWriter& out, const XKVList& list) {
    const size_t start = out.size();
    // The total and the number of pairs are known only at the end, so the head's four bytes are
    // left free and filled in last.
    uint8_t* head = out.skip(4);
    size_t pairs = 0;
    for (const XKVPair& pair : list) {
        pairs++;
        const KVForm form = kv_form(pair.value);
        write_pair_head(out, form.type, std::get<std::string>(pair.key), static_cast<size_t>(form.length));
        std::visit(ByType{[&](const std::string& text) { out.bytes(text.data(), text.size()); },
                          [&](int number) { out.u32(static_cast<uint32_t>(number)); },
                          [&](const std::vector<char>& bytes) { out.bytes(bytes.data(), bytes.size()); },
                          [&](const SubList& sub) { write(out, sub.list.get(), kvlist_layout); },
                          [&](const std::wstring& wide) { write_wide(out, wide); }, [](auto) {}},
                   pair.value);
    }
    write_list_head(out, head, out.size() - start, pairs);
}

XKVValue read_kv_value(ByteReader& in, const PackedPair& pair, int depth) {
    switch (pair.type) {
        case KVTypeString:
            return up_to_zero(pair.value);
        case KVTypeBinary:
            return std::vector<char>(pair.value.begin(), pair.value.end());
        case KVTypeList:
            return SubList(new_packed(pair.value, kvlist_layout, depth + 1));
        case KVTypeUnicode:
            return read_wide(pair.value);
        default:
            if (pair.type != KVTypeInt || pair.value.size() != 4) in.fail();
            return static_cast<int>(ByteReader(pair.value.data(), pair.value.size()).u32());
    }
}

bool read_kv(ByteReader& in, XKVList& list) {
    const size_t size = in.left();
    const size_t total = in.u16();
    // The total includes the head, so an empty list says 4. Two bytes can't hold a size above
    // 65535, and such a list must say 0.
    if (total != (size > 0xFFFF ? 0 : size)) return false;
    for (int pairs = in.u16(); pairs > 0 && !in.failed(); pairs--) {
        const PackedPair pair = read_pair(in);
        XKVValue value = read_kv_value(in, pair, list.depth);
        if (!in.failed()) XKVListAddPair(&list, new XKVPair{up_to_zero(pair.key), std::move(value)});
    }
    return in.left() == 0;
}

using namespace std::string_view_literals;
const Layout own_layout = {XKVFormatXKVList, "\xC5\x60\xED"sv, SIZE_MAX, own_pair_size, write_own, read_own};
// The sv suffix keeps the zeros; converted from a plain literal, the view would end at the first
// one and be empty.
const Layout kvlist_layout = {XKVFormatKVList, "\0\x04\0\0"sv, 0xFFFF, kv_pair_size, write_kv, read_kv};

}  // namespace

// Gives each layout one number, so that forms can be compared directly: 0x200000 and 0x220000 both
// become 0x240000. Flags are not stripped; with XKVFormatUnpackNow set the answer is -1.
int xkvl_verify_fmt(int fmt) {
    switch (fmt) {
        case XKVFormatDefault:
            return XKVFormatUnpacked;
        case XKVFormatPacked:
        case XKVFormatPackedAlt:
            return XKVFormatXKVList;
        case XKVFormatUnpacked:
        case XKVFormatKVList:
        case XKVFormatXKVList:
            return fmt;
        default:
            return -1;
    }
}

bool xkvl_unpack(XKVList* list) {
    if (!list || list->form == XKVFormatUnpacked) return list;
    // The list has to count as unpacked before the reader adds pairs to it, or adding would call
    // for unpacking again. The bytes move to a local string because the reader's views point into
    // them while the list changes.
    const int form = std::exchange(list->form, XKVFormatUnpacked);
    std::string packed = std::exchange(list->packed, {});
    if (read(packed, *layout_of(form), *list)) return true;
    // All or nothing: pairs read before the failure go, and the list gets its old form and bytes
    // back.
    XKVListDeleteAll(list);
    list->form = form;
    list->packed = std::move(packed);
    return false;
}

const void* XKVListGetPacked(XKVList* list, int fmt, int* length) {
    const Layout* layout = list ? layout_of(fmt) : nullptr;
    if (!layout) return nullptr;
    if (list->form != layout->form) {
        const long long size = packed_size(list, *layout);
        if (size == cannot) return nullptr;
        // Packing into a separate string keeps the pairs if writing fails. The size is an upper
        // bound, hence the resize afterwards.
        std::string packed(static_cast<size_t>(size), '\0');
        ByteWriter out(packed.data(), packed.size());
        write(out, list, *layout);
        if (out.failed()) return nullptr;
        packed.resize(out.size());
        // This frees the pairs, so pointers to them end here. The returned bytes in turn last only
        // until the list is unpacked, which a mere lookup can do.
        XKVListDeleteAll(list);
        list->form = layout->form;
        list->packed = std::move(packed);
    }
    if (length) *length = static_cast<int>(list->packed.size());
    return list->packed.data();
}

int XKVListPackToBuffer(XKVList* list, int fmt, void* buffer, int buffer_length) {
    // A size proves that the format has a layout and that the pairs fit it, on which write_kv and
    // the dereference below rely. It is not compared with the buffer, since the list may need
    // less; the writer fails if room runs out.
    if (XKVListPackedSize(list, fmt) < 0 || buffer_length < 0) return -1;
    ByteWriter out(buffer, static_cast<size_t>(buffer_length));
    write(out, list, *layout_of(fmt));
    return out.failed() ? -1 : static_cast<int>(out.size());
}

int XKVListPackedSize(XKVList* list, int fmt) {
    const Layout* layout = list ? layout_of(fmt) : nullptr;
    return static_cast<int>(layout ? packed_size(list, *layout) : cannot);
}

XKVList* XKVListFromBuffer(const void* buffer, int length, int fmt) {
    const Layout* layout = fmt & XKVFormatPacked ? layout_of(fmt & ~XKVFormatUnpackNow) : nullptr;
    if (!layout || (!buffer && length > 0)) return nullptr;
    const std::string_view packed =
        length > 0 ? std::string_view(static_cast<const char*>(buffer), size_t(length)) : layout->empty;
    // Without XKVFormatUnpackNow nothing is checked: unreadable bytes still give a list, and the
    // failure comes at the first unpacking.
    if (!(fmt & XKVFormatUnpackNow)) return new_packed(packed, *layout, 1);
    XKVListOwner list(XKVListCreate());
    return read(packed, *layout, *list) ? list.release() : nullptr;
}

XKVList* XKVListDupEx(const XKVList* list, int fmt) {
    fmt = xkvl_verify_fmt(fmt);
    // Converting changes a list, so it is done on the copy, which its owner frees on failure.
    XKVListOwner copy(fmt < 0 ? nullptr : XKVListDup(list));
    const bool done =
        copy && (fmt == XKVFormatUnpacked ? xkvl_unpack(copy.get())
                                          : XKVListGetPacked(copy.get(), fmt, nullptr) != nullptr);
    return done ? copy.release() : nullptr;
}

double quorvane::read_float(const char* text, const char** end) {
    // Under the program's own locale the decimal sign could be a comma, and "0.5" would read as 0.
    // The locale is made once and kept.
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    char* stop;
    const double value = strtod_l(text, &stop, plain);
    if (end) *end = stop;
    return value;
}

std::string quorvane::write_float(double value) {
    char text[32];
    // to_chars writes no closing zero, so its end pointer bounds the string. Sixteen digits give
    // at most 23 characters, as in -1.234567890123456e-308; more digits would also need a larger
    // size than the 25 in own_pair_size.
    return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::general, 16).ptr};
}
