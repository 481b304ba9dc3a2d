/*
 * Builds attribute messages in a growing buffer and parses received ones in place. A written
 * message starts with a count byte and a four-byte id; each added attribute first secures its
 * room, is then written at `offset` and raises the count. A reader parses in its constructor:
 * unpack() decodes one attribute after another and keep() files it by id. The getters that return
 * a code go through want(), which turns a missing place, id or type into a report and a negative
 * code. Pointers they hand out lead into the received bytes, whereas dup_string() and dup_binary()
 * give heap blocks of their own.
 */
#include "foundation/messages/GCMessage.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "foundation/lists/kvlist_packed.h"
#include "foundation/threads/broken_pipe.h"

using namespace quorvane;

namespace {

// With a closing zero; nothing when the heap refuses.
char* heap_copy(std::string_view bytes) {
    // The extra byte makes room for the zero, so even an empty view gives a block, holding "", and
    // nullptr can only mean that the heap refused.
    char* copy = static_cast<char*>(malloc(bytes.size() + 1));
    if (copy) *std::copy(bytes.begin(), bytes.end(), copy) = '\0';
    return copy;
}

}  // namespace

// `usr_buffer` keeps what the caller passed, also when `buffer` moves to the heap. The two being
// equal therefore means that there is no heap block to free, which the destructor and
// realloc_buffer() rely on. This also holds when malloc fails here: both are nullptr and the
// capacity is 0.
GCRawMessage::GCRawMessage(void* from_caller, size_t capacity)
    : buffer(static_cast<char*>(from_caller)), usr_buffer(buffer), bsize(capacity) {
    if (buffer) return;
    if (!bsize) bsize = 1024;
    buffer = static_cast<char*>(malloc(bsize));
    if (!buffer) bsize = 0;
}

GCRawMessage::~GCRawMessage() {
    if (buffer != usr_buffer) free(buffer);
}

void GCRawMessage::put(int c) {
    buffer[offset++] = static_cast<char>(c);
}
void GCRawMessage::put_int(int i) {
    ByteWriter(buffer + offset, 4).u32(static_cast<uint32_t>(i));
    offset += 4;
}
void GCRawMessage::put(const void* data, int size) {
    const char* bytes = static_cast<const char*>(data);
    std::copy(bytes, bytes + size, buffer + offset);
    offset += static_cast<size_t>(size);
}

int GCRawMessage::check_size(size_t n) {
    // The comparison is strict, so a message that would exactly fill the buffer makes it grow too.
    // With 14 of 16 bytes used, one more byte fits, but two cause a move.
    return offset + n < bsize || realloc_buffer(n);
}

int GCRawMessage::realloc_buffer(size_t n) {
    // Grows by half, and by `n` as well when half is less than that, so at least `n` bytes are
    // gained. From 16 bytes with n = 47 it becomes 16 + 8 + 47 = 71.
    const size_t grown = bsize + bsize / 2 + (bsize / 2 < n ? n : 0);
    const bool callers = buffer == usr_buffer;
    // The caller's memory must not go to realloc, so the first move takes a new block and copies
    // the `offset` bytes written so far. On failure the old buffer and its size stay valid.
    auto* larger = static_cast<char*>(callers ? malloc(grown) : realloc(buffer, grown));
    if (!larger) return 0;
    if (callers) std::copy_n(buffer, offset, larger);
    buffer = larger;
    bsize = grown;
    return 1;
}

GCMessage::GCMessage(unsigned msgId, void* from_caller, size_t capacity)
    : GCRawMessage(from_caller, capacity) {
    // Without room for the head nothing is written and `offset` stays 0, by which add() recognizes
    // a message it must refuse.
    if (bsize < message_head_size && !realloc_buffer(message_head_size)) return;
    put(0);
    put_int(static_cast<int>(msgId));
}

size_t GCMessage::add(const WireAttribute& attribute) {
    const size_t needed = attribute_size(attribute);
    // A negative int length has become a huge size_t by now and is refused here, before anything
    // is written. The room has to be secured before the writer is made, because check_size() may
    // move `buffer`.
    if (!offset || attribute.size > INT_MAX || !check_size(needed)) return 0;
    ByteWriter out(buffer + offset, needed);
    write_attribute(out, attribute);
    // The count byte is the first of the message, raised only after the attribute has been
    // written.
    buffer[0]++;
    return offset += needed;
}

size_t GCMessage::add_int_attrib(gc_id_t id, long value) {
    return add(number_attribute(id, attr_int, static_cast<ulong64_t>(value)));
}
size_t GCMessage::add_string_attrib(gc_id_t id, const char* value) {
    return value ? add(string_attribute(id, value, std::strlen(value))) : 0;
}
size_t GCMessage::add_string_attrib_with_length(gc_id_t id, const char* value, int length) {
    return value ? add(string_attribute(id, value, size_t(length))) : 0;  // below 0 it is far too long
}
size_t GCMessage::add_binary_attrib(gc_id_t id, const void* bytes, int len) {
    // A null pointer is accepted only together with length 0, as an empty binary.
    return bytes || !len ? add(binary_attribute(id, bytes, size_t(len))) : 0;
}

size_t GCMessage::add_kvlist_attrib(gc_id_t id, const TKVList* list) {
    int length = 0;
    char* packed = TKVListPack(list, &length);
    if (!packed) return 0;
    // Up to 65535 bytes a packed list begins with its own length, which a bstring's length field repeats.
    const size_t total = length > 0xFFFF ? add_binary_attrib(id, packed, length)
                                         : add_binary_attrib(id, packed + 2, length - 2);
    free(packed);
    return total;
}

GCIMessage::GCIMessage(const void* from, size_t length, Reports wanted)
    : data(from), size(length), reports(wanted) {
    unpack();
}

void GCIMessage::unpack() {
    const bool counted = size == SIZE_MAX;  // the end is unknown: trust the count
    // Without a known size the reader gets the largest length that neither exceeds PTRDIFF_MAX nor
    // runs past the end of the address space, so that start plus length cannot wrap.
    ByteReader in(data, counted ? std::min<size_t>(PTRDIFF_MAX, ~reinterpret_cast<uintptr_t>(data)) : size);
    int attributes = in.u8();
    msgid = static_cast<int>(in.u32());
    if (in.failed()) error("unpack_message: message cut short\n");
    // With a real size the count byte is not consulted: attributes are read until no bytes are
    // left. Damage ends the parse, and the attributes kept before it remain available.
    while (!in.failed() && (counted ? attributes-- > 0 : in.left() > 0)) {
        WireAttribute attribute;
        if (const AttributeFault fault = read_attribute(in, attribute); fault.format)
            return error(fault.format, fault.value, fault.offset);
        keep(attribute);
    }
}

void GCIMessage::keep(const WireAttribute& from) {
    const gc_id_t id = from.id;
    gc_attr_t attribute{from.type, id, from.size, {}};
    if (from.type == attr_int || from.type == attr_long)
        attribute.value.lval = from.value.lval;
    else
        attribute.value.data = from.value.data;
    // An integer carries no data length, so its value stands there: -5 gives size_t(-5).
    if (from.type == attr_int) attribute.size = static_cast<size_t>(from.value.lval);
    // Steps back over the length field in front of the data, so that a bstring is kept with it.
    // gc_attr_t::bytes() takes the two bytes off again.
    if (from.type == attr_bstring) attribute.size += 2, attribute.value.data -= 2;
    // Ids from 256 on do not fit the table and are appended, also when one repeats; get_attr()
    // searches from the front and so finds the first. Below 256 a repeated id is reported and
    // dropped.
    if (id >= present.size()) {
        if (count < 256)
            list[count++] = attribute;
        else
            error("Can't unpack message, no space\n");
    } else if (!present[id]) {
        present[id] = true;
        cache[id] = attribute;
    } else if (attribute.type == attr_bstring || attribute.type == attr_binary) {
        error("Duplicate attribute\n");
    } else {
        error("Duplicate attribute %d\n", static_cast<int>(id));
    }
}

const gc_attr_t* GCIMessage::get_attr(gc_id_t id) const {
    // `present` has to be asked first, because entries of `cache` that were not filled hold
    // indeterminate values.
    if (id < present.size()) return present[id] ? &cache[id] : nullptr;
    const gc_attr_t* end = list + count;
    const gc_attr_t* found =
        std::find_if(list, end, [id](const gc_attr_t& attribute) { return attribute.id == id; });
    return found != end ? found : nullptr;
}

bool GCIMessage::is_present(gc_id_t id) const {
    return get_attr(id) != nullptr;
}
bool GCIMessage::is_present(gc_id_t id, int type) const {
    const gc_attr_t* found = get_attr(id);
    return found && found->type == type;
}

// Checks the caller's place first, then the id, then the type, and reports only the first thing
// that is wrong: -3, -1 or -2. `found` is set to a usable attribute only when 0 is returned.
int GCIMessage::want(const gc_attr_t*& found, gc_id_t id, const char* member, const char* param,
                     const void* place, int type, int or_type) {
    const int number = static_cast<int>(id);
    if (!place) {
        error("invalid %s param %s, attr_id %d\n", member, param, number);
        return -3;
    }
    found = get_attr(id);
    if (!found) {
        error("attr not found %d\n", number);
        return -1;
    }
    if (type >= 0 && found->type != type && found->type != or_type) {
        error("invalid attr %d type, expected %d, present %d\n", number, type, found->type);
        return -2;
    }
    return 0;
}

int GCIMessage::get_attr_type(gc_id_t id, int* type) {
    const gc_attr_t* found;
    if (int wrong = want(found, id, "get_attr_type", "type", type, -1)) return wrong;
    *type = found->type;
    return 0;
}

int GCIMessage::get_int(gc_id_t id, int* value) {
    long wide;
    // A null `value` is passed on as null, so that the other overload reports it. `wide` is read
    // only after success, as it is not set otherwise.
    const int wrong = get_int(id, value ? &wide : nullptr);
    if (!wrong) *value = static_cast<int>(wide);
    return wrong;
}

int GCIMessage::get_int(gc_id_t id, long* value) {
    const gc_attr_t* found;
    if (int wrong = want(found, id, "get_int", "value", value, attr_int)) return wrong;
    *value = static_cast<long>(found->value.lval);
    return 0;
}

int GCIMessage::get_long(gc_id_t id, ulong64_t* value) {
    const gc_attr_t* found;
    if (int wrong = want(found, id, "get_long", "value", value, attr_long)) return wrong;
    *value = found->value.lval;
    return 0;
}

int GCIMessage::get_bstring(gc_id_t id, const char** place) {
    const gc_attr_t* found;
    if (int wrong = want(found, id, "get_bstring", "data", place, attr_bstring)) return wrong;
    *place = found->value.data;
    // Counts the two bytes of the length field, with which the data begins; get_binary() leaves
    // them out.
    return static_cast<int>(found->size);
}

int GCIMessage::get_binary(gc_id_t id, const char** place) {
    const gc_attr_t* found;
    // Both types are accepted because a binary that is short enough for a two-byte length arrives
    // as a bstring.
    if (int wrong = want(found, id, "get_binary", "data", place, attr_bstring, attr_binary)) return wrong;
    *place = found->bytes().data();
    return static_cast<int>(found->bytes().size());
}

int GCIMessage::get_binary(gc_id_t id, void* dst, size_t dstsize) {
    const char* bytes = nullptr;
    const int length = get_binary(id, dst ? &bytes : nullptr);
    // Longer data is accepted and cut to `dstsize`; shorter or empty data is refused and leaves
    // `dst` untouched. A failure of the inner call has already been reported there, and then this
    // report follows with the negative code as the length; the caller gets -5 in each case.
    if (length <= 0 || static_cast<size_t>(length) < dstsize) {
        error("data attr %d size mismatch, expected %d present %d\n", int(id), int(dstsize), length);
        return -5;
    }
    std::memcpy(dst, bytes, dstsize);
    return 0;
}

int GCIMessage::get_string(gc_id_t id, char* str, int capacity) {
    const gc_attr_t* found;
    // A capacity of 0 or less counts as having no place and gives -3.
    if (int wrong = want(found, id, "get_string", "str or size", capacity > 0 ? str : nullptr, attr_string))
        return wrong;
    const int length = static_cast<int>(found->size);
    // The closing zero needs a byte too: "abc" requires a capacity of 4.
    if (length >= capacity) {
        error("string attr %d too long, expected %d present %d\n", int(id), length, capacity);
        return -4;
    }
    if (length) *std::copy_n(found->value.data, length, str) = '\0';
    return length;
}

char* GCIMessage::dup_string(gc_id_t id, const char* dflt) {
    // An attribute of another type is treated like an absent one and gives the default.
    if (is_present(id, attr_string)) return heap_copy(get_attr(id)->bytes());
    return dflt ? heap_copy(dflt) : nullptr;
}

char* GCIMessage::dup_binary(gc_id_t id) {
    const char* bytes;
    const int length = get_binary(id, &bytes);
    // An empty binary gives nullptr, just like a missing one. The zero behind the copy is not part
    // of the data, whose length the caller does not learn here.
    return length > 0 ? heap_copy({bytes, static_cast<size_t>(length)}) : nullptr;
}

TKVList* GCIMessage::dup_kvlist(gc_id_t id) const {
    const gc_attr_t* found = get_attr(id);
    if (!found || (found->type != attr_bstring && found->type != attr_binary)) return nullptr;
    return TKVListUnpack(found->value.data,
                         static_cast<int>(found->size));  // a bstring's length is the list's own
}

void GCIMessage::error(const char* fmt, ...) {
    // Set before the test for quiet, so that is_error() tells of the damage even when nothing is
    // printed.
    iserror = 1;
    if (reports == quiet) return;
    va_list args;
    va_start(args, fmt);
    error(args, fmt);
    va_end(args);
}

void GCIMessage::error(va_list args, const char* fmt) {
    // Writing to a pipe that nobody reads raises SIGPIPE, which by default ends the process. The
    // guard has to live until vfprintf has returned.
    const BrokenPipeIsAnError whoever_reads_it_may_end;
    std::vfprintf(stderr, fmt, args);
}
