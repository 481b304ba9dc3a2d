/*
 * Carries records between the struct and the message that travels, and reads and builds blocks of
 * attributes. each_field is the one list of fields for both ways, visited by Packer and Unpacker.
 * Packing leaves out most empty fields, and unpacking begins with a zeroed record, so they come
 * back as zero. Data and attributes that are read lie on the heap until logNetFreeMessageData and
 * logDeleteAttributes2 free them. The rest cuts and blanks texts for the log and describes its
 * servers.
 */
#include "logging/log_record.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <iterator>
#include <string>

#include "foundation/bytes.h"
#include "foundation/lists/print_filter.h"
#include "foundation/text/safe.h"
#include "foundation/text/transcoder.h"

using namespace quorvane;

namespace {

// The fields that travel, by their attribute ids. What `visit` does with one depends on its type.
template <class Record, class Visit>
void each_field(Record& record, Visit visit) {
    // Both sides must agree on these numbers, so a field keeps its own. The length of the data
    // isn't visited: it travels as the length of attribute 18.
    visit(1, record.timeGenerated);
    visit(2, record.timeWritten);
    visit(3, record.priority);
    visit(5, record.ID);
    visit(6, record.category);
    visit(7, record.origin);
    visit(8, record.appType);
    visit(9, record.appDBID);
    visit(11, record.appname);
    visit(12, record.hostname);
    visit(15, record.text);
    visit(18, record.data);
    visit(19, record.dataFmt);
    visit(20, record.usec);
}
constexpr gc_id_t priority_id = 3, event_id = 5;

// One attribute that can't be added makes `complete` false for good; the others are still tried.
struct Packer {
    const TLogMessage& record;
    GCMessage& out;
    bool& complete;

    void operator()(gc_id_t id, long seconds) {
        // A record without a time gets the present one; left out, it would arrive as 1970.
        number(id, id == 1 && !seconds ? std::time(nullptr) : seconds);
    }
    void operator()(gc_id_t id, int value) { number(id, value); }
    template <size_t size>
    void operator()(gc_id_t id, const char (&text)[size]) {
        // A text that fills its array without a zero is cut by one character, as the reader needs
        // room for the zero.
        const size_t length = strnlen(text, size - 1);
        if (length) complete &= out.add_string_attrib_with_length(id, text, static_cast<int>(length)) > 0;
    }
    void operator()(gc_id_t id, char* const& data) {
        if (data && record.datalen > 0) complete &= out.add_binary_attrib(id, data, record.datalen) > 0;
    }
    void number(gc_id_t id, long value) {
        // Zero is what the reader assumes for an absent number. The event id is sent even as 0,
        // because logUnPackLogMessage takes no record without it.
        if (value || id == priority_id || id == event_id) complete &= out.add_int_attrib(id, value) > 0;
    }
};

struct Unpacker {
    GCIMessage& in;
    TLogMessage& record;
    bool& valid;

    // Nothing when it is absent. One of another type makes the record none.
    template <class... Types>
    const gc_attr_t* find(gc_id_t id, Types... types) {
        // `valid` is the caller's variable. The visit goes on after a wrong type, and the caller
        // drops the record at its end.
        const gc_attr_t* found = in.get_attr(id);
        if (!found || ((found->type == types) || ...)) return found;
        valid = false;
        return nullptr;
    }
    void operator()(gc_id_t id, long& seconds) {
        // Taken as 32 bits without a sign: -1 becomes 4294967295, and times after January 2038
        // don't turn negative.
        if (auto* found = find(id, attr_int)) seconds = static_cast<uint32_t>(found->value.lval);
    }
    void operator()(gc_id_t id, int& value) {
        if (auto* found = find(id, attr_int)) value = static_cast<int>(found->value.lval);
    }
    template <size_t size>
    void operator()(gc_id_t id, char (&text)[size]) {
        if (auto* found = find(id, attr_string)) log_copy_text(text, found->bytes());
    }
    void operator()(gc_id_t id, char*& data) {
        const gc_attr_t* found = find(id, attr_bstring, attr_binary);
        // The record was zeroed, so data stays null and its length 0.
        if (!found || found->bytes().empty()) return;
        const std::string_view bytes = found->bytes();
        data = static_cast<char*>(malloc(bytes.size()));
        if (!data) {
            valid = false;
            return;
        }
        memcpy(data, bytes.data(), bytes.size());
        // Set only after the copy, so that length and data agree when memory runs out.
        record.datalen = static_cast<int>(bytes.size());
    }
};

// Each has several names.
bool is_shift_jis_or_gbk(const std::string& code_page) {
    // Parts of names are enough: "jis" is found in ja_JP.SJIS.
    constexpr const char* names[] = {"jis", "932", "31j", "gb", "936"};
    return std::any_of(std::begin(names), std::end(names),
                       [&](const char* name) { return safe_stristr(code_page.c_str(), name); });
}

}  // namespace

// Cuts to size - 1 bytes and adds a zero, so size must be at least 1. The cut goes back while the
// first byte left out is inside a character: with size 4, "ab" and the two bytes C3 A4 become
// "ab", not "ab" and half a letter.
void log_copy_text(char* to, size_t size, std::string_view text) {
    size_t length = text.size();
    if (length >= size) {
        length = size - 1;
        while (length > 0 && (text[length] & 0xC0) == 0x80) length--;  // the middle of a UTF-8 character
    }
    *std::copy_n(text.data(), length, to) = '\0';
}

// Each byte is replaced by one space, so the length stays and callers can blank a part of a string
// in place.
void log_blank_controls(char* text, size_t length) {
    std::replace_if(
        text, text + length, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    // In UTF-8, U+0084 to U+009F: terminals take U+009B for ESC [, too. Letters of Shift-JIS
    // and GBK have such bytes.
    static const bool are_letters = is_shift_jis_or_gbk(GStringTranscoder::DetermineLocalCodePage());
    // The bytes 82 C2 8E 9A are two letters in Shift-JIS, and the search below would blank the
    // middle of them.
    if (are_letters) return;
    // A C2 as the last byte has no partner and is left alone. Both bytes of a pair are blanked, as
    // half of one would be no valid UTF-8.
    for (char* end = text + length; (text = std::find(text, end, '\xC2')) != end; text++)
        if (end - text > 1 && text[1] >= '\x84' && text[1] <= '\x9F') text[0] = text[1] = ' ';
}

// Gives the size of the message, or -1 when an attribute could not be added; the writer then
// doesn't hold the whole record.
int logPackLogMessage2(const TLogMessage* record, GCMessage* writer) {
    if (!record || !writer) return -1;
    bool complete = true;
    each_field(*record, Packer{*record, *writer, complete});
    return complete ? static_cast<int>(writer->get_size()) : -1;
}

// An empty string means that the record could not be packed.
std::string log_pack(const TLogMessage& record) {
    char buffer[2048];
    GCMessage packed(log_record_message, buffer, sizeof buffer);
    const int size = logPackLogMessage2(&record, &packed);
    return size > 0 ? std::string(packed.get_buffer(), static_cast<size_t>(size)) : std::string();
}

// The caller frees the copy with free(). On failure the length isn't set.
unsigned char* log_pack_on_heap(const TLogMessage& record, long* length) {
    const std::string packed = log_pack(record);
    auto* copy = packed.empty() ? nullptr : static_cast<unsigned char*>(malloc(packed.size()));
    if (!copy) return nullptr;
    memcpy(copy, packed.data(), packed.size());
    *length = static_cast<long>(packed.size());
    return copy;
}

int logUnPackLogMessage(TLogMessage* record, const void* buffer, size_t size) {
    if (!record) return log_bad_argument;
    // Must come before all returns that follow: they free record->data, which has to be null or
    // from here. Data that the record held before is not freed, so the caller does that first.
    memset(record, 0, sizeof *record);
    GCIMessage in(buffer, size, GCIMessage::quiet);
    bool valid = !in.is_error() && in.get_id() == log_record_message && in.is_present(event_id);
    // The visitor holds `valid` by reference and may clear it, hence the second look at it.
    if (valid) each_field(*record, Unpacker{in, *record, valid});
    if (!valid) {
        // The data may have been copied before or after a field of a wrong type was met.
        logNetFreeMessageData(record);
        return log_bad_argument;
    }
    // One bit for each level: priority 3 gives 4. Other priorities keep the mask 0, and a shift by
    // a negative number is avoided.
    if (record->priority >= LOG_MSG_DEBUG && record->priority <= LOG_MSG_ALARM)
        record->priorityMask = 1 << (record->priority - 1);
    record->is_external = 1;
    return 0;
}

// May be called twice: after the first call the pointer is null, which free() ignores.
int logNetFreeMessageData(TLogMessage* record) {
    if (!record) return log_bad_argument;
    free(record->data);
    record->data = nullptr;
    record->datalen = 0;
    return 0;
}

// A block is its own size, the number of attributes, and for each a byte 0, a name and a value.
int logParseAttributes(const void* data, int size, TLogAttributes** attributes) {
    if (!data || size < 0 || !attributes) return log_bad_argument;
    // The zero byte and two lengths of 2 bytes, with both texts empty.
    constexpr size_t smallest_attribute = 5;
    ByteReader in(data, static_cast<size_t>(size));
    const bool whole = in.u16() == size;
    const size_t count = in.u16();
    // Checked before memory is taken, so a false count can't ask for a table larger than the block
    // could fill.
    if (!whole || in.failed() || count * smallest_attribute > in.left()) return log_bad_argument;

    // The texts stand behind the table. With a zero each they are shorter than in the block.
    const size_t table_size = sizeof(TLogAttributes) + count * sizeof(TLogAttributes::attributes[0]);
    // Table and texts share one allocation, so a single free() ends both. The texts fit: each
    // gives up 2 bytes of length and needs 1 for its zero.
    auto* parsed = static_cast<TLogAttributes*>(malloc(table_size + static_cast<size_t>(size)));
    if (!parsed) return log_bad_argument;
    parsed->count = static_cast<int>(count);
    char* end = reinterpret_cast<char*>(parsed) + table_size;
    const auto next_text = [&] {
        const std::string_view text = in.text(in.u16());
        const char* start = end;
        end = std::copy(text.begin(), text.end(), end);
        *end++ = '\0';
        return start;
    };
    for (size_t i = 0; i < count && !in.failed(); i++) {
        if (in.u8() != 0) in.fail();
        // Name and value are read in the order of the block, so these two lines can't change
        // places.
        parsed->attributes[i].name = next_text();
        parsed->attributes[i].value = next_text();
    }
    // The last attribute may fail after the loop's own check. The caller's pointer is set only on
    // success.
    if (in.failed()) {
        free(parsed);
        return log_bad_argument;
    }
    *attributes = parsed;
    return 0;
}

int logDeleteAttributes2(TLogAttributes* attributes) {
    if (!attributes) return log_bad_argument;
    free(attributes);
    return 0;
}

// High byte first: 300 becomes 01 2C. The second cast drops the upper part.
static void append_u16(std::string& block, size_t number) {
    block += static_cast<char>(number >> 8);
    block += static_cast<char>(number);
}

// Builds the block anew, since leaving out an attribute changes both its size and its count. Data
// that can't be parsed gives an empty string.
std::string log_attributes_without_secrets(const void* data, int size) {
    TLogAttributes* attributes;
    if (logParseAttributes(data, size, &attributes) != 0) return {};
    const PrintRules rules;
    std::string texts;
    size_t count = 0;
    for (int i = 0; i < attributes->count; i++) {
        const auto& [name, value] = attributes->attributes[i];
        // The stars are always seven, so they don't tell the length of the value.
        const auto shown = rules.shown(name, safe_stristr(name, "password") ? "*******" : value);
        if (!shown) continue;
        count++;
        texts += '\0';
        append_u16(texts, strlen(name));
        texts += name;
        append_u16(texts, shown->size());
        texts += *shown;
    }
    std::string block;
    // The size counts itself and the number of attributes, 2 bytes each: texts of 9 bytes give 13.
    append_u16(block, texts.size() + 4);
    append_u16(block, count);
    // Only now, as the names and values used in the loop lie in this memory.
    logDeleteAttributes2(attributes);
    // The size has 16 bits, so a block above 65535 bytes can't be written and becomes an empty
    // string.
    return texts.size() + 4 <= 0xFFFF ? block + texts : std::string();
}

static void add_server(TKVList* cluster, const char* section, const char* host, int port, unsigned long dbid,
                       const char* name) {
    TKVList* server = TKVListCreate();
    TKVListAddString(server, "host", host);
    TKVListAddInt(server, "port", port);
    TKVListAddInt(server, "dbid", static_cast<int>(dbid));
    if (name) TKVListAddString(server, "name", name);
    TKVListInsertList(cluster, section, server);
}

TLogCluster* logCreateClusterEx(const char* primaryHost, int primaryPort, unsigned long primaryDBID,
                                const char* primaryName, const char* backupHost, int backupPort,
                                unsigned long backupDBID, const char* backupName) {
    // The ids are compared even when there is no backup host, so a caller with one server must
    // pass a backup id that differs, such as 0 beside 101.
    if (!primaryHost || primaryDBID == backupDBID) return nullptr;
    TLogCluster* cluster = TKVListCreate();
    add_server(cluster, "primary", primaryHost, primaryPort, primaryDBID, primaryName);
    // Without a backup host the section is absent, not empty, and the other backup arguments are
    // ignored.
    if (backupHost) add_server(cluster, "backup", backupHost, backupPort, backupDBID, backupName);
    return cluster;
}
